// Files in other chats than a plain one between contacts, and in other folders than the usual.
#include "testing/pictures.h"
#include "testing/transfer_story.h"

namespace testing_support {
namespace {

namespace fs = std::filesystem;
using testing::IsEmpty;

struct FilesElsewhere : TransferStory {
  Json smallPictureAt(Phone& phone) {
    return phone.seesIn("picture", R"({"status":"Idle","success":true})");
  }
  // Bob asks for it, and Ann agrees.
  std::string largePicture(const std::string& received) {
    // The small picture has already shown Idle with success, the same pattern that the last line
    // waits for. What Bob has seen is settled and dropped before he asks, so that the path comes
    // from the large one.
    bob.settle(), bob.forget();
    ask(bob, "pictureRequestHigherQuality", received);
    ask(ann, "pictureAcceptHigherQuality",
        ann.seesIn("picture", R"({"status":"RequestHigherQuality"})")["id"]);
    return bytesOf(smallPictureAt(bob)["largestPicturePath"]);
  }
  Path photo() const { return fileWith("photo.jpg", makeJpeg(samplePixels(1200, 900))); }

  // Must stay above document, whose initializer writes these bytes: members are initialized in the
  // order of their declaration.
  const std::string bytes = noise(2 * chunk);
  const Path document = fileWith("minutes.txt", bytes);
};

TEST_F(FilesElsewhere, APrivateChatTakesItsPicturesWithIt) {
  startAsContacts({ann, bob});
  ann.say(R"({"startChat":{"conversationUri":"kmxpim://conversation/p1","invitee":{"pin":"$"},
                           "requestPrivate":true}})",
          bob.pin);
  // Each end uses the privateUri that its own phone shows: Bob accepts with his, and Ann's becomes
  // the chat that she sends to and ends below.
  bob.say(R"({"conversationAccept":{"conversationUri":"$"}})",
          bob.seesIn("conversation", R"({"privateData":{"state":"Requested"}})")["privateUri"]);
  chat =
      ann.seesIn("conversation", R"({"privateData":{"state":"Established"}})")["privateUri"].str();
  send(document);
  // Compared inside EXPECT_TRUE, since EXPECT_EQ would print both strings of noise when they
  // differ.
  EXPECT_TRUE(fetch(bob) == bytes);
  sendPicture(photo());
  EXPECT_TRUE(largePicture(smallPictureAt(bob)["id"]) == bytesOf(folder / "photo.jpg"));

  stop(ann, chat);
  for (Phone* phone : {&ann, &bob}) {
    // The picture's removal is awaited first, and only then are the table and the folder read.
    // Both phones must be empty, though Ann alone ended the chat.
    phone->seesRemoved("picture", "{}");
    EXPECT_THAT(phone->sql("select 1 from FileTransfers"), IsEmpty());
    EXPECT_THAT(namesIn(phone->home() / "kmxcore/files"), IsEmpty());
  }
}

TEST_F(FilesElsewhere, AProtectedConferenceGetsFilesAndPictures) {
  startProtected(*this, {ann, bob, cat}, automaticClient);
  chat = startProtectedConference();
  write(ann, chat, "hello");
  gets(bob, "hello"), gets(cat, "hello");
  send(document);
  EXPECT_TRUE(fetch(bob) == bytes);
  EXPECT_TRUE(fetch(cat) == bytes);
  sendPicture(photo());
  smallPictureAt(cat);
  EXPECT_TRUE(largePicture(smallPictureAt(bob)["id"]) == bytesOf(folder / "photo.jpg"));
  // Has to come last, since it looks at the packets the server has seen so far: the files and
  // pictures have arrived by now, yet none of these packets may show itself as a FileTransferBlob.
  for (const auto& packet : server.packets()) EXPECT_FALSE(carries(packet, Type::FileTransferBlob));
}

TEST_F(FilesElsewhere, AStrangerGetsThemUntilHeBlocksTheSender) {
  startAsStrangers({ann, bob});
  chat = startChat(ann, bob);
  sendPicture(photo());
  smallPictureAt(bob);
  send(document);
  EXPECT_TRUE(fetch(bob) == bytes);

  bob.say(R"({"addUserBlockedItem":{"regId":1001,"pin":"$","types":["IncomingMessage"]}})",
          ann.pin);
  // Bob's phone must have taken in the block before the second file leaves, or that file could
  // still get through.
  bob.seesIn("userBlockedItem", "{}");
  send(document);
  ann.seesIn("message", R"({"status":"Failed"})");
  EXPECT_THAT(bob.sql("select 1 from FileTransfers where State = 0"), IsEmpty());
}

TEST_F(FilesElsewhere, ALargePictureIsShrunkToWhatMayBeSent) {
  const Path source = fileWith("photo.jpg", makeJpeg(samplePixels(2600, 1300)));
  // One byte less than the source, so the photo can't go out as it is. The large picture that Bob
  // gets is then 1280 pixels wide instead of 2600.
  ann.options.settings.core["fileTransfer.transmit.maxSize"] =
      std::to_string(fs::file_size(source) - 1);
  startAsContacts({ann, bob});
  chat = startChat(ann, bob);
  sendPicture(source);
  EXPECT_EQ(referencePixels(largePicture(smallPictureAt(bob)["id"])).width, 1280u);
}

TEST_F(FilesElsewhere, ALinkedFolderReceivesThem) {
  fs::create_directory(folder / "card"), fs::create_directory(folder / "media");
  // media/link leads to card, so a file accepted as media/link/got has to turn up as card/got.
  fs::create_directory_symlink(folder / "card", folder / "media/link");
  bob.options.settings.core["fileTransfer.receive.directory"] = folder / "media!";
  startAsContacts({ann, bob});
  chat = startChat(ann, bob);
  send(document);
  const std::string id = added(bob)["id"];
  accept(bob, id, folder / "media/link/got");
  becomes(bob, id, "Done");
  EXPECT_TRUE(bytesOf(folder / "card/got") == bytes);
}

TEST_F(FilesElsewhere, ARecipientWhoIsLongGoneEndsTheTransfer) {
  startAsContacts({ann, bob});
  chat = startChat(ann, bob);
  const auto isChunk = isBlob(ann, Blob::Type::Chunk);
  // Bob doesn't get this chunk, so the transfer can't simply finish. The report below names the id
  // of the same packet; Ann fails by it, and Bob then sees his side interrupted.
  server.intercept({server::Fate::Lose}, isChunk);
  const auto sent = send(document);
  const std::string received = added(bob)["id"];
  accept(bob, received, folder / "got");
  constexpr int stale = 16;
  server.report(ann.pin, {.id = server.awaitPacket(isChunk).id,
                          .contentType = "YUL_IM",
                          .error = stale,
                          .destinations = {bob.pin},
                          .lastActive = {1700000000}});
  fails(ann, sent, "GeneralFailure");
  fails(bob, received, "RemoteInterrupted");
  ann.seesIn("user", R"({"lastConnectedTime":"*"})");
}

}  // namespace
}  // namespace testing_support
