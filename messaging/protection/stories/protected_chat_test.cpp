/*
 * Plays out protected chats and conferences between simulated phones over a relay that can hold,
 * lose or deliver forged packets. The tests give some phones keys and then disturb something: rows
 * are changed during a restart, a phone is set up anew, a pin changes, or a message is altered on
 * its way. They then check who can still read, what status a text gets and whether protection is
 * shown as on or off. A marker word such as swordfish runs through the texts of a test, so that
 * one search can show that it has leaked nowhere.
 */
#include "protocol/chats/conference_messages.h"
#include "protocol/chats/text_message.h"
#include "protocol/contacts/app_box.h"
#include "runtime/pin/pin.h"
#include "security/key_store/key_store_manager.h"
#include "security/prefix.h"
#include "security/shared_values.h"
#include "testing/component.h"
#include "testing/master_db.h"
#include "testing/protection_story.h"

namespace testing_support {
namespace {

using namespace std::chrono_literals;
using namespace yul::yul_im;
using Reason = ProtectedMessageRejected::Reason;

struct ProtectedChat : ProtectionStory {
  // Manual clients get their keys from a typed passphrase. The others use an empty one that nobody
  // is asked for, and there only Ann's end of the exchange is awaited. Returns Ann's uri of the
  // chat.
  std::string startWithKeys(std::uint32_t capabilities = manualClient) {
    const auto chat = startWithChat(capabilities);
    if (capabilities == manualClient) {
      exchangeKeys(ann, bob);
    } else {
      exchangeEnds(ann, offerKeys(ann, bob, ""), "Success");
    }
    return chat;
  }
  // Brings a phone back under its account with its data, and so its keys, gone. A test that wants
  // another pin sets it before the call.
  void setUpAnew(Phone& phone, const std::vector<server::Account>& contacts) {
    phone.wipe();
    phone.forget();
    phone.setUp(contacts);
    phone.sleep(0s);
    phone.start();
  }
  // What Bob answers to a message.
  Reason::type rejectionOf(const MessageTle& message, const Phone& from,
                           std::uint32_t capabilities = manualClient) {
    return steal<ProtectedMessageRejected>(Type::ProtectedMessageRejected,
                                           [&] { forge(from, bob, message, capabilities); })
        ->reason;
  }
  // What a client of other manners could send with the keys of a phone.
  static ProtectedMessage sealedBy(Phone& from, const Phone& to, const MessageTle& message) {
    // The key store of the phone is copied into a throwaway database, so that the real sealing
    // code can use its keys without touching the phone.
    TestDb db;
    for (const auto& row : from.sql("select quote(Name) || ',' || quote(Value) from DbKeyStore")) {
      db.run("insert into DbKeyStore values (" + row + ')');
    }
    // The shared secret is filed under the id that the reader has in the sender's own user table,
    // so the id is looked up by the reader's pin.
    const auto user = from.sql("select UserId from Users where Pin = '" + to.pin + "'").at(0);
    std::string nonce = "8 bytes.", frame, payload, s, r;
    // The nonce of eight characters and the counter 1 go into the prefix and again into the
    // message below. They have to agree, as the reader rebuilds the prefix from what the message
    // says.
    const auto prefix = makeUserPrefix(yul::pin::Pin(from.pin), yul::pin::Pin(to.pin), 1, nonce, 1,
                                       yul::crypto::PrefixFlags::Both);
    message.write(frame);
    db->keyStore().encryptWithSecret(frame, prefix, nonce, yul::crypto::shared::messageLabel,
                                     "kmx::data::User::sharedSecret::" + user, payload);
    db->keyStore().sign(prefix, payload, s, r);
    return {ProtectionVersion::Version1,
            nonce,
            1,
            std::make_unique<ProtectionSignature>(s, r),
            payload,
            {},
            {},
            {},
            {}};
  }
  // Settles first, so that a text still being worked on isn't missed. The text goes into the SQL
  // as it is and must not contain a quote.
  static bool hasStored(Phone& phone, const std::string& text) {
    phone.settle();
    return !phone.sql("select 1 from TextMessages where Content = '" + text + "'").empty();
  }
};

TEST_F(ProtectedChat, OutlastsTheNewsOfWhoseDeviceItIsWith) {
  const auto chat = startWithKeys();
  // User 1 keeps Bob's pin and keys but loses his registration id, and the new contact, user 2,
  // gets that id with another pin. Bob's next message fits one row by pin and the other by id, and
  // Ann has to join them without losing chat or keys.
  restartWith(ann,
              "update Users set RegIdIdent = null where UserId = 1;"
              "insert into Users (RegIdIdent, Pin) values (1002, '2e000005');"
              "insert into Contacts (UserId, CategoryId) values (2, 1)");
  write(bob, bob.list("conversation").at(0)["conversationUri"], "the swordfish");
  // The text has to arrive in the chat there was, not open a second one.
  EXPECT_EQ(chatOf(gets(ann, "the swordfish")), chat);
  write(ann, chat, "a swordfish too");
  gets(bob, "a swordfish too");
  expectNowhere("swordfish", {ann, bob});
}

TEST_F(ProtectedChat, EndsWhenAContactOnAnotherDeviceTakesItOver) {
  const auto chat = startWithKeys();
  // This time the contact, user 2, has only the new pin, while the row with the keys keeps the
  // registration id.
  restartWith(ann,
              "delete from Contacts; insert into Users (Pin) values ('2e000005');"
              "insert into Contacts (UserId, CategoryId) values (2, 1)");
  ann.forget();
  // The relay now lists Bob's account under the contact's pin. A plain text with his registration
  // id comes from there, which tells Ann that the two rows are one person.
  server.findAccount(bob.registrationId)->pin = "2e000005";
  server.use<server::Messaging>()->send(ann.pin, wireText(1, "it's me", {}),
                                        {"2e000005", bob.registrationId}, manualClient);
  EXPECT_EQ(chatOf(gets(ann, "it's me")), chat);
  ann.seesIn("conversation", R"({"conversationUri":"$","isProtected":false})", chat);
  ann.settle();
  // Protection has to go off and stay off: once Ann has settled, no list change may have shown the
  // chat as protected.
  constexpr auto stillProtected =
      R"({"listChange":{"type":"conversation","elements":[{"isProtected":true}]}})";
  EXPECT_TRUE(ann.shown(stillProtected).empty());
}

TEST_F(ProtectedChat, DoesntGoOnInPlainOnANewPhone) {
  startWithKeys();
  // The new phone has Ann's registration id but another pin, and no keys yet.
  Phone next{server, {"2e000005", ann.registrationId, ann.ecoId, "Ann"}};
  next.options.capabilities = manualClient;
  next.start();
  next.logIn();
  next.say(R"({"setupDeviceSwitch":{"migrationMessage":""}})");
  next.seesIn("user", R"({"isProtectionSupported":true})");
  const auto chat = startChat(next, bob);
  // The new phone can't protect this text, so it fails instead of going out in plain. Only the
  // text after the new exchange arrives.
  reaches(next, write(next, chat, "the swordfish"), "Failed");
  exchangeKeys(next, bob);
  write(next, chat, "a swordfish too");
  gets(bob, "a swordfish too");
  expectNowhere("swordfish", {next, bob});
}

TEST_F(ProtectedChat, TimedAndPrivateTextsAreProtectedToo) {
  const auto chat = startWithKeys();
  ann.say(R"({"textMessage":{"to":["$"],"text":"timed swordfish","ephemeral":{"viewTime":5}}})",
          chat);
  bob.seesIn("message", R"({"ephemeral":{"message":"timed swordfish"}})");

  // The private chat has a uri of its own. Bob accepts by the one he is shown, and Ann writes only
  // when hers is established.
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
  const auto conference = startProtectedConference();
  write(ann, conference, "one swordfish");
  // Each phone has its own uri for the conference, so Bob and Cat take theirs from the text that
  // arrived.
  const auto bobs = chatOf(gets(bob, "one swordfish")), cats = chatOf(gets(cat, "one swordfish"));

  // Bob and Cat have never exchanged keys: Ann has vouched for them.
  write(bob, bobs, "two swordfish");
  gets(ann, "two swordfish");
  gets(cat, "two swordfish");
  write(cat, cats, "three swordfish");
  gets(bob, "three swordfish");
  expectNowhere("swordfish", {ann, bob, cat});
}

TEST_F(ProtectedChat, AMemberWhoTurnsOutToBeAContactStaysInAConference) {
  startProtected(*this, {ann, bob, cat}, automaticClient);
  const auto conference = startProtectedConference();
  write(ann, conference, "one swordfish");
  const auto bobs = chatOf(gets(bob, "one swordfish")), cats = chatOf(gets(cat, "one swordfish"));
  // In Bob's database Cat loses her contact entry and registration id, and a new contact gets that
  // id with another pin. Her next text shows that both are the same person.
  restartWith(
      bob,
      "delete from Contacts where UserId = (select UserId from Users where Pin = '2c000003');"
      "update Users set RegIdIdent = null where Pin = '2c000003';"
      "insert into Users (RegIdIdent, Pin) values (1003, '2e000005');"
      "insert into Contacts (UserId, CategoryId) select max(UserId), 1 from Users");
  write(cat, cats, "two swordfish");
  gets(bob, "two swordfish");
  write(bob, bobs, "three swordfish");
  gets(cat, "three swordfish");
  // Exactly one row may come back: Cat under her old pin, with her registration id 1003 restored
  // and still a participant.
  EXPECT_THAT(bob.sql("select RegIdIdent || ' ' || State from Participants join Users using"
                      " (UserId) where Pin = '2c000003'"),
              testing::ElementsAre("1003 0"));  // active
}

// Ann vouches for Bob and Cat. What Dan says of them, and of her, counts in his own conference.
TEST_F(ProtectedChat, AnInvitationChangesNobodysKeysElsewhere) {
  startProtected(*this, {ann, bob, cat, dan});
  for (const auto& [one, other] : {std::pair(&ann, &bob), {&ann, &cat}, {&dan, &bob}}) {
    startChat(*one, *other);
    exchangeKeys(*one, *other);
  }
  const auto conference = startProtectedConference();
  write(ann, conference, "one swordfish");
  gets(bob, "one swordfish");
  const auto cats = chatOf(gets(cat, "one swordfish"));

  std::string key;
  TestDb other;
  // This signing key belongs to none of the phones. Dan presents it as Ann's and as Cat's. If Bob
  // adopted it beyond Dan's conference, their next texts would fail verification with him.
  other->keyStore().generateKeyPairs();
  other->keyStore().signingPublicKey(key);
  List<ProtectedParticipant> members;
  for (const Phone* phone : {&ann, &cat}) {
    members.emplace_back(new ProtectedParticipant(phone->pin, "", key, 0));
  }
  forge(dan, bob,
        sealedBy(dan, bob,
                 ConfInvite("D", "", {}, {}, std::string(32, 'k'), std::move(members), {}, {}, {},
                            nullptr)));
  // Waiting for a protected message from Bob makes sure that he has dealt with the invitation
  // before the joins arrive.
  awaitSent(bob, Type::ProtectedMessage);
  for (const Phone* phone : {&ann, &cat}) {
    forge(dan, bob, sealedBy(dan, bob, ConfJoin("D", phone->pin, {}, {}, key, 0, nullptr)));
  }
  write(cat, cats, "two swordfish");
  gets(bob, "two swordfish");
  write(ann, conference, "three swordfish");
  gets(bob, "three swordfish");
  expectNowhere("swordfish", {ann, bob, cat});
}

TEST_F(ProtectedChat, WhoIsInvitedAtTheSameMomentHearsOfTheOther) {
  Phone eve(server, {"2e000005", 1005, "eco-e", "Eve"});
  startProtected(*this, {ann, bob, cat, dan, eve}, automaticClient);
  // The inviter and his newcomer, with the uri by which the inviter knows the conference.
  struct Invitation {
    Phone &inviter, &invitee;
    std::string chat;
  };
  // Lets two members each invite somebody to the same conference while neither hears from the
  // other. Once the relay lets go, the two newcomers have to learn of each other, and all four
  // have to be able to read.
  const auto cross = [&](const Invitation& one, const Invitation& other) {
    const std::string pins[] = {one.inviter.pin, other.inviter.pin};
    // Only packets from one inviter to the other alone are held, in both directions. The
    // invitations themselves pass.
    server.intercept({server::Fate::Hold}, [=](const server::Packet& packet) {
      return (packet.from == pins[0] && packet.destinations == Texts{pins[1]}) ||
             (packet.from == pins[1] && packet.destinations == Texts{pins[0]});
    });
    for (const auto& [inviter, invitee, chat] : {one, other}) {
      inviter.say(R"({"inviteToConference":{"conversationUri":"$","invitees":[{"pin":"$"}]}})",
                  chat, invitee.pin);
    }
    const auto joins = [](Phone& phone) {
      return chatOf(phone.seesIn("message", R"({"type":"ConfWeJoined"})"));
    };
    // Both newcomers are in before the held packets are released. Otherwise one inviter might
    // already know of the other's guest and the invitations would no longer cross.
    const std::string chats[] = {joins(one.invitee), joins(other.invitee)};
    server.behave();
    for (const auto& [phone, peer] :
         {std::pair(&one.invitee, &other.invitee), {&other.invitee, &one.invitee}}) {
      const auto note = phone->seesIn("message", R"({"type":"ConfUserJoined"})");
      EXPECT_EQ(note["senderUri"], userOf(*phone, *peer));
    }
    // A newcomer and the inviter of the other one write. The remaining two have to read both
    // texts, so each pair of old and new members is covered.
    reaches(one.invitee, write(one.invitee, chats[0], "one swordfish"), "Delivered");
    reaches(other.inviter, write(other.inviter, other.chat, "two swordfish"), "Delivered");
    for (Phone* phone : {&one.inviter, &other.invitee}) {
      for (const char* text : {"one swordfish", "two swordfish"}) gets(*phone, text);
    }
  };

  // Into a conference whose owner has left, and by both partners of a chat.
  stop(ann, startProtectedConference());
  // With the owner gone the conference is no longer restricted, so Bob and Cat may invite. Both
  // wait for that news first.
  const auto left = [](Phone& phone) {
    return phone.seesIn("conversation", R"({"isConference":true,"isRestricted":false})");
  };
  cross({bob, dan, left(bob)["conversationUri"]}, {cat, eve, left(cat)["conversationUri"]});

  // Clears away what the first round has shown, so that its notes can't pass for those of the
  // second.
  for (Phone* phone : {&ann, &bob, &cat, &dan, &eve}) phone->settle(), phone->forget();
  const auto chat = talk(ann, bob);
  // Ann and Bob both turn the same chat of two into a conference, each with a different guest.
  cross({ann, cat, chat.own}, {bob, dan, chat.other});
}

TEST_F(ProtectedChat, AStrangerWhoAsksALotKeepsNoColleagueOut) {
  for (Phone* phone : {&ann, &bob}) phone->options.capabilities = automaticClient;
  startAsStrangers({ann, bob});
  const ServiceRequest question(ServiceRequest::RequestCode::PresenceRequest, {});
  // All forty requests are dealt with before Ann starts the conference, so whatever they could use
  // up is used up by then.
  for (int i = 0; i < 40; ++i) forge(dan, ann, question);
  server.awaitSettled(ann.pin);
  ann.say(R"({"startConference":{"conversationUri":"kmxpim://conversation/k","protect":true,)"
          R"("invitees":[{"pin":"$","regId":$,"applyProtected":true}]}})",
          bob.pin, bob.registrationId);
  bob.seesIn("conversation", R"({"isConference":true,"isProtected":true})");
}

TEST_F(ProtectedChat, AMemberWhoCantReadGetsNewKeysAndOneOnAnotherPinLeaves) {
  startProtected(*this, {ann, bob, cat}, automaticClient);
  const auto conference = startProtectedConference();
  // Bob never receives this text. The forged rejection names its message id and key id, so to Ann
  // it looks as if he had received it and lacked the key.
  const auto lost =
      steal<ProtectedMessage>(Type::ProtectedMessage, [&] { write(ann, conference, "again"); });
  ann.forget();
  forge(bob, ann, ProtectedMessageRejected(*lost->messageId, Reason::MissingKeys, lost->keyId),
        automaticClient);
  // Ann gives him keys again and then repeats the text without being asked.
  ann.seesIn("participant", R"({"state":"KeyExchange"})");
  gets(bob, "again");

  // Cat comes back on another pin, knowing only Ann. The profile change makes her phone send
  // something, from which Ann can tell that the member on the old pin is gone.
  cat.pin = "2c000009";
  setUpAnew(cat, {ann});
  cat.say(R"({"profileChange":{"personalMessage":"new phone"}})");
  const auto note = ann.seesIn("message", R"({"type":"ConfUserLeft"})");
  EXPECT_EQ(note["senderUri"], userOf(ann, cat));
}

TEST_F(ProtectedChat, WhoHasLostAConferenceIsShownToHaveLeftItOnceThereAreKeys) {
  startProtected(*this, {ann, bob, cat}, automaticClient);
  const auto conference = startProtectedConference();
  // Bob's phone has lost the conference together with his keys. The exchange below gives him keys
  // with Ann, but not his place in the conference.
  setUpAnew(bob, {ann, cat});
  ann.forget();
  exchangeEnds(ann, offerKeys(ann, bob, ""), "Success");
  reaches(ann, write(ann, conference, "anybody?"), "Delivered");
  bob.sleep(2min), bob.settle();  // no invitation is on its way
  const auto note = ann.seesIn("message", R"({"type":"ConfUserLeft"})");
  EXPECT_EQ(note["senderUri"], userOf(ann, bob));
  gets(cat, "anybody?");

  // Cat, who hasn't noticed, hears of his new keys when he comes back.
  ann.say(R"({"inviteToConference":{"conversationUri":"$","invitees":[{"pin":"$"}]}})", conference,
          bob.pin);
  const auto bobs = chatOf(bob.seesIn("message", R"({"type":"ConfWeJoined"})"));
  const auto id = write(bob, bobs, "back again");
  for (Phone* phone : {&ann, &cat}) gets(*phone, "back again");
  reaches(bob, id, "Delivered");
}

TEST_F(ProtectedChat, WhatTheRelayHasChangedIsRejectedAndNeverStored) {
  startProtected(*this, {ann, bob, cat, dan});
  const auto chat = startChat(ann, bob);
  exchangeKeys(ann, bob);
  startChat(cat, bob);
  exchangeKeys(cat, bob);
  // The text is lost on its way, so Bob hasn't seen it. Each call of original() reads the packet
  // afresh, so that the changes don't add up.
  const auto packet = lose(Type::ProtectedMessage, [&] { write(ann, chat, "pay 100"); });
  const auto original = [&] { return messageIn<ProtectedMessage>(packet); };

  // Payload, nonce and counter are all covered by the signature, the latter two through the
  // prefix. The fourth change hits the signature itself. One flipped bit has to be enough for
  // each.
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
  // The message itself is unchanged here, only the sender is wrong. Cat has keys with Bob, so it
  // fails against her signing key. Dan has none. When he claims to be a plain client, that counts
  // before the missing keys.
  EXPECT_EQ(rejectionOf(*original(), cat), Reason::SignatureFailed);
  EXPECT_EQ(rejectionOf(*original(), dan), Reason::MissingKeys);
  EXPECT_EQ(rejectionOf(*original(), dan, plainClient), Reason::CapabilitiesMismatch);
  EXPECT_FALSE(hasStored(bob, "pay 100"));

  // The true message still gets through, so the rejections of its changed copies haven't made it
  // count as a duplicate.
  forge(ann, bob, *original());
  gets(bob, "pay 100");
}

TEST_F(ProtectedChat, ATextThatItsReaderCantStoreFailsAndGoesAgain) {
  const auto chat = startWithKeys();
  // The trigger lets each insert of a text fail at Bob. Ann has to see that as a failure and not
  // as a delivery.
  restartWith(bob,
              "create trigger fault before insert on TextMessages"
              " begin select raise(abort, 'full'); end");
  const auto id = write(ann, chat, "fragile");
  reaches(ann, id, "Failed");
  restartWith(bob, "drop trigger fault");
  // The text goes again under its old id, and the same entry that had failed ends up delivered.
  ann.say(R"({"resendTextMessage":{"conversationUri":"$","id":"$"}})", chat, id);
  gets(bob, "fragile");
  reaches(ann, id, "Delivered");
}

TEST_F(ProtectedChat, APlainTextIsRefusedAndAPlainMessageWithoutAnIdEndsProtection) {
  startWithKeys();
  const std::string externalId = bob.list("conversation").at(0)["externalId"];
  // The plain text comes once with the id of the protected chat and once with none. Both are
  // refused, so leaving out the id is no way round.
  for (const auto& named : {std::optional(externalId), std::optional<std::string>()}) {
    EXPECT_EQ(rejectionOf(wireText(7, "forged", named), ann), Reason::ProtectionExpected);
  }
  EXPECT_FALSE(hasStored(bob, "forged"));
  bob.seesIn("message", R"({"type":"ProtectedMessageRejected"})");
  // There were two refusals, but the chat gets only one note: when the newest entry is already
  // such a note, no further one is added.
  bob.awaitLog("newest message is already ProtectedMessageRejected");

  bob.forget();
  // Here the plain message isn't a text but a leave. It isn't refused: protection goes off for
  // chat and user, and both changes are shown.
  forge(ann, bob, ConfLeave(externalId, {}, nullptr));
  bob.seesIn("conversation", R"({"isProtected":false})");
  bob.seesIn("user", R"({"isProtected":false})");
}

// The relay sees the ids of protected chats.
TEST_F(ProtectedChat, APlainInvitationLetsNoStrangerIn) {
  startWithKeys();
  const std::string id = bob.list("conversation").at(0)["externalId"];
  inject(bob, ConfInvite(id, "", {}, {}, {}, {}, {}, {}, {}, nullptr), dan);
  // The invitation names the protected chat but comes in plain from a stranger. Bob's database
  // must not mention Dan's pin in any table.
  EXPECT_EQ(tablesWith(bob, dan.pin), Texts{});
}

// Its members could ask for its key, which is the secret of the two.
TEST_F(ProtectedChat, NobodyMakesAConferenceOfItWithoutANewKey) {
  startProtected(*this, {ann, bob, cat});
  for (Phone* phone : {&ann, &cat}) {
    startChat(*phone, bob);
    exchangeKeys(*phone, bob);
  }
  // The id of the chat between Ann and Bob, where Cat has no part.
  const auto id = ann.sql("select ExternalId from Conversations").at(0);
  // All three messages are properly sealed with Cat's own keys, so the signature is no ground to
  // reject them. Bob has to refuse each for what it asks, hence three lines in the log.
  forge(cat, bob, sealedBy(cat, bob, ConfInvite(id, "", {}, {}, {}, {}, {}, {}, {}, nullptr)));
  forge(cat, bob, sealedBy(cat, bob, ConfJoin(id, cat.pin, {}, {}, {}, {}, nullptr)));
  forge(cat, bob, sealedBy(cat, bob, ConfLeave(id, {}, nullptr)));
  bob.awaitLog("Refusing to make a conference without a key of its own", 3);
  for (const auto& chat : bob.list("conversation")) EXPECT_EQ(chat["isConference"], "false");
}

TEST_F(ProtectedChat, GrowsIntoAConferenceWithANewKey) {
  startProtected(*this, {ann, bob, cat}, automaticClient);
  const auto chat = startChat(ann, bob);
  exchangeEnds(ann, offerKeys(ann, bob, ""), "Success");
  write(ann, chat, "just us");
  const auto bobs = chatOf(gets(bob, "just us"));
  ann.say(R"({"inviteToConference":{"conversationUri":"$","invitees":[{"pin":"$"}]}})", chat,
          cat.pin);
  cat.seesIn("conversation", R"({"isConference":true,"isProtected":true})");
  // Bob has to know of Cat before he writes, or his text might be meant for Ann alone.
  bob.seesIn("message", R"({"type":"ConfUserJoined"})");
  // Bob goes on under the uri he had for the chat of two, so the chat has grown and has not been
  // replaced.
  write(bob, bobs, "a swordfish");
  for (Phone* phone : {&ann, &cat}) gets(*phone, "a swordfish");
  expectNowhere("swordfish", {ann, bob, cat});
}

TEST_F(ProtectedChat, WhatComesBeforeTheKeyOfItsConferenceWaitsForIt) {
  startProtected(*this, {ann, bob, cat}, automaticClient);
  const auto chat = startChat(ann, bob), other = startChat(cat, bob);
  for (Phone* phone : {&ann, &cat}) exchangeEnds(*phone, offerKeys(*phone, bob, ""), "Success");
  // What a member writes to one whose invitation is late.
  const auto outruns = [&](const char* text, Phone& inviter, const std::string& grown,
                           const Phone& newcomer, Phone& late, Phone& member) {
    // Holds back just the protected messages from the inviter to the late one, and with them the
    // invitation. The member's text overtakes it and has to be kept until the invitation comes.
    server.intercept({server::Fate::Hold}, [&](const server::Packet& packet) {
      return packet.from == inviter.pin && packet.destinations == Texts{late.pin} &&
             carries(packet, Type::ProtectedMessage);
    });
    inviter.say(R"({"inviteToConference":{"conversationUri":"$","invitees":[{"pin":"$"}]}})", grown,
                newcomer.pin);
    // A member who is the newcomer sees that she has joined herself. One who was there before sees
    // that somebody else has.
    const auto joined = member.seesIn("message", R"({"type":"$"})",
                                      &member == &newcomer ? "ConfWeJoined" : "ConfUserJoined");
    write(member, chatOf(joined), text);
    late.awaitLog("waits for the invitation");
    server.behave();
    gets(late, text);
    // The late one's trouble with the text must not have been taken for his leaving the
    // conference.
    EXPECT_EQ(member.sql("select * from TextMessages where ConfUserLeftReason >= 0"), Texts{});
  };
  // Ann invites Cat into her chat with Bob. Cat is both the newcomer and the late one, and Bob
  // writes.
  outruns("a swordfish", ann, chat, cat, cat, bob);
  // Here the late one knows its id as that of his chat of two.
  write(cat, other, "just us"), gets(bob, "just us");
  // Cat invites Ann into her chat with Bob. Ann is the newcomer and writes at once, and Bob is
  // late although he was there before.
  outruns("a mackerel", cat, other, ann, bob, ann);
}

TEST_F(ProtectedChat, AnExpiredTextLeavesOnlyItsPlace) {
  const auto chat = startWithKeys();
  write(bob, bob.list("conversation").at(0)["conversationUri"], "stays");
  gets(ann, "stays");
  // The text is taken off its way so that its expiry can be shortened, which spares the test a
  // wait of a minute.
  const auto text =
      steal<ProtectedMessage>(Type::ProtectedMessage, [&] { write(ann, chat, "a swordfish"); });
  text->expiry = 1;  // a policy's least is a minute
  forge(ann, bob, *text);
  bob.seesIn("message", R"({"id":"$","type":"Expired"})", gets(bob, "a swordfish")["id"]);
  // The expired text keeps its row and its order in the chat, but a blank has taken the place of
  // its words.
  EXPECT_EQ(contents(bob), (Texts{"", "stays", " "}));
}

TEST_F(ProtectedChat, TheUsersOwnTextsExpireInTimeThoughTheClockWasAhead) {
  // The keys are made while the clock is right. Then it jumps a year ahead, with an expiry of 60
  // seconds set. If the end were reckoned from the wrong clock alone, it would lie a year off and
  // the two minutes of sleep wouldn't reach it.
  ann.setClock(0s);
  const auto chat = startWithKeys();
  ann.stop();
  ann.sql("update Profile set MessageExpiry = 60");
  ann.setClock(std::chrono::days(365));
  ann.start();
  const auto expires = [&](const std::string& id) {
    ann.settle();
    ann.sleep(2min);
    ann.pass();
    ann.seesIn("message", R"({"id":"$","type":"Expired"})", id);
  };
  expires(write(ann, chat, "a swordfish"));
  // As it is stored before the relay has told the time.
  const auto id = write(ann, chat, "a mackerel");
  restartWith(ann,
              "update TextMessages set ExpiryTimestamp = Timestamp + 60 where Ordinal = " + id);
  expires(id);
}

TEST_F(ProtectedChat, TextsForAPeerWithoutKeysWaitForTheirWritersNextExchange) {
  const auto chat = startWithKeys();
  // Ann still holds the old keys and Bob has none, so he rejects what she seals. The text stays
  // pending and goes again once Ann has run a new exchange.
  setUpAnew(bob, {ann});
  const auto id = write(ann, chat, "still there?");
  reaches(ann, id, "Pending");
  ann.seesIn("message", R"({"type":"ProtectedMessageRejected"})");
  exchangeKeys(ann, bob);
  gets(bob, "still there?");
  reaches(ann, id, "Delivered");
}

TEST_F(ProtectedChat, AllChatsWithOnePersonGetTheirTextsOutAndGoWhenHeIsBlocked) {
  const auto chat = startWithKeys();
  // Gives Ann a second chat with the same participant as the first. Its id of -1 keeps clear of
  // the one that exists.
  restartWith(ann,
              "insert into Conversations (ConversationId, UriId, ExternalId, Timestamp)"
              " values (-1, 'first', 'FIRST', 1);"
              "insert into Participants (ConversationId, UserId, State, IsInitial, Timestamp)"
              " select -1, UserId, State, IsInitial, Timestamp from Participants");
  setUpAnew(bob, {ann});
  reaches(ann, write(ann, chat, "still there?"), "Pending");
  ann.seesIn("message", R"({"type":"ProtectedMessageRejected"})");
  exchangeKeys(ann, bob);
  gets(bob, "still there?");

  ann.say(R"({"contactRemove":{"uri":"$","ignore":false}})", userOf(ann, bob));
  ann.seesRemoved("contact", "{}");
  ann.say(R"({"addUserBlockedItem":{"pin":"$","types":["All"]}})", bob.pin);
  // Blocking Bob has to remove both chats, the one made by hand included.
  for (const std::string& gone : {chat, std::string("kmxpim://conversation/first")}) {
    ann.seesRemoved("conversation", fill(R"({"conversationUri":"$"})", gone));
  }
}

TEST_F(ProtectedChat, TheyFailWhenThePeerStartsIt) {
  const auto chat = startWithKeys();
  setUpAnew(bob, {ann});
  const auto id = write(ann, chat, "still there?");
  reaches(ann, id, "Pending");
  // Bob starts the exchange this time. The pending text then fails instead of going out under keys
  // that Ann didn't ask for, and he must not get it later either.
  startChat(bob, ann);
  exchangeKeys(bob, ann);
  reaches(ann, id, "Failed");
  write(ann, chat, "now?");
  gets(bob, "now?");
  EXPECT_FALSE(hasStored(bob, "still there?"));
}

TEST_F(ProtectedChat, WithAutomaticPassphrasesTheyGoAgainUnasked) {
  const auto chat = startWithKeys(automaticClient);
  // Nobody offers keys in this test. Bob's missing keys alone have to set off the exchange, after
  // which the text goes again.
  setUpAnew(bob, {ann});
  const auto id = write(ann, chat, "still there?");
  gets(bob, "still there?");
  reaches(ann, id, "Delivered");
}

// Bob has the keys then, and Ann still waits for them.
TEST_F(ProtectedChat, TheNextTextHealsAnExchangeWhoseEndWasLost) {
  startProtected(*this, {ann, bob}, automaticClient);
  startChat(ann, bob);
  lose(Type::ProtectionKeyExchange4, [&] { offerKeys(ann, bob, ""); });
  // Neither side offers keys again. Bob's text alone has to bring Ann to the end of the exchange.
  const auto id = write(bob, startChat(bob, ann), "any news?");
  gets(ann, "any news?");
  reaches(bob, id, "Delivered");
}

TEST_F(ProtectedChat, AnExchangeThatWasLostKeepsNobodyFromTheNextOne) {
  const auto chat = startWithKeys(automaticClient);
  setUpAnew(bob, {ann});
  // Ann's text sets off a new exchange, but its first message is lost. She is left waiting for an
  // answer that can't come.
  lose(Type::ProtectionKeyExchange1, [&] { write(ann, chat, "hello"); });
  ann.settle();
  // Makes the stuck exchange look older instead of waiting. Ann's next text may then start another
  // one, which has to carry both texts through.
  restartWith(ann, "update UserKeyExchanges set Timestamp = Timestamp - 700");
  write(ann, chat, "still there?");
  for (const auto* text : {"hello", "still there?"}) gets(bob, text);
}

TEST_F(ProtectedChat, OnAnotherPinProtectionEndsVisiblyUntilANewExchange) {
  const auto chat = startWithKeys();
  // Bob is off, so the text gets no further than the relay. It is sealed for keys that he no
  // longer has when he returns on another pin.
  bob.stop();
  const auto unheard = write(ann, chat, "an unheard swordfish");
  reaches(ann, unheard, "Sent");
  bob.pin = "2b000009";
  setUpAnew(bob, {ann});
  ann.forget();
  startChat(bob, ann);
  const auto offered = offerKeys(bob, ann, "it is me");
  // The offer from the new pin is enough to end protection at Ann, before any passphrase is
  // entered.
  ann.seesIn("conversation", R"({"isProtected":false})");
  ann.seesIn("user", R"({"pin":"2b000009","isProtected":false})");
  reaches(ann, unheard, "Failed");
  // Between the end of protection and the new keys, texts fail rather than go out in plain.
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
  // Thirty bytes make forty characters in base64, four for every three, with no padding.
  EXPECT_EQ(made["key"].str().size(), 40u);
  EXPECT_EQ(read(bobsCalls, ann, sealed)["key"], made["key"].str());

  // Ann made this key herself. With Bob named as its creator, the signature is checked against his
  // key and can't hold.
  EXPECT_EQ(read(annsCalls, bob, sealed)["result"], "InvalidKey");
  EXPECT_EQ(read(bobsCalls, ann, sealed.substr(0, 40))["result"], "InvalidKey");
  // Swapping A and B makes sure that the character changes and is still a valid base64 digit, so
  // the damage lies in the content and not in the encoding.
  char& digit = sealed[sealed.size() - 10];
  digit = digit == 'A' ? 'B' : 'A';
  EXPECT_EQ(read(bobsCalls, ann, sealed)["result"], "InvalidKey");
  // The sizes 0 and 8193 lie just outside the allowed range of 1 to 8192.
  EXPECT_EQ(make(bob, 0)["result"], "GeneralFailure");
  EXPECT_EQ(make(bob, 8193)["result"], "GeneralFailure");
  // Ann knows Cat but has no keys with her. Dan wasn't among those the story started with, so to
  // Ann he is no user at all.
  EXPECT_EQ(make(cat, 16)["result"], "NoProtection");
  EXPECT_EQ(make(dan, 16)["result"], "NoSuchUser");
}

}  // namespace
}  // namespace testing_support
