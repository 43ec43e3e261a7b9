/*
 * Plays out transfers of chat files between phones and a test relay, and checks what each side
 * reports, what arrives and what stays on disk. A story sets its options first and then calls
 * begin(), which starts the phones and opens the chat. send() gives the sender's id and added()
 * the receiver's, and accept() or fetch() lets the content come. Rules installed with intercept()
 * hold or refuse packets until behave() lifts them. Failures are checked on both sides, as the two
 * ends often give different reasons.
 */
#include <signal.h>
#include <sys/resource.h>
#include <sys/stat.h>

#include "testing/transfer_story.h"

namespace testing_support {
namespace {

namespace fs = std::filesystem;
using testing::IsEmpty;

// begin() is left to each story and not put into a SetUp(), because options have to be set before
// the phones start.
struct Files : TransferStory {
  void begin() {
    startAsContacts({ann, bob});
    chat = startChat(ann, bob);
  }
  // Changes only the options, so it has to come before begin().
  void setBoth(const char* key, const char* value) {
    for (Phone* phone : {&ann, &bob}) phone->options.settings.core[key] = value;
  }

  // A transfer whose chunks the relay holds back from the third on, until server.behave().
  struct Ids {
    std::string sent, received;
  };
  // The bits of blobId above the lowest 16 count the chunks from 0: 0x10001 gives 1 and passes,
  // 0x20001 gives 2 and is held. The size must therefore exceed two chunks. Bob's currentSize
  // shows that both have arrived before the story goes on.
  Ids stuckHalfWay(std::size_t size = 20 * chunk) {
    server.intercept({server::Fate::Hold},
                     [isChunk = isBlob(ann, Blob::Type::Chunk)](const server::Packet& packet) {
                       return isChunk(packet) && messageIn<Blob>(packet)->blobId >> 16 >= 2;
                     });
    // Braces evaluate from left to right, so the offer is sent before Bob waits for it.
    const Ids ids{send(fileWith("long.bin", noise(size))), added(bob)["id"]};
    accept(bob, ids.received, target);
    bob.seesIn("fileTransfer", R"({"id":"$","currentSize":$})", ids.received, 2 * chunk);
    return ids;
  }
  void expectNothingLeft() {
    EXPECT_FALSE(fs::exists(target));
    EXPECT_THAT(staged(ann), IsEmpty());
    EXPECT_THAT(staged(bob), IsEmpty());
  }

  const Path target = folder / "target";
};

TEST_F(Files, ArriveInChunksByteForByte) {
  begin();
  // The sizes lie at the edges: nothing, one byte, exactly one chunk, one byte into a second, and
  // many chunks. noise() gives the same bytes again for the same size, so nothing has to be kept
  // for the comparison.
  for (const std::size_t size : {std::size_t{0}, std::size_t{1}, chunk, chunk + 1, 40 * chunk}) {
    const auto sent = send(fileWith("report.PDF", noise(size)));
    EXPECT_TRUE(fetch(bob) == noise(size)) << size;
    becomes(ann, sent, "Done");
  }
  // The second record, that of the one-byte file, as at() counts from 0.
  EXPECT_TRUE(
      bob.list("fileTransfer")
          .at(1)
          .matches(
              R"({"contentType":"application/pdf","suggestedFilename":"report.PDF","description":"see this",
          "totalSize":1,"currentSize":1,"incoming":true})"));
  ann.seesIn("message", R"({"id":"1","status":"Delivered"})");
  bob.seesIn("message", R"({"id":"1","type":"FileTransfer"})");
  expectNothingLeft();
}

TEST_F(Files, TheLargestArrivesAndNoLargerOneLeaves) {
  // 16,777,216 bytes; the single byte added further down is enough for TooLarge.
  constexpr std::size_t largest = 16 << 20;
  setBoth("logThreshold", "4");
  server.beForgetful();
  begin();
  const auto bytes = noise(largest);
  const auto sent = send(fileWith("film.mp4", bytes));
  EXPECT_TRUE(fetch(bob) == bytes);
  becomes(ann, sent, "Done");
  fails(ann, send(fileWith("longer.mp4", bytes + '!')), "TooLarge");
  expectNothingLeft();
}

TEST_F(Files, CardsAreTakenUnasked) {
  begin();
  // Nothing is accepted here: the receiver reaches Done by itself and keeps the card under the
  // transfer's id.
  for (const std::size_t size :
       {std::size_t{0}, std::size_t{1}, chunk, chunk + 1}) {  // the last is too long for one packet
    const auto sent = send(fileWith("bob.vcf", noise(size)));
    const std::string id = added(bob)["id"];
    becomes(bob, id, "Done");
    becomes(ann, sent, "Done");
    EXPECT_TRUE(bytesOf(bob.home() / "kmxcore/files" / id) == noise(size)) << size;
  }
  EXPECT_EQ(std::ranges::count_if(server.packets(), isBlob(ann, Blob::Type::Datagram)), 2);
  // 196,609 is 3 * 65,536 + 1. Bob's reason is TooLarge, while Ann reports WriteError for the same
  // transfer.
  fails(ann, send(fileWith("long.amr", noise(196609))), "WriteError");
  fails(bob, added(bob)["id"], "TooLarge");

  // A file that no record names is gone after the next start, while the four cards, named by their
  // ids, stay.
  std::ofstream(bob.home() / "kmxcore/files/99") << "of no record";
  bob.restart();
  EXPECT_THAT(namesIn(bob.home() / "kmxcore/files"), testing::ElementsAre("1", "2", "3", "4"));
}

TEST_F(Files, AnOldClientGetsSoundsInOnePacketAndNoDocuments) {
  begin();
  // Ann's database now takes her contacts for clients of version 514, so she refuses the document
  // and the sound of more than one chunk.
  restartWith(ann, "update Users set ClientVersion = 514 where UserId > 0");
  fails(ann, send(fileWith("report.pdf", "%")), "RemoteUnsupported");
  fails(ann, send(fileWith("long.mp3", noise(chunk + 1))), "TooLarge");
  for (const std::size_t size : {std::size_t{1}, chunk}) {
    becomes(ann, send(fileWith("song.mp3", noise(size))), "Done");
    EXPECT_TRUE(fetch(bob) == noise(size));
  }
  send(fileWith("unwanted.mp3", "la"));
  const std::string id = added(bob)["id"];
  // Cancelling an offer that was not yet accepted declines it, and the stored bytes go with it.
  ask(bob, "fileTransferCancel", id);
  fails(bob, id, "Declined");
  EXPECT_THAT(bob.sql("select * from FileTransferData"), IsEmpty());
}

TEST_F(Files, GoToEachMemberOfAConference) {
  startAsContacts({ann, bob, cat});
  startConference({bob, cat});
  const auto source = fileWith("minutes.txt", noise(3 * chunk));
  // One send makes one record for each member: send() gives the first, and the other points back
  // to it by groupId. Both share one text in the chat and one copy of the file.
  const auto first = send(source, R"("ownershipPolicy":"Move")");
  const auto second = added(ann);
  EXPECT_EQ(second["groupId"], first);
  EXPECT_TRUE(fetch(bob) == noise(3 * chunk));
  EXPECT_TRUE(fetch(cat) == noise(3 * chunk));
  becomes(ann, first, "Done");
  becomes(ann, second["id"], "Done");
  EXPECT_EQ(ann.sql("select count(*) from TextMessages where FileTransferId not null")[0], "1");
  EXPECT_EQ(second["path"].str(), ann.home() / "kmxcore/files" / first / "minutes.txt");
  EXPECT_TRUE(bytesOf(second["path"]) == noise(3 * chunk));
  EXPECT_FALSE(fs::exists(source));

  // With a viewing time the file is refused in this conference, and no copy may remain staged.
  fails(ann, send(second["path"].str(), R"("ephemeral":{"viewTime":5})"), "GeneralFailure");
  EXPECT_TRUE(staged(ann).empty());
}

TEST_F(Files, ASourceGoesOnlyWhenItIsOnItsWay) {
  ann.options.settings.core["fileTransfer.transmit.maxSize"] = "100";
  ann.options.settings.core["fileTransfer.transmit.directory"] = folder.path();
  begin();
  const auto remove = R"("ownershipPolicy":"Delete")";
  // small.txt has 3 bytes and passes; large.txt has 101, one more than the limit set above.
  const auto small = fileWith("small.txt", "bye"), large = fileWith("large.txt", noise(101));
  send(small, remove);
  EXPECT_EQ(fetch(bob), "bye");
  EXPECT_FALSE(fs::exists(small));

  fs::create_symlink(large, folder / "link");
  ::mkfifo((folder / "pipe").c_str(), 0600);
  // The link leads to the file of 101 bytes and yet gives AccessDenied, so the kind of file counts
  // before its size. Opening a pipe without a writer can block, but the refusal has to come all
  // the same.
  const std::pair<Path, const char*> refused[] = {{large, "TooLarge"},
                                                  {folder / "link", "AccessDenied"},
                                                  {folder / "pipe", "AccessDenied"},
                                                  {ann.home() / "platform.cfg", "AccessDenied"}};
  for (const auto& [path, reason] : refused) {
    fails(ann, send(path, remove), reason);
    ann.settle();
    // exists() follows links, so for the link it is large.txt that must still be there.
    EXPECT_TRUE(fs::exists(path)) << path;
  }
  fails(ann, send(small), "FileNotFound");
}

TEST_F(Files, AnOfferIsDeclinedOrTakenBack) {
  begin();
  auto sent = send(fileWith("a.txt", "a"));
  std::string received = added(bob)["id"];
  // Before acceptance the receiver's cancel is a refusal, and both sides give Declined. The
  // sender's cancel is LocalCancel for herself and RemoteCancel for him.
  ask(bob, "fileTransferCancel", received);
  fails(bob, received, "Declined");
  fails(ann, sent, "Declined");

  sent = send(folder / "a.txt");
  ask(ann, "fileTransferCancel", sent);
  fails(ann, sent, "LocalCancel");
  fails(bob, received = added(bob)["id"], "RemoteCancel");
  // Accepting an offer that was withdrawn must not create the target.
  accept(bob, received, target);
  expectNothingLeft();
}

TEST_F(Files, EitherSideCancelsHalfWay) {
  begin();
  for (const bool bySender : {true, false}) {
    const auto [sent, received] = stuckHalfWay();
    // Once chunks have come, the receiver's cancel is LocalCancel and no longer Declined. The side
    // that cancels must fail while the relay still holds chunks; the other is checked after
    // behave().
    bySender ? ask(ann, "fileTransferCancel", sent) : ask(bob, "fileTransferCancel", received);
    fails(bySender ? ann : bob, bySender ? sent : received, "LocalCancel");
    server.behave();
    fails(bySender ? bob : ann, bySender ? received : sent, "RemoteCancel");
    expectNothingLeft();
  }
}

TEST_F(Files, ARemovedChatTakesItsTransfersWithIt) {
  begin();
  const auto [sent, received] = stuckHalfWay();
  stop(ann, chat);
  // The sender's record vanishes instead of failing, but the receiver must still be told.
  ann.seesRemoved("fileTransfer", R"({"id":"$"})", sent);
  server.behave();
  fails(bob, received, "RemoteCancel");
  expectNothingLeft();
}

TEST_F(Files, GoAndComeAgainWithAChatThatIsHidden) {
  begin();
  // With dataBackup requested, ending the chat only hides it: the record leaves the list, then
  // comes back with its old id when the chat is opened again.
  ann.say(R"({"requestListChange":{"type":"global",
              "elements":[{"name":"dataBackup","value":{"backupFile":"b.bak"}}]}})");
  const auto sent = send(fileWith("a.txt", "a"));
  fetch(bob);
  becomes(ann, sent, "Done");
  stop(ann, chat);
  ann.seesRemoved("fileTransfer", R"({"id":"$"})", sent);
  chat = startChat(ann, bob);
  ann.seesIn("fileTransfer", R"({"id":"$","conversationUri":"$"})", sent, chat);
}

TEST_F(Files, AnOfferTimesOut) {
  // Only Bob's limit is shortened. As he never accepts, his side gives Timeout and Ann's Expired.
  bob.options.settings.core["fileTransfer.offeredTimeout"] = "1";
  begin();
  fails(ann, send(fileWith("a.txt", "a")), "Expired");
  fails(bob, added(bob)["id"], "Timeout");
  expectNothingLeft();
}

TEST_F(Files, AChunkThatTheRelayRefusesEndsIt) {
  begin();
  server.intercept({server::Fate::Refuse}, isBlob(ann, Blob::Type::Chunk));
  const auto sent = send(fileWith("a.bin", noise(9 * chunk)));
  const std::string received = added(bob)["id"];
  accept(bob, received, target);
  fails(ann, sent, "GeneralFailure");
  fails(bob, received, "RemoteInterrupted");
  expectNothingLeft();
}

TEST_F(Files, TheReceiverIsKilled) {
  begin();
  const auto [sent, received] = stuckHalfWay(40 * chunk);
  // Bob's record is still open when he is killed, so the next start has to fail it and remove what
  // was staged.
  bob.kill();
  bob.start();
  server.behave();
  fails(ann, sent, "Expired");
  EXPECT_TRUE(bob.list("fileTransfer").at(0).matches(R"({"abortReason":"GeneralFailure"})"));
  expectNothingLeft();
}

TEST_F(Files, TheSenderIsKilled) {
  // A phone that is to sleep through a day later is given an empty sleep before it starts.
  bob.sleep({});
  begin();
  const auto [sent, received] = stuckHalfWay();
  ann.kill();
  // Ann is still down while Bob's day passes, so only his own time limit can end the transfer.
  bob.sleep(std::chrono::days(1)), bob.settle();
  fails(bob, received, "Timeout");
  ann.start();
  EXPECT_TRUE(ann.list("fileTransfer").at(0).matches(R"({"abortReason":"GeneralFailure"})"));
  expectNothingLeft();
}

TEST_F(Files, TheDiskRunsFull) {
  ::signal(SIGXFSZ, SIG_IGN);  // the phones inherit that
  setBoth("logThreshold", "4");
  begin();
  // RLIMIT_FSIZE bounds each single file, here to 2 MiB against a transfer of 3 MiB. Writing past
  // it raises SIGXFSZ, which would end the process; as it is ignored, the write fails with EFBIG
  // instead.
  const rlimit full{.rlim_cur = 2 << 20, .rlim_max = 2 << 20};  // there is room for the database
  const auto [sent, received] = stuckHalfWay(3 << 20);
  // Put there after the acceptance: a failed transfer must leave an existing file as it was. It is
  // removed below because expectNothingLeft() wants no target.
  fileWith("target", "what was there");
  ASSERT_EQ(::prlimit(bob.pid(), RLIMIT_FSIZE, &full, nullptr), 0);
  server.behave();
  fails(bob, received, "WriteError");
  fails(ann, sent, "WriteError");
  EXPECT_EQ(bytesOf(target), "what was there");
  fs::remove(target);

  ASSERT_EQ(::prlimit(ann.pid(), RLIMIT_FSIZE, &full, nullptr), 0);
  // The limit binds writes only, so Ann fails over her own copy of the 3 MiB and not over the
  // source.
  fails(ann, send(folder / "long.bin"), "ReadError");
  expectNothingLeft();
}

TEST_F(Files, AProtectedOneIsReadByNobodyOnItsWay) {
  setBoth("logThreshold", "8");
  chat = startWithChat();
  exchangeKeys(ann, bob);
  std::string bytes;
  while (bytes.size() < 7 * chunk) bytes += "the treasure lies under the oak; ";
  const auto sent = send(fileWith("map.txt", bytes));
  EXPECT_TRUE(fetch(bob) == bytes);
  becomes(ann, sent, "Done");
  expectNowhere("treasure", {ann, bob});
  expectNowhere("see this", {ann, bob});
  expectNowhere("7472656173757265", {ann, bob});
  // Blobs have passed, yet no packet may show even their type.
  for (const auto& packet : server.packets()) EXPECT_FALSE(carries(packet, Type::FileTransferBlob));

  // A cancellation in the clear would end the protection.
  send(folder / "map.txt");
  // Waiting for the offer makes sure that a transfer is open when the chat ends, so that a
  // cancellation has to be sent.
  const std::string received = added(bob)["id"];
  stop(ann, chat);
  fails(bob, received, "RemoteCancel");
}

}  // namespace
}  // namespace testing_support
