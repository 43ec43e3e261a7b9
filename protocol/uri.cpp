#include "protocol/uri.h"

#include <charconv>

namespace kmx::protocol {

namespace {
constexpr std::string_view scheme = "kmxpim://";
}

invalid_uri::invalid_uri(std::string_view text, std::string reason)
    : std::runtime_error("kmx::protocol::invalid_uri: '" + std::string(text) + "': " + reason),
      reason_(std::move(reason)) {}

void parseUri(std::string_view text, std::string& type, std::string& value) {
  if (text.size() < 12) throw invalid_uri(text, "expected at least 12 characters");
  if (!text.starts_with(scheme)) throw invalid_uri(text, "expected 'kmxpim://' prefix");
  const auto slash = text.rfind('/');
  if (slash < scheme.size()) {
    throw invalid_uri(text, "couldn't find '/' between type and value");
  }
  if (slash + 1 == text.size()) throw invalid_uri(text, "value is empty");
  type = text.substr(scheme.size(), slash - scheme.size());
  value = text.substr(slash + 1);
}

namespace detail {

void parseValue(std::string_view text, std::string_view type, std::string& value) {
  std::string found;
  parseUri(text, found, value);
  if (found != type) {
    throw invalid_uri(text, "invalid type=" + found + " expected=" + std::string(type));
  }
}

void parseValue(std::string_view text, std::string_view type, std::int64_t& value) {
  std::string digits;
  parseValue(text, type, digits);
  const char* begin = digits.data() + (digits[0] == '+' && digits[1] != '-');
  const char* end = digits.data() + digits.size();
  const auto [stop, error] = std::from_chars(begin, end, value);
  if (error != std::errc() || stop != end) {
    throw invalid_uri(text,
                      "invalid value data type: bad lexical cast: "
                      "source type value could not be interpreted as target");
  }
}

std::string uriText(std::string_view type, const std::string& value) {
  return std::string(scheme).append(type).append("/").append(value);
}

std::string uriText(std::string_view type, std::int64_t value) {
  return uriText(type, std::to_string(value));
}

}  // namespace detail

}  // namespace kmx::protocol
