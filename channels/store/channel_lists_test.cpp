// The small records around channels.

#include <gmock/gmock.h>

#include "channels/store/categories.h"
#include "channels/store/channel.h"
#include "channels/store/featured_channel.h"
#include "channels/store/owner_profile.h"
#include "channels/store/recommendation.h"
#include "channels/store/stats.h"
#include "runtime/json/errors.h"
#include "runtime/json/reader.h"
#include "testing/captured_log.h"
#include "testing/element.h"
#include "testing/master_db.h"

namespace kmx::channels::data {
namespace {

using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;
using testing_support::element;

struct ChannelLists : testing::Test {
  std::string ids(const auto& records) {
    std::string text;
    for (const auto& record : records) {
      if constexpr (requires { record.uri.value(); }) {
        text += record.uri.value() + ' ';
      } else if constexpr (requires { record.value(); }) {
        text += record.value() + ' ';
      } else {
        text += std::to_string(record.id) + ' ';
      }
    }
    return text;
  }

  testing_support::TestDb db;
  const ListRequest request{.db = db};
};

TEST_F(ChannelLists, CategoriesAreInTheUsersLanguage) {
  ChannelCategory(db, 1, "en_US", "Old");
  ChannelCategory(db, 1, "en_US", "News \"1\"");
  ChannelSubCategory(db, 1, 10, "en_US", "World");
  db.run("update Profile set Locale = 'fr_FR'");
  std::vector<ChannelCategory> categories;
  std::vector<ChannelSubCategory> subCategories;
  const auto load = [&] {
    EXPECT_TRUE(ChannelCategory::loadAll(request, categories));
    EXPECT_TRUE(ChannelSubCategory::loadByCategory({.db = db, .id = "1"}, subCategories));
    return ids(categories) + ids(subCategories);
  };
  EXPECT_EQ(load(), "1 10 ");
  EXPECT_EQ(element(categories[0]), R"({"id":"1","label":"News \"1\""})");
  EXPECT_EQ(element(subCategories[0]), R"({"id":"10","label":"World"})");
  ChannelCategory(db, 2, "fr_FR", "Sport");
  EXPECT_EQ(load(), "2 10 ");  // of sub-categories there are none in French
  ChannelSubCategory(db, 2, 20, "fr_FR", "Foot");
  EXPECT_EQ(load(), "2 ");
  EXPECT_FALSE(ChannelSubCategory::loadByCategory(request, subCategories));
  ChannelCategory::removeByLocale(db, "fr_FR");
  EXPECT_EQ(load(), "1 10 ");
}

TEST_F(ChannelLists, FeaturedChannelsAreReplaced) {
  const auto feature = [](const std::string& id, std::optional<int> type = std::nullopt) {
    FeaturedChannel channel{ChannelExternalUri(id)};
    if (type) channel.promotedType = static_cast<FeaturedChannel::PromotedType::type>(*type);
    return std::pair(channel, ChannelData::Fields{.externalId = id, .displayName = id});
  };
  Channel(db, false, {.status = Channel::Status::Created, .isSubscriber = true},
          ChannelData::Fields{.externalId = "read"});
  auto wrong = feature("wrong");
  wrong.second.externalId = "other";
  auto nameless = feature("nameless");
  nameless.second.externalId.reset();
  std::vector<ChannelExternalUri> removed;
  EXPECT_TRUE(FeaturedChannel::replaceAll(
      db, {feature("read"), wrong, nameless, feature("a", 12), feature("b", 9), feature("a")},
      removed));
  std::vector<FeaturedChannel> channels;
  EXPECT_TRUE(FeaturedChannel::loadAll(db, channels));
  EXPECT_EQ(ids(channels), "a b read ");
  EXPECT_EQ(element(channels[0]),
            R"({"uri":"kmxpim://channel/ex/a","promotedType":"*unknown* [code=12]"})");
  EXPECT_EQ(element(channels[1]), R"({"uri":"kmxpim://channel/ex/b","promotedType":"Food"})");
  EXPECT_EQ(element(channels[2]), R"({"uri":"kmxpim://channel/ex/read"})");
  EXPECT_EQ(ChannelData(db, "read").displayName, "read");
  EXPECT_EQ(element(FeaturedPost("a", "p1", 5)),
            R"({"channelUri":"kmxpim://channel/ex/a","id":"000000000000005 p1"})");

  std::optional<ChannelExternalUri> gone;
  EXPECT_TRUE(FeaturedChannel::remove(db, "A", gone));
  EXPECT_EQ(gone, ChannelExternalUri("A"));
  EXPECT_TRUE(FeaturedChannel::replaceAll(db, {}, removed));
  EXPECT_EQ(ids(removed), "b ");
  EXPECT_FALSE(FeaturedChannel::exists(db, "read"));
  EXPECT_TRUE(ChannelData::exists(db, "read"));

  Channel(db, true, {.status = Channel::Status::Pending}, ChannelData::Fields{});
  std::vector<LocalChannel> local;
  EXPECT_TRUE(LocalChannel::loadAll(request, local));
  std::vector<std::string> elements;
  for (const auto& channel : local) elements.push_back(element(channel));
  EXPECT_THAT(elements, testing::UnorderedElementsAre(R"({"uri":"kmxpim://channel/ex/read"})",
                                                      HasSubstr("kmxpim://channel/id/")));
}

TEST_F(ChannelLists, TheNewestRecommendationsStay) {
  std::vector<ChannelExternalUri> removed;
  for (const char* id : {"K", "a", "b", "A", "c", "d", "e"}) {
    if (!ChannelData::exists(db, id)) ChannelData(db, {.externalId = id});
    ChannelRecommendation(db, id, 3, removed, "K");
  }
  std::vector<ChannelRecommendation> all;
  EXPECT_TRUE(ChannelRecommendation::loadAll(request, all));
  EXPECT_EQ(ids(all), "K c d e ");
  EXPECT_EQ(ids(removed), "b a ");  // the data has the id of the first that came
  EXPECT_TRUE(ChannelRecommendation::loadAll(request, all, "K"));
  EXPECT_EQ(ids(all), "c d e ");
  EXPECT_EQ(element(all[0]), R"({"uri":"kmxpim://channel/ex/c","timestamp":")" +
                                 std::to_string(all[0].timestamp) + R"("})");
  EXPECT_EQ(ChannelRecommendation(db, "C").id, all[0].id);
  EXPECT_TRUE(ChannelRecommendation::trim(db, 0, removed, ""));
  std::optional<ChannelExternalUri> gone;
  EXPECT_TRUE(ChannelRecommendation::remove(db, "c", gone));
  EXPECT_EQ(gone, ChannelExternalUri("c"));
  EXPECT_FALSE(ChannelRecommendation::exists(db, "c") || ChannelData::exists(db, "c"));
  EXPECT_THROW(ChannelRecommendation(db, "c"), not_found);
}

TEST_F(ChannelLists, TheLastFiftySearchesStay) {
  const auto search = [&](const std::string& json) {
    return ChannelSearchQuery(request, JsonReader(json));
  };
  for (int i = 0; i < 51; ++i) {
    const auto number = std::to_string(i);
    search(R"({"searchId":"s)" + number + R"(","query":"q)" + number + "\"}");
  }
  for (const char* bad :
       {R"({"searchId":"s","query":""})", R"({"searchId":1,"query":"q"})", R"({"searchId":"s"})"}) {
    EXPECT_THROW(search(bad), yul::json::parser::exception) << bad;
  }
  EXPECT_THROW(search(R"({"searchId":"s","query":"q9"})"), yul::db::db_error);
  std::vector<ChannelSearchQuery> queries;
  EXPECT_TRUE(ChannelSearchQuery::loadAll(request, queries));
  EXPECT_EQ(queries.size(), 50u);
  EXPECT_THROW(ChannelSearchQuery(db, "s0"), not_found);
  EXPECT_EQ(element(ChannelSearchQuery(db, "s50")), R"({"searchId":"s50","query":"q50"})");
}

TEST_F(ChannelLists, StatisticsHaveOneRowForEachTime) {
  using Range = ChannelStats::TimeRange;
  ChannelData(db, {.externalId = "A"});
  ChannelStats::Fields fields{.uri = ChannelExternalUri("A"), .timeRange = Range::LastWeek};
  ChannelStats(db, fields);
  fields.visitCount = 5;
  fields.hypeEngagementPC = 7;
  testing_support::CapturedLog log(3);
  fields.setJoinMethodPercentage("search", -5).setJoinMethodCount("NFC", 1);
  fields.setJoinMethodCount("promotedChannel", 3).setJoinMethodCount("nfc", 2);
  EXPECT_THAT(log.text(), HasSubstr("Fields: Not supported joinMethod=\"NFC\": "));
  ChannelStats(db, fields);
  EXPECT_EQ(db.column("select JoinMethodPromotedCount || JoinMethodNFCCount from ChannelStats"),
            std::vector<std::string>{"32"});
  const ChannelStats stats(db, fields.uri, Range::LastWeek);
  EXPECT_GT(stats.fields.timeUpdated, 0u);
  EXPECT_EQ(element(stats),
            R"({"id":{"timeRange":"LastWeek","channelUri":"kmxpim://channel/ex/A"},)"
            R"("visitCount":"5","engagement":[{"type":"hype","percentage":"7"}],)"
            R"("joinMethod":[{"method":"nfc","count":"2"},{"method":"search","percentage":"0"},)"
            R"({"method":"promotedChannel","count":"3"}]})");
  EXPECT_THROW(ChannelStats(db, fields.uri, Range::AllTime), not_found);

  fields.uri = ChannelExternalUri("none");
  EXPECT_EQ(ChannelStats(db, fields).fields.visitCount, 5u);
  EXPECT_THROW(ChannelStats(db, fields.uri, Range::LastWeek), not_found);
}

TEST_F(ChannelLists, TheOwnersProfileGrows) {
  EXPECT_FALSE(ChannelOwnerProfile::isCreatedOnServer(db));
  EXPECT_EQ(element(ChannelOwnerProfile(db)),
            R"({"name":"channelOwnerProfile","value":{"address":{}}})");
  ChannelOwnerProfile changes;
  changes.createdOnServer = true;
  changes.name = "Ann";
  changes.city = "Rome";
  EXPECT_TRUE(ChannelOwnerProfile::update(db, changes));
  changes = {};
  changes.businessName = "Shop";
  EXPECT_TRUE(ChannelOwnerProfile::update(db, changes));
  EXPECT_TRUE(ChannelOwnerProfile::update(db, {}));
  EXPECT_TRUE(ChannelOwnerProfile::isCreatedOnServer(db));
  EXPECT_EQ(element(ChannelOwnerProfile(db)),
            R"({"name":"channelOwnerProfile","value":{"name":"Ann","businessName":"Shop",)"
            R"("address":{"city":"Rome"}}})");
  db.run("delete from ChannelOwnerProfile");
  EXPECT_FALSE(ChannelOwnerProfile::isCreatedOnServer(db));
  EXPECT_THROW(ChannelOwnerProfile{db}, not_found);
}

}  // namespace
}  // namespace kmx::channels::data
