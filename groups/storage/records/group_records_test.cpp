/*
 * Runs the storage of group records against a database of its own: how values are encoded, table
 * ids, ranges, members, notifications, updates, pictures, deletion of groups and repair of
 * members. The tests of the fixture start from one group, write through the public calls, and use
 * raw SQL for states those calls don't produce, such as damaged values or fixed times. The last
 * test has no fixture: it stops a writer at chosen disk calls and compares what a reopened
 * database holds with the states before and after the transaction.
 */
#include <gmock/gmock.h>

#include <set>

#include "groups/common/text.h"
#include "groups/storage/device/member_repair.h"
#include "runtime/db/transaction.h"
#include "testing/captured_log.h"
#include "testing/disk_faults.h"
#include "testing/groups_db.h"
#include "testing/hex.h"

using namespace kgx::database;
using kgx::TableId;
using testing::ElementsAre;
using testing::IsEmpty;
using testing_support::TestGroupsDb;
using testing_support::toHex;
using yul::pin::Pin;

namespace {

std::vector<std::string> keysOf(const SharedDatabase::Records& records) {
  std::vector<std::string> keys;
  for (const auto& record : records) keys.push_back(record.key);
  return keys;
}

struct GroupRecords : testing::Test {
  // Runs after each test's body while the database is still open, so a query that ends up in
  // db.scans() fails the test that made it.
  void TearDown() override { EXPECT_THAT(db.scans(), IsEmpty()); }
  // The record is a copy, so the caller's stays as it was. A time of 0 leaves it to createRecord
  // to put in the current one; tests that depend on order or age pass small numbers instead.
  void add(Table table, Record record, std::uint64_t time = 0) {
    record.time = time;
    EXPECT_TRUE(db->createRecord(group, table, record)) << record.key;
  }
  // A member is two records: one in GroupMembers under the PIN, and one in MemberInfo under the
  // PIN and "/R" that holds the registration id as bytes. KnowsTheMembers leaves out the second to
  // get a member without an id.
  void addMember(const Pin& pin, std::int64_t registrationId) {
    add(TableId::GroupMembers, Record(pin.text(), "key"));
    add(TableId::MemberInfo,
        Record::ofBytes(pin.text() + "/R", kgx::utils::fromUint64(registrationId)));
  }

  // Declared before the database, so it is there when that opens and is destroyed after it.
  const testing_support::CapturedLog quiet{0};
  TestGroupsDb db;
  // Needs db, so it must stay below it. This is the first group made, and
  // DeletingAGroupLeavesNothingOfIt writes its id as 1 in events and SQL.
  const std::uint32_t group = db.addGroup("Climbers~1234567");
};

TEST_F(GroupRecords, ValuesAreStoredWithTheirKind) {
  // The first byte tells the kind: 04 for text, 05 for bytes, 0a for no value. So "abc" becomes 04
  // 61 62 63, and an empty text, which is 04 alone, stays different from a record without a value.
  const std::pair<Record, const char*> cases[] = {{Record("k", "abc"), "04 61 62 63"},
                                                  {Record("k", ""), "04"},
                                                  {Record("k"), "0a"},
                                                  {Record::ofBytes("k", "\1"), "05 01"},
                                                  {Record::ofBytes("k", ""), "05"}};
  for (const auto& [record, bytes] : cases) {
    EXPECT_EQ(toHex(record.encodeValue()), bytes);
    Record read("k");
    read.decodeValue(record.encodeValue());
    EXPECT_EQ(read, record);
  }
  // An empty value lacks even the byte for its kind, and 6 is a kind that decodeValue doesn't
  // accept. Both must throw rather than leave a record that looks empty.
  for (const char* bad : {"", "\6"}) {
    EXPECT_THROW(Record("k").decodeValue(bad), yul::db::db_error);
  }
  EXPECT_EQ(Record::decodeText("\4abc"), "abc");
  EXPECT_EQ(Record::decodeText("\5abc"), std::nullopt);

  // The user signs what has no author; a time is given to what has none.
  Record mine("mine", "text"), theirs("theirs", "text");
  // With a creator named, createRecord must not put the user's registration id 10 on the record,
  // as it does on mine. The user's PIN still becomes its author.
  theirs.pinCreator = Pin("b");
  theirs.expiry = 9;
  db->createRecord(group, "Server", mine);
  db->createRecord(group, "Server", theirs);
  // The time is written back into the caller's record, not just into the database. The comparison
  // leaves ten seconds for a slow machine.
  EXPECT_NEAR(mine.time, kgx::utils::nowMs(), 10000);
  const auto read = db->getRecord(group, "Server", "theirs").value();
  EXPECT_EQ(read.pinAuthor, Pin("a"));
  EXPECT_EQ(read.creatorRegistrationId, 0);
  EXPECT_EQ(read.expiry, 9u);
  EXPECT_EQ(db->getRecord(group, "Server", "mine")->creatorRegistrationId, 10);

  mine.setText("new");
  EXPECT_FALSE(db->createRecord(group, "Server", mine));  // is there
  EXPECT_TRUE(db->updateRecord(group, "Server", mine));
  EXPECT_EQ(*db->getRecord(group, "Server", "mine")->text(), "new");
  EXPECT_TRUE(db->deleteRecord(group, "Server", "mine"));
  EXPECT_FALSE(db->hasRecord(group, "Server", "mine"));
  // Writing a record doesn't make its table; an unknown name is refused.
  EXPECT_FALSE(db->createRecord(group, "missing", mine));
}

TEST_F(GroupRecords, TablesGetIdsOfTheirOwn) {
  EXPECT_EQ(db->getTableId(group, "~Admin"), 3u);
  EXPECT_EQ(db->getTableId(group, "StatusMessage"), 100u);  // the first that is free
  // Taken before the new tables, so that the checks below don't depend on how many tables a group
  // starts with. Creating IM:chat uses up two ids, last + 1 for itself and last + 2 for its
  // metadata table.
  const auto last = std::stoul(db.value("select max(TableId) from KGXTableIndex"));
  EXPECT_EQ(db->createTable(group, "IM:chat"), last + 1);
  EXPECT_EQ(db->getTableId(group, "~Metadata:IM:chat"), last + 2);
  // 0 means that no table was made: the name is taken, be it by a table added just now or by one
  // the group had from the start.
  EXPECT_EQ(db->createTable(group, "IM:chat"), 0u);
  EXPECT_EQ(db->createTable(group, "MemberInfo"), 0u);

  SharedDatabase::TableNames found;
  db->createTable(group, "IM_x");
  // The underscore must stand for itself. As a wildcard of SQL's LIKE it would match the colon
  // too, and IM:chat would be found along with IM_x.
  EXPECT_TRUE(db->findTablesLike(group, "IM_", found));
  EXPECT_THAT(found, ElementsAre(std::pair<std::string, std::uint32_t>("IM_x", last + 3)));

  // Added against the order of their times, so that getKeys can't pass by answering in order of
  // insertion.
  add("IM:chat", Record("b", "2"), 20);
  add("IM:chat", Record("a", "1"), 10);
  EXPECT_THAT(db->getTable(group, "IM:chat")->getKeys(), ElementsAre("a", "b"));
  // The time is an exclusive bound: a, which has exactly 10, is left out.
  EXPECT_THAT(db->getTable(group, "IM:chat", 10)->getKeys(), ElementsAre("b"));
  // A key that isn't there is passed over, so two keys give one record and no failure.
  EXPECT_EQ(db->getTable(group, "IM:chat")->getRecords({"b", "x"}).size(), 1u);
  EXPECT_EQ(*db->getTable(group, "IM:chat")->findRecord("b")->text(), "2");
  EXPECT_TRUE(db->deleteGroupTable(group, "IM:chat"));
  EXPECT_EQ(db->getTableId(group, "IM:chat"), 0u);
  EXPECT_FALSE(db->getTable(group, "IM:chat"));
}

// The id of a table that was made in a transaction goes with it, and is the next table's.
TEST_F(GroupRecords, ForgetsTablesThatWereRolledBack) {
  std::uint32_t lost;
  {
    // The scope ends without a commit, so the destructor rolls back what was done in it.
    yul::db::Transaction transaction(db->database());
    lost = db->createTable(group, "lost");
    EXPECT_NE(lost, 0u);
  }
  // An id remembered beyond the rollback would be harmful: the table other gets the same number
  // next, and records meant for lost would then land in it.
  EXPECT_EQ(db->getTableId(group, "lost"), 0u);
  EXPECT_EQ(db->createTable(group, "other"), lost);
  EXPECT_EQ(db->getTableId(group, "lost"), 0u);
  {
    // The reverse case: a deletion that is rolled back must leave the table to be found under its
    // old id.
    yul::db::Transaction transaction(db->database());
    EXPECT_TRUE(db->deleteGroupTable(group, "other"));
  }
  EXPECT_EQ(db->getTableId(group, "other"), lost);
}

TEST_F(GroupRecords, RangesKeepWhatIsNextToTheirAnchor) {
  for (int i = 1; i <= 9; ++i) add("Cal:", Record("k" + std::to_string(i), ""), i);
  // The limit keeps the records nearest to the anchor, and oldestFirst just turns the answer
  // round. After k3 with a limit of 2 that is k4 and k5 either way, never k9 and k8. Without an
  // anchor the newest are kept, and the anchors themselves are left out.
  const struct {
    SharedDatabase::Range range;
    std::vector<std::string> keys;
  } cases[] = {
      {{.limit = 3}, {"k9", "k8", "k7"}},
      {{.oldestFirst = true, .limit = 3}, {"k7", "k8", "k9"}},
      {{.oldestFirst = true, .after = "k3", .limit = 2}, {"k4", "k5"}},
      {{.after = "k3", .limit = 2}, {"k5", "k4"}},
      {{.before = "k3", .limit = 1}, {"k2"}},
      {{.oldestFirst = true, .after = "k6", .before = "k9"}, {"k7", "k8"}},
  };
  for (const auto& c : cases) {
    SharedDatabase::Records records;
    EXPECT_TRUE(db->getRecordsInRange(group, "Cal:", c.range, records));
    EXPECT_EQ(keysOf(records), c.keys);
  }
  SharedDatabase::Records none;
  // An anchor that doesn't exist is a failure; it isn't taken for a range without that end.
  EXPECT_FALSE(db->getRecordsInRange(group, "Cal:", {.after = "missing"}, none));
  // The two bounds differ. Older than 4 means k1 to k3, so k4 stays, whereas the next call with 7
  // takes k7 as well: k4 to k7 are four. That leaves k8 and k9. The id 999 belongs to no table
  // here and does no harm.
  EXPECT_EQ(db->deleteRecordsOlderThan(group, {db->getTableId(group, "Cal:"), 999}, 4), 3u);
  EXPECT_EQ(db->deleteExpiredRecords(group, "Cal:", 7), 4u);
  EXPECT_TRUE(db->getRecords(group, "Cal:", {"k1", "k9"}, none));
  EXPECT_THAT(keysOf(none), ElementsAre("k9"));

  // One bad record never stops a list.
  db.run("update KGXRecords set Value = x'06' where Key = 'k8'");
  add("Cal:", Record("k0", ""));
  db.run("update KGXRecords set PinAuthor = 'x' where Key = 'k0'");
  // Emptied because it still holds k9 from the call before, which would hide a list that came back
  // empty.
  none.clear();
  EXPECT_TRUE(db->getRecords(group, "Cal:", none));
  EXPECT_THAT(keysOf(none), ElementsAre("k9"));
}

TEST_F(GroupRecords, KnowsTheMembers) {
  addMember(Pin("a"), 10);
  addMember(Pin("b"), 11);
  add(TableId::GroupMembers, Record("0000000c", "key"));  // without a registration id
  for (const char* bad : {"00000000", "nobody"}) add(TableId::GroupMembers, Record(bad, "key"));
  // Of the three admin records one counts: 0000000d isn't a member, and "nobody" isn't a PIN.
  for (const char* admin : {"0000000b", "0000000d", "nobody"}) {
    add(TableId::Admin, Record(std::string(".Admin-") + admin, ""));
  }
  EXPECT_EQ(db->getNumAdmins(group), 1);
  EXPECT_TRUE(db->isMemberAdmin(group, Pin("b")));
  EXPECT_TRUE(db->isMemberInGroup(group, Pin("c")));
  // The last argument asks for a registration id as well, which c doesn't have.
  EXPECT_FALSE(db->isMemberInGroup(group, Pin("c"), true));
  // The empty PIN is no member, even with the record 00000000 in the table.
  EXPECT_FALSE(db->isMemberInGroup(group, Pin()));
  EXPECT_TRUE(db->isMemberInAnyGroup(Pin("c")));
  kgx::utils::PinSet pins;
  // With false the user's own PIN is left out. c is listed here without a registration id, while
  // listMembers below drops c and includes the user.
  EXPECT_TRUE(db->listGroupMemberPins(group, pins, false));
  EXPECT_THAT(pins.pins(), ElementsAre(Pin("b"), Pin("c")));
  kgx::utils::MemberSet members;
  EXPECT_TRUE(db->listMembers(group, members));
  EXPECT_THAT(members.members(),
              ElementsAre(kgx::utils::Member{10, Pin("a")}, kgx::utils::Member{11, Pin("b")}));
  EXPECT_EQ(db->findPinByRegistrationId(group, 11), Pin("b"));
  EXPECT_EQ(db->getRegistrationIdFromPin(group, Pin("b")), 11);

  // The name under "/T" serves as long as there is none under "/N"; once that is added, it wins.
  add(TableId::MemberInfo, Record("0000000b/T", "guest"));
  EXPECT_EQ(db->getContactNameFromPinOrNothing(group, Pin("b")), "guest");
  add(TableId::MemberInfo, Record("0000000b/N", "Bob"));
  EXPECT_EQ(db->getContactNameFromPinOrNothing(group, Pin("b")), "Bob");

  const auto other = db.addGroup("Divers~1234567");
  db->createRecord(other, TableId::MemberInfo,
                   Record::ofBytes("0000000e/R", kgx::utils::fromUint64(11)));
  // Both records for id 11 may have been written within the same millisecond. Moving this group's
  // on by one makes 0000000e the later holder beyond doubt.
  db.run("update KGXRecords set Time = Time + 1 where GroupId = " + std::to_string(other));
  std::vector<kgx::database::SharedDatabase::RegistrationIdInfo> infos;
  ASSERT_TRUE(db->getRegistrationIdInfo(infos));
  ASSERT_EQ(infos.size(), 2u);
  EXPECT_EQ(infos[1].registrationId, 11);
  EXPECT_EQ(infos[1].pin, Pin("e"));  // where it was seen last
}

TEST_F(GroupRecords, NamesContacts) {
  EXPECT_EQ(db->getContactURI(7, Pin("2a00b1c3")).getValue(), "2A00B1C3-7");
  addMember(Pin("b"), 11);
  Record record("r");
  record.pinCreator = Pin("b");
  // Without a registration id the creator is named by PIN as a member of this group, so the
  // group's id becomes the URI's sub id.
  EXPECT_EQ(db->getCreatorUri(group, record).getSubId(), group);
  record.creatorRegistrationId = 11;  // makes a contact for whoever comes later
  const auto uri = db->getCreatorUri(group, record);
  EXPECT_EQ(uri, db->getContactURI(11));
  EXPECT_EQ(db->getKGXContact(std::int64_t{11})->registrationIdTime, 3u);
}

TEST_F(GroupRecords, MarksWhatIsUnread) {
  // One URI begins with the text of the other, so the checks below can tell a child such as shop +
  // "/COMMENT" from a neighbour that merely shares a prefix.
  const std::string shop = "kgxpim://groupList/Shop", shopping = "kgxpim://groupList/Shopping";
  for (const auto& uri : {shop, shop + "/COMMENT", shopping}) {
    EXPECT_TRUE(db->addNotification(uri, group, true));
  }
  EXPECT_TRUE(db->hasGroupListNotifications(group));
  EXPECT_FALSE(db->hasGroupPictureNotifications(group));
  EXPECT_FALSE(db->hasGroupCalendarNotifications(group));
  EXPECT_TRUE(db->hasGroupNotifications(std::nullopt, "/COMMENT"));
  EXPECT_FALSE(db->hasGroupNotifications("kgxpim://groupList/", std::nullopt));  // no such key

  EXPECT_EQ(db->setUnseenUpdatesContributor(group, shop, true), 1u);
  EXPECT_EQ(db->getUnseenUpdatesContributorCount(group, shop, false), 2u);
  EXPECT_EQ(db->getUnseenUpdatesContributorCount(group, shop, true), 4u);
  // Clearing reaches shop and its comment but not shopping. Repeating it answers 0, since nothing
  // is left to change.
  EXPECT_EQ(db->setUnseenUpdatesContributor(group, shop, false), 2u);
  EXPECT_EQ(db->setUnseenUpdatesContributor(group, shop, false), 0u);
  EXPECT_FALSE(db->isNotificationUnseen(group, shop));
  EXPECT_TRUE(db->isNotificationUnseen(group, shopping));
  EXPECT_EQ(db->getUnseenUpdatesContributorCount(0, "", false), 2u);

  db->markNotificationsSeen(group, shop, true, true);
  EXPECT_FALSE(db->hasGroupListNotifications(group));
  EXPECT_TRUE(db->getNotification(shop, group));  // seen, but there
  // Keys are compared with case, so this spelling deletes nothing.
  EXPECT_FALSE(db->deleteNotification("KGXPIM://groupList/shop", group));
  EXPECT_TRUE(db->deleteNotification(shop, group));
  // With the third argument the key serves as a prefix. The slash at its end is what keeps
  // shopping from being deleted too.
  EXPECT_TRUE(db->deleteNotification(shop + "/", group, ""));
  EXPECT_THAT(db.column("select Key from KGXRecords where TableId = 5"), ElementsAre(shopping));
}

TEST_F(GroupRecords, ListsUpdates) {
  using Type = kgx::data::GroupUpdateType;
  EXPECT_EQ(db->getLatestGroupUpdateTimestamp(group), 0u);
  // While there are no updates, the time of joining answers for the latest one; before it is set,
  // that is 0.
  db->setSelfJoinTimeForGroup(group);
  EXPECT_NE(db->getLatestGroupUpdateTimestamp(group), 0u);
  for (int i = 1; i <= 3; ++i) {
    kgx::data::GroupUpdateItem item{.groupId = group, .updateId = "u" + std::to_string(i)};
    item.timestamp = i;
    item.updateType = Type::ListItemNew;
    item.contactPin = Pin("b");
    item.itemId = "item";
    item.name = "Shop";
    EXPECT_TRUE(db->addUpdate(group, item));
    // addUpdate stores the current time, and three quick calls may share a millisecond. Ranges go
    // by the record's time, so it is set to 1, 2 and 3 here.
    db.run("update KGXRecords set Time = " + std::to_string(i) + " where Key = '" + item.updateId +
           "'");
  }
  DatabaseManager::Updates items;
  // The answer is a time, not a count: u3 and u2 are read, and the older of them has 2.
  EXPECT_EQ(db->getGroupUpdates(group, {.limit = 2}, items), 2u);
  ASSERT_EQ(items.size(), 2u);
  EXPECT_EQ(items[0].updateId, "u3");
  EXPECT_EQ(items[0].itemId, "item");
  EXPECT_EQ(items[0].nameResolver(group, items[0].contactPin), "name of 0000000b");
  items[1].isUnread = false;
  EXPECT_TRUE(db->updateGroupUpdateItem(group, items[1]));
  EXPECT_EQ(db->getLatestGroupUpdateTimestamp(group), 3u);
  // Group 0 stands for all groups, and the answer is then the newest time, 3. The items are
  // appended to the two already there, which makes five.
  EXPECT_EQ(db->getGroupUpdates(0, {}, items), 3u);
  EXPECT_EQ(items.size(), 5u);
  EXPECT_TRUE(db->getGroupUpdatesById(group, {"u2", "missing"}, items));
  EXPECT_EQ(items.back().updateId, "u2");
  EXPECT_EQ(db->getUpdateCount(group), 3u);
}

TEST_F(GroupRecords, ListsPictures) {
  const auto now = kgx::utils::nowMs();
  for (const char* time : {"3", "1", "2", "4"}) {
    add("PHOTOS:P", Record::ofBytes(time, "jpeg"), std::stoi(time));
    if (*time == '4') continue;  // has no caption yet
    Record caption(time, std::string("caption ") + time);
    // An expired caption removes its picture from getAllPictures and sends a delete event. Picture
    // 4, without a caption, is left out as well, so 1 and 3 remain.
    if (*time == '2') caption.expiry = now - 1;
    add("PHOTOS:C", caption);
  }
  add("PHOTOS:O", Record("1", "file"));
  add("#PHOTOS:M", Record("1", "chat"));
  add("#PHOTO:FAVORITES", Record("3"));

  DatabaseManager::Pictures pictures, some, bare;
  EXPECT_TRUE(db->getAllPictures(group, pictures));
  ASSERT_EQ(pictures.size(), 2u);
  EXPECT_EQ(pictures[0].caption, "caption 1");
  EXPECT_EQ(pictures[0].fileId, "file");
  EXPECT_EQ(pictures[0].conversation, "chat");
  EXPECT_TRUE(pictures[1].favorite);
  EXPECT_EQ(db.events.back(), "delete " + kgx::utils::makeGroupPictureUri(group, 2));
  db->getPictures(group, {3}, some);
  ASSERT_EQ(some.size(), 1u);
  EXPECT_EQ(some[0].caption, "caption 3");
  db->listAllPictures(group, bare);
  // The bare list doesn't look at captions, so pictures 2 and 4 are in it too.
  EXPECT_EQ(bare.size(), 4u);

  DatabaseManager::Timestamps old;
  EXPECT_TRUE(db->getOldPicturesIfAtLimit(group, old, 2));
  EXPECT_THAT(old, ElementsAre(1, 2));
  SharedDatabase::Records links;
  // The link was stored with the current time, so the 2 is compared with the picture that the key
  // names, not with the time of the record.
  EXPECT_TRUE(db->getChatPictureRecords(links, group, "chat", {.before = 2}));
  EXPECT_THAT(keysOf(links), ElementsAre("1"));

  EXPECT_FALSE(db->findLastCommentTimestamp(group, 1));
  db->createTable(group, "PHOTOS:K:1");
  add("PHOTOS:K:1", Record("c1", "nice"), 8);
  add("PHOTOS:K:1", Record("c2", "very"), 9);
  EXPECT_EQ(db->findLastCommentTimestamp(group, 1)->text, "very");
}

TEST_F(GroupRecords, DeletingAGroupLeavesNothingOfIt) {
  const auto kept = db.addGroup("Divers~1234567");
  addMember(Pin("b"), 11);
  addMember(Pin("c"), 12);
  // These calls put something into the tables that are checked at the end; for MemberRepair,
  // constructing the object is enough to write its row.
  db->addConversation(group, "chat", "1");
  db->setMembershipRequest(group, "server", 1);
  db->setGroupMemberQuestionable(group, Pin("b"), true, 1);
  kgx::data::MemberRepair(*db, group, {{11, "b"}});
  for (const std::string table : {"MembershipRequests", "MemberRepair"}) {
    // The trigger makes the deletion fail at this table. The member's record must then still be
    // there, which shows that the whole deletion was rolled back.
    db.run("create trigger Refusal before delete on " + table +
           " begin select raise(abort, 'no'); end");
    EXPECT_FALSE(db->deleteGroup(*db->readGroup(group), false)) << table;
    ASSERT_TRUE(db->hasGroupMemberRecord(group, Pin("b"))) << table;
    db.run("drop trigger Refusal");
  }
  db.events.clear();
  // With true the members are told as well. ElementsAre also fixes the order: kicks first, then
  // the removal, then the messages.
  EXPECT_TRUE(db->deleteGroup(*db->readGroup(group), true));
  EXPECT_THAT(db.events, ElementsAre("kick 0000000b from 1", "kick 0000000c from 1",
                                     "removed kgxpim://group/1", "erase messages of 1"));
  EXPECT_FALSE(db->readGroup(group));
  for (const char* table : {"KGXRecords", "KGXTableIndex", "Conversations", "MembershipRequests",
                            "QuestionableGroupMembers", "MemberRepair"}) {
    EXPECT_THAT(db.column("select 1 from " + std::string(table) + " where GroupId = 1"), IsEmpty())
        << table;
  }
  EXPECT_EQ(db->getGroup("Divers~1234567")->id(), kept);
  EXPECT_FALSE(db->createGroupFromUniqueName("Divers~1234567", "", 0));  // taken
  EXPECT_FALSE(db->createGroupFromUniqueName("~1234567", "", 0));        // has no name
  // Six letters of the name, the tilde and seven more characters make 14.
  EXPECT_EQ(db->createGroupAndGenerateUniqueName("Divers", "")->uniqueName().size(), 14u);
}

TEST_F(GroupRecords, RepairsMembersAcrossRestarts) {
  using kgx::data::MemberRepair;
  // Entries whose PIN is zero or unreadable are dropped at once. The others keep their text as
  // given, so "B" must later match the record 0000000b.
  MemberRepair(*db, group, {{1, "B"}, {-2, "c"}, {3, "00000000"}, {4, "nobody"}});
  EXPECT_EQ(db.value("select MemberRepairData from MemberRepair"),
            R"({"members":[{"rid":1,"pin":"B"},{"rid":-2,"pin":"c"}],"pins":[]})");
  // Rows with broken JSON or without members must not keep loadAll from reading the good one.
  db.run("insert into MemberRepair values (98, '{\"members\"'), (99, '{}')");
  auto entries = MemberRepair::loadAll(*db);
  ASSERT_EQ(entries.size(), 1u);
  EXPECT_EQ(entries[0].members()[1].registrationId, -2);
  entries[0].addDestination(*db, Pin("d"));
  add(TableId::GroupMembers, Record("0000000b", "key"));
  // False means that somebody is still missing. b is found and taken off the list in the database
  // too, as the reload shows; once c is there, the answer is true and the row is gone.
  EXPECT_FALSE(entries[0].checkMembers(*db));
  entries = MemberRepair::loadAll(*db);
  EXPECT_THAT(entries.at(0).members(), ElementsAre(MemberRepair::Member{-2, "c"}));
  EXPECT_THAT(entries[0].destinations().pins(), ElementsAre(Pin("d")));
  add(TableId::GroupMembers, Record("0000000c", "key"));
  EXPECT_TRUE(entries[0].checkMembers(*db));
  EXPECT_TRUE(MemberRepair::loadAll(*db).empty());
}

// Wherever the process dies, what one transaction wrote is there whole, or not at all.
TEST(GroupTransactions, SurviveAKillWhole) {
  namespace fs = std::filesystem;
  const testing_support::CapturedLog quiet(0);
  // Must come before the database is made for its temporary folder to lie in memory, as each round
  // copies the file anew.
  setenv("TMPDIR", "/dev/shm", 1);
  TestGroupsDb db;
  const std::uint32_t group = db.addGroup("Climbers~1234567");
  // Closed so that the file is complete when it is copied, since each round starts from that copy.
  db.close();
  const auto file = db.options.file, copy = db.folder() / "first.db";
  fs::copy(file, copy);
  const auto counts = [&] {
    return db.column(
        "select (select count(*) from Groups) || ' ' || (select count(*) from KGXTableIndex) || "
        "' ' || (select count(*) from KGXRecords) || ' ' || (select count(*) from ChatData)");
  };
  std::set<std::vector<std::string>> seen;
  // Restores the first state, runs the transaction until the given disk call kills it, then
  // reopens the file, notes the counts and answers how many calls were made. The database is
  // closed at the end so that the next round can replace its file.
  const auto writeUntil = [&](int call) {
    fs::copy(copy, file, fs::copy_options::overwrite_existing);
    const int calls = testing_support::withDiskFault(testing_support::DiskFault::Kill, call, [&] {
      db.reopen();
      yul::db::Transaction transaction(db->database());
      db->createTable(group, "IM:chat");
      db->addConversation(group, "chat", "1");
      // A hundred writes with 1000 bytes each spread the transaction over many disk calls, and so
      // over many places to die.
      for (int i = 0; i < 50; ++i) {
        const std::string key = std::to_string(i), bytes(1000, 'x');
        db->createRecord(group, "IM:chat", Record::ofBytes(key, bytes));
        db->writeChatRecord({.convId = 1, .key = key, .type = 2, .contextData = bytes}, false);
      }
      transaction.commit();
    });
    db.reopen();
    EXPECT_FALSE(db->database().created());
    EXPECT_EQ(db.value("pragma integrity_check"), "ok");
    seen.insert(counts());
    db.close();
    return calls;
  };
  // A number that is never reached lets the transaction finish and tells how many calls there are
  // to try.
  const int calls = writeUntil(std::numeric_limits<int>::max());
  ASSERT_GT(calls, 10);
  // All calls are alike in the long middle, so that fewer of them do.
  for (int call = 0; call < calls; call += 1 + std::min(call, calls - call) / 8) writeUntil(call);
  // Just two states may ever be seen, and both must be: nothing written, or everything. The 21
  // tables are the first 19, IM:chat and its metadata table.
  EXPECT_THAT(seen, ElementsAre(ElementsAre("1 19 0 0"), ElementsAre("1 21 50 50")));
}

}  // namespace
