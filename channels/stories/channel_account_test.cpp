/*
 * Runs phones against a scripted server to check who is allowed channels and what follows the
 * account. A test sets options and server data, starts the phones with begin, speaks to them in
 * JSON and waits for the messages, list elements, log lines or server calls that result. Options
 * are set before begin or a restart, and replies are scripted before the request that meets them.
 * Since the phones work in the background, most steps wait for a visible effect before the next
 * one is taken.
 */
#include "programs/server/services/routing.h"
#include "testing/channel_story.h"

// Who may have channels, and what belongs to the account: categories, owner profile, location.
namespace testing_support {
namespace {

// The start of 1990 in UTC, in seconds since the epoch: old enough for the age limits used here.
constexpr std::int64_t born1990 = 631152000;

// Years of 366 days err on the older side: yearsAgo(15) is 5490 days, some eleven days past the
// 15th birthday and far from the 16th. LL keeps the product out of int, which would overflow from
// 68 years on.
std::int64_t yearsAgo(int years) { return std::time(nullptr) - years * 366LL * 86400; }

struct ChannelAccount : ChannelStory {
  // Seconds since the epoch, so births before 1970 are negative.
  void tellDateOfBirth(Phone& phone, std::int64_t seconds) {
    phone.say(R"({"profileChange":{"dateOfBirth":$}})", seconds);
  }
};

TEST_F(ChannelAccount, ADateOfBirthEnablesChannelsFromTheCountrysAgeOn) {
  ann.options.country = "NL";
  begin({ann});
  // One year short of the limit of 16 expected here. The refusal comes twice, once for the date
  // and once for the channels setup.
  tellDateOfBirth(ann, yearsAgo(15));
  ann.sees(R"({"dateOfBirthValidationError":{"error":"AgeVerificationFailure","ageLimit":"16"}})");
  ann.sees(R"({"channelsSetupError":{"error":"AgeVerificationFailure","ageLimit":"16"}})");
  EXPECT_EQ(ann.global("channelsState")["state"], "Disabled");
  // One second before 1900 in UTC. Such a date is refused as invalid, not as too young, so the
  // error has another name.
  tellDateOfBirth(ann, -2208988801);
  ann.sees(R"({"dateOfBirthValidationError":{"error":"GeneralFailure"}})");

  // Clears the record, so that the calls awaited below must come from the date that is accepted.
  server.forget();
  tellDateOfBirth(ann, born1990);
  ann.seesGlobal("dateOfBirthValidationState", R"("Complete")");
  ann.seesGlobal("channelsState", R"({"state":"Enabled"})");
  server.awaitCall("PUT /profile/*/uda/");
  server.awaitCall("GET /kmxchannels/channelOwners/asserted");

  // The state has to outlast a restart without the date being told again.
  ann.restart();
  EXPECT_EQ(ann.global("channelsState")["state"], "Enabled");
}

TEST_F(ChannelAccount, NoDateOfBirthOpensThemInACountryThatForbidsThem) {
  ann.options.country = "CN";
  bob.options.country = "";
  begin({ann, bob});
  EXPECT_EQ(bob.global("channelsState")["state"], "NotAllowed");
  // Age is checked in a forbidden country too. The adult's date that follows is accepted, yet the
  // state stays NotAllowed: date and country are judged separately.
  tellDateOfBirth(ann, yearsAgo(5));
  ann.sees(R"({"channelsSetupError":{"error":"AgeVerificationFailure"}})");
  tellDateOfBirth(ann, born1990);
  ann.seesGlobal("dateOfBirthValidationState", R"("Complete")");
  EXPECT_EQ(ann.global("channelsState")["state"], "NotAllowed");

  // After the restart the date told before is enough; only the country has changed.
  ann.options.country = "CA";
  ann.restart();
  ann.seesGlobal("channelsState", R"({"state":"Enabled"})");
}

TEST_F(ChannelAccount, APolicyBlocksThemUntilItIsLifted) {
  ann.options.policies = true;
  begin({ann});
  tellDateOfBirth(ann, born1990);
  // Seen as Enabled first, so that the block below can only be due to the policy.
  ann.seesGlobal("channelsState", R"({"state":"Enabled"})");
  const auto setPolicy = [&](const char* disabled) {
    server.use<server::Routing>()->setPolicy(
        ann, "protected.policy.invalid", true,
        fill(R"({"disablechannels.policy.invalid":"$"})", disabled));
  };
  setPolicy("true");
  ann.seesGlobal("channelsState", R"({"state":"BlockedByPolicy"})");
  // Lifting the policy is enough: no new date of birth is sent.
  setPolicy("false");
  ann.seesGlobal("channelsState", R"({"state":"Enabled"})");
}

TEST_F(ChannelAccount, TheServiceIsToldWhoAsks) {
  begin({ann});
  const auto client =
      server.awaitCall("GET /kmxchannels/subscribers/*").headers.get("X-KMXChannels-Client");
  // The expression has to match the whole header, so the order of its parts counts too. Device and
  // system are left open, as they may differ from one run to another.
  EXPECT_THAT(client, testing::MatchesRegex("device=.*, os=.*, country=CA, pin=2a000001, "
                                            "app_version=1.0.0.0, platform=Android, countryISO=CA, "
                                            "app_name=KMX"));
}

TEST_F(ChannelAccount, CategoriesComeInTheUsersLanguageEvenIfTheFirstRequestFails) {
  begin({ann});
  // Without server.always the failure isn't for good, so the request after the restart can
  // succeed. It is scripted before the change of locale, which sets off the request.
  server.script("GET /kmxchannels/channelCategories", {.status = 500});
  ann.say(R"({"profileChange":{"locale":"fr_CA"}})");
  ann.awaitLog("Failed to fetch category list");
  // The locale isn't sent again: the phone has to ask by itself for the list it failed to get.
  ann.restart();
  ann.seesIn("channelCategory", R"({"id":"1","label":"News in fr_CA"})");
  EXPECT_THAT(each("label", ann.list("channelSubCategory", "1")), ElementsAre("Weather"));

  ann.say(R"({"profileChange":{"locale":"de_DE"}})");
  ann.seesIn("channelCategory", R"({"label":"News in de_DE"})");
}

TEST_F(ChannelAccount, TheOwnerProfileIsCreatedOnceAndComesBackOnANewPhone) {
  begin({ann});
  constexpr auto change = R"({"requestListChange":{"type":"global","cookie":"c","elements":[
                                {"name":"channelOwnerProfile","value":$}]}})";
  // The first attempt fails, and the cookie tells the user interface which change the error
  // belongs to.
  server.script("POST /kmxchannels/channelOwners", {.status = 500});
  ann.say(change, Raw{R"({"name":"Ann A."})"});
  ann.sees(R"({"channelOwnerProfileUpdateError":{"cookie":"c","error":"NetworkFailure"}})");
  ann.say(change, Raw{R"({"name":"Ann A."})"});
  ann.seesGlobal("channelOwnerProfile", R"({"name":"Ann A."})");
  // Only the address is sent, but the name is still expected below: a change is merged into the
  // profile, it doesn't replace it.
  ann.say(change, Raw{R"({"address":{"city":"Ottawa"}})"});
  constexpr auto whole = R"({"name":"Ann A.","address":{"city":"Ottawa"}})";
  ann.seesGlobal("channelOwnerProfile", whole);
  // The refused attempt and the one that created the profile. Adding the address must not post a
  // third time.
  EXPECT_THAT(server.calls("POST /kmxchannels/channelOwners"), SizeIs(2));

  // Nothing is left on the phone, so the profile can only come back from the service.
  ann.wipe();
  ann.setUp();
  ann.start();
  eventually("the profile", [&] { return ann.global("channelOwnerProfile").matches(whole); });
}

TEST_F(ChannelAccount, ChannelsForAdultsAreLeftWhenTheUserTurnsOutToBeYounger) {
  // The order gives the ids used below: C1 is from 18, C2 from 21 and C3 from 13.
  for (const char* members : {R"({"minAge":18})", R"({"minAge":21})", R"({"minAge":13})"}) {
    const auto id = service()->add(ann.ecoId, members);
    service()->channels.at(id).subscribers[bob.ecoId] = false;
  }
  begin({bob});
  for (const char* age : {"18", "21", "13"}) bob.seesIn("channel", R"({"minAge":$})", Raw{age});

  // Leaving C1 fails at first, so the phone has to try again after the restart.
  server.script("DELETE /kmxchannels/channels/C1/*", {.status = 500});
  tellDateOfBirth(bob, yearsAgo(15));
  bob.awaitLog("Can't unsubscribe from channelId=\"C1\"");
  bob.restart();
  // At 15 Bob is too young for 18 and 21 but not for 13, so one of the three channels is left.
  eventually("Bob to leave both", [&] { return bob.list("localChannel").size() == 1; });
  EXPECT_THAT(each("uri", bob.list("localChannel")), ElementsAre(uriOf("C3")));
  for (const char* id : {"C1", "C2"}) {
    EXPECT_THAT(service()->channels.at(id).subscribers, IsEmpty());
  }

  // Subscribing anew is refused as well, by the minimum age given in the request.
  bob.say(R"({"channelSubscribe":{"channelUri":"$","reason":"search","minAge":18}})", news);
  bob.sees(R"({"channelSubscribeError":{"error":"ChannelMinAgeVerificationFailure"}})");
}

TEST_F(ChannelAccount, AChannelThatIsClosedToTheCountryIsLeftAndNotFound) {
  beginWithChannel({bob});
  // A second channel without the restriction, so that the search has something it may find.
  service()->add(ann.ecoId);
  service()->change("C1", R"({"blockedCountries":"US,CA"})");
  // The change above is made at the service alone; the push is what brings it to Bob's phone.
  service()->push(bob.ecoId, "Channel", service()->details("C1"));
  bob.seesIn("channel", R"({"uri":"$","status":"Remote","isRestricted":true})", news);

  bob.say(
      R"({"requestListAdd":{"type":"channelSearchQuery","elements":[{"searchId":"s","query":"News"}]}})");
  const auto found = page(bob, "searchedChannel", "s");
  // Only C2 is found. The check stops the test here, since found[0] needs an element.
  ASSERT_THAT(found, SizeIs(1));
  EXPECT_TRUE(found[0].matches(fill(R"({"id":"0000000000","uri":"$"})", uriOf("C2"))));
}

TEST_F(ChannelAccount, TheServicesOwnChannelIsSubscribedByItselfOnlyOnce) {
  const auto own = uriOf(service()->add("eco-service", R"({"id":"C00124E76"})"));
  // Stays in force for the whole test, because the configuration is fetched again once the
  // database is gone.
  server.script("GET /kmxchannels/config", server::jsonReply(R"({"lastModified":"x","ttl":1440,
                                      "channelSettings":{"enableAutoSubscribe":true}})"),
                server.always);
  bob.options.settings.core["logThreshold"] = "6";
  begin({bob});
  bob.seesIn("channel", R"({"uri":"$","isSubscriber":true,"isFavourite":true})", own);
  EXPECT_THAT(bob.list("recommendedChannel"), IsEmpty());

  service()->change("C00124E76", R"({"description":"listed again"})");
  bob.restart();
  bob.seesIn("channel", R"({"description":"listed again"})");
  // Bob leaves by his own choice, which the configuration fetched later must not undo.
  bob.say(R"({"channelUnsubscribe":{"channelUri":"$"}})", own);
  bob.seesRemoved("localChannel", R"({"uri":"$"})", own);

  // Without its database, advertising fetches the configuration at once.
  bob.stop();
  // Removed between stop and start, while the phone isn't running and doesn't use the file.
  std::filesystem::remove(bob.home() / "kmxcore/ads.db");
  bob.start();
  bob.awaitLog("KMX Channel has previously been auto-subscribed");
  // One subscription in the whole test: the second configuration must not lead to another.
  EXPECT_THAT(server.calls("PUT /kmxchannels/*/subscriptions/*"), SizeIs(1));
}

TEST_F(ChannelAccount, TheLocationIsReportedWhenItHasMovedAndNowAndThen) {
  ann.options.settings.core["channels.location.minUpdateInterval"] = "0";
  ann.options.settings.core["logThreshold"] = "7";
  ann.sleep(std::chrono::seconds(0));
  begin({ann});
  constexpr auto reports = "POST /routing/*/attribute";
  const auto turn = [&](bool on) {
    ann.say(R"({"requestListChange":{"type":"global","elements":[
                  {"name":"locationReporting","value":{"enabled":$}}]}})",
            on);
  };
  const auto move = [&](const char* latitude) {
    ann.say(
        R"({"reportLocation":{"timeOfFix":"1","latitude":"$","longitude":"-75.5","accuracy":"10"}})",
        latitude);
  };
  // The commas run from left to right: what turning it off sets in motion has settled before the
  // record is cleared, so the reports below count from zero.
  turn(false), ann.settle(), server.forget();
  // Told while reporting is off, so it must not go out: the first report below is of 45.25.
  move("10.5");
  turn(true);
  ann.seesGlobal("locationReporting", R"({"enabled":true,"displacement":"3000"})");
  move("45.25");
  ann.awaitLog("Scheduling timer task to send last known location");
  // 0.015625 degrees of latitude at about 111 km each, less than the displacement of 3000 m, so no
  // report is due. The next move, to 45.5, is some 26 km further.
  move("45.265625");  // 1.7 km
  move("45.5");
  // The second such line belongs to 45.5, as the short move schedules nothing.
  ann.awaitLog("Scheduling timer task to send last known location", 2);
  // Meets the report that turning off sends.
  server.script(reports, {.status = 503});
  turn(false);
  ann.awaitLog("Response status=503"), ann.settle();
  ann.sleep(std::chrono::minutes(5)), ann.settle();
  // Two places, the refused report and its repetition after the sleep, which must have the same
  // body.
  server.awaitCall(reports, 4);
  using testing::HasSubstr;
  const auto calls = server.calls(reports);
  EXPECT_THAT(calls[0].body, HasSubstr("45.25"));
  EXPECT_THAT(calls[1].body, HasSubstr("45.5"));
  EXPECT_THAT(calls[2].body, HasSubstr("180"));
  EXPECT_EQ(calls[3].body, calls[2].body);

  ann.options.settings.core["channels.location.maxUpdateInterval"] = "1";
  ann.restart();
  turn(true), move("46.5");
  // Two more than the four above; the last of them has to hold the new place.
  EXPECT_THAT(server.awaitCall(reports, 6).body, HasSubstr("46.5"));
}

}  // namespace
}  // namespace testing_support
