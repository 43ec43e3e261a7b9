/*
 * Plays the screen's side of the ad engine: requests for posts and chat list ads, what the user
 * does with them, and their removal. Each case starts phones with ads, places ads on the scripted
 * server, sends JSON messages and checks the answers, the stored images and the reports, called
 * tags, that the server receives. Ads are numbered in the order they arrive, P_1, P_2 and so on,
 * so the order of fetches decides which id a later line means. Reports travel through a stored
 * queue and may arrive late, so they are awaited before they are counted.
 */
#include <fstream>

#include "testing/ad_story.h"

using namespace testing_support;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;
using testing::Not;

namespace {

std::string contentOf(const std::string& uri) {
  std::string content;
  std::getline(std::ifstream(uri.substr(std::string("file://").size())), content);
  return content;
}

TEST_F(AdStory, APostIsFetchedAndCompletedWithItsImages) {
  startWithAds({ann});
  place(richAd("p1", R"("rqOrdinal":1,"adProvider":"house")"));
  ann.ads.say(R"({"requestPostAd":{"prefetch":false,"cookie":"c","opportunityId":"a b&c",
    "requestOrdinal":1,"connectionType":"Wifi","position":{"orderingIndex":"7"}}})");
  ann.ads.seesGlobal("lastRequestedAd", R"("*")");
  // The listAdd has to carry the cookie and the position of the request, which is how the screen
  // matches the ad to what it asked for. The ad is kept to be compared after the restart.
  const Json ad = ann.ads
                      .sees(R"({"listAdd":{"type":"ad","cookie":"c","elements":[
    {"id":"P_1","type":"Post","position":{"orderingIndex":"7"}}]}})")["elements"]
                      .at(0);
  ann.ads.sees(
      R"({"requestPostAdSuccess":{"opportunityId":"a b&c","nextRequestOrdinal":100,"cookie":"c"}})");
  // By the time the ad is announced its images are local files: the addresses have been replaced
  // and the contents can be read.
  EXPECT_EQ(contentOf(ad["sponsorImage"]), "image logo");
  EXPECT_EQ(contentOf(ad["image"]), "image small");
  EXPECT_EQ(contentOf(ad["interstitial"]["interstitialImage"]), "image large");

  const auto call = server.awaitCall("GET /advertising/ads");
  // The first dot stands for the question mark, which would be an operator in the pattern. The
  // opportunity "a b&c" must be escaped as a%20b%26c, or its ampersand would begin another
  // parameter. The sender is 43 characters of URL-safe base64, as many as 32 bytes need without
  // padding, and a dot.
  EXPECT_THAT(
      call.target,
      testing::MatchesRegex("/advertising/ads.version=8&prefetch=false&type=SPAU,DPAU,DNAU&caps=7"
                            "&oppId=a%20b%26c&rqOrdinal=1&sender=[-_A-Za-z0-9]{43}\\."));
  EXPECT_THAT(call.headers.get("X-Pavane-Client"),
              testing::ContainsRegex(R"(platform="Android".*pin="2a000001".*ct="wifi")"));
  awaitTag(R"({"path":"RQ_SUCCESS/p1","batched":true,"oppId":"a b&c","parentIds":["post"],
               "content":{"adProvider":"house","rqOrdinal":1,"orderId":"o1"}})");

  // Compared as text, so no member may change or get lost between memory and the database.
  killAndStart(ann);
  EXPECT_EQ(ann.ads.element("ad", R"({"id":"P_1"})").str(), ad.str());
}

TEST_F(AdStory, AChatListAdHasItsImageAsALogo) {
  // Switched on for Ann alone; Bob's request below is refused without a call to the server.
  ann.options.settings.ads["settings.enableChatListAds"] = "true";
  startWithAds({ann, bob});
  place({.type = "CLAU",
         .panels = fill(R"({"id":"m","imageUrl":"$","actions":[{"id":"browse","url":"u"}]})",
                        image("row"))});
  const auto ask = R"({"requestChatListAd":{"prefetch":true}})";
  bob.ads.say(ask);
  bob.ads.sees(R"({"requestChatListAdError":{"allowClientRetrieveAd":false}})");

  ann.ads.say(ask);
  const Json ad = ann.ads.seesIn("ad", R"({"id":"L_1","type":"ChatList"})");
  ann.ads.sees(R"({"requestChatListAdSuccess":{}})");
  // The image of the panel becomes the sponsor's image, and no "image" member is left for the
  // screen to look for.
  EXPECT_EQ(contentOf(ad["sponsorImage"]), "image row");
  EXPECT_FALSE(ad.has("image"));
  ann.ads.say(ask);  // one is in stock
  ann.ads.sees(R"({"requestChatListAdError":{"allowClientRetrieveAd":false}})");
  // One call in all: neither Bob's request nor Ann's second one went out.
  ASSERT_EQ(server.calls("GET /advertising/ads").size(), 1u);
  EXPECT_EQ(server.calls("GET /advertising/ads")[0].query["type"], "CLAU");
}

TEST_F(AdStory, ImagesHaveTheirOwnCertificates) {
  const TempDir folder;
  // The host writes its own certificate to host.pem, which the phone doesn't know at first.
  const server::HttpServer host([](auto&) { return server::Reply{.body = "logo"}; },
                                folder / "host.pem");
  const AdText ad{.members = fill(R"("logoUrl":"$")", host.url("/logo"))};
  startWithAds({ann});
  place(ad);
  ann.ads.say(R"({"requestPostAd":{"prefetch":true}})");
  // The ad itself arrives, but its logo can't be loaded over a connection that isn't trusted, and
  // that is reported under the ad's placement.
  awaitTag(R"({"path":"SP_IMG_ERR/p1","content":{"errorType":"NoConnection"}})");

  // The certificate is put in place before the restart, after which the same ad gets its logo. It
  // sits in a file for ad images only.
  std::filesystem::create_directory(ann.home() / "certs");
  std::filesystem::copy(folder / "host.pem", ann.home() / "certs/adImage.pem");
  killAndStart(ann);
  EXPECT_EQ(contentOf(fetch(ad)["sponsorImage"]), "logo");
}

TEST_F(AdStory, TheServicesChallengesAreAnswered) {
  const char* const requests[] = {"GET /advertising/ads", "PUT /advertising/tag/RQ_SUCCESS/p1",
                                  "PUT /advertising/block/C1"};
  // Each refusal is scripted once, so the first attempt gets the 401 and the second is served
  // normally.
  for (const char* request : requests) {
    server.script(
        request, {.status = 401,
                  .headers = {R"(WWW-Authenticate: QAIDDigest realm="r", nonce="n", opaque="o")"}});
  }
  startWithAds({ann});
  fetch({});
  ann.ads.say(R"({"blockSponsor":{"id":"P_1","context":"Banner"}})");
  for (const char* request : requests) {
    // The second call answers the challenge in a header of the service's own and has to repeat the
    // body unchanged; a body used up by the first attempt would show here.
    const auto again = server.awaitCall(request, 2);
    EXPECT_THAT(again.headers.get("X-Pavane-Authorization"), HasSubstr(R"(username="kmx:ads")"));
    EXPECT_EQ(again.body, server.awaitCall(request).body);
  }
}

TEST_F(AdStory, OnlyCompleteAdsAreAnnouncedOrMatched) {
  startWithAds({ann});
  // The large image never arrives, so P_1 stays incomplete while P_2, which doesn't need it, is
  // finished.
  server.hold("GET /advertising/images/large");
  place(richAd("p1"));
  place({.placement = "p2"});
  ann.ads.say(R"({"requestPostAd":{"prefetch":false,"batchSize":2}})");
  askForPost();
  ann.ads.sees(R"({"requestPostAdError":{"allowClientRetrieveAd":false}})");
  ann.ads.sees(R"({"requestPostAdSuccess":{}})");
  // First make sure that the download has begun, then let the engine come to rest. Only after that
  // does a count of one listAdd prove that P_1 wasn't announced.
  server.awaitCall("GET /advertising/images/large");
  ann.settle();
  EXPECT_EQ(ann.ads.shown(R"({"listAdd":{}})").size(), 1u);
  EXPECT_THAT(listed(ann), ElementsAre("P_2"));
  EXPECT_THAT(listed(ann, R"({"type":"Invite"})"), IsEmpty());
  // Asked for by its id, the incomplete ad is still found, with the server's address where a
  // finished one has a local file.
  EXPECT_EQ(ann.ads.element("ad", R"({"id":"P_1"})")["interstitial"]["interstitialImage"],
            image("large"));

  // The download doesn't survive the kill, so the half-finished ad is dropped along with its
  // folder.
  killAndStart(ann);
  ann.ads.seesRemoved("ad", R"({"id":"P_1"})");
  EXPECT_THAT(imageFiles(ann), ElementsAre("P_2"));
}

TEST_F(AdStory, WhatTheUserDoesIsStoredAndReportedOnce) {
  startWithAds({ann});
  fetch(richAd("p1", R"("maxRenderTimeInSec":600)"));
  // Rendered and Viewed come twice, and Browsed twice below from different contexts; each may be
  // reported just once.
  for (const char* action :
       {"Rendered", "Rendered", "Viewed", "Viewed", "Opened", "LoadedAndRemovable"}) {
    track("P_1", action);
  }
  track("P_1", "Browsed", "Interstitial");
  track("P_1", "Browsed");
  // The 7 isn't an object and must not keep the element after it from being applied. The
  // opportunity set here is the one that the INSERT report names further down.
  ann.ads.say(
      R"({"requestListChange":{"type":"ad","elements":[7,{"id":"P_1","opportunityId":"o"}]}})");
  ann.ads.say(R"({"trackAd":{"id":"P_1","action":"Inserted","context":"Banner","cachedAd":true}})");

  const Json rendered = ann.ads.seesIn("ad", R"({"isRendered":true})");
  // The ad expires 600 seconds after it was rendered. The check accepts 400 to 600 seconds from
  // now, which leaves a slow machine 200 seconds.
  EXPECT_NEAR(rendered["expiryTime"].number(), std::time(nullptr) + 500, 100);
  EXPECT_TRUE(
      ann.ads.element("ad", R"({"id":"P_1"})").matches(R"({"isRendered":true,"isViewed":true,
    "isOpened":true,"isBrowsed":true,"isLoadedAndRemovable":true,"opportunityId":"o"})"));
  // Reports leave the table once they are delivered, so an empty one means that the counts below
  // are final.
  eventually("an empty queue", [&] { return adsSql(ann, "select 1 from TagRequests").empty(); });
  for (const char* tag :
       {R"({"path":"RENDER/p1","trackingUrls":["render"],"parentIds":["C1"],"impressionId":"i1"})",
        R"({"path":"SERVE/p1","trackingUrls":["view"],"content":{"orderId":"o1"}})",
        R"({"path":"OPEN/p1","trackingUrls":["open"],"content":{"panelId":"f"}})",
        R"({"path":"OFFER/p1","trackingUrls":["browse"],"content":{"uri":"http://shop/more"}})",
        R"({"path":"INSERT/p1","batched":false,"oppId":"o","content":{"cachedAd":true}})"}) {
    EXPECT_EQ(tags(tag), 1u) << tag;
  }
  // The five above and the RQ_SUCCESS of the fetch; the repeats and LoadedAndRemovable have added
  // none.
  EXPECT_EQ(tags("{}"), 6u);

  ann.ads.say(R"({"requestPostAd":{"prefetch":true}})");  // too soon after a rendering
  ann.ads.sees(R"({"requestPostAdError":{"allowClientRetrieveAd":true}})");
  EXPECT_EQ(server.calls("GET /advertising/ads").size(), 1u);
}

TEST_F(AdStory, AdsGoWithTheirFolders) {
  startWithAds({ann});
  // These become P_1 to P_3, in this order; the two fetches after them make P_4 and P_5.
  for (const char* placement : {"hidden", "ended", "removed"}) fetch(richAd(placement));
  // With a render time of 0 this one expires the moment it is rendered.
  fetch(richAd("stale", R"("maxRenderTimeInSec":0)"));
  fetch({.placement = "late", .members = R"("cacheExpiryBufferInSec":7200)"});

  ann.ads.say(R"({"hideAd":{"id":"P_1","context":"Banner","cookie":"h"}})");
  ann.ads.seesRemoved("ad", R"({"id":"P_5"})");  // at any load
  // The hidden ad's removal carries the cookie of the request, so the screen can tell it from
  // removals that the engine began.
  ann.ads.sees(R"({"listRemove":{"cookie":"h","elements":[{"id":"P_1"}]}})");
  awaitTag(R"({"path":"DECLINE/hidden","trackingUrls":["hide"]})");

  // The server names an ad by its placement and not by the phone's id, so "ended" has to be looked
  // up to find P_2.
  server.push(ann.pin, "AD_DATA", R"({"adTermination":{"id":"ended"}})");
  ann.ads.seesRemoved("ad", R"({"id":"P_2"})");
  awaitTag(R"({"path":"TERMINATE/ended","content":{"found":true}})");

  ann.ads.say(R"({"requestListRemove":{"type":"ad","elements":[{"id":"P_3"}]}})");
  track("P_4", "Rendered");
  EXPECT_THAT(listed(ann), ElementsAre("P_4"));  // it is on the screen
  // The folders of the other four are gone with their ads. P_4 has expired as well, yet keeps its
  // images until the screen asks for expired ads to be cleared.
  EXPECT_THAT(imageFiles(ann), ElementsAre("P_4", "P_4/f", "P_4/m", "P_4/sponsor"));
  ann.ads.say(R"({"clearExpiredAds":{}})");
  ann.ads.seesRemoved("ad", R"({"id":"P_4"})");
  EXPECT_THAT(imageFiles(ann), IsEmpty());
}

TEST_F(AdStory, ABlockedSponsorLosesAllHisAds) {
  startWithAds({ann});
  fetch(richAd("p1", R"("channelId":"C/1?")"));
  // Same channel as P_1 under another placement, while P_3 keeps the default channel and has to
  // stay.
  fetch({.placement = "p2", .members = R"("channelId":"C/1?")"});
  fetch({.placement = "p3"});
  ann.ads.say(R"({"blockSponsor":{"id":"P_1","context":"Banner","cookie":"b"}})");
  // Both ads go in one message. The block is reported once, for the ad that the user acted on, and
  // the channel's slash and question mark are escaped to stay within one part of the path.
  ann.ads.sees(R"({"listRemove":{"cookie":"b","elements":[{"id":"P_1"},{"id":"P_2"}]}})");
  EXPECT_EQ(server.awaitCall("PUT /advertising/block/C%2f1%3f").body,
            R"({"parentIds":["p1"],"content":{"orderId":"o1"},"trackingUrls":["block"]})");
  EXPECT_THAT(imageFiles(ann), ElementsAre("P_3"));
}

TEST_F(AdStory, TheServicesAreToldOfTheDevice) {
  startWithAds({ann});
  // Sets the tracking choice, fetches an ad to cause a request and returns the client header of
  // the latest one, so earlier requests don't matter.
  const auto header = [&](const char* tracking) {
    ann.ads.say(R"({"deviceProperties":{"limitAdTracking":"$"}})", tracking);
    fetch({});
    return server.calls("GET /advertising/ads").back().headers.get("X-Pavane-Client");
  };
  // The carrier's name contains a line break. It must not end the header: idfg and adt are still
  // expected after it.
  ann.ads.say(
      R"({"deviceProperties":{"currentMcc":302,"homeCarrier":"Tel\r\nX-Evil: 1","androidAdvertisingId":"g"}})");
  EXPECT_THAT(header("LimitAdTracking"),
              testing::ContainsRegex(R"(mcc="302".*hcarrier="Tel.*idfg="g".*adt="1")"));
  // The country code isn't sent again after the kill, so it has to come from what was stored. A
  // choice of "Unavailable" leaves adt out altogether instead of giving it a value.
  killAndStart(ann);
  EXPECT_THAT(header("AllowAdTracking"), testing::ContainsRegex(R"(mcc="302".*adt="0")"));
  EXPECT_THAT(header("Unavailable"), Not(HasSubstr("adt=")));
}

TEST_F(AdStory, TheAdServerIsToldWhereTheUserIsOnceHeAllowsThat) {
  startWithAds({ann});
  // The cell is known from here on, but must stay out of requests until location reporting is
  // switched on.
  ann.ads.say(R"({"deviceProperties":{"gsmCellId":12345}})");
  fetch({});
  EXPECT_THAT(server.calls("GET /advertising/ads").back().target, Not(HasSubstr("cellid")));

  ann.say(
      R"({"requestListChange":{"type":"global","elements":[{"name":"locationReporting","value":{"enabled":true}}]}})");
  ann.say(
      R"({"reportLocation":{"latitude":"51.123456789","longitude":"-0.00005","accuracy":"5","timeOfFix":"1"}})");
  fetch({});
  // Digits beyond the sixth decimal are cut off, not rounded: 51.123456789 gives 51.123456, where
  // rounding would give 51.123457. The small longitude has to stay in plain notation and not turn
  // into -5e-05.
  EXPECT_THAT(server.calls("GET /advertising/ads").back().target,
              testing::EndsWith("&lat=51.123456&lon=-0.00005&cellid=12345"));
  // The position may go to the ad server but not into the log.
  EXPECT_THAT(ann.log(), Not(HasSubstr("51.123")));
}

TEST_F(AdStory, TheScreenReadsTheGlobalsAndChangesOne) {
  ann.options.settings.ads = {{"settings.viewThreshold", "900"},
                              {"settings.featuredChannelsFeedLowActivityTimeFreq", "60"},
                              {"settings.isEnabled", "false"}};
  startWithAds({ann});
  std::string values;
  // Eight names are asked for and seven values come back, in the order of the names: "nothing" is
  // skipped without an error.
  for (const Json& global : ann.ads.elements("global", R"({"name":"adsEnabled"},{"name":"nothing"},
    {"name":"viewThreshold"},{"name":"featuredChannelsFeedLowActivityTimeFreq"},{"name":"inChatAdFreq"},
    {"name":"lastRequestedAd"},{"name":"adUISettings"},{"name":"hasNewInvite"})")) {
    // The space is appended before the value is written, hence the one at the start of the
    // expected text.
    global["value"].node().write(values += ' ');
  }
  EXPECT_EQ(values, R"( true 900 60 3600 "0" "{}" false)");

  ann.ads.say(R"({"requestListChange":{"type":"global","elements":[
    {"name":"adsEnabled","value":false},{"name":"hasNewInvite","value":true}]}})");
  // Both changes travel in one message, so once hasNewInvite is seen, the attempt on adsEnabled
  // has been handled as well and can be shown to have had no effect.
  ann.ads.seesGlobal("hasNewInvite", "true");
  EXPECT_EQ(ann.ads.global("adsEnabled"), "true");
}

TEST_F(AdStory, AdsOfOtherProvidersAreReportedTogether) {
  startWithAds({ann});
  // The first $ takes the message's name and the second the members, passed as Raw so that they
  // aren't quoted as a string.
  const auto report = [&](const char* name, const char* members) {
    ann.ads.say(
        R"({"$":{"opportunityId":"o","adProvider":"net","publisherId":"us","requestOrdinal":2,$}})",
        name, Raw{members});
  };
  report("trackClientAdRequest", R"("batchSize":3,"prefetch":true)");
  for (
      const char* members :
      {R"("result":"Success","impressionId":"i")",
       R"("result":"AdRequestError","errorType":"UnknownError","errorCode":"x")",
       R"("result":"ImageError","impressionId":"i","errorType":"ServerError","errorCode":"404","url":"u")",
       // These lack something.
       R"("result":"Success")", R"("result":"AdRequestError","errorType":"ServerError")",
       R"("result":"SponsorImageError","impressionId":"i","errorType":"Timeout","errorCode":"abc")"}) {
    report("trackClientAdResponse", members);
  }
  report("trackClientAd", R"("action":"Viewed","impressionId":"i","cachedAd":false)");
  report("trackClientAd", R"("action":"Inserted","impressionId":"i","cachedAd":false)");
  awaitTag(
      R"({"path":"INSERT/net","content":{"publisherId":"us","rqOrdinal":2,"cachedAd":false}})");
  // Only the insertion is sent right away. The request and its answers are held back, and Viewed
  // has produced no report.
  EXPECT_EQ(tags("{}"), 1u);

  ann.ads.say(R"({"trackAdOpportunityComplete":{"opportunityId":"o"}})");
  awaitTag(
      R"({"path":"REQUEST/net","parentIds":["post"],"content":{"batchSize":3,"prefetch":true}})");
  awaitTag(R"({"path":"RQ_SUCCESS/net","impressionId":"i"})");
  // Error types are translated on the way, UnknownError to InternalError, and the code "404" of
  // the image error below becomes the number 404.
  awaitTag(R"({"path":"RQ_ERR/net","content":{"errorType":"InternalError","errorCode":"x"}})");
  awaitTag(R"({"path":"IMG_ERR/net","content":{"httpStatusCode":404,"uri":"u"}})");
  // One request and three answers make four.
  EXPECT_EQ(tags(R"({"batched":true})"), 4u);
}

}  // namespace
