#pragma once

#include <cstdint>

namespace kgx::msg::kgxd {

// The elements of a message.
struct EnvelopeTag {
  enum type : std::uint8_t {
    Signature = 0x00,
    GroupName = 0x01,
    PublicKey = 0x02,
    GroupKey = 0x03,  // zeros in a plain group
    UnencryptedPayload = 0x05,
    Types = 0x06,
    Scheme = 0x07,
    Nonce = 0x09,
    Counter = 0x0A,
    ProtectedPayload = 0x0B,
  };
};

// Those of its payload. Indented ones stand inside the one above.
// clang-format off
struct PayloadTag {
  enum type : std::uint8_t {
    Ping = 0x12,
    MembersRequest = 0x38,
      Member = 0x01,
    DataExtension = 0x22,  // of the record that follows
      RecordExtension = 0x15,
        RegistrationId = 0x37, Expiry = 0x39, State = 0x3A,
    Data = 0x20,
      AllDelivered = 0x13,
      Hello = 0x11,  // with a Name
      Table = 0x14,
        Name = 0x21, Author = 0x34, Creator = 0x36, Time = 0x35, Key = 0x31, Text = 0x32, Bytes = 0x33,
  };
};
// clang-format on

}  // namespace kgx::msg::kgxd
