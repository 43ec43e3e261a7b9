/*
 * Tells stories of protected chats, with a server that can lose packets and send forged ones. A
 * test starts a chat or conference, then acts through the phones and checks what they show. lose()
 * and expectNowhere() both read the server's record of packets.
 */
#pragma once

#include "protocol/protection/protected_message.h"
#include "testing/chat_story.h"
#include "testing/protected_world.h"

namespace testing_support {

using server::messageIn;

struct ProtectionStory : ChatStory {
  // Ann's chat with Bob.
  std::string startWithChat(std::uint32_t capabilities = manualClient) {
    startProtected(*this, {ann, bob}, capabilities);
    return startChat(ann, bob);
  }

  // Of Ann, Bob and Cat; the secret word is its subject.
  std::string startProtectedConference() {
    const std::string conference = "kmxpim://conversation/k";
    ann.say(R"({"startConference":{"conversationUri":"$","protect":true,"subject":"swordfish",)"
            R"("invitees":[{"pin":"$"},{"pin":"$"}]}})",
            conference, bob.pin, cat.pin);
    for (Phone* phone : {&bob, &cat}) {
      phone->seesIn("conversation", R"({"isConference":true,"isProtected":true})");
    }
    return conference;
  }

  static void exchangeEnds(Phone& phone, const std::string& id, const char* state) {
    phone.seesIn("userKeyExchange", R"({"id":"$","state":"$"})", id, state);
  }

  // No request goes to the sending phone: the server's messaging service sends the message in its
  // name.
  void forge(const Phone& from, const Phone& to, const yul::yul_im::MessageTle& message,
             std::uint32_t capabilities = manualClient) {
    server.use<server::Messaging>()->send(to.pin, message, from, capabilities);
  }
  // Takes the next message of a type off the wire, which the action causes.
  template <class Message>
  std::unique_ptr<Message> steal(Type::type type, const std::function<void()>& action) {
    return messageIn<Message>(lose(type, action));
  }
  // The order matters: the loss is arranged and the old packets are counted before the action
  // runs. With two fitting packets on record, this waits for a third. Normal treatment returns
  // only after that one has been seen.
  server::Packet lose(Type::type type, const std::function<void()>& action) {
    const auto fits = server::carrying(type);
    treat(type, {server::Fate::Lose});
    const auto before = std::ranges::count_if(server.packets(), fits);
    action();
    auto packet = server.awaitPacket(fits, before + 1);
    server.behave();
    return packet;
  }

  // This looks at what has been recorded so far, so call it after the waits.
  void expectNowhere(const std::string& secret, Phones phones) {
    const auto lacksIt = testing::Not(testing::HasSubstr(secret));
    for (const auto& packet : server.packets()) EXPECT_THAT(packet.data, lacksIt);
    for (Phone& phone : phones) EXPECT_EQ(phone.log().find(secret), std::string::npos);
  }
};

}  // namespace testing_support
