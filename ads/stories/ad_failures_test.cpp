/*
 * Runs a client against a scripted server and a database that refuses writes, and checks that
 * requests are still answered, that failures leave no images behind and that tags report them. A
 * typical case scripts a reply, asks for a post, then waits for the refusal and the tag; these
 * waits keep the steps in order. Kills and restarts show what the database preserves: back-off,
 * cookies and unsent tags.
 */
#include "testing/ad_story.h"

using namespace testing_support;
using server::jsonReply;
using server::Reply;
using server::Server;
using testing::ElementsAre;
using testing::IsEmpty;

namespace {

constexpr auto ads = "GET /advertising/ads";
constexpr auto refusal = R"({"requestPostAdError":{"allowClientRetrieveAd":true}})";

struct AdFailures : AdStory {
  static Reply adReply(const AdText& ad) { return jsonReply(R"({"ads":[)" + ad.json() + "]}"); }
  // A tag that is never dropped or batched.
  void reportSomething(const std::string& id) {
    // onPushMessage reports a termination even for an id that no ad has, so the id can be made up.
    server.push(ann.pin, "AD_DATA", fill(R"({"adTermination":{"id":"$"}})", id));
  }
  // The name is used as main panel and as panel id, and it also decides where the image is
  // written, which is why odd names are tried below.
  AdText withPanel(const std::string& name, const std::string& url) {
    return {.members = fill(R"("mainPanel":"$")", name),
            .panels = fill(R"({"id":"$","imageUrl":"$","actions":[{"id":"browse","url":"u"}]})",
                           name, url)};
  }
  void neverBackOff() {
    // With a single pair of zeros a failure doesn't delay the next request; otherwise later cases
    // could be refused before they reach the server.
    ann.options.settings.ads["settings.backoffTablePostAdFetchTimeSinceLastFailure"] = "[[0,0]]";
    ann.options.settings.ads["settings.backoffTablePostAdFetchTimeSinceNotFoundError"] = "[[0,0]]";
  }
};

TEST_F(AdFailures, WhateverTheServiceSendsTheRequestIsAnsweredAndNothingStays) {
  neverBackOff();
  ann.options.settings.ads["ads.maxImageSize"] = "1000";
  startWithAds({ann, bob});
  // This is where the relative name ../../outside and the absolute path in the cases aim; nothing
  // may exist here at the end.
  const auto outside = ann.home() / "kmxcore/outside";
  server.script("GET /advertising/images/gone", {.status = 404}, Server::always);
  server.script("GET /advertising/images/empty", Reply{});
  server.script("GET /advertising/images/page", Reply{.body = "<html>"});
  server.script("GET /advertising/images/huge", {.body = std::string(1001, 'x')});
  // The script added last is served first: the final three cases meet status 500, then the empty
  // object, then the avatarUrl that is an object instead of a text.
  server.script("GET /kmxchannels/channels/C1", jsonReply(R"({"avatarUrl":{}})"));
  server.script("GET /kmxchannels/channels/C1", jsonReply("{}"));
  server.script("GET /kmxchannels/channels/C1", {.status = 500});
  const AdText sponsored = AdText::sponsored("SPAU", "p1");
  // For panel names that lead out of the folder, are absolute, are empty, or with 300 characters
  // exceed the usual limit of 255 for a file name.
  const auto unwritten = R"({"path":"IMG_ERR/p1","content":{"errorType":"WriteError"}})";

  // A null tag means that none is awaited, not that its absence is checked.
  const std::pair<Reply, const char*> cases[] = {
      // and the tag that says so
      {{.status = 404}, nullptr},
      {{.raw = "HTTP/1.1 200 OK\r\nContent-Length: 9\r\n\r\n{",
        .then = server::HttpServer::Then::Close},
       nullptr},
      {jsonReply(std::string(600000, ' ')), nullptr},
      {jsonReply(R"({"ads":[]})"), nullptr},
      {{.status = 503, .headers = {"X-Pavane-Request-Id: r"}},
       R"({"path":"RQ_ERR/server","impressionId":"r","content":{"errorCode":"503"}})"},
      {jsonReply("<html>"), R"({"path":"PARSE_ERR/Unknown"})"},
      {jsonReply(R"({"ads":)" + std::string(100000, '[')), R"({"path":"PARSE_ERR/Unknown"})"},
      {jsonReply(R"({"ads":[7]})"), R"({"path":"PARSE_ERR/Unknown"})"},
      {adReply({.type = "XXAU"}), R"({"path":"PARSE_ERR/p1"})"},
      {adReply({.members = R"("adExpiryTime":-9223372036854775808)"}),
       R"({"path":"PARSE_ERR/p1"})"},
      {adReply(withPanel("m", "file:///etc/passwd")), R"({"path":"PROCESS_ERR/p1"})"},
      {adReply(withPanel("m", "FILE:///etc/passwd")), R"({"path":"IMG_ERR/p1"})"},
      {adReply(withPanel("m", image("gone"))),
       R"({"path":"IMG_ERR/p1","content":{"httpStatusCode":404}})"},
      {adReply(withPanel("m", image("empty"))),
       R"({"content":{"errorType":"ServerError","httpStatusCode":200}})"},
      {adReply(withPanel("m", image("page"))), R"({"path":"IMG_ERR/p1"})"},
      {adReply(withPanel("m", image("huge"))), R"({"content":{"errorType":"NoConnection"}})"},
      {adReply(withPanel("../../outside", image("x"))), unwritten},
      {adReply(withPanel(outside, image("x"))), unwritten},
      {adReply(withPanel("", image("x"))), unwritten},
      {adReply(withPanel(std::string(300, 'n'), image("x"))), unwritten},
      {adReply({.members = fill(R"("logoUrl":"$")", image("gone"))}),
       R"({"path":"SP_IMG_ERR/p1"})"},
      {adReply(sponsored), R"({"path":"CH_ERR/p1","content":{"httpStatusCode":500,"chId":"C1"}})"},
      {adReply(sponsored), R"({"content":{"error":"Missing channel name and avatar"}})"},
      {adReply(sponsored),
       R"({"path":"CH_ERR/p1","content":{"errorType":"ParseError","httpStatusCode":200}})"},
  };
  for (const auto& [reply, tag] : cases) {
    SCOPED_TRACE(reply.body.substr(0, 400));
    // Several cases expect the same tag, such as PARSE_ERR/Unknown, and must not be satisfied by
    // that of an earlier case.
    server.use<server::Advertising>()->tags.clear();
    server.script(ads, reply);
    askForPost();
    ann.ads.sees(refusal);
    if (tag) awaitTag(tag);
    EXPECT_THAT(imageFiles(ann), IsEmpty());
  }
  EXPECT_THAT(ann.ads.shown(R"({"listAdd":{}})"), IsEmpty());
  EXPECT_FALSE(std::filesystem::exists(outside));

  ann.say(R"({"textMessage":{"to":["$"],"text":"still here"}})", startChat(ann, bob));
  bob.seesIn("message", R"({"message":"still here"})");
  fetch({});
}

TEST_F(AdFailures, OddAdsAreCompletedAllTheSame) {
  startWithAds({ann});
  // Only the interstitial loses its picture; a failed main image, as in the test above, costs the
  // whole ad.
  server.script("GET /advertising/images/large", {.status = 500});
  EXPECT_FALSE(fetch(richAd("p1"))["interstitial"].has("interstitialImage"));

  server.script("GET /kmxchannels/channels/C1",
                jsonReply(R"({"displayName":"Shop","avatarUrl":null})"));
  const Json logoless = fetch(AdText::sponsored("SPAU", "p2"));
  EXPECT_EQ(logoless["sponsorName"], "Shop");
  EXPECT_FALSE(logoless.has("sponsorImage"));

  server.script("GET /kmxchannels/channels/C1", jsonReply(R"({"displayName":"Named"})"));
  AdText nameless = AdText::sponsored("SPAU", "p3");
  nameless.members = fill(R"("logoUrl":"$")", image("logo"));
  EXPECT_EQ(fetch(nameless)["sponsorName"], "Named");

  fetch(withPanel("sponsor", image("x")));
  // The open action leads back to its own panel. That must neither loop nor load the image again:
  // the two calls counted below are one for each ad that uses image x.
  fetch({.panels = fill(R"({"id":"m","imageUrl":"$","actions":[{"id":"open","panel":"m"},
                            {"id":"browse","url":"u"}]})",
                        image("x"))});
  EXPECT_EQ(server.calls("GET /advertising/images/x").size(), 2u);

  // These are the extremes of a signed 64-bit integer. Plain sums with them would overflow and
  // could put the expiry in the past, but it must stay far in the future.
  const std::string id = fetch({.members = R"("adExpiryTime":9223372036854775807,
    "cacheExpiryBufferInSec":-9223372036854775808,"maxRenderTimeInSec":9223372036854775807)"})
      ["id"];
  track(id, "Rendered");
  EXPECT_GT(ann.ads.seesIn("ad", R"({"isRendered":true})")["expiryTime"].number(), 4000000000);
}

TEST_F(AdFailures, AnAdThatEndsDuringItsDownloadLeavesNothing) {
  startWithAds({ann});
  server.hold("GET /advertising/images/small");
  place(richAd("p1"));
  askForPost();
  // The ad has to end while its image is on the way, so the termination is pushed only once the
  // held download has begun.
  server.awaitCall("GET /advertising/images/small");
  reportSomething("p1");
  ann.ads.seesRemoved("ad", R"({"id":"P_1"})");
  server.release();
  ann.ads.sees(refusal);
  awaitTag(R"({"path":"PROCESS_ERR/p1","content":{"errorType":"Expired"}})");
  EXPECT_THAT(imageFiles(ann), IsEmpty());
  fetch({});  // that was nobody's failure
}

TEST_F(AdFailures, EachRequestIsAnsweredThoughATableCantBeWritten) {
  neverBackOff();
  startWithAds({ann});
  const std::pair<std::string, bool> cases[] = {
      // and whether the ad comes
      {"insert on Actions", false},         {"update of CompletionState on Ads", false},
      {"update of Image on Panels", false}, {"update on Settings", true},
      {"update on Globals", true},          {"insert on TagRequests", true}};
  for (const auto& [write, comes] : cases) {
    SCOPED_TRACE(write);
    ann.stop();
    // The trigger persists in the database file, and creating a second one with that name would
    // fail.
    adsSql(ann, "drop trigger if exists Full");
    // Makes SQLite reject the named write. Where a column is given, as with CompletionState,
    // inserts still pass and the failure comes at a later step.
    adsSql(ann, "create trigger Full before " + write + " begin select raise(abort, 'full'); end");
    killAndStart(ann);
    for (int i = 0; i < 2; ++i) {  // the first leaves nothing in the way of the second
      if (comes) {
        fetch(richAd("p1"));
        continue;
      }
      place(richAd("p1"));
      askForPost();
      ann.ads.sees(refusal);
      EXPECT_THAT(imageFiles(ann), IsEmpty());
    }
  }
}

TEST_F(AdFailures, NoListIdLeadsOutOfTheFolder) {
  startWithAds({ann});
  fetch(richAd("p1"));
  const auto files = imageFiles(ann);
  // The last id is filled with the absolute path of the client's home. The request gets its
  // answer, though none of these ids may remove a file.
  ann.ads.say(R"({"requestListRemove":{"type":"ad","cookie":"c","elements":[{"id":""},{"id":"."},
    {"id":".."},{"id":"..\u0000"},{"id":"P_1/m"},{"id":"../ads.db"},{"id":"$"}]}})",
              ann.home());
  ann.ads.sees(R"({"listRemove":{"cookie":"c"}})");
  EXPECT_EQ(imageFiles(ann), files);
  EXPECT_TRUE(std::filesystem::exists(ann.home() / "kmxcore/ads.db"));
}

TEST_F(AdFailures, TheBackOffGrowsAndSurvivesAKill) {
  // The first failure brings no wait and the second at least 900, so the second request still
  // reaches the server and the third, after the restart, doesn't.
  ann.options.settings.ads = {
      {"settings.backoffTablePostAdFetchTimeSinceLastFailure", "[[0,0],[900,999]]"},
      {"ads.responseTimeout", "1"}};
  startWithAds({ann});
  const auto fails = [&](const Reply& reply) {
    server.script(ads, reply);
    askForPost();
    ann.ads.sees(refusal);
  };
  fails({.raw = "", .then = server::HttpServer::Then::Hang});
  awaitTag(R"({"path":"RQ_ERR/server","content":{"errorType":"Timeout"}})");
  fails({.status = 500});
  ann.options.settings.ads.erase("ads.responseTimeout");
  killAndStart(ann);
  server.forget();
  askForPost();
  ann.ads.sees(refusal);
  EXPECT_THAT(server.calls(ads), IsEmpty());

  server.behave();
  place({});
  ann.ads.say(R"({"requestPostAd":{"prefetch":true}})");  // these go by themselves
  ann.ads.sees(R"({"requestPostAdSuccess":{}})");
}

TEST_F(AdFailures, CookiesSurviveAKillUntilTheyExpire) {
  neverBackOff();
  startWithAds({ann});
  // What is sent with a request whose answer sets that cookie.
  const auto exchange = [&](const std::string& cookie) {
    server.script(ads, {.status = 404, .headers = {"X-Pavane-Cookie: " + cookie}});
    askForPost();
    ann.ads.sees(refusal);
    // This is the header that the request sent before its answer took effect, so a call checks
    // what the previous answer did.
    return server.calls(ads).back().headers.get("X-Pavane-Cookie");
  };
  // The largest unsigned 64-bit number must be accepted as expiry, and 007 must come back as text
  // with its zeros.
  EXPECT_EQ(exchange(R"(type="Post",value="007",expires="18446744073709551615",version="1.0")"),
            "");
  killAndStart(ann);
  // The first four leave 007 in place: another type, no version, a comma in the value, an expiry
  // that is no number. The fifth, with expiry 0, ends it, so the request after the loop sends no
  // cookie.
  for (const char* next : {R"(type="ChatList",value="x",expires="9",version="2")",
                           R"(type="Post",value="x",expires="9")",
                           R"(type="Post",value="x,y",expires="9",version="2")",
                           R"(type="Post",value="x",expires="soon",version="2")",
                           R"(type="Post",value="x",expires="0",version="2")"}) {
    EXPECT_EQ(exchange(next), R"(type="Post",value="007",version="1.0")");
  }
  EXPECT_EQ(exchange(""), "");
}

TEST_F(AdFailures, ATagSurvivesAKillAndFollowsTheNextThatIsAccepted) {
  startWithAds({ann});
  fetch({});
  server.script("PUT /advertising/tag/RENDER/*", {.status = 500});
  // An empty list of results doesn't confirm the batched tag, so it counts as a failure like the
  // 500 above, which makes the two awaited below.
  server.script("POST /advertising/tag", jsonReply(R"({"results":[]})"));
  track("P_1", "Rendered");
  ann.ads.say(R"({"trackClientAdRequest":{"opportunityId":"o","adProvider":"net","publisherId":"us",
                  "requestOrdinal":1,"batchSize":1,"prefetch":false}})");
  ann.ads.say(R"({"trackAdOpportunityComplete":{"opportunityId":"o"}})");
  ann.awaitLog("Unsuccessful tag response", 2);
  ann.kill();
  // Makes the tags look older, so that the test needn't wait until they are due again.
  adsSql(ann, "update TagRequests set UpdateTime = UpdateTime - 60");
  killAndStart(ann);

  reportSomething("other");
  awaitTag(R"({"path":"RENDER/p1"})");
  awaitTag(R"({"path":"REQUEST/net","batched":true})");
  eventually("an empty queue", [&] { return adsSql(ann, "select 1 from TagRequests").empty(); });
}

TEST_F(AdFailures, ATagIsDroppedAfterSixFailures) {
  startWithAds({ann});
  server.script("PUT /advertising/tag/TERMINATE/cursed", {.status = 500}, Server::always);
  reportSomething("cursed");
  // Each round waits for one failure and provokes the next: the first attempt and five retries
  // make six, after which the tag is given up.
  for (std::size_t failures = 1; failures < 6; ++failures) {
    ann.awaitLog("Unsuccessful tag response", failures);
    ann.stop();
    adsSql(ann, "update TagRequests set UpdateTime = UpdateTime - 60");
    killAndStart(ann);
    reportSomething("other");
  }
  ann.awaitLog("Retries exhausted");
  EXPECT_EQ(server.calls("PUT */cursed").size(), 6u);
  EXPECT_THAT(adsSql(ann, "select 1 from TagRequests where TagId = 'cursed'"), IsEmpty());
}

TEST_F(AdFailures, ALongQueueTakesOnlyUrgentTags) {
  startWithAds({ann});
  // Ordinals 0 to 250 are 251 tags for a queue that takes 250 of this kind, so the newest, with
  // ordinal 250, is the one dropped, as the last check confirms.
  for (int i = 0; i < 251; ++i) {
    ann.ads.say(
        R"({"trackClientAdRequest":{"opportunityId":"o","adProvider":"net","publisherId":"us",
                    "requestOrdinal":$,"batchSize":1,"prefetch":false}})",
        i);
  }
  EXPECT_THAT(adsSql(ann, "select count(*) from TagRequests"), ElementsAre("250"));
  reportSomething("urgent");
  awaitTag(R"({"path":"TERMINATE/urgent"})");

  ann.ads.say(R"({"trackAdOpportunityComplete":{"opportunityId":"o"}})");
  server.awaitCall("POST /advertising/tag", 5);
  EXPECT_EQ(tags(R"({"path":"REQUEST/net"})"), 250u);
  EXPECT_EQ(tags(R"({"content":{"rqOrdinal":250}})"), 0u);
}

}  // namespace
