/*
 * Checks on real SQLite files how the groups database is created, brought up to date, rebuilt,
 * erased and reopened. TestGroupsDb opens it with the current scripts, and `reopen` goes through
 * the whole opening again, so what is compared before and after has been through the file. For old
 * data, a database is built at the same path with a shortened list of scripts, filled with SQL
 * that fits its old tables, and then opened with the full list. The SQL of each version is also
 * held fast by a hash.
 */
#include <gmock/gmock.h>

#include <fstream>

#include "groups/common/constants.h"
#include "groups/storage/groups_scripts.h"
#include "runtime/db/errors.h"
#include "testing/captured_log.h"
#include "testing/groups_db.h"
#include "testing/sqlite.h"

using testing::ElementsAre;
using testing::IsEmpty;
using testing_support::column;
using testing_support::run;
using testing_support::TestGroupsDb;

namespace {

// Value is a blob column that holds text here; the cast gives text whichever way a value was
// stored.
constexpr const char* specialRecords =
    "select Key || '=' || cast(Value as text) from SpecialRecords order by Key";

TEST(GroupsSchema, OpensUnchangedAgainPlainAndEncrypted) {
  for (const std::string key : {"", "secret"}) {
    TestGroupsDb db(key);
    EXPECT_EQ(db->database().userVersion(), 20);
    EXPECT_EQ(db->database().file().extension(), key.empty() ? ".db" : ".enc");
    // What the twenty scripts leave behind in a new file. UpgradeChatExpiry and
    // FixCorruptedRecords are written on the way and deleted by the last script, and the migration
    // flag has the second of its two texts, which replaced the first.
    EXPECT_THAT(
        db.column(specialRecords),
        ElementsAre("ForceChatResort=true",
                    "KGXContactsTableMigrationFlag=Migration Flag for KGXContacts Table (2)",
                    "UpgradeChatsTable=0", "UpgradeConvTtl=true",
                    "UpgradeConversationsMessages=true"));
    const auto id = db.addGroup("Climbers~1234567");
    // The SQL text itself is compared, so a rebuild has to arrive at the same statements, not just
    // at tables that work alike.
    const auto schema = db.column("select sql from sqlite_master order by name");

    // The first round opens the file as it is. The second puts an empty mark file beside it; the
    // stream is a temporary, so it is closed before the reopening. The group has to survive the
    // rebuild, and `created` has to stay false, since the database isn't a new one.
    for (const bool isMarked : {false, true}) {  // as damaged: then it is built anew
      if (isMarked) std::ofstream(yul::db::damageMark(db->database().file()));
      db.reopen();
      EXPECT_FALSE(db->database().created());
      EXPECT_EQ(db.column("select sql from sqlite_master order by name"), schema);
      EXPECT_EQ(db->readGroupDisplayName(id), "Climbers");
      EXPECT_THAT(db.column("pragma foreign_key_check"), IsEmpty());
    }
  }
}

// One hash for each change, in order. Even an altered space in an old script gives another hash. A
// new script adds its hash at the end and leaves the others as they are.
TEST(GroupsSchema, KeepsTheScriptsOfItsReleases) {
  EXPECT_THAT(
      testing_support::schemaHashes(kgx::database::groupsScripts()),
      ElementsAre(
          "2221a4739e09a7a3545a7f64478a497c42f8e624", "1afae9a96a1df5b22f75d3e0394cb3900fafd2c2",
          "0efef72589425f4598a3eed1b898ec730410b3d6", "525fe8575ed06586be9dd32a5aea6c6a41a74ff7",
          "f847cdfcd10202e4cf003e315a5dd80144a87adf", "e23ef1088c08310e274b6d45b921ae425883fdb0",
          "c8567746b801bec2fe1244cf291c5c6d596569e7", "b93a290cc8b0318fd3bdde76d03a1958e1343cf1",
          "812ecca738da30b2ee1d157dd6acad3509fe4940", "93e7c5733af21d2c71b9827441f4fe7b1e3a24c5",
          "6c30e02aed16cbf671e978f444777e2a71d6d7dc", "dd028057253c57b600a2d464e687eb675b237076",
          "f9bfcd3a2cc212a4dc2aba999c1dc9de20da7f10", "2b6ce41deea0d8f2cb3b2bf79a4bee8405001c67",
          "b46f549e09e7687d5b6db1addbee756206684cb6", "978adf9ba1f626800bc5ec463078f1319775c4fd",
          "68de2f3ff7487b0ec7403b5ccf88c692d018eacb", "ca33febac1793f5a213d374d3d278d1a47fafa43",
          "05c954b60aef1b3b8c364e315bd9a9a4702ee0ff", "d6a39f28395b56ded601a50e045d318574184f9a"));
}

// A file of version 12 with what the later scripts turn into something else.
TEST(GroupsSchema, BringsOldDataAlong) {
  // Opened just to learn the path. The file must be closed and gone before an old version is built
  // in its place.
  TestGroupsDb db;
  const auto file = db.options.file;
  db.close();
  std::filesystem::remove(file);
  {
    // This file stops short of the change that deletes '.Hide' records, so that change runs over
    // these rows at the next opening. The end of the block closes the database before then.
    yul::db::Database old(testing_support::sqlite(), file, kgx::database::groupsScripts().first(10),
                          {});
    // chat was hidden at 50, and the message with the same TimeReceived, 3, is from 40, so chat
    // stays hidden. old has no #CHATORDER table, so no message is found for it and its '.Hide'
    // record is deleted.
    run(old, R"sql(
insert into KGXTableIndex values (7, 100, 'IM:chat'), (7, 101, '#IM:chat'),
  (7, 102, '#CHATORDER:chat'), (7, 103, 'IM:old'), (7, 104, '#IM:old');
insert into KGXRecords values (7, 101, 50, 3, 0, '', '', '.Hide', x'04'),
  (7, 102, 40, 3, 0, '', '', 'message', x'04'), (7, 104, 50, 3, 0, '', '', '.Hide', x'04');)sql");
  }
  {
    // Stops just before UnsentMessages is split in two and ConvLabels is renamed, so the rows
    // below still fit the old columns.
    yul::db::Database old(testing_support::sqlite(), file, kgx::database::groupsScripts().first(13),
                          {});
    EXPECT_THAT(column(old, "select TableId from KGXRecords where Key = '.Hide'"),
                ElementsAre("101"));  // nothing came after it was hidden
    // The labels 2 and 1 are crossed: chat becomes conversation 1 and old conversation 2, so the
    // new label of each is the old one of the other. Labels are unique, so giving chat its 1
    // directly would collide with old.
    run(old, R"sql(
insert into ConvLabels values (7, 'chat', '2'), (7, 'old', '1'), (7, 'new', 'conversation 1');
insert into GroupInvitations (GroupName, GroupDescription, InviterPin, InvitationId, InviterName,
  SharedSecretHint, GroupIconIndex, Reinvite, Invitee, TimeStamp)
  values ('g', '', '0000000b', 77, 'Bob', '', 0, 0, '', 1);)sql");
    int count = 0;
    // Type, state, last send time and expiry, chosen to reach different branches of the
    // conversion. The ids 1 to 6 follow this order.
    for (const char* message :
         {"'KGXK', 'Sent', 1000, null", "'proxy', 'Sent', 1000, 5", "'KGXD', 'LocalFail', 1000, 5",
          "'KGXD', 'Deleted', 1000, 5", "'KGXD', 'Acked', 1000, 5", "'CURL', 'Acked', 1000, 5"}) {
      const std::string id = std::to_string(++count);
      run(old,
          "insert into UnsentMessages (MessageId, Message, SendRetryCounter, "
          "NoDeliveryConfirmation, MessageType, State, PreviousSendTime, MessageExpiry) values (" +
              id + ", 'm" + id + "', 0, 0, " + message + ")");
    }
  }

  db.reopen();
  EXPECT_FALSE(db->database().created());
  // 1 had no expiry and gets 1000 + 2419200000; as a sent KGXK it is next due at 1000 + 7200000. 4
  // was Deleted and isn't carried over. 5, an acknowledged KGXD, waits 86400000, while an
  // acknowledged CURL has no branch of its own and falls to 0.
  EXPECT_THAT(db.column("select MessageType || ' ' || NextSendTime || ' ' || MessageExpiry || ' ' "
                        "|| Message from UnsentMessages join UnsentMessagesData "
                        "using (UnsentMessagesRowId) order by MessageId"),
              ElementsAre("KGXK 7201000 2419201000 m1", "proxy 901000 5 m2", "KGXD 121000 5 m3",
                          "KGXD 86401000 5 m5", "CURL 0 5 m6"));
  EXPECT_THAT(db.column("select ConversationId || Name || Label from Conversations order by 1"),
              ElementsAre("1chat1", "2old2", "3new3"));
  // 77 is looked up as a row id. The rebuild of the table copies InvitationId into the new
  // InvitationRowId, so the invitation is found under its old number.
  EXPECT_EQ(db->getGroupInvitationById(77).value().inviterName, "Bob");
  EXPECT_THAT(db.column("pragma foreign_key_check"), IsEmpty());

  // Five messages were carried over, so four rows of data show that deleting one takes its data
  // along.
  db->deleteUnsentMessage("KGXK", 1);
  EXPECT_EQ(db.value("select count(*) from UnsentMessagesData"), "4");
}

TEST(GroupsSchema, ErasesAndStartsAgain) {
  TestGroupsDb db;
  db.addGroup("Climbers~1234567");
  // The answer isn't used. Asking before the erase means that an id still remembered from here
  // would show up afterwards, where 0 is expected.
  db->getTableId(1, "#DATA");
  db->eraseAndRestartDatabase();
  EXPECT_THAT(db.events, ElementsAre("erase messages of all", "list cleared"));
  EXPECT_EQ(db->getNumberOfGroups(), 0u);
  EXPECT_EQ(db->getTableId(1, "#DATA"), 0u);
  EXPECT_EQ(db->database().userVersion(), 20);

  // Without a file, everything fails as with a broken one.
  const testing_support::CapturedLog quiet(0);
  // With the folder gone, no new file can be made. Erasing throws then, while creating a group
  // reports the failure through its answer.
  std::filesystem::remove_all(db.folder());
  EXPECT_THROW(db->eraseAndRestartDatabase(), yul::db::db_error);
  EXPECT_FALSE(db->createGroupFromUniqueName("Climbers~1234567", "", 0));
}

TEST(GroupsSchema, KeepsTheProfile) {
  const testing_support::CapturedLog quiet(0);
  TestGroupsDb db;
  db.profile.registrationId = -5;
  db.profile.personalMessage = "hi";
  db.profile.blocked = true;
  db.profile.protectedMessageExpiry = 60;
  db->storeProfileSettings(db.profile);

  // The profile is emptied before the reopening, so what it holds afterwards was read from the
  // file and not left over in memory.
  const auto stored = db.profile;
  db.profile = {};
  db.reopen();
  EXPECT_EQ(db.profile.pin, stored.pin);
  EXPECT_EQ(db.profile.registrationId, -5);
  EXPECT_EQ(db.profile.displayName, "Ann");
  EXPECT_EQ(db.profile.personalMessage, "hi");
  EXPECT_TRUE(db.profile.blocked);
  EXPECT_EQ(db.profile.protectedMessageExpiry, 60u);

  // A PIN that the profile already has at the opening wins over the stored one and replaces it in
  // the file. Above, the profile came in empty and got the stored one.
  db.profile.pin = yul::pin::Pin("b");  // what the core says holds
  db.reopen();
  EXPECT_EQ(db.value("select Value from Settings where Key = 19"), "0000000b");
  // An expiry that isn't set is kept as no row at all. If the row with 60 stayed, the next opening
  // would bring it back.
  db.profile.protectedMessageExpiry.reset();
  db->storeProfileSettings(db.profile);
  EXPECT_THAT(db.column("select 1 from Settings where Key = 20"), IsEmpty());
}

}  // namespace
