/*
 * Keeps header values in a map sorted by name without regard to ASCII case. Both ways in, set and
 * add, trim the value and store nothing empty, so the empty string that get returns can only mean
 * that there is no such header.
 */
#include "runtime/http/headers.h"

#include <algorithm>
#include <ostream>

namespace yul::http {

namespace {

char toUpper(char c) { return c >= 'a' && c <= 'z' ? c - 'a' + 'A' : c; }

std::string_view trim(std::string_view value) {
  const auto first = value.find_first_not_of(" \t\r\n");
  // In a value of white space alone first is npos, and substr would throw.
  if (first == value.npos) return {};
  return value.substr(first, value.find_last_not_of(" \t\r\n") + 1 - first);
}

}  // namespace

bool HeaderNameLess::operator()(std::string_view a, std::string_view b) const {
  return std::lexicographical_compare(a.begin(), a.end(), b.begin(), b.end(),
                                      [](char x, char y) { return toUpper(x) < toUpper(y); });
}

std::string Headers::get(std::string_view name) const {
  const auto header = map_.find(name);
  return header == map_.end() ? "" : header->second;
}

void Headers::set(std::string_view name, std::string_view value) {
  value = trim(value);
  const auto header = map_.find(name);
  if (header == map_.end()) {
    if (!value.empty()) map_.emplace(name, value);
  } else if (value.empty()) {
    map_.erase(header);
  } else {
    header->second = value;
  }
}

void Headers::add(std::string_view name, std::string_view value) {
  value = trim(value);
  if (value.empty()) return;
  // An existing name keeps its value and spelling: after "x-A: a", adding " b " to "X-a" gives
  // "x-A: a,b".
  const auto [header, isNew] = map_.emplace(name, value);
  if (!isNew) (header->second += ',') += value;
}

std::ostream& operator<<(std::ostream& out, const Headers& headers) {
  for (const auto& [name, value] : headers) out << name << ": " << value << "\r\n";
  return out;
}

}  // namespace yul::http
