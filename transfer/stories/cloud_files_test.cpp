/*
 * Tests files and pictures that travel through a store on the web: the sender uploads, the offer
 * then reaches the receiver, and he downloads. Small files go inside the offer instead. script(),
 * hold() and spoil() make the store's answers fail, wait or break, and behave() ends the trouble.
 * Between tries a story calls pass() or sleep() to bring on the next one. The number of calls to
 * the server shows whether work was shared, resumed or begun again.
 */
#include "programs/server/services/file_store.h"
#include "testing/pictures.h"
#include "testing/transfer_story.h"

namespace testing_support {
namespace {

using testing::ElementsAre;
using testing::IsEmpty;

using namespace std::chrono_literals;

constexpr auto uploads = "POST /store/*", downloads = "GET /store/*";
// Nothing is sent and the connection closes, so to the client the network has failed and not the
// store.
const server::Reply noAnswer{.raw = "", .then = server::HttpServer::Then::Close};

struct Cloud : TransferStory {
  void begin(Phones phones) {
    startProtected(*this, phones, cloudClient);
    chat = startChat(ann, bob);
  }
  // Each connection breaks when it has brought 20,000 bytes. One answer is a page.
  void breakDownloads(int page = 0) {
    // left belongs to the rule and counts down with each download: 8 makes the eighth answer the
    // page, while 0 goes straight to -1 and gives none.
    server.spoil([left = page](const server::Call& call, server::Reply& reply) mutable {
      if (!call.matches(downloads)) return;
      if (--left == 0) reply = {.body = "<html>We'll be back soon</html>"};
      if (reply.body.size() <= 20000) return;
      // Content-Length still promises the whole body, so the client can tell that the connection
      // broke early. Answers of up to 20,000 bytes pass untouched; thus 60,000 bytes take three
      // requests if each asks for the rest.
      std::string raw =
          fill("HTTP/1.1 $ Part\r\nContent-Length: $\r\n", reply.status, reply.body.size());
      for (const auto& header : reply.headers) raw += header + "\r\n";
      reply.raw = raw + "\r\n" + reply.body.substr(0, 20000);
      reply.then = server::HttpServer::Then::Close;
    });
  }
  // More than the 56,320 bytes that fit inside an offer, so this content needs the store.
  const std::string bytes = noise(60000);
};

TEST_F(Cloud, SmallFilesGoInsideTheOfferAndOthersThroughTheStore) {
  begin({ann, bob});
  for (const std::size_t size : {std::size_t{1}, chunk + 1, std::size_t{56320}}) {
    becomes(ann, send(fileWith("small.bin", noise(size))), "Done");
    EXPECT_TRUE(bytesOf(added(bob)["path"]) == noise(size)) << size;
  }
  // The empty file is an exception: it waits at Request until Bob accepts, yet needs no upload.
  becomes(ann, send(fileWith("empty.bin", "")), "Request");
  EXPECT_EQ(fetch(bob), "");
  EXPECT_THAT(server.calls(uploads), IsEmpty());
  // One byte too many for the offer, and 20 MiB, the most that may be sent at all.
  for (const auto size : {56321ul, 20ul << 20}) {
    const auto large = noise(size);
    becomes(ann, send(fileWith("a b.bin", large)), "Done");
    EXPECT_TRUE(fetch(bob) == large) << size;
  }
  const auto upload = server.awaitCall(uploads);
  EXPECT_EQ(upload.query.at("filename"), "a b.bin");
  EXPECT_EQ(ann.log().find("00000000000000000"), std::string::npos);  // the token

  // Id 5 is the file of 56,321 bytes, after three small ones and the empty one. A finished
  // transfer stays Done.
  ask(bob, "fileTransferCancel", "5");  // too late
  EXPECT_EQ(bob.element("fileTransfer", R"({"id":"5"})")["status"], "Done");
  fails(ann, send(fileWith("huge.bin", std::string((20 << 20) + 1, 'x'))), "TooLarge");
}

TEST_F(Cloud, AConferenceSharesOneUpload) {
  begin({ann, bob, cat});
  startConference({bob, cat});
  send(fileWith("a.bin", bytes));
  EXPECT_TRUE(fetch(bob) == bytes);
  EXPECT_TRUE(fetch(cat) == bytes);
  EXPECT_EQ(server.calls(uploads).size(), 1u);
}

TEST_F(Cloud, APictureIsFetchedUnaskedUnlessItIsTimed) {
  begin({ann, bob});
  const auto photo = makeJpeg(samplePixels(1600, 1200));
  sendPicture(fileWith("photo.jpg", photo));
  EXPECT_EQ(referencePixels(bytesOf(added(bob, "picture")["smallestPicturePath"])).width, 640u);
  EXPECT_TRUE(bytesOf(bob.seesIn("picture", R"({"status":"Idle"})")["largestPicturePath"]) ==
              photo);

  sendPicture(folder / "photo.jpg", R"("ephemeral":{"viewTime":5})");
  bob.seesIn("ephemeralMetaData", R"({"viewTime":5})");
  // Still the upload of the first photo, so the timed one did without the store. Its metadata is
  // awaited first, so that the count is not taken too early.
  EXPECT_EQ(server.calls(uploads).size(), 1u);
}

TEST_F(Cloud, WhatTheNetworkStoppedGoesOnThoughItsPathNamesAnotherFile) {
  begin({ann, bob});
  server.script(uploads, noAnswer, server.always);
  // Delete gives up the path, which another file of equal length then takes. Only the content can
  // reveal a mix-up, so the first file's bytes must have been kept for the later try.
  send(fileWith("a.bin", bytes), R"("ownershipPolicy":"Delete")");
  ann.awaitLog("will try again later");
  server.behave();
  const std::string other(bytes.size(), 'x');
  send(fileWith("a.bin", other));
  // The second file overtakes the first, which still waits for its next try.
  EXPECT_TRUE(fetch(bob) == other);

  const std::string id = added(bob)["id"];
  server.script(downloads, noAnswer, server.always);
  accept(bob, id, folder / "got");
  bob.awaitLog("will try again later");
  server.behave();
  bob.pass();
  becomes(bob, id, "Done");
  EXPECT_TRUE(bytesOf(folder / "got") == bytes);
}

TEST_F(Cloud, AFileThatGrowsBeforeItLeavesArrivesAsItIs) {
  begin({ann, bob});
  server.script(uploads, noAnswer, server.always);
  const auto file = fileWith("notes.txt", bytes);
  send(file);
  ann.awaitLog("will try again later");
  server.behave();
  // Without an ownershipPolicy the later try sends the source as it is by then: 60,004 bytes, not
  // the 60,000 that it had at first.
  std::ofstream(file, std::ios::app) << "more";
  ann.pass();
  EXPECT_TRUE(fetch(bob) == bytes + "more");
}

TEST_F(Cloud, WhatWaitsForTheStoreStopsNothingElse) {
  // There is one place only, so a picture that waits for its next try must give it up, or Bob's
  // own file could not go.
  bob.options.settings.core["fileTransfer.maxConcurrentTransfers"] = "1";
  begin({ann, bob});
  server.script(downloads, noAnswer, server.always);
  sendPicture(fileWith("photo.jpg", makeJpeg(samplePixels(1600, 1200))));
  bob.awaitLog("will try again later");
  bob.say(R"({"fileTransferSend":{"path":"$","description":"","to":["$"]}})",
          fileWith("small.bin", "small"), startChat(bob, ann));
  bob.seesIn("fileTransfer", R"({"incoming":false,"status":"Done"})");
}

TEST_F(Cloud, ADownloadThatBreaksAsksForTheRest) {
  begin({ann, bob});
  send(fileWith("a.bin", bytes));
  const std::string id = added(bob)["id"];
  breakDownloads();
  // Two answers without the content come first, a page from some other network and a 503. Neither
  // may end the download or be saved as the file.
  server.script(downloads, server::Reply{.body = "<html>Welcome to our network</html>"});
  server.script(downloads, {.status = 503});
  accept(bob, id, folder / "got");
  for (const int answers : {1, 2}) bob.awaitLog("will try again later", answers), bob.pass();
  becomes(bob, id, "Done");
  EXPECT_TRUE(bytesOf(folder / "got") == bytes);
  // Two useless answers, then three parts of 20,000 bytes.
  EXPECT_EQ(server.calls(downloads).size(), 2u + 3u);
}

TEST_F(Cloud, WhatTheStoreCantGiveHoldsUpNoOtherFile) {
  begin({ann, bob});
  // The first file cannot be had at all, the second fails once. Two lines in the log stand for one
  // try of each, the third for the first file failing again.
  server.script("GET /store/files/0", {.status = 503}, server.always);
  server.script("GET /store/files/1", {.status = 503});
  for (const char* name : {"a.bin", "b.bin"}) {
    send(fileWith(name, bytes));
    accept(bob, added(bob)["id"], folder / fill("got $", name));
  }
  for (const int answers : {2, 3}) bob.awaitLog("will try again later", answers), bob.pass();
  becomes(bob, "2", "Done");
}

TEST_F(Cloud, WhatBeginsAnewAfterEachBreakWaits) {
  // Two tries without gain must lead to a longer wait: five passes may not bring a third, but two
  // minutes of sleep must. It succeeds, because behave() comes before the sleep.
  const auto waits = [&](Phone& phone, const char* calls) {
    eventually("a second try", [&] {
      phone.pass();
      return server.calls(calls).size() >= 2;
    });
    phone.awaitLog("will try again later", 2);
    for (int i = 0; i < 5; ++i) phone.pass(), phone.settle();
    server.behave();
    phone.sleep(2min);
    phone.settle();  // nobody looks at it
  };
  ann.sleep(0s), bob.sleep(0s);
  begin({ann, bob});
  server.script(uploads, noAnswer, server.always);
  send(fileWith("a.bin", bytes));
  waits(ann, uploads);
  const std::string id = added(bob)["id"];
  EXPECT_EQ(server.calls(uploads).size(), 3u);

  // Without ranges each download starts from the first byte, so a broken one gains nothing and the
  // wait grows as it does for the upload.
  server.use<server::FileStore>()->knowsRanges = false;
  breakDownloads();
  accept(bob, id, folder / "got");
  waits(bob, downloads);
  becomes(bob, id, "Done");
  EXPECT_TRUE(bytesOf(folder / "got") == bytes);
  EXPECT_EQ(server.calls(downloads).size(), 3u);
}

TEST_F(Cloud, APageAfterManyBreaksCostsMinutesAndNotAnHour) {
  bob.sleep(0s);
  begin({ann, bob});
  send(fileWith("a.bin", noise(200000)));
  const std::string id = added(bob)["id"];
  // Seven connections bring 140,000 of the 200,000 bytes, and the eighth brings the page. Breaks
  // that brought something must not lengthen the wait, so two minutes are enough.
  breakDownloads(8);
  accept(bob, id, folder / "got");
  bob.awaitLog("will try again later", 8);
  bob.sleep(2min);
  bob.pass();
  becomes(bob, id, "Done");
}

TEST_F(Cloud, PicturesThatWouldBeTooManyAtOnceComeLater) {
  bob.options.settings.core["fileTransfer.maxConcurrentTransfers"] = "1";
  begin({ann, bob});
  // The single 404 goes to the first picture, which holds the only place. Its failure must free
  // that place for the other two.
  server.script(downloads, {.status = 404});
  server.hold(downloads);
  std::vector<std::string> ids;
  for (const std::uint32_t width : {1600, 1500, 1400}) {
    sendPicture(fileWith(std::to_string(width), makeJpeg(samplePixels(width, 1200))));
    ids.push_back(added(bob, "picture")["id"]);
  }
  server.behave();
  pictureFails(bob, ids[0], "CloudServerError");
  for (const auto& id : {ids[1], ids[2]}) {
    bob.seesIn("picture", R"({"id":"$","status":"Idle","success":true})", id);
  }
}

TEST_F(Cloud, WhatWasOfferedOrUnderWayIsStillThereAfterAKill) {
  begin({ann, bob});
  server.hold(downloads);
  send(fileWith("a.bin", bytes));
  const std::string waiting = added(bob)["id"];
  send(fileWith("b.bin", bytes));
  const std::string cut = added(bob)["id"];
  accept(bob, cut, folder / cut);
  const auto photo = makeJpeg(samplePixels(1600, 1200));
  sendPicture(fileWith("photo.jpg", photo));
  const std::string picture = added(bob, "picture")["id"];
  // The accepted file and the picture must both be downloading when Bob is killed, or nothing
  // would be cut off.
  server.awaitCall(downloads, 2);
  bob.kill();
  server.behave();
  bob.start();
  // The file that was under way is accepted a second time, like the one that only waited. The
  // picture, otherwise fetched unasked, now needs pictureAcceptSend.
  for (const auto& id : {waiting, cut}) {
    accept(bob, id, folder / id);
    becomes(bob, id, "Done");
    EXPECT_TRUE(bytesOf(folder / id) == bytes);
  }
  ask(bob, "pictureAcceptSend", picture);
  EXPECT_TRUE(bytesOf(bob.seesIn("picture", R"({"status":"Idle"})")["largestPicturePath"]) ==
              photo);
}

TEST_F(Cloud, TheStoreFails) {
  begin({ann, bob});
  const auto file = fileWith("a.bin", bytes);
  // An error status, text that is not JSON, and a downloadUrl that is a number: the store did
  // answer, so the upload fails instead of being tried again.
  for (const auto& reply : {server::Reply{.status = 503}, server::jsonReply("<html>"),
                            server::jsonReply(R"({"loginResults":{"downloadUrl":7}})")}) {
    server.script(uploads, reply);
    fails(ann, send(file), "CloudServerError");
  }
  send(file);
  const std::string id = added(bob)["id"];
  // For a download a 404 is final, unlike a 503.
  server.script(downloads, {.status = 404, .body = "gone"});
  accept(bob, id, folder / "got");
  fails(bob, id, "CloudServerError");
  bob.settle();
  EXPECT_THAT(namesIn(folder.path()), ElementsAre("a.bin"));
}

TEST_F(Cloud, AnUploadThatIsGivenUpIsNeverOffered) {
  begin({ann, bob});
  server.hold(uploads);
  const auto cancelled = send(fileWith("a.bin", bytes));
  const auto deleted = send(fileWith("b.bin", bytes));
  // Both uploads must be under way before they are given up, since their late results are what
  // matters: each finds no upload left to report to.
  server.awaitCall(uploads, 2);
  ask(ann, "fileTransferCancel", cancelled);
  fails(ann, cancelled, "LocalCancel");
  ann.say(R"({"deleteMessage":{"conversationUri":"$","id":"2"}})", chat);
  ann.seesRemoved("fileTransfer", R"({"id":"$"})", deleted);
  server.behave();
  ann.awaitLog("Unable to find upload to report result", 2);

  // Nor is an offer kept whose chat is gone.
  send(fileWith("c.bin", bytes));
  const auto offer = added(bob);
  // The next offer that Bob sees is the third file, so neither of the others was sent.
  EXPECT_EQ(offer["suggestedFilename"], "c.bin");
  stop(bob, offer["conversationUri"]);
  bob.seesRemoved("fileTransfer", R"({"id":"$"})", offer["id"]);

  // A download that is cancelled leaves no file.
  server.hold(downloads);
  send(folder / "c.bin");
  const std::string id = added(bob)["id"];
  accept(bob, id, folder / "got");
  ask(bob, "fileTransferCancel", id);
  fails(bob, id, "LocalCancel");
  EXPECT_THAT(namesIn(folder.path()), ElementsAre("a.bin", "b.bin", "c.bin"));
}

TEST_F(Cloud, NothingWaitsForEver) {
  for (Phone* phone : {&ann, &bob}) {
    phone->options.settings.core["fileTransfer.cloud.uploadRetryPeriod"] = "1";
  }
  begin({ann, bob});
  server.hold("* /store/*");
  fails(ann, send(fileWith("a.bin", bytes)), "Timeout");

  // Ann's upload never got through, so the offer is made by hand; its address lies on the server
  // that holds back all answers.
  const auto offer = blob(Blob::Type::Cloud, 1, 100);
  offer->cloudUrl = server.url("/store/files/0");
  toBob(offer);
  const std::string id = added(bob)["id"];
  // Request is also the status of an offer not yet accepted, so what Bob has seen before must be
  // forgotten.
  bob.forget();
  accept(bob, id, folder / "got");
  // A download that runs out of time goes back to being an offer instead of failing.
  becomes(bob, id, "Request");
  EXPECT_THAT(namesIn(folder.path()), ElementsAre("a.bin"));
}

}  // namespace
}  // namespace testing_support
