/*
 * Reads JSON, compares it with patterns and builds it from templates. Json wraps a parsed node and
 * turns a missing member into an exception, matches() walks value and pattern together, and fill()
 * puts escaped values into a form.
 */
#include "programs/server/json.h"

#include <ostream>
#include <stdexcept>

#include "runtime/json/writer.h"

namespace server {
namespace {

using yul::json::parser::Kind;
using yul::json::parser::Node;

bool isString(const Node& node) { return node.isValue() && node.asValue().kind() == Kind::String; }

bool match(const Node& value, const Node& pattern) {
  if (pattern.isObject()) {
    if (!value.isObject()) return false;
    // Members that the pattern doesn't mention are ignored: {"a":1,"b":2} matches {"a":"*"}.
    for (const auto& [key, wanted] : pattern.asObject()) {
      const auto member = value.asObject().find(key);
      if (!member || !match(*member, wanted)) return false;
    }
    return true;
  }
  if (pattern.isArray()) {
    if (!value.isArray()) return false;
    const auto elements = value.asArray();
    // Order doesn't matter, and one element may serve several of the pattern's: [1] matches [1,1].
    for (const Node& wanted : pattern.asArray()) {
      bool found = false;
      for (const Node& element : elements) found = found || match(element, wanted);
      if (!found) return false;
    }
    // An empty pattern passes the loop untested, so it is settled here.
    return pattern.asArray().size() || !elements.size();
  }
  if (isString(pattern) && pattern.asValue().text() == "*") return true;
  // The kind is compared as well, or 1 would match "1".
  return value.isValue() && value.asValue().kind() == pattern.asValue().kind() &&
         value.asValue().text() == pattern.asValue().text();
}

}  // namespace

Json Json::operator[](std::string_view key) const {
  if (!has(key)) throw std::runtime_error("no \"" + std::string(key) + "\" in " + str());
  return Json(node_.asObject().get(key));
}

bool Json::has(std::string_view key) const {
  return node_.isObject() && node_.asObject().find(key);
}

std::vector<Json> Json::items() const {
  std::vector<Json> items;
  for (const Node& item : node_.asArray()) items.emplace_back(item);
  return items;
}

std::string Json::str() const {
  if (isString(node_)) return node_.asString();
  std::string text;
  node_.write(text);
  return text;
}

// Goes through str(), so 7 and "7" both give 7. Text that doesn't begin with a number throws.
std::int64_t Json::number() const { return std::stoll(str()); }

bool Json::matches(const Json& pattern) const { return match(node_, pattern.node_); }

std::ostream& operator<<(std::ostream& out, const Json& json) { return out << json.str(); }

detail::Filling::Filling(std::string_view string) { yul::json::escape(text, string); }

detail::Filling::Filling(const Json& json) {
  // A string comes without quotation marks, which the form has around its $.
  isString(json.node()) ? yul::json::escape(text, json.str()) : json.node().write(text);
}

std::string detail::fill(std::string_view form, std::initializer_list<Filling> values) {
  std::string text;
  for (const Filling& value : values) {
    // Searches just the rest of the form, so a $ within a value stays as it is. With "[$,$]" and
    // 1, 2 the first round appends "[1" and leaves ",$]". Surplus values throw; a surplus $
    // remains in the text.
    const auto place = form.find('$');
    if (place == form.npos) throw std::logic_error("no $ for " + value.text + " after " + text);
    text.append(form.substr(0, place)).append(value.text);
    form.remove_prefix(place + 1);
  }
  return text.append(form);
}

Raw arrayOf(const std::vector<std::string>& elements) {
  std::string text;
  for (const std::string& element : elements) (text += text.empty() ? "" : ",") += element;
  return {'[' + text + ']'};
}

}  // namespace server
