#pragma once

#include <string>

#include "programs/server/server.h"
#include "protocol/packet.h"

// Protocol messages between phones, for tests in which the relay looks or interferes.
namespace testing_support {

// Whether it is a packet of the binary protocol that begins with such a message.
bool carries(const server::Packet& packet, yul::yul_im::Message::type type);

template <class Message>
std::unique_ptr<Message> messageIn(const server::Packet& packet) {
  const yul::yul_im::Deserializer parts(packet.data);
  const auto* pos = parts.begin;
  return std::make_unique<Message>(pos, parts.end);
}

// Delivers a message as if a client of that account, with these capabilities, had sent it.
void forge(server::Server& server, const server::Account& from, const server::Account& to,
           const yul::yul_im::MessageTle& message, std::uint32_t capabilities);

}  // namespace testing_support
