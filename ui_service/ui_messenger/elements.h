#pragma once

#include <functional>

#include "ports/ui/list_message.h"
#include "ports/ui/list_types.h"
#include "runtime/json/reader.h"
#include "runtime/log/log.h"
#include "store/record.h"

// What the sources share that carry requests out.
namespace kmx::core {

using kmxds::ListMessage;
namespace list = kmxds::list;

using JsonArray = yul::json::parser::Array;
using JsonNode = yul::json::parser::Node;
using JsonError = yul::json::parser::exception;
using DbError = yul::db::db_error;

// Addresses an answer with all that the request has of source, id and cookie.
inline kmxds::SendArgs answerTo(const data::ListRequest& request) {
  return {.destination = request.source, .id = request.id, .cookie = request.cookie};
}

// Sends {"name": {members}} to the client that has asked.
inline void sendReply(kmxds::MessageSender& ui, std::string_view name, const std::string& source,
                      const std::function<void(data::JsonWriter& members)>& write) {
  std::string json;
  {
    data::JsonWriter message(json);
    auto members = message.addObject(name);
    write(members);
  }
  ui.sendMessage(json, name, source);
}

// Takes elements one by one. One that can't be read, or fails in the database, is skipped: the
// second function hears why.
inline void forEachElement(const JsonArray& elements,
                           const std::function<void(const JsonNode& element)>& take,
                           const std::function<void(const JsonNode&, const char* error)>& skip) {
  for (const auto& element : elements) {
    try {
      take(element);
    } catch (const JsonError& error) {
      skip(element, error.what());
    } catch (const DbError& error) {
      skip(element, error.what());
    }
  }
}

}  // namespace kmx::core
