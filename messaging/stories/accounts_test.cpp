#include "protocol/account/registration.h"
#include "protocol/chats/conference_messages.h"
#include "protocol/contacts/contact_messages.h"
#include "protocol/contacts/notifications.h"
#include "testing/chat_story.h"

// Who is who: an account's registration id is known to everybody who has heard from it.
namespace {

using namespace testing_support;
using namespace yul::yul_im;
using testing::ElementsAre;

struct Accounts : ChatStory {
  static constexpr auto lookUp = "POST */pins";

  // Contacts as a phone knows them.
  static Texts known(Phone& phone) {
    return phone.sql(
        "select DisplayName || ' ' || coalesce(RegIdIdent, '-') || ' ' || coalesce(Pin, '-')"
        " from Users join Contacts using (UserId) order by 1");
  }
  void send(const MessageTle& message, const server::Account& from) {
    server.use<server::Messaging>()->send(ann.pin, message, from);
  }
};

TEST_F(Accounts, NobodyBecomesSomebodyElseByNamingHisNumber) {
  ann.setUp({bob, cat});
  ann.sql("update Users set ClientVersion = 0");  // of which no proof is asked
  bob.setUp({ann});
  start({ann, bob});
  const Texts before = known(ann);
  const server::Account stranger{dan.pin, bob.registrationId}, contact = cat;

  const ChangeInfoBlob move(dan.pin, "Bob", bob.pin, {}, {}, {}, {}, {}, {});
  const NotificationDataBlob status(NotificationDataBlob::Type::Busy, {}, {}, {}, {}, {}, {}, {},
                                    {}, {}, {}, {}, {}, {}, {}, {}, {}, {}, {}, {});
  const DeleteContactBlob end({}, {});
  const RegistrationInfo number("password", bob.registrationId, {});
  const auto text = wireText(1, "it's me", {});
  const std::pair<const MessageTle*, server::Account> cases[] = {
      {&end, stranger},  {&move, stranger},   {&status, stranger},
      {&text, stranger}, {&number, stranger}, {&number, contact}};
  for (const auto& [message, from] : cases) {
    inject(ann, *message, from);
    EXPECT_EQ(known(ann), before) << message->name();
  }
  talk(bob, ann);
  EXPECT_EQ(known(ann), before);
  EXPECT_THAT(contents(ann), ElementsAre("hello"));
}

TEST_F(Accounts, WhatAContactWritesFromANewPhoneWaitsUntilTheServiceKnowsIt) {
  startAsContacts({ann, bob});
  const auto chat = talk(bob, ann).other;
  const server::Account moved{"2e000005", bob.registrationId};
  server.use<server::Messaging>(), server.findAccount(bob.registrationId)->pin = moved.pin;
  server.hold(lookUp);
  constexpr int room = 64;
  for (int i = 0; i <= room; ++i) send(wireText(100 + i, std::to_string(i), {}), moved);
  awaitSent(ann, Type::ContactVerification);  // to whom there was no room for
  EXPECT_THAT(contents(ann), ElementsAre("hello"));

  server.release();
  EXPECT_EQ(chatOf(gets(ann, std::to_string(room - 1))), chat);
  Texts all{"hello"};
  for (int i = 0; i < room; ++i) all.push_back(std::to_string(i));
  EXPECT_EQ(contents(ann), all);
  EXPECT_EQ(server.calls(lookUp).size(), 1u);
  EXPECT_THAT(awaitSent(ann, Type::DeviceSwitchConfirm).destinations, ElementsAre(moved.pin));
  ann.seesIn("user", R"({"pin":"2e000005"})");
}

TEST_F(Accounts, WhatWaitsIsHandledWhenTheServiceStaysSilent) {
  startAsContacts({ann, bob});
  server.script(lookUp, {.status = 503}, server::Server::always);
  send(wireText(1, "it's me", {}), {"2e000005", bob.registrationId});
  EXPECT_THAT(awaitSent(ann, Type::ContactVerification).destinations, ElementsAre("2e000005"));
}

TEST_F(Accounts, TheUsersOwnNameIsHisOwn) {
  startAsContacts({ann, bob});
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
  text.displayName = ",";
  inject(ann, text, bob);
  gets(ann, "hi");
  EXPECT_THAT(known(ann), ElementsAre("Bob 1002 2b000002"));
}

}  // namespace
