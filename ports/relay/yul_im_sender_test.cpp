/*
 * Runs YulImSender against a relay within the test and checks what arrives there or which result a
 * refusal has. Each test sends through `sender`, which uses the transport of `device`; the relay's
 * onSend callback appends packets to `sent` under the mutex, and next() runs the device until one
 * is there. Because next() empties the list, a test collects each packet before it sends the
 * following one. The test of limits leaves the list alone instead, and compares its length with a
 * running count.
 */
#include "ports/relay/yul_im_sender.h"

#include <gmock/gmock.h>

#include <mutex>

#include "platform/relay/relay.h"
#include "protocol/chats/channel_messages.h"
#include "protocol/chats/text_message.h"
#include "protocol/contacts/notifications.h"
#include "protocol/protection/key_exchange.h"
#include "protocol/protection/protected_message.h"
#include "security/key_store/key_store_manager.h"
#include "security/prefix.h"
#include "security/shared_values.h"
#include "store/id_generator.h"
#include "testing/captured_log.h"
#include "testing/relay_device.h"

using kmx::hvx::YulImSender;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::Not;
using yul::yul_im::ClientStatus;
using yul::yul_im::RecipientAddress;
using yul::yul_im::TextMessage;
using Result = YulImSender::Result;

namespace {

constexpr char alice[] = "2a000001", bob[] = "2b000002";

TextMessage text(const std::string& words) {
  return {7, words, "Alice", {}, {}, {}, {}, {}, {}, {}, {}, {}, {}, {}};
}

// What it makes of messages, as the relay gets it.
struct YulImSenderTest : testing::Test {
  // Swaps the list for an empty one and returns the first packet, so others that came with it are
  // dropped. If the wait fails, at(0) throws on the empty list instead of reading past its end.
  platform::relay::Send next() {
    EXPECT_TRUE(device.runUntil([&] {
      const std::lock_guard lock(mutex);
      return !sent.empty();
    }));
    const std::lock_guard lock(mutex);
    return std::exchange(sent, {}).at(0);
  }
  // Looks at what has arrived by now without running the device, so the tests also check the
  // result of the refused call.
  bool isNothingSent() {
    const std::lock_guard lock(mutex);
    return sent.empty();
  }

  // The order of the members matters: the relay's callback uses the mutex and the list, so both
  // are made before the relay and destroyed after it. The device comes later still and is gone
  // before its relay.
  const testing_support::TempDir folder;
  std::mutex mutex;
  std::vector<platform::relay::Send> sent;  // guarded by the mutex
  platform::relay::Relay relay{testing_support::RelayDevice::socket(folder.path()),
                               {.onSend = [this](const std::string&, const auto& send) {
                                 const std::lock_guard lock(mutex);
                                 sent.push_back(send);
                                 return platform::relay::Relay::Verdict{};
                               }}};
  testing_support::RelayDevice device{folder.path(),
                                      alice,
                                      {.yulIm = {.report = [](const auto&) {}},
                                       .isPush = [](const auto&) { return false; },
                                       .doServerRequests = [] {},
                                       .connectivity = [](bool) {}}};
  const kmx::data::IdGenerator ids{device.db};
  // Comes last because it keeps references to `ids` and to parts of the device, which have to
  // outlive it.
  YulImSender sender{{.profile = device.profile,
                      .ids = ids,
                      .crypto = testing_support::crypto(),
                      .db = device.db,
                      .transport = device.transport},
                     {}};
};

}  // namespace

TEST_F(YulImSenderTest, AddressesUsersOnce) {
  // Bob is named twice and out of order, yet the packet lists alice and bob once each, in the
  // order of their PINs.
  const auto outcome = sender.send(
      text("hi"), {RecipientAddress(bob), RecipientAddress(alice), RecipientAddress(bob)});
  EXPECT_TRUE(outcome);
  const auto packet = next();
  EXPECT_EQ(packet.id, outcome.id);
  EXPECT_THAT(packet.destinations, ElementsAre(alice, bob));
  EXPECT_EQ(packet.type, yul::yul_im::Message::TextMessage);
  EXPECT_EQ(packet.reports, 3u);  // all
  EXPECT_THAT(packet.data, HasSubstr("hi"));

  EXPECT_TRUE(sender.send(text("hi"), RecipientAddress(bob), {.reliable = false}));
  EXPECT_EQ(next().reports, 0u);
  // Without any address the message is refused rather than sent to nobody.
  EXPECT_EQ(sender.send(text("hi"), YulImSender::Addresses{}).result, Result::PermanentFailure);
}

TEST_F(YulImSenderTest, AsksTheServerOnlyForARegisteredAccount) {
  const yul::yul_im::ChannelAddressRequest request("C0001");
  EXPECT_EQ(sender.sendToServer(request, false, {}, true).result, Result::NotRegistered);
  EXPECT_EQ(sender.sendToRelayService(request).result, Result::NotRegistered);
  EXPECT_TRUE(isNothingSent());
  // The same request passes once whileUnregistered is true, although the account is still not
  // registered.
  EXPECT_TRUE(sender.sendToServer(request, true, {}, true));
  EXPECT_EQ(next().reports, 2u);  // acked or error
}

TEST_F(YulImSenderTest, ReachesTheServerThroughTheRelayService) {
  const yul::yul_im::ChannelAddressRequest request("C0001");
  std::string frame;
  request.write(frame);
  kmx::data::Profile::Changes changes;
  changes.isRegistered = true;
  // The first pass has no suid, so packets for the server are addressed to KMX_P2P and have no
  // destinations. In the second they are addressed to SERVER, and KMX_P2P moves into the
  // destinations.
  for (const bool hasAddress : {false, true}) {
    changes.suid = hasAddress ? "SERVER" : "";
    ASSERT_TRUE(device.profile.update(changes));
    // The flag serves as the vector's count: false makes an empty list, true a list with one
    // KMX_P2P.
    const std::vector<std::string> through(hasAddress, "KMX_P2P");
    for (const bool isProxied : {false, true}) {
      EXPECT_TRUE(isProxied ? sender.sendProxied({}, frame)
                            : sender.sendToServer(request, false, {}, true));
      const auto packet = next();
      EXPECT_EQ(packet.to, hasAddress ? "SERVER" : "KMX_P2P");
      EXPECT_EQ(packet.destinations, through);
      EXPECT_EQ(packet.reports, isProxied ? 3u : 2u);
    }
    // With a PIN the suid makes no difference: both passes address KMX_P2P, with bob as the
    // destination.
    EXPECT_TRUE(sender.sendProxied({bob}, frame));
    const auto packet = next();
    EXPECT_EQ(packet.to, "KMX_P2P");
    EXPECT_THAT(packet.destinations, ElementsAre(bob));
    EXPECT_EQ(packet.reports, 1u);
  }
}

TEST_F(YulImSenderTest, SendsOnlyItsStatusWhileItIsBlocked) {
  device.profile.setBlocked(true);
  EXPECT_EQ(sender.send(text("hi"), RecipientAddress(bob)).result, Result::PermanentFailure);
  EXPECT_TRUE(isNothingSent());
  // The status needs whileUnregistered too, since this test never registers the account; otherwise
  // that check could refuse it before blocking mattered.
  EXPECT_TRUE(sender.sendToServer(ClientStatus({}, {}, {}), true, {}, true));
  EXPECT_EQ(next().type, yul::yul_im::Message::ClientStatus);
}

TEST_F(YulImSenderTest, AnswersStrangersOnlySoOften) {
  // Unreliable messages never wait in the queue, so the connection has to stand before the first
  // one is counted.
  device.runUntil([&] { return device.transport.isConnected(); });
  const YulImSender::Answering answering(sender, bob);
  std::size_t passed = 0;
  const auto countSent = [&](kmx::hvx::Cause cause) {
    const auto before = passed;
    const YulImSender::SendOptions options{.reliable = false, .cause = cause};
    // 1,100 attempts exceed both bounds, 60 for packets and 1,000 for files, while messages of the
    // user's own all have to pass.
    for (int i = 0; i < 1100; ++i) {
      passed += bool(sender.send(text("hi"), RecipientAddress(bob), options));
      // At i = 0, 100, 200 and so on, the loop waits until the relay has everything that passed.
      // The total runs on across the causes, 60, then 1,060, then 2,160, because nothing empties
      // the list meanwhile; the difference returned is the share of one cause.
      if (i % 100) continue;
      EXPECT_TRUE(device.runUntil([&] {  // the transport holds only so many
        const std::lock_guard lock(mutex);
        return sent.size() == passed;
      }));
    }
    return passed - before;
  };
  EXPECT_EQ(countSent(kmx::hvx::Cause::Packet), 60u);
  EXPECT_EQ(countSent(kmx::hvx::Cause::File), 1000u);
  EXPECT_EQ(countSent(kmx::hvx::Cause::User), 1100u);
}

TEST_F(YulImSenderTest, ProtectsMessages) {
  auto& keys = device.db->keyStore();
  keys.generateKeyPairs();
  keys.generateSymmetricKey("chat");
  std::string own;
  keys.signingPublicKey(own);
  // The public half is stored under a name of its own, by which verify() below finds it.
  keys.store("own", own);

  // Captures beyond level 7, the default setupLogLevel, so that a printed message would show up in
  // the check for its words.
  const testing_support::CapturedLog log{8};
  ASSERT_TRUE(sender.send(text("hush hush"), RecipientAddress(bob),
                          {.protection = {{.keyName = "chat", .counter = 5, .messageId = 7}}}));
  const auto packet = next();
  EXPECT_EQ(packet.type, yul::yul_im::Message::ProtectedMessage);
  EXPECT_THAT(packet.data, Not(HasSubstr("hush")));
  EXPECT_THAT(log.text(), Not(HasSubstr("hush")));

  const yul::yul_im::Deserializer content(packet.data);
  const auto* pos = content.begin;
  const yul::yul_im::ProtectedMessage message(pos, content.end);
  // Has to be rebuilt from the values that the sender used, among them bob's PIN, the nonce from
  // the message and counter 5, because both the signature check and the decryption take it.
  const auto prefix = yul::crypto::makeUserPrefix(yul::pin::Pin(), yul::pin::Pin(bob), 1,
                                                  message.nonce, 5, yul::crypto::PrefixFlags::Both);
  EXPECT_TRUE(keys.verify(message.signature->sValue, message.signature->rValue, prefix,
                          message.payload, "own"));
  std::string plain;
  keys.decryptWithSecret(message.payload, prefix, message.nonce, yul::crypto::shared::messageLabel,
                         "chat", plain);
  // Shows that the words are missing from the packet because they were encrypted, not because they
  // were lost.
  EXPECT_THAT(plain, HasSubstr("hush hush"));
  // The id is read from the message around the payload, so it is there without decryption.
  EXPECT_EQ(message.messageId, 7);

  // A protected message takes one recipient, whose PIN is part of the prefix; with two it fails
  // although the key exists.
  const YulImSender::Addresses two{RecipientAddress(alice), RecipientAddress(bob)};
  EXPECT_EQ(
      sender.send(text("hi"), two, {.protection = {{.keyName = "chat", .counter = 6}}}).result,
      Result::ProtectedEncryptionFailure);
}
