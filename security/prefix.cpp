/*
 * Builds the byte strings that tie signatures and derived keys to their purpose. The public
 * functions choose the kind, version, usage and pins, and makePrefix lays the fields out in a
 * fixed order. Whoever checks a signature or derives the same key must build the same bytes, so a
 * changed order or width breaks what was made before.
 */
#include "security/prefix.h"

#include "protocol/bits.h"
#include "runtime/pin/pin.h"

namespace yul::crypto {

namespace {

enum Kind : uint8_t { user = 1, group = 2 };

Prefix makePrefix(Kind kind, uint8_t version, unsigned usage, uint32_t a, uint32_t b,
                  std::string_view id, std::optional<std::string_view> objectId,
                  std::optional<uint32_t> counter, PrefixFlags flags) {
  // Braces make a string of these two characters; parentheses would take the first as a count.
  Prefix prefix{static_cast<char>(kind), static_cast<char>(version)};
  bits::write(static_cast<uint16_t>(usage ? usage : 0x100), prefix);
  bits::write(a, prefix);
  bits::write(b, prefix);
  // The length byte shows where the id ends. An object id has none: "xy" takes two bytes, an
  // absent one eight zeros.
  prefix += static_cast<char>(id.size());
  prefix += id;
  prefix += objectId.value_or(std::string_view("\0\0\0\0\0\0\0\0", 8));
  bits::write(counter.value_or(0), prefix);
  prefix += static_cast<char>(flags);
  return prefix;
}

}  // namespace

// The pins aren't sorted, so both sides must agree which one is `a`.
Prefix makeUserPrefix(const pin::Pin& a, const pin::Pin& b, unsigned usage,
                      std::optional<std::string_view> objectId, std::optional<uint32_t> counter,
                      PrefixFlags flags) {
  return makePrefix(user, 1, usage, a.toUint32(), b.toUint32(), {}, objectId, counter, flags);
}

Prefix makeUserIdPrefix(const pin::Pin& pin, std::string_view id,
                        std::optional<std::string_view> objectId, std::optional<uint32_t> counter,
                        PrefixFlags flags) {
  return makePrefix(user, 1, 1, pin.toUint32(), 0, id, objectId, counter, flags);
}

Prefix makeKeyExchangePrefix(const pin::Pin& a, const pin::Pin& b, uint8_t version) {
  return makePrefix(user, version, 0, a.toUint32(), b.toUint32(), {}, {}, {}, PrefixFlags::Both);
}

Prefix makeGroupPrefix(const pin::Pin& a, const pin::Pin& b, std::string_view id,
                       std::optional<std::string_view> objectId, std::optional<uint32_t> counter,
                       PrefixFlags flags) {
  // Usage 0 is written as 0x100, the bytes 01 00.
  return makePrefix(group, 1, 0, a.toUint32(), b.toUint32(), id, objectId, counter, flags);
}

Prefix makeGroupMemberPrefix(const pin::Pin& pin, std::string_view id, unsigned usage,
                             std::optional<std::string_view> objectId,
                             std::optional<uint32_t> counter, PrefixFlags flags) {
  return makePrefix(group, 1, usage, pin.toUint32(), 0, id, objectId, counter, flags);
}

}  // namespace yul::crypto
