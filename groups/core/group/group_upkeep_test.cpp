#include <gmock/gmock.h>

#include "groups/common/record_names.h"
#include "groups/core/group/group_repairs.h"
#include "groups/core/group/group_versions.h"
#include "testing/groups_circle.h"
#include "testing/pictures.h"
#include "testing/sqlite.h"

namespace testing_support {
namespace {

using namespace kgx;
using database::Record;
using testing::ElementsAre;
using testing::IsEmpty;

// What an older program has left behind.
struct GroupUpkeep : testing::Test, Circle {
  GroupUpkeep() : Circle(false) {}

  static std::string textOf(TestEngine& engine, const char* table, const std::string& key) {
    const auto record = engine->db.getRecord(groupId, table, key);
    return record && record->text() ? *record->text() : "none";
  }
};

TEST_F(GroupUpkeep, ContactsAreRebuiltFromTheMembersRecords) {
  auto& db = ann->db;
  db.createRecord(groupId, tables::memberInfo, {keys::name(bob.pin), "Bob"});
  db.createRecord(groupId, tables::memberInfo,
                  Record::ofBytes(keys::avatar(bob.pin), makeJpeg(samplePixels(8, 8))));
  db.createRecord(groupId, tables::memberInfo, {keys::temporaryName(cat.pin), "Cat?"});
  db.setSpecialRecord(special_records::contactsMigration, "");

  run(db.database(), "alter table KGXRecords rename to Unreadable");
  EXPECT_FALSE(ann->groups.repairs->kgxContactMigration());
  run(db.database(), "alter table Unreadable rename to KGXRecords");
  EXPECT_TRUE(ann->groups.repairs->kgxContactMigration());
  EXPECT_THAT(column(db.database(), "select Name from KGXContacts order by RegistrationId"),
              ElementsAre("User 2a000001", "Bob", "Cat?"));
  EXPECT_TRUE(exists(db.getKGXContact(bob.pin).value().avatar.value()));
  EXPECT_FALSE(ann->groups.repairs->kgxContactMigration());
}

TEST_F(GroupUpkeep, WhoJoinedWithoutAPinIntroducesHimselfAgain) {
  auto& db = ann->db;
  run(db.database(),
      "update KGXRecords set Key = replace(Key, '2a000001', '00000000') where TableId in (1, 3)");
  run(db.database(), "update KGXContacts set Pin = '00000000' where ContactId = 1");
  ann->groups.repairs->kgxContactMigration();
  carry();
  EXPECT_THAT(column(db.database(), "select Key from KGXRecords where Key like '%00000000%'"),
              IsEmpty());
  EXPECT_TRUE(group(ann).isAdmin());
  EXPECT_EQ(db.getKGXContactById(1).value().pin, ann.pin);
  EXPECT_EQ(textOf(bob, tables::memberInfo, keys::name(ann.pin)), "User 2a000001");
}

TEST_F(GroupUpkeep, ANewVersionIsToldOnce) {
  ann->syncSender.processRecord(groupId, tables::version,
                                {keys::serviceVersion(ann.pin), "Android-2"}, sync::OpType::Update,
                                sync::GroupSyncSender::To::Nobody);
  ann->groups.versions->updateKgxServiceVersion();
  carry();
  EXPECT_EQ(textOf(bob, tables::version, keys::serviceVersion(ann.pin)), "Android-3");
  EXPECT_EQ(textOf(bob, tables::version, keys::build(ann.pin)), "0.0.0.0");
  EXPECT_TRUE(group(ann).showThisGroupsPicturesInTheMessageApp());
  ann->groups.versions->updateKgxServiceVersion();
  EXPECT_TRUE(ann.sent.empty());
}

}  // namespace
}  // namespace testing_support
