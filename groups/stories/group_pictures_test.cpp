/*
 * Drives whole phones against a test server to check how a group picture is scaled, shared,
 * transferred, commented on, deleted and restored. A story brings phones into a group, lets one
 * share a picture and waits until another is shown it under its caption. The Json taken from each
 * phone at that moment is kept, because it holds that phone's own URI and file paths, which later
 * requests and the checks after a deletion need. Where an early state matters, the server's hold
 * is set before the share and released once that state has been checked.
 */
#include <sys/stat.h>

#include "testing/group_chat_story.h"
#include "testing/picture_story.h"

namespace testing_support {
namespace {

using testing::HasSubstr;
using testing::IsEmpty;
using testing::Not;

using Pictures = PictureStory;
// Runs each TEST_P below for every kind of group. The alias gives those a suite name of their own,
// while the TEST_F stories use the same fixture as PictureStory, run once and have no GetParam()
// to ask.
INSTANTIATE_TEST_SUITE_P(, Pictures, Pictures::kinds(), Pictures::nameOf);

// The picture must be the Json shown on this same phone, because the URI in it is the phone's own.
void deletePicture(Phone& phone, const Json& picture, bool localOnly) {
  phone.groups.say(R"({"groupPictureDelete":{"pictureUri":"$","localOnly":$}})", picture["uri"],
                   localOnly);
}

// Waits for the removal first, since the file checks after it look only once. The paths come from
// the Json kept from before, as the element itself is gone by then.
void seesGone(Phone& phone, const Json& picture) {
  phone.groups.seesRemoved("groupPicture", R"({"uri":"$"})", picture["uri"]);
  for (const char* file : {"picturePathThumbnail", "picturePathFullsize"})
    EXPECT_FALSE(std::filesystem::exists(picture[file].str())) << phone.displayName;
}

TEST_P(Pictures, ComeAsAThumbnailAtOnceAndInFullSizeThroughTheStore) {
  if (GetParam() == Plain) hurry({ann});  // the other takes its ordinary time
  for (Phone* phone : {&ann, &bob}) phone->options.settings.core["logThreshold"] = "8";
  const Group team = meet({ann, bob}, GetParam());
  // Held before the share, so that Bob can have nothing but the thumbnail when the next checks
  // run.
  server.hold(download);
  const Json own = share(ann, team, takePhoto(ann, 1600, 400), "the summit");
  const Json got = seesPicture(bob, "the summit");
  EXPECT_EQ(got["groupContactUri"].str(), memberOf(bob, team, ann));
  // The photo is 1600 wide: its thumbnail comes out at 640 and the full size, checked below, at
  // 1280.
  EXPECT_EQ(referencePixels(bytesOf(got["picturePathThumbnail"])).width, 640u);
  // Until the full size has come, Bob's full-size path already holds a picture, with the bytes of
  // Ann's thumbnail.
  EXPECT_EQ(bytesOf(got["picturePathFullsize"]), bytesOf(own["picturePathThumbnail"]));

  const std::string full = seesFullSize(ann, own);
  EXPECT_EQ(referencePixels(full).width, 1280u);
  // Waiting for the held call shows that Bob has asked for the file before anything is let
  // through.
  server.awaitCall(download);
  server.release();
  EXPECT_TRUE(seesFullSize(bob, got) == full);

  const server::Call call = server.awaitCall(upload);
  EXPECT_EQ(call.query.at("PIN"), "2A000001");
  EXPECT_EQ(call.query.at("attrValue").size(), 32u);
  // Both sides are booleans: a plain group uploads the very bytes of the full size, JFIF marker
  // included, while for the other kind the body must differ from them and show no such marker.
  EXPECT_EQ(call.body == full, GetParam() == Plain);
  EXPECT_EQ(call.body.find("JFIF") != std::string::npos, GetParam() == Plain);
  for (Phone* phone : {&ann, &bob}) {
    awaitTransfers(*phone, {});
    EXPECT_THAT(phone->log(), Not(testing::AnyOf(HasSubstr("summit"), HasSubstr("ticket"))));
  }
  // Counted after the transfers have ended, so nothing they worked with may be left beside the
  // picture.
  EXPECT_EQ(filesBeside(own), 2u);

  deletePicture(ann, own, false);
  seesGone(ann, own);
  seesGone(bob, got);
}

TEST_P(Pictures, InAChatAreMessagesWhoseRecallTakesThemAway) {
  const Group team = meet({ann, bob}, GetParam());
  const std::string chat = chatOf(ann, team);
  for (Phone* phone : {&ann, &bob}) phone->groups.list("groupMessage", chatOf(*phone, team));
  // The extra text starts with a comma because it carries on the members of a JSON object.
  const Json own = share(ann, team, takePhoto(ann), "look",
                         fill(R"(,"conversationUri":"$","alternateText":"a photo")", chat));
  const Json message = ann.groups.seesIn("groupMessage", R"({"type":"Photo","message":"look"})");
  bob.groups.seesIn("groupMessage", R"({"type":"Photo","message":"look","incoming":true})");
  const Json got = seesPicture(bob, "look");
  EXPECT_TRUE(got.has("conversationUri"));
  EXPECT_EQ(got["isPictureUpdated"], "false");  // the chat is

  // Only the message is recalled, by the id Ann was shown for it. No request names the picture,
  // yet it must go from both phones with its files.
  ann.groups.say(
      R"({"groupMessageRecall":{"conversationUri":"$","messageKey":"$","alternateText":"gone"}})",
      chat, message["messageId"]);
  seesGone(ann, own);
  seesGone(bob, got);
  awaitTransfers(ann, {});
  EXPECT_EQ(filesBeside(own), 0u);
}

TEST_P(Pictures, HaveCaptionsCommentsAndLikes) {
  const Group team = meet({ann, bob}, GetParam());
  const std::string own = share(ann, team, takePhoto(ann), "first")["uri"];
  const std::string got = seesPicture(bob, "first")["uri"];

  // Has no effect, as the picture is Ann's. Bob's comments and his like are sent after it, so when
  // Ann has those and still shows the caption "first" below, the change had its chance and did
  // nothing.
  bob.groups.say(R"({"groupPictureCaptionChange":{"pictureUri":"$","caption":"not his"}})", got);
  for (const char* text : {"where?", "when?"})
    bob.groups.say(R"({"groupPictureCommentAdd":{"pictureUri":"$","message":"$"}})", got, text);
  bob.groups.say(R"({"groupPictureFavoriteTagAdd":{"pictureUri":"$"}})", got);
  ann.groups.seesIn("groupPictureComment",
                    R"({"message":"Likes this picture.\u200B","isFavourite":true})");
  const auto comments = ann.groups.list("groupPictureComment", own);
  // The like is a comment as well, flagged isFavourite, so "where?", "when?" and the like make
  // three.
  ASSERT_EQ(comments.size(), 3u);
  EXPECT_TRUE(comments[0].matches(
      fill(R"({"message":"where?","senderUri":"$"})", memberOf(ann, team, bob))));
  // The message id comes from Ann's phone and finds the comment on Bob's, so both share it. The
  // picture's URI has to be Bob's own.
  EXPECT_EQ(
      bob.groups.element("groupPictureComment",
                         fill(R"({"messageId":"$"})", comments[1]["messageId"]), got)["message"],
      "when?");
  // A favourite belongs to the phone that chose it: Ann's picture stays unmarked here, while Bob's
  // shows favorite true below.
  EXPECT_TRUE(ann.groups.element("groupPicture", fill(R"({"uri":"$"})", own))
                  .matches(R"({"caption":"first","favorite":false,"lastCommentText":"*"})"));

  ann.groups.say(R"({"groupPictureCaptionChange":{"pictureUri":"$","caption":"second"}})", own);
  EXPECT_EQ(seesPicture(bob, "second")["favorite"], "true");
  bob.groups.seesIn("groupUpdates", R"({"updateType":"PictureCaptionChange","name":"second"})");
  bob.groups.say(R"({"groupPictureFavoriteTagRemove":{"pictureUri":"$"}})", got);
  bob.groups.seesIn("groupPicture", R"({"caption":"second","favorite":false})");

  ann.groups.say(R"({"groupPictureDelete":{"pictureUri":"$","localOnly":false}})", own);
  bob.groups.seesRemoved("groupPicture", R"({"uri":"$"})", got);
  EXPECT_THAT(bob.groups.list("groupPictureComment", got), IsEmpty());
}

TEST_F(PictureStory, OnlyAuthorsAndAdminsDeleteForAll) {
  const Group team = meet({ann, bob, cat});
  const Json own = share(bob, team, takePhoto(bob), "Bob's");
  const Json onAnn = seesPicture(ann, "Bob's"), onCat = seesPicture(cat, "Bob's");
  // Cat is neither the author nor an admin, so deleting for all does nothing, even on her own
  // phone. Deleting only locally is allowed to her.
  deletePicture(cat, onCat, false);
  EXPECT_EQ(cat.groups.list("groupPicture", uriOf(cat, team)).size(), 1u);
  deletePicture(cat, onCat, true);
  seesGone(cat, onCat);

  share(cat, team, takePhoto(cat), "Cat's");  // behind whatever she has sent
  seesPicture(bob, "Cat's");
  // Bob's picture and Cat's make two, so the refused deletion took nothing from him.
  EXPECT_EQ(bob.groups.list("groupPicture", uriOf(bob, team)).size(), 2u);
  deletePicture(ann, onAnn, false);
  seesGone(bob, own);
}

TEST_F(PictureStory, AGalleryHoldsEighty) {
  const Group team = meet({ann, bob});
  const std::string photo = takePhoto(ann, 8, 8);
  const Json own = share(ann, team, photo, "0"), got = seesPicture(bob, "0");
  // With "0" already there, 1 to 79 fill the gallery to exactly eighty.
  for (int i = 1; i < 80; ++i) share(ann, team, photo, std::to_string(i));

  // A share that fails must not make room for itself: the gallery is full, and the oldest picture
  // still has its file afterwards.
  ann.groups.say(R"({"groupPictureShare":{"groupUri":"$","picturePath":"/none"}})",
                 uriOf(ann, team));
  ann.groups.sees(R"({"groupPictureShareResponse":{"status":"FailedFileDoesNotExist"}})");
  EXPECT_TRUE(std::filesystem::exists(own["picturePathThumbnail"].str()));

  // The 81st picture pushes out the oldest, "0", with its files on both phones, and eighty remain.
  share(ann, team, photo, "80");
  seesGone(ann, own);
  seesGone(bob, got);
  seesPicture(bob, "80");
  EXPECT_EQ(bob.groups.list("groupPicture", uriOf(bob, team)).size(), 80u);
}

TEST_P(Pictures, ReachAMemberWhoJoinsLater) {
  hurry({ann});
  bob.setClock(std::chrono::seconds(0));
  startAsStrangers({ann, bob});
  const Group team = createGroup(ann, GetParam());
  const Json own = share(ann, team, takePhoto(ann), "before");
  const Json second = share(ann, team, takePhoto(ann), "also before");
  share(ann, team, takePhoto(ann), "uncommented");
  for (const Json& picture : {own, second}) {
    ann.groups.say(R"({"groupPictureCommentAdd":{"pictureUri":"$","message":"mine"}})",
                   picture["uri"]);
  }
  // Ann has nothing left to transfer before Bob joins, so he depends on what the group and the
  // store have kept.
  const std::string full = seesFullSize(ann, own);
  awaitTransfers(ann, {});

  join(ann, team, bob);
  // Pictures are listed in the order they were shared, so [0] is "before" and [1] "also before".
  // All conditions must hold in the same look at the list.
  eventually("the pictures and their comments", [&] {
    const auto pictures = bob.groups.list("groupPicture", uriOf(bob, team));
    return pictures.size() == 3 && pictures[1].has("lastCommentText") &&
           pictures[0].matches(R"({"lastCommentText":"mine","isPictureUpdated":false})") &&
           bytesOf(pictures[0]["picturePathFullsize"]) == full;
  });
  bob.sleep(std::chrono::seconds(30));  // what is old is shown together
  for (int i = 0; i < 2; ++i) bob.groups.seesIn("groupPictureComment", R"({"message":"mine"})");
  bob.settle();
  // One for each of the two commented pictures. The uncommented one must bring none, and none may
  // come again while Bob settles.
  EXPECT_EQ(bob.groups.shown(R"({"listAll":{"type":"groupPictureComment"}})").size(), 2u);
}

TEST_F(PictureStory, AVeryLongTextHidesNothing) {
  startAsStrangers({ann, bob, cat});
  const Group team = gather({ann, bob});
  std::string kept, pasted;
  // kept is 2000 letters of two bytes each in UTF-8, 4000 bytes, and pasted is 32 times that,
  // 64000 letters. The fields checked below keep just the first 2000 letters, while the link,
  // 35008 characters long, comes through whole.
  for (int i = 0; i < 2000; ++i) kept += "\u0416";
  for (int i = 0; i < 32; ++i) pasted += kept;
  const std::string link = "https://" + std::string(35000, 'x');

  share(ann, team, takePhoto(ann), "summit");
  const std::string list = GroupChatStory::startList(ann, team, "Shop");
  ann.groups.say(
      R"({"requestListChange":{"type":"group","elements":[{"uri":"$","description":"$"}]}})",
      uriOf(ann, team), pasted);
  ann.groups.say(R"({"groupListItemCreateNew":
                     {"groupListUri":"$","itemName":"$","status":"Pending","priority":"Low"}})",
                 list, pasted);
  bob.groups.say(R"({"groupPictureCommentAdd":{"pictureUri":"$","message":"$"}})",
                 seesPicture(bob, "summit")["uri"], pasted);
  bob.groups.say(R"({"groupMessageSend":{"conversationMessagesUri":"$","message":"look",
                     "type":"SharedUrl","sharedUrl":{"url":"$","caption":"$"}}})",
                 chatOf(bob, team), link, pasted);
  for (Phone* phone : {&ann, &bob}) {
    phone->groups.seesIn("group", R"({"description":"$"})", kept);
    phone->groups.seesIn("groupListItem", R"({"itemName":"$"})", kept);
    phone->groups.seesIn("groupPictureComment", R"({"message":"$"})", kept);
    phone->groups.seesIn("groupPicture", R"({"lastCommentText":"$"})", kept);
    phone->groups.seesIn("groupMessage", R"({"sharedUrl":{"url":"$","caption":"$"}})", link, kept);
  }

  join(ann, team, cat);
  const auto showsAll = [&](Phone& phone) {
    const auto finds = [&](const std::string& type, const std::string& id, const char* pattern) {
      return std::ranges::any_of(phone.groups.list(type, id),
                                 [&](auto& one) { return one.matches(fill(pattern, kept)); });
    };
    const std::string uri = uriOf(phone, team);
    // The lists must be found not empty before lists[0] is used; && stops there, so the search for
    // the item has to stay last.
    const auto lists = phone.groups.list("groupList", uri);
    return groupOn(phone, team)["description"] == kept &&
           finds("groupPicture", uri, R"({"lastCommentText":"$"})") && !lists.empty() &&
           finds("groupListItem", lists[0]["uri"], R"({"itemName":"$"})");
  };
  for (Phone* phone : {&ann, &bob, &cat}) {
    eventually("all of it on each phone", [&] { return showsAll(*phone); });
    // After the restart nothing more is waited for than readiness, so the texts must come from
    // what the phone has stored.
    phone->restart();
    awaitReady(*phone);
    EXPECT_TRUE(showsAll(*phone)) << phone->displayName;
  }
}

TEST_F(PictureStory, APictureIsPreparedRefusedAndRestored) {
  ann.options.settings.groups["image.maxSourceSize"] = "100000";
  const Group team = meet({ann});
  const std::string photo = takePhoto(ann), text = ann.home() / "text", big = ann.home() / "big";
  yul::string::writeFile(text, "no picture", 0600);
  // One byte over the limit of 100000 set above.
  yul::string::writeFile(big, std::string(100001, 'x'), 0600);
  const auto prepare = [&](const std::string& file, const char* status) {
    ann.groups.say(
        R"({"groupPictureResizeForUpload":{"groupUri":"$","picturePath":"$","tempDir":"$"}})",
        uriOf(ann, team), file, ann.home());
    return ann.groups
        .sees(R"({"groupPictureResizeForUploadResponse":{"status":"$"}})",
              status)["picturePathThumbnail"]
        .str();
  };
  EXPECT_EQ(prepare("/none", "FailedFileDoesNotExist"), "");
  EXPECT_EQ(prepare(text, "FailedResizeError"), "");
  // Opening a pipe for reading normally blocks until somebody writes to it, so this shows that
  // preparing fails instead of hanging.
  const std::string pipe = ann.home() / "pipe";
  ASSERT_EQ(::mkfifo(pipe.c_str(), 0600), 0);
  EXPECT_EQ(prepare(pipe, "FailedResizeError"), "");
  EXPECT_EQ(prepare(big, "FailedPictureTooBig"), "");

  // Two copies of one photo: cancelling removes the first and sharing uses up the second, so below
  // neither file may be left.
  const std::string unwanted = prepare(photo, "Succeeded"), copy = prepare(photo, "Succeeded");
  ann.groups.say(R"({"groupPictureShareCancel":{"picturePathThumbnail":"$"}})", unwanted);
  // The caption sent is 255 letters and an é of two bytes, 257 bytes in all. It is shown as the
  // 255 letters alone, so the é goes as a whole and leaves no stray byte.
  const std::string fits(255, 'x');
  ann.groups.say(
      R"({"groupPictureShare":{"groupUri":"$","picturePath":"$","picturePathThumbnail":"$","caption":"$é"}})",
      uriOf(ann, team), photo, copy, fits);
  const std::string thumbnail = seesPicture(ann, fits)["picturePathThumbnail"];
  EXPECT_FALSE(std::filesystem::exists(unwanted) || std::filesystem::exists(copy));

  const std::string bytes = bytesOf(thumbnail);
  std::filesystem::remove(thumbnail);
  // Asking for the list is what brings the deleted thumbnail back; its result isn't needed.
  ann.groups.list("groupPicture", uriOf(ann, team));
  EXPECT_TRUE(bytesOf(thumbnail) == bytes);
}

}  // namespace
}  // namespace testing_support
