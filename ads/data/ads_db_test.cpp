/*
 * Tests the ads database on real SQLite files in a temporary folder: its schema and upgrades, what
 * is kept or refused of an ad, the JSON made from it, shared ads, settings and the queue of tag
 * requests. The fixture opens the database on demand, so a test can first write data with an older
 * schema or open the same file again. Most expectations read the tables directly with SQL, beside
 * what the classes report.
 */
#include "ads/data/ads_db.h"

#include <gmock/gmock.h>

#include <fstream>

#include "ads/data/globals.h"
#include "ads/data/settings.h"
#include "ads/data/shared_ad.h"
#include "ads/data/tag_request.h"
#include "ports/ui/message_sender.h"
#include "runtime/db/errors.h"
#include "runtime/json/reader.h"
#include "testing/ads.h"
#include "testing/element.h"
#include "testing/sqlite.h"
#include "testing/temp_dir.h"

using namespace std::chrono_literals;
using namespace kmxads;
using namespace kmxads::data;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;
using testing_support::AdText;

namespace {

struct AdsDbTest : testing::Test {
  // The earlier object is destroyed first, so the file is closed before it is opened again. A test
  // may therefore call this repeatedly to see what survives.
  AdsDb& open() {
    db.reset();
    const auto onHasNewInvite = [this](bool value) {
      // The exchange clears the flag as it is read, so exactly one call fails and the following
      // ones are recorded.
      if (std::exchange(listenerThrows, false)) throw std::runtime_error("no screen");
      flags.push_back(value);
    };
    return db.emplace(testing_support::sqlite(),
                      AdsDb::Options{folder / "ads.db", folder / "images"},
                      AdsDb::Listeners{onHasNewInvite, [](auto&) {}}, ui);
  }
  void runAt(int version, const std::string& sql) {
    // Versions count from zero, so version 2 takes the first three scripts. The Database is a
    // temporary that closes with the statement, which leaves the file free for open().
    const auto scripts = kmxads::db::adsScripts().first(version + 1);
    testing_support::run(
        yul::db::Database(testing_support::sqlite(), folder / "ads.db", scripts, {}), sql);
  }
  auto column(const std::string& sql) { return testing_support::column(db->database(), sql); }
  Ad store(const AdText& ad) {
    // The buffer isn't a whole number of seconds, so the tests also cover its rounding up to 2.
    // Without a sharedListId the ad counts as not shared.
    return Ad(*db, JsonReader(ad.json()), {.cacheExpiryBuffer = 1500ms});
  }
  void complete(Ad& ad) {
    ad.update(*db, {.listId = ad.listId, .completionState = Ad::CompletionState::Done});
  }

  // Members are destroyed in reverse order, so db closes before the things it uses go: the flags
  // its listener writes to, ui, and the folder with its file.
  const testing_support::TempDir folder;
  kmx::kmxds::MessageSender ui{"test", [](auto&, auto&) {}};
  std::vector<bool> flags;
  bool listenerThrows = false;
  std::optional<AdsDb> db;
};

TEST_F(AdsDbTest, ReachesItsVersionAndOpensAgainUnchanged) {
  EXPECT_EQ(open().database().userVersion(), 14);
  const auto schema = column("select sql from sqlite_master order by name");
  store({});

  // The first round opens the file normally, the second with the damage mark beside it. Both must
  // report an existing database with the same schema and the same ad, so a rebuild may not lose
  // rows.
  for (const bool isMarked : {false, true}) {  // as damaged: then it is built anew
    // The temporary stream creates an empty file and closes it at once; here it is the presence of
    // the mark that counts.
    if (isMarked) std::ofstream(yul::db::damageMark(folder / "ads.db"));
    EXPECT_FALSE(open().database().created());
    EXPECT_EQ(column("select sql from sqlite_master order by name"), schema);
    EXPECT_THAT(column("select ListId from Ads"), ElementsAre("P_1"));
  }
  const Settings settings(*db);
  EXPECT_TRUE(settings->enablePostAdPrefetch);
  EXPECT_EQ(settings->invitesRetrievalPeriodDuration, 30 * 24h);
  EXPECT_THAT(settings->chatListBackoffTables, ElementsAre("[[600,600]]", "[[360,360]]"));
}

TEST(AdsSchema, KeepsTheScriptsOfItsReleases) {
  // The list is compared whole and in order, so a changed, missing or additional hash fails the
  // test. Databases in use have already run the earlier scripts, so a schema change belongs in a
  // new script, with its hash added at the end.
  EXPECT_THAT(
      testing_support::schemaHashes(kmxads::db::adsScripts()),
      ElementsAre(
          "483cac56554e4c54f8a64e50258874f3c3d9ded3", "d07547d62e5f33bcae8f93a5c215aea0f01fa4d2",
          "820cff79254f3201175ac0b7e7359c631160364f", "767ac05fbe9b52d301d3623e8de2c6cb7d1841c1",
          "62d5319c0e328d5bf93197466823fa458db3e252", "4b250a1ade72c11a7c9708afe1cccf5890d97b91",
          "ae42a209ea80fb8651691f12f6d512ee47c6473e", "98e827be7ce576d2a9b2e7bd9f1891b58fcafe7d",
          "f6a0ef53cdbaed8908172f22639b27562a4e263e", "444f8eb639ef7db1a9bfd3488e5d7435950e34a7",
          "0193c84ca97bbb3327a2f72aef26b3785d8b6aee", "811f6704a944d6f20ab41c9916a017cebebb987a",
          "eb58fa671904438e540a17c2f501f7f02f66b99a", "bc1d3f982f844abf8f321bc22932bc84356483fb"));
}

TEST_F(AdsDbTest, BringsTheOldestDataAlong) {
  // The values are given by position and fit only the columns of version 2, so they mustn't be
  // adapted when the schema changes.
  runAt(2, R"sql(
insert into Ads values (1, 'P_1', 'C1', 0, null, 'p1', 'o1', 'Shop', '/old/P_1/logo', 0, 1,
  4000000000, null, null, 0, 0, 0, 0, 0, null, 0);
insert into Panels values (5, 1, 'm', 'Buy', null, '/old/P_1/m', '["rendered"]', '["viewed"]');
insert into Actions values (1, 5, 1, '["hidden"]', null, '[]', '["blocked"]', null, null, '', '');
update Ads set SummaryPanelId = 5;
insert into TagRequests values (3, 'SERVE', 'p1', 'C1', '{}', null, 7, 2);
update Settings set ConfigRequestTime = 9, ConfigLastModified = 'lately';)sql");
  // Takes the same file on to version 10, where this column can be filled. Its 8000 milliseconds
  // must arrive as a maxRenderTime of 8 s after the last upgrade.
  runAt(10, "update Ads set MaxPostAdRenderTime = 8000");

  EXPECT_FALSE(open().database().created());
  // Both must run before the ad is loaded: the paths /old/P_1/logo and /old/P_1/m are then
  // expected as the bare names logo and m.
  Ad::updateSponsorLogoPaths(*db);
  Panel::migrateImagePaths(*db);
  const Ad ad(*db, "P_1");
  EXPECT_EQ(ad.renderExpiryTime, 4000000000);
  EXPECT_EQ(ad.maxRenderTime, 8s);
  EXPECT_EQ(ad.sponsorLogo, "logo");
  EXPECT_EQ(ad.summaryPanel().image, "m");
  // One old action and one old panel become four rows: the action held the hidden and the blocked
  // lists, the panel the rendered and the viewed ones. Each list now belongs to an action of its
  // own type.
  EXPECT_THAT(
      column("select Type || TrackingUrls || coalesce(BrowseUrl, '-') from Actions order by Type"),
      ElementsAre(R"(1["blocked"]-)", R"(5["hidden"]-)", R"(6["rendered"]-)", R"(9["viewed"]-)"));
  EXPECT_EQ(TagRequest(*db, 3).tagId, "p1");
  const Settings settings(*db);
  // An upgraded database is expected to have this off, whereas a new one has it on, as the first
  // test shows.
  EXPECT_FALSE(settings->enablePostAdPrefetch);
  // The old text is no date, so the start of 1970 must take its place.
  EXPECT_EQ(settings->configLastModified, "Thu, 1 Jan 1970 00:00:00 GMT");

  EXPECT_THAT(column("pragma foreign_key_check"), IsEmpty());
  EXPECT_TRUE(Ad::remove(*db, "P_1"));
  // Only the ad is removed explicitly; its panels and actions must go with it.
  EXPECT_THAT(column("select 1 from Panels union all select 1 from Actions"), IsEmpty());
}

TEST_F(AdsDbTest, TheUrlOfALogoIsNoOldPath) {
  open();
  // A URL also contains slashes, but unlike the old file paths in the upgrade test it mustn't be
  // cut down to its last part.
  const Ad ad = store({.members = R"("logoUrl":"http://x/logo")"});
  Ad::updateSponsorLogoPaths(*db);
  EXPECT_EQ(Ad(*db, ad.adId).sponsorLogo, "http://x/logo");
}

TEST_F(AdsDbTest, ASharedAdIsKeptUntilItIsRemoved) {
  const auto id = SharedAd{{}, "placement", "order", "sharer", 2}.insert(open());
  const auto kept = SharedAd::load(*db, id);
  EXPECT_EQ(std::tie(kept.placementId, kept.orderId, kept.sharerUId, kept.level),
            std::tuple("placement", "order", "sharer", 2));
  EXPECT_TRUE(SharedAd::remove(*db, id));
  EXPECT_THROW(SharedAd::load(*db, id), yul::db::db_error);
}

TEST_F(AdsDbTest, KnowsWhetherANewInvitationWaits) {
  open();
  Ad first = store(AdText::sponsored("SIAU", "p1")),
     second = store(AdText::sponsored("SIAU", "p2"));
  // The listener throws inside the statement that completes the first invitation, so the update
  // fails as a database error. Storing and completing another ad must still work afterwards, which
  // it couldn't if a statement had stayed open. That ad is no invitation, so no flag is reported.
  listenerThrows = true;
  EXPECT_THROW(complete(first), yul::db::db_error);
  Ad post = store({});  // commits go on
  complete(post);
  EXPECT_THAT(flags, IsEmpty());

  // The listener hears only changes of the overall state: true with the first completed
  // invitation, nothing for the second or for the removal of one of the two, and false when the
  // last one goes.
  complete(first);
  complete(second);
  Ad::remove(*db, first.listId);
  EXPECT_THAT(flags, ElementsAre(true));
  Ad::remove(*db, second.listId);
  EXPECT_THAT(flags, ElementsAre(true, false));
}

TEST_F(AdsDbTest, RefusesAdsThatCantBeShownAndKeepsNothingOfThem) {
  const std::string open = R"({"id":"open","panel":"f"})", browse = R"({"id":"browse","url":"u"})",
                    subscribe = R"({"id":"subscribe","channelId":"C1"})",
                    offer = R"({"id":"subscribe","channelId":"C1","successAction":)" + browse + '}';
  // Builds a main panel m and a second panel f from lists of actions. Whether f counts as the full
  // panel depends on an open action in m that names it.
  const auto ad = [](const char* type, const std::string& summary, const std::string& full = "") {
    return AdText{.type = type,
                  .panels = R"({"id":"m","actions":[)" + summary + R"(]},{"id":"f","actions":[)" +
                            full + "]}"};
  };
  // Each case pairs an ad with a part of the message it must fail with, which also shows which
  // check refused it. The failures come from different stages: reading members, expiry, panels,
  // the unique index of the database and the final checks.
  const std::pair<AdText, const char*> cases[] = {
      {{.type = "dnau"}, "wrong_type"},
      {{.members = R"("rqOrdinal":-1)"}, "wrong_type"},
      {{.members = R"("logoUrl":"file:///etc/passwd")"}, "SponsorLogo cannot start with file://"},
      {{.members = R"("cacheExpiryBufferInSec":9223372036854775807)"},
       "cacheExpiryBuffer is larger"},
      {{.panels = ""}, "Summary panel \"m\" not found"},
      {{.panels = R"({"id":"m","imageUrl":"file://x","actions":[]})"},
       "ImageUrl cannot start with"},
      {ad("DNAU", browse + ',' + browse), "UNIQUE"},
      {ad("DNAU", R"({"id":"dance"})"), "Unknown action id=\"dance\""},
      {ad("DNAU", R"({"id":"open","panel":"x"})"), "Referenced next panel name not found"},
      {ad("DNAU", R"({"id":"hide","successAction":{"id":"open"}})"), "only 'browse' is permitted"},
      {ad("DNAU", ""), "Browse action is missing in the summary panel"},
      {ad("DNAU", R"({"id":"browse"})"), "Browse URL is missing in the summary panel"},
      {ad("DPAU", browse), "Full panel id not found"},
      {ad("DPAU", open + ',' + browse), "Browse action is missing in the full panel"},
      {ad("SPAU", open + ',' + subscribe), "Subscribe action is missing in the full panel"},
      {ad("SPAU", open + ',' + subscribe, offer), "Only full panel has a Subscribe action with an"},
      {ad("SPAU", open + ',' + offer, subscribe), "Only summary panel has a Subscribe action with"},
  };
  this->open();
  for (const auto& [text, reason] : cases) {
    const auto attempt = [this, &text = text] { store(text); };
    EXPECT_THAT(attempt, testing::ThrowsMessage<std::exception>(HasSubstr(reason)));
  }
  // The rows of cases that failed late had been inserted already, so this shows that they were
  // rolled back. No folder is left either, since it is made only after the checks have passed.
  EXPECT_THAT(column("select 1 from Ads union all select 1 from Panels"), IsEmpty());
  EXPECT_TRUE(std::filesystem::is_empty(folder / "images"));
}

TEST_F(AdsDbTest, AnAdKeepsAllThatTheScreenNeeds) {
  open();
  // The numbers show the conversions: 1999 ms becomes a creation time of 1, and 4000000000 s less
  // the buffer, rounded up to 2 s, gives 3999999998. The summary's Browse action has no URL, which
  // its HTML makes acceptable. Share and pause carry no script, so they are missing from
  // actionsJs, where Browse comes before View despite the order here.
  store({.members =
             R"json("adTime":1999,"adExpiryTime":4000000000000,"sponsor":"Shop","js":"go()")json",
         .panels = R"({"id":"m","description":"d","header":"h","cta":"Buy",
           "content":{"html":"<p>","w":320,"h":50,"ready":"r","error":"e"},
           "actions":[{"id":"view","timeInMs":900,"percentage":50},{"id":"share"},{"id":"pause"},
                      {"id":"browse","js":"b","r":{"a":1}},{"id":"open","panel":"f"}]},
           {"id":"f","header":"H","imageUrl":"http://x/f","actions":[{"id":"browse","url":"u"}]})"});
  EXPECT_EQ(testing_support::element(Ad(*db, "P_1")), testing_support::normalJson(R"json({
    "id":"P_1","channelUri":"kmxpim://channel/ex/C1","type":"Post","subType":"Display",
    "sponsorName":"Shop","creationTime":"1","expiryTime":"3999999998","isSharable":true,
    "isBlockable":false,"isRendered":false,"isViewed":false,"isBrowsed":false,
    "isLoadedAndRemovable":false,"isOpened":false,"wasShared":false,"hasOffer":false,"rank":"1",
    "description":"d","header":"h","callToAction":"Buy",
    "nonNativeContent":{"html":"<p>","width":320,"height":50,"readyJs":"r","errorJs":"e"},
    "interstitial":{"interstitialHeader":"H","interstitialImage":"http://x/f",
                    "interstitialBrowseUrl":"u","callToAction":""},
    "js":"go()","actionsJs":[{"action":"Browse","js":"b","replacements":"{\"a\":1}"},
                             {"action":"View","timeOnScreen":900,"percentageOnScreen":50}]})json"));
}

TEST_F(AdsDbTest, AnOverrideHidesWhatIsStored) {
  Settings settings(open());
  settings.applyOverrides({.viewThreshold = 5s});
  // The update is stored although the override hides it: this object still reports 5 s, while a
  // new one without overrides reads 2 s. A frequency of 0 isn't taken over and reads as 15, unlike
  // the 4.
  settings.update({.viewThreshold = 2s, .postFrequency = 0, .scrollFrequency = 4});
  EXPECT_EQ(settings->viewThreshold, 5s);
  const Settings stored(*db);
  EXPECT_EQ(stored->viewThreshold, 2s);
  EXPECT_EQ(stored->postFrequency, 15u);
  EXPECT_EQ(stored->scrollFrequency, 4u);
}

TEST_F(AdsDbTest, TagsAreDueByWorthAndAge) {
  const auto queue = [this](const char* tag, std::int64_t time, bool waits) {
    TagRequest(*db, {.tag = tag, .tagId = "p1"}, waits, time);
  };
  open();
  // These three are queued as waiting, so next() passes them over until claimBatchByAge() puts
  // them in a batch.
  for (int i = 0; i < 3; ++i) queue("RQ_ERR", 100, true);
  queue("OPEN", 200, false);
  queue("RENDER", 300, false);
  // A request is due only after its time, not at it: at 200 the one of 200 isn't due, and at 300
  // only OPEN is. At 301 both are, and RENDER comes first although it is younger, so worth goes
  // before age.
  EXPECT_FALSE(TagRequest::next(*db, 200));
  EXPECT_EQ(TagRequest::next(*db, 300)->tag, "OPEN");
  EXPECT_EQ(TagRequest::next(*db, 301)->tag, "RENDER");

  // Queued at 100, the waiting requests reach the age of 60 s at 160, not at 159. The limit of 2
  // leaves the third without a batch.
  EXPECT_THAT(TagRequest::claimBatchByAge(*db, 60s, 2, 159), IsEmpty());
  EXPECT_EQ(TagRequest::claimBatchByAge(*db, 60s, 2, 160).size(), 2u);
  EXPECT_THAT(column("select BatchId from TagRequests limit 3"), ElementsAre("1", "1", "NULL"));
  EXPECT_EQ(TagRequest::next(*db, 200)->batchId, "1");

  // The time is 365 days in seconds, far ahead of the 200 asked for. Such a request must be due at
  // once, or it would be stuck until the clock caught up.
  queue("OFFER", 31536000, false);  // by a clock that was a year ahead
  EXPECT_EQ(TagRequest::next(*db, 200)->tag, "OFFER");
}

}  // namespace
