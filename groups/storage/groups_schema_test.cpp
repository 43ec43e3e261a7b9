#include <gmock/gmock.h>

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

constexpr const char* specialRecords =
    "select Key || '=' || cast(Value as text) from SpecialRecords order by Key";

TEST(GroupsSchema, OpensUnchangedAgainPlainAndEncrypted) {
  for (const std::string key : {"", "secret"}) {
    TestGroupsDb db(key);
    EXPECT_EQ(db->database().userVersion(), 20);
    // Other scripts would have every file that is out there made anew.
    EXPECT_EQ(yul::db::schemaHash(kgx::database::groupsScripts()),
              "d6a39f28395b56ded601a50e045d318574184f9a");
    EXPECT_EQ(db->database().file().extension(), key.empty() ? ".db" : ".enc");
    EXPECT_THAT(
        db.column(specialRecords),
        ElementsAre("ForceChatResort=true",
                    "KGXContactsTableMigrationFlag=Migration Flag for KGXContacts Table (2)",
                    "UpgradeChatsTable=0", "UpgradeConvTtl=true",
                    "UpgradeConversationsMessages=true"));
    const auto id = db.addGroup("Climbers~1234567");
    const auto schema = db.column("select sql from sqlite_master order by name");

    db.reopen();
    EXPECT_FALSE(db->database().created());
    EXPECT_EQ(db.column("select sql from sqlite_master order by name"), schema);
    EXPECT_EQ(db->readGroupDisplayName(id), "Climbers");
    EXPECT_THAT(db.column("pragma foreign_key_check"), IsEmpty());
  }
}

// A file of version 12 with what the later scripts turn into something else.
TEST(GroupsSchema, BringsOldDataAlong) {
  TestGroupsDb db;
  const auto file = db.options.file;
  db.close();
  std::filesystem::remove(file);
  {
    yul::db::Database old(testing_support::sqlite(), file, kgx::database::groupsScripts().first(10),
                          {});
    run(old, R"sql(
insert into KGXTableIndex values (7, 100, 'IM:chat'), (7, 101, '#IM:chat'),
  (7, 102, '#CHATORDER:chat'), (7, 103, 'IM:old'), (7, 104, '#IM:old');
insert into KGXRecords values (7, 101, 50, 3, 0, '', '', '.Hide', x'04'),
  (7, 102, 40, 3, 0, '', '', 'message', x'04'), (7, 104, 50, 3, 0, '', '', '.Hide', x'04');)sql");
  }
  {
    yul::db::Database old(testing_support::sqlite(), file, kgx::database::groupsScripts().first(13),
                          {});
    EXPECT_THAT(column(old, "select TableId from KGXRecords where Key = '.Hide'"),
                ElementsAre("101"));  // nothing came after it was hidden
    run(old, R"sql(
insert into ConvLabels values (7, 'chat', '2'), (7, 'old', '1'), (7, 'new', 'conversation 1');
insert into GroupInvitations (GroupName, GroupDescription, InviterPin, InvitationId, InviterName,
  SharedSecretHint, GroupIconIndex, Reinvite, Invitee, TimeStamp)
  values ('g', '', '0000000b', 77, 'Bob', '', 0, 0, '', 1);)sql");
    int count = 0;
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
  EXPECT_THAT(db.column("select MessageType || ' ' || NextSendTime || ' ' || MessageExpiry || ' ' "
                        "|| Message from UnsentMessages join UnsentMessagesData "
                        "using (UnsentMessagesRowId) order by MessageId"),
              ElementsAre("KGXK 7201000 2419201000 m1", "proxy 901000 5 m2", "KGXD 121000 5 m3",
                          "KGXD 86401000 5 m5", "CURL 0 5 m6"));
  EXPECT_THAT(db.column("select ConversationId || Name || Label from Conversations order by 1"),
              ElementsAre("1chat1", "2old2", "3new3"));
  EXPECT_EQ(db->getGroupInvitationById(77).value().inviterName, "Bob");
  EXPECT_THAT(db.column("pragma foreign_key_check"), IsEmpty());

  db->deleteUnsentMessage("KGXK", 1);
  EXPECT_EQ(db.value("select count(*) from UnsentMessagesData"), "4");
}

TEST(GroupsSchema, ErasesAndStartsAgain) {
  TestGroupsDb db;
  db.addGroup("Climbers~1234567");
  db->getTableId(1, "#DATA");
  db->eraseAndRestartDatabase();
  EXPECT_THAT(db.events, ElementsAre("erase messages of all", "list cleared"));
  EXPECT_EQ(db->getNumberOfGroups(), 0u);
  EXPECT_EQ(db->getTableId(1, "#DATA"), 0u);
  EXPECT_EQ(db->database().userVersion(), 20);

  // Without a file, everything fails as with a broken one.
  const testing_support::CapturedLog quiet(0);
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

  const auto stored = db.profile;
  db.profile = {};
  db.reopen();
  EXPECT_EQ(db.profile.pin, stored.pin);
  EXPECT_EQ(db.profile.registrationId, -5);
  EXPECT_EQ(db.profile.displayName, "Ann");
  EXPECT_EQ(db.profile.personalMessage, "hi");
  EXPECT_TRUE(db.profile.blocked);
  EXPECT_EQ(db.profile.protectedMessageExpiry, 60u);

  db.profile.pin = yul::pin::Pin("b");  // what the core says holds
  db.reopen();
  EXPECT_EQ(db.value("select Value from Settings where Key = 19"), "0000000b");
  db.profile.protectedMessageExpiry.reset();
  db->storeProfileSettings(db.profile);
  EXPECT_THAT(db.column("select 1 from Settings where Key = 20"), IsEmpty());
}

}  // namespace
