/*
 * Defines the event mask and the operators that keep its type. The built-in ones would turn this
 * enum into an integer, which doesn't convert back without a cast.
 */
#pragma once

#include <cstdint>
#include <iosfwd>

namespace yul::io {

// What can happen to a descriptor, as a mask. Disconnected and Error are reported unasked.
struct Event {
  // The fixed underlying type makes any 32-bit pattern a valid value, combinations included.
  enum type : std::uint32_t { None = 0, Read = 1, Write = 2, Disconnected = 4, Error = 8 };
};

constexpr Event::type operator&(Event::type a, Event::type b) {
  return static_cast<Event::type>(std::uint32_t{a} & std::uint32_t{b});
}
constexpr Event::type operator|(Event::type a, Event::type b) {
  return static_cast<Event::type>(std::uint32_t{a} | std::uint32_t{b});
}
constexpr Event::type operator^(Event::type a, Event::type b) {
  return static_cast<Event::type>(std::uint32_t{a} ^ std::uint32_t{b});
}
// Sets the bits without a name, too: ~Read is 0xfffffffe.
constexpr Event::type operator~(Event::type a) {
  return static_cast<Event::type>(~std::uint32_t{a});
}
constexpr Event::type& operator&=(Event::type& a, Event::type b) { return a = a & b; }
constexpr Event::type& operator|=(Event::type& a, Event::type b) { return a = a | b; }
constexpr Event::type& operator^=(Event::type& a, Event::type b) { return a = a ^ b; }

std::ostream& operator<<(std::ostream& out, Event::type events);  // "Read|Write"

}  // namespace yul::io
