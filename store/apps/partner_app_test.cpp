#include "store/apps/partner_app.h"

#include <gmock/gmock.h>

#include <filesystem>

#include "runtime/json/reader.h"
#include "testing/master_db.h"

namespace kmx::data {
namespace {

TEST(PartnerApp, OwnsAFolderWhileItIsStored) {
  testing_support::TestDb db;
  const auto apps = db.folder() / "apps";
  const auto first = PartnerApp::store(db, {.appId = "a", .iconUrl = "url"});
  EXPECT_TRUE(std::filesystem::exists(apps / std::to_string(first.id)));
  const auto second = PartnerApp::store(db, {.appId = "a", .displayName = "New"});
  EXPECT_FALSE(std::filesystem::exists(apps / std::to_string(first.id)));
  EXPECT_EQ(PartnerApp::load(db, "a").displayName, "New");

  const ListRequest request{.db = db};
  EXPECT_TRUE(PartnerApp::applyChange(request, JsonReader(R"({"appId":"a","isRegistered":true})")));
  EXPECT_TRUE(PartnerApp::load(db, "a").isRegistered);
  EXPECT_TRUE(PartnerApp::remove(request, JsonReader(R"({"appId":"a"})")));
  EXPECT_FALSE(std::filesystem::exists(apps / std::to_string(second.id)));
  EXPECT_THROW(PartnerApp::load(db, "a"), not_found);
}

TEST(PartnerAppToken, LetsItsApplicationInOnce) {
  testing_support::TestDb db;
  const auto create = [&](std::int64_t time) {
    return PartnerAppToken::create(db, testing_support::crypto(), "a", time);
  };
  const auto token = create(now()), old = create(now() - 604801);
  EXPECT_EQ(token.size(), 32u);
  EXPECT_FALSE(PartnerAppToken::check(db, "b", token));
  EXPECT_TRUE(PartnerAppToken::check(db, "a", token));
  EXPECT_FALSE(PartnerAppToken::check(db, "a", token));
  EXPECT_FALSE(PartnerAppToken::check(db, "a", old));
}

}  // namespace
}  // namespace kmx::data
