/*
 * Follows what belongs to a user's profile from one phone over the simulated services to another:
 * avatars, date of birth, PINs, blocks and the entry in an organisation's directory. The avatar
 * stories are mostly about timing. They hold or script the server's replies, let the phone act
 * meanwhile, and then check that the last choice wins and that failures neither block others nor
 * wipe a picture. Several mark avatars as due directly in the phone's database, which they do
 * while the phone isn't running.
 */
#include "programs/server/services/avatars.h"
#include "programs/server/services/directory.h"
#include "programs/server/services/profiles.h"
#include "programs/server/services/routing.h"
#include "runtime/text/files.h"
#include "testing/account_story.h"
#include "testing/pictures.h"
#include "testing/services_story.h"

namespace testing_support {
namespace {

using server::Profiles;

struct ProfileService : Story {
  // Returns the picture's bytes for a later comparison. The file name is the same each time, so
  // stories that choose twice use different widths, 64 and 48, to tell the pictures apart.
  static std::string chooseAvatar(Phone& phone, std::uint32_t width) {
    const std::string picture = makeJpeg(samplePixels(width, 64));
    yul::string::writeFile(phone.home() / "me.jpg", picture, 0600);
    phone.say(R"({"requestChangeAvatar":{"file":"$","type":"image/jpeg"}})",
              phone.home() / "me.jpg");
    return picture;
  }

  // Waits until the phone shows this picture for its one contact.
  static void seesAvatar(Phone& phone, const std::string& picture) {
    // The contact may still show an earlier picture, or none that can be had. Such a round ends
    // with other bytes in the file, and the loop waits for the next change of the contact.
    for (std::string file; file != picture;) {
      const Json user = phone.seesIn("user", R"({"avatarHash":"*"})");
      phone.say(R"({"requestAvatar":{"userUri":"$","cookie":"c"}})", user["uri"]);
      const Json result = phone.sees(R"({"requestAvatarResult":{}})");
      // Without this a result that has no path would be judged by the picture of the round before.
      file.clear();
      if (result.has("path")) yul::string::readFile(result["path"], file);
    }
  }

  // Vanity PINs can be set once the phone knows that it has none.
  static void knowsItsVanityPin(Phone& phone) {
    passWithToken(phone);
    phone.awaitLog("Successfully restored vanity pin");
  }
};

TEST_F(ProfileService, AnAvatarReachesAContactAndGoesAgain) {
  startAsContacts({ann, bob});
  seesAvatar(bob, chooseAvatar(ann, 64));

  // Drops what Bob has shown so far, so that the empty hash below must come from the removal and
  // not from the time before the avatar.
  bob.forget();
  ann.say(R"({"requestChangeAvatar":{"file":"","type":""}})");
  bob.seesIn("user", R"({"avatarHash":""})");
  EXPECT_TRUE(server.use<server::Avatars>()->pictures.empty());
}

TEST_F(ProfileService, AnAvatarChosenDuringAnUploadFollowsIt) {
  startAsContacts({ann, bob});
  server.hold("PUT /avatars/*");
  chooseAvatar(ann, 64);
  // The first upload must be on its way when the second picture is chosen; otherwise the phone
  // could simply skip the first.
  server.awaitCall("PUT /avatars/*");
  const std::string second = chooseAvatar(ann, 48);
  // Gives the phone time to take in the second choice while the first upload is still unanswered.
  ann.settle();
  server.release();
  seesAvatar(bob, second);
}

TEST_F(ProfileService, AnAvatarRemovedDuringItsUploadLeavesTheCloud) {
  startAsContacts({ann, bob});
  server.hold("PUT /avatars/*");
  chooseAvatar(ann, 64);
  server.awaitCall("PUT /avatars/*");
  // An empty file name means removal. It arrives while the upload is held, so the phone has to
  // remember it and delete the picture that the upload leaves behind.
  ann.say(R"({"requestChangeAvatar":{"file":"","type":""}})");
  ann.settle();
  server.release();
  eventually("it to go", [&] { return server.use<server::Avatars>()->pictures.empty(); });
}

TEST_F(ProfileService, AvatarsThatCantBeHadDontHoldUpOthers) {
  // The crowd has the ids 5000 to 5010. The ten up to 5009 fail for good, and 5010 must still get
  // its turn.
  bob.setUp(crowd(11));
  bob.sql("update Contacts set AvatarState = 1");
  for (int id = 5000; id < 5010; ++id) {
    server.script("GET */profiles/" + std::to_string(id) + "/avatar", {.status = 500},
                  server::Server::always);
  }
  bob.start();
  eventually("the last one's", [&] {
    // One pass may end early because of the failures, so each look starts another.
    bob.pass();
    return !server.calls("GET */profiles/5010/avatar").empty();
  });
}

TEST_F(ProfileService, AnAvatarThatIsTooLargeIsFetchedOnce) {
  constexpr auto look = "GET */profiles/5000/avatar";
  bob.setUp(crowd(1));
  bob.sql("update Contacts set AvatarState = 1");
  // The body is larger than the phone accepts, and it stays so however often it is asked for.
  server.script(look, {.body = std::string(40000, 'x')}, server.always);
  bob.start();
  server.awaitCall(look);
  // Each pass is left to finish before the next, so that three real chances to ask again go by
  // unused.
  for (int i = 0; i < 3; ++i) bob.pass(), bob.settle();
  EXPECT_EQ(server.calls(look).size(), 1u);
}

TEST_F(ProfileService, AnAvatarStaysWhileTheServiceIsOverloaded) {
  startAsContacts({ann, bob});
  const std::string picture = chooseAvatar(ann, 64);
  seesAvatar(bob, picture);
  // One answer is a plain refusal, the other a page that looks like success but is no picture.
  // Neither may cost Bob the avatar he has.
  for (const server::Reply& answer :
       {server::Reply{.status = 429}, server::Reply{.body = "<html>We are back soon</html>"}}) {
    bob.stop();
    bob.sql("update Contacts set AvatarState = 1");
    server.script("GET *avatar*", answer, server.always);
    bob.forget();
    // Counted before the start, since requests of earlier rounds are on the list too; one more
    // than this must be a new one.
    const auto calls = server.calls("GET *avatar*").size();
    bob.start();
    server.awaitCall("GET *avatar*", calls + 1);
    bob.settle();
    // Even a cleared hash would be shown as a change of the user, so silence proves that the
    // avatar was left alone.
    EXPECT_THAT(bob.shown(R"({"listChange":{"type":"user"}})"), testing::IsEmpty());
    // The scripted answer would otherwise last for good and the real picture could not be fetched
    // again.
    server.behave();
    bob.pass();
    seesAvatar(bob, picture);
  }
}

TEST_F(ProfileService, AfterAFailureAvatarsComeOneByOne) {
  const auto asks = [](int id) { return fill("GET */profiles/$/avatar", id); };
  bob.setUp(crowd(12));
  bob.sql("update Contacts set AvatarState = 1");
  // The ids run from 5000 to 5011: five that fail, then 5005, whose answer is held, then six that
  // are fine.
  for (int id = 5000; id < 5005; ++id) server.script(asks(id), {.status = 500}, server.always);
  server.hold(asks(5005));
  bob.start();
  eventually("the next one", [&] {
    bob.pass();
    return !server.calls(asks(5005)).empty();
  });
  // That a request is missing means something only once the phone has nothing left to do.
  bob.settle();
  // While 5005 is unanswered, 5006 has to wait; before any failure several could have been under
  // way together.
  EXPECT_TRUE(server.calls(asks(5006)).empty());
  server.release();
  server.awaitCall(asks(5011));  // in the same pass
}

TEST_F(ProfileService, AnAvatarChangedDuringItsDownloadIsFetchedAgain) {
  startAsContacts({ann, bob});
  server.hold("GET /avatars/*");
  chooseAvatar(ann, 64);
  server.awaitCall("GET /avatars/*");
  const std::string second = chooseAvatar(ann, 48);
  // Two of these mean that the second picture is announced as well. Bob must have heard of it
  // before he gets the answer to his old download, or there would be no overlap to test.
  server.awaitCall("PUT */avatarinfo", 2);
  server.awaitSettled(bob.pin);
  server.release();
  seesAvatar(bob, second);
}

TEST_F(ProfileService, TheDateOfBirthGoesThereAndComesBack) {
  ann.options.country = bob.options.country = "CA";
  // The server's number is the phone's times 1000: 631152000 said by the phone arrives as
  // 631152000000.
  server.use<Profiles>()->profiles[bob.registrationId].dateOfBirth = 631152000000;
  startAsStrangers({ann, bob});
  passWithToken(ann), passWithToken(bob);
  // Bob's date is on the server already, so his channels open without a word from him; Ann's open
  // once she has given hers.
  bob.seesGlobal("channelsState", R"({"state":"Enabled"})");

  ann.seesGlobal("channelsState", R"({"state":"Disabled"})");
  ann.say(R"({"profileChange":{"dateOfBirth":631152000}})");
  ann.seesGlobal("channelsState", R"({"state":"Enabled"})");
  EXPECT_EQ(Json(server.awaitCall("PUT */1001/uda/").body)["dateOfBirth"], "631152000000");
}

TEST_F(ProfileService, APinIsLookedUp) {
  bob.setUp();
  startAsStrangers({ann});
  knowsItsVanityPin(ann);
  // Nobody has the id 5. It is left out of the answer, and the result is still a success.
  ann.say(R"({"requestPin":{"regIds":[1002,5],"cookie":"c"}})");
  ann.sees(R"({"pinResult":{"cookie":"c","result":"Success","pins":[{"regId":1002,"pin":"$"}]}})",
           bob.pin);
}

TEST_F(ProfileService, ABlockIsKnownToBothSides) {
  startAsStrangers({ann, bob});
  for (Phone* phone : {&ann, &bob}) passWithToken(*phone);
  // Both phones must have their first block list behind them, so that what follows is a change to
  // it.
  server.awaitCall("POST */outercircle/ack", 2);
  ann.awaitLog("Successfully ack'd block list");
  ann.say(R"({"addUserBlockedItem":{"regId":1002,"pin":"$","types":["IncomingMessage"]}})",
          bob.pin);
  // One block has two faces: for Ann it stops incoming messages, for Bob outgoing ones.
  const Json item = ann.seesIn("userBlockedItem", R"({"type":"IncomingMessage"})");
  bob.seesIn("userBlockedItem", R"({"type":"OutgoingMessage"})");

  // His second acknowledgement shows that the block is fully taken in before it is lifted.
  bob.awaitLog("Successfully ack'd block list", 2);
  ann.say(R"({"requestListRemove":{"type":"userBlockedItem","elements":[$]}})", Raw{item.str()});
  bob.seesRemoved("userBlockedItem", R"({"type":"OutgoingMessage"})");
}

TEST_F(ProfileService, AVanityPinIsSetOnceAndLeadsToItsOwner) {
  startAsContacts({ann, bob});
  knowsItsVanityPin(ann), knowsItsVanityPin(bob);
  const auto sets = [](Phone& phone, const char* name) {
    phone.say(R"({"setVanityPin":{"vanityPin":"$"}})", name);
    return phone.sees(R"({"setVanityPinResult":{"vanityPin":"$"}})", name)["result"];
  };
  EXPECT_EQ(sets(ann, "annie"), "Success");
  const Json contact = bob.seesIn("user", R"({"vanityPin":"annie"})");
  // Ann has a vanity PIN by now, and a second one is refused even though the name is free.
  EXPECT_EQ(sets(ann, "anna"), "Refused");
  // Bob has none yet, so here it is the name that fails, being Ann's.
  EXPECT_EQ(sets(bob, "annie"), "Used");

  bob.say(R"({"resolveVanityPin":{"vanityPin":"annie"}})");
  bob.sees(R"({"resolveVanityPinResult":{"result":"Success","pin":"$","userUri":"$"}})", ann.pin,
           contact["uri"]);
  bob.say(R"({"resolveVanityPin":{"vanityPin":"nobody"}})");
  bob.sees(R"({"resolveVanityPinResult":{"result":"NotFound"}})");

  // Meanwhile he has chosen one elsewhere.
  server.use<Profiles>()->profiles[bob.registrationId].vanityPin = "bobby";
  // His phone doesn't know of "bobby" yet. The refusal is what makes it fetch and show the PIN
  // that he has.
  EXPECT_EQ(sets(bob, "rob"), "Refused");
  bob.seesIn("user", R"({"vanityPin":"bobby"})");
  // One search over both logs: the name has been set, shown and resolved by now, and must not have
  // been logged in any of these steps.
  EXPECT_EQ((ann.log() + bob.log()).find("annie"), std::string::npos);
}

TEST_F(ProfileService, AnOrganisationIsJoinedSearchedAndLeft) {
  const auto setPolicy = [&](bool isActive, const char* entitlements) {
    server.use<server::Routing>()->setPolicy(ann, "protected.policy.invalid", isActive,
                                             entitlements);
  };
  ann.options.policies = true;
  bob.setUp();
  // Ann's entry starts with a department but no organisation, while Bob's is in "acme" and can be
  // found by her search.
  server.use<server::Directory>()->entries = {{1001, {"", "Sales"}}, {1002, {"acme"}}};
  startAsStrangers({ann});
  knowsItsVanityPin(ann);
  setPolicy(true,
            R"({"cloudds.policy.invalid":"true","activedirectoryenabled.policy.invalid":"true",
                      "userEmail":"ann@acme.invalid","internalOrgId":"acme"})");
  ann.seesIn("user", R"({"org":{"orgId":"acme","department":"Sales"}})");

  ann.say(R"({"searchCloudDirectory":{"cookie":"c","query":"Bob"}})");
  ann.sees(R"({"cloudDirectoryResults":{"result":"Success","total":1,"users":[{"pin":"$"}]}})",
           bob.pin);
  // Changed behind the phone's back; the refresh is what brings the new department to the screen.
  server.use<server::Directory>()->entries[1001].department = "Research";
  ann.say(R"({"refreshOrgInfo":{}})");
  ann.seesIn("user", R"({"org":{"department":"Research"}})");

  // Only an entry that the organisation doesn't keep itself is the phone's to remove.
  setPolicy(true, R"({"cloudds.policy.invalid":"true","userEmail":"a@b","internalOrgId":"acme"})");
  ann.seesIn("user", R"({"org":{"email":"a@b"}})");
  ann.seesIn("user", R"({"org":{"email":"a@b"}})");  // with the directory's answer
  // With the policy gone Ann leaves the organisation, and the phone takes back the entry that it
  // made itself.
  setPolicy(false, "");
  EXPECT_EQ(server.awaitCall("DELETE /directory/*").query["orgId"], "acme");
}

}  // namespace
}  // namespace testing_support
