/*
 * Drives test phones against a test server and checks how invitations by PIN, barcode, tag and
 * mail link become contacts, or don't. The fixture's helpers send requests as a user interface
 * would and wait for the resulting list entries, whose ids later steps pass back in. The order of
 * events is forced by letting the server hold, lose or refuse packets until behave(), and by
 * stopping, killing and restarting phones. The waits for log lines and settle() belong to the
 * scenarios: without them a step could overtake the traffic that it depends on.
 */
#include <gmock/gmock.h>

#include "messaging/cmime/cmime.h"
#include "messaging/invitations/invitation_data.h"
#include "programs/server/services/messaging/messaging.h"
#include "programs/server/services/profiles.h"
#include "testing/story.h"

namespace testing_support {
namespace {

using kmx::invitation::InvitationData;
using testing::HasSubstr;
using testing::Not;

constexpr auto pending = "pendingContact";
constexpr auto question = R"(,"securityQuestion":"Where?","securityAnswer":"Orléans")";

// New invitations, acceptances and refusals share this content type, so counts made with it
// include the answers.
const auto isInvitation = [](const server::Packet& packet) {  // or an answer to one
  return packet.contentType == "CMIME";
};
const auto isConfirmation = server::carrying(yul::yul_im::Message::InviteAcceptedDataBlob);

// An id is valid on one phone: inviter and invited list the same invitation under ids of their
// own, so a test that follows both sides keeps two.
struct Invitations : Story {
  // Answers the inviter's id of it.
  std::string invite(Phone& from, const server::Account& to, const std::string& greeting = "hi",
                     const std::string& more = {}) {
    from.say(R"({"contactInvitation":{"pin":"$","greeting":"$","categoryId":1$}})", to.pin,
             greeting, Raw{more});
    return from.seesIn(pending, R"({"incoming":false})")["id"];
  }
  // Waiting for the status New also shows that the invitation was not accepted unasked.
  std::string asked(Phone& phone) {
    return phone.seesIn(pending, R"({"incoming":true,"status":"New"})")["id"];
  }
  void accept(Phone& phone, const std::string& id, const std::string& more = {}) {
    phone.say(R"({"contactInvitationAccept":{"id":"$","categoryId":1$}})", id, Raw{more});
  }
  // Returns once the entry has left the phone's own list. With ignore set, the sender's later
  // invitations are refused as well.
  void decline(Phone& phone, const std::string& id, bool ignore = false) {
    phone.say(R"({"contactInvitationDelete":{"id":"$","ignore":$,"sendResponse":true}})", id,
              ignore);
    phone.seesRemoved(pending, R"({"id":"$"})", id);
  }

  // The data of a tag or a link that has been handed over.
  std::string handOut(Phone& phone, const char* type, const std::string& more = {}) {
    phone.say(R"({"inviteCreate":{"type":"$"$}})", type, Raw{more});
    const auto created = phone.sees(R"({"inviteCreated":{}})");
    phone.say(R"({"inviteSent":{"id":"$"}})", created["id"].str());
    phone.seesIn(pending, R"({"id":"$","inviteMethod":"$"})", created["id"].str(), type);
    return created["invite"];
  }
  void open(Phone& phone, const std::string& data, const char* type, bool autoAccept) {
    phone.say(R"({"inviteReceived":{"invite":"$","type":"$","autoAccept":$,"cookie":"k"}})", data,
              type, autoAccept);
  }

  // Looks from both sides: each phone must list a contact, and the user behind it must carry the
  // peer's PIN, registration id and name.
  void becomeContacts(Phone& one, Phone& other) {
    for (auto [phone, peer] : {std::pair{&one, &other}, {&other, &one}}) {
      const std::string uri = phone->seesIn("contact", "{}")["uri"];
      EXPECT_TRUE(phone->element("user", fill(R"({"uri":"$"})", uri))
                      .matches(fill(R"({"pin":"$","regId":"$","displayName":"$"})", peer->pin,
                                    peer->registrationId, peer->displayName)));
    }
  }

  // Puts a message into the server under any sender's PIN, so that no phone has to have written
  // it. Without data it is plain text, as old clients send.
  void forge(const std::string& from, const Phone& to, const std::string& text,
             const std::optional<InvitationData>& data) {
    std::string message;
    kmx::cmime::writeMessage(to.pin, from, text,
                             data ? std::optional(data->encode()) : std::nullopt, message);
    server.deliver(to.pin, {.from = from, .contentType = "CMIME", .data = message});
  }
};

TEST_F(Invitations, AndTheirAnswersWaitForRoomOnAFullDisk) {
  for (Phone* phone : {&ann, &bob}) phone->fillDisk(false);
  startAsStrangers({ann, bob});
  // The disk is full before the message is sent and has room again only after the phone has logged
  // the message and come to rest, so its first handling surely meets the full disk.
  const auto arrivesWithoutRoom = [](Phone& phone, const char* what, const auto& send) {
    phone.fillDisk();
    send();
    phone.awaitLog(what);
    phone.settle();
    phone.fillDisk(false);
  };
  arrivesWithoutRoom(bob, "Received new Invite", [&] { invite(ann, bob); });
  const std::string id = asked(bob);
  arrivesWithoutRoom(ann, "Received Accept", [&] { accept(bob, id); });
  // Nothing is sent a second time by the test itself, so both messages must have been kept and
  // handled once there was room.
  becomeContacts(ann, bob);
}

TEST_F(Invitations, TwoPhonesBecomeContactsAndHearOfEachOther) {
  bob.options.settings.core["logThreshold"] = "8";
  startAsStrangers({ann, bob});
  ann.say(R"({"profileChange":{"personalMessage":"at sea"}})");
  invite(ann, bob, "dinner at 19:30?", R"(,"nickname":"Bobby")");
  bob.seesIn("user", R"({"pin":"$","displayName":"Ann"})", ann.pin);
  const auto invitation = bob.seesIn(pending, R"({"greeting":"dinner at 19:30?","read":false})");
  bob.seesGlobal("hasNewInvite", "true");
  accept(bob, invitation["id"]);
  bob.seesIn(pending, R"({"status":"Accepted"})");
  bob.seesGlobal("hasNewInvite", "false");
  becomeContacts(ann, bob);
  ann.seesIn("user", R"({"nickname":"Bobby"})");
  bob.seesIn("user", R"({"personalMessage":"at sea"})");
  // The greeting is the user's own text and mustn't turn up in the log.
  EXPECT_THAT(bob.log(), Not(HasSubstr("dinner")));

  // With the key that they share, the end of the contact is believed.
  ann.say(R"({"contactRemove":{"uri":"$","ignore":false}})",
          ann.list("contact").at(0)["uri"].str());
  bob.seesRemoved("contact", "{}");
}

TEST_F(Invitations, WhoseAcceptancesCrossLeaveBothWithOneKey) {
  startAsStrangers({ann, bob});
  invite(ann, bob), invite(bob, ann);
  const auto anns = asked(ann), bobs = asked(bob);
  // Holding everything makes both accept before either hears of the other's acceptance.
  server.intercept([](const auto&) { return server::Verdict{server::Fate::Hold}; });
  accept(ann, anns), accept(bob, bobs);
  ann.settle(), bob.settle();
  server.behave();
  // There are two invitations and so two exchanges. The key is put to the test only after each
  // phone has received the second.
  for (Phone* phone : {&ann, &bob}) phone->awaitLog("Received YUL_IM ContactKeyExchange", 2);

  // The removal is believed only under the shared key, so Bob's losing the contact shows that both
  // hold the same one.
  ann.say(R"({"contactRemove":{"uri":"$","ignore":false}})",
          ann.list("contact").at(0)["uri"].str());
  bob.seesRemoved("contact", "{}");
}

TEST_F(Invitations, WaitForWhoIsOffline) {
  // Gives Bob an account that can be invited while his phone isn't running yet.
  bob.setUp();
  startAsStrangers({ann});
  invite(ann, bob);
  eventually("the relay to take it",
             [&] { return ann.sql("select MsgState from Invitations").at(0) == "1"; });
  // She has to be down while her database is changed. Cutting the private key to 21 bytes takes
  // off the passphrase digest, so she has no answer proof to compare and must still take the
  // acceptance.
  ann.stop();
  // As older versions have left it.
  ann.sql("update Invitations set LocalPrivateKey = substr(LocalPrivateKey, 1, 21)");
  bob.start();
  accept(bob, asked(bob));
  bob.seesIn(pending, R"({"status":"Accepted"})");
  ann.start();
  becomeContacts(ann, bob);
}

TEST_F(Invitations, ThatTheRelayNeverTookGoAtTheNextStart) {
  startAsStrangers({ann, bob});
  // The relay is down from before the act until after the kill, so whatever the other side gets to
  // see was sent after the new start.
  const auto whileOffline = [&](Phone& phone, const auto& act) {
    server.stopRelay();
    act();
    phone.settle();
    phone.kill();
    server.startRelay();
    phone.start();
  };
  whileOffline(ann, [&] { invite(ann, bob); });
  const auto id = asked(bob);
  whileOffline(bob, [&] { accept(bob, id); });
  becomeContacts(ann, bob);
}

TEST_F(Invitations, WhoseMessagesTimeOutGoOnWithTheNextPassOrStartAndOnlyThen) {
  for (Phone* phone : {&ann, &bob}) phone->options.settings.core["logThreshold"] = "6";
  startAsStrangers({ann, bob});
  // Refuses the chosen packets until the phone has logged a timeout. The log is counted from its
  // beginning, which is why Ann's second failure is awaited with nth = 2.
  const auto inVain = [&](Phone& phone, const auto& isLate, const auto& act, int nth = 1) {
    server.intercept({server::Fate::Refuse, 6}, isLate);
    act();
    phone.awaitLog("Error HvxTimeout", nth);
    server.behave();
  };
  inVain(ann, isInvitation, [&] { invite(ann, bob); });
  ann.pass();
  const auto id = asked(bob);
  inVain(bob, isInvitation, [&] { accept(bob, id); });
  // Ann confirms when Bob's acceptance reaches her, so it is his pass that sets off the message
  // that fails on her side.
  inVain(
      ann, isConfirmation, [&] { bob.pass(); }, 2);
  // This time a restart instead of a pass has to send what timed out.
  ann.restart();
  becomeContacts(ann, bob);

  for (Phone* phone : {&ann, &bob}) {
    // MsgState 0 marks what the relay hasn't taken yet; no such row may be left on either phone.
    eventually("the relay to take all",
               [&] { return phone->sql("select 1 from Invitations where MsgState = 0").empty(); });
  }
  // An invitation that was repeated while its confirmation was on its way is still answered.
  eventually("silence", [&] {
    // Forgets the packets of the round before, so that each try judges its own: a pass, a restart
    // and a rest on both phones must bring no invitation or answer.
    server.forget();
    for (Phone* phone : {&ann, &bob}) phone->pass(), phone->restart(), phone->settle();
    return std::ranges::none_of(server.packets(), isInvitation);
  });
}

TEST_F(Invitations, WhoseConfirmationsTimeOutNeedNoSecondAcceptance) {
  startAsStrangers({ann, bob});
  server.intercept({server::Fate::Refuse, 6}, isConfirmation);
  invite(ann, bob);
  accept(bob, asked(bob));
  eventually("a repetition", [&] {
    // More than one confirmation among the packets means that Ann has tried again after a refusal.
    return ann.pass(), std::ranges::count_if(server.packets(), isConfirmation) > 1;
  });
  server.behave();
  eventually("the contact", [&] { return ann.pass(), !bob.list("contact").empty(); });
  // One invitation and one acceptance: the lost confirmations were made good without either being
  // repeated.
  EXPECT_EQ(std::ranges::count_if(server.packets(), isInvitation), 2);
}

TEST_F(Invitations, ThatAreRefusedWhileTheServiceIsDisabledGoAgainOnlyAfterAWhile) {
  ann.sleep({});
  startAsStrangers({ann, bob});
  // Refuses two kinds of Ann's packets, her profile requests and her invitations, and lets all
  // others through.
  server.intercept([&](const server::Packet& packet) -> std::optional<server::Verdict> {
    const bool isDisabled = carries(packet, yul::yul_im::Message::UserProfileRequest);
    if (packet.from != ann.pin || (!isDisabled && !isInvitation(packet))) return std::nullopt;
    return server::Verdict{server::Fate::Refuse, isDisabled ? 14 : 6};
  });
  // Changing the name makes her phone ask the service, and the refusal of that request is what
  // shows it as disabled.
  ann.say(R"({"profileChange":{"displayName":"Annie"}})");
  ann.seesGlobal("setupState", R"({"state":"Disabled"})");
  invite(ann, bob);
  for (int i = 0; i < 20; ++i) {  // each comes after the reports on what was sent before it
    forge(cat.pin, ann, "hi", {});
    server.awaitSettled(ann.pin);
  }
  // Twenty incoming messages gave her phone as many occasions to send again, and it may have used
  // very few of them.
  EXPECT_LE(std::ranges::count_if(server.packets(), isInvitation), 3);

  server.behave();
  ann.sleep(std::chrono::minutes(5));
  asked(bob);
  eventually("her name", [&] {
    // Keeps the server's messaging service in use while the account is read.
    const auto lock = server.use<server::Messaging>();
    return server.findAccount(ann.pin)->displayName == "Annie";
  });
}

TEST_F(Invitations, AnAcceptanceCanBeTakenBackBeforeTheInviterHearsOfIt) {
  startAsStrangers({ann, bob});
  invite(ann, bob);
  const auto id = asked(bob);
  // With Ann down the acceptance can't reach her, so Bob takes it back before she knows of it.
  ann.stop();
  accept(bob, id);
  bob.seesIn(pending, R"({"status":"Accepted"})");
  decline(bob, id);
  ann.start();
  // Waits until the contact has come and gone. Looking at the empty list alone could succeed
  // before the acceptance had even arrived.
  ann.seesRemoved("contact", "{}");
  EXPECT_TRUE(ann.list("contact").empty());
  EXPECT_TRUE(bob.list("contact").empty());
}

TEST_F(Invitations, ABlockOutlastsANewPhoneOnEitherSide) {
  startAsStrangers({bob});
  // The log keeps earlier refusals, so times grows with each call and the wait is for one more
  // line than before.
  auto isRefused = [&, times = 0](const std::string& pin, std::int64_t id) mutable {
    bob.settle();
    forge(pin, bob, "hi", InvitationData{.cookie = 7, .registrationId = id});
    bob.awaitLog("It comes from a blocked user", ++times);
  };
  bob.say(R"({"addUserBlockedItem":{"pin":"$","regId":$,"types":["All"]}})", ann.pin,
          ann.registrationId);
  // Another PIN with the same registration id is still refused: the block follows the account, not
  // the phone.
  isRefused("2f00000f", ann.registrationId);

  // What a new phone gets back from the service.
  bob.say(R"({"addUserBlockedItem":{"regId":$,"types":["IncomingMessage"]}})", cat.registrationId);
  // The block names no PIN at all this time, and has to be found by the registration id.
  isRefused(cat.pin, cat.registrationId);
}

TEST_F(Invitations, OfOnePersonAreAllAnsweredByOneAcceptance) {
  startAsStrangers({ann, bob});
  // Opened without automatic acceptance, so the mail's invitation stays unanswered next to the one
  // that follows by PIN.
  open(bob, handOut(ann, "Email"), "Email", false);
  const auto unread = asked(bob);
  invite(ann, bob);
  accept(bob, asked(bob));
  // Bob never answered this one; accepting the other was enough to settle it.
  bob.seesIn(pending, R"({"id":"$","status":"Accepted"})", unread);
}

TEST_F(Invitations, OfStrangersDontKeepTheUserFromInviting) {
  // Set far below the number of invitations to come, so that strangers would use up the limit if
  // their invitations counted.
  ann.options.settings.core["database.master.config.maxContacts"] = "3";
  startAsStrangers({ann, bob});
  for (std::uint32_t i = 0; i < 9; ++i) {
    const auto greeting = "hello " + std::to_string(i);
    // Odd numbers come from Cat, four in all, and even ones from five PINs that differ in the last
    // digit.
    forge(i % 2 ? cat.pin : "3000000" + std::to_string(i), ann, greeting,
          InvitationData{.cookie = i});
    ann.seesIn(pending, R"({"greeting":"$"})", greeting);
  }
  // Each newer invitation from a PIN replaces its unanswered predecessor, so Cat's four leave one:
  // 5 + 1 = 6.
  EXPECT_EQ(ann.list(pending).size(), 6u);  // one of Cat's
  invite(ann, bob);
  asked(bob);
}

TEST_F(Invitations, ThatAreAcceptedUnaskedSurviveAKillOnTheWay) {
  startAsStrangers({ann, bob});
  bob.say(R"({"barcodeScreenState":{"state":"Visible","hash":"0123abcd"}})");
  bob.settle();
  // Bob's acceptance gets recorded on his phone, but nothing that he sends arrives.
  server.intercept({server::Fate::Lose},
                   [&](const server::Packet& packet) { return packet.from == bob.pin; });
  invite(ann, bob, "kmx:0123abcd2B000002hello");
  bob.seesIn(pending, R"({"status":"Accepted"})");
  bob.kill();
  server.behave();
  // Leaves the accepted record without its derived keys, as a kill before they were stored would.
  // The next start has to make them again before it can answer.
  bob.sql("update Invitations set LocalPublicKey = null, EncryptionKey = null, Confirm = null");
  bob.start();
  becomeContacts(ann, bob);
}

TEST_F(Invitations, CanBeDeclinedCancelledAndIgnored) {
  startAsStrangers({ann, bob});
  const auto declined = invite(ann, bob);
  decline(bob, asked(bob));
  ann.seesIn(pending, R"({"id":"$","status":"Rejected"})", declined);

  const auto cancelled = invite(ann, bob);
  const auto shown = asked(bob);
  // Cancelled from the inviter's side, so it has to vanish from Bob's list too, and the mark for
  // new invitations with it.
  decline(ann, cancelled);
  bob.seesRemoved(pending, R"({"id":"$"})", shown);
  EXPECT_EQ(bob.global("hasNewInvite"), "false");

  invite(ann, bob);
  // Ignoring also blocks the sender, which the second invitation below runs into.
  decline(bob, asked(bob), true);
  invite(ann, bob);
  // Makes sure that the invitation has arrived and been refused; before that, an empty list would
  // prove nothing.
  bob.awaitLog("currently blocking contact invitations");
  EXPECT_TRUE(bob.list(pending).empty());
  EXPECT_TRUE(ann.list("contact").empty());
}

TEST_F(Invitations, ABlockEndsThemAndTheChatAndEndsWithTheContactThatFollows) {
  startAsStrangers({ann, bob});
  const auto isBlocked = [&] {
    // Keyed by registration id: 1001 is Ann and 1002 is Bob.
    return server.use<server::Profiles>()->profiles[1001].blocked.contains(1002);
  };
  const auto chat = startChat(ann, bob);
  const auto own = invite(ann, bob), shown = asked(bob);
  // One block has to end three things: her own invitation, the chat, and the invitation as Bob
  // sees it.
  ann.say(R"({"addUserBlockedItem":{"pin":"$","regId":1002,"types":["All"]}})", bob.pin);
  ann.seesRemoved(pending, R"({"id":"$"})", own);
  ann.seesRemoved("conversation", R"({"conversationUri":"$"})", chat);
  bob.seesRemoved(pending, R"({"id":"$"})", shown);
  // The service learns of the block through Ann's passes, so each try makes one.
  eventually("the block", [&] { return ann.pass(), isBlocked(); });

  // The block isn't lifted by hand. Inviting Bob and his accepting must end it, on her phone and
  // at the service.
  invite(ann, bob);
  accept(bob, asked(bob));
  becomeContacts(ann, bob);
  ann.seesRemoved("userBlockedItem", R"({"type":"All"})");
  eventually("the end of the block", [&] { return ann.pass(), !isBlocked(); });
}

TEST_F(Invitations, AQuestionAdmitsOnlyWhoKnowsTheAnswer) {
  startAsStrangers({ann, bob, cat});
  const auto answer = [](const char* text) { return fill(R"(,"securityAnswer":"$")", text); };
  // The two Russian words have six letters each, none of them in Latin-1, so both lead to the same
  // keys and only the answer proof tells them apart. "Orléans" and "Paris" already differ in their
  // keys.
  for (auto [phone, right, wrong] :
       {std::tuple{&bob, "Orléans", "Paris"}, {&cat, "Москва", "Казань"}}) {
    const auto own = invite(ann, *phone, "hi", R"(,"securityQuestion":"Where?")" + answer(right));
    const std::string id = phone->seesIn(pending, R"({"securityQuestion":"Where?"})")["id"];
    // Without an answer the acceptance stops on the invited phone, and the invitation stays open
    // for the next try.
    accept(*phone, id);
    phone->awaitLog("response is missing a security answer");
    accept(*phone, id, answer(wrong));
    ann.seesIn(pending, R"({"id":"$","status":"BadPassword"})", own);
    phone->seesIn(pending, R"({"status":"BadPassword"})");
    // A wrong answer isn't final: the same invitation can still be accepted, and its status moves
    // on from BadPassword on Ann's side.
    accept(*phone, id, answer(right));
    becomeContacts(ann, *phone);
    ann.seesIn(pending, R"({"id":"$","status":"Accepted"})", own);
  }
}

TEST_F(Invitations, AnOldClientSaysInWordsThatTheAnswerWasWrong) {
  startAsStrangers({bob});
  forge(ann.pin, bob, "hi", InvitationData{.cookie = 7, .securityQuestion = "Where?"});
  const auto id = asked(bob);
  // Carries no data, so the phone must recognise it by its exact words and find the invitation by
  // the sender's PIN.
  forge(ann.pin, bob, "Sorry, the password answer you entered was incorrect.", {});
  bob.seesIn(pending, R"({"id":"$","status":"BadPassword"})", id);
}

TEST_F(Invitations, AnOldClientThatAcceptsIsAskedForItsVersion) {
  startAsStrangers({ann, bob});
  const auto isAccept = [&](const server::Packet& packet) {
    return packet.from == bob.pin && packet.contentType == "CMIME";
  };
  // The real acceptance is caught on its way and lost, so that Ann gets to see just the altered
  // copy.
  server.intercept({server::Fate::Lose}, isAccept);
  invite(ann, bob);
  accept(bob, asked(bob));
  std::string text, binary;
  kmx::cmime::readMessage(server.awaitPacket(isAccept).data, text, binary);
  // Starting from the real one keeps the keys and encrypted fields valid; taking out version and
  // proof leaves what an old client would have sent.
  auto old = InvitationData::parse(binary);
  old.clientVersion.reset();
  old.answerProof.reset();
  server.behave();
  forge(bob.pin, ann, text, old);

  ann.seesIn("contact", "{}");
  server.awaitPacket([&](const server::Packet& packet) {
    return packet.from == ann.pin && carries(packet, yul::yul_im::Message::ContactVerification);
  });
  // 0 stands for a version not known yet, as the acceptance didn't tell it.
  eventually("his version", [&] {
    return ann.sql("select ClientVersion from Users where UserId = 1").at(0) != "0";
  });
}

TEST_F(Invitations, AContactIsAcceptedUnaskedButNotWhoClaimsHisNumber) {
  ann.setUp();
  bob.setUp({ann});
  start({ann, bob});
  // Cat uses her own PIN with Ann's registration id. Since the two don't belong together, Bob is
  // asked.
  forge(cat.pin, bob, "hi", InvitationData{.cookie = 7, .registrationId = ann.registrationId});
  asked(bob);
  invite(ann, bob);
  bob.seesIn(pending, R"({"incoming":true,"status":"Accepted"})");
  ann.seesIn("contact", "{}");
  bob.awaitLog("Updating existing contact");
  // Ann was a contact before, so accepting her again must refresh that entry and not add a second
  // one.
  EXPECT_EQ(bob.list("contact").size(), 1u);
}

TEST_F(Invitations, OfAContactMayBeTidiedAwayBeforeHeConfirms) {
  startAsContacts({ann, bob});
  // Keeps the exchange open, so that the accepted invitation can be deleted before its
  // confirmation arrives.
  server.intercept({server::Fate::Hold}, isConfirmation);
  invite(bob, ann);
  const std::string id = ann.seesIn(pending, R"({"incoming":true,"status":"Accepted"})")["id"];
  bob.awaitLog("Updating existing contact");
  decline(ann, id);
  server.behave();
  for (Phone* phone : {&ann, &bob}) phone->awaitLog("Received YUL_IM ContactKeyExchange");
  ann.settle();
  // Checks by way of a removal that both phones ended with the same key although the invitation
  // was gone.
  ann.say(R"({"contactRemove":{"uri":"$","ignore":false}})",
          ann.list("contact").at(0)["uri"].str());
  bob.seesRemoved("contact", "{}");
}

TEST_F(Invitations, OfAContactDontKeepHimWhenHeIsRemovedOnTheWay) {
  startAsContacts({ann, bob});
  // Holds what Bob sends to other phones. What he sends to the server itself still passes.
  server.intercept({server::Fate::Hold}, [&](const server::Packet& packet) {
    return packet.from == bob.pin && !packet.isForServer();
  });
  invite(ann, bob);
  bob.seesIn(pending, R"({"incoming":true,"status":"Accepted"})");
  bob.say(R"({"contactRemove":{"uri":"$"}})", bob.list("contact").at(0)["uri"].str());
  // The removal must have left Bob's phone before the kill, or it might not be among the packets
  // that are let go afterwards.
  server.awaitPacket(server::carrying(yul::yul_im::Message::DeleteContactBlob));
  bob.kill();
  server.behave();
  ann.seesRemoved("contact", "{}");
}

TEST_F(Invitations, WhoClaimsAContactsNumberBecomesAContactOfHisOwn) {
  ann.setUp(), cat.setUp();
  bob.setUp({ann});
  start({bob, cat});
  // The genuine invitation is caught first, because the forged one needs a usable key.
  server.intercept({server::Fate::Lose}, isInvitation);
  invite(cat, bob);
  std::string text, binary;
  kmx::cmime::readMessage(server.awaitPacket(isInvitation).data, text, binary);
  auto forged = InvitationData::parse(binary);
  forged.registrationId = ann.registrationId;
  server.behave();
  // Keeps the service from answering about PINs while the forged invitation arrives, so Bob's
  // phone has to cope with the false id by itself until its next start.
  server.script("POST */pins", {.status = 503}, server::Server::always);
  forge(cat.pin, bob, text, forged);
  server.awaitSettled(bob.pin);
  bob.kill();
  server.behave();
  bob.start();

  accept(bob, asked(bob));
  bob.seesIn("contact", "{}");
  // Ann's entry keeps her PIN and Cat gets one of her own; the claimed id must not merge the two.
  EXPECT_THAT(bob.sql("select Pin from Users join Contacts using (UserId) order by 1"),
              testing::ElementsAre(ann.pin, cat.pin));
}

TEST_F(Invitations, ABarcodeAdmitsWhileItIsOnTheScreen) {
  startAsStrangers({ann, bob, cat});
  bob.say(R"({"barcodeScreenState":{"state":"Visible","hash":"0123abcd"}})");
  // The hash has to be in place before the invitation arrives.
  bob.settle();
  invite(ann, bob, "kmx:0123abcd2B000002hello");
  bob.seesIn(pending, R"({"inviteMethod":"Barcode","status":"Accepted","greeting":"hello"})");
  becomeContacts(ann, bob);

  bob.say(R"({"barcodeScreenState":{"state":"Closed"}})");
  bob.settle();
  // The same greeting as before, from Cat. The barcode text is still cut out, but with nothing on
  // the screen it admits nobody, and the invitation counts as sent by PIN.
  invite(cat, bob, "kmx:0123abcd2B000002hello");
  bob.seesIn(pending, R"({"inviteMethod":"Pin","status":"New","greeting":"hello"})");
}

TEST_F(Invitations, PhonesThatTouchReadEachOthersTags) {
  startAsStrangers({ann, bob, cat});
  const auto annsTag = handOut(ann, "Nfc"), bobsTag = handOut(bob, "Nfc");
  // Both must have accepted the other's tag before either learns of it, or the acceptances
  // wouldn't cross.
  server.intercept([](const auto&) { return server::Verdict{server::Fate::Hold}; });
  open(ann, bobsTag, "Nfc", true);
  open(bob, annsTag, "Nfc", true);
  ann.sees(R"({"listAdd":{"type":"pendingContact","cookie":"k"}})");
  bob.settle();
  server.behave();
  becomeContacts(ann, bob);
  // Ann has the lower PIN, so she is the one who sets the peer's acceptance aside.
  ann.awaitLog("awaiting response to already accepted NFC invitation");

  // A second reader of the same tag doesn't take the first one's place.
  open(cat, bobsTag, "Nfc", false);
  accept(cat, asked(cat));
  becomeContacts(bob, cat);
  // Bob's tag served Ann and then Cat, and neither replaced the other.
  EXPECT_EQ(bob.list("contact").size(), 2u);
}

TEST_F(Invitations, ATagCountsOnlyOnceItIsSent) {
  startAsStrangers({ann, bob});
  const auto create = [&] {
    ann.say(R"({"inviteCreate":{"type":"Nfc"}})");
    return ann.sees(R"({"inviteCreated":{}})");
  };
  // Making the second tag drops the first, which was never reported as sent. That is why the
  // acceptance of the first finds no record.
  const auto first = create(), second = create();
  open(bob, first["invite"], "Nfc", true);
  ann.awaitLog("Unable to find matching recorded invitation");
  open(bob, second["invite"], "Nfc", false);
  // The second tag is known but not sent, so Ann's phone logs the refusal and shows nothing in the
  // list.
  decline(bob, asked(bob));
  ann.awaitLog("Received Reject");
  EXPECT_TRUE(ann.list(pending).empty());
  open(bob, second["invite"], "Nfc", true);
  ann.awaitLog("invite has not been marked as sent");
  ann.say(R"({"inviteCancelled":{"id":"$"}})", second["id"].str());
  ann.settle();
  EXPECT_TRUE(ann.sql("select 1 from Invitations").empty());
  const std::string sent = create()["id"];
  ann.say(R"({"inviteSent":{"id":"$"}})", sent);
  ann.say(R"({"inviteCancelled":{"id":"$"}})", sent);
  ann.seesRemoved(pending, R"({"id":"$"})", sent);
  // Left unsent on purpose: the restart has to clear it away.
  create();
  ann.restart();
  EXPECT_TRUE(ann.sql("select 1 from Invitations").empty());
}

TEST_F(Invitations, ALinkInAMailAdmitsItsReaders) {
  startAsStrangers({ann, bob, cat, dan});
  const auto link = handOut(ann, "Email");
  // The text goes into a link, so it must use the URL alphabet and carry no padding.
  EXPECT_EQ(link.find_first_of("+/="), link.npos);
  open(bob, link, "Email", false);
  accept(bob, asked(bob));
  becomeContacts(ann, bob);
  // A second reader while the token is still valid: having admitted Bob doesn't use it up.
  open(cat, link, "Email", true);
  becomeContacts(ann, cat);

  // Once it has expired it goes, and Ann is asked.
  ann.options.settings.core["invitation.autoAcceptTokenExpiry"] = "0";
  // The new lifetime of 0 makes the mail expired at this start, and it is deleted. Dan's token
  // then matches nothing, so his invitation waits for Ann.
  ann.restart();
  ann.seesRemoved(pending, "{}");
  open(dan, link, "Email", true);
  asked(ann);
}

TEST_F(Invitations, ALinkInAMailAdmitsNobodyWhoIsBlocked) {
  startAsStrangers({ann, bob});
  const auto link = handOut(ann, "Email");
  ann.say(R"({"addUserBlockedItem":{"pin":"$","regId":1002,"types":["All"]}})", bob.pin);
  ann.seesIn("userBlockedItem", "{}");
  open(bob, link, "Email", true);
  // The unused token gets the blocked sender as far as the list, but doesn't admit him.
  asked(ann);
  // The token has been marked as used by now, so the same link no longer gets past the block.
  open(bob, link, "Email", true);
  ann.awaitLog("currently blocking contact invitations");
}

TEST_F(Invitations, ALinkThatWasReadLateAdmitsOnceAndNeverPastAQuestion) {
  ann.options.settings.core["invitation.autoAcceptTokenExpiry"] = "0";
  startAsStrangers({ann, bob, cat});
  // With a lifetime of 0 the token has expired before Bob reads it, yet nobody has used it, so it
  // admits him and the mail is then deleted.
  open(bob, handOut(ann, "Email"), "Email", true);
  becomeContacts(ann, bob);
  ann.seesRemoved(pending, "{}");
  // This token is unused as well, but its mail asks a question that the automatic answer leaves
  // open, so Ann has to decide.
  open(cat, handOut(ann, "Email", question), "Email", true);
  asked(ann);
}

TEST_F(Invitations, WhatThisPlatformCantSendDoesNotLookSent) {
  startAsStrangers({ann});
  ann.say(R"({"contactEmailInvitation":{"remoteAddress":"b@b.invalid","accountId":1,)"
          R"("localAddress":"a@a.invalid","subject":"s","body":"one\ntwo"}})");
  // The body had two lines and the greeting keeps the first. The entry has to say that no mail
  // went out.
  ann.seesIn(pending, R"({"inviteMethod":"Email","greeting":"one","isMailSent":false})");
  ann.say(R"({"contactInvitation":{"ecoId":"eco-b","greeting":"hi"}})");
  ann.seesRemoved(pending, R"({"id":"$"})",
                  ann.seesIn(pending, R"({"greeting":"hi"})")["id"].str());
}

TEST_F(Invitations, BadRequestsEndInTheLog) {
  startAsStrangers({ann});
  const auto own = invite(ann, bob);
  // Each request is paired with a piece of the log line that it must end in. Some fail on their
  // fields, others on an unknown id or on data that can't be read.
  const std::pair<std::string, const char*> cases[] = {
      {R"({"contactInvitation":{"greeting":"hi"}})", "pin or ecoId is required"},
      {R"({"contactInvitation":{"pin":"2a000001","greeting":""}})", "invite the local user"},
      {R"({"contactInvitationAccept":{"id":"99"}})", "Unable to accept invitation, id=99"},
      {fill(R"({"contactInvitationAccept":{"id":"$"}})", own), "originated from this user"},
      {R"({"inviteCreate":{"type":"Pin"}})", "No response will be sent"},
      {R"({"inviteSent":{"id":"99"}})", "Failed to load Invitation with id=99"},
      {R"({"inviteReceived":{"invite":"","type":"Barcode","autoAccept":true}})",
       "InviteMethod Barcode not supported"},
      {R"({"inviteReceived":{"invite":"?","type":"Nfc","autoAccept":true}})", "base64 decode"},
      {R"({"inviteReceived":{"invite":"AQEB","type":"Nfc","autoAccept":true}})", "Can't parse"},
  };
  for (const auto& [request, line] : cases) {
    ann.say(request);
    ann.awaitLog(line);
  }
  // Opening one's own tag gets as far as recording the invitation and fails there.
  open(ann, handOut(ann, "Nfc"), "Nfc", true);
  ann.awaitLog("Unable to process new Invite from pin=2a000001");
  // The invitation to Bob and the handed-out tag; none of the bad requests added an entry.
  EXPECT_EQ(ann.list(pending).size(), 2u);
}

}  // namespace
}  // namespace testing_support
