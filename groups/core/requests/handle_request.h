#pragma once

#include <optional>
#include <string>
#include <string_view>

#include "groups/common/uri.h"
#include "groups/core/requests/request_manager.h"
#include "groups/core/ui/request.h"
#include "groups/forward.h"
#include "groups/storage/records/group.h"
#include "runtime/json/reader.h"

namespace kgx::core {

// One request of the user interface, as its handler gets it. Reading a member that is missing or of
// another kind throws, which ends the request.
struct HandleRequest {
  static constexpr char logName[] = "KGX::core::HandleRequest";

  std::string text(std::string_view key) const { return body.get(key).asString(); }
  utils::Uri uri(std::string_view key) const { return body.get(key).as<utils::Uri>(); }
  // Nothing when it is missing or of another kind.
  template <class T>
  std::optional<T> ifFits(std::string_view key) const try {
    return body.getOptional<T>(key);
  } catch (const yul::json::parser::access_exception&) {
    return {};
  }
  // What its text stands for. One that stands for nothing throws.
  template <class Convert>
  auto named(std::string_view key, Convert convert) const {
    const auto value = convert(text(key));
    if (!value) throw yul::json::parser::access_exception(std::string(key));
    return *value;
  }
  std::optional<data::Group> group() const;  // that "groupUri" names

  // A text that a user wrote: its first 2000 characters.
  std::string written(std::string_view key) const { return shortened(text(key), key); }
  std::optional<std::string> ifWritten(std::string_view key) const;  // nothing when it is missing
  // Cuts one; for the log, say what it is: "caption".
  std::string shortened(std::string text, std::string_view what) const;

  const RequestManager::Neighbours& core;
  protocol::Request request;
  std::string_view name;
  JsonObject body;
};

}  // namespace kgx::core
