/*
 * Drives phones with the JSON that their screens would send, while a server inside the test holds,
 * loses or refuses packets, and checks that the contact list on the phone and the one on the
 * server end up the same. Edits come from either side: from a phone through say, or on the server
 * through change, with or without word to Ann. A fault is set before the step that it is to hit
 * and lifted with behave; a call of pass then lets the phone try again. In the expected lines a
 * category is its id and name, and a contact is its PIN, category and nickname.
 */
#include <atomic>

#include "protocol/packet.h"
#include "testing/account_story.h"

namespace {

using namespace testing_support;
using namespace yul::yul_im;
using server::ContactBook;
using testing::ElementsAre;
using namespace std::string_literals;

struct ContactLists : AccountStory {
  // Ann's phone does the lookup, so the URI is good only for what she is told to do; where Bob
  // removes a contact, the test reads the URI from his own list. It goes by the PIN, so it can't
  // serve for a contact without one.
  std::string uriOf(const Phone& contact) {
    return ann.element("pinToUser", fill(R"({"pin":"$"})", contact.pin))["userUri"];
  }
  void addCategory(int id, const char* name) {
    ann.say(R"({"requestListAdd":{"type":"category","elements":[{"id":$,"name":"$"}]}})", id, name);
  }

  // Changes Ann's list on the server; she hears of it, unless that gets lost.
  void change(const std::function<void(ContactBook&)>& edit, bool isTold = true) {
    const auto service = messaging();
    auto& book = service->records.at(ann.registrationId).book;
    edit(book);
    // Without this message the server's list has moved on unnoticed, and Ann can find out only
    // from a later exchange. That is how the tests make a gap between the two.
    if (isTold) service->send(ann.pin, *book.delta());
  }
  // The update has no entries, only a result code that makes the phone doubt its list: it sends a
  // ContactListUpdateRequest and takes in the full list again.
  void demandRestore() {
    messaging()->send(
        ann.pin, ContactListUpdate(0, {}, {}, {}, {}, {}, 1, {}, ContactListOperation::DeltaUpdate,
                                   {}, {}, ResultCode::TransactionIdExpired, {}));
  }
  // Bob has a key for Ann then, and she has none.
  void loseAnAnswerAboutKeys() {
    ann.setUp();
    bob.setUp({ann});
    start({ann, bob});
    // The rule has to stand before the change, because Ann begins the exchange once she hears of
    // Bob. Only his packets are lost, so her key reaches him while she waits in vain.
    server.intercept({server::Fate::Lose}, [&](const server::Packet& packet) {
      return packet.from == bob.pin && carries(packet, Message::ContactKeyExchange);
    });
    change([&](auto& book) { book.put({bob.pin, bob.registrationId, "Bob"}); });
    // The two packets are hers and his answer. Lifting the rule any sooner could let his answer
    // through.
    awaitSent(Message::ContactKeyExchange, 2);
    server.behave();
  }
};

TEST_F(ContactLists, ChangesMadeOfflineReachTheServer) {
  ann.setUp({bob, cat, dan});
  // The relay is gone before the phone starts, so none of the changes below can leave it, and they
  // have to pile up in order.
  server.stopRelay();
  start({ann});
  addCategory(2, "Wrok");
  addCategory(3, "Gone");
  ann.say(R"({"requestListChange":{"type":"category","elements":[{"id":2,"name":"Work"}]}})");
  ann.say(R"({"requestChangeCategory":{"contacts":["$"],"newCategoryId":2}})", uriOf(bob));
  ann.say(R"({"requestListChange":{"type":"user","elements":[{"uri":"$","nickname":"Kitty"}]}})",
          uriOf(cat));
  ann.say(R"({"contactRemove":{"uri":"$"}})", uriOf(dan));
  ann.say(R"({"requestListRemove":{"type":"category","elements":[{"id":3}]}})");
  ann.settle();
  // The second start has only what the database kept. Category 2 must come out under its corrected
  // name, and category 3, added and removed again, must not show up at all.
  ann.kill();

  // They don't wait for the answer to another request.
  server.intercept({server::Fate::Hold}, server::carrying(Message::UserProfileResponse));
  server.startRelay();
  ann.start();
  // The other request must be out and unanswered when the pass is made, or the test would say
  // nothing about waiting.
  awaitSent(Message::UserProfileResponse);
  ann.pass();
  EXPECT_THAT(inStep(ann),
              ElementsAre("1 Contacts", "2 Work", "2b000002 in 2 ", "2c000003 in 1 Kitty"));
}

TEST_F(ContactLists, AChangeIsSentOnceForEachLookWhileTheDatabaseTakesNothing) {
  ann.setUp({bob});
  // The trigger lets a row be stored and its RequestId be cleared, but not set. The phone
  // therefore can't note under which id it sent a change, and doesn't recognize the response.
  ann.sql(
      "create trigger Fault before update of RequestId on ContactListRequests"
      " when new.RequestId is not null begin select raise(abort, 'fault'); end");
  start({ann});
  addCategory(2, "Work");
  for (std::size_t times = 1; times <= 2; ++times) {
    ann.awaitLog("Received ContactListUpdateResponse with unrecognized requestId", times);
    ann.settle();
    // Counting only after both sides are quiet makes an endless resend visible: after the first
    // look there must be exactly 1 update, after the second exactly 2.
    server.awaitSettled(ann.pin);
    EXPECT_EQ(countSent(Message::ContactListUpdate), times);
    ann.pass();
  }
}

TEST_F(ContactLists, NothingIsLostOfWhatTheServerRefusesAtFirst) {
  ann.setUp({bob, cat, dan});
  start({ann});
  addCategory(2, "Work");
  addCategory(3, "Gone");
  inStep(ann);
  const auto refuse = [&](ResultCode::type code) {
    // The code is captured by value, since the lambda runs long after refuse has returned and its
    // parameter is gone.
    return [this, code] { messaging()->refusals[Message::ContactListUpdate] = code; };
  };
  // Each name is also the new nickname of Cat and the new name of category 2, so every round makes
  // a real change and its result can be told from that of the round before.
  const std::pair<const char*, std::function<void()>> cases[] = {
      {"busy", refuse(ResultCode::ServerBusy)},
      {"out of order", refuse(ResultCode::InternalServerError)},
      {"not in sync", refuse(ResultCode::ContactListNotInSync)},
      {"known number", refuse(ResultCode::TransactionIdExists)},
      {"same version", refuse(ResultCode::ContactListVersionMismatch)},
      {"other version",
       [&] { change([](auto& book) { book.put({.pin = "2e000005", .nickname = "E"}); }, false); }},
      {"old news",
       [&] { change([](auto& book) { book.version -= 1, book.put({.pin = "2e000005"}); }); }},
      {"time-out",
       [&] {
         // The report must carry the id and content type of the very packet that is held. Waiting
         // for the log line keeps the rule in place until the phone has taken the failure in.
         const auto late = awaitSent(Message::ContactListUpdate);
         server.report(ann.pin, {.id = late.id, .contentType = late.contentType, .error = 6});
         ann.awaitLog("Reset KMX Server info");
       }},
  };
  int category = 1;
  for (const auto& [name, fault] : cases) {
    SCOPED_TRACE(name);
    // With the earlier packets forgotten, the time-out case finds this round's update and not one
    // from a previous round.
    server.forget();
    // All wait behind the first, whose answer is the fault.
    server.intercept({server::Fate::Hold}, server::carrying(Message::ContactListUpdate));
    ann.say(R"({"requestListChange":{"type":"user","elements":[{"uri":"$","nickname":"$"}]}})",
            uriOf(cat), name);
    // It alternates between the two categories: 3 - 1 = 2 in the first round, 3 - 2 = 1 in the
    // next. Bob thus moves in every round.
    category = 3 - category;
    ann.say(R"({"requestChangeCategory":{"contacts":["$"],"newCategoryId":$}})", uriOf(bob),
            category);
    ann.say(R"({"contactRemove":{"uri":"$"}})", uriOf(dan));
    ann.say(R"({"requestListChange":{"type":"category","elements":[{"id":2,"name":"$"}]}})", name);
    ann.settle();
    fault();
    server.behave();
    eventually("the lists to agree", [&] {
      ann.pass();
      // Both conditions are needed: the lists could agree while a request is still stored, or the
      // table could be empty while a change has been dropped.
      return ann.sql("select * from ContactListRequests").empty() &&
             listOn(ann) == listOnServer(ann);
    });
    const auto list = inStep(ann);
    // A superset, because category 3 stays throughout, and so does 2e000005 once a case has put it
    // on the server.
    EXPECT_THAT(list, testing::IsSupersetOf({"2 "s + name, "2c000003 in 1 "s + name,
                                             "2b000002 in " + std::to_string(category) + ' '}));
    EXPECT_THAT(list, testing::Not(testing::Contains(testing::HasSubstr(dan.pin))));
    // Dan comes back so that the next round has somebody to remove, and Ann must know him before
    // uriOf can find him.
    change([&](auto& book) { book.put({dan.pin, dan.registrationId, "Dan"}); });
    inStep(ann);
  }
}

TEST_F(ContactLists, ANewContactStaysThoughTheServerHasChangedTheListMeanwhile) {
  startAsStrangers({ann, bob});
  // Ann isn't told of Cat, so the list that she adds Bob to is already behind the server's.
  change([&](auto& book) { book.put({cat.pin, cat.registrationId, "Cat"}); }, false);
  bob.say(R"({"contactInvitation":{"pin":"$","greeting":"hi"}})", ann.pin);
  ann.say(R"({"contactInvitationAccept":{"id":"$"}})",
          ann.seesIn("pendingContact", R"({"incoming":true})")["id"].str());
  bob.seesIn("contact", "{}");
  EXPECT_THAT(inStep(ann), ElementsAre("1 Contacts", "2b000002 in 1 ", "2c000003 in 1 "));
  // A full list is where a contact missing on the server would be dropped. The three lines are the
  // category, Bob and Cat, and no DeleteContactBlob means that nobody was told of a parting.
  demandRestore();
  ann.awaitLog("Applied ContactListUpdate", 2);
  EXPECT_EQ(inStep(ann).size(), 3u);
  EXPECT_EQ(countSent(Message::DeleteContactBlob), 0u);
}

TEST_F(ContactLists, AnEntryThatNoPacketHoldsDoesntKeepTheOthersFromTheServer) {
  ann.setUp({bob, cat});
  start({ann});
  // This password becomes part of what Ann stores about Bob. At 65500 characters it makes his
  // entry too big to send, while Cat's new nickname still has to get through.
  messaging()->send(ann.pin, RegistrationInfo(std::string(65500, 'p'), bob.registrationId, {}),
                    bob);
  ann.awaitLog("Updated registration password");
  ann.say(R"({"requestListChange":{"type":"user","elements":[{"uri":"$","nickname":"Kitty"}]}})",
          uriOf(cat));
  EXPECT_THAT(inStep(ann), ElementsAre("1 Contacts", "2b000002 in 1 ", "2c000003 in 1 Kitty"));
}

TEST_F(ContactLists, AServerThatRefusesForEverIsntAskedAllTheTime) {
  ann.setUp({bob});
  start({ann});
  for (const auto code : {ResultCode::ContactListVersionMismatch, ResultCode::ContactListNotInSync,
                          ResultCode::TransactionIdExists, ResultCode::InternalServerError,
                          ResultCode::AccessDenied}) {
    SCOPED_TRACE(nameOf(code));
    server.forget();
    // An empty result leaves other packets to their usual course. Updates get their answer here
    // instead, with the book's current version.
    server.intercept([&, code](const auto& packet) -> std::optional<server::Verdict> {
      if (!carries(packet, Message::ContactListUpdate)) return std::nullopt;
      const auto service = messaging();
      const auto version = service->records.at(ann.registrationId).book.version;
      // The response repeats the id of the request, or the phone would put it aside as
      // unrecognized and the refusal would have no effect.
      service->send(ann.pin,
                    ContactListUpdateResponse(
                        code, version, server::messageIn<ContactListUpdate>(packet)->requestId));
      return server::Verdict();
    });
    ann.say(R"({"requestListChange":{"type":"user","elements":[{"uri":"$","nickname":"$"}]}})",
            uriOf(bob), std::string(nameOf(code)));
    constexpr int passes = 5;
    for (int i = 0; i < passes; ++i) {
      ann.pass();
      ann.settle();
      server.awaitSettled(ann.pin);
    }
    // Five passes allow 2 * 5 + 2 = 12 updates: two for each pass, and two for the change itself.
    // A phone that answers each refusal with a new attempt would soon exceed that.
    EXPECT_LE(countSent(Message::ContactListUpdate), 2u * passes + 2u);
    server.behave();
    // The restore brings both lists together again, so that what one code leaves behind doesn't
    // count against the next.
    demandRestore();
    inStep(ann);
  }
}

TEST_F(ContactLists, TheServersChangesArriveAlsoWhenSomeAreMissed) {
  ann.setUp({bob});
  start({ann});
  change([&](auto& book) { book.put({cat.pin, cat.registrationId, "Cat"}); });
  ann.seesIn("recentUpdate", R"({"type":"NewContact"})");

  change([&](auto& book) { book.remove({bob.pin}); }, false);
  change([&](auto& book) { book.remove({"77777777"}); }, false);  // whom she doesn't know
  // Only this third edit is announced. It doesn't follow on from the version that Ann has, so she
  // must fetch the two before it, one of which removes somebody whom she never had.
  change([&](auto& book) { book.put({dan.pin, dan.registrationId, "Dan"}); });
  ann.seesRemoved("contact", R"({"uri":"*"})");
  EXPECT_THAT(inStep(ann), ElementsAre("1 Contacts", "2c000003 in 1 ", "2d000004 in 1 "));

  // A change of her own shows the gap.
  change([&](auto& book) { book.remove({cat.pin}); }, false);
  ann.say(R"({"requestListChange":{"type":"user","elements":[{"uri":"$","nickname":"D"}]}})",
          uriOf(dan));
  // Cat was the second user that Ann's phone stored, after Bob. The URI is spelled out because a
  // star would also fit Bob's removal above.
  ann.seesRemoved("contact", R"({"uri":"kmxpim://user/id/2"})");
}

TEST_F(ContactLists, AFullListComesInPiecesInAnyOrder) {
  ann.setUp({bob});
  server.enrol(ann, crowd(250));
  start({ann});
  // The server must not answer by itself, since the test sends the pieces in an order of its own.
  messaging()->unanswered = {Message::ContactListUpdateRequest};
  demandRestore();
  const auto packet = awaitSent(Message::ContactListUpdateRequest);
  // The category is added after the request has gone out, so the full list lacks it and still must
  // not wipe it out.
  addCategory(2, "Not on the server yet");
  ann.settle();

  Deserializer content(packet.data);
  const ContactListUpdateRequest request(content.begin, content.end);
  const auto pieces = messaging()->records.at(ann.registrationId).book.answer(request);
  // The second piece comes first and then once more, so neither the order nor a repeat may matter.
  // The 252 lines below are 250 people, the first category and the new one; Bob, who isn't in the
  // crowd, goes.
  for (const int piece : {1, 0, 1, 2}) messaging()->send(ann.pin, *pieces.at(piece));
  ann.seesRemoved("contact", R"({"uri":"*"})");
  EXPECT_EQ(inStep(ann).size(), 252u);
}

TEST_F(ContactLists, AListThatIsTooLongRemovesNobody) {
  auto people = crowd(150);
  ann.options.settings.core["database.master.config.maxContacts"] = "120";
  ann.setUp({people.front()});  // he is in the piece that comes last
  server.enrol(ann, people);
  start({ann});
  demandRestore();
  ann.awaitLog("Applied ContactListUpdate");
  // The server lists 150 people and the limit set above is 120, so the list can't be taken in
  // whole.
  EXPECT_EQ(ann.list("contact").size(), 51u);
}

TEST_F(ContactLists, TheServerIsAskedToRemoveWhatCantBeAContact) {
  startAsContacts({ann});
  // A malformed PIN, Ann's own, and Bob with nothing but his PIN: only the last can be a contact,
  // even without a registration id.
  change([&](auto& book) {
    book.put({.pin = "no PIN"});
    book.put({ann.pin, ann.registrationId});
    book.put({.pin = bob.pin});
  });
  ann.seesIn("contact", R"({"uri":"*"})");
  EXPECT_THAT(inStep(ann), ElementsAre("1 Contacts", "2b000002 in 1 "));
}

TEST_F(ContactLists, ContactsWithoutAKeyAgreeOnOneAndProveTheirPartingWithIt) {
  ann.setUp();
  bob.setUp({ann});
  start({ann, bob});
  change([&](auto& book) { book.put({bob.pin, bob.registrationId, "Bob"}); });
  ann.awaitLog("Created new encryption key");

  // The first parting fails, so Bob can only hear of it if the phone keeps it and sends it again
  // on a later pass.
  server.intercept({server::Fate::Refuse, 6}, server::carrying(Message::DeleteContactBlob));
  ann.say(R"({"contactRemove":{"uri":"$"}})", uriOf(bob));
  ann.awaitLog("Error HvxTimeout");
  server.behave();
  ann.pass();
  bob.seesRemoved("contact", R"({"uri":"*"})");
  bob.seesRemoved("categoryContents", R"({"userUri":"*"})");
  ann.seesRemoved("contact", R"({"uri":"*"})");  // Bob can hear of it before Ann has stored it
  EXPECT_THAT(inStep(ann), ElementsAre("1 Contacts"));
  EXPECT_THAT(inStep(bob), ElementsAre("1 Contacts"));
  // Bob's phone must remove Ann without sending a parting of its own in return.
  EXPECT_TRUE(std::ranges::none_of(server.packets(), [&](const auto& packet) {
    return packet.from == bob.pin && carries(packet, Message::DeleteContactBlob);
  }));
  // Letting the phone finish first means that a second removal, if there were one, would be
  // counted too.
  bob.settle();
  EXPECT_EQ(bob.shown(R"({"listRemove":{"type":"user"}})").size(), 1u);
}

// As when an old account comes to a new phone.
TEST_F(ContactLists, AgreeingOnManyKeysKeepsNoTextBack) {
  const auto people = crowd(30);
  server.enrol(ann, people);
  // Without stored keys, an exchange is due with each of the thirty contacts.
  for (auto& contact : messaging()->records.at(ann.registrationId).book.contacts) contact.key = "";
  ann.options.settings.core["hvx.YUL_IM.windowTimeout"] = "600000";
  ann.start();
  ann.logIn();
  server.intercept({server::Fate::Hold}, server::carrying(Message::ContactKeyExchange));
  ann.say(R"({"setupSkip":{}})");
  // Ten exchanges out and held are enough to have the text written while the agreeing is still
  // under way.
  awaitSent(Message::ContactKeyExchange, 10);
  ann.settle();
  ann.say(R"({"textMessage":{"to":["$"],"text":"hello"}})", startChat(ann, people[0]));
  ann.settle();
  server.behave();
  awaitSent(Message::TextMessage);
  // All thirty must have gone out before the packets are copied. Otherwise the count below could
  // be under thirty just because some were still to come.
  awaitSent(Message::ContactKeyExchange, people.size());
  const auto packets = server.packets();
  const auto text = std::ranges::find_if(packets, server::carrying(Message::TextMessage));
  EXPECT_LT(std::count_if(packets.begin(), text, server::carrying(Message::ContactKeyExchange)),
            std::ssize(people));
}

TEST_F(ContactLists, ALatePartingDoesntEndANewContact) {
  startAsContacts({ann, bob});
  const auto isAcceptance = [&](const auto& packet) {
    return packet.from == bob.pin && packet.contentType == "CMIME";
  };
  // It is atomic because the rule that reads it may run on another thread than the test, which
  // sets it.
  std::atomic<bool> isInvited = false;
  server.intercept([&](const auto& packet) -> std::optional<server::Verdict> {
    // Bob still has Ann as a contact and accepts by himself. Holding his acceptance lets the
    // repeated parting overtake it.
    if (isAcceptance(packet)) return server::Verdict{server::Fate::Hold};
    if (isInvited || !carries(packet, Message::DeleteContactBlob)) return std::nullopt;
    return server::Verdict{server::Fate::Refuse, 6};
  });
  ann.say(R"({"contactRemove":{"uri":"$"}})", uriOf(bob));
  ann.awaitLog("Error HvxTimeout");
  // The old contact's entries are forgotten, so that the contact seen at the end is the new one.
  ann.forget();
  ann.say(R"({"contactInvitation":{"pin":"$","greeting":"hi"}})", bob.pin);
  server.awaitPacket(isAcceptance);
  isInvited = true;
  ann.pass();
  ann.settle();
  server.behave();
  ann.seesIn("contact", "{}");
  EXPECT_THAT(inStep(ann), ElementsAre("1 Contacts", "2b000002 in 1 "));
  EXPECT_THAT(inStep(bob), ElementsAre("1 Contacts", "2a000001 in 1 "));
}

TEST_F(ContactLists, AContactWithoutAPinGoesAlone) {
  ann.setUp({bob, cat});
  ann.sql("update Users set Pin = null, RegIdIdent = null where Pin = '2c000003'");
  // Cat was set up last and so has the highest id. The URI is put together by hand because a
  // lookup by PIN can't find her any more.
  const auto uri = "kmxpim://user/id/" + ann.sql("select max(UserId) from Contacts").at(0);
  start({ann});
  ann.say(R"({"contactRemove":{"uri":"$"}})", uri);
  ann.seesRemoved("contact", R"({"uri":"$"})", uri);
  // Without a PIN the phone can't name her to the server, so the test takes her off that list
  // itself.
  change([&](auto& book) { book.remove({cat.pin}); });
  EXPECT_THAT(inStep(ann), ElementsAre("1 Contacts", "2b000002 in 1 "));
}

TEST_F(ContactLists, KeyExchangesThatCrossEndWithOneKey) {
  startAsStrangers({ann, bob});
  // With both exchanges held, each phone has sent its own key before it sees the other's.
  server.intercept({server::Fate::Hold}, server::carrying(Message::ContactKeyExchange));
  for (const auto& [phone, other] : {std::pair(&ann, &bob), {&bob, &ann}}) {
    const auto service = messaging();
    auto& book = service->records.at(phone->registrationId).book;
    book.put({other->pin, other->registrationId, other->displayName});
    service->send(phone->pin, *book.delta());
  }
  awaitSent(Message::ContactKeyExchange, 2);
  server.behave();
  for (Phone* phone : {&ann, &bob}) phone->awaitLog("Received YUL_IM ContactKeyExchange", 2);

  ann.say(
      R"({"requestListAdd":{"type":"location","elements":[{"uiId":"here","latitude":"48.85","longitude":"2.35"}]}})");
  // Bob can only read the place if both phones settled on the same key, which makes this the real
  // check.
  ann.say(R"({"locationSend":{"uiId":"here","to":["$"]}})", startChat(ann, bob));
  bob.seesIn("location", R"({"latitude":"48.85"})");
}

TEST_F(ContactLists, APartingIsBelievedThoughTheKeysDiffer) {
  loseAnAnswerAboutKeys();
  bob.say(R"({"contactRemove":{"uri":"$"}})", bob.list("contact").at(0)["uri"].str());
  ann.seesRemoved("contact", R"({"uri":"*"})");
}

TEST_F(ContactLists, AKeyExchangeWhoseAnswerWasLostIsMadeUpForWhenAPlaceCantBeRead) {
  loseAnAnswerAboutKeys();
  bob.say(
      R"({"requestListAdd":{"type":"location","elements":[{"uiId":"here","latitude":"48.85","longitude":"2.35"}]}})");
  const auto chat = startChat(bob, ann);
  bob.say(R"({"locationSend":{"uiId":"here","to":["$"]}})", chat);
  bob.seesIn("message", R"({"status":"Failed"})");
  // The place that she couldn't read is what makes Ann start a new exchange. Sent before that, the
  // second attempt would use the old key again.
  ann.awaitLog("Created new encryption key");
  bob.say(R"({"locationSend":{"uiId":"here","to":["$"]}})", chat);
  ann.seesIn("location", R"({"latitude":"48.85"})");
}

TEST_F(ContactLists, AskingForTheVersionFindsWhatWasMissed) {
  ann.setUp();
  change([&](auto& book) { book.put({bob.pin, bob.registrationId, "Bob"}); }, false);
  // The row is there before the start, like a request left over from an earlier run. Nothing else
  // would tell Ann about Bob.
  ann.sql("insert into ContactListRequests (Type) values (6)");
  start({ann});
  ann.pass();
  EXPECT_THAT(inStep(ann), ElementsAre("1 Contacts", "2b000002 in 1 "));
}

}  // namespace
