#include "programs/server/services/messaging/messaging.h"
#include "protocol/groups/shared_group_access.h"
#include "testing/picture_story.h"

namespace testing_support {
namespace {

using server::GroupFiles;
using server::Reply;
using yul::yul_im::SharedGroupAccessRequest;

// Ann shares a picture with Bob, and something happens on its way.
struct Transfers : PictureStory {
  void begin(Kind kind) {
    hurry({ann});
    team = meet({ann, bob}, kind);
  }
  void shareOne() {
    const std::string caption = fill("number $", ++count);
    own = share(ann, team, takePhoto(ann), caption);
    got = seesPicture(bob, caption);
  }
  void expectItArrives() { EXPECT_TRUE(seesFullSize(bob, got) == seesFullSize(ann, own)); }
  // As if its time had come, at the next start.
  static void retry(Phone& phone) {
    if (phone.isRunning()) phone.stop();
    rows(phone, "update UnsentMessages set NextSendTime = 1");
    phone.start();
  }
  static bool knowsAFileId(Phone& phone) {
    return !rows(phone,
                 "select 1 from KGXRecords join KGXTableIndex using (GroupId, TableId)"
                 " where Name = 'PHOTOS:O'")
                .empty();
  }

  Group team;
  int count = 0;
  Json own{"{}"}, got{"{}"};
};
INSTANTIATE_TEST_SUITE_P(, Transfers, Transfers::kinds(), Transfers::nameOf);

TEST_P(Transfers, AreTriedAgainAfterAFailureOfTheStore) {
  begin(GetParam());
  server.script(upload, Reply{.status = 500});
  server.script(download, Reply{.raw = "HTTP/1.1 200 OK\r\nContent-Length: 99\r\n\r\ncut",
                                .then = server::HttpServer::Then::Close});
  shareOne();
  for (Phone* phone : {&ann, &bob}) {
    awaitTransfers(*phone, {"RemoteFail"});
    retry(*phone);
  }
  expectItArrives();
  EXPECT_EQ(server.awaitCall(upload, 2).query, server.awaitCall(upload, 1).query);
  awaitTransfers(bob, {});
}

TEST_P(Transfers, SurviveAKill) {
  begin(GetParam());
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
  EXPECT_EQ(referencePixels(bytesOf(got["picturePathFullsize"])).width, 700u);
}

TEST_F(Transfers, ASlowStoreCountsAsAFailure) {
  bob.options.settings.groups["corvina.curlTimeout"] = "1";
  begin(Plain);
  server.hold(download);
  shareOne();
  awaitTransfers(bob, {"RemoteFail"});
  server.behave();
  bob.options.settings.groups.clear();
  retry(bob);
  expectItArrives();
}

TEST_F(Transfers, AnEncryptedFileOfAnotherLengthIsGivenUpByAll) {
  begin(Protected);
  server.script(download, Reply{.body = "other bytes"});
  shareOne();
  server.awaitCall(download);
  eventually("the file's id to go", [&] { return !knowsAFileId(ann) && !knowsAFileId(bob); });
  awaitTransfers(bob, {});
  EXPECT_TRUE(bytesOf(got["picturePathFullsize"]) == bytesOf(got["picturePathThumbnail"]));
}

TEST_F(Transfers, AFileThatCannotBeWrittenStaysForTheOthers) {
  begin(Plain);
  const auto obstacle = bob.home() / "kgxgroups/photos/temp.jpg/in the way";
  std::filesystem::create_directories(obstacle);
  shareOne();
  awaitTransfers(bob, {"RemoteFail"});
  EXPECT_TRUE(knowsAFileId(bob));
  std::filesystem::remove_all(obstacle.parent_path());
  retry(bob);
  expectItArrives();
}

TEST_F(Transfers, ARefusedTokenIsReplaced) {
  begin(Plain);
  shareOne();
  expectItArrives();
  server.use<GroupFiles>()->token = "another";
  shareOne();
  awaitTransfers(ann, {"RemoteFail"});
  shareOne();
  awaitTransfers(bob, {"RemoteFail"});
  shareOne();
  expectItArrives();
}

TEST_F(Transfers, TakeOneTimeTokensAfterRegistering) {
  begin(Protected);
  server.use<GroupFiles>()->oneTimeTokens = true;
  for (int i = 0; i < 2; ++i) shareOne(), expectItArrives();
  EXPECT_EQ(server.calls("POST /pelta/FlashSetAttribute").size(), 2u);
  EXPECT_EQ(server.calls("POST /pelta/FlashGetAuthzToken").size(), 4u);
}

TEST_F(Transfers, NameTheCountryOfTheDevice) {
  // The URL of the lookup can't name a port; the server answers as a proxy, too.
  ann.options.environment["http_proxy"] = server.url("");
  ann.options.environment["no_proxy"] = "127.0.0.1,localhost";
  begin(Plain);
  server.script(
      "POST /brisen",
      Reply{
          .body =
              R"(<attr name="ipAddrToCountryCodeConverter" value="http://where.invalid/mcc?a=1"/>)"});
  server.script("GET */mcc", Reply{.headers = {"mcc: +262"}});
  shareOne();
  const auto asked = server.awaitPacket([](const server::Packet& packet) {
    return server::carries(packet, yul::yul_im::Message::SharedGroupAccessRequest);
  });
  EXPECT_EQ(server::messageIn<SharedGroupAccessRequest>(asked)->mcc, 262);
  expectItArrives();
}

}  // namespace
}  // namespace testing_support
