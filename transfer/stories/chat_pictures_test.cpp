/*
 * Follows pictures from one phone to another in two steps: a small form that normally comes by
 * itself, and the original, which goes once the receiver asks and the sender agrees. A story calls
 * sendPicture() for Ann and arrives() for Bob, who have separate ids for the same picture;
 * largeOf() then waits for the original and returns its bytes. The stories also cover restarts,
 * refusals, removal and older clients. With the fixture Pictures the phones already run when a
 * story begins, so a changed option needs a restart.
 */
#include "testing/pictures.h"

#include "testing/account_story.h"
#include "testing/transfer_story.h"

namespace testing_support {
namespace {

// The photo is a member initializer and so is written before SetUp() starts the phones, anew for
// each story.
struct Pictures : TransferStory {
  void SetUp() override {
    startAsContacts({ann, bob});
    chat = startChat(ann, bob);
  }
  Json arrives() { return bob.seesIn("picture", R"({"status":"Idle","success":true})"); }
  // Bob has the small form of the photo, and has asked for the large one.
  std::pair<std::string, std::string> askedForLarge() {
    const auto sent = sendPicture(photo);
    const std::string received = arrives()["id"];
    ask(bob, "pictureRequestHigherQuality", received);
    ann.seesIn("picture", R"({"id":"$","status":"RequestHigherQuality"})", sent);
    return {sent, received};
  }
  // Measures the photo as it is on disk now, so a story must not replace or remove that file
  // before the call. The wait ends when successfulSize equals the whole file.
  std::string largeOf(const std::string& id) {
    const auto size = std::filesystem::file_size(photo);
    return bytesOf(bob.seesIn("picture", R"({"id":"$","status":"Idle","successfulSize":$})", id,
                              size)["largestPicturePath"]);
  }

  Path photo = fileWith("photo.jpg", makeJpeg(samplePixels(1200, 900)));
};

TEST_F(Pictures, APhotoArrivesSmallAndUprightAndLargeOnRequest) {
  // In Exif, tag 0x112 of type 3, a 16-bit number, holds the orientation, and 6 means that a
  // viewer has to turn the image a quarter to the right.
  constexpr std::uint16_t orientation = 0x112, turnRight = 6;
  const auto segment = exifSegment(true, {{orientation, 3, {turnRight}}});
  photo = fileWith("photo.jpg", makeJpeg(samplePixels(4000, 3000), {.segment = segment}));
  const auto sent = sendPicture(photo);
  const auto picture = arrives();
  const auto small = bytesOf(picture["smallestPicturePath"]);
  EXPECT_LE(small.size(), 56320u);
  const auto pixels = referencePixels(small);
  // Turned, 4000 by 3000 becomes 3000 by 4000; divided by 6.25 that is 480 by 640.
  ASSERT_EQ(std::pair(pixels.width, pixels.height), std::pair(480u, 640u));
  // A turn to the right takes the upper left to the upper right, hence x = 475 of 480. The bounds
  // leave room for the losses of JPEG.
  const auto* corner = pixels.at(475, 4);  // red, which was at the upper left
  EXPECT_TRUE(corner[0] > 200 && corner[1] < 60 && corner[2] < 60);
  EXPECT_TRUE(picture.matches(R"({"higherQualityAvailable":true,"description":"see this"})"));
  EXPECT_TRUE(bytesOf(ann.seesIn("picture", R"({"status":"Idle"})")["smallestPicturePath"]) ==
              small);

  ask(bob, "pictureRequestHigherQuality", picture["id"]);
  ann.seesIn("picture", R"({"status":"RequestHigherQuality"})");
  ask(ann, "pictureAcceptHigherQuality", sent);
  ask(ann, "pictureAcceptHigherQuality", sent);  // an impatient user
  EXPECT_TRUE(largeOf(picture["id"]) == bytesOf(photo));
}

TEST_F(Pictures, StayWhenTheCoreOnceStartsWithoutTheKey) {
  sendPicture(photo);
  const std::string file = arrives()["smallestPicturePath"], before = bytesOf(file);
  // Three starts in turn, the middle one with a different databaseKey. After the last, both the
  // contact and the picture's file must still be there.
  for (const char* key : {"key", "", "key"}) {
    bob.options.databaseKey = key;
    bob.restart();
  }
  EXPECT_EQ(bob.list("contact").size(), 1u);
  EXPECT_TRUE(bytesOf(file) == before);
}

TEST_F(Pictures, TheLargeOneGoesUnaskedIfTheUserLikesButNotWithoutEnd) {
  // Takes the place of the user's acceptance: no pictureAcceptHigherQuality follows, yet the large
  // form comes.
  ann.say(R"({"requestListChange":{"type":"global","elements":[
              {"name":"autoLargePictures","value":true}]}})");
  sendPicture(photo);
  std::string received = arrives()["id"];
  ask(bob, "pictureRequestHigherQuality", received);
  EXPECT_TRUE(largeOf(received) == bytesOf(photo));

  const auto sent = sendPicture(photo);
  // Bob must have the small form before he stops; from then on his requests are forged.
  received = arrives()["id"].str();
  ann.seesIn("picture", R"({"id":"$","status":"Idle","success":true})", sent);
  bob.stop();
  const auto request = blob(Blob::Type::Request, 0, 0, "image/jpeg");
  request->fileData = "\3";
  // Names the picture that is asked for; the newest record comes first.
  request->fileDescription =
      ann.sql("select LargeUri from PictureTransfers order by PictureTransferId desc")[0];
  // Requests 1 to 5 are accepted unasked. The awaited count is one higher than fileId because the
  // first photo already took one acceptance: 2 after the first forged request, 6 after the fifth.
  // The sixth is left to the user, as RequestHigherQuality shows.
  for (request->fileId = 1; request->fileId <= 6; ++request->fileId) {
    forge(bob, ann, *request, plainClient);
    if (request->fileId <= 5) awaitBlob(ann, Blob::Type::RequestAccepted, 1 + request->fileId);
  }
  ann.seesIn("picture", R"({"id":"$","status":"RequestHigherQuality"})", sent);
}

TEST_F(Pictures, TheLargeOneCanBeAskedForAgainWhenItWasCutOff) {
  server.intercept({server::Fate::Lose}, isBlob(bob, Blob::Type::DatagramReceived));
  const auto [sent, received] = askedForLarge();
  server.behave();
  // First the receiver restarts, then the sender, and each time the request is cancelled and made
  // again. forget() comes before it, because Ann has already seen this very status for this id.
  for (Phone* phone : {&bob, &ann}) {
    phone->restart();
    ann.forget();
    ask(bob, "pictureCancel", received);
    ask(bob, "pictureRequestHigherQuality", received);
    ann.seesIn("picture", R"({"id":"$","status":"RequestHigherQuality"})", sent);
  }
  ask(ann, "pictureAcceptHigherQuality", sent);
  EXPECT_TRUE(largeOf(received) == bytesOf(photo));
}

TEST_F(Pictures, OneForAPhoneThatIsOffIsDoneOnceTheRelayHasIt) {
  ann.stop(), ann.sleep({}), ann.start();
  bob.stop();
  Texts ids;
  // Two ways to spend the night: a restart, and a day's sleep without one. After either, the
  // record must count as successful although Bob was off and never answered.
  for (const auto& night : {std::function([&] { ann.restart(); }), std::function([&] {
                              ann.sleep(std::chrono::days(1)), ann.settle();
                            })}) {
    ids.push_back(sendPicture(photo));
    // The chat's messages count from 1, so the number of pictures so far is the id of the latest.
    reaches(ann, std::to_string(ids.size()), "Sent");
    night();
    const auto picture = ann.element("picture", fill(R"({"id":"$"})", ids.back()));
    EXPECT_TRUE(picture.matches(R"({"status":"Idle","success":true})"));
  }
  // Without the relay the picture cannot get that far, and after the restart its record shows a
  // failure.
  server.stopRelay();
  const auto unsent = sendPicture(photo);
  ann.restart();
  EXPECT_EQ(ann.element("picture", fill(R"({"id":"$"})", unsent))["mostRecentError"],
            "GeneralFailure");
  server.startRelay();

  bob.start();
  // unsent is not among ids: only the two pictures that the relay took are followed here, in the
  // order of sending. Their originals can still be had after the nights.
  for (const auto& sent : ids) {
    const std::string received = arrives()["id"];
    ask(bob, "pictureRequestHigherQuality", received);
    ann.seesIn("picture", R"({"id":"$","status":"RequestHigherQuality"})", sent);
    ask(ann, "pictureAcceptHigherQuality", sent);
    EXPECT_TRUE(largeOf(received) == bytesOf(photo));
  }
}

TEST_F(Pictures, TheLargeOneIsRefusedOrGone) {
  auto [sent, received] = askedForLarge();
  ask(ann, "pictureCancel", sent);
  pictureFails(ann, sent, "Declined");
  pictureFails(bob, received, "Declined");

  std::tie(sent, received) = askedForLarge();
  // Other content under the same path must not go out as the original: Ann reports FileNotFound
  // and Bob an interruption.
  fileWith("photo.jpg", "something else");
  ask(ann, "pictureAcceptHigherQuality", sent);
  pictureFails(ann, sent, "FileNotFound");
  pictureFails(bob, received, "RemoteInterrupted");
}

TEST_F(Pictures, OneOfWhichAPartIsRefusedHasFailed) {
  auto pixels = samplePixels(800, 600);
  // Noise hardly compresses, so the picture needs several chunks.
  std::ranges::copy(noise(pixels.rgba.size()), pixels.rgba.begin());
  photo = fileWith("photo.jpg", makeJpeg(pixels));  // of several chunks, the first of which counts
  // Of message 1 the Request is refused, of message 2 the first chunk; either is enough for
  // Failed.
  for (const auto& [id, type] : {std::pair("1", Blob::Type::Request), {"2", Blob::Type::Chunk}}) {
    // The rule strikes once: exchange() returns true the first time and leaves false. isPart() is
    // asked first, so other packets do not use it up. The rule refers to isNext, hence behave()
    // before the round ends.
    bool isNext = true;
    server.intercept({server::Fate::Refuse},
                     [&, isPart = isBlob(ann, type)](const server::Packet& packet) {
                       return isPart(packet) && std::exchange(isNext, false);
                     });
    sendPicture(photo);
    reaches(ann, id, "Failed");
    server.behave();
  }
}

TEST_F(Pictures, OneWhoseSourceGoesHasNoLargeForm) {
  // With the source deleted there is no original to send later. Bob's record says so from the
  // start, and Ann's names the small form as her largest.
  const auto sent = sendPicture(photo, R"("ownershipPolicy":"Delete")");
  EXPECT_TRUE(arrives().matches(R"({"higherQualityAvailable":false})"));
  ann.settle();
  EXPECT_FALSE(std::filesystem::exists(photo));
  const auto own = ann.element("picture", fill(R"({"id":"$"})", sent));
  EXPECT_EQ(own["largestPicturePath"], own["smallestPicturePath"].str());
}

TEST_F(Pictures, ATimedOneHasNoLargeFormAndGoesOnceSeen) {
  sendPicture(photo, R"("ephemeral":{"viewTime":5})");
  const auto picture = arrives();
  EXPECT_TRUE(picture.matches(R"({"higherQualityAvailable":false})"));
  // Viewing is what removes the picture: Bob loses both record and file, and Ann learns that it
  // was seen.
  bob.say(R"({"requestListChange":{"type":"ephemeralMetaData","elements":[
              {"id":"$","viewed":true}]}})",
          bob.seesIn("ephemeralMetaData", R"({"viewTime":5})")["id"]);
  ann.seesIn("ephemeralMetaData", R"({"viewed":true})");
  EXPECT_THAT(bob.list("picture"), testing::IsEmpty());
  EXPECT_FALSE(std::filesystem::exists(picture["smallestPicturePath"].str()));
}

TEST_F(Pictures, ARecalledPictureLeavesNoFileBehind) {
  sendPicture(photo);
  // The path is kept because the record that names it will be gone.
  const std::string small = arrives()["smallestPicturePath"];
  ann.say(R"({"recallMessage":{"conversationUri":"$","id":"1"}})", chat);
  ann.sees(R"({"messageRecallResult":{"recallStatus":"Recalled"}})");
  EXPECT_THAT(ann.list("picture"), testing::IsEmpty());
  EXPECT_THAT(bob.list("picture"), testing::IsEmpty());
  EXPECT_FALSE(std::filesystem::exists(small));
}

TEST_F(Pictures, OldClientsGetWhatTheyCanTake) {
  // For clients of version 514 the picture still arrives unasked.
  restartWith(ann, "update Users set ClientVersion = 514 where UserId > 0");
  sendPicture(photo);
  EXPECT_EQ(referencePixels(bytesOf(arrives()["smallestPicturePath"])).width, 480u);

  // For 517 Bob first gets an offer, RequestSend, with a preview of 333 pixels that equals Ann's
  // own small form. His acceptance brings the original without a second request.
  restartWith(ann, "update Users set ClientVersion = 517 where UserId > 0");
  ann.forget();
  const auto own = bytesOf(
      ann.element("picture", fill(R"({"id":"$"})", sendPicture(photo)))["smallestPicturePath"]);
  const auto offer = bob.seesIn("picture", R"({"status":"RequestSend"})");
  EXPECT_EQ(referencePixels(own).width, 333u);
  EXPECT_TRUE(bytesOf(offer["smallestPicturePath"]) == own);
  ask(bob, "pictureAcceptSend", offer["id"]);
  EXPECT_TRUE(largeOf(offer["id"]) == bytesOf(photo));
}

TEST_F(TransferStory, APhotoGoesToAllMembersOfALargeConference) {
  const auto members = crowd(60);
  ann.setUp(members);
  ann.start();
  startConference(members);
  Pixels rough = samplePixels(640, 480);
  const auto grain = noise(rough.rgba.size());
  // Changes only the lowest five bits of each byte, by 31 at most, so the picture keeps its look
  // but compresses worse.
  for (std::size_t i = 0; i < grain.size(); ++i) rough.rgba[i] ^= grain[i] & 31;
  const auto sent = sendPicture(fileWith("photo.jpg", makeJpeg(rough)));
  const std::string copy =
      ann.element("picture", fill(R"({"id":"$"})", sent))["smallestPicturePath"];
  // Rounds up: 2 * chunk + 1 bytes make 3 chunks. Each member gets them all, so 3 chunks would
  // make 180 blobs for 60 members.
  const auto chunks = (bytesOf(copy).size() + chunk - 1) / chunk;
  awaitBlob(ann, Blob::Type::Chunk, chunks * members.size());
}

}  // namespace
}  // namespace testing_support
