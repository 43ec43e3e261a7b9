/*
 * Checks that the full-size file of a group picture gets from Ann to the store and on to Bob,
 * whatever goes wrong between. A story scripts, holds or intercepts the server's answers before
 * sharing, waits until a transfer is left as RemoteFail or a call is pending, and then makes the
 * phone try again. The fixture remembers only the last picture, as Ann's phone and as Bob's shows
 * it, and the next share overwrites both.
 */
#include "programs/server/services/messaging/messaging.h"
#include "protocol/groups/shared_group_access.h"
#include "testing/picture_story.h"

namespace testing_support {
namespace {

using server::GroupFiles;
using server::Reply;
using yul::yul_im::SharedGroupAccessRequest;
using yul::yul_im::SharedGroupAccessResponse;

// Ann shares a picture with Bob, and something happens on its way.
struct Transfers : PictureStory {
  // The kind is an argument because the TEST_F stories have no parameter and choose one
  // themselves.
  void begin(Kind kind) {
    hurry({ann});
    team = meet({ann, bob}, kind);
  }
  // The counter makes each caption unique, so Bob's wait can't be met by an earlier picture.
  // Stories also use it as the number of uploads to expect.
  void shareOne() {
    const std::string caption = fill("number $", ++count);
    own = share(ann, team, takePhoto(ann), caption);
    got = seesPicture(bob, caption);
  }
  void expectItArrives() { EXPECT_TRUE(seesFullSize(bob, got) == seesFullSize(ann, own)); }
  // As if its time had come, at the next start, after many attempts.
  static void retry(Phone& phone) {
    // The database is changed while the phone is down, also when a story has killed it already.
    // Everything unsent becomes due; the comparison counts as 1 for CURL rows and 0 for others, so
    // a counter of 1 becomes 10 for a transfer and stays 1 otherwise.
    if (phone.isRunning()) phone.stop();
    rows(phone,
         "update UnsentMessages set NextSendTime = 1,"
         " SendRetryCounter = SendRetryCounter + 9 * (MessageType = 'CURL')");
    phone.start();
  }
  // Counts the file ids the phone holds over all groups, whether or not the files have been
  // fetched.
  static std::size_t fileIdsOn(Phone& phone) {
    return rows(phone,
                "select 1 from KGXRecords join KGXTableIndex using (GroupId, TableId)"
                " where Name = 'PHOTOS:O'")
        .size();
  }

  Group team;
  int count = 0;
  Json own{"{}"}, got{"{}"};
};
INSTANTIATE_TEST_SUITE_P(, Transfers, Transfers::kinds(), Transfers::nameOf);

TEST_P(Transfers, AreTriedAgainAfterAFailureOfTheStore) {
  begin(GetParam());
  server.script(upload, Reply{.status = 500});
  // Promises 99 bytes, sends three and closes, so the download is cut short although its status is
  // 200.
  server.script(download, Reply{.raw = "HTTP/1.1 200 OK\r\nContent-Length: 99\r\n\r\ncut",
                                .then = server::HttpServer::Then::Close});
  shareOne();
  // Ann comes first, because Bob's second attempt can succeed only once her upload has.
  for (Phone* phone : {&ann, &bob}) {
    awaitTransfers(*phone, {"RemoteFail"});
    retry(*phone);
  }
  expectItArrives();
  // The repeated upload must carry the same query as the first, so it is the same file and not
  // another.
  EXPECT_EQ(server.awaitCall(upload, 2).query, server.awaitCall(upload, 1).query);
  awaitTransfers(bob, {});
}

TEST_P(Transfers, SurviveAKill) {
  begin(GetParam());
  // Each phone is killed while the server is holding its call, so the transfer is certainly under
  // way and not finished.
  server.hold("* /pelta/*");
  shareOne();
  server.awaitCall(upload);
  ann.kill();
  retry(ann);
  server.awaitCall(upload, 2);
  server.release();
  server.hold(download);
  server.awaitCall(download);
  bob.kill();
  server.behave();
  retry(bob);
  eventually("the picture", [&] {
    return bytesOf(got["picturePathFullsize"]) == bytesOf(own["picturePathFullsize"]);
  });
  // Guards against two equal thumbnails having met the comparison above: a thumbnail of a 1600
  // wide photo is only 640 wide.
  EXPECT_EQ(referencePixels(bytesOf(got["picturePathFullsize"])).width, 700u);
}

TEST_F(Transfers, WhoDeletesItFromOnePhoneNeitherGetsTheFileNorKeepsItFromOthers) {
  begin(Plain);
  // The picture is taken by reference because shareOne() replaces own and got: after it, the
  // reference shows the new picture. The upload is held until the deletion is done, and then must
  // still finish, so that the file's id reaches Bob.
  const auto regret = [&](Phone& phone, Json& picture) {
    server.hold(upload);
    shareOne();
    server.awaitCall(upload, count);
    phone.groups.say(R"({"groupPictureDelete":{"pictureUri":"$","localOnly":true}})",
                     picture["uri"]);
    phone.groups.seesRemoved("groupPicture", R"({"uri":"$"})", picture["uri"]);
    server.release();
    awaitTransfers(ann, {});
    eventually("the file's id", [&] { return fileIdsOn(bob) == std::size_t(count); });
    bob.settle();
    awaitTransfers(bob, {});
    EXPECT_FALSE(std::filesystem::exists(picture["picturePathFullsize"].str()));
  };
  regret(bob, got);
  regret(ann, own);
  EXPECT_EQ(referencePixels(seesFullSize(bob, got)).width, 700u);
}

TEST_F(Transfers, ASlowStoreCountsAsAFailure) {
  bob.options.settings.groups["corvina.curlTimeout"] = "1";
  begin(Plain);
  server.hold(download);
  shareOne();
  awaitTransfers(bob, {"RemoteFail"});
  server.behave();
  // Done before retry(), whose restart lets Bob go on without the short timeout.
  bob.options.settings.groups.clear();
  retry(bob);
  expectItArrives();
}

TEST_P(Transfers, APageInPlaceOfTheStoresAnswerCostsNoPicture) {
  begin(GetParam());
  // Each pair is answered once, first to Ann's upload and then to Bob's download. An answer
  // without an error status must fail too when its body isn't what the store would send.
  const std::pair<Reply, Reply> answers[] = {
      {{.body = "<html>Welcome to our network</html>"}, {.body = "<html>Welcome</html>"}},
      {{.status = 404}, {.body = R"(<loginResults result="1"/>)"}},
      {{.body = ""}, {.body = ""}}};
  for (const auto& [toUpload, toDownload] : answers) {
    server.script(upload, Reply(toUpload));
    server.script(download, Reply(toDownload));
    shareOne();
    for (Phone* phone : {&ann, &bob}) {
      awaitTransfers(*phone, {"RemoteFail"});
      retry(*phone);
    }
    expectItArrives();
  }
}

TEST_F(Transfers, GoThreeAtATime) {
  begin(Plain);
  server.hold(download);
  std::vector<std::pair<Json, Json>> pictures;
  for (std::size_t i = 1; i <= 5; ++i) {
    shareOne();
    pictures.emplace_back(own, got);
    // Waiting for each id makes sure that Bob knows of all five files, so only the limit can
    // explain that he asks for three.
    eventually("the file's id", [&] { return fileIdsOn(bob) == i; });
  }
  server.awaitCall(download, 3);
  bob.settle();
  EXPECT_EQ(server.calls(download).size(), 3u);
  server.release();
  for (const auto& [sent, received] : pictures) {
    // Puts the pair back into the fixture, where expectItArrives() looks for it.
    own = sent, got = received;
    expectItArrives();
  }
}

TEST_F(Transfers, OneWhoseKeyIsMissingKeepsNoPlaceFromOthers) {
  begin(Protected);
  server.script(download, Reply{.status = 500});
  shareOne();
  awaitTransfers(bob, {"RemoteFail"});
  bob.stop();
  bob.sql("delete from DbKeyStore where Name like 'kgx_symmetric_%'");
  retry(bob);
  // Without the key the download can't be done, and it must end up as failed again rather than
  // stay in progress and occupy one of the places.
  bob.awaitLog("Cannot get symmetric key");
  awaitTransfers(bob, {"RemoteFail"});
}

TEST_F(Transfers, AFileIsNotFetchedToAnyLength) {
  begin(Plain);
  // 3 << 20 is 3145728 bytes, three MiB. Bob gives this up as a failure, and the true file still
  // arrives at the next attempt.
  server.script(download, Reply{.body = std::string(3 << 20, 'x')});
  shareOne();
  awaitTransfers(bob, {"RemoteFail"});
  retry(bob);
  expectItArrives();
}

TEST_F(Transfers, AFileThatCannotBeWrittenStaysForTheOthers) {
  begin(Plain);
  // Makes temp.jpg a directory with something in it, so it can neither be written as a file nor
  // simply replaced by one.
  const auto obstacle = bob.home() / "kgxgroups/photos/temp.jpg/in the way";
  std::filesystem::create_directories(obstacle);
  shareOne();
  awaitTransfers(bob, {"RemoteFail"});
  // The failure is Bob's own, so the id must stay in the group's records.
  EXPECT_EQ(fileIdsOn(bob), 1u);
  std::filesystem::remove_all(obstacle.parent_path());
  retry(bob);
  expectItArrives();
}

TEST_F(Transfers, ARefusedTokenIsReplaced) {
  begin(Plain);
  shareOne();
  expectItArrives();
  // Both phones still have the old token. The second picture fails on Ann's upload, the third is
  // uploaded with her new token but fails on Bob's download, and the fourth passes both.
  server.use<GroupFiles>()->token = "another";
  shareOne();
  awaitTransfers(ann, {"RemoteFail"});
  shareOne();
  awaitTransfers(bob, {"RemoteFail"});
  shareOne();
  expectItArrives();
}

TEST_F(Transfers, ATokenThatDidNotComeIsAskedForAnew) {
  begin(Plain);
  // The first request of each: Ann's is lost, and Bob's is answered with an error.
  std::set<std::string> known;
  server.intercept([&](const server::Packet& packet) -> std::optional<server::Verdict> {
    if (!server::carries(packet, yul::yul_im::Message::SharedGroupAccessRequest)) return {};
    // insert() reports false for a sender seen before, so only the first request of each phone is
    // stopped and later ones pass.
    if (!known.insert(packet.from).second) return {};
    if (packet.from == bob.pin) {
      const auto request = server::messageIn<SharedGroupAccessRequest>(packet);
      server.use<server::Messaging>()->send(
          bob.pin, SharedGroupAccessResponse(1, request->requestId, {}, {}, {}));
    }
    return server::Verdict{server::Fate::Lose};
  });
  shareOne();
  // Ann must have lost her request before she is killed, or she would not be asking anew.
  server.awaitPacket(server::carrying(yul::yul_im::Message::SharedGroupAccessRequest));
  ann.kill();
  ann.start();
  awaitTransfers(bob, {"RemoteFail"});
  retry(bob);
  expectItArrives();
}

TEST_F(Transfers, TakeOneTimeTokensAfterRegistering) {
  begin(Protected);
  server.use<GroupFiles>()->oneTimeTokens = true;
  for (int i = 0; i < 2; ++i) shareOne(), expectItArrives();
  EXPECT_EQ(server.calls("POST /pelta/FlashSetAttribute").size(), 2u);
  // Two pictures, each with one token for the upload and one for the download, make four.
  EXPECT_EQ(server.calls("POST /pelta/FlashGetAuthzToken").size(), 4u);

  // A token that can't be had says nothing about the file.
  server.hold(upload);
  shareOne();
  server.awaitCall(upload, 3);
  // Scripted only now, when Ann's held upload has already used the fifth token, so the refusal
  // meets the sixth request, Bob's.
  server.script("POST /pelta/FlashGetAuthzToken", Reply{.status = 404});
  server.release();
  server.awaitCall("POST /pelta/FlashGetAuthzToken", 6);
  awaitTransfers(bob, {"RemoteFail"});
  // All three ids are still there: after a refused token the file may well exist, so its id isn't
  // dropped.
  EXPECT_EQ(fileIdsOn(bob), 3u);
}

TEST_F(Transfers, NameTheCountryOfTheDevice) {
  begin(Plain);
  server.script("GET /mcc", Reply{.headers = {"mcc: +208"}});
  shareOne();
  const auto asked =
      server.awaitPacket(server::carrying(yul::yul_im::Message::SharedGroupAccessRequest));
  // The header's "+208" has to arrive in the request as the plain number 208.
  EXPECT_EQ(server::messageIn<SharedGroupAccessRequest>(asked)->mcc, 208);
  expectItArrives();
  EXPECT_THAT(bob.log(), testing::Not(testing::HasSubstr("MCC lookup received")));
}

}  // namespace
}  // namespace testing_support
