/*
 * Checks that what one device backs up another can restore, and what is left behind when files,
 * disk or process fail. Two devices with the same key and folder but separate databases play the
 * old and the fresh phone. Many tests skip the file and pass JSON straight to and from the
 * database through Device::read() and Device::document(). The others go through BackupManager,
 * called directly, as no test here runs the loop. A replacement of write() and the disk fault
 * helper make the disk fill up or the process die at a chosen point.
 */
#include <gmock/gmock.h>
#include <sys/syscall.h>
#include <sys/wait.h>
#include <unistd.h>

#include "programs/server/json.h"
#include "runtime/io/async_loop.h"
#include "runtime/log/log.h"
#include "runtime/text/files.h"
#include "services/backup/backup_file.h"
#include "services/backup/backup_manager.h"
#include "services/backup/document.h"
#include "store/people/account_move.h"
#include "testing/captured_log.h"
#include "testing/disk_faults.h"
#include "testing/hex.h"
#include "testing/local_user.h"

using namespace kmx::core;
using kmx::data::DataBackup;
using server::fill;
using server::Json;
using testing::ElementsAre;
using testing::HasSubstr;
using testing::Not;
using testing_support::crypto;
using testing_support::DiskFault;
using testing_support::withDiskFault;

namespace {

// What the disk takes of an unfinished backup before it is full, or the process is killed.
struct {
  // Bytes that may still be written; without a value there is no limit. It is used up by writing,
  // so a test sets it again before each attempt.
  std::optional<std::size_t> room;
  // Turns the moment at which the room has run out from an ENOSPC into a SIGKILL.
  bool kills = false;
} disk;

}  // namespace

// Takes the place of the C library's write() in this program, so the code under test calls it
// unawares. The descriptor's link in /proc tells the file's name, and just those ending in ".tmp"
// are limited, which leaves the database and the log alone. With room for 30 bytes, a write of 100
// returns 30, and the next one fails or kills.
extern "C" ssize_t write(int descriptor, const void* bytes, size_t count) {
  std::error_code error;
  if (disk.room &&
      std::filesystem::read_symlink("/proc/self/fd/" + std::to_string(descriptor), error)
              .extension() == ".tmp") {
    if (!*disk.room && disk.kills) raise(SIGKILL);
    if (!*disk.room) return errno = ENOSPC, -1;
    *disk.room -= count = std::min(count, *disk.room);
  }
  // Goes to the kernel directly, since a call of write() would come back here.
  return syscall(SYS_write, descriptor, bytes, count);
}

namespace {

// One of all that a backup keeps, as the writer writes it.
const std::string everything =
    R"({"users":[{"id":1,"regId":1002,"pin":"2b000002","displayName":"Bob \"B\"",)"
    R"("qaidEcoId":"eco-b","email":"b@x","cookie":-5},{"id":2,"pin":"2c000003","displayName":"Cat"},)"
    R"({"id":3,"pin":"2d000004","displayName":"Dan"}],)"
    R"("conversations":[{"conference":false,"externalId":"CHAT","ownerId":0,"invitorId":0,)"
    R"("users":[{"id":1,"active":true}],"messages":[)"
    R"({"user":0,"type":"Text","state":"Read","timestamp":1,"externalId":-1,"content":"hü\n"},)"
    R"({"user":1,"type":"Ping","state":"Delivered","timestamp":2,"externalId":2,"content":"",)"
    R"("expiryTime":2147483000},)"
    R"({"user":1,"type":"Location","state":"Read","timestamp":3,"content":"","latitude":"1.5",)"
    R"("longitude":"2","altitude":"3","accuracy":"4","name":"n","street":"s","city":"c",)"
    R"("geostate":"g","country":"l","postalCode":"p"},)"
    R"({"user":1,"type":"CallEvent","state":"Read","timestamp":4,"content":"call",)"
    R"("eventType":"Missed","callType":"Video","message":"m","duration":9,"secure":true},)"
    R"({"user":1,"type":"ChannelInvitation","state":"Read","timestamp":5,"content":"join",)"
    R"("channelExternalId":"C1","inviteExternalId":6,"caption":"cap"},)"
    R"({"user":0,"type":"TextWithContext","state":"Sent","timestamp":6,"externalId":7,)"
    R"("content":"nice","contextType":"PersonalMessage","message":"status"},)"
    R"({"user":0,"type":"TextWithContext","state":"Sent","timestamp":7,"externalId":8,)"
    R"("content":"yes","contextType":"Quote","message":"{\"text\":\"q\"}"}]},)"
    R"({"conference":true,"externalId":"CONF","ownerId":2,"invitorId":1,)"
    R"("subject":"plans","team":true,)"
    R"("users":[{"id":1,"active":false},{"id":2,"active":true}],"messages":[)"
    R"({"user":2,"type":"ConfUserJoined","state":"Sent","timestamp":8,"externalId":9,"content":""},)"
    R"({"user":1,"type":"ConfUserLeft","state":"Read","timestamp":9,"content":"",)"
    R"("userLeftReason":"ProtectionDisabled"}]},)"
    R"({"conference":false,"ownerId":0,"invitorId":0,"users":[{"id":3,"active":true}],"messages":[)"
    R"({"user":3,"type":"Broadcast","state":"Read","timestamp":10,"externalId":1,"content":"hidden"}]}],)"
    R"("systemMessages":[{"id":"m1","source":"s","title":"t","body":"b"}]})";

// A document with a single chat, "CHAT", in which user 7 has sent the texts. The messages get
// external ids from firstId upwards, so a second document can add to the same chat under other
// ids.
std::string chatOf(const std::vector<std::string>& texts, int firstId = 1) {
  std::vector<std::string> messages;
  for (const std::string& text : texts) {
    messages.push_back(fill(
        R"({"user":7,"type":"Text","timestamp":1,"externalId":$,"content":"$"})", firstId++, text));
  }
  return fill(R"({"users":[{"id":7,"pin":"2b000002"}],"conversations":[{"conference":false,
                 "externalId":"CHAT","users":[{"id":7}],"messages":$}]})",
              server::arrayOf(messages));
}

// A phone with its own database and a manager on the given folder. Devices with the same key can
// read each other's files.
struct Device : testing_support::LocalUser {
  Device(yul::io::AsyncLoop& loop, const std::string& folder, const std::string& key = "secret")
      : LocalUser({.registrationKey = key}),
        manager({loop, db, crypto(), profile, ui, [this] { ++expiryCalls; }},
                DirectoryWhitelist({folder})) {
    yul::log::setThreshold(1);
  }

  // Hands over the document in pieces and returns false along with the last one. "abcde" in pieces
  // of two arrives as "ab", "cd" and "e". A piece size of 1 puts a boundary within each token,
  // escape and multibyte character.
  void read(std::string_view document, std::size_t pieceSize = 1 << 20) {
    backup::readDocument({db, ui, [this] { ++expiryCalls; }}, [&](std::string& piece) {
      piece = document.substr(0, pieceSize);
      document.remove_prefix(piece.size());
      return !document.empty();
    });
  }
  std::string document() {
    std::string text;
    backup::writeDocument(db, [&](std::string_view piece) { text += piece; });
    return text;
  }
  // Sets the path anew each time, because a failed backup has emptied it.
  bool backUpTo(const std::string& path) {
    DataBackup::update(db, DataBackup::Changes{.path = path});
    return manager.backup();
  }
  // Position and text in one string: "2b" is the text "b" at ordinal 2.
  std::vector<std::string> texts() {
    return db.column("select Ordinal || Content from TextMessages order by Ordinal");
  }

  int expiryCalls = 0;
  BackupManager manager;
};

struct Backup : testing::Test {
  std::string bytes() const {
    std::string content;
    yul::string::readFile(file, content);
    return content;
  }
  void put(const std::string& content) const { yul::string::writeFile(file, content, 0600); }

  // Declared before the devices, so that it is destroyed after them: their managers keep a
  // reference to it and cancel their timers when they go.
  yul::io::AsyncLoop loop;
  const testing_support::TempDir folder;
  const std::string file = folder / "b.bak";
  Device old{loop, folder.path()}, fresh{loop, folder.path()};
};

// Keeps the format compatible: these fixed bytes must stay readable with the key "secret",
// whatever the present writer produces. The version is put in as its low byte and three zero
// bytes, and the 32 digits f make an IV of 16 bytes.
TEST_F(Backup, KnownFilesOfBothVersionsAreRead) {
  const std::pair<std::string, const char*> versions[] = {
      {"00", "f9760d3f4d5eba3060a99601bd6d5493c5d91aea2714d576383de5ead43120280c72"},
      {"01", "7b6dcc4559d0ddebfb67dc02d32858c4c2b4e9bffb87f235fdf4a6565e3752369699"}};
  for (const auto& [version, body] : versions) {
    put(testing_support::fromHex("4b4d5821" + version + "000000" + std::string(32, 'f') + body));
    BackupFile::Reader reader(old.profile, crypto(), file);
    std::string text;
    // The document has 31 bytes, so a request for 100 returns all of it, and the next read returns
    // 0.
    reader.read(text, 100);
    EXPECT_EQ(text, R"({"users":[],"conversations":[]})");
    EXPECT_EQ(text, old.document());
    EXPECT_EQ(reader.read(text, 100), 0u);
  }
}

// Compares the documents as strings, so the constant must have the writer's own order of fields
// and leave out what the writer leaves out.
TEST_F(Backup, AllThatIsKeptComesBack) {
  old.read(everything, 1);
  EXPECT_EQ(old.document(), everything);
  EXPECT_THAT(old.db.scans(), testing::Each(Not(HasSubstr("TextMessages"))));
  const testing_support::CapturedLog log;
  ASSERT_TRUE(old.backUpTo("b.bak"));
  ASSERT_TRUE(fresh.manager.restore(file));
  EXPECT_EQ(fresh.document(), everything);
  EXPECT_EQ(fresh.expiryCalls, 1);
  // "nice" is the content of a message, which must not get into the log.
  EXPECT_THAT(log.text(), Not(HasSubstr("nice")));

  std::vector<std::string> lists;
  for (const std::string& message : fresh.shown) lists.push_back(Json(message)["listAdd"]["type"]);
  EXPECT_THAT(lists,
              ElementsAre("user", "pinToUser", "conversation", "conversation", "systemMessage"));
}

TEST_F(Backup, WhatNobodyCanReadIsNotNew) {
  std::string unread = everything;
  // Bob's Ping is Delivered from the start. The last "Read" belongs to the Broadcast, and making
  // that Delivered as well must not raise the count above 1.
  unread.replace(unread.rfind("Read"), 4, "Delivered");  // in the hidden chat
  fresh.read(unread);
  EXPECT_EQ(fresh.db.value("select NewMessageCount from ProfileEventFlags"), "1");
}

// Each case pairs a change of the database with a string that must then be missing from the
// document. "hidden" comes from a chat that none of the changes touches, which shows that the rest
// is still written.
TEST_F(Backup, WhatIsSecretOrGoneStaysOut) {
  const std::pair<const char*, const char*> cases[] = {
      {"update TextMessages set Flags = Flags | 2 where Timestamp = 3", "latitude"},
      {"update TextMessages set RecallState = 2 where Timestamp = 4", "Missed"},
      {"update TextMessages set Type = 19 where Timestamp = 1", "hü"},
      {"delete from Locations", "Location"},
      {"update Conversations set Flags = 8 where ExternalId = 'CHAT'", "nice"},
      {"update Conversations set Flags = 16 where ExternalId = 'CHAT'", "nice"},
  };
  for (const auto& [change, missing] : cases) {
    // A new device for each case, or the changes would add up and a later string could be missing
    // because of an earlier change.
    Device device(loop, folder.path());
    device.read(everything);
    device.db.run(change);
    EXPECT_THAT(device.document(), Not(HasSubstr(missing))) << change;
    EXPECT_THAT(device.document(), HasSubstr("hidden")) << change;
  }
}

// The old messages stand at 20001 to 20003. Two are restored, so these move up by two, and "a" and
// "b" take the ordinals 1 and 2. The external ids from 10 on keep the new ones apart from 1 to 3.
TEST_F(Backup, RestoredMessagesGoBeforeThoseThatAreThere) {
  old.read(chatOf({"c", "d", "e"}));
  old.db.run(
      "update TextMessages set Ordinal = Ordinal + 20000;"
      "update Conversations set MessageOrdinal = 20003");
  old.read(chatOf({"a", "b"}, 10));
  EXPECT_THAT(old.texts(), ElementsAre("1a", "2b", "20003c", "20004d", "20005e"));
  EXPECT_THAT(old.shown.back(), HasSubstr("listChange"));
}

TEST_F(Backup, KnownUsersAreCompletedAndBadElementsSkipped) {
  // Entry 5 lacks a name and a pin, entry 6 just a pin. The document knows them by their regId.
  old.db.run(
      "insert into Users (UserId, RegIdIdent, DisplayName) values (5, 1002, ''), (6, 3, 'Cy')");
  // Elements of the wrong type, without needed fields or with unknown users are mixed with good
  // ones, and pieces of seven bytes cut through them. Each must be passed over without ending the
  // restore.
  old.read(
      R"({"extra":[{}],"users":[7,{"pin":"2e"},{"id":1,"regId":1002,"pin":"2b","displayName":"B"},
        {"id":2,"regId":3,"pin":"2b","displayName":"C"}],
      "conversations":[{"externalId":"X","users":[{"id":9}],"messages":[{}]},{"users":[]},
        {"externalId":5,"conference":false,"users":[{"id":1}],"messages":[
          {"user":1,"type":"Ping","timestamp":1,"externalId":1}]},{"users":1},
        {"externalId":"Y","users":[{"id":1,"active":true}],"messages":[3,
          {"user":2,"type":"Ping","timestamp":1,"externalId":1},
          {"user":1,"type":"Nonsense","timestamp":1},
          {"user":1,"type":"Sticker","timestamp":1,"externalId":2},
          {"user":1,"type":"Ping","timestamp":1,"externalId":3,"expiryTime":5},
          {"user":1,"type":"TextWithContext","timestamp":1,"contextType":"Quote","message":"{"},
          {"user":1,"type":"ConfInvited","timestamp":1,"content":"kept"}]}],
      "systemMessages":[{},{"id":"m","source":"s","body":"b"}]})",
      7);
  // Entry 5 gets the name and the pin, padded to eight digits. Entry 6 keeps the name it had and
  // gets no pin, as the document gives it the one that B has.
  EXPECT_THAT(old.db.column("select ifnull(Pin, '') || DisplayName from Users where UserId != 0"),
              ElementsAre("0000002bB", "Cy"));
  EXPECT_THAT(old.db.column("select ExternalId from Conversations"), ElementsAre("Y"));
  // The message stands at ordinal 1, so those skipped before it, among them the Ping that expired
  // long ago, have used up no ordinals.
  EXPECT_THAT(old.texts(), ElementsAre("1kept"));
  // The empty element is skipped, but a missing title is no reason to drop a message.
  EXPECT_EQ(old.db.value("select count(*) from SystemMessages"), "1");
}

TEST_F(Backup, WhoHadTheUsersPhoneBeforeComesBackAsHerself) {
  // The local user, entry 0, now has the pin under which the backup knows somebody else. The
  // regId, 1009 against 1001, has to decide, or her message would be restored as the local user's
  // own.
  old.db.run("update Users set RegIdIdent = 1001, Pin = '2a000001' where UserId = 0");
  old.read(R"({"users":[{"id":7,"regId":1009,"pin":"2a000001"}],"conversations":[
      {"externalId":"CHAT","users":[{"id":7,"active":true}],"messages":[
        {"user":7,"type":"Text","timestamp":1,"externalId":1,"content":"hi"}]}]})");
  EXPECT_THAT(old.db.column("select Content || RegIdIdent from TextMessages"
                            " join Participants using (ParticipantId) join Users using (UserId)"),
              ElementsAre("hi1009"));
}

TEST_F(Backup, WhoIsNoLongerInAChatComesBackAsOneWhoHasLeft) {
  old.read(chatOf({"a"}));
  // The chat here has Bob alone, while the backup has a message from a second user in it. She must
  // be added for her message to have a sender, but as inactive. With two others in it the chat is
  // then written as a conference.
  old.read(R"({"users":[{"id":1,"pin":"2b000002"},{"id":2,"pin":"2c"}],"conversations":[
      {"externalId":"CHAT","users":[{"id":1},{"id":2}],"messages":[
        {"user":2,"type":"Text","timestamp":1,"externalId":5,"content":"bye"}]}]})");
  EXPECT_THAT(old.texts(), ElementsAre("1bye", "2a"));
  EXPECT_THAT(old.document(), testing::AllOf(HasSubstr(R"("conference":true)"),
                                             HasSubstr(R"({"id":2,"active":false})")));
}

TEST_F(Backup, ChatsComeBackAfterTwoEntriesHaveBecomeOne) {
  old.read(everything);
  // Cat and Dan were restored with a pin and no regId, and these new entries have a regId and no
  // pin. moveAccount() joins each pair, after which the chats and the users in the document must
  // still refer to each other.
  old.db.run("insert into Users (RegIdIdent) values (1003), (1004)");
  kmx::data::moveAccount(old.db, 1003, kmx::data::Pin("2c000003"));
  kmx::data::moveAccount(old.db, 1004, kmx::data::Pin("2d000004"));
  fresh.read(old.document());
  EXPECT_THAT(fresh.db.column("select Content || ' ' || RegIdIdent from TextMessages"
                              " join Participants using (ParticipantId) join Users using (UserId)"
                              " where Content = 'hidden'"),
              ElementsAre("hidden 1004"));
  EXPECT_THAT(fresh.db.column("select RegIdIdent from Participants join Users using (UserId)"
                              " join Conversations using (ConversationId)"
                              " where ExternalId = 'CONF' and UserId != 0 order by 1"),
              ElementsAre("1002", "1003"));
}

TEST_F(Backup, ALongDocumentIsWrittenInPieces) {
  old.read(chatOf(std::vector<std::string>(90, std::string(2000, '\1'))));  // six bytes each
  std::vector<std::string> pieces;
  backup::writeDocument(old.db, [&](std::string_view piece) { pieces.emplace_back(piece); });
  ASSERT_EQ(pieces.size(), 2u);
  fresh.read(pieces[0] + pieces[1]);
  // EXPECT_EQ would print all 180,000 characters when the lists differ.
  EXPECT_TRUE(fresh.texts() == old.texts());
}

// The cut falls just before the third text, inside its message. The error must reach the caller,
// yet the two messages before it stay, although the end of their chat was never read.
TEST_F(Backup, ADocumentThatIsCutKeepsWhatCameBefore) {
  const std::string document = chatOf({"a", "b", "cut"});
  EXPECT_ANY_THROW(old.read(document.substr(0, document.find("cut"))));
  EXPECT_THAT(old.texts(), ElementsAre("1a", "2b"));
}

// Each case is refused with its own reason in the log, and neither the database nor the UI sees a
// trace of it.
TEST_F(Backup, FilesOfNoUseRestoreNothing) {
  Device stranger(loop, folder.path(), "another account's key");
  stranger.read(everything);
  ASSERT_TRUE(stranger.backUpTo("b.bak"));
  const std::string foreign = bytes();
  // The header has 4 bytes of magic, 4 of version and 16 of IV. So 3, 7 and 23 bytes each end one
  // byte short of a field, and the byte at offset 4 is the low one of the version. The untouched
  // foreign file has a proper header and fails just in decompression, for its key is another.
  const std::pair<std::string, const char*> cases[] = {
      {foreign, "Decompression error"},
      {"KMX", "Could not read magic"},
      {"KMY!" + foreign.substr(4), "Invalid magic number"},
      {foreign.substr(0, 7), "Could not read version"},
      {foreign.substr(0, 23), "Could not read IV"},
      {"KMX!\2" + foreign.substr(5), "Unsupported version"},
  };
  // Level 4 is needed for the last case, as a missing file is logged at 4 and the other failures
  // at 2.
  const testing_support::CapturedLog log(4);
  for (const auto& [content, reason] : cases) {
    put(content);
    EXPECT_FALSE(fresh.manager.restore("b.bak"));
    EXPECT_THAT(log.lines().back(), HasSubstr(reason));
  }
  EXPECT_FALSE(fresh.manager.restore("missing"));
  EXPECT_THAT(log.lines().back(), HasSubstr("does not exist"));
  EXPECT_EQ(fresh.document(), R"({"users":[],"conversations":[]})");
  EXPECT_THAT(fresh.shown, testing::IsEmpty());
}

// The first three paths are refused by the whitelist: one lies elsewhere, ".." must not pass as a
// bare name, and the third leaves the folder by its dots. The fourth is allowed, and fails when
// the file can't be created in a folder that doesn't exist.
TEST_F(Backup, AFailureTurnsBackupsOff) {
  const std::pair<std::string, const char*> cases[] = {
      {"/etc/b.bak", "AccessDenied"},
      {"..", "AccessDenied"},
      {folder / "../b.bak", "AccessDenied"},
      {folder / "missing/b.bak", "DirectoryNotFound"},
  };
  for (const auto& [path, error] : cases) {
    EXPECT_FALSE(old.backUpTo(path));
    EXPECT_THAT(old.shown.back(),
                HasSubstr(fill(R"({"backupFile":"","mostRecentError":"$"})", error)));
    EXPECT_EQ(DataBackup::load(old.db).path, "");
  }
}

TEST_F(Backup, AFullDiskOrAKillLeavesThePreviousFile) {
  old.read(chatOf({"saved"}));
  ASSERT_TRUE(old.backUpTo("b.bak"));
  const std::string previous = bytes();
  old.read(everything);
  // Written under another name to learn the size of a whole backup while b.bak keeps the earlier
  // content.
  ASSERT_TRUE(old.backUpTo("whole"));
  const std::size_t size = std::filesystem::file_size(folder / "whole");

  // The disk fills up before the first byte, six bytes after the 24 of the header, and one byte
  // before the end. The last shows that even an almost complete file doesn't replace the previous
  // one.
  for (const std::size_t room : {std::size_t{0}, std::size_t{30}, size - 1}) {
    disk.room = room;
    EXPECT_FALSE(old.backUpTo("b.bak"));
    EXPECT_EQ(DataBackup::load(old.db).error, DataBackup::Error::InsufficientDiskSpace);
    EXPECT_FALSE(std::filesystem::exists(file + ".tmp"));

    disk.room = room;
    // The failure above has turned backups off, and the child would otherwise return without
    // writing.
    DataBackup::update(old.db, DataBackup::Changes{.path = "b.bak"});
    // The kill needs a process of its own. The child has a copy of the memory, so setting
    // disk.kills there leaves the parent's value false.
    if (const pid_t child = fork()) {
      int status;
      waitpid(child, &status, 0);
      EXPECT_EQ(WTERMSIG(status), SIGKILL);
    } else {
      disk.kills = true;
      // Reached if the kill didn't happen. It leaves without running the remaining tests in the
      // child, and the parent then finds no SIGKILL in the status.
      _exit(old.manager.backup());
    }
    EXPECT_EQ(bytes(), previous);
  }
  // The limit is global and would also hit the backup below and later tests.
  disk.room.reset();
  EXPECT_TRUE(fresh.manager.restore("b.bak"));
  EXPECT_THAT(fresh.texts(), ElementsAre("1saved"));
  // The path is still the one set before the last fork, as the child died before it could record
  // anything.
  EXPECT_TRUE(old.manager.backup());  // over what the kill has left
}

// What the database hasn't taken is only in the file, which must not be replaced then.
TEST_F(Backup, ARestoreWithoutRoomForAChatHasFailed) {
  old.read(chatOf(std::vector<std::string>(90, std::string(2000, 'x'))));
  ASSERT_TRUE(old.backUpTo("b.bak"));
  const int pages = std::stoi(fresh.db.value("pragma page_count"));
  // Ten more pages are 40,960 bytes at SQLite's usual page size of 4096, far too few for 180,000
  // bytes of text.
  fresh.db.value("pragma max_page_count = " + std::to_string(pages + 10));
  EXPECT_FALSE(fresh.manager.restore("b.bak"));
}

TEST_F(Backup, ARestoreGoesOnAfterAKill) {
  old.read(everything);
  ASSERT_TRUE(old.backUpTo("b.bak"));
  // Kills a restore at the given call, kills the next attempt at half that number, and lets the
  // third run through. The document must then equal the original, so no chat may be lost or stored
  // twice.
  const auto restoreWithKill = [&](int call) {
    Device device(loop, folder.path());
    // Each attempt opens the database itself and makes a new manager, as a restarted process
    // would.
    device.db.close();
    const auto restore = [&] {
      device.db.reopen();
      BackupManager manager({loop, device.db, crypto(), device.profile, device.ui, [] {}},
                            DirectoryWhitelist({folder.path()}));
      return manager.restore("b.bak");
    };
    const int calls = withDiskFault(DiskFault::Kill, call, restore);
    withDiskFault(DiskFault::Kill, call / 2, restore);  // once more
    EXPECT_TRUE(restore()) << call;
    EXPECT_EQ(device.document(), everything) << call;
    return calls;
  };
  // A number too high to be reached, so this run isn't killed and tells how many calls a restore
  // makes.
  const int calls = restoreWithKill(1 << 30);
  // Spreads at most nine kills over the restore: 100 calls give steps of 12, from 0 to 96.
  for (int call = 0; call < calls; call += 1 + calls / 9) restoreWithKill(call);
}

}  // namespace
