/*
 * Turns values into names and back by scanning the source text of an enumeration, such as "Block =
 * 1, Unblock = 2". walk() repeats the numbering rules of C++, and nameOf() and parse() stop it at
 * the first match. print() falls back to the number when nameOf() finds nothing.
 */
#include "protocol/enumeration.h"

#include <algorithm>
#include <cstdlib>
#include <string>

#include "runtime/log/log.h"

namespace yul::yul_im::detail {
namespace {

// Calls see(name, value) for one after another, until it returns true. Without a value of its own a
// name has the one after the last.
template <typename See>
void walk(std::string_view values, See see) {
  constexpr std::string_view separator = ", ", assignment = " = ";
  long value = 0;
  while (!values.empty()) {
    const std::string_view item = values.substr(0, values.find(separator));
    const std::size_t nameEnd = item.find(assignment);
    if (nameEnd != item.npos) {
      // Base 0 accepts hexadecimal too, and strtol stops at the comma by itself. It needs a
      // literal: 1 << 3 would count as 1.
      value = std::strtol(item.data() + nameEnd + assignment.size(), nullptr, 0);
    }
    if (see(item.substr(0, nameEnd), static_cast<std::int32_t>(value))) return;
    ++value;
    // The last item has no separator behind it, so "Unblock = 2" removes 11 characters, not 13.
    values.remove_prefix(std::min(item.size() + separator.size(), values.size()));
  }
}

}  // namespace

std::string_view nameOf(std::string_view values, std::int32_t value) {
  std::string_view result;
  walk(values, [&](std::string_view name, std::int32_t known) {
    return known == value && (result = name, true);
  });
  // Points into values and lives only as long as that text.
  return result;
}

std::ostream& print(std::ostream& out, std::string_view values, std::int32_t value) {
  const std::string_view name = nameOf(values, value);
  return name.empty() ? log::printUnknown(out, value) : out << name;
}

bool parse(std::istream& in, std::string_view values, std::int32_t& value) {
  std::string word;
  if (!(in >> word)) return false;
  bool found = false;
  walk(values, [&](std::string_view name, std::int32_t known) {
    return found = name == word && (value = known, true);
  });
  if (!found) in.setstate(std::ios::failbit);
  return found;
}

}  // namespace yul::yul_im::detail
