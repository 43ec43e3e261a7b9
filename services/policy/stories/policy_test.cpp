/*
 * Runs phones against a test server that sets policies for them, and checks what the phones
 * report, store and send back. Policy::set changes a policy through the server's Routing service
 * and returns once its acknowledgement has arrived, so the lines after it may rely on the change
 * having been handled. Stories where an acknowledgement can't be counted on call setPolicy
 * themselves, and those that need a malformed notification use push. The fixture enables policies
 * for ann and bob, not for cat.
 */
#include "programs/server/services/routing.h"
#include "testing/component.h"
#include "testing/protection_story.h"

namespace testing_support {
namespace {

constexpr auto protectedChats = "protected.policy.invalid";
constexpr auto preferred = "preferred.protected.policy.invalid";
constexpr auto acks = "POST /routing/zdrs-direct/wh/notifications/ack/";
constexpr auto pokes = "PUT /routing/zdrs-direct/wh/service/KMX/1001/init";

struct Policy : ProtectionStory {
  Policy() { ann.options.policies = bob.options.policies = true; }

  // Until it is acknowledged.
  void set(Phone& phone, const char* service, bool isActive, const std::string& entitlements = {}) {
    // The returned id ends the path of the acknowledgement, so the wait below is for this very
    // change and not for an earlier one.
    const auto id =
        server.use<server::Routing>()->setPolicy(phone, service, isActive, entitlements);
    server.awaitCall(acks + id);
  }
  // The text goes in raw, as JSON and not as a quoted string, so a story can shape every field
  // itself. Nothing is awaited here.
  void push(const std::string& notification) {
    server.push(ann.pin, "ZDRS",
                fill(R"({"content":{"intersectNotification":$}})", Raw{notification}));
  }
};

TEST_F(Policy, SwitchesProtectionOnAndOff) {
  startAsContacts({ann, bob});
  const auto chat = startChat(ann, bob);
  set(ann, protectedChats, true);
  ann.seesGlobal("protectionChanged", R"({"allowed":true,"preferred":false})");
  ann.seesIn("recentUpdate", R"({"type":"Protected"})");
  // Only ann has the policy so far, and the chat has to go on working without keys.
  write(ann, chat, "Bob can't yet");
  gets(bob, "Bob can't yet");

  set(bob, protectedChats, true);
  for (Phone* phone : {&ann, &bob}) phone->seesIn("user", R"({"isProtectionSupported":true})");
  exchangeKeys(ann, bob);
  write(ann, chat, "a swordfish");
  gets(bob, "a swordfish");
  expectNowhere("swordfish", {ann, bob});

  ann.forget();
  bob.forget();
  set(bob, protectedChats, false);
  bob.seesIn("userKeyExchange", R"({"isObsolete":true})");
  for (Phone* phone : {&ann, &bob}) phone->seesIn("conversation", R"({"isProtected":false})");
  write(ann, chat, "plain again");
  gets(bob, "plain again");

  // The keys were kept.
  set(bob, protectedChats, true);
  for (Phone* phone : {&ann, &bob}) phone->seesIn("conversation", R"({"isProtected":true})");
}

TEST_F(Policy, WhoPrefersProtectionGetsItOfAnybodyAndWithoutAPassphrase) {
  startAsContacts({ann, cat});
  set(ann, protectedChats, true, "{}");
  set(ann, preferred, true);
  ann.seesGlobal("protectionChanged", R"({"preferred":true})");
  const auto chat = startChat(ann, cat);
  exchangeEnds(ann, offerKeys(ann, cat, ""), "Success");
  write(ann, chat, "a swordfish");
  gets(cat, "a swordfish");
  expectNowhere("swordfish", {ann, cat});
}

// Both phones have their own expiry in minutes, and a message lives for the shorter one.
TEST_F(Policy, TheShorterOfTwoExpiriesCounts) {
  const auto chat = startWithChat();
  set(ann, protectedChats, true, R"({"messageexpiry.policy.invalid":"60"})");
  set(bob, protectedChats, true, R"({"messageexpiry.policy.invalid":"71582789"})");
  // 71582789 minutes are 4294967340 seconds, 45 more than 32 bits can hold, so the value is
  // capped. One minute less would still fit.
  bob.awaitLog("capping to seconds=4294967295");
  exchangeEnds(ann, offerKeys(ann, bob, ""), "Success");
  // Gives the remaining life in minutes, rounded to tens, so that the seconds between sending and
  // asking don't matter: 3597 seconds left give 5.995, then 6, then 60. The row is found by its
  // text, so each call needs another one.
  const auto lifetime = [&](const std::string& text) {
    write(ann, chat, text);
    gets(bob, text);
    return std::stoi(bob.sql("select round((ExpiryTimestamp - strftime('%s')) / 600.0) * 10"
                             " from TextMessages where Content = '" +
                             text + "'")
                         .at(0));
  };
  EXPECT_EQ(lifetime("one"), 60);
  set(bob, protectedChats, true, R"({"messageexpiry.policy.invalid":"20"})");
  // The new limit holds for the next message without another exchange of keys.
  EXPECT_EQ(lifetime("two"), 20);
}

// The values differ in type: the string "true" and the boolean true switch a feature on, while
// "TRUE" and the number 1 must not.
TEST_F(Policy, NamesTheUserAndSwitchesFeatures) {
  startAsContacts({ann, bob});
  // Attached before the policy is set, as it has to hear the setPolicies message that follows from
  // it.
  Component transport(ann.home(), "transport");
  set(ann, protectedChats, true,
      R"({"cloudds.policy.invalid":"true","firstName":"Ann","lastName":"Lee","userEmail":"a@o",)"
      R"("internalOrgId":"o1","disablecopy.policy.invalid":true,"disablekmxshop.policy.invalid":)"
      R"("TRUE","enableteammessaging.policy.invalid":1})");
  ann.seesIn("user", R"({"org":{"orgId":"o1","lastName":"Lee","readOnly":true}})");
  ann.seesGlobal("policies", R"({"cloudDirectory":true,"disableCopy":true})");
  EXPECT_FALSE(ann.global("policies").matches(R"({"disableShop":true})"));
  ann.awaitLog("enableteammessaging.policy.invalid will be disabled");
  bob.seesIn("user", R"({"displayName":"Ann Lee"})");
  EXPECT_TRUE(transport.hears().matches(R"({"setPolicies":{"services":[{"status":"active"}]}})"));

  set(ann, protectedChats, false);
  ann.seesGlobal("policies", R"({"cloudDirectory":false,"disableCopy":false})");
}

// The restart in between shows that the wish to wipe is stored and not just remembered.
TEST_F(Policy, WipesTheDataWhenItEndsIfItSaidSo) {
  startWithChat();
  set(ann, protectedChats, true, R"({"wipedata.policy.invalid":"true"})");
  ann.restart();
  // Not through set(), so the story doesn't depend on an acknowledgement from a phone that is
  // wiping its data.
  server.use<server::Routing>()->setPolicy(ann, protectedChats, false);
  ann.sees(R"({"goAway":null})");
  ann.stop();
  EXPECT_FALSE(std::filesystem::exists(ann.home() / "kmxcore/master.db"));
}

// SQLite checks a deferred foreign key at the commit. The orphan row of the trigger therefore lets
// each statement succeed and makes the commit itself fail.
TEST_F(Policy, OneThatCantBeCommittedLeavesNoTrace) {
  startAsStrangers({ann});
  restartWith(ann,
              "create table Orphans (UserId references Users deferrable initially deferred);"
              "create trigger fault after update on ProtectionInfo when new.WipeOnDisable"
              " begin insert into Orphans values (-1); end");
  server.use<server::Routing>()->setPolicy(ann, protectedChats, true,
                                           R"({"wipedata.policy.invalid":"true"})");
  ann.awaitLog("Failed to apply protected policies");
  set(ann, protectedChats, false);  // would wipe
  // Had the failed policy left anything in memory or in the database, switching it off would be a
  // change, and this line wouldn't be logged.
  ann.awaitLog("would not change the local user's capabilities");
}

TEST_F(Policy, IsAskedForUntilTheServiceHasHeardThat) {
  // Even a 201 counts as a failure here, so the request has to stay due.
  server.script(pokes, {.status = 201}, server::Server::always);
  startAsStrangers({ann});
  ann.pass();
  ann.awaitLog("Unable to poke Davizuvuz for policies");
  server.behave();
  eventually("a poke", [&] {
    ann.pass();
    return ann.sql("select PolicyRequestNeeded from ServerRequestsState").at(0) == "0";
  });
  EXPECT_EQ(server.calls(pokes).back().headers.get("X-Device-ID"), "2A000001");
}

// A repeat may help where applying failed, but a notification that can't be read would be as
// unreadable the next time.
TEST_F(Policy, WhatCantBeAppliedIsNotAcknowledgedButWhatCantBeReadIs) {
  startAsStrangers({ann});  // has nowhere to archive
  push(R"({"transactionId":"a","services":[{"serviceName":"archiving","status":"active"}]})");
  ann.awaitLog("suppressing ack for transactionId=a");
  const std::string service = R"("services":[{"serviceName":"protected.policy.invalid",)";
  std::size_t sent = 0;
  // In turn: services that are no array, a numeric serviceId, a different serviceId, a missing
  // status, and a subscriber with an ecoId.
  for (const std::string& rest : {
           std::string(R"("services":7)"),
           service + R"("serviceId":1001,"status":"active"}])",
           service + R"("serviceId":"1002","status":"active"}])",
           service + R"("serviceId":"1001"}])",
           service + R"("serviceId":"1001","status":"active"}],"subscriber":{"ecoId":"eco-b"})",
       }) {
    push(R"({"transactionId":"../b",)" + rest + '}');
    const auto ack = server.awaitCall(acks + std::string("*"), ++sent);
    // The id becomes part of a path. Its dots and slash must arrive as one part and not lead to
    // another path.
    EXPECT_EQ(ack.parts, std::vector<std::string>{"../b"});
    EXPECT_EQ(ack.body, R"({"State":"success"})");
  }
  EXPECT_TRUE(ann.global("protectionChanged").matches(R"({"allowed":false})"));
}

// Unlike the story before, this one sets analytics.dir, so archiving can be applied and set() gets
// its acknowledgement.
TEST_F(Policy, TheUserHearsWhenHisChatsAreArchived) {
  ann.options.settings.platform["analytics.dir"] = ann.home();
  startAsStrangers({ann});
  set(ann, "archiving", true);
  ann.seesGlobal("protectionChanged", R"({"archiving":true})");
  ann.seesIn("recentUpdate", R"({"type":"Protected"})");
}

}  // namespace
}  // namespace testing_support
