#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

namespace yul::pin {
class Pin;
}

namespace yul::crypto {

// The bytes that tie a signature or a derived key to its purpose, so that it serves no other: they
// go before the signed data, or into the derivation. Ids are shorter than 256 bytes.
using Prefix = std::string;

enum class PrefixFlags : uint8_t { None = 0, First = 1, Second = 2, Both = 3 };
constexpr PrefixFlags operator|(PrefixFlags a, PrefixFlags b) {
  return PrefixFlags(uint8_t(a) | uint8_t(b));
}
constexpr PrefixFlags operator&(PrefixFlags a, PrefixFlags b) {
  return PrefixFlags(uint8_t(a) & uint8_t(b));
}
constexpr PrefixFlags operator^(PrefixFlags a, PrefixFlags b) {
  return PrefixFlags(uint8_t(a) ^ uint8_t(b));
}
constexpr PrefixFlags& operator|=(PrefixFlags& a, PrefixFlags b) { return a = a | b; }
constexpr PrefixFlags& operator&=(PrefixFlags& a, PrefixFlags b) { return a = a & b; }
constexpr PrefixFlags& operator^=(PrefixFlags& a, PrefixFlags b) { return a = a ^ b; }

// One-to-one conversations: usage 1 for messages, 3 for secondary keys.
Prefix makeUserPrefix(const pin::Pin& a, const pin::Pin& b, unsigned usage,
                      std::optional<std::string_view> objectId, std::optional<uint32_t> counter,
                      PrefixFlags flags);
Prefix makeUserIdPrefix(const pin::Pin& pin, std::string_view id,
                        std::optional<std::string_view> objectId, std::optional<uint32_t> counter,
                        PrefixFlags flags);
Prefix makeKeyExchangePrefix(const pin::Pin& a, const pin::Pin& b, uint8_t version);

// Groups.
Prefix makeGroupPrefix(const pin::Pin& a, const pin::Pin& b, std::string_view id,
                       std::optional<std::string_view> objectId, std::optional<uint32_t> counter,
                       PrefixFlags flags);
Prefix makeGroupMemberPrefix(const pin::Pin& pin, std::string_view id, unsigned usage,
                             std::optional<std::string_view> objectId,
                             std::optional<uint32_t> counter, PrefixFlags flags);

}  // namespace yul::crypto
