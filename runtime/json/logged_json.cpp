/*
 * Turns a parsed value into JSON text for a log, hiding a string member of an object unless its
 * key passes a fixed test. The version for any node picks the one for objects or arrays, and these
 * call it again for what they hold.
 */
#include "runtime/json/logged_json.h"

#include <algorithm>
#include <array>

#include "runtime/json/writer.h"

namespace yul::json {
namespace {

// Matching heeds case: conversationId passes by its ending and id by the list, but grid does not.
bool namesSomething(std::string_view key) {
  constexpr std::array keys = {"id", "uri", "conv", "pin", "name", "type"};
  return key.ends_with("Id") || key.ends_with("Uri") || std::ranges::count(keys, key);
}

}  // namespace

std::string loggedJson(const parser::Node& value) {
  if (value.isArray()) return loggedJson(value.asArray());
  if (value.isObject()) return loggedJson(value.asObject());
  std::string text;
  value.write(text);
  return text;
}

std::string loggedJson(const parser::Object& members) {
  std::string text;
  for (const auto& [key, member] : members) {
    escape(text += text.empty() ? "\"" : ",\"", key);
    // The shape is tested first, since asValue throws for objects and arrays.
    const bool isText = member.isValue() && member.asValue().kind() == parser::Kind::String;
    text += "\":" + (isText && !namesSomething(key) ? "\"*sensitive*\"" : loggedJson(member));
  }
  return '{' + text + '}';
}

std::string loggedJson(const parser::Array& values) {
  std::string text;
  for (const auto& value : values) text += (text.empty() ? "" : ",") + loggedJson(value);
  return '[' + text + ']';
}

}  // namespace yul::json
