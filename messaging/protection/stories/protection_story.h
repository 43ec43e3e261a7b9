/*
 * Gives stories about protected chats their fixture: Ann and Bob start with protection, messages
 * are written and checked through the events that the phones show, and the wire between them can
 * be tampered with. steal() goes through lose(), which hands back a packet that was kept from its
 * receiver, and messageIn() deserializes it. A story can then forge() a message in a phone's name,
 * or search all recorded packets and the phones' logs for a secret.
 */
#pragma once

#include <gmock/gmock.h>

#include "programs/server/services/messaging/messaging.h"
#include "protocol/packet.h"
#include "protocol/protection/protected_message.h"
#include "testing/protected_world.h"
#include "testing/story.h"

namespace testing_support {

using Type = yul::yul_im::Message;

// The deserializer only marks where the parts lie in packet.data, and the message reads on from a
// copy of its begin pointer.
template <class Message>
std::unique_ptr<Message> messageIn(const server::Packet& packet) {
  const yul::yul_im::Deserializer parts(packet.data);
  const auto* pos = parts.begin;
  return std::make_unique<Message>(pos, parts.end);
}

struct ProtectionStory : Story {
  // Ann's chat with Bob.
  std::string startWithChat(std::uint32_t capabilities = manualClient) {
    startProtected(*this, {ann, bob}, capabilities);
    return startChat(ann, bob);
  }

  // Answers the message's id.
  static std::string write(Phone& phone, const std::string& chat, const std::string& text) {
    phone.say(R"({"textMessage":{"to":["$"],"text":"$"}})", chat, text);
    return phone.seesIn("message", R"({"incoming":false,"message":"$"})", text)["id"];
  }
  static void reads(Phone& phone, const std::string& text) {
    phone.seesIn("message", R"({"incoming":true,"message":"$"})", text);
  }
  static void reaches(Phone& phone, const std::string& messageId, const char* status) {
    phone.seesIn("message", R"({"id":"$","status":"$"})", messageId, status);
  }
  static void exchangeEnds(Phone& phone, const std::string& id, const char* state) {
    phone.seesIn("userKeyExchange", R"({"id":"$","state":"$"})", id, state);
  }

  void forge(const Phone& from, const Phone& to, const yul::yul_im::MessageTle& message,
             std::uint32_t capabilities = manualClient) {
    server.use<server::Messaging>()->send(to.pin, message, from, capabilities);
  }
  // Takes the next message of a type off the wire, which the action causes.
  template <class Message>
  std::unique_ptr<Message> steal(Type::type type, const std::function<void()>& action) {
    return messageIn<Message>(lose(type, action));
  }
  server::Packet lose(Type::type type, const std::function<void()>& action) {
    const auto fits = [type](const server::Packet& packet) { return carries(packet, type); };
    server.intercept([fits](const server::Packet& packet) {
      return fits(packet) ? std::optional(server::Verdict{server::Fate::Lose}) : std::nullopt;
    });
    // Counted before the action, so that an earlier packet of this type isn't taken for the new
    // one: with two on record, the third is awaited.
    const auto before = std::ranges::count_if(server.packets(), fits);
    action();
    auto packet = server.awaitPacket(fits, before + 1);
    // Comes after the wait, since the rule that loses such packets must hold until the awaited one
    // has been sent.
    server.behave();
    return packet;
  }

  void expectNowhere(const std::string& secret, Phones phones) {
    const auto lacksIt = testing::Not(testing::HasSubstr(secret));
    for (const auto& packet : server.packets()) EXPECT_THAT(packet.data, lacksIt);
    for (Phone& phone : phones) EXPECT_EQ(phone.log().find(secret), std::string::npos);
  }
};

}  // namespace testing_support
