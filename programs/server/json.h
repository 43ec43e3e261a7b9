#pragma once

#include <concepts>
#include <cstdint>
#include <initializer_list>
#include <iosfwd>
#include <string>
#include <string_view>
#include <vector>

#include "runtime/json/reader.h"

// JSON with little ado, for the development server and for tests.
namespace server {

// A value that was read. What isn't there throws. It belongs to one thread.
class Json {
 public:
  explicit Json(std::string_view text) : node_(yul::json::parser::parse(text)) {}
  explicit Json(yul::json::parser::Node node) : node_(std::move(node)) {}

  Json operator[](std::string_view key) const;
  Json at(std::size_t index) const { return Json(node_.asArray().at(index)); }
  bool has(std::string_view key) const;
  std::vector<Json> items() const;  // of an array
  const yul::json::parser::Node& node() const { return node_; }

  std::string str() const;      // a string's contents; anything else as JSON text
  std::int64_t number() const;  // bare or between quotation marks
  operator std::string() const { return str(); }
  bool operator==(std::string_view text) const { return str() == text; }

  // An object matches when it has the pattern's members, and they match; an array when each element
  // of the pattern matches one of its own, but [] only matches []. "*" matches all.
  bool matches(const Json& pattern) const;
  bool matches(std::string_view pattern) const { return matches(Json(pattern)); }

 private:
  yul::json::parser::Node node_;
};

std::ostream& operator<<(std::ostream& out, const Json& json);

// JSON text that fill() takes as it stands.
struct Raw {
  std::string json;
};
Raw arrayOf(const std::vector<std::string>& elements);  // each is JSON text

namespace detail {

struct Filling {
  Filling(std::string_view string);
  Filling(const std::string& string) : Filling(std::string_view(string)) {}
  Filling(const char* string) : Filling(std::string_view(string)) {}
  Filling(const Json& json);
  Filling(const Raw& raw) : text(raw.json) {}
  Filling(std::same_as<bool> auto value) : text(value ? "true" : "false") {}
  template <std::integral Number>
  requires(!std::same_as<Number, bool>) Filling(Number number) : text(std::to_string(number)) {}
  template <class Path>
  requires requires(Path path) { path.native(); }
  Filling(const Path& path) : Filling(path.native()) {}

  std::string text;
};

std::string fill(std::string_view form, std::initializer_list<Filling> values);

}  // namespace detail

// Puts the values in the place of each $, texts escaped: fill(R"({"id":$,"name":"$"})", 7, name).
std::string fill(std::string_view form, const auto&... values) {
  return detail::fill(form, {detail::Filling(values)...});
}

}  // namespace server
