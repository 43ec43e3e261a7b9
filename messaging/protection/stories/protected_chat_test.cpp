#include "protocol/chats/conference_messages.h"
#include "protocol/chats/text_message.h"
#include "testing/component.h"
#include "testing/protection_story.h"

namespace testing_support {
namespace {

using namespace yul::yul_im;
using Reason = ProtectedMessageRejected::Reason;

struct ProtectedChat : ProtectionStory {
  std::string startWithKeys(std::uint32_t capabilities = manualClient) {
    const auto chat = startWithChat(capabilities);
    if (capabilities == manualClient) {
      exchangeKeys(ann, bob);
    } else {
      exchangeEnds(ann, offerKeys(ann, bob, ""), "Success");
    }
    return chat;
  }
  std::string startConference() {
    const std::string conference = "kmxpim://conversation/k";
    ann.say(R"({"startConference":{"conversationUri":"$","protect":true,"subject":"swordfish",)"
            R"("invitees":[{"pin":"$"},{"pin":"$"}]}})",
            conference, bob.pin, cat.pin);
    for (Phone* phone : {&bob, &cat}) {
      phone->seesIn("conversation", R"({"isConference":true,"isProtected":true})");
    }
    return conference;
  }
  void setUpAnew(Phone& phone, const std::vector<server::Account>& contacts) {
    phone.wipe();
    phone.forget();
    phone.setUp(contacts);
    phone.start();
  }
  // What Bob answers to a message.
  Reason::type rejectionOf(const MessageTle& message, const Phone& from,
                           std::uint32_t capabilities = manualClient) {
    return steal<ProtectedMessageRejected>(Type::ProtectedMessageRejected,
                                           [&] { forge(from, bob, message, capabilities); })
        ->reason;
  }
  static bool hasStored(Phone& phone, const std::string& text) {
    phone.settle();
    return !phone.sql("select 1 from TextMessages where Content = '" + text + "'").empty();
  }
};

TEST_F(ProtectedChat, TimedAndPrivateTextsAreProtectedToo) {
  const auto chat = startWithKeys();
  ann.say(R"({"textMessage":{"to":["$"],"text":"timed swordfish","ephemeral":{"viewTime":5}}})",
          chat);
  bob.seesIn("message", R"({"ephemeral":{"message":"timed swordfish"}})");

  ann.say(R"({"startChat":{"conversationUri":"kmxpim://conversation/p","invitee":{"pin":"$"},)"
          R"("requestPrivate":true}})",
          bob.pin);
  bob.say(
      R"({"conversationAccept":{"conversationUri":"$"}})",
      bob.seesIn("conversation", R"({"privateUri":"*","isProtected":true})")["privateUri"].str());
  ann.say(
      R"({"textMessage":{"to":["$"],"text":"private swordfish"}})",
      ann.seesIn("conversation", R"({"privateData":{"state":"Established"}})")["privateUri"].str());
  gets(bob, "private swordfish");
  expectNowhere("swordfish", {ann, bob});
}

TEST_F(ProtectedChat, AConferenceGetsItsKeysByItself) {
  for (Phone* phone : {&ann, &bob, &cat}) phone->options.settings.core["logThreshold"] = "8";
  startProtected(*this, {ann, bob, cat}, automaticClient);
  const auto conference = startConference();
  write(ann, conference, "one swordfish");
  const auto bobs = chatOf(gets(bob, "one swordfish")), cats = chatOf(gets(cat, "one swordfish"));

  // Bob and Cat have never exchanged keys: Ann has vouched for them.
  write(bob, bobs, "two swordfish");
  gets(ann, "two swordfish");
  gets(cat, "two swordfish");
  write(cat, cats, "three swordfish");
  gets(bob, "three swordfish");
  expectNowhere("swordfish", {ann, bob, cat});
}

TEST_F(ProtectedChat, AMemberWhoCantReadGetsNewKeysAndOneOnAnotherPinLeaves) {
  startProtected(*this, {ann, bob, cat}, automaticClient);
  const auto conference = startConference();
  const auto lost =
      steal<ProtectedMessage>(Type::ProtectedMessage, [&] { write(ann, conference, "again"); });
  ann.forget();
  forge(bob, ann, ProtectedMessageRejected(*lost->messageId, Reason::MissingKeys, lost->keyId),
        automaticClient);
  ann.seesIn("participant", R"({"state":"KeyExchange"})");
  gets(bob, "again");

  cat.pin = "2c000009";
  setUpAnew(cat, {ann});
  cat.say(R"({"profileChange":{"personalMessage":"new phone"}})");
  const auto note = ann.seesIn("message", R"({"type":"ConfUserLeft"})");
  EXPECT_EQ(note["senderUri"], userOf(ann, cat));
}

TEST_F(ProtectedChat, WhatTheRelayHasChangedIsRejectedAndNeverStored) {
  startProtected(*this, {ann, bob, cat, dan});
  const auto chat = startChat(ann, bob);
  exchangeKeys(ann, bob);
  startChat(cat, bob);
  exchangeKeys(cat, bob);
  const auto packet = lose(Type::ProtectedMessage, [&] { write(ann, chat, "pay 100"); });
  const auto original = [&] { return messageIn<ProtectedMessage>(packet); };

  const std::function<void(ProtectedMessage&)> changes[] = {
      [](auto& message) { message.payload[20] ^= 1; },
      [](auto& message) { message.nonce[0] ^= 1; },
      [](auto& message) { ++message.counter; },
      [](auto& message) { message.signature->rValue[30] ^= 1; },
  };
  for (const auto& change : changes) {
    const auto message = original();
    change(*message);
    EXPECT_EQ(rejectionOf(*message, ann), Reason::SignatureFailed);
  }
  EXPECT_EQ(rejectionOf(*original(), cat), Reason::SignatureFailed);
  EXPECT_EQ(rejectionOf(*original(), dan), Reason::MissingKeys);
  EXPECT_EQ(rejectionOf(*original(), dan, plainClient), Reason::CapabilitiesMismatch);
  EXPECT_FALSE(hasStored(bob, "pay 100"));

  forge(ann, bob, *original());
  gets(bob, "pay 100");
}

TEST_F(ProtectedChat, APlainTextIsRefusedAndAPlainMessageWithoutAnIdEndsProtection) {
  startWithKeys();
  const std::string externalId = bob.list("conversation").at(0)["externalId"];
  for (const auto& named : {std::optional(externalId), std::optional<std::string>()}) {
    EXPECT_EQ(rejectionOf(wireText(7, "forged", named), ann), Reason::ProtectionExpected);
  }
  EXPECT_FALSE(hasStored(bob, "forged"));
  bob.seesIn("message", R"({"type":"ProtectedMessageRejected"})");
  bob.awaitLog("newest message is already ProtectedMessageRejected");

  bob.forget();
  forge(ann, bob, ConfLeave(externalId, {}, nullptr));
  bob.seesIn("conversation", R"({"isProtected":false})");
  bob.seesIn("user", R"({"isProtected":false})");
}

TEST_F(ProtectedChat, TextsForAPeerWithoutKeysWaitForTheirWritersNextExchange) {
  const auto chat = startWithKeys();
  setUpAnew(bob, {ann});
  const auto id = write(ann, chat, "still there?");
  reaches(ann, id, "Pending");
  ann.seesIn("message", R"({"type":"ProtectedMessageRejected"})");
  exchangeKeys(ann, bob);
  gets(bob, "still there?");
  reaches(ann, id, "Delivered");
}

TEST_F(ProtectedChat, TheyFailWhenThePeerStartsIt) {
  const auto chat = startWithKeys();
  setUpAnew(bob, {ann});
  const auto id = write(ann, chat, "still there?");
  reaches(ann, id, "Pending");
  startChat(bob, ann);
  exchangeKeys(bob, ann);
  reaches(ann, id, "Failed");
  write(ann, chat, "now?");
  gets(bob, "now?");
  EXPECT_FALSE(hasStored(bob, "still there?"));
}

TEST_F(ProtectedChat, WithAutomaticPassphrasesTheyGoAgainUnasked) {
  const auto chat = startWithKeys(automaticClient);
  setUpAnew(bob, {ann});
  const auto id = write(ann, chat, "still there?");
  gets(bob, "still there?");
  reaches(ann, id, "Delivered");
}

TEST_F(ProtectedChat, OnAnotherPinProtectionEndsVisiblyUntilANewExchange) {
  const auto chat = startWithKeys();
  bob.pin = "2b000009";
  setUpAnew(bob, {ann});
  ann.forget();
  startChat(bob, ann);
  const auto offered = offerKeys(bob, ann, "it is me");
  ann.seesIn("conversation", R"({"isProtected":false})");
  ann.seesIn("user", R"({"pin":"2b000009","isProtected":false})");
  reaches(ann, write(ann, chat, "a swordfish"), "Failed");

  enterPassphrase(ann, askedForPassphrase(ann), "it is me");
  exchangeEnds(bob, offered, "Success");
  write(ann, chat, "another swordfish");
  gets(bob, "another swordfish");
  expectNowhere("swordfish", {ann, bob});
}

TEST_F(ProtectedChat, ASecondaryKeyIsReadOnlyByWhomItWasMadeFor) {
  startProtected(*this, {ann, bob, cat});
  startChat(ann, bob);
  exchangeKeys(ann, bob);
  Component annsCalls(ann.home(), "calls"), bobsCalls(bob.home(), "calls");
  const auto make = [&](const server::Account& reader, int size) {
    annsCalls.say(fill(R"({"generateKeyRequest":{"pin":"$","keySize":$}})", reader.pin, size));
    return annsCalls.hears()["generateKeyResponse"];
  };
  const auto read = [](Component& calls, const Phone& creator, const std::string& key) {
    calls.say(fill(R"({"decryptKeyRequest":{"pin":"$","encryptedKey":"$"}})", creator.pin, key));
    return calls.hears()["decryptKeyResponse"];
  };
  const auto made = make(bob, 30);
  std::string sealed = made["encryptedKey"];
  EXPECT_EQ(made["key"].str().size(), 40u);
  EXPECT_EQ(read(bobsCalls, ann, sealed)["key"], made["key"].str());

  EXPECT_EQ(read(annsCalls, bob, sealed)["result"], "InvalidKey");
  EXPECT_EQ(read(bobsCalls, ann, sealed.substr(0, 40))["result"], "InvalidKey");
  char& digit = sealed[sealed.size() - 10];
  digit = digit == 'A' ? 'B' : 'A';
  EXPECT_EQ(read(bobsCalls, ann, sealed)["result"], "InvalidKey");
  EXPECT_EQ(make(bob, 0)["result"], "GeneralFailure");
  EXPECT_EQ(make(bob, 8193)["result"], "GeneralFailure");
  EXPECT_EQ(make(cat, 16)["result"], "NoProtection");
  EXPECT_EQ(make(dan, 16)["result"], "NoSuchUser");
}

}  // namespace
}  // namespace testing_support
