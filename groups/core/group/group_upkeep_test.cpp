/*
 * Drives the engines of a small circle, Ann, Bob and Cat, through upgrades, refused requests and
 * failures of the database. The tests bring about an old or broken state with records or plain
 * SQL, then call an engine or send it a JSON request, and look at the database or at what the user
 * was shown. Messages travel between members when a test calls carry, so what another member has
 * learned is checked after it.
 */
#include <gmock/gmock.h>

#include "groups/common/record_names.h"
#include "groups/core/group/group_leaving.h"
#include "groups/core/group/group_repairs.h"
#include "groups/core/group/group_versions.h"
#include "groups/core/members/group_members.h"
#include "groups/core/news/group_update_manager.h"
#include "groups/core/news/notification_manager.h"
#include "runtime/json/reader.h"
#include "testing/groups_circle.h"
#include "testing/pictures.h"
#include "testing/sqlite.h"

namespace testing_support {
namespace {

using namespace kgx;
using database::Record;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;

// What an older program has left behind, and what seldom happens to a group.
struct GroupUpkeep : testing::Test, Circle {
  GroupUpkeep() : Circle(false, "core.membershipManager.joinPeriod=0\n") {}

  static std::string textOf(TestEngine& engine, const char* table, const std::string& key) {
    const auto record = engine->db.getRecord(groupId, table, key);
    return record && record->text() ? *record->text() : "none";
  }
  // Notes that Cat's registration id, 1003, belonged to another pin earlier; time 1 makes the
  // record an old one.
  static void wasCat(TestEngine& engine, const Pin& former) {
    auto record = Record::ofBytes(keys::registrationId(former), utils::fromUint64(1003));
    record.time = 1;
    engine->db.createRecord(groupId, tables::memberInfo, record);
  }
  // The profile service's list of the members, beside Ann and Bob.
  static void tellMembers(TestEngine& engine, const std::string& third) {
    // The group first gets the server id g, the same that the answer names. The last argument
    // completes the list, so each test decides how Cat is listed.
    engine->db.createRecord(groupId, tables::server, {keys::serverGroupId, "g"});
    const JsonObject answer(R"({"groupId":"g","members":[{"regId":1001,"pin":"2a000001"},
        {"regId":1002,"pin":"2b000002"},)" +
                            third + "]}");
    engine->membership.handleMembershipResponse("g", &answer);
  }
};

TEST_F(GroupUpkeep, ContactsAreRebuiltFromTheMembersRecords) {
  auto& db = ann->db;
  db.createRecord(groupId, tables::memberInfo, {keys::name(bob.pin), "Bob"});
  db.createRecord(groupId, tables::memberInfo,
                  Record::ofBytes(keys::avatar(bob.pin), makeJpeg(samplePixels(8, 8))));
  db.createRecord(groupId, tables::memberInfo, {keys::temporaryName(cat.pin), "Cat?"});
  db.setSpecialRecord(special_records::contactsMigration, "");

  // Renaming the table makes the read of the members fail. The request for a rebuild must survive
  // that, as the next call shows by succeeding without a new request.
  run(db.database(), "alter table KGXRecords rename to Unreadable");
  EXPECT_FALSE(ann->groups.repairs->kgxContactMigration());
  run(db.database(), "alter table Unreadable rename to KGXRecords");
  EXPECT_TRUE(ann->groups.repairs->kgxContactMigration());
  // Ann's contact comes from the self contact, Bob's name from his record and Cat's from a
  // temporary name, as she has no other.
  EXPECT_THAT(column(db.database(), "select Name from KGXContacts order by RegistrationId"),
              ElementsAre("User 2a000001", "Bob", "Cat?"));
  EXPECT_TRUE(exists(db.getKGXContact(bob.pin).value().avatar.value()));
  EXPECT_FALSE(ann->groups.repairs->kgxContactMigration());
}

TEST_F(GroupUpkeep, WhoJoinedWithoutAPinIntroducesHimselfAgain) {
  auto& db = ann->db;
  // Puts Ann back under the zero pin in her records and in her own contact, which has id 1, while
  // her profile keeps the real pin. As no rebuild is asked for, the call below goes to the repair.
  run(db.database(),
      "update KGXRecords set Key = replace(Key, '2a000001', '00000000') where TableId in (1, 3)");
  run(db.database(), "update KGXContacts set Pin = '00000000' where ContactId = 1");
  ann->groups.repairs->kgxContactMigration();
  carry();
  EXPECT_THAT(column(db.database(), "select Key from KGXRecords where Key like '%00000000%'"),
              IsEmpty());
  // Once the zero pin's admin record is deleted the group has no admin, so Ann is made one again.
  EXPECT_TRUE(group(ann).isAdmin());
  EXPECT_EQ(db.getKGXContactById(1).value().pin, ann.pin);
  EXPECT_EQ(textOf(bob, tables::memberInfo, keys::name(ann.pin)), "User 2a000001");
}

TEST_F(GroupUpkeep, ANewVersionIsToldOnce) {
  // Stores version 2 with Ann without sending it. Her program is version 3, and the step from 2 to
  // 3 also switches on the pictures in the message app.
  ann->syncSender.processRecord(groupId, tables::version,
                                {keys::serviceVersion(ann.pin), "Android-2"}, sync::OpType::Update,
                                sync::GroupSyncSender::To::Nobody);
  ann->groups.versions->updateKgxServiceVersion();
  carry();
  EXPECT_EQ(textOf(bob, tables::version, keys::serviceVersion(ann.pin)), "Android-3");
  EXPECT_EQ(textOf(bob, tables::version, keys::build(ann.pin)), "0.0.0.0");
  EXPECT_TRUE(group(ann).showThisGroupsPicturesInTheMessageApp());
  // Build and version records now match the program, so nothing more is sent.
  ann->groups.versions->updateKgxServiceVersion();
  EXPECT_TRUE(ann.sent.empty());
}

TEST_F(GroupUpkeep, AChangeThatIsRefusedInPartIsNotEchoed) {
  // Each refused member travels with a flag that Bob may change, because a request that changes
  // nothing would answer no group. The flag is turned over in every pass, as a value that already
  // holds would queue nothing.
  for (const std::string refused : {R"("name":"Mine")", R"("description":"Mine")", R"("icon":"15")",
                                    R"("allowNonAdminToInvite":true)", R"("customIcon":"/none")"}) {
    const char* flag = group(bob).ignoreUpdatesForThisGroup() ? "false" : "true";
    bob.ask(R"({"requestListChange":{"type":"group","elements":[{"uri":"kgxpim://group/1",)" +
            refused + R"(,"ignoreUpdatesForThisGroup":)" + flag + "}]}}");
    EXPECT_THAT(bob.shown.back(), HasSubstr(R"("name":"Team")"));
    EXPECT_THAT(bob.shown.back(), testing::Not(HasSubstr(refused)));
  }
}

TEST_F(GroupUpkeep, OfEachTextThatIsWritten2000CharactersAreKept) {
  const std::string kept(2000, 'x'), written = kept + 'x';
  const std::string inGroup = R"("groupUri":"kgxpim://group/1",)",
                    inList = R"("groupListUri":"kgxpim://groupList/1-Shop",)",
                    task = inList + R"("status":"Pending","priority":"Low",)";
  ann.ask(R"({"groupListStartNew":{)" + inGroup + R"("name":"Shop"}})");
  // Every entry ends in the name of a member, and the loop adds the text of 2001 characters as its
  // value. The list Shop is made beforehand for the requests that address it.
  const std::pair<const char*, std::string> requests[] = {
      {"groupCreateNew", R"("name")"},
      {"groupCreateNew", R"("name":"Other","description")"},
      {"groupConversationStart", inGroup + R"("name")"},
      {"groupListStartNew", inGroup + R"("name")"},
      {"groupListDiscuss", inList + R"("message")"},
      {"groupListItemCreateNew", task + R"("itemName")"},
      {"groupListItemCreateNew", task + R"("itemName":"milk","category")"},
      {"groupListItemCreateNew", task + R"("itemName":"milk","assignedToString")"}};
  for (const auto& [request, members] : requests) {
    ann.shown.clear();
    ann.ask(R"({")" + std::string(request) + R"(":{)" + members + ":\"" + written + "\"}}");
    EXPECT_THAT(ann.shown, testing::Contains(HasSubstr(kept))) << members;
    // The kept text is also part of the uncut one, so finding it proves little; this line shows
    // that the last character is gone.
    EXPECT_THAT(ann.shown, testing::Each(testing::Not(HasSubstr(written)))) << members;
  }
}

TEST_F(GroupUpkeep, AMemberListedWithoutPinStaysWhateverPinsHeHadBefore) {
  // One former pin sorts before Cat's 2c000003 and one after it, so the result can't hang on their
  // order.
  for (const char* former : {"1c000003", "3c000003"}) {
    wasCat(bob, Pin(former));
  }
  tellMembers(bob, R"({"regId":1003})");
  EXPECT_TRUE(bob->db.isMemberInGroup(groupId, cat.pin));
}

TEST_F(GroupUpkeep, AMemberWhosePinHasChangedIsReplaced) {
  const Pin former("2c000033");
  // Bob loses his records of Cat's present pin and gets her keys under a former one. The server
  // then lists 2c000003 for registration id 1003, upon which the former pin must go and the listed
  // one come.
  const auto key = cat->keyManager.getMemberKey(groupId, cat.pin).value();
  run(bob->db.database(), "delete from KGXRecords where Key like '2c000003%'");
  bob->keyManager.addPublicKeys(groupId, former, key.signingKey, key.encryptionKey);
  wasCat(bob, former);
  tellMembers(bob, R"({"regId":1003,"pin":"2c000003"})");
  carry();
  EXPECT_FALSE(bob->db.isMemberInGroup(groupId, former));
  EXPECT_TRUE(bob->db.isMemberInGroup(groupId, cat.pin, true));
}

TEST_F(GroupUpkeep, AnInviterWhoLeavesHandsOnTheJoinersWhoseKeysAreOnTheirWay) {
  const auto key = cat->keyManager.getMemberKey(groupId, cat.pin).value();
  utils::PinSet members;
  members.add(bob.pin);
  const Pin waiting("2d000004"), atTheRelay("2e000005");
  // Bob is still to get both joiners' keys from Ann. One message is reported as acknowledged and
  // then all are thrown away, so he can learn of the joiners only from what Ann sends on leaving.
  for (const Pin& joiner : {waiting, atTheRelay}) {
    ann->db.createRecord(groupId, tables::memberInfo, {keys::temporaryName(joiner), "Dan"});
    ann->keyManager.addPublicKeys(groupId, joiner, key.signingKey, key.encryptionKey, members,
                                  {.subtype = unsent::keyDistribution,
                                   .foreignKeyData = utils::joinIdAndPin(groupId, joiner)});
  }
  ann.report(ann.sent.at(1), yul::hvx::DeliveryInfo::Status::Acked);
  ann.sent.clear();  // lost
  ann->groups.leaving->leaveGroup(group(ann));
  carry();
  for (const Pin& joiner : {waiting, atTheRelay}) {
    EXPECT_TRUE(bob->db.isMemberInGroup(groupId, joiner));
    // Ann's temporary name for a joiner reaches Bob as the proper one.
    EXPECT_EQ(textOf(bob, tables::memberInfo, keys::name(joiner)), "Dan");
  }
  EXPECT_FALSE(bob->db.isMemberInGroup(groupId, ann.pin));
}

TEST_F(GroupUpkeep, TheServerSaysHowOftenItMayBeAsked) {
  const auto mayAsk = [&](std::int64_t hoursLater) {
    // Sets the last request so many hours back; a negative number puts it in the future.
    ann->db.setMembershipRequest(groupId, "g", utils::nowMs() - hoursLater * 3600000);
    return ann->membership.checkMembership(groupId, "g",
                                           core::MembershipManager::RequestReason::Nack);
  };
  EXPECT_FALSE(mayAsk(23));
  EXPECT_TRUE(mayAsk(25));     // it wasn't answered
  EXPECT_TRUE(mayAsk(-9999));  // by a clock that was ahead
  // The period is in seconds: 7200 are two hours, so one hour is too early and three are enough.
  // The restart shows that it is stored.
  const JsonObject answer(R"({"groupId":"g","checkPeriod":7200,"members":[]})");
  ann->membership.handleMembershipResponse("g", &answer);
  ann.restart();
  EXPECT_FALSE(mayAsk(1));
  EXPECT_TRUE(mayAsk(3));
}

TEST_F(GroupUpkeep, AContactWithAnUnreadableColumnIsStillListed) {
  // The insert gives three columns and leaves the others, the pin among them, to the table's
  // defaults.
  run(ann->db.database(),
      "insert into KGXContacts (RegistrationId, RegistrationIdTime, Name) values (7, 1, 'Eve')");
  ann.ask(R"({"requestListAll":{"type":"groupContact"}})");
  EXPECT_THAT(ann.shown.back(), HasSubstr(R"("displayName":"Eve")"));
}

// While the database refuses to change these rows of a table, named as old.
struct Refusal {
  // The trigger aborts a statement that touches a matching row; the default condition 1 matches
  // every row. Its name is fixed, so one database can hold one refusal at a time, and a test must
  // end the first before it makes the next.
  Refusal(TestEngine& engine, const std::string& change, const std::string& rows = "1")
      : db(engine->db.database()) {
    run(db, "create trigger Refuse before " + change + " when " + rows +
                " begin select raise(abort, 'no'); end");
  }
  ~Refusal() { run(db, "drop trigger Refuse"); }

  yul::db::Database& db;
};

TEST_F(GroupUpkeep, WhatTheDatabaseRefusesToDeleteStaysWhole) {
  ann.ask(R"({"groupListStartNew":{"groupUri":"kgxpim://group/1","name":"L"}})");
  {
    // If the list's metadata can't be deleted, the list's table must stay as well.
    const Refusal metadata(ann, "delete on KGXTableIndex", "old.Name = '~Metadata:Lists:L'");
    ann.ask(R"({"groupListDelete":{"groupListUri":"kgxpim://groupList/1-L"}})");
    EXPECT_TRUE(ann->db.tableExists(groupId, "Lists:L"));
  }
  const Refusal all(ann, "delete on Groups");
  ann.ask(R"({"groupDelete":{"groupUri":"kgxpim://group/1"}})");
  EXPECT_THAT(ann.shown.back(), HasSubstr(R"({"listAdd":{"type":"group",)"));
}

TEST_F(GroupUpkeep, UnseenUpdatesAreCountedByTheMarksThatAreLeft) {
  const auto unseen = [&] { return ann->notifications.getGlobalSplatCount(unread::updates); };
  for (const char* list : {"L", "M"}) {
    // Bob adds one item to each of Ann's two lists, which makes two unseen updates. The first
    // carry brings him the list that he writes to.
    ann.ask(R"({"groupListStartNew":{"groupUri":"kgxpim://group/1","name":")" + std::string(list) +
            "\"}}");
    carry();
    bob.ask(R"({"groupListItemCreateNew":{"groupListUri":"kgxpim://groupList/1-)" +
            std::string(list) + R"(","itemName":"x","status":"Pending","priority":"Normal"}})");
    carry();
  }
  ASSERT_EQ(unseen(), 2u);
  {
    // The marks can't be removed, so the count must stay at 2 instead of running ahead of the
    // database.
    const Refusal marks(ann, "delete on KGXRecords", "old.TableId = 5");
    ann.ask(R"({"groupClearSplatList":{"listUri":"kgxpim://groupList/1-L"}})");
    EXPECT_EQ(unseen(), 2u);
  }
  std::vector<data::GroupUpdateItem> items;
  ann->updates.getUpdates(groupId, items);
  // Keeps a single update from being changed, so clearing them all leaves that one: 2 becomes 1.
  const Refusal update(ann, "update on KGXRecords", "old.Key = '" + items.front().updateId + "'");
  ann.ask(R"({"groupClearSplatUpdate":{}})");
  EXPECT_EQ(unseen(), 1u);
}

TEST_F(GroupUpkeep, ACreationThatFailsHalfWayLeavesNothing) {
  // Refusing one table and then the other breaks the creation at different steps; either way the
  // one group from before must be all that is counted.
  for (const std::string table : {"KGXRecords", "Conversations"}) {
    const Refusal refusal(ann, "insert on " + table);
    ann.ask(R"({"groupCreateNew":{"name":"Other"}})");
    EXPECT_EQ(ann->db.getNumberOfGroups(), 1u) << table;
  }
}

}  // namespace
}  // namespace testing_support
