#pragma once

#include <functional>
#include <iosfwd>
#include <span>
#include <string>
#include <string_view>
#include <type_traits>
#include <vector>

#include "groups/core/ui/request.h"
#include "groups/forward.h"
#include "runtime/guarded.h"
#include "runtime/json/writer.h"

namespace kgx::core {

enum class ListKind { listAll, listElements, listAdd, listChange, listRemove, listChunk };
std::ostream& operator<<(std::ostream& out, ListKind kind);

// Writes all that the groups engine sends to the user interface. An element of a list names its
// `listType`, an answer of another kind its `messageName`; both write their members in toJson:
//
//   ui.sendList(ListKind::listChange, group);
//   ui.sendList(ListKind::listAdd, members, group.uri(), request);
//   ui.sendCustom(AdminPasswordResponse{uri, true}, request);
class ResponseManager {
 public:
  using Request = protocol::Request;
  struct Neighbours {
    const Outside& outside;
  };
  struct Options {
    bool logMessages;  // their sizes
  };

  ResponseManager(Neighbours neighbours, Options options);
  ResponseManager(const ResponseManager&) = delete;
  ResponseManager& operator=(const ResponseManager&) = delete;

  // One element, or a range of elements or of pointers to them. Without elements, only listAll and
  // listElements are sent; only listElements and listAdd carry the request's cookie.
  template <class Elements>
  void sendList(ListKind kind, const Elements& elements, const ListId& id = {},
                const Request& request = {}) const {
    if constexpr (requires { Elements::listType; }) {
      sendList(kind, std::span(&elements, 1), id, request);
    } else {
      using Element = std::remove_cvref_t<decltype(prv_element(*elements.begin()))>;
      std::vector<std::string> texts;
      for (const auto& element : elements) {
        yul::guarded(logName, [&] { texts.push_back(prv_toText(prv_element(element))); });
      }
      sendListMessage(Element::listType, kind, texts, id, request);
    }
  }
  // Elements that are JSON text already.
  void sendListMessage(std::string_view type, ListKind kind,
                       const std::vector<std::string>& elements, const ListId& id,
                       const Request& request) const;
  void sendEmptyList(std::string_view type, const ListId& id = {},
                     const Request& request = {}) const {
    sendListMessage(type, ListKind::listAll, {}, id, request);
  }

  template <class Response>
  void sendCustom(const Response& response, const Request& request = {}) const {
    prv_sendCustomMessage(
        Response::messageName, [&](JsonWriter& body) { response.toJson(body); }, request);
  }

  const Options options;

 private:
  static constexpr char logName[] = "KGX::core::ResponseManager";

  static const auto& prv_element(const auto& element) {
    if constexpr (requires { *element; }) {
      return *element;
    } else {
      return element;
    }
  }
  static std::string prv_toText(const auto& element) {
    std::string text;
    {
      JsonWriter object(text);
      element.toJson(object);
    }
    return text;
  }
  void prv_sendCustomMessage(std::string_view name, const std::function<void(JsonWriter&)>& write,
                             const Request& request) const;
  void prv_sendMessages(std::span<const std::string> messages,
                        const std::string& destination) const;

  const Neighbours core_;
};

}  // namespace kgx::core
