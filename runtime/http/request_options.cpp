/*
 * Builds header lines, with credentials in a list of their own, and turns methods into words and
 * back.
 */
#include "runtime/http/request_options.h"

#include <istream>

#include "runtime/log/names.h"

namespace yul::http {

namespace {
// Both operators use this table, so what one writes the other reads.
constexpr log::Names<Method::type> methods = {
    {Method::GET, "GET"}, {Method::POST, "POST"}, {Method::PUT, "PUT"}, {Method::DELETE, "DELETE"}};

// "A" with "" gives "A:", and "A" with "x\r\ny" gives "A: x  y", one space for either character.
std::string lineOf(const std::string& name, const std::string& value) {
  std::string line = value.empty() ? name + ":" : name + ": " + value;
  for (char& c : line) {
    if (c == '\r' || c == '\n') c = ' ';  // or a value from outside could begin another header
  }
  return line;
}
}  // namespace

std::ostream& operator<<(std::ostream& out, Method::type method) {
  return log::printName(out, method, methods);
}

// Case counts: "get" fails, and a failure leaves the method as it was.
std::istream& operator>>(std::istream& in, Method::type& method) {
  std::string word;
  in >> word;
  for (const auto& [known, name] : methods) {
    if (word == name) {
      method = known;
      return in;
    }
  }
  in.setstate(std::ios::failbit);
  return in;
}

void RequestOptions::addHeader(const std::string& name, const std::string& value) {
  headers.push_back(lineOf(name, value));
}

void RequestOptions::addCredential(const std::string& name, const std::string& value) {
  credentials.push_back(lineOf(name, value));
}

void RequestOptions::addHeaders(const std::map<std::string, std::string>& headers) {
  for (const auto& [name, value] : headers) addHeader(name, value);
}

}  // namespace yul::http
