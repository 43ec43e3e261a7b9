/*
 * Checks that many transfers at once, or ones that wait for silent people, don't hold up others.
 * Ann sends into a conference while phones are off, offers lie unanswered or the relay is stopped.
 * Then either a file to someone else has to arrive, or the waiting ones have to complete. The
 * numbers of arrivals are part of each test, since each recipient has a transfer of its own.
 */
#include "testing/pictures.h"
#include "testing/transfer_story.h"

namespace testing_support {
namespace {

// More than one sends on most days, with people whose phones are off, or who don't answer.
struct ManyFiles : TransferStory {
  // Waits until each phone has joined, so a test may switch phones off right afterwards without
  // losing them as recipients.
  void meet(Phones others) {
    startConference({others.begin(), others.end()});
    for (Phone& phone : others) phone.seesIn("message", R"({"type":"ConfWeJoined"})");
    ann.settle();
  }
  // Leaves chat pointing to this phone, so whatever is sent afterwards no longer goes to the
  // conference.
  void expectArrival(Phone& phone, const std::string& name) {
    chat = startChat(ann, phone);
    const auto sent = send(fileWith(name, name));
    EXPECT_EQ(fetch(phone), name);
    becomes(ann, sent, "Done");
  }

  Phone eve{server, {"2e000005", 1005, "eco-e", "Eve"}};
  Phone fay{server, {"2f000006", 1006, "eco-f", "Fay"}};
  Phone gil{server, {"20000007", 1007, "eco-g", "Gil"}};
  Phone hal{server, {"20000008", 1008, "eco-h", "Hal"}};
};

TEST_F(ManyFiles, TenPhotosReachSixPeopleThoughHalfOfTheirPhonesAreOff) {
  const std::vector<Phone*> on{&bob, &cat, &dan}, off{&eve, &fay, &gil};
  startAsContacts({ann, bob, cat, dan, eve, fay, gil, hal});
  meet({bob, cat, dan, eve, fay, gil});
  for (auto* phone : off) phone->stop();

  auto pixels = samplePixels(800, 600);
  const auto grain = noise(pixels.rgba.size());  // it makes the small form as large as may be
  std::ranges::copy(grain, pixels.rgba.begin());
  const auto photo = fileWith("photo.jpg", makeJpeg(pixels));
  // The ten photos pile up at Ann's phone while the relay is down, and start to move together.
  server.stopRelay();  // all wait at once
  for (int i = 0; i < 10; ++i) sendPicture(photo);
  server.startRelay();
  const auto arriveAt = [](const std::vector<Phone*>& phones) {
    for (auto* phone : phones) {
      for (int i = 0; i < 10; ++i) phone->seesIn("picture", R"({"status":"Idle","success":true})");
    }
  };
  arriveAt(on);
  // Hal is outside the conference. His file must get through while three phones still lack ten
  // photos each.
  expectArrival(hal, "plan.pdf");

  // The late phones start only after Ann's restart, so their photos can't depend on what her phone
  // held in memory.
  ann.restart();
  for (auto* phone : off) phone->start();
  arriveAt(off);
  // Ann's phone now hands out large pictures by itself, so the requests below need no answer from
  // her. It settles first, so that the setting is in force.
  ann.say(R"({"requestListChange":{"type":"global","elements":[
              {"name":"autoLargePictures","value":true}]}})");
  ann.settle();
  for (auto* phone : {&bob, &eve}) {
    // The tenth and last photo, asked for once by a phone that stayed on and once by one that was
    // off.
    ask(*phone, "pictureRequestHigherQuality", "10");
    const auto large = phone->seesIn("picture", R"({"id":"10","status":"Idle","successfulSize":$})",
                                     std::filesystem::file_size(photo));
    EXPECT_TRUE(bytesOf(large["largestPicturePath"]) == bytesOf(photo)) << phone->displayName;
  }
}

TEST_F(ManyFiles, SixtyPhotosOfAFriendsFriendStopNoVoiceNoteBehindThem) {
  // Bob knows both others, but Ann and Cat know only him, so Ann's photos reach Cat as those of a
  // contact's contact.
  bob.setUp({ann, cat});
  for (Phone* phone : {&ann, &cat}) phone->setUp({bob});
  start({ann, bob, cat});
  bob.say(R"({"startConference":{"conversationUri":"kmxpim://conversation/k1",
              "invitees":[{"pin":"$"},{"pin":"$"}]}})",
          cat.pin, ann.pin);
  // Ann comes last on purpose: chat keeps the value of the final round, and she is the one who
  // sends.
  for (Phone* phone : {&cat, &ann}) {
    const std::string joined = phone->seesIn("message", R"({"type":"ConfWeJoined"})")["conv"];
    chat = "kmxpim://conversation/" + joined;
  }
  cat.stop();
  const auto photo = fileWith("photo.jpg", makeJpeg(samplePixels(8, 8)));
  const auto note = fileWith("note.amr", noise(chunk));
  for (int i = 0; i < 60; ++i) sendPicture(photo);
  for (int i = 0; i < 3; ++i) send(note);
  cat.start();
  for (int i = 0; i < 60; ++i) cat.seesIn("picture", R"({"status":"Idle","success":true})");
  for (int i = 0; i < 3; ++i) cat.seesIn("fileTransfer", R"({"status":"Done"})");
  // Three notes to two people, Bob and Cat, make six transfers at Ann's end.
  for (int i = 0; i < 6; ++i) ann.seesIn("fileTransfer", R"({"status":"Done"})");
}

TEST_F(ManyFiles, AHundredOffersThatNobodyHasAcceptedStopNoOther) {
  ann.options.settings.core["logThreshold"] = "4";
  startAsContacts({ann, bob, cat, dan});
  meet({bob, cat});
  const auto source = fileWith("minutes.txt", noise(3 * chunk));
  // 50 files to two people make the hundred offers.
  for (int i = 0; i < 50; ++i) send(source), added(ann);
  EXPECT_EQ(staged(ann).size(), 50u);  // one copy for both
  expectArrival(dan, "plan.pdf");
  // noise gives the same bytes for the same size, so it can be called again for the comparison.
  EXPECT_TRUE(fetch(bob) == noise(3 * chunk));
  EXPECT_TRUE(fetch(cat) == noise(3 * chunk));
  // The first file's copy may go only when both have fetched it, which leaves 49 of 50. That
  // happens shortly after the last fetch, hence the wait.
  eventually("the copy to go", [&] { return staged(ann).size() == 49; });
}

TEST_F(ManyFiles, OneThatManyFetchHoldsUpATextHardlyLongerThanOneThatOneFetches) {
  startAsContacts({ann, bob, cat, dan});
  meet({bob, cat, dan});
  const auto isChunk = isBlob(ann, Blob::Type::Chunk);
  server.intercept({server::Fate::Hold}, isChunk);
  send(fileWith("film.mp4", noise(20 * chunk)));
  for (auto* phone : {&bob, &cat, &dan}) {
    accept(*phone, added(*phone)["id"], folder / phone->displayName);
    ann.seesIn("fileTransfer", R"({"status":"Progressing"})");
  }
  ann.settle();
  // The chunks are held back, so these are all that Ann sends ahead without hearing of any
  // arrival: at most 8 for the three together, not for each. Settling first keeps the count from
  // being taken too early.
  EXPECT_LE(std::ranges::count_if(server.packets(), isChunk), 8);
  server.behave();
  for (int i = 0; i < 3; ++i) ann.seesIn("fileTransfer", R"({"status":"Done"})");
}

}  // namespace
}  // namespace testing_support
