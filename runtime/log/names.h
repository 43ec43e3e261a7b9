#pragma once

#include <initializer_list>
#include <ostream>
#include <type_traits>
#include <utility>

#include "runtime/log/log.h"

// Printers of enumerations, each a table of values and names:
//
//   std::ostream& operator<<(std::ostream& out, Method::type method) {
//     return yul::log::printName(out, method, {{Method::Get, "GET"}, {Method::Put, "PUT"}});
//   }
//
// Values without a name are only safe in an enumeration that states its underlying type.
namespace yul::log {

template <typename E>
using Names = std::initializer_list<std::pair<std::type_identity_t<E>, const char*>>;

template <typename E>
std::ostream& printName(std::ostream& out, E value, Names<E> names) {
  for (const auto& [known, name] : names) {
    if (known == value) return out << name;
  }
  return printUnknown(out, value);
}

// The names of the set bits, joined by '|', then the bits without a name in hexadecimal.
template <typename E>
std::ostream& printFlags(std::ostream& out, E value, Names<E> names, const char* zeroName) {
  auto rest = detail::widen(value);
  if (!rest) return out << zeroName;
  const char* separator = "";
  for (const auto& [flag, name] : names) {
    const auto bits = detail::widen(flag);
    if (!bits || (rest & bits) != bits) continue;
    out << std::exchange(separator, "|") << name;
    rest &= ~bits;
  }
  return rest ? printHex(out << separator, rest) : out;
}

}  // namespace yul::log
