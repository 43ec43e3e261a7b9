/*
 * Follows an ad that one user sends to another in a chat. The receiver first stores a message
 * naming a shared ad S_n, then fetches that ad by its placement, and has to clear the name from
 * the message whenever the ad ends, never comes or is lost. The cases break that chain at
 * different points, by empty or held replies, kills, damaged databases and failing inserts, and
 * check messages, tables and image folders together. Others cover what a wipe or a protecting
 * policy leaves behind.
 */
#include "programs/server/services/messaging/messaging.h"
#include "programs/server/services/routing.h"
#include "runtime/text/files.h"
#include "testing/ad_story.h"
#include "testing/group_story.h"

using namespace testing_support;
using server::jsonReply;
using testing::ElementsAre;
using testing::IsEmpty;

namespace {

struct SharedAdStory : AdStory {
  // Ann's ad P_1, with Bob. Answers his message.
  Json share() {
    // Ann's first contact is taken to be Bob, so both phones must have been started together, and
    // an ad P_1 fetched, before this is called.
    const auto him = "kmxpim://user/id/" + ann.sql("select UserId from Contacts").at(0);
    ann.say(R"({"adSend":{"adId":"P_1","to":["$"],"text":"look"}})", him);
    return bob.seesIn("message", R"({"message":"look"})");
  }
};

TEST_F(SharedAdStory, AnAdIsSharedInAChatUntilItEnds) {
  startWithAds({ann, bob});
  EXPECT_EQ(fetch(richAd("p1"))["isSharable"], "true");
  EXPECT_EQ(share()["adId"], "S_1");
  bob.ads.seesIn("ad", R"({"id":"S_1","wasShared":true,"isSharable":false})");
  EXPECT_THAT(imageFiles(bob), ElementsAre("S_1", "S_1/f", "S_1/m", "S_1/sponsor"));
  awaitTag(R"({"path":"SHARE/p1","trackingUrls":["share"]})");
  awaitTag(R"({"path":"RQ_SUCCESS/p1","parentIds":["shPost"]})");
  // Bob's request names Ann as the one who shared, by the same value that she sends as sender in
  // her own requests, and himself as the sender.
  auto query = server.awaitCall("GET /advertising/ads/p1").query;
  EXPECT_EQ(query["level"], "1");
  EXPECT_EQ(query["share"], server.awaitCall("GET /advertising/ads").query["sender"]);
  EXPECT_NE(query["share"], query["sender"]);

  // The relay may repeat itself.
  const auto sent = server.awaitPacket(server::carrying(yul::yul_im::Message::SharedAdBlob));
  server.deliver(bob.pin, {.from = ann.pin, .contentType = sent.contentType, .data = sent.data});
  bob.awaitLog("Discarding duplicate incoming message");
  // The sequence table keeps the highest number ever given out, so a 1 proves that the repeated
  // packet made no second row, not even one deleted since.
  EXPECT_THAT(adsSql(bob, "select seq from sqlite_sequence where name = 'SharedAds'"),
              ElementsAre("1"));

  for (Phone* phone : {&ann, &bob}) {
    server.push(phone->pin, "AD_DATA", R"({"adTermination":{"id":"p1"}})");
    phone->seesIn("message", R"({"adId":""})");
  }
}

TEST_F(SharedAdStory, AWipedPhoneKeepsNeitherAdsNorGroups) {
  startWithAds({ann});
  fetch(richAd("p1"));
  GroupStory::createGroup(ann);
  ann.say(R"({"qaidCredentials":{"ecoId":"somebody else"}})");
  ann.awaitLog("Wiping all data");
  // Stopped first, so that the engine is done with its files when they are looked for.
  ann.stop();
  for (const char* leftover : {"kmxcore/ads.db", "kmxcore/adsImages"})
    EXPECT_FALSE(std::filesystem::exists(ann.home() / leftover));
  // The groups' database isn't expected to vanish like the ads' files; it is its table that has to
  // be empty.
  EXPECT_THAT(ann.sql("select 1 from Groups", "kgxgroups/kgxgroups.db"), IsEmpty());
}

TEST_F(SharedAdStory, AWipedPhoneKeepsNothingThoughItsDiskIsFull) {
  ann.fillDisk(false);
  startWithAds({ann});
  fetch(richAd("p1"));
  // The disk fills up only now, after the ad and its images have been stored, so there is
  // something to wipe and no room to write.
  ann.fillDisk();
  ann.say(R"({"qaidCredentials":{"ecoId":"somebody else"}})");
  ann.awaitLog("Wiping all data");
  ann.stop();
  for (const char* leftover : {"kmxcore/master.db", "kmxcore/ads.db", "kmxcore/adsImages"})
    EXPECT_FALSE(std::filesystem::exists(ann.home() / leftover));
}

TEST_F(SharedAdStory, NothingIsLeftOfAnAdAfterADamageOrAKillDuringItsRemoval) {
  startWithAds({ann, bob});
  fetch(richAd("p1"));
  for (const bool isDamaged : {false, true}) {
    // The id is taken from the new message because each round shares the ad afresh.
    bob.ads.seesIn("ad", R"({"id":"$"})", share()["adId"]);
    // What Bob saw before is forgotten too, so nothing from the earlier run can satisfy a later
    // check.
    bob.stop(), bob.forget(), bob.ads.forget();
    if (isDamaged)
      yul::string::writeFile(bob.home() / "kmxcore/ads.db", std::string(5000, 'x'), 0600);
    else
      adsSql(bob, "update Ads set ListId = 'another'");
    bob.start();
    // The messages live in another database than the ads, so they have to be put right at the
    // start even when the ads can no longer be read. A single NULL covers the messages of all
    // rounds so far.
    EXPECT_THAT(bob.sql("select distinct SharedAdId from TextMessages"), ElementsAre("NULL"));
    EXPECT_THAT(imageFiles(bob), IsEmpty());
  }
}

TEST_F(SharedAdStory, AMessageStopsNamingAnAdThatWontCome) {
  startWithAds({ann, bob});
  fetch(richAd("p1"));
  // The ad has gone by the time Bob asks for it. His message names S_1 until the empty reply
  // arrives, then is changed and the row deleted.
  server.script("GET /advertising/ads/p1", jsonReply(R"({"ads":[]})"));
  EXPECT_EQ(share()["adId"], "S_1");
  bob.seesIn("message", R"({"adId":""})");
  EXPECT_THAT(adsSql(bob, "select 1 from SharedAds"), IsEmpty());
}

TEST_F(SharedAdStory, OneThatCantBeStoredIsShownAsFailed) {
  startWithAds({ann, bob});
  fetch(richAd("p1"));
  bob.stop();
  // Bob is stopped while the trigger is added; from then on each insert of a message fails.
  // share() can't be used here, as it waits for a message that Bob never shows.
  bob.sql(
      "create trigger fault before insert on TextMessages begin select raise(abort, 'full'); end");
  bob.start();
  const auto him = "kmxpim://user/id/" + ann.sql("select UserId from Contacts").at(0);
  ann.say(R"({"adSend":{"adId":"P_1","to":["$"]}})", him);
  ann.seesIn("message", R"({"type":"SharedAd"})");
  ann.seesIn("message", R"({"status":"Failed"})");
  // The conversation must not appear either, though only the insert of the message was made to
  // fail.
  EXPECT_THAT(bob.list("conversation"), IsEmpty());
}

TEST_F(SharedAdStory, AMessageStopsNamingAnAdThatAKillHasCutOff) {
  startWithAds({ann, bob});
  fetch(richAd("p1"));
  // The held reply keeps the fetch under way, so the kill strikes between storing the message and
  // getting the ad.
  server.hold("GET /advertising/ads/p1");
  EXPECT_EQ(share()["adId"], "S_1");
  killAndStart(bob);
  bob.seesIn("message", R"({"adId":""})");
  EXPECT_THAT(adsSql(bob, "select 1 from SharedAds where SharedAdId = 1"), IsEmpty());
}

TEST_F(SharedAdStory, ProtectionRemovesAllAdsButSharedOnes) {
  bob.options.policies = true;
  startWithAds({ann, bob});
  fetch(richAd("p1"));
  share();
  // Placed after the sharing, to give Bob an ad of his own beside the shared one.
  place({.placement = "p2"});
  bob.ads.seesIn("ad", R"({"id":"S_1"})");
  bob.ads.say(R"({"requestPostAd":{"prefetch":false}})");
  bob.ads.seesIn("ad", R"({"id":"P_2"})");

  // Waits until the screen is told of the new state, which is the opposite of the policy, so the
  // lines after a call can rely on it.
  const auto protect = [&](bool on) {
    server.use<server::Routing>()->setPolicy(bob, "protected.policy.invalid", on);
    bob.ads.seesGlobal("adsEnabled", "$", !on);
  };
  protect(true);
  bob.ads.seesRemoved("ad", R"({"id":"P_2"})");
  EXPECT_THAT(listed(bob), ElementsAre("S_1"));
  bob.ads.say(R"({"requestPostAd":{"prefetch":false}})");
  bob.ads.sees(R"({"requestPostAdError":{"allowClientRetrieveAd":false}})");
  protect(false);
}

}  // namespace
