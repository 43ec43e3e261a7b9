/*
 * Checks that a backup brings a user's chats back and that backups keep being made. The fixture
 * lets three phones talk, backs Bob's up and keeps both the file and a dump of his messages. Each
 * restore story then puts that file on a phone, the same one, a new one or a stranger's, and
 * goesOn() compares the dump and writes in both directions. The last two stories need no restore;
 * they look at the schedule of backups after restarts and failures.
 */
#include <gmock/gmock.h>

#include "runtime/text/files.h"
#include "testing/story.h"

namespace testing_support {
namespace {

// Bob has a chat with Ann and a conference with Ann and Cat, and has backed them up.
struct Restore : Story {
  void SetUp() override {
    startAsContacts({ann, bob, cat});
    // Keeps Ann's address of the chat. Bob's phone has its own address for the same chat, which is
    // why goesOn() compares each side separately.
    write(ann, chat = startChat(ann, bob), "hello");
    write(bob, reads(bob, "hello"), "hello Ann");
    ann.say(R"({"startConference":{"conversationUri":"$","invitees":[{"pin":"$"},{"pin":"$"}],
                                   "subject":"s"}})",
            conference, bob.pin, cat.pin);
    // Cat has to be in the conference before the next message, or she might not get it.
    cat.seesIn("message", R"({"type":"ConfWeJoined"})");
    write(ann, conference, "hello all");
    reads(bob, "hello all");
    // The dump holds the state of each message. A delivery report that came after the backup would
    // make it differ from what is restored.
    eventually("the report", [&] { return bob.sql(undelivered).empty(); });

    bob.say(R"({"requestListChange":{"type":"global","elements":[
                {"name":"dataBackup","value":{"backupFile":"b.bak"}}]}})");
    bob.seesGlobal("dataBackup", R"({"lastBackup":"*"})");
    // Taken after the backup and with no message in between, so that file and dump describe the
    // same chats.
    history = bob.sql(allMessages);
    ASSERT_TRUE(yul::string::readFile(bob.home() / "backup/b.bak", file));
  }

  static void write(Phone& phone, const std::string& to, const char* text) {
    phone.say(R"({"textMessage":{"to":["$"],"text":"$"}})", to, text);
  }
  // The conversation in which it arrives.
  static std::string reads(Phone& phone, const char* text) {
    return "kmxpim://conversation/" +
           phone.seesIn("message", R"({"incoming":true,"message":"$"})", text)["conv"].str();
  }

  // The file must lie in place before setup asks for it by name. The request is the name of the
  // setup message, either for a plain setup or for a switch of device.
  void setUpWithFile(Phone& phone, const char* request) {
    std::filesystem::create_directories(phone.home() / "backup");
    yul::string::writeFile(phone.home() / "backup/b.bak", file, 0600);
    phone.forget();
    phone.start();
    phone.logIn();
    phone.say(R"({"$":{"migrationMessage":"","restoreFile":"b.bak"}})", request);
    phone.seesGlobal("setupState", R"({"state":"Success"})");
  }

  void goesOn(Phone& phone) {
    phone.seesGlobal("dataBackup", R"({"backupFile":"b.bak"})");
    EXPECT_EQ(phone.sql(allMessages), history);
    std::string own, all;
    // The addresses on the restored phone may be new, so the chat and the conference are told
    // apart by this flag.
    for (const auto& one : phone.list("conversation")) {
      (one["isConference"] == "true" ? all : own) = one["conversationUri"].str();
    }
    EXPECT_EQ(phone.element("message", R"({"id":"2"})", own)["message"], "hello Ann");

    write(phone, own, "I am back");
    // The answer has to land in the chat Ann had before, not in a second one beside it.
    EXPECT_EQ(reads(ann, "I am back"), chat);
    write(ann, chat, "welcome");
    EXPECT_EQ(reads(phone, "welcome"), own);
    write(phone, all, "here too");
    EXPECT_EQ(reads(ann, "here too"), conference);
    write(cat, reads(cat, "here too"), "good");
    EXPECT_EQ(reads(phone, "good"), all);
  }

  // Sorted by the conversation's external id and the message's ordinal, so that two dumps can be
  // compared row by row. The internal row ids are joined on but not selected, as a restore may
  // number them anew.
  static constexpr char allMessages[] =
      "select C.ExternalId, C.Flags, T.Ordinal, U.RegIdIdent, T.Type, T.State, T.Flags, "
      "T.Timestamp,"
      " T.ExternalId, T.Content from TextMessages T join Conversations C using (ConversationId)"
      " join Participants P using (ParticipantId) join Users U using (UserId) order by 1, 3";
  static constexpr char undelivered[] =
      "select 1 from TextMessages where Content = 'hello Ann' and State < 4";
  const std::string conference = "kmxpim://conversation/k1";
  std::string chat, file;
  std::vector<std::string> history;
};

TEST_F(Restore, OnTheSameDevice) {
  bob.wipe();
  setUpWithFile(bob, "setupSkip");
  goesOn(bob);
}

TEST_F(Restore, GoesOnAfterAKill) {
  bob.wipe();
  setUpWithFile(bob, "setupSkip");
  // The database may be changed only while the phone is stopped. The finished restore is then
  // wound back to one with a single chat stored.
  bob.stop(), bob.forget();
  // As the process leaves it that dies when it has stored the first of two chats. The screen has
  // turned backups on meanwhile, into the same file.
  for (const char* change :
       {"update Profile set RestoreFile = 'b.bak'",
        "update DataBackup set Path = 'b.bak', Last = null, RestoredChats = 1",
        "delete from Conversations where ConversationId = (select max(ConversationId) from"
        " Conversations)"}) {
    bob.sql(change);
  }
  bob.start();
  bob.seesGlobal("setupState", R"({"state":"Success"})");
  goesOn(bob);
}

TEST_F(Restore, OnANewDevice) {
  // The same account on a device with another PIN.
  Phone next(server, {"2e000005", bob.registrationId, bob.ecoId, "Bob's next"});
  setUpWithFile(next, "setupDeviceSwitch");
  // Contacts must have learned the new PIN before anybody writes, or their messages would still go
  // to the old device.
  for (Phone* contact : {&ann, &cat}) contact->seesIn("user", R"({"pin":"$"})", next.pin);
  goesOn(next);
}

TEST_F(Restore, NotForAnotherAccount) {
  setUpWithFile(dan, "setupSkip");
  // The account gets through setup, but neither Bob's chats nor his backup settings come with it.
  EXPECT_THAT(dan.list("conversation"), testing::IsEmpty());
  EXPECT_EQ(dan.global("dataBackup")["backupFile"], "");
  dan.awaitLog("Decompression error");
}

TEST_F(Story, BackupsFollowEachOtherAlsoAfterARestart) {
  startAsStrangers({ann});
  ann.say(R"({"requestListChange":{"type":"global","elements":[
              {"name":"dataBackup","value":{"backupFile":"b.bak","backupPeriod":"1"}}]}})");
  // The second one proves that the period of 1 starts a new round by itself.
  ann.awaitLog("Completed backup to file", 2);
  for (const char* change :
       {"select 1",
        "update DataBackup set Period = 86400, Last = Last + 9999999"}) {  // a fast clock
    ann.kill(), ann.forget();
    // Removed while the phone is down, so that a file found later must be a new one.
    std::filesystem::remove(ann.home() / "backup/b.bak");
    ann.sql(change);
    ann.start();
    eventually("a backup", [&] { return std::filesystem::exists(ann.home() / "backup/b.bak"); });
  }
}

TEST_F(Story, ABackupIsTriedAgainWhenNotEvenItsFailureCouldBeStored) {
  ann.setUp();
  // Backups are switched off by an empty path. The trigger refuses just that update, so the phone
  // can neither write the backup nor note that it failed.
  ann.sql(
      "update DataBackup set Path = 'b.bak', Period = 1;"
      "create trigger NoRoom before update on DataBackup when new.Path = ''"
      " begin select raise(abort, 'no room'); end");
  const auto folder = ann.home() / "backup";
  ann.start();
  ann.awaitLog("Completed backup to file");
  // With its folder gone the next backup has to fail.
  std::filesystem::remove_all(folder);
  // The folder may come back only after both failures, or the story would pass without them.
  ann.awaitLog("Error disabling backup");
  std::filesystem::create_directory(folder);
  eventually("a backup", [&] { return std::filesystem::exists(folder / "b.bak"); });
}

}  // namespace
}  // namespace testing_support
