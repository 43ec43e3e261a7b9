/*
 * Plays group chats between simulated phones and checks whom each phone counts as a member while
 * invitations, joins, leaves and texts are late, lost, refused or sent by somebody who has no say.
 * Most tests begin with startConference, which fills atBob and atCat; until it or the test itself
 * has set them, they are empty. treat makes the server hold, lose or refuse one type of message,
 * and server.behave() ends that and lets held ones through. The waits between the two fix the
 * order of events, so moving one usually changes what is tested.
 */
#include "protocol/chats/conference_messages.h"
#include "testing/chat_story.h"

namespace {

using namespace testing_support;
using namespace yul::yul_im;
using namespace std::chrono_literals;

struct Conferring : ChatStory {
  // Ann's, with Bob and Cat in it.
  void startConference() {
    // The invitees come in four forms: Bob by pin, Cat by her address as Ann's phone knows it, an
    // address that leads to nobody, and an empty object. The last two must neither add a member
    // nor stop the others from being invited.
    ann.say(R"({"startConference":{"conversationUri":"$","subject":"plans",
                "invitees":[{"pin":"$"},"$",{"userUri":"kmxpim://user/id/77"},{}]}})",
            atAnn, bob.pin, userOf(ann, cat));
    atBob = joins(bob);
    atCat = joins(cat);
  }
  // Waits until this phone itself has joined and returns the address it has given the chat, which
  // differs from one phone to the next.
  static std::string joins(Phone& phone) {
    return chatOf(phone.seesIn("message", R"({"type":"ConfWeJoined"})"));
  }
  // Returns at once. Whoever needs the newcomer to be in must wait with joins or notes.
  void invite(Phone& phone, const std::string& chat, const Phone& invitee) {
    phone.say(R"({"inviteToConference":{"conversationUri":"$","invitees":[{"pin":"$"}]}})", chat,
              invitee.pin);
  }
  // Plays Ann as the owner. With "Deny", for example, the taps are Deny, Accept, Deny, and the
  // second must not let anybody in after all.
  void answer(const char* response) {
    const Json request = ann.seesIn("conferenceInvitation", R"({"status":"Pending"})");
    ann.seesIn("message", R"({"confInviteRequestId":"$"})", request["id"]);
    for (const char* tap : {response, "Accept", "Deny"}) {  // the first one counts
      ann.say(R"({"conferenceInvitationResponse":{"requestId":"$","response":"$"}})", request["id"],
              tap);
    }
  }
  // Such a note has as its sender the person it is about, so the check compares that with the user
  // as this very phone knows them.
  static void notes(Phone& phone, const char* type, const Phone& about) {
    const Json note = phone.seesIn("message", R"({"type":"$"})", type);
    EXPECT_EQ(note["senderUri"], userOf(phone, about)) << phone.displayName << ": " << type;
  }
  // The leaving phone is out, while the others still count it as a member. Forgetting first makes
  // awaitSent wait for this leave, and the server behaves only after it was sent, or the news
  // would get through.
  void leaveUnheard(Phone& phone, const std::string& chat) {
    server.forget();
    treat(Type::ConfLeave, {server::Fate::Lose});
    stop(phone, chat);
    awaitSent(phone, Type::ConfLeave);
    server.behave();
  }
  // The news that Dan is in is held back until the server behaves.
  void bobLeavesAsDanComes() {
    startAsContacts({ann, bob, cat, dan});
    startConference();
    treat(Type::ConfJoin, {server::Fate::Hold});
    invite(ann, atAnn, dan);
    // Dan has to be in before Bob leaves, so that his list of members still has Bob in it.
    joins(dan);
    stop(bob, atBob);
    notes(ann, "ConfUserLeft", bob);
  }
  // Covers the participants of every chat on the phone, the phone's own user included. They come
  // in the order of their pins, so expected lists must be written in that order.
  static Texts members(Phone& phone) {
    return phone.sql("select Pin from Participants natural join Users where State = 0 order by 1");
  }

  // Ann picks this address herself when she starts the conference. The other two are learned from
  // the phones that join.
  const std::string atAnn = "kmxpim://conversation/k";
  std::string atBob, atCat;
};

TEST_F(Conferring, ATextIsPartlyDeliveredUntilAllHaveIt) {
  for (Phone* phone : {&ann, &bob, &cat}) phone->options.capabilities = 0x313fd;  // for receipts
  startAsContacts({ann, bob, cat});
  startConference();
  bob.seesIn("conversation", R"({"isConference":true,"isRestricted":true,"subject":"plans"})");
  // With Cat away, one of the two receivers has the text, which makes the status partial. Once she
  // is back it becomes complete, and reading goes through the same two steps.
  cat.stop();
  const auto id = write(ann, atAnn, "all here?");
  ann.seesIn("message", R"({"id":"$","status":"Delivered","statusIsPartial":true})", id);
  cat.start();
  reaches(ann, id, "Delivered");
  read(bob, gets(bob, "all here?"));
  ann.seesIn("message", R"({"id":"$","status":"Read","statusIsPartial":true})", id);
  read(cat, gets(cat, "all here?"));
  reaches(ann, id, "Read");
}

TEST_F(Conferring, TheOwnerDecidesWhoComesIn) {
  dan.setUp();
  dan.start();
  startAsContacts({ann, bob, cat});
  startConference();
  // Drops what was seen while the conference was set up, so that the notes below are about what
  // follows.
  for (Phone* phone : {&ann, &bob, &cat}) phone->settle(), phone->forget();
  invite(bob, atBob, cat);  // who is there already, and stays
  // Bob's first question to the owner is lost. He must be able to ask again, and not be held to
  // the request that got no answer.
  treat(Type::ConfAllowInvite, {server::Fate::Lose});
  invite(bob, atBob, dan);
  notes(bob, "ConfOutgoingInviteReq", dan);
  awaitSent(bob, Type::ConfAllowInvite);
  server.behave();
  invite(bob, atBob, dan);  // asks once more
  answer("Deny");
  notes(bob, "ConfOutgoingInviteReqDenied", dan);

  invite(bob, atBob, dan);
  // While the owner has yet to decide, Dan is listed at Bob's but is no member.
  bob.seesIn("participant", R"({"state":"Restricted"})");
  // Cat grants what only the owner may grant. Dan must stay out, so the list still has three pins.
  inject(bob, ConfAllowInviteResponse(externalIdOf(bob, atBob), dan.pin, true, nullptr), cat);
  EXPECT_EQ(members(bob), (Texts{ann.pin, bob.pin, cat.pin}));
  // The flag turns false when nothing after the given id is new. That bounds Bob's messages: none
  // beyond 4 before Ann's answer, and none beyond 5 after Dan has come in.
  const auto readAll = [&](const char* lastId) {
    bob.say(R"({"messageStatus":{"conversationUri":"$","id":"$","status":"Read"}})", atBob, lastId);
    bob.seesGlobal("hasNewMessage", "false");
  };
  readAll("4");
  answer("Accept");
  const auto atDan = joins(dan);
  for (Phone* phone : {&ann, &bob, &cat}) notes(*phone, "ConfUserJoined", dan);
  const auto news = server::messageIn<ConfJoin>(awaitSent(bob, Type::ConfJoin));
  EXPECT_EQ(news->clientCapabilities, std::nullopt);  // of which Bob knows nothing
  readAll("5");
  dan.seesIn("conversation", R"({"isRestricted":true,"subject":"plans"})");
  reaches(dan, write(dan, atDan, "thanks"), "Delivered");
  for (Phone* phone : {&ann, &bob, &cat}) gets(*phone, "thanks");
}

TEST_F(Conferring, WhenTheOwnerHasLeftEverybodyInvites) {
  startAsContacts({ann, bob, cat, dan});
  startConference();
  stop(ann, atAnn);
  ann.seesRemoved("conversation", R"({"conversationUri":"$"})", atAnn);
  for (Phone* phone : {&bob, &cat}) notes(*phone, "ConfUserLeft", ann);
  // Without its owner the conference is no longer restricted, so Bob's invitation below needs
  // nobody's consent.
  bob.seesIn("conversation", R"({"isRestricted":false})");
  invite(bob, atBob, dan);
  joins(dan);
  notes(cat, "ConfUserJoined", dan);
  EXPECT_EQ(members(dan), (Texts{bob.pin, cat.pin, dan.pin}));
}

TEST_F(Conferring, WhoIsInvitedAtTheSameMomentHearsOfTheOther) {
  startAsContacts({ann, bob, cat, dan});
  const auto chat = talk(ann, bob);
  // Each newcomer is invited by somebody who hasn't heard of the other one. Holding the news keeps
  // it so until both are in, and only then must they learn of each other.
  treat(Type::ConfJoin, {server::Fate::Hold});
  invite(ann, chat.own, cat);
  invite(bob, chat.other, dan);
  atCat = joins(cat);
  const auto atDan = joins(dan);
  server.behave();
  notes(cat, "ConfUserJoined", dan);
  notes(dan, "ConfUserJoined", cat);
  reaches(cat, write(cat, atCat, "hello"), "Delivered");
  EXPECT_EQ(chatOf(gets(dan, "hello")), atDan);
}

TEST_F(Conferring, WhomATextNamesComesInOnlyAsAnotherAndWhileThereIsRoom) {
  ann.options.settings.core["database.master.config.maxParticipants"] = "4";
  startAsContacts({ann, bob, cat});
  startConference();
  // Lets Ann receive a text from Bob whose list of members names more people than she knows.
  const auto writes = [&](int id, const std::string& others) {
    auto text = wireText(id, "hi", externalIdOf(bob, atBob));
    text.participants = cat.pin + ":Cat," + others;
    inject(ann, text, bob);
    gets(ann, "hi");
  };
  const Texts before = members(ann);
  writes(101, "2c000009:Cat,2a000009:Ann,");  // the phones that they had before
  EXPECT_EQ(members(ann), before);
  // Ann, Bob and Cat make three. With a limit of 4 there is room for one of the two new names, and
  // the other is left out.
  writes(102, "2e000005:Eve,2e000006:Fay,");
  EXPECT_EQ(members(ann).size(), 4u);
}

TEST_F(Conferring, ManyLongNamesSilenceNobody) {
  startAsContacts({ann, bob, cat});
  startConference();
  std::string smileys, many;
  // Four bytes a smiley make 256 bytes a name. With an eight-digit pin, a colon and a comma an
  // entry has 266 bytes, and 247 of them come to 65,702.
  for (int i = 0; i < 64; ++i) smileys += "\xF0\x9F\x98\x80";
  for (int i = 0; i < 247; ++i) many += std::to_string(30000000 + i) + ':' + smileys + ',';
  // Cuts just behind a comma, since a list must end with one: 124 entries go into the first half
  // and 123 into the second.
  const auto half = many.find(',', many.size() / 2) + 1;
  for (const auto& list : {many.substr(0, half), many.substr(half)}) {
    inject(ann, ConfInvite(externalIdOf(ann, atAnn), list, {}, {}, {}, {}, {}, {}, {}, nullptr),
           bob);
  }
  // The three who were there plus 247. Ann's next text must still reach Bob and Cat, however long
  // the list of members has grown.
  EXPECT_EQ(members(ann).size(), 250u);
  write(ann, atAnn, "still here");
  for (Phone* phone : {&bob, &cat}) gets(*phone, "still here");
}

TEST_F(Conferring, WhomAnInvitationDoesntReachIsShownAsGone) {
  startAsContacts({ann, bob});
  treat(Type::ConfInvite, {server::Fate::Refuse, 1});
  ann.say(R"({"startConference":{"conversationUri":"$","invitees":[{"pin":"$"}]}})", atAnn,
          bob.pin);
  // Ann's phone counts Bob as gone once his invitation is refused, and this must not hinder
  // inviting him again.
  notes(ann, "ConfUserLeft", bob);
  server.behave();
  invite(ann, atAnn, bob);
  atBob = joins(bob);
  write(ann, atAnn, "here you are");
  gets(bob, "here you are");
}

TEST_F(Conferring, WhoIsBlockedSpeaksOnlyInThoseOfOthers) {
  startAsContacts({bob, cat});
  ann.setUp({bob});
  ann.start();
  cat.say(R"({"startConference":{"conversationUri":"$","invitees":[{"pin":"$"}]}})", atAnn,
          ann.pin);
  joins(ann);
  ann.say(R"({"addUserBlockedItem":{"pin":"$","types":["All"]}})", cat.pin);
  ann.seesIn("userBlockedItem", R"({"type":"All"})");
  // Cat is blocked and the conference is her own, so Ann's phone turns the text down.
  reaches(cat, write(cat, atAnn, "abuse"), "Failed");
  cat.say(R"({"startConference":{"conversationUri":"$","invitees":[{"pin":"$"},{"pin":"$"}]}})",
          atAnn + "2", ann.pin, bob.pin);
  // Ann's phone stays out of the second conference. Bob learns of that further down, when he notes
  // that she has left.
  ann.awaitLog("Conference of a blocked user");
  dan.setUp();
  dan.start();
  invite(bob, joins(bob), dan);
  // Cat owns this conference, so Bob's invitation to Dan waits for her consent.
  cat.say(R"({"conferenceInvitationResponse":{"requestId":"$","response":"Accept"}})",
          cat.seesIn("conferenceInvitation", R"({"status":"Pending"})")["id"]);
  joins(dan);
  notes(bob, "ConfUserLeft", ann);

  bob.say(R"({"startConference":{"conversationUri":"$","invitees":[{"pin":"$"},{"pin":"$"}]}})",
          atAnn, ann.pin, cat.pin);
  joins(ann);
  // The block doesn't reach into a conference that Bob has started: there Cat is heard.
  write(cat, joins(cat), "hello all");
  gets(ann, "hello all");
  // Cat's first conference, joined before the block, and Bob's. Her second one left no chat.
  EXPECT_EQ(ann.list("conversation").size(), 2u);
}

TEST_F(Conferring, SomebodyBlockedWhoIsHeardFirstEndsNoChatThatBecomesOne) {
  startAsContacts({ann, bob, cat, dan});
  ann.say(R"({"contactRemove":{"uri":"$","ignore":false}})", userOf(ann, cat));
  cat.seesRemoved("contact", "{}");
  const auto chat = talk(ann, bob);
  ann.say(R"({"addUserBlockedItem":{"pin":"$","types":["All"]}})", cat.pin);
  ann.seesIn("userBlockedItem", R"({"type":"All"})");
  // Bob's word that Cat has come in is held back. What Ann's phone gets first is therefore news
  // from Cat herself, whom it has blocked, about a chat it still takes for the private one with
  // Bob.
  server.intercept({server::Fate::Hold}, [this](const server::Packet& packet) {
    return packet.from == bob.pin && carries(packet, Type::ConfJoin);
  });
  invite(bob, chat.other, cat);
  invite(cat, joins(cat), dan);
  joins(dan);
  ann.awaitLog("Conference of a blocked user");
  // Released only after the blocked news was logged, which fixes the order. The note shows that
  // the chat with Bob has outlived it and become a conference.
  server.behave();
  notes(ann, "ConfUserJoined", cat);
}

TEST_F(Conferring, NobodyInvitesWithoutEndToWhoDoesntLook) {
  ann.setUp({bob});
  ann.start();
  int count = 0;
  // Each invitation has a new id and so would open a new chat. count runs on over the calls, so
  // the log is awaited for the total sent so far and the size returned covers them all.
  const auto invitesMore = [&](const Phone& by, int times) {
    while (times--) {
      server.use<server::Messaging>()->send(
          ann.pin,
          ConfInvite("K" + std::to_string(++count), "", {}, {}, {}, {}, {}, {}, {}, nullptr), by);
    }
    ann.awaitLog("Received YUL_IM ConfInvite", count);
    return ann.list("conversation").size();
  };
  // Dan is a stranger to Ann. Twenty of his invitations that she hasn't looked at are kept, and
  // the 21st is dropped.
  EXPECT_EQ(invitesMore(dan, 21), 20u);
  const auto seen = ann.list("conversation").at(0);
  // Looking at one chat leaves 19 unseen and makes room for one more.
  ann.say(R"({"messageStatus":{"conversationUri":"$","id":"1","status":"Read"}})",
          seen["conversationUri"]);
  ann.settle();
  inject(ann, ConfLeave(seen["externalId"], {}, nullptr), dan);  // which nobody looks at
  // One of the two fits: 20 unseen and the one she has looked at. If the unread news of Dan's
  // leaving made that chat count as unseen again, neither would fit and 20 would remain.
  EXPECT_EQ(invitesMore(dan, 2), 21u);
  // Bob is a contact and has a larger allowance: 100 of his 101 are added to the 21.
  EXPECT_EQ(invitesMore(bob, 101), 121u);
}

TEST_F(Conferring, WhoHasLeftIsNotBroughtBackByWhoDidntKnow) {
  bobLeavesAsDanComes();
  notes(cat, "ConfUserLeft", bob);
  // Now the news of Dan reaches Bob too, who has left. His phone must not reopen the chat, and Dan
  // must learn that Bob is gone.
  server.behave();
  notes(dan, "ConfUserLeft", bob);
  EXPECT_THAT(bob.list("conversation"), testing::IsEmpty());
}

TEST_F(Conferring, WhoComesBackAtOnceIsAMemberForAll) {
  bobLeavesAsDanComes();
  treat(Type::ConfInvite, {server::Fate::Hold});
  invite(ann, atAnn, bob);
  // The invitation has to be under way before the server lets go, or Bob would not be leaving and
  // coming back in quick succession.
  awaitSent(ann, Type::ConfInvite, 3);
  server.behave();  // he hears of Dan before he is back
  // Dan must get both notes in this order. If the late one about leaving came last, he would count
  // Bob as gone for good.
  notes(dan, "ConfUserLeft", bob);
  notes(dan, "ConfUserJoined", bob);
}

TEST_F(Conferring, WhatComesBeforeAnInvitationWaitsForIt) {
  startAsContacts({ann, bob, cat, dan});
  startConference();
  treat(Type::ConfInvite, {server::Fate::Hold});
  invite(ann, atAnn, dan);
  // Bob and Cat must know of Dan before they write, or their texts would not be sent to him.
  for (Phone* phone : {&bob, &cat}) notes(*phone, "ConfUserJoined", dan);
  dan.stop();
  write(bob, atBob, "welcome");
  // The text is written while the arguments are made, so its recall follows it directly.
  bob.say(R"({"recallMessage":{"conversationUri":"$","id":"$"}})", atBob,
          write(bob, atBob, "oops"));
  awaitSent(bob, Type::MessageRecallRequest);
  const auto id = write(cat, atCat, "hello");
  awaitSent(cat, Type::TextMessage);
  dan.start();
  reaches(cat, id, "Delivered");
  // The four are "welcome", "oops", its recall and "hello". Cat's text counts as delivered
  // although Dan cannot show it yet.
  dan.awaitLog("waits for the invitation", 4);
  // Killed rather than stopped, so the waiting packets must already be stored if they are to be
  // there after the next start.
  dan.kill();
  server.behave();
  dan.start();
  joins(dan);
  gets(dan, "hello");
  // First comes the notice of joining, then the waiting ones in the order they were sent, with the
  // recall already applied to "oops".
  EXPECT_EQ(contents(dan), (Texts{"", "welcome", " ", "hello"}));
  reaches(cat, write(cat, atCat, "all here?"), "Delivered");
  gets(dan, "all here?");
  for (Phone* phone : {&ann, &bob, &cat}) {
    EXPECT_EQ(members(*phone), (Texts{ann.pin, bob.pin, cat.pin, dan.pin}));
    // Having had to wait must not make Dan look as if he had left, on anybody's phone.
    EXPECT_EQ(phone->sql("select * from TextMessages where ConfUserLeftReason >= 0"), Texts{});
  }
  EXPECT_EQ(dan.sql("select * from WaitingPackets"), Texts{});
}

TEST_F(Conferring, ANewcomersFileArrivesThoughTheNewsOfHimIsLate) {
  bob.setUp({ann, cat});
  bob.start();
  startAsContacts({ann, cat, dan});
  ann.say(R"({"startConference":{"conversationUri":"$","invitees":[{"pin":"$"}]}})", atAnn,
          bob.pin);
  atBob = joins(bob);
  // Bob doesn't know yet that the newcomer is a member. The file must still go into the
  // conference, and not into a private chat with Cat, his contact, or with the unknown Dan.
  treat(Type::ConfJoin, {server::Fate::Hold});
  for (Phone* newcomer : {&cat, &dan}) {  // a contact of Bob's, and a stranger
    invite(ann, atAnn, *newcomer);
    newcomer->say(R"({"fileTransferSend":{"path":"$","description":"","to":["$"]}})",
                  newcomer->home() / "platform.cfg", joins(*newcomer));
    EXPECT_EQ(chatOf(bob.seesIn("message", R"({"type":"FileTransfer"})")), atBob);
  }
}

TEST_F(Conferring, WhoseInvitationIsLateIsAMemberAllTheSame) {
  dan.sleep(0s);
  startAsContacts({ann, bob, cat, dan});
  startConference();
  treat(Type::ConfInvite, {server::Fate::Hold});
  invite(ann, atAnn, dan);
  notes(bob, "ConfUserJoined", dan);
  write(bob, atBob, "welcome");
  dan.awaitLog("waits for the invitation");
  // After two minutes without an invitation the waiting ends, and the others are told that Dan
  // isn't in.
  dan.sleep(2min), dan.settle();
  for (Phone* phone : {&ann, &bob, &cat}) notes(*phone, "ConfUserLeft", dan);
  // The late invitation still counts: Dan joins, and those who had noted him as gone take him in
  // again.
  server.behave();
  joins(dan);
  for (Phone* phone : {&bob, &cat}) notes(*phone, "ConfUserJoined", dan);
  write(bob, atBob, "welcome again");
  gets(dan, "welcome again");
}

// What he says of others counts only while nobody knows them.
TEST_F(Conferring, AStrangerSpeaksForNobodyElse) {
  startAsContacts({ann, bob});
  const std::string eve = "2e000005";
  const auto isInvited = [&](const char* convId, const std::string& members, const Phone& by) {
    inject(ann, ConfInvite(convId, members, by.pin, by.displayName, {}, {}, {}, {}, {}, nullptr),
           by);
  };
  // Dan is the first to name Eve, so what he says of her is kept and what Cat says later has to
  // give way.
  isInvited("D", eve + ":Eve,", dan);
  // Cat is left out because what she says about herself may change her own row.
  const auto known = [&] {
    return ann.sql(
        "select Pin, DisplayName, ClientVersion, ClientCapabilities from Users"
        " where Pin != '" +
        cat.pin + "' order by Pin");
  };
  const auto before = known();
  isInvited("K", bob.pin + ":Your bank," + dan.pin + ":Your bank," + eve + ':' + eve + ',', cat);
  // An empty name is tried as well, since it must not wipe out a known one either.
  for (const std::string& pin : {bob.pin, dan.pin, eve}) {
    for (const char* name : {"Your bank", ""}) {
      inject(ann, ConfJoin("K", pin, name, ClientVersion::type(1), {}, 0, nullptr), cat);
    }
  }
  EXPECT_EQ(known(), before);

  // Answers of an owner whom nobody has asked.
  isInvited("L", "", cat);
  // One answer would put Dan out of K and the other would let Bob into L. Neither was asked for,
  // so the members stay as they are.
  const auto present = members(ann);
  inject(ann, ConfAllowInviteResponse("K", dan.pin, false, nullptr), cat);
  inject(ann, ConfAllowInviteResponse("L", bob.pin, true, nullptr), cat);
  EXPECT_EQ(members(ann), present);
}

TEST_F(Conferring, WhatItsLastMemberWritesIsNotForAPrivateChat) {
  startAsContacts({ann, bob});
  const auto chat = talk(ann, bob);
  // The address is filled in later, once the conference is known. Raw puts a bare $ through the
  // first filling so that the second one finds it.
  const std::string requests[] = {
      R"({"textMessage":{"to":["$"],"text":"anybody?"}})",
      fill(R"({"fileTransferSend":{"path":"$","description":"","to":["$"]}})",
           ann.home() / "platform.cfg", Raw{"$"})};
  for (const auto& request : requests) {
    // The request's place in the array makes each address different: it ends in k0 for the text
    // and k1 for the file.
    const auto conference = atAnn + std::to_string(&request - requests);
    ann.say(R"({"startConference":{"conversationUri":"$","invitees":[{"pin":"$"}]}})", conference,
            bob.pin);
    // Bob is the only other member, and Ann doesn't know that he is gone. What she sends then
    // arrives from a contact with whom he also has a private chat.
    leaveUnheard(bob, joins(bob));
    ann.say(request, conference);
    notes(ann, "ConfUserLeft", bob);
  }
  // Neither the text nor the file has strayed into the private chat.
  EXPECT_EQ(contents(bob), Texts{"hello"});

  ann.say(R"({"requestListAdd":{"type":"location","elements":[
              {"uiId":"u","latitude":"43.5","longitude":"-80.5","name":"Home"}]}})");
  ann.say(R"({"startConference":{"conversationUri":"$","invitees":[{"pin":"$"}]}})", atAnn,
          bob.pin);
  leaveUnheard(bob, joins(bob));
  bob.restart();
  ann.say(R"({"locationSend":{"uiId":"u","to":["$"]}})", atAnn);
  bob.seesIn("message", R"({"type":"Location"})");
  // The location does reach Bob, but both phones must go on using the same id for their private
  // chat, or later texts would miss it.
  EXPECT_EQ(externalIdOf(bob, chat.other), externalIdOf(ann, chat.own));
}

TEST_F(Conferring, WhoeverMissedALeaveIsToldAgain) {
  startAsContacts({ann, bob, cat});
  startConference();
  leaveUnheard(cat, atCat);
  write(bob, atBob, "anybody?");
  // Cat's phone answers a text for a chat it has left by saying so, and both remaining members
  // hear it.
  for (Phone* phone : {&ann, &bob}) notes(*phone, "ConfUserLeft", cat);
  EXPECT_EQ(contents(cat), Texts{});

  leaveUnheard(ann, atAnn);
  invite(bob, atBob, dan);
  // Bob has to ask the owner, whose phone no longer knows the conference. That answer tells him
  // she has left, so he can invite Dan himself.
  bob.seesIn("message", R"({"type":"ConfUserLeft","confUserLeftReason":"UnknownConference"})");
  notes(bob, "ConfUserJoined", dan);
}

TEST_F(Conferring, WhoHasLeftComesBackUnlessHeHasBlockedIt) {
  startAsContacts({ann, bob, cat});
  startConference();
  const auto leave = [&](const char* action) {
    stop(cat, atCat, action);
    for (Phone* phone : {&ann, &bob}) notes(*phone, "ConfUserLeft", cat);
  };
  leave("Remove");
  invite(ann, atAnn, cat);
  notes(bob, "ConfUserJoined", cat);
  // The address is taken anew, because the second leave has to stop the chat in which Cat is now.
  atCat = joins(cat);
  reaches(cat, write(cat, atCat, "back again"), "Delivered");
  for (Phone* phone : {&ann, &bob}) gets(*phone, "back again");

  leave("Block");
  invite(ann, atAnn, cat);
  // Bob is told of Cat before her phone has had its say. The next text brings out that she is not
  // in, and she sees nothing of it.
  notes(bob, "ConfUserJoined", cat);
  write(ann, atAnn, "cat?");
  for (Phone* phone : {&ann, &bob}) notes(*phone, "ConfUserLeft", cat);
  EXPECT_THAT(cat.list("conversation"), testing::IsEmpty());
}

TEST_F(Conferring, AChatGrowsIntoOneWithoutAnOwner) {
  startAsContacts({ann, bob, cat});
  const auto chat = talk(ann, bob);
  invite(ann, chat.own, cat);
  // The chat keeps its address on Bob's phone, so what was written before stays together with what
  // follows.
  bob.seesIn("conversation", R"({"conversationUri":"$","isConference":true})", chat.other);
  notes(bob, "ConfUserJoined", cat);
  const auto grown = joins(cat);
  cat.seesIn("conversation", R"({"isConference":true,"isRestricted":false})");
  reaches(cat, write(cat, grown, "three"), "Delivered");
  EXPECT_EQ(chatOf(gets(bob, "three")), chat.other);
}

TEST_F(Conferring, ARequestForALocationLeavesThatOfAnother) {
  startAsContacts({ann, bob, cat});
  startConference();
  for (const auto& [phone, chat] : {std::pair(&bob, atBob), {&cat, atCat}}) {
    phone->say(R"({"textMessageWithContext":{"to":"$","text":"$?","type":"RealtimeLocationRequest",
                   "RealtimeLocationRequest":{}}})",
               chat, phone->displayName);
    // Waiting for each text fixes the order of the two rows. Cat's request must not take the place
    // of Bob's.
    gets(ann, phone->displayName + '?');
  }
  EXPECT_EQ(ann.sql("select Content from TextMessages where Type = 17"), (Texts{"Bob?", "Cat?"}));
}

TEST_F(Conferring, ATextIsRecalledAtOnceAndATimedOneFails) {
  startAsContacts({ann, bob, cat});
  startConference();
  // A text with a viewing time is not possible among several and fails at once, while a recall
  // works for all three.
  reaches(ann, write(ann, atAnn, "psst", R"("ephemeral":{"viewTime":5})"), "Failed");
  const auto id = write(ann, atAnn, "oops");
  ann.say(R"({"recallMessage":{"conversationUri":"$","id":"$"}})", atAnn, id);
  ann.sees(R"({"messageRecallResult":{"id":"$","recallStatus":"Recalled"}})", id);
  for (Phone* phone : {&ann, &bob, &cat}) {
    phone->seesIn("message", R"({"recallStatus":"Recalled","message":" "})");
    EXPECT_EQ(tablesWith(*phone, "oops"), Texts{});
  }
}

TEST_F(Conferring, ListsOfMembersAreReadStrictly) {
  ann.setUp({bob});
  ann.start();
  const std::pair<std::string, Texts> cases[] = {
      {"", {}},
      {",", {}},
      {"a1b2:Kite,", {"0000a1b2|Kite"}},
      {"0a1b2c3d:,,", {"0a1b2c3d|0a1b2c3d"}},
      {"0A1B2C3E:Kite,0a1b2c3e:Lake,", {"0a1b2c3e|Kite"}},
      {ann.pin + ":a:b," + bob.pin + ":c:d,", {}},
  };
  // Refused are a missing last comma, an empty entry before another one, a pin of nine digits or
  // one that isn't hexadecimal, and two commas alone, though a single one passes.
  const std::string invalid[] = {"a1b2:Kite",    "a1b2:Kite,,ff:Lake,", "a1b2:Ki:te,",
                                 "123456789:K,", "xyz:Kite,",           ",,"};
  // Gives each list a conference of its own and returns the query that finds it, so that one list
  // cannot hide the result of another.
  auto send = [&, count = 0](const std::string& list) mutable {
    const auto id = "K" + std::to_string(++count);
    inject(ann, ConfInvite(id, list, {}, {}, {}, {}, {}, {}, {}, nullptr), bob);
    return "select ConversationId from Conversations where ExternalId = '" + id + "'";
  };
  for (const auto& [list, named] : cases) {
    const auto conference = send(list);
    EXPECT_EQ(ann.sql(conference).size(), 1u) << list;
    EXPECT_EQ(ann.sql("select Pin, DisplayName from Participants natural join Users"
                      " where RegIdIdent is null and ConversationId = (" +
                      conference + ")"),
              named);
  }
  awaitSent(ann, Type::ConfAck, std::size(cases));
  // One bad entry spoils the whole invitation: no chat is made, not even for the entries that
  // could be read.
  for (const auto& list : invalid) EXPECT_EQ(ann.sql(send(list)), Texts{}) << list;
}

}  // namespace
