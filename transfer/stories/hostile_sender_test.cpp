/*
 * Sends Bob's phone hand-made blobs in Ann's name and checks what it shows, answers and keeps on
 * disk. Only Bob's phone is started, so its answers are read from the packets at the server. A
 * test builds a blob, hands it over with toBob, takes the new transfer's id from added, and then
 * waits for its outcome. Empty folders are checked only after such a wait, because before it they
 * would prove nothing.
 */
#include "testing/transfer_story.h"

namespace testing_support {
namespace {

using testing::ElementsAre;
using testing::IsEmpty;

constexpr int expired = 1, failedWritingToFile = 4;  // the codes of errors

// Bob's phone, and packets in Ann's name.
struct HostileSender : TransferStory {
  // Makes Ann a contact of Bob's. The folder and the options are set before the phone starts; a
  // test that wants other settings changes them before it calls this.
  void begin(std::uint32_t capabilities = plainClient) {
    std::filesystem::create_directory(downloads);
    bob.options.capabilities = capabilities;
    bob.options.settings.core["fileTransfer.receive.directory"] = downloads;
    bob.setUp({ann});
    bob.start();
  }
  // Returns only once the transfer is Progressing, so a chunk sent afterwards meets an accepted
  // offer. The target is the same downloads/got each time, so one transfer should end before the
  // next is accepted.
  std::string offerAccepted(int fileId, std::size_t size) {
    toBob(blob(Blob::Type::Request, fileId, static_cast<std::int32_t>(size)));
    const std::string id = added(bob)["id"];
    accept(bob, id, downloads / "got");
    becomes(bob, id, "Progressing");
    return id;
  }
  // An error blob carries its code in blobId. The type is tested first, so that only error blobs
  // are opened for their fileId.
  int errorFor(int fileId) {
    const auto isError = isBlob(bob, Blob::Type::Error);
    const auto fits = [&](const server::Packet& packet) {
      return isError(packet) && messageIn<Blob>(packet)->fileId == fileId;
    };
    return messageIn<Blob>(server.awaitPacket(fits))->blobId;
  }
  Texts kept() { return namesIn(bob.home() / "kmxcore/files"); }

  const Path downloads = folder / "downloads";
  const std::string full = noise(chunk);
};

TEST_F(HostileSender, NamesAFileButNeverAFolder) {
  begin();
  // Each name with what may be left of it: the last part of the path, or nothing if that is empty
  // or made of dots. "../up" is thus offered as downloads/up, while "a/.." is shown without a
  // path.
  const std::pair<std::string, const char*> names[] = {
      {"../up", "up"}, {"/etc/passwd", "passwd"}, {"a/..", ""}, {"/", ""}, {".", ""}, {"", ""}};
  int fileId = 0;
  for (const auto type : {Blob::Type::Request, Blob::Type::Datagram, Blob::Type::Cloud}) {
    for (const auto& [name, suggested] : names) {
      const auto offer = blob(type, ++fileId, 2);
      offer->fileName = name;
      // The two bytes agree with the offered size of 2. Data and address are set for all three
      // types, so one body of the loop serves them all.
      offer->fileData = "hi";
      offer->cloudUrl = server.url("/store/files/0");
      toBob(offer);
      const auto shown = added(bob);
      EXPECT_EQ(shown.has("path") ? shown["path"].str() : "",
                *suggested ? downloads / suggested : "")
          << type << ' ' << name;
      if (*suggested) {
        EXPECT_EQ(shown["suggestedFilename"], suggested);
      }
      // The user's own choice is held to the folder too: downloads/../up lies beside downloads, so
      // it is refused whatever name was offered.
      accept(bob, shown["id"], downloads / "../up");
      fails(bob, shown["id"], "AccessDenied");
    }
  }
  const auto card = blob(Blob::Type::Datagram, ++fileId, 2, "text/x-vcard");
  card->fileName = "../../card";
  card->fileData = "hi";
  toBob(card);
  const std::string id = added(bob)["id"];
  // The card is kept without being accepted, under its transfer's id and not under the sent name.
  // It is the only entry, so the 18 refused offers before it have left nothing here.
  EXPECT_THAT(kept(), ElementsAre(id));
  EXPECT_THAT(namesIn(folder.path()), ElementsAre("downloads"));
  EXPECT_THAT(namesIn(downloads), IsEmpty());
}

TEST_F(HostileSender, ChunksThatDontFitEndTheTransfer) {
  begin();
  // Each offer below is for chunk + 1 bytes, so it takes two chunks: a full one at index 0 and a
  // single byte at index 1. The cases break this in turn: 17 bytes where 1 fits, index 2 of 2, a
  // count of 3, a short first chunk, a huge index and count, no slice at all, and a startIndex of
  // 1.
  struct {
    std::unique_ptr<Blob> chunk;
    const char* reason = "WriteError";
  } cases[] = {{chunkOf(1, 1, 2, "more than offered")},
               {chunkOf(2, 2, 2, "x")},
               {chunkOf(3, 2, 3, "x")},
               {chunkOf(4, 0, 2, "short")},
               {chunkOf(5, 0x7FFF, 0xFFFF, full)},
               {blob(Blob::Type::Chunk, 6), "GeneralFailure"},
               {chunkOf(7, 1, 2, "x"), "GeneralFailure"}};
  cases[6].chunk->fileSlice->startIndex = 1;
  for (const auto& [bad, reason] : cases) {
    const auto id = offerAccepted(bad->fileId, chunk + 1);
    toBob(bad);
    fails(bob, id, reason);
    // Bob's user sees two different reasons, but the sender gets the same code for both.
    EXPECT_EQ(errorFor(bad->fileId), failedWritingToFile);
  }
  toBob(blob(Blob::Type::Request, 8, 1));
  // One byte at index 0 of 1 would fit the offer, so only the missing acceptance makes it fail.
  toBob(chunkOf(8, 0, 1, "x"));  // before the user has said yes
  fails(bob, added(bob)["id"], "WriteError");
  EXPECT_THAT(staged(bob), IsEmpty());
  EXPECT_THAT(namesIn(downloads), IsEmpty());
}

TEST_F(HostileSender, ChunksMayComeInAnyOrderAndTwice) {
  begin();
  toBob(chunkOf(1, 2, 3, "end"));  // even before the offer
  // 2 * chunk + 3 bytes make three chunks, the last of them being the 3 bytes of "end" that came
  // before the offer.
  const auto id = offerAccepted(1, 2 * chunk + 3);
  toBob(chunkOf(1, 1, 3, full));
  // The same index again with other bytes: the first copy counts, as the comparison with full
  // shows.
  toBob(chunkOf(1, 1, 3, std::string(chunk, 'x')));
  toBob(chunkOf(1, 0, 3, full));
  becomes(bob, id, "Done");
  EXPECT_TRUE(bytesOf(downloads / "got") == full + full + "end");
  awaitBlob(bob, Blob::Type::DatagramReceived);
}

TEST_F(HostileSender, WhatBelongsToNoTransferIsAnsweredAndForgotten) {
  begin();
  // A chunk may come before its offer, so it is held for a while. Of these eleven only the first
  // is answered, which leaves ten waiting.
  for (int fileId = 1; fileId <= 11; ++fileId) toBob(chunkOf(fileId, 0, 2, full));
  toBob(blob(Blob::Type::Error, 20));  // these two get no answer
  toBob(blob(Blob::Type::RequestCancelled, 21));
  toBob(blob(Blob::Type::RequestAccepted, 22));
  toBob(blob(Blob::Type::RequestDeclined, 23));
  toBob(blob(Blob::Type::DatagramReceived, 24));
  toBob(blob(Blob::Type::type(9), 25));
  for (const int fileId : {1, 22, 23, 24, 25}) EXPECT_EQ(errorFor(fileId), expired);
  // The second error that Bob sends is for 22. So just one came before it, for file 1, and none
  // for files 2 to 11, 20 or 21.
  EXPECT_EQ(awaitBlob(bob, Blob::Type::Error, 2)->fileId, 22);
  EXPECT_THAT(bob.list("fileTransfer"), IsEmpty());
  EXPECT_THAT(staged(bob), IsEmpty());
}

TEST_F(HostileSender, BadOffersAreShownAndRefused) {
  begin();
  toBob(blob(Blob::Type::Request, 1, -1));
  fails(bob, added(bob)["id"], "TooLarge");

  const auto picture = blob(Blob::Type::Request, 2, 65537, "image/png");
  picture->fileData = "\2";  // offers a larger one, and doesn't say where
  toBob(picture);
  fails(bob, added(bob)["id"], "GeneralFailure");
  // The failed transfer has ended, so the same fileId can be offered again. This time it is shown
  // as a picture, and 65537 bytes are too many for it.
  picture->fileData = "\1";
  toBob(picture);
  pictureFails(bob, added(bob, "picture")["id"], "TooLarge");
  picture->fileData = "\3";  // asks for one that never was
  picture->fileId = 3;
  toBob(picture);
  EXPECT_EQ(errorFor(3), expired);

  for (int twice = 0; twice < 2; ++twice) toBob(blob(Blob::Type::Request, 4, 1));
  // The second offer with the same fileId ends the first one as well, so both entries fail.
  for (int twice = 0; twice < 2; ++twice) fails(bob, added(bob)["id"], "Expired");
  EXPECT_EQ(errorFor(4), expired);
}

TEST_F(HostileSender, WhatComesTwiceIsKeptOnce) {
  begin();
  Texts ids;
  for (const auto type : {Blob::Type::Datagram, Blob::Type::Cloud}) {
    const auto picture = blob(type, 1, 2, "image/png");
    picture->fileData = "hi";
    picture->messageId = 7 + ids.size();
    toBob(picture), toBob(picture);
    ids.push_back(added(bob, "picture")["id"]);
    // The second copy shows nothing to the user, so the log is the only sign that it was handled.
    // Without this wait the check of the kept files could pass too early. The count is 1 in the
    // first round and 2 in the second.
    bob.awaitLog("failing and ignoring request", ids.size());
    bob.settle();
    EXPECT_EQ(kept(), ids);
  }
}

TEST_F(HostileSender, OfAThousandOffersAHundredWait) {
  bob.options.settings.core["logThreshold"] = "3";
  begin();
  for (int fileId = 1; fileId <= 1000; ++fileId) {
    toBob(blob(Blob::Type::Request, fileId, 1));
    // After every 50 offers the test waits until Bob has shown the message for the last one, then
    // drops what was seen, so that neither side piles up a thousand.
    if (fileId % 50) continue;
    bob.seesIn("message", R"({"id":"$"})", fileId);
    bob.forget();
  }
  const auto picture = blob(Blob::Type::Cloud, 1001, 1, "image/png");
  picture->cloudUrl = server.url("/store/files/0");
  toBob(picture);
  bob.seesIn("picture", R"({"status":"RequestSend"})");
  // 1000 offers and one picture make 1001 rows: 100 offers and the picture still wait, and the
  // other 900 offers have ended.
  EXPECT_THAT(bob.sql("select AbortReason, count(*) from FileTransfers group by 1"),
              ElementsAre("NULL|101", "14|900"));
  EXPECT_THAT(staged(bob), IsEmpty());
  // The picture is shown as RequestSend, so nothing is fetched until the user agrees.
  EXPECT_THAT(server.calls("GET /store/*"), IsEmpty());

  // They take no place from photos, nor from what the user sends.
  const auto photo = blob(Blob::Type::Request, 1002, 2, "image/png");
  photo->fileData = "\1";
  toBob(photo), toBob(chunkOf(1002, 0, 1, "hi"));
  bob.seesIn("picture", R"({"status":"Idle","success":true})");
  bob.say(R"({"fileTransferSend":{"path":"$","description":"","to":["$"]}})",
          fileWith("own.bin", "own"), startChat(bob, ann));
  bob.seesIn("fileTransfer", R"({"incoming":false,"status":"Request"})");
}

TEST_F(HostileSender, APictureThatAStrangerPointsToWaitsForTheUser) {
  bob.setUp();
  bob.start();
  toBob(blob(Blob::Type::Request, 9, 1));  // of a kind that only contacts may send
  EXPECT_EQ(errorFor(9), expired);
  EXPECT_THAT(bob.shown(R"({"listAdd":{"type":"user"}})"), IsEmpty());

  server.script("GET /elsewhere", server::Reply{.body = "large"}, server.always);
  const auto picture = blob(Blob::Type::Cloud, 1, 5, "image/png");
  picture->isOuterCircle = true;
  picture->cloudUrl = server.url("/elsewhere");
  // Four rounds: 1 and 2 without a small form, 3 and 4 with one; the odd ones are cancelled, the
  // even ones accepted. messageId is an optional, hence the star in the increment.
  for (picture->messageId = 1; picture->messageId <= 4; ++*picture->messageId) {
    if (picture->messageId == 3) picture->fileData = "small";
    toBob(picture);
    const auto offer = bob.seesIn("picture", R"({"status":"RequestSend"})");
    EXPECT_EQ(offer.has("smallestPicturePath"), picture->fileData.has_value());
    const std::string id = offer["id"];
    if (*picture->messageId % 2) {
      ask(bob, "pictureCancel", id);
      pictureFails(bob, id, "LocalCancel");
      // A cancelled picture adds no fetch: 1 / 2 gives 0 calls after the first round, and 3 / 2
      // gives 1 after the third, the one from round 2.
      EXPECT_EQ(server.calls("GET /elsewhere").size(), *picture->messageId / 2u);
    } else {
      if (picture->fileData) bob.restart();  // it goes on waiting
      ask(bob, "pictureAcceptSend", id);
      EXPECT_EQ(bytesOf(bob.seesIn("picture", R"({"id":"$","status":"Idle","success":true})",
                                   id)["largestPicturePath"]),
                "large");
    }
  }
  // The loop has left messageId at 5, so this is a new picture. It is still waiting when its chat
  // is ended, and has to go with it.
  toBob(picture);
  const auto offer = bob.seesIn("picture", R"({"status":"RequestSend"})");
  stop(bob, chatOf(bob.seesIn("message", R"({"pictureTransferId":"$"})", offer["id"])));
  bob.seesRemoved("picture", R"({"id":"$"})", offer["id"]);
}

TEST_F(HostileSender, APictureWithoutEndIsNotFetchedToItsEnd) {
  begin();
  // Without a Content-Length the body ends only when the connection closes, and this one stays
  // open after 21 MiB. The picture claims 10 MiB, so Bob must give up by counting what arrives.
  server.script("GET /endless", {.raw = "HTTP/1.1 200 OK\r\n\r\n" + std::string(21 << 20, 'x'),
                                 .then = server::HttpServer::Then::Hang});
  const auto picture = blob(Blob::Type::Cloud, 1, 10 << 20, "image/png");
  picture->cloudUrl = server.url("/endless");
  toBob(picture);
  pictureFails(bob, "1", "TooLarge");
  bob.settle();
  EXPECT_THAT(kept(), IsEmpty());

  picture->cloudUrl = "file://" + (bob.home() / "platform.cfg").string();
  toBob(picture);
  bob.awaitLog("will try again later");
  // The local file named by the address is not copied: the second transfer's file stays empty.
  EXPECT_EQ(bytesOf(bob.home() / "kmxcore/files/2"), "");
}

}  // namespace
}  // namespace testing_support
