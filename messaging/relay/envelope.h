#pragma once

#include <cstdint>
#include <optional>
#include <stdexcept>
#include <string>

namespace yul::yul_im {
struct EphemeralMessage;
struct PacketInfo;
}  // namespace yul::yul_im

namespace kmx::hvx {

struct exception : virtual std::runtime_error {
  exception() : std::runtime_error("kmx::hvx::exception") {}
};

// Refuses the packet that is being received: its sender learns that it wasn't delivered. Returning
// normally accepts it, whatever became of it.
struct not_delivered : virtual exception {
  explicit not_delivered(const std::string& text)
      : std::runtime_error("kmx::hvx::not_delivered: " + text) {}
};

}  // namespace kmx::hvx

namespace kmx::core {

// How a protocol message came.
struct EnvelopeIn {
  std::optional<std::int64_t> registrationId() const;  // the sender's

  std::uint32_t timestamp;                                   // seconds
  const yul::yul_im::PacketInfo* packetInfo = nullptr;       // when the packet has one
  bool isProtected = false;                                  // inside a ProtectedMessage
  const yul::yul_im::EphemeralMessage* ephemeral = nullptr;  // inside an EphemeralMessage
  std::optional<std::uint32_t> expiry = {};                  // seconds, of a protected chat
};

}  // namespace kmx::core
