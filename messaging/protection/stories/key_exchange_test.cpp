/*
 * Runs passphrase key exchanges between two simulated phones, Ann and Bob, over a simulated relay.
 * One side offers keys, the other is asked for the passphrase, and four protocol messages carry
 * the exchange to its end. To reach the awkward states, messages are held, lost, or stolen and
 * sent on in changed form, and stored keys are swapped while a phone restarts. The outcome is read
 * from what each phone shows, from its log and from its database.
 */
#include "testing/protection_story.h"

namespace testing_support {
namespace {

using namespace yul::yul_im;
using KeyExchange = ProtectionStory;
using Type = ProtectionStory::Type;

constexpr auto exchanges = "userKeyExchange";

TEST_F(KeyExchange, ATypedPassphraseProtectsTheChat) {
  ann.options.settings.core["logThreshold"] = bob.options.settings.core["logThreshold"] = "8";
  const auto chat = startWithChat();
  // With no keys yet, the text has to fail rather than go out in plain.
  reaches(ann, write(ann, chat, "too early"), "Failed");
  exchangeKeys(ann, bob);
  for (Phone* phone : {&ann, &bob}) {
    phone->seesIn("message", R"({"type":"KeyExchange"})");
    phone->seesIn("user", R"({"isProtected":true})");
    phone->seesIn("conversation", R"({"isProtected":true})");
  }
  const auto id = write(ann, chat, "the swordfish");
  gets(bob, "the swordfish");
  reaches(ann, id, "Delivered");

  // The keys outlive the process.
  bob.restart();
  write(bob, bob.list("conversation").at(0)["conversationUri"], "a swordfish too");
  gets(ann, "a swordfish too");
  // The word stands in the texts of both directions, so one search covers both.
  expectNowhere("swordfish", {ann, bob});
  expectNowhere("open sesame", {ann, bob});
}

TEST_F(KeyExchange, AnAutomaticOneAsksNobody) {
  const auto chat = startWithChat(automaticClient);
  // The passphrase is empty and Bob enters nothing, yet both sides have to end in success.
  exchangeEnds(ann, offerKeys(ann, bob, ""), "Success");
  bob.seesIn(exchanges, R"({"state":"Success"})");
  bob.sees(R"({"listAdd":{"type":"conversation","elements":[{"isProtected":true}]}})");
  bob.seesIn("participant", R"({"userUri":"$"})", userOf(bob, ann));
  bob.seesGlobal("hasNewMessage", "true");
  write(ann, chat, "hello");
  gets(bob, "hello");
}

TEST_F(KeyExchange, ThereAreFiveTriesAtThePassphrase) {
  startWithChat();
  // In each round four wrong entries leave 4, 3, 2 and then 1 try. The fifth entry decides: the
  // right one still succeeds, another wrong one fails the exchange at both ends.
  for (const auto& [last, end] : {std::pair{"right", "Success"}, {"wrong", "FailedAuthError"}}) {
    const auto offered = offerKeys(ann, bob, "right");
    const auto asked = askedForPassphrase(bob);
    for (int left = 4; left; --left) {
      enterPassphrase(bob, asked, "wrong");
      bob.seesIn(exchanges, R"({"id":"$","attemptsRemaining":$})", asked, left);
      // Waits until Bob is asked again, so that the next entry answers a new question.
      askedForPassphrase(bob);
    }
    enterPassphrase(bob, asked, last);
    exchangeEnds(ann, offered, end);
    exchangeEnds(bob, asked, end);
  }
}

TEST_F(KeyExchange, OfTwoThatCrossThatOfTheLowerPinStands) {
  const auto chat = startWithChat();
  startChat(bob, ann);
  // Both offers are held until both have been made, so each phone has sent its own before it sees
  // the other's.
  server.intercept([](const auto&) { return server::Verdict{server::Fate::Hold}; });
  const auto anns = offerKeys(ann, bob, "hers"), bobs = offerKeys(bob, ann, "his");
  server.behave();
  exchangeEnds(bob, bobs, "FailedCancelledLocal");
  bob.awaitLog("since key exchange with the same externalId already exists");
  // Bob's own offer is gone by now, so it is Ann's passphrase that he has to enter.
  enterPassphrase(bob, askedForPassphrase(bob), "hers");
  exchangeEnds(ann, anns, "Success");
  write(ann, chat, "hello");
  gets(bob, "hello");
}

TEST_F(KeyExchange, ANewOneOrTheChatsRemovalCancelsItAtThePeer) {
  startWithChat();
  offerKeys(ann, bob, "first");
  const auto first = askedForPassphrase(bob);
  // Ann offers again while Bob is still being asked about the first. His first question ends as
  // cancelled from afar and he is asked anew.
  const auto offered = offerKeys(ann, bob, "second");
  exchangeEnds(bob, first, "FailedCancelledRemote");
  askedForPassphrase(bob);
  stop(bob, bob.list("conversation").at(0)["conversationUri"]);
  exchangeEnds(ann, offered, "FailedCancelledRemote");
}

// The parameter is the message that gets lost, so each run breaks off the exchange one step later.
struct CutKeyExchange : ProtectionStory, testing::WithParamInterface<Type::type> {};

TEST_P(CutKeyExchange, MakesWayForANewOne) {
  const auto chat = startWithChat();
  lose(GetParam(), [&] {
    offerKeys(ann, bob, "first");
    // Bob never hears of an offer whose first message is lost, so waiting for his passphrase
    // question would be in vain.
    if (GetParam() == Type::ProtectionKeyExchange1) return;
    enterPassphrase(bob, askedForPassphrase(bob), "first");
  });
  // Both phones start again with whatever the broken exchange has left in their databases, and
  // that must not block the new one.
  ann.kill();
  bob.kill();
  start({ann, bob});
  exchangeKeys(ann, bob);
  write(ann, chat, "hello");
  gets(bob, "hello");
}

INSTANTIATE_TEST_SUITE_P(AfterEachMessage, CutKeyExchange,
                         testing::Values(Type::ProtectionKeyExchange1, Type::ProtectionKeyExchange2,
                                         Type::ProtectionKeyExchange3,
                                         Type::ProtectionKeyExchange4));

TEST_F(KeyExchange, APointThatIsNotOnTheCurveEndsIt) {
  startWithChat();
  // Stands in for a key: a 2 and 66 bytes with all bits set, 67 in all. It is tried in the first
  // message and then in the second, so each side has to refuse it once.
  const auto noPoint = '\x02' + std::string(66, '\xff');
  auto first = steal<ProtectionKeyExchange1>(Type::ProtectionKeyExchange1,
                                             [&] { offerKeys(ann, bob, "pw"); });
  first->key = noPoint;
  forge(ann, bob, *first);
  // The bad key in the first message doesn't keep Bob from being asked. The exchange ends only
  // after he has entered the passphrase.
  const auto asked = askedForPassphrase(bob);
  enterPassphrase(bob, asked, "pw");
  exchangeEnds(bob, asked, "FailedCancelledLocal");

  const auto offered = offerKeys(ann, bob, "pw");
  const auto askedAgain = askedForPassphrase(bob);
  auto second = steal<ProtectionKeyExchange2>(Type::ProtectionKeyExchange2,
                                              [&] { enterPassphrase(bob, askedAgain, "pw"); });
  second->key = noPoint;
  forge(bob, ann, *second);
  exchangeEnds(ann, offered, "FailedCancelledLocal");
  exchangeEnds(bob, askedAgain, "FailedCancelledRemote");
  // Neither failed exchange may have switched protection on.
  EXPECT_TRUE(ann.sql("select 1 from Users where ProtectionEnabled").empty());
}

TEST_F(KeyExchange, WhoShowsAKeyThatHeDoesntHoldIsFoundOut) {
  startWithChat();
  // Each liar shows the other's public key of one kind as his own, while the private half in his
  // store stays what it was. The last column is what the deceived side has to log.
  const std::tuple<Phone*, Phone*, std::string, const char*> cases[] = {
      {&bob, &ann, "signing", "Signature verification failed for ProtectionKeyExchange2"},
      {&ann, &bob, "signing", "Signature verification failed for ProtectionKeyExchange3"},
      {&ann, &bob, "encryption", "Auth tag verification failed for ProtectionKeyExchange3"}};
  for (const auto& [liar, other, kind, complaint] : cases) {
    const auto named = " where Name = 'kmx_" + kind + "_key_pair_public'";
    // quote() returns the value as an SQL literal, so it can go straight into an update, both to
    // plant the foreign key and to put the own one back.
    const auto keyOf = [&](Phone* phone) {
      return phone->sql("select quote(Value) from DbKeyStore" + named).at(0);
    };
    const auto own = keyOf(liar);
    restartWith(*liar, "update DbKeyStore set Value = " + keyOf(other) + named);
    const auto offered = offerKeys(ann, bob, "pw"), asked = askedForPassphrase(bob);
    enterPassphrase(bob, asked, "pw");
    other->awaitLog(complaint);
    // The other side finds the fault and cancels, so the liar sees a remote cancellation under his
    // own id of the exchange.
    exchangeEnds(*liar, liar == &ann ? offered : asked, "FailedCancelledRemote");
    restartWith(*liar, "update DbKeyStore set Value = " + own + named);
  }

  // The fourth message is genuine here. It is kept back until Ann's stored proof key has been
  // overwritten, so that the two no longer fit together.
  const auto offered = offerKeys(ann, bob, "pw");
  const auto last = steal<ProtectionKeyExchange4>(
      Type::ProtectionKeyExchange4, [&] { enterPassphrase(bob, askedForPassphrase(bob), "pw"); });
  restartWith(ann, "update UserKeyExchanges set CryptoProofKey = zeroblob(32)");
  forge(bob, ann, *last);
  exchangeEnds(ann, offered, "FailedCancelledLocal");
  ann.awaitLog("Auth tag verification failed for ProtectionKeyExchange4");
}

TEST_F(KeyExchange, OneThatTheRelayRefusesHasTimedOut) {
  startWithChat();
  treat(Type::ProtectionKeyExchange1, {server::Fate::Refuse, 2});
  exchangeEnds(ann, offerKeys(ann, bob, "pw"), "FailedTimedOut");
}

TEST_F(KeyExchange, AChangedOrMisplacedMessageEndsItOrIsIgnored) {
  startWithChat();
  const auto offered = offerKeys(ann, bob, "pw");
  const auto asked = askedForPassphrase(bob);
  auto third = steal<ProtectionKeyExchange3>(Type::ProtectionKeyExchange3,
                                             [&] { enterPassphrase(bob, asked, "pw"); });
  // Ann waits for the fourth message, so the third is out of order for her. She only logs it: her
  // exchange is still open further down.
  forge(bob, ann, *third);
  ann.awaitLog("out of order expected ProtectionKeyExchange4");
  third->header->method = ProtectionKeyExchangeHeader::Method::Symmetric;
  forge(ann, bob, *third);
  bob.awaitLog("unsupported method Symmetric");

  // The method is put right again, so that the flipped bit is the only thing wrong. Unlike the two
  // before, this message ends the exchange on both sides.
  third->header->method = ProtectionKeyExchangeHeader::Method::Speke;
  third->encmacPayload->encryptedPayload[9] ^= 1;
  forge(ann, bob, *third);
  exchangeEnds(bob, asked, "FailedCancelledLocal");
  exchangeEnds(ann, offered, "FailedCancelledRemote");
}

}  // namespace
}  // namespace testing_support
