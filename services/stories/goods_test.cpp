/*
 * Plays the goods and upgrade services against phones, from stickers, the shop front and partner
 * applications to the notice that a new version is out. A story first fills the simulated server,
 * then starts the phones, speaks to them in JSON and compares what they show with the requests
 * that the server counted. Where the order of events matters, the server holds its replies until
 * the phone has done the next step.
 */
#include "programs/server/services/goods.h"

#include "programs/server/services/profiles.h"
#include "programs/server/services/upgrades.h"
#include "runtime/text/files.h"
#include "testing/services_story.h"

namespace testing_support {
namespace {

using server::Goods;

std::string contentOf(std::string path) {
  if (path.starts_with("file://")) path.erase(0, 7);
  std::string content;
  yul::string::readFile(path, content);
  return content;
}

struct Shopping : Story {
  // Until this is said the shop front answers "Failure". The value comes back as the query of the
  // request, "?lang=en".
  void setParameters() {
    ann.say(R"({"requestListChange":{"type":"global","elements":[
                {"name":"virtualGoodsContentParameters","value":"lang=en"}]}})");
  }
  // The document, or the result if that is no success.
  std::string shopFront() {
    ann.say(R"({"getVirtualGoodsContent":{"cookie":"c","type":"ShopFront"}})");
    const Json answer = ann.sees(R"({"virtualGoodsContent":{"cookie":"c","type":"ShopFront"}})");
    return answer["result"] == "Success" ? contentOf(answer["path"]) : answer["result"].str();
  }
};

TEST_F(Shopping, AStickerGoesToSomebodyWhoLacksItsPack) {
  server.use<Goods>()->packs["cats"] = {"purr", "hiss"};
  // The pack is listed twice on purpose; the count of requests at the end shows that the
  // repetition costs nothing.
  server.use<server::Profiles>()->profiles[ann.registrationId].stickerPacks = {"cats", "cats"};
  startAsContacts({ann, bob});
  cat.setUp();
  cat.start();
  passWithToken(ann);
  const Json pack = ann.seesIn("stickerPack", R"({"externalId":"cats","isOwner":true})");
  ann.seesIn("localStickerPack", R"({"id":"$"})", pack["id"]);
  ann.seesGlobal("stickerState", R"({"state":"None"})");

  ann.say(R"({"requestListMatching":{"type":"sticker","criteria":{}}})");
  const Json sticker = ann.seesIn("sticker", R"({"externalId":"hiss"})");
  // Each "$" takes the next argument: the sticker, then the chat with Cat, then the one with Bob.
  ann.say(R"({"stickerMessage":{"stickerId":"$","alternativeText":"x","to":["$","$"]}})",
          sticker["id"], startChat(ann, cat), startChat(ann, bob));
  cat.seesIn("message", R"({"type":"Sticker","message":"x"})");  // and nothing for a stranger
  bob.seesIn("message", R"({"type":"Sticker"})");
  bob.seesIn("stickerPack", R"({"externalId":"cats","isOwner":false})");
  // The id in Bob's message has to lead to a sticker record of his own, whose icon is that of the
  // sticker Ann picked.
  const Json id = bob.seesIn("message", R"({"stickerId":"*"})")["stickerId"];
  EXPECT_EQ(contentOf(bob.seesIn("sticker", R"({"id":"$","iconUrl":"*"})", id)["iconUrl"]),
            "icon of hiss");
  // One request for Ann and one for Bob, who isn't an owner but needs the pack to show the
  // sticker.
  EXPECT_EQ(server.calls("GET /goods/stickerpacks/cats").size(), 2u);
}

TEST_F(Shopping, WhileTheDiskIsFullAPassFetchesOnlyAFewPictures) {
  for (int i = 0; i < 20; ++i) server.use<Goods>()->packs["cats"].push_back("purr");
  server.use<server::Profiles>()->profiles[ann.registrationId].stickerPacks = {"cats"};
  // Held before the start, so that no picture is answered while there is still room on the disk.
  server.hold("GET *purr*");
  ann.fillDisk(false);
  startAsStrangers({ann});
  passWithToken(ann);
  // The pass must be under way before the disk fills up, or the phone might not ask for pictures
  // at all.
  server.awaitCall("GET *purr*");
  ann.fillDisk();
  server.release();
  ann.awaitLog("Unable to update attempts as well");
  ann.settle();
  // Twenty pictures are on offer, so a phone that went on regardless would exceed this.
  EXPECT_LE(server.calls("GET *purr*").size(), 10u);
}

TEST_F(Shopping, TheShopFrontIsKeptUntilTheCheckHearsOfANewOne) {
  // With both ends of the interval at 1 the check comes round while the story waits for it.
  ann.options.settings.core = {{"vgoods.minUpdateCheckInterval", "1"},
                               {"vgoods.maxUpdateCheckInterval", "1"}};
  startAsStrangers({ann});
  EXPECT_EQ(shopFront(), "Failure");
  setParameters();
  EXPECT_EQ(shopFront(), R"({"edition":1})");
  // The second answer comes from what the phone has kept, which is why one request is counted for
  // two questions.
  EXPECT_EQ(shopFront(), R"({"edition":1})");
  EXPECT_EQ(server.calls("GET /goods/virtualgoods").size(), 1u);

  server.use<Goods>()->edition = 2;
  // The notice has to arrive first: until then the phone would rightly go on showing edition 1.
  ann.seesGlobal("hasNewShopFront", "true");
  EXPECT_EQ(shopFront(), R"({"edition":2})");
  const auto second = server.awaitCall("GET /goods/virtualgoods", 2);
  EXPECT_EQ(second.target, "/goods/virtualgoods?lang=en&timestamp=1");
  // The tag of edition 1 goes along, so that the server could answer that nothing has changed.
  EXPECT_EQ(second.headers.get("If-None-Match"), R"("1")");
}

TEST_F(Shopping, APartnerApplicationIsAddedAndItsTokenCountsOnce) {
  server.use<Goods>()->apps["chess & go"] = "Games";
  startAsStrangers({ann});
  // Keeps the first request open while the second order comes in. Both cookies must get their
  // answer, yet the server may be asked just once.
  server.hold("GET /goods/virtualgoods/*");
  for (const int cookie : {1, 2}) {
    ann.say(R"({"partnerAppAdd":{"appId":"chess & go","cookie":"$"}})", cookie);
  }
  ann.settle();
  server.release();
  ann.sees(R"({"partnerAppAddResponse":{"result":"Success","cookie":"1"}})");
  ann.sees(R"({"partnerAppAddResponse":{"result":"Success","cookie":"2"}})");
  EXPECT_EQ(server.calls("GET /goods/virtualgoods/*").size(), 1u);
  ann.seesIn("partnerApp", R"({"displayName":"Games"})");
  EXPECT_EQ(contentOf(ann.seesIn("partnerApp", "{}")["imagePath"]), "icon of chess & go");
  // Asked for an unknown application and a known one, the phone returns the known one alone.
  EXPECT_EQ(ann.elements("partnerApp", R"({"appId":"none"},{"appId":"chess & go"})").size(), 1u);

  ann.say(R"({"generatePartnerToken":{"appId":"chess & go"}})");
  const Json token = ann.sees(R"({"generatePartnerTokenResponse":{}})")["token"];
  // The same token is checked twice: the first check uses it up and the second finds it invalid.
  for (const char* const valid : {"true", "false"}) {
    ann.say(R"({"checkPartnerToken":{"appId":"chess & go","token":"$"}})", token);
    EXPECT_EQ(ann.sees(R"({"checkPartnerTokenResponse":{}})")["valid"], valid);
  }
}

TEST_F(Story, AnUpgradeIsSuggestedThenForced) {
  ann.options.settings.core = {{"upgrade.minCheckInterval", "1"},
                               {"upgrade.maxCheckInterval", "1"}};
  // The phone is older than this version but still tolerated, which makes a suggestion that can be
  // skipped 3 times.
  server.use<server::Upgrades>()->current = "2";
  startAsStrangers({ann});
  passWithToken(ann);
  ann.seesGlobal("upgradeNotification",
                 R"({"showNotification":true,"forceUpgrade":false,"skipsRemaining":"3"})");
  server.awaitCall("GET /upgrade/*", 3);  // the same again is no news
  server.script("GET /upgrade/*", {.status = 304});
  // This text belongs to the 304 answer. An unchanged policy that comes with status 200 is logged
  // in other words, so the two can't be mixed up.
  ann.awaitLog("; no change required");
  // Raised after the 304 has been seen. The phone's version now falls below what is tolerated, and
  // the suggestion turns into force.
  server.use<server::Upgrades>()->tolerated = "1.1";
  EXPECT_EQ(ann.seesGlobal("upgradeNotification", "{}")["forceUpgrade"], "true");
}

}  // namespace
}  // namespace testing_support
