#pragma once

#include "testing/world.h"

namespace testing_support {

// Capabilities of clients: as they come, and of members of an organisation that protects its chats,
// with passphrases that users type or with automatic ones.
inline constexpr std::uint32_t plainClient = 0x313dd;
inline constexpr std::uint32_t manualClient = plainClient | 0x20;
inline constexpr std::uint32_t automaticClient = manualClient | 0x4000;

// Starts them as contacts, without waiting for a policy to give them these capabilities.
void startProtected(World& world, World::Phones phones, std::uint32_t capabilities = manualClient);

// Starts a key exchange in the chat that there is. Answers its id on that phone.
std::string offerKeys(Phone& phone, const server::Account& peer, const std::string& passphrase);
// Waits until the phone asks for a passphrase. Answers the exchange's id there.
std::string askedForPassphrase(Phone& phone);
void enterPassphrase(Phone& phone, const std::string& exchangeId, const std::string& passphrase);
// All of it, up to the success on both sides.
void exchangeKeys(Phone& initiator, Phone& responder);

}  // namespace testing_support
