/*
 * Tells stories about how Ann's phone ties pins, registration ids, contacts and chats together
 * when people change phones, take over somebody's old one or claim a number that isn't theirs.
 * Most stories bring Ann to a known state, let the server send her a message from an account made
 * up of some pin and some id, and compare her contacts, chats or outgoing packets afterwards. What
 * she can learn comes from two sources that the stories control separately: the look-up service,
 * which can be held or made to fail, and the contact list on the server.
 */
#include "programs/server/services/profiles.h"
#include "protocol/account/device_switch.h"
#include "protocol/account/registration.h"
#include "protocol/chats/channel_messages.h"
#include "protocol/chats/chat_messages.h"
#include "protocol/chats/conference_messages.h"
#include "protocol/contacts/contact_messages.h"
#include "protocol/contacts/notifications.h"
#include "testing/chat_story.h"

// Who is who: an account's registration id is known to everybody who has heard from it.
namespace {

using namespace testing_support;
using namespace yul::yul_im;
using namespace std::chrono_literals;
using testing::ElementsAre;
using testing::UnorderedElementsAre;

struct Accounts : ChatStory {
  static constexpr auto lookUp = "POST */pins";
  const server::Account moved{"2e000005", bob.registrationId};  // Bob, on a new phone

  // Contacts as a phone knows them.
  static Texts known(Phone& phone) {
    // Gives one line for each contact, with "-" for what isn't known: "Bob 1002 2b000002", or "Bob
    // 1002 -" once his pin has gone to somebody else. The lines are sorted, so that they can be
    // compared as a whole.
    return phone.sql(
        "select DisplayName || ' ' || coalesce(RegIdIdent, '-') || ' ' || coalesce(Pin, '-')"
        " from Users join Contacts using (UserId) order by 1");
  }
  void send(const MessageTle& message, const server::Account& from) {
    server.use<server::Messaging>()->send(ann.pin, message, from);
  }
  void bobMoves() {
    // Changes only what the server knows of the account. The phone named bob keeps its old pin,
    // and Ann hears nothing until a message or a look-up tells her.
    server.use<server::Messaging>(), server.findAccount(moved.registrationId)->pin = moved.pin;
  }
  void isListed(const server::ContactBook::Contact& contact) {
    const auto service = server.use<server::Messaging>();
    auto& book = service->records.at(ann.registrationId).book;
    // The contact has to be in the book before the delta is made from it. The look-up service
    // isn't changed by this, so the two sources can contradict each other.
    book.put(contact);
    service->send(ann.pin, *book.delta());
  }
};

TEST_F(Accounts, NobodyBecomesSomebodyElseByNamingHisNumber) {
  ann.setUp({bob, cat});
  ann.sql("update Users set ClientVersion = 0");  // of which no proof is asked
  bob.setUp({ann});
  start({ann, bob});
  const Texts before = known(ann);
  // The stranger has Dan's pin with Bob's number, as if Bob had moved there. In the last case it
  // is Cat, a contact, who names Bob's number.
  const server::Account stranger{dan.pin, bob.registrationId}, contact = cat;

  const ChangeInfoBlob move(dan.pin, "Bob", bob.pin, {}, {}, {}, {}, {}, {});
  const NotificationDataBlob status(NotificationDataBlob::Type::Busy, {}, {}, {}, {}, {}, {}, {},
                                    {}, {}, {}, {}, {}, {}, {}, {}, {}, {}, {}, {});
  const DeleteContactBlob end({}, {});
  const RegistrationInfo number("password", bob.registrationId, {});
  const auto text = wireText(1, "it's me", {});
  const DeviceSwitchConfirm heard(dan.pin, bob.registrationId);
  const std::pair<const MessageTle*, server::Account> cases[] = {
      {&end, stranger},  {&heard, dan},       {&move, stranger}, {&status, stranger},
      {&text, stranger}, {&number, stranger}, {&number, contact}};
  for (const auto& [message, from] : cases) {
    inject(ann, *message, from);
    EXPECT_EQ(known(ann), before) << message->name();
  }
  EXPECT_TRUE(
      std::ranges::none_of(server.packets(), server::carrying(Type::DeviceSwitchConfirmResponse)));
  // The real Bob still gets through, and "hello" is all that Ann shows: the "it's me" from the
  // stranger isn't there.
  talk(bob, ann);
  EXPECT_EQ(known(ann), before);
  EXPECT_THAT(contents(ann), ElementsAre("hello"));
}

TEST_F(Accounts, WhatAContactWritesFromANewPhoneWaitsUntilTheServiceKnowsIt) {
  startAsContacts({ann, bob});
  const auto chat = talk(bob, ann).other;
  bobMoves();
  server.hold(lookUp);
  constexpr int room = 64;
  // Sends 65 texts, 0 to 64, which is one more than there is room for while the look-up is held.
  // Text 64 is the one refused; 0 to 63 must follow "hello" in their order.
  for (int i = 0; i <= room; ++i) send(wireText(100 + i, std::to_string(i), {}), moved);
  ann.awaitLog("Too much waits");  // who sees the last one fail
  EXPECT_THAT(contents(ann), ElementsAre("hello"));

  server.release();
  EXPECT_EQ(chatOf(gets(ann, std::to_string(room - 1))), chat);
  Texts all{"hello"};
  for (int i = 0; i < room; ++i) all.push_back(std::to_string(i));
  EXPECT_EQ(contents(ann), all);
  // One question serves all 64 waiting texts, since they name the same pin and number.
  EXPECT_EQ(server.calls(lookUp).size(), 1u);
  EXPECT_THAT(awaitSent(ann, Type::DeviceSwitchConfirm).destinations, ElementsAre(moved.pin));
  ann.seesIn("user", R"({"pin":"2e000005"})");
}

TEST_F(Accounts, WhatWaitsOutlastsASilentServiceForMinutesButNotForEver) {
  ann.sleep(0s);
  startAsContacts({ann, bob});
  server.script(lookUp, {.status = 503}, server::Server::always);
  send(wireText(1, "it's me", {}), moved);
  ann.awaitLog("is on " + moved.pin);
  // Five minutes pass in steps, and the phone settles after each, so that whatever falls due in
  // between is done before the next.
  for (int i = 0; i < 5; ++i) ann.sleep(1min), ann.settle();
  // The list names the new phone, which decides the matter although each look-up fails.
  isListed({moved.pin, moved.registrationId, "Bob"});
  gets(ann, "it's me");

  // For this pin no list comes to help, so the waiting has to end by itself, with the sender
  // logged as unknown.
  send(wireText(2, "or me", {}), {"2f000006", bob.registrationId});
  eventually("Ann to take him for a stranger", [&] {
    ann.sleep(1min), ann.settle();
    return ann.log().find("from unknown 2f000006") != std::string::npos;
  });
}

TEST_F(Accounts, WhatWaitsOutlastsHoursWithoutAConnection) {
  ann.sleep(0s);
  startAsContacts({ann, bob});
  bobMoves();
  server.script(lookUp, {.status = 503}, server::Server::always);
  send(wireText(1, "it's me", {}), moved);
  ann.awaitLog("is on " + moved.pin);
  server.stopRelay();
  ann.awaitLog("Status: state=Disconnected");
  for (int i = 0; i < 30; ++i) ann.sleep(1min), ann.settle();
  // Ends the scripted 503 before the relay returns, so that a look-up made after the reconnection
  // can find Bob on his new pin.
  server.behave();
  server.startRelay();
  ann.sleep(1min);
  gets(ann, "it's me");
}

TEST_F(Accounts, WhatMembersWriteWaitsBehindAnInvitationThatWaits) {
  ann.sleep(0s);
  startAsContacts({ann, bob, cat});
  server.hold(lookUp);
  send(ConfInvite("K", cat.pin + ":Cat,", {}, "Bob", {}, {}, {}, {}, {}, nullptr), moved);
  auto text = wireText(1, "welcome", "K");
  // Cat's text belongs to K, of which Ann can know only from Bob's invitation, and that one waits
  // for the held look-up. So nothing may be shown until the release.
  text.participants = moved.pin + ":Bob,";
  inject(ann, text, cat);
  for (int i = 0; i < 3; ++i) ann.sleep(1min), ann.settle();
  EXPECT_THAT(contents(ann), ElementsAre());
  server.release();
  gets(ann, "welcome");
}

TEST_F(Accounts, WhatWaitsForAnUnknownConferenceIsAnsweredThoughTheServiceDeniesItsSender) {
  ann.sleep(0s);
  startAsContacts({ann, bob});
  const server::Account stranger{"2f000006", bob.registrationId};
  // No invitation to K ever comes, and the service still has Bob on his old pin, so it doesn't
  // confirm this sender. After two minutes Ann answers with a ConfLeave all the same, and one
  // look-up is enough.
  auto text = wireText(1, "it's me", "K");
  text.participants = cat.pin + ":Cat,";
  send(text, stranger);
  ann.awaitLog("waits for the invitation");
  ann.sleep(2min);
  awaitSent(ann, Type::ConfLeave);
  EXPECT_EQ(server.calls(lookUp).size(), 1u);
}

TEST_F(Accounts, WhatWaitsOutlastsAKill) {
  startAsContacts({ann, bob});
  bobMoves();
  server.script(lookUp, {.status = 503}, server::Server::always);
  const Texts words{"it's", "still", "me"};
  for (int i = 0; i < 3; ++i) send(wireText(i + 1, words[i], {}), moved);
  // The texts have to be in Ann's hands before the kills; otherwise the story wouldn't show that
  // her own database keeps them.
  server.awaitSettled(ann.pin);
  for (int i = 0; i < 2; ++i) ann.kill(), ann.start();
  EXPECT_THAT(contents(ann), ElementsAre());
  server.behave();
  // SQLite numbers a new row of an AUTOINCREMENT table above the number kept in sqlite_sequence.
  // The largest 64-bit integer thus leaves no number for another text, and 0 makes room again.
  const auto leaveRoomForTexts =
      [&](const char* newestId) {  // with the last one SQLite says "full"
        restartWith(ann,
                    "delete from sqlite_sequence where name = 'TextMessages';"
                    "insert into sqlite_sequence values ('TextMessages', " +
                        std::string(newestId) + ')');
      };
  leaveRoomForTexts("9223372036854775807");
  // Each of the three texts is refused once its sender is known, and has to stay waiting rather
  // than be lost.
  ann.awaitLog("Refusing delivery of YUL_IM", words.size());
  leaveRoomForTexts("0");
  gets(ann, words.back());
  EXPECT_EQ(contents(ann), words);
  EXPECT_EQ(ann.sql("select * from WaitingPackets"), Texts{});
}

TEST_F(Accounts, WhatWaitsOutlastsAFullDisk) {
  ann.fillDisk(false);
  startAsContacts({ann, bob});
  bobMoves();
  server.hold(lookUp);
  send(wireText(1, "it's me", {}), moved);
  server.awaitSettled(ann.pin);
  // The disk fills up while the look-up is still held, so the answer arrives when the new pin
  // can't be stored. The text must outlast that failure and come once there is room.
  ann.fillDisk();
  server.release();
  ann.awaitLog("Unable to update pin=" + moved.pin);
  ann.settle();
  ann.fillDisk(false);
  gets(ann, "it's me");
}

TEST_F(Accounts, WhoBecameAContactBeforeHisNumberWasKnownIsOneContact) {
  ann.setUp({bob, cat});
  for (Phone* phone : {&bob, &cat}) phone->setUp();
  // Gives Ann both friends twice. Bob is a contact under 1002 and again under 2e000005 alone; Cat
  // is blocked under 1003 and a contact under 2f000006 alone. The new contacts carry the key "new"
  // and the request 7, which must survive when the two halves become one. UserId 0 is Ann herself
  // and is left out.
  ann.sql(
      "insert into UserBlockedItems (UserId, Type) select UserId, 5 from Users where Pin like "
      "'2c%';"
      "delete from Contacts where UserId = (select UserId from Users where Pin like '2c%');"
      "insert into Users (Pin, DisplayName) values ('2e000005', 'Bob'), ('2f000006', 'Cat');"
      "insert into Contacts (UserId, CategoryId, EncryptedEncryptionKey, KeyExchangeRequestId)"
      " select UserId, 1, x'6e6577', 7 from Users where RegIdIdent is null and UserId != 0");
  start({ann});
  ann.say(R"({"addUserBlockedItem":{"regId":1003,"pin":"$","types":["IncomingMessage"]}})",
          cat.pin);
  server.awaitCall("POST */outercircle");
  // The service learns of the pin first, so that the text from pin and number together can be
  // confirmed and joins the two users.
  for (auto& [pin, id] :
       {std::pair("2e000005", bob.registrationId), {"2f000006", cat.registrationId}}) {
    server.findAccount(id)->pin = pin;
    send(wireText(1, pin, {}), {pin, id});
    gets(ann, pin);
  }
  EXPECT_THAT(known(ann), ElementsAre("Somebody 1002 2e000005", "Somebody 1003 2f000006"));
  server.awaitCall("DELETE */outercircle");
  EXPECT_THAT(ann.sql("select distinct EncryptedEncryptionKey, KeyExchangeRequestId from Contacts"),
              ElementsAre("new|7"));
}

TEST_F(Accounts, WhoWasKnownByANewPinAloneIsReachedWhereverHeWas) {
  startAsContacts({ann, bob, cat, dan});
  for (Phone* phone : {&bob, &dan}) phone->stop();  // they know of no conference
  const server::Account newCat{"2f000006", 1003};
  // Bob is named twice, by his old and his new pin, and Cat only by the new one. So two
  // participants have to become one in his case, while in Cat's the only one has to pass to the
  // known contact.
  const auto named = bob.pin + ":Bob," + moved.pin + ":Bob," + newCat.pin + ":Cat,";
  inject(ann, ConfInvite("K", named, {}, "Dan", {}, {}, {}, {}, {}, nullptr), dan);
  const auto conference = chatOf(ann.seesIn("message", R"({"type":"ConfWeJoined"})"));
  const auto withBob = startChat(ann, moved), withCat = startChat(ann, newCat);
  write(ann, conference, "to all");

  bobMoves();
  send(wireText(1, "it's me", {}), moved);
  // Bob is recognized through a message that the service can confirm, Cat through the contact list
  // alone.
  isListed({newCat.pin, newCat.registrationId, "Cat"});
  ann.seesIn("user", R"({"pin":"$","regId":"$"})", moved.pin, moved.registrationId);
  ann.seesIn("user", R"({"pin":"$","regId":"$"})", newCat.pin, newCat.registrationId);

  // "to all" was written when four pins were in the conference: Dan's, both of Bob's and Cat's.
  // Three states must be left, without Bob's old pin.
  EXPECT_THAT(ann.sql("select Pin from RecipientStates join Participants using (ParticipantId)"
                      " join Users using (UserId)"),
              UnorderedElementsAre(dan.pin, moved.pin, newCat.pin));

  const auto reachedIn = [&](const std::string& chat) {
    // Drops the packets recorded so far, so that the wait below can't be met by an earlier text.
    server.forget();
    write(ann, chat, "hello?");
    return awaitSent(ann, Type::TextMessage).destinations;
  };
  EXPECT_THAT(reachedIn(conference), UnorderedElementsAre(dan.pin, moved.pin, newCat.pin));
  EXPECT_THAT(reachedIn(withBob), ElementsAre(moved.pin));
  EXPECT_THAT(reachedIn(withCat), ElementsAre(newCat.pin));
}

TEST_F(Accounts, WhoTurnsOutToBeAContactCanTakeBackWhatHeHasWrittenBefore) {
  startAsContacts({ann, bob});
  const auto chat = startChat(ann, moved), id = externalIdOf(ann, chat);
  for (const char* text : {"recalled", "shredded"}) {
    // The first letter serves as the message's id: "recalled" goes out as 'r', which the recall
    // request names later.
    send(wireText(text[0], text, {}), moved);  // the service doesn't know yet
    gets(ann, text);
  }
  bobMoves();
  send(ChangeInfoBlob(moved.pin, "Bob", {}, {}, {}, {}, {}, {}, nullptr), moved);
  ann.seesIn("participant", R"({"state":"Left"})");
  ann.say(R"({"messageStatus":{"conversationUri":"$","id":"2","status":"Read"}})", chat);
  EXPECT_THAT(awaitSent(ann, Type::ReadReceipt).destinations, ElementsAre(moved.pin));
  inject(ann, MessageRecallRequest('r', id, {}), moved);
  // A recalled text leaves a blank in its place. The shredding below blanks the other one too and
  // adds an empty entry of its own.
  EXPECT_THAT(contents(ann), ElementsAre(" ", "shredded"));
  inject(ann, ConversationStatus(ConversationStatus::Status::Shred, id, {}), moved);
  EXPECT_THAT(contents(ann), ElementsAre(" ", " ", ""));
}

TEST_F(Accounts, WhoIsBlockedByHisPinAloneStaysSoUnderHisNumber) {
  ann.setUp({bob});
  cat.setUp();
  // The inserted users get the ids 2 and 3, so the types are 2 * 2 + 1 = 5 for the one with the
  // number and 3 * 2 + 1 = 7 for the one with only a pin. Type 7 thus shows whether the block by
  // pin outlasts the joining of the two.
  ann.sql(
      "insert into Users (RegIdIdent, Pin) values (1003, '2c000003'), (null, '2f000006');"
      "insert into UserBlockedItems (UserId, Type)"
      " select UserId, UserId * 2 + 1 from Users where UserId > 1");
  start({ann});
  server.findAccount(1003)->pin = "2f000006";
  send(wireText(1, "it's me", {}), {"2f000006", 1003});
  ann.sees(R"({"listAdd":{"type":"userBlockedItem","elements":[{"type":"IncomingMessage"}]}})");
  EXPECT_THAT(ann.sql("select Pin from UserBlockedItems join Users using (UserId) where Type = 7"),
              ElementsAre("2f000006"));
}

TEST_F(Accounts, WhoGetsSomebodysOldPhoneGetsNoneOfHisChats) {
  ann.setUp({bob});
  cat.setUp();
  ann.sql(
      "insert into Users (RegIdIdent, Pin) values (1003, '2c000003'), (null, '2f000006');"
      "insert into UserBlockedItems (UserId, Type) select UserId, 5 from Users where UserId = 2;"
      "insert into Contacts (UserId, CategoryId) values (3, 1)");
  start({ann});
  // The chat begins under the old pin 2c000003 and has to follow the number 1003 to 2f000006. When
  // Eve is then listed on the old pin, she must get a chat of her own.
  const auto chat = startChat(ann, cat);
  server.findAccount(1003)->pin = "2f000006";
  send(wireText(1, "it's me", {}), {"2f000006", 1003});
  EXPECT_EQ(chatOf(gets(ann, "it's me")), chat);
  isListed({cat.pin, 1777, "Eve"});
  ann.seesIn("user", R"({"pin":"$","regId":"1777"})", cat.pin);
  send(wireText(2, "I'm Eve", {}), {cat.pin, 1777});
  EXPECT_NE(chatOf(gets(ann, "I'm Eve")), chat);
}

TEST_F(Accounts, TheUsersOwnNameIsHisOwn) {
  startAsContacts({ann, bob});
  // Another name could reach Ann's own user in two ways: here her pin is among the invitees as
  // "You", and later Bob's ConfAllowInvite calls her "W".
  ann.say(R"({"startConference":{"conversationUri":"kmxpim://conversation/k","subject":"",
              "invitees":[{"pin":"$","displayName":"You"},{"pin":"$"}]}})",
          ann.pin, bob.pin);
  bob.seesIn("message", R"({"type":"ConfWeJoined"})");
  inject(ann,
         ConfAllowInvite(externalIdOf(ann, "kmxpim://conversation/k"), ann.pin, "W", {}, nullptr),
         bob);
  EXPECT_THAT(ann.sql("select DisplayName from Users where UserId = 0"), ElementsAre("Ann"));
}

TEST_F(Accounts, AContactWithoutANameKeepsTheOneThatHeWasGiven) {
  startAsContacts({ann, bob});
  auto text = wireText(1, "hi", {});
  // A lone comma counts as no name, so it mustn't replace "Bob".
  text.displayName = ",";
  inject(ann, text, bob);
  gets(ann, "hi");
  EXPECT_THAT(known(ann), ElementsAre("Bob 1002 2b000002"));
}

// Phones that change hands.

TEST_F(Accounts, WhoGetsAContactsOldPhoneIsSomebodyElse) {
  startAsContacts({ann, bob});
  const auto chat = talk(ann, bob).own;
  const auto bobs = userOf(ann, bob);
  bob.stop();
  // Bob's account has to go before Eve's phone is set up, because hers takes the same pin.
  server.use<server::Messaging>(), std::erase_if(server.accounts, [&](const auto& account) {
    return account.registrationId == bob.registrationId;
  });
  Phone eve{server, {bob.pin, 1005, "eco-e", "Eve"}};
  eve.setUp();
  eve.start();

  // Until she is heard of, her phone tells Bob's friends that they aren't his contacts there.
  write(ann, chat, "Bob?");
  EXPECT_EQ(chatOf(ann.seesIn("message", R"({"type":"ContactReInvite"})")), chat);

  eve.say(R"({"contactInvitation":{"pin":"$","greeting":"hi","categoryId":1}})", ann.pin);
  const auto invitation = ann.seesIn("pendingContact", R"({"incoming":true,"status":"New"})");
  EXPECT_NE(invitation["userUri"].str(), bobs);
  ann.say(R"({"contactInvitationAccept":{"id":"$","categoryId":1}})", invitation["id"].str());
  // Bob keeps his number but loses the pin, which now belongs to Eve. Without a pin there is
  // nowhere to send to, so the next text for him fails instead of reaching her.
  const Texts both{"Bob 1002 -", "Eve 1005 2b000002"};
  eventually("the new contact", [&] { return known(ann) == both; });
  reaches(ann, write(ann, chat, "for Bob"), "Failed");
  EXPECT_NE(talk(eve, ann).other, chat);

  // The server goes on listing both there.
  server.use<server::Messaging>()->send(
      ann.pin, *server.use<server::Messaging>()->records.at(ann.registrationId).book.delta());
  ann.awaitLog("out of sync restoring");
  ann.awaitLog("Applied ContactListUpdate", 1);
  EXPECT_EQ(known(ann), both);

  server.enrol({moved.pin, bob.registrationId, "eco-b", "Bob"}, {});
  send(wireText(1, "it's Bob", {}), moved);
  // The number that Ann kept leads Bob back to his old chat as soon as he writes from another
  // phone.
  EXPECT_EQ(chatOf(gets(ann, "it's Bob")), chat);
}

TEST_F(Accounts, WhomTheServerListsOnAContactsOldPhoneIsSomebodyElse) {
  startAsContacts({ann, bob});
  bob.stop();
  isListed({bob.pin, 1777, "Eve"});
  ann.seesIn("user", R"({"pin":"$","regId":"1777"})", bob.pin);
  // The look-up service still finds Bob on the old pin, since only the list has changed. Its
  // answer goes to whoever asked, but mustn't take the pin back from Eve.
  ann.say(R"({"requestPin":{"regIds":[$],"cookie":"c"}})", bob.registrationId);
  ann.sees(R"({"pinResult":{"pins":[{"pin":"$"}]}})", bob.pin);
  EXPECT_THAT(known(ann), ElementsAre("Bob 1002 -", "Eve 1777 2b000002"));

  // The list alone knows him again, though somebody else had his new phone.
  server.script(lookUp, {.status = 503}, server::Server::always);
  isListed({"2e000005", 1778, "Zoe"});
  isListed({"2e000005", bob.registrationId, "Bob"});
  ann.seesIn("user", R"({"pin":"2e000005","regId":"$"})", bob.registrationId);
  EXPECT_THAT(known(ann), ElementsAre("Bob 1002 2e000005", "Eve 1777 2b000002", "Zoe 1778 -"));
}

TEST_F(Accounts, AContactStaysOnTheNewPhoneThatTheListNamesThoughALookUpFindsTheOld) {
  startAsContacts({ann, bob});
  const server::Account moved{"2e000005", bob.registrationId};
  isListed({moved.pin, moved.registrationId, "Bob"});
  ann.seesIn("user", R"({"pin":"$"})", moved.pin);
  ann.say(R"({"requestPin":{"regIds":[$],"cookie":"p"}})", bob.registrationId);
  ann.sees(R"({"pinResult":{"pins":[{"pin":"$"}]}})", bob.pin);
  send(wireText(1, "it's me", {}), moved);
  gets(ann, "it's me");
}

TEST_F(Accounts, WhoeverHadTheUsersPhoneBeforeStaysHisContact) {
  startAsContacts({ann, bob});
  const auto chat = talk(bob, ann).other;
  isListed({ann.pin, 1777, "Eve"});
  ann.seesIn("user", R"({"regId":"1777"})");
  ann.settle();
  // The list puts Eve on the pin that is now Ann's own, so she is kept without one. No request to
  // correct the list may be left over either.
  EXPECT_THAT(known(ann), ElementsAre("Bob 1002 2b000002", "Eve 1777 -"));
  EXPECT_TRUE(ann.sql("select * from ContactListRequests").empty());
  server.enrol({"2e000005", 1777, "eco-e", "Eve"}, {});
  send(wireText(1, "it's Eve", {}), {"2e000005", 1777});
  EXPECT_NE(chatOf(gets(ann, "it's Eve")), chat);
}

// Strangers.

TEST_F(Accounts, AStrangersWordsAndHisBlockAreNeverThoseOfWhomeverHeNames) {
  for (Phone* phone : {&bob, &cat}) phone->setUp();
  startAsStrangers({ann});
  const auto isBlockedAtService = [&](std::int64_t id) {
    return server.use<server::Profiles>()->profiles[ann.registrationId].blocked.contains(id);
  };
  std::int32_t texts = 0;
  const auto writes = [&](const server::Account& from, const std::string& words) {
    auto text = wireText(++texts, words, {});
    text.isOuterCircle = true;
    send(text, from);
  };
  // For a stranger the pin decides, not the number he names: 1002 and then 1777 from Cat's pin end
  // up in the same chat.
  writes({cat.pin, bob.registrationId}, "abuse");
  const auto chat = chatOf(gets(ann, "abuse"));
  writes({cat.pin, 1777}, "more");
  EXPECT_EQ(chatOf(gets(ann, "more")), chat);
  ann.say(R"({"addUserBlockedItem":{"pin":"$","types":["All"]}})", cat.pin);
  ann.seesIn("userBlockedItem", R"({"type":"All"})");
  for (const std::int64_t id : {bob.registrationId, std::int64_t(1778)}) {
    writes({cat.pin, id}, "still here");
  }
  ann.awaitLog("currently blocking messages from", 2);

  // Bob's number was named by the blocked stranger, yet Bob himself gets a chat of his own and
  // isn't blocked at the service.
  writes(bob, "I'm Bob");
  EXPECT_NE(chatOf(gets(ann, "I'm Bob")), chat);
  EXPECT_FALSE(isBlockedAtService(bob.registrationId));

  // Once his own number is known, the service hears of the block.
  // The question for another may still be out.
  eventually("the block", [&] {
    writes(cat, "me again");
    return ann.pass(), isBlockedAtService(cat.registrationId);
  });
  writes({cat.pin, 1780}, "a new account");
  ann.awaitLog("currently blocking messages from", texts - 3);

  // Nor does he get through from a new phone of which the service doesn't know yet.
  writes({"2e000005", cat.registrationId}, "and again");
  ann.awaitLog("It comes from a blocked user");
}

TEST_F(Accounts, WhoHasBeenAcceptedUnderAWrongNumberLosesIt) {
  startAsStrangers({ann, bob});
  // Places Bob's account elsewhere, so that the service confirms no number for the pin he writes
  // from, neither 1777 nor his own.
  server.findAccount(bob.registrationId)->pin = "2e000005";
  server.hold(lookUp);  // the question for what he has named before is still out
  send(wireText(1, "hi", {}), {bob.pin, 1777});
  ann.awaitLog("is on " + bob.pin);
  bob.say(R"({"contactInvitation":{"pin":"$","greeting":"hi","categoryId":1}})", ann.pin);
  const std::string id = ann.seesIn("pendingContact", R"({"incoming":true})")["id"];
  ann.say(R"({"contactInvitationAccept":{"id":"$","categoryId":1}})", id);
  ann.seesIn("contact", "{}");
  server.release();
  const auto isKnownAs = [&](const char* who) {
    eventually(who, [&] {
      const auto& book = server.use<server::Messaging>()->records.at(ann.registrationId).book;
      // The server's list has to agree with Ann's: one entry, which has a registration id just
      // when she knows him as "1002 2b000002". For "Bob - 2b000002" it must have none, and no
      // request may be pending.
      return known(ann) == Texts{who} && ann.sql("select * from ContactListRequests").empty() &&
             book.contacts.size() == 1 &&
             book.contacts[0].registrationId.has_value() ==
                 known(ann)[0].ends_with("1002 2b000002");
    });
  };
  isKnownAs("Bob - 2b000002");
  server.findAccount(bob.registrationId)->pin = bob.pin;
  talk(bob, ann);
  isKnownAs("Bob 1002 2b000002");
}

TEST_F(Accounts, AfterALongSilenceANewNumberMeansANewPerson) {
  ann.sleep(0s);
  startAsContacts({ann, bob});
  server.script(lookUp, {.status = 503}, server::Server::always);
  auto text = wireText(1, "I'm new here", {});
  text.isOuterCircle = true;
  send(text, {bob.pin, 1777});
  ann.awaitLog("is on " + bob.pin);
  // The number 1777 can't be checked while each look-up fails, so the text is held back at first.
  // In the end it is shown as a newcomer's, and Bob keeps his number but loses the pin.
  eventually("the text", [&] {
    ann.sleep(1min), ann.settle();
    return contents(ann) == Texts{"I'm new here"};
  });
  EXPECT_THAT(known(ann), ElementsAre("Bob 1002 -"));
}

// What was on its way.

TEST_F(Accounts, WhatWasOnItsWayToAnOldPhoneReachesTheNewOne) {
  startAsContacts({ann, bob});
  const auto chat = talk(ann, bob).own;
  bob.stop();
  const Texts words{"one", "two", "three"};
  for (const auto& text : words) reaches(ann, write(ann, chat, text), "Sent");
  bobMoves();
  // Forgets the first sendings to the old pin, so that the count below starts with what is sent
  // anew: the first packet must be "one", the third "three".
  server.forget();
  send(ChangeInfoBlob(moved.pin, "Bob", {}, {}, {}, {}, {}, {}, nullptr), moved);
  for (std::size_t i = 0; i < words.size(); ++i) {
    const auto packet = awaitSent(ann, Type::TextMessage, i + 1);
    EXPECT_THAT(packet.destinations, ElementsAre(moved.pin));
    EXPECT_EQ(server::messageIn<yul::yul_im::TextMessage>(packet)->message, words[i]);
  }
}

}  // namespace
