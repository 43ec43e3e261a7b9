#pragma once

#include <cstddef>
#include <cstdint>
#include <optional>

#include "ports/relay/not_delivered.h"

namespace yul::yul_im {
struct EphemeralMessage;
struct PacketInfo;
}  // namespace yul::yul_im

namespace yul::hvx {
struct MessageIn;
}

namespace kmx::core {

// How a protocol message came.
struct EnvelopeIn {
  std::optional<std::int64_t> registrationId() const;  // the sender's

  std::uint32_t timestamp;                                   // seconds
  const yul::yul_im::PacketInfo* packetInfo = nullptr;       // when the packet has one
  bool isProtected = false;                                  // inside a ProtectedMessage
  const yul::yul_im::EphemeralMessage* ephemeral = nullptr;  // inside an EphemeralMessage
  std::optional<std::uint32_t> expiry = {};                  // seconds, of a protected chat
  std::size_t messages = 1;                                  // in the packet
  const yul::hvx::MessageIn* packet = nullptr;               // when this is all that it holds
};

}  // namespace kmx::core
