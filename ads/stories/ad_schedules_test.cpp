/*
 * Drives a phone's ad engine through what it asks for unprompted, against a scripted server. A
 * case publishes a configuration document or places invitations, signs Ann up, then checks three
 * sides: what her screen is shown, which calls reached the server, and what the settings table
 * holds. Options and documents have to be in place before signUp, since the engine asks for them
 * on its own from then on. Kills and restarts tell what was stored from what was merely in memory.
 */
#include "testing/ad_story.h"

// What the engine fetches of itself: the configuration document, and invitations.
using namespace testing_support;
using server::Advertising;
using server::jsonReply;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;

namespace {

constexpr auto config = "GET /kmxchannels/config";
constexpr auto ads = "GET /advertising/ads";

// Both replies carry the same channel C1, whose avatar is served by the test server. The channel
// can be read any number of times, and the subscription is answered after a login for
// Device-Marlow, so cases that end in a subscription need no setup of their own.
struct AdSchedules : AdStory {
  AdSchedules() {
    const auto avatar = fill(R"({"url":"$"})", image("avatar"));
    const auto channel = fill(R"({"id":"C1","location":{},"displayName":"Shop","avatarUrl":"$",
      "chatEnabled":true,"commentsEnabled":true,"lastModifiedTime":1})",
                              avatar);
    server.script("GET /kmxchannels/channels/C1", jsonReply(channel), server::Server::always);
    server.demandLogin(subscription, "Device-Marlow");
    server.script(subscription, jsonReply(R"({"channel":)" + channel + '}'));
  }
  void publish(const std::string& document) { server.use<Advertising>()->publish(document); }

  static constexpr auto subscription = "PUT /kmxchannels/channels/*/subscriptions/asserted";
};

TEST_F(AdSchedules, TheDocumentSteersTheEngine) {
  ann.options.country = "CA";
  // A phone's own setting and the document disagree here on the same name, 5 against 9.
  ann.options.settings.ads["settings.scrollBatchSize"] = "5";
  publish(adsDocument(
      R"("adUISettings":{"tint":1},"platformSettings":{},"channelSettings":{"enableAutoSubscribe":true})",
      R"("postFreq":7,"scrollFreq":0,"scrollBatchSize":9,"enableChatListAds":true,
                         "backoffTableChatListAdFetchTimeSinceLast404InSec":"[[0,0]]",
                         "backoffTablePostAdFetchTimeSinceLast404InSec":"[[9,1]]")"));
  signUp(ann);
  ann.ads.seesGlobal("postFrequency", "7");
  ann.ads.seesGlobal("enableChatListAds", "true");
  ann.ads.seesGlobal("adUISettings", R"("{\"tint\":1}")");
  // No more than the three changes above: neither scrollFreq nor scrollBatchSize from the document
  // leads to one.
  EXPECT_EQ(ann.ads.shown(R"({"listChange":{"type":"global"}})").size(), 3u);
  // With no document stored yet, the engine names the epoch, so that any document counts as newer.
  EXPECT_EQ(server.awaitCall(config).headers.get("If-Modified-Since"),
            "Thu, 1 Jan 1970 00:00:00 GMT");
  EXPECT_THAT(server.awaitCall(subscription).path, HasSubstr("C00124E76"));
  ann.awaitLog("Successfully updated platform config");

  killAndStart(ann);
  // Drops the calls of the first run, so that the counts below belong to the restarted engine
  // alone.
  server.forget();
  for (int i = 0; i < 2; ++i) {  // none to be had, and no pause after that
    ann.ads.say(R"({"requestChatListAd":{"prefetch":false}})");
    ann.ads.sees(R"({"requestChatListAdError":{"allowClientRetrieveAd":true}})");
  }
  EXPECT_EQ(server.calls(ads).size(), 2u);
  EXPECT_THAT(server.calls(config), IsEmpty());  // until tomorrow
  // The date comes from the server's reply. The post table was sent as [[9,1]] but is held as
  // [[600,600]], while the chat list table of [[0,0]] did take effect, as the two calls above
  // show.
  EXPECT_THAT(
      adsSql(
          ann,
          "select ConfigLastModified, BackoffTablePostAdFetchTimeSinceNotFoundError from Settings"),
      ElementsAre("Monday|[[600,600]]"));

  // The stored request time is moved 9999999 ahead while the engine is stopped. Trusting it would
  // put off the next request by that much; instead the document is asked for again at once.
  ann.stop();  // a clock that was ahead says nothing
  adsSql(ann, "update Settings set ConfigRequestTime = ConfigRequestTime + 9999999");
  ann.start();
  server.awaitCall(config);
}

TEST_F(AdSchedules, TheDocumentSwitchesAdsOff) {
  publish(adsDocument(R"("ttl":4294967295)", R"("enable":false,"inviteFreq":0)"));
  signUp(ann);
  ann.ads.seesGlobal("adsEnabled", "false");
  killAndStart(ann);
  // An ad is there to be had, so the refusal below comes from the switch and not from an empty
  // server. The switch was also kept over the restart.
  place({});
  askForPost();
  ann.ads.sees(R"({"requestPostAdError":{"allowClientRetrieveAd":false}})");

  // Neither period has turned into none.
  const std::string log = ann.log();
  // Takes the number after the last occurrence of the line, as the log spans both runs; stod stops
  // at the first character that isn't part of it.
  const auto seconds = [&](const std::string& line) {
    return std::stod(log.substr(log.rfind(line) + line.size()));
  };
  // A ttl of 4294967295 has to stay a huge delay: cut down to a signed 32-bit number it would be
  // -1. An inviteFreq of 0 must likewise not lead to one request after another.
  EXPECT_GT(seconds("config request try trigger scheduled in "), 1e9);
  EXPECT_LE(server.calls(ads).size(), 1u);
}

TEST_F(AdSchedules, ADocumentThatFailsHalfWayIsNotRemembered) {
  publish(adsDocument(R"("channelSettings":[1])", R"("postFreq":7,"viewThreshold":-1)"));
  signUp(ann);
  ann.awaitLog("viewThreshold must not be negative");
  // What came before the bad value stays, here the channel settings, but postFreq keeps its 15
  // instead of 7. The date stays at the epoch too, so the next request doesn't claim to have this
  // document.
  EXPECT_THAT(
      adsSql(ann, "select ChannelSettings, PostFrequency, ConfigLastModified from Settings"),
      ElementsAre("[1]|15|Thu, 1 Jan 1970 00:00:00 GMT"));
}

TEST_F(AdSchedules, ASponsoredInvitationLeadsToASubscriptionAndAnOffer) {
  place(AdText::sponsored("SIAU", "p1"));
  place({.type = "DCAU"});
  signUp(ann);
  ann.ads.seesGlobal("hasNewInvite", "true");
  ann.ads.seesIn(
      "ad", R"({"id":"I_1","type":"Invite","subType":"Channel","header":"Shop","hasOffer":true})");
  EXPECT_THAT(imageFiles(ann), ElementsAre("I_1", "I_1/sponsor"));
  awaitTag(R"({"path":"RQ_SUCCESS/p1","batched":true,"parentIds":["invite"]})");
  // A post beside the invitation shows later that subscribing removes only the invitation.
  const std::string post = fetch(AdText::sponsored("SPAU", "p2"))["id"];

  // The adId ties the subscription to I_1; from it the engine adds the placement p1 and the
  // tracking addresses to the request's body.
  ann.say(R"({"channelSubscribe":{"channelUri":"kmxpim://channel/ex/C1","reason":"ad",
              "ad":{"adId":"I_1","context":"Banner"}}})");
  EXPECT_TRUE(
      Json(server.awaitCall(subscription).body)
          .matches(
              R"({"joinMethod":"promotedInvite","adPlacementId":"p1","adTrackingUrls":["joined"]})"));
  ann.ads.seesIn("offer", R"({"id":"1","offerUri":"http://shop/gift"})");
  ann.ads.seesRemoved("ad", R"({"id":"I_1"})");
  ann.ads.seesGlobal("hasNewInvite", "false");
  EXPECT_THAT(listed(ann), ElementsAre(post));

  // The offer has to outlive both its invitation and a kill, and still know the placement p1 when
  // it is reported as used.
  killAndStart(ann);
  EXPECT_EQ(ann.ads.list("offer").size(), 1u);
  ann.ads.say(R"({"requestListRemove":{"type":"offer","elements":[{"id":"1"}]}})");
  awaitTag(R"({"path":"OFFER/p1","trackingUrls":["used"],"content":{"uri":"http://shop/gift"}})");
  EXPECT_THAT(ann.ads.list("offer"), IsEmpty());

  std::vector<std::string> asked;  // never for ads in chats, and once a day for invitations
  for (const auto& call : server.calls(ads)) asked.push_back(call.query.at("type"));
  EXPECT_THAT(asked, ElementsAre("SIAU,DIAU", "SPAU,DPAU,DNAU"));
}

TEST_F(AdSchedules, AnInvitationReplacesItsLikeUnlessThatWasSeen) {
  // Three replies with the same placement: the first is for the engine's own request, the others
  // for the two askForPost calls.
  const auto again = jsonReply(R"({"ads":[)" + AdText::sponsored("SIAU", "p1").json() + "]}");
  server.script(ads, again, 3);
  signUp(ann);
  ann.ads.seesIn("ad", R"({"id":"I_1"})");
  askForPost();
  ann.ads.seesRemoved("ad", R"({"id":"I_1"})");
  ann.ads.seesIn("ad", R"({"id":"I_2"})");
  track("I_2", "Rendered");
  // I_2 has been rendered by now, so the newcomer is refused as a duplicate instead. Only I_1 and
  // I_2 were taken in, hence the count of 2.
  askForPost();
  awaitTag(R"({"path":"PROCESS_ERR/p1","content":{"errorType":"DuplicateAd"}})");
  EXPECT_THAT(listed(ann), ElementsAre("I_2"));
  EXPECT_THAT(adsSql(ann, "select InvitesRetrievedCount from Settings"), ElementsAre("2"));
}

TEST_F(AdSchedules, NoInvitationIsAskedForBeyondThePeriodsMaximum) {
  ann.options.settings.ads["settings.invites.maxCountPerRetrievalPeriod"] = "0";
  signUp(ann);
  // With a maximum of 0 the quota is used up from the start, so the engine waits out a whole day,
  // 86400 seconds, without a call.
  ann.awaitLog("Next invitation ad request trigger scheduled in 86400");
  EXPECT_THAT(server.calls(ads), IsEmpty());
}

}  // namespace
