#pragma once

#include <concepts>
#include <cstdint>
#include <istream>
#include <ostream>
#include <string_view>
#include <type_traits>

// The body of an enumeration that prints and parses the names of its values:
//
//   struct BlockCommand {
//     YUL_IM_VALUES(std::int32_t, Block = 1, Unblock = 2);
//   };
//
// The width is that of the fields that carry it. Such a field may hold any other number as well,
// which prints as "*unknown* [code=7]". Reading takes one word; any but a name sets the fail bit
// and leaves the value as it was.
#define YUL_IM_VALUES(width, ...)                                           \
  enum type : width;                                                        \
  friend constexpr std::string_view valuesOf(type) { return #__VA_ARGS__; } \
  friend std::ostream& operator<<(std::ostream& out, type value) {          \
    return ::yul::yul_im::detail::print(out, valuesOf(value), value);       \
  }                                                                         \
  friend std::istream& operator>>(std::istream& in, type& value) {          \
    return ::yul::yul_im::detail::read(in, value);                          \
  }                                                                         \
  enum type : width { __VA_ARGS__ }

namespace yul::yul_im {

template <typename E>
concept Enumeration = std::is_enum_v<E> && requires(E value) {
  { valuesOf(value) } -> std::same_as<std::string_view>;
};

namespace detail {
// In a text such as "Block = 1, Unblock = 2".
std::string_view nameOf(std::string_view values, std::int32_t value);
std::ostream& print(std::ostream& out, std::string_view values, std::int32_t value);
bool parse(std::istream& in, std::string_view values, std::int32_t& value);
template <Enumeration E>
std::istream& read(std::istream& in, E& value) {
  std::int32_t number;
  if (parse(in, valuesOf(value), number)) value = static_cast<E>(number);
  return in;
}
}  // namespace detail

// Empty for a value without a name; the first of two names counts.
template <Enumeration E>
std::string_view nameOf(E value) {
  return detail::nameOf(valuesOf(value), value);
}

// Only so that they can be named.
template <Enumeration E>
std::ostream& operator<<(std::ostream& out, E value) {
  return detail::print(out, valuesOf(value), value);
}
template <Enumeration E>
std::istream& operator>>(std::istream& in, E& value) {
  return detail::read(in, value);
}

}  // namespace yul::yul_im
