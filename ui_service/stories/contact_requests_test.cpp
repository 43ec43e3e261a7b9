/*
 * Plays requests about contacts, their categories, updates, blocks and invitations to one phone,
 * and further down runs phones against a simulated server. The offline tests list each request
 * with the messages it must cause, in sequence on one database; there users 1 and 2 are the
 * contacts Bob and Cat, and user 3 is a stranger. The later tests wait for what a phone shows or
 * the server is told, and some then look into the database.
 */
#include "programs/server/services/profiles.h"
#include "testing/request_story.h"

namespace testing_support {
namespace {

using Contacts = RequestStory;
using testing::ElementsAre;

// Bob's name, music and message, the last by an application; Cat's name; and Ann's own.
constexpr char updates[] = R"sql(
insert into Apps (AppId, Pcid) values (5, 4);
insert into RecentUpdates (RecentUpdateId, ContactId, Type, AppId, IsRead, Timestamp, FeedId, IsLiked)
  values (1, 1, 1, null, 0, 0, 'dn:1', 0), (2, 1, 3, null, 0, 0, null, null),
         (3, 1, 2, 5, 0, 0, null, null), (4, 2, 1, null, 0, 0, null, null),
         (5, null, 1, null, 1, 0, 'dn:5', null);
insert into FeedsLikes values (5, 1, 90);
update ProfileEventFlags set HasNewUpdate = 1;
)sql";

// An id must be a number, so "6" is skipped, and so is the taken 1. A rename to the same name
// isn't announced. User 3 isn't a contact and ends the move at that point: Bob has moved to 7,
// while Cat, who comes after, hasn't. Removing 7 first sends Bob back to category 1 and then names
// both removed categories in one message.
TEST_F(Contacts, MoveBetweenCategories) {
  startAnn();
  // A move is three messages: gone from the old category, present in the new one, and the changed
  // user. fill puts its arguments in place of the $ signs in order, so the user's id is given
  // three times.
  const auto moved = [](int user, int from, int to) {
    return fill(R"({"listRemove categoryContents":[{"userUri":"~user/id/$"}],"id":"$"},
                   {"listAdd categoryContents":[{"userUri":"~user/id/$"}],"id":"$"},
                   {"listChange user":[{"uri":"~user/id/$","categoryId":"$"}]})",
                user, from, user, to, user, to);
  };
  play({
      {R"({"requestListAdd":{"type":"category","elements":[{"id":"6","name":"quoted"},
           {"id":1,"name":"taken"},{"id":7,"name":"Work"},{"id":8,"name":"Club"}]}})",
       R"({"listAdd category":[{"id":7},{"id":8}]})", "Ignoring error retrieving list element"},
      {R"({"requestListChange":{"type":"category","elements":[{"id":7,"name":"Work"},
           {"id":8,"name":"Choir"}]}})",
       R"({"listChange category":[{"name":"Choir"}]})"},
      {R"({"requestChangeCategory":{"contacts":["~user/id/1"],"newCategoryId":9}})", "",
       "Category id=9 not found"},
      {R"({"requestChangeCategory":{"contacts":["~user/id/1","~user/id/3","~user/id/2"],
           "newCategoryId":7}})",
       moved(1, 1, 7), "Error handling JSON requestChangeCategory object: "},
      {R"({"requestListRemove":{"type":"category","elements":[{},{"id":7},{"id":9},{"id":8}]}})",
       moved(1, 7, 1) + R"(,{"listRemove category":[{"id":7},{"id":8}]})",
       "Ignoring category remove: "},
      {R"({"requestListRemove":{"type":"category","elements":[{"id":1}]}})",
       moved(1, 1, 1) + ',' + moved(2, 1, 1), "Failed to remove category"},
      {R"({"requestAllContacts":{"cookie":"c"}})",
       R"({"listElements user":[{"displayName":"Bob","categoryId":"1"},{"displayName":"Cat"}],
           "cookie":"c"})"},
  });
}

// Marking 2 as read takes along the earlier 1, but not 3 or 4, and doing it again sends nothing.
// Marking wants the id as a string, clearing as a number. Blocking application 4 removes update 3,
// which came from it, so clearing up to 2 leaves 4 and Ann's own 5.
TEST_F(Contacts, TheirUpdatesAreReadLikedAndCleared) {
  startAnn(updates);
  play({
      {R"({"markRecentUpdatesRead":{"id":2}})", "", "Error parsing JSON message"},
      {R"({"markRecentUpdatesRead":{"id":"2"}})",
       R"({"listChange recentUpdate":[{"id":"1","read":true},{"id":"2","read":true}]})"},
      {R"({"markRecentUpdatesRead":{"id":"2"}})"},
      {R"({"updateFeedLike":{"id":"1","isLiked":true}})",
       R"({"listChange recentUpdate":[{"id":"1","isLiked":true}]})"},
      {R"({"updateFeedLike":{"id":"1","isLiked":true}})", "", "Unable to send Feed Like: "},
      {R"({"requestListChange":{"type":"tpa","cookie":"c","elements":[{"uri":"~app/pcid/9"},
           {"uri":"~app/pcid/4","isRecentUpdatesBlocked":true}]}})",
       R"({"listChange tpa":[{"uri":"~app/pcid/4"}],"cookie":"c"},
          {"listRemove recentUpdate":[{"id":"3"}],"cookie":"c"})"},
      {R"({"clearRecentUpdates":{"id":"2"}})", "", "Error parsing JSON message"},
      {R"({"clearRecentUpdates":{"id":2}})", R"({"listAll recentUpdate":[{"id":"4"},{"id":"5"}]})"},
  });
}

// Bob is a contact and can't be blocked altogether, but his music and one application can, and the
// updates 2 and 3 that these cover disappear before the blocks are shown. Blocking the stranger
// removes invitation 11 and the mark for new invitations. Once that block is lifted, user 3 and
// the pin are removed as well.
TEST_F(Contacts, ABlockTakesAlongWhatItHides) {
  startAnn(updates);
  const auto item = [](int user, const char* type, const char* app = "") {
    return fill(R"({"userUri":"~user/id/$","type":"$","typeUri":"$"})", user, type, app);
  };
  const auto ask = [](const char* name, const std::string& items) {
    return fill(R"({"$":{"type":"userBlockedItem","elements":[$]}})", name, Raw{items});
  };
  const auto shown = [](const char* kind, const std::string& items) {
    return fill(R"({"$ userBlockedItem":[$]})", kind, Raw{items});
  };
  const auto music = item(1, "NowPlaying"), app = item(1, "RecentUpdateApp", "~app/pcid/4");
  const auto stranger = item(3, "All"), none = item(2, "All");
  play({
      {ask("requestListAdd", item(1, "All")), "", "Failed to add blocked item; user is a contact"},
      {ask("requestListAdd", item(1, "RecentUpdateApp") + ',' + item(9, "NowPlaying"))},
      {ask("requestListAdd", music + ',' + app),
       R"({"listRemove recentUpdate":[{"id":"2"}]},{"listRemove recentUpdate":[{"id":"3"}]},)" +
           shown("listAdd", music + ',' + app)},
      {ask("requestListAdd", music), shown("listAdd", music), "duplicate blocked item"},
      {ask("requestListAdd", stranger),
       R"({"listRemove pendingContact":[{"id":"11"}]},
          {"listChange global":[{"name":"hasNewInvite","value":false}]},)" +
           shown("listAdd", stranger)},
      {ask("requestListRemove", item(1, "RecentUpdateApp", "bad") + ',' + none + ',' + stranger),
       shown("listRemove", none + ',' + stranger) +
           R"(,{"listRemove user":[{"uri":"~user/id/3"}]},
               {"listRemove pinToUser":[{"pin":"2d000004"}]})",
       "Ignoring remove of invalid blocked item: "},
      {R"({"requestListAll":{"type":"userBlockedItem"}})", shown("listAll", music + ',' + app)},
  });
}

TEST_F(Contacts, SomebodyUnknownIsBlockedByNumberOrPin) {
  // User 4 is known by a pin alone. The last step names this pin together with the number 8, so
  // the number is added to user 4 and no second user appears.
  startAnn(
      "insert into Users (UserId, Pin) values (4, '2e000005');"
      "insert into UserBlockedItems (UserId, Type) values (4, 2);");
  // A request without a usable type must not leave a user behind, which the search for number 7
  // checks. If some types are usable, the others are skipped, as Foo is.
  play({
      {R"({"addUserBlockedItem":{"types":["All"]}})", "", "regId or pin must be provided"},
      {R"({"addUserBlockedItem":{"pin":"no pin","types":["All"]}})", "", "Error parsing JSON"},
      {R"({"addUserBlockedItem":{"regId":7,"types":["NowPlaying"]}})", "",
       "Ignoring invalid blocked item type: NowPlaying"},
      {R"({"requestListMatching":{"type":"user","criteria":{"regId":"7"}}})",
       R"({"listElements user":[]})"},
      {R"({"addUserBlockedItem":{"regId":7,"displayName":"Eve",
           "types":["All","Foo","ContactInvitation"]}})",
       R"({"listAdd user":[{"regId":"7","displayName":"Eve"}]},
          {"listAdd userBlockedItem":[{"type":"All"},{"type":"ContactInvitation"}]})",
       "Ignoring error adding UserBlockedItem: "},
      {R"({"addUserBlockedItem":{"regId":8,"pin":"2e000005","types":["ContactInvitation"]}})",
       R"({"listChange user":[{"uri":"~user/id/4","regId":"8"}]},
          {"listAdd userBlockedItem":[{"userUri":"~user/id/4"}]})"},
  });
}

// Without ignore, the sender of 12 is removed together with the invitation. With it, the sender of
// 11 is kept and gets two blocks, one before the invitation goes and one after.
TEST_F(Contacts, AnInvitationIsDeletedOrItsSenderIgnored) {
  startAnn(R"(insert into Users (UserId, Pin) values (4, '2e000005');
      insert into Invitations (InvitationId, UserId, Pin, Cookie, Direction, Status, InviteMethod,
        IsRead, Timestamp) values (12, 4, '2e000005', 1, 1, 0, 1, 1, 96);)");
  play({
      {R"({"contactInvitationDelete":{"id":"1","ignore":true,"sendResponse":true}})", "",
       "Unable to delete invitation, id=1: "},
      {R"({"contactInvitationDelete":{"id":"12","ignore":false,"sendResponse":false}})",
       R"({"listRemove user":[{"uri":"~user/id/4"}]},{"listRemove pinToUser":[{"pin":"2e000005"}]},
          {"listRemove pendingContact":[{"id":"12"}]})"},
      {R"({"contactInvitationDelete":{"id":"11","ignore":true,"sendResponse":true}})",
       R"({"listAdd userBlockedItem":[{"userUri":"~user/id/3","type":"ContactInvitation"}]},
          {"listRemove pendingContact":[{"id":"11"}]},
          {"listChange global":[{"name":"hasNewInvite","value":false}]},
          {"listAdd userBlockedItem":[{"userUri":"~user/id/3","type":"IncomingMessage"}]})"},
  });
}

// A user who isn't a contact is still confirmed as removed. For Bob, his updates, box, item,
// download invitation and mark as ignored are withdrawn before the contact itself. His like on
// Ann's update 5 goes too, so its count falls to 0. His user entry stays, as the two new blocks
// refer to it.
TEST_F(Contacts, OneWhoIsRemovedLeavesNothingBehind) {
  // Cat's update is deleted beforehand, so that no unread one is left after Bob's are gone and
  // hasNewUpdate must turn false.
  startAnn(updates + std::string(R"(
      delete from RecentUpdates where ContactId = 2;
      update Contacts set IsBlockedByUser = 1 where ContactId = 1;
      insert into ContactApps (ContactAppId, ContactId, AppId, AppBoxVersion) values (6, 1, 5, 1);
      insert into ContactAppBoxItems (ContactAppBoxItemId, ContactAppId) values (7, 6);
      insert into DownloadInvitations values (8, 1, 5, 1, 1, 97);)"));
  play({
      {R"({"contactRemove":{"uri":"~user/id/3"}})",
       R"({"listRemove contact":[{"uri":"~user/id/3"}]})"},
      {R"({"contactRemove":{"uri":"~user/id/1","ignore":true}})", R"(
          {"listRemove recentUpdate":[{"id":"1"},{"id":"2"},{"id":"3"}]},
          {"listElements recentUpdate":[{"id":"5","likeCount":0}]},
          {"listRemove profileBoxItem":[{"itemId":"~contact/item/7"}]},
          {"listRemove profileBox":[{"boxId":"~contact/box/6"}]},
          {"listRemove tpaDownloadInvitation":[{"id":"~platform/download/8"}]},
          {"listRemove platformIgnoredUsers":[{"uri":"~user/id/1"}]},
          {"listRemove contact":[{"uri":"~user/id/1"}]},
          {"listRemove categoryContents":[{"userUri":"~user/id/1"}],"id":"1"},
          {"listAdd userBlockedItem":[{"type":"ContactInvitation"},{"type":"IncomingMessage"}]},
          {"listChange global":[{"name":"hasNewUpdate","value":false}]},
          {"listElements user":[{"uri":"~user/id/1"}]})"},
  });
}

// Each trigger makes one kind of statement fail, so that a request breaks off when part of its
// work may be done. The checks at the end look for leftovers of that part.
TEST_F(Contacts, WhatTheDatabaseRefusesIsNeitherShownNorHalfDone) {
  // raise(abort) undoes the failing statement and reports an error, but keeps the transaction
  // open, so undoing the earlier statements is left to the code under test.
  const auto refusing = [](const std::string& name, const std::string& what) {
    return "create trigger " + name + " before " + what + " begin select raise(abort, 'no'); end;";
  };
  startAnn(updates +
           std::string("insert into Categories (CategoryId, Name, IsDefault)"
                       " values (7, 'Work', 0);"
                       "update Contacts set CategoryId = 7 where ContactId = 1;") +
           refusing("a", "update of CategoryId on Contacts") +
           refusing("b", "delete on RecentUpdates") + refusing("c", "delete on Invitations") +
           refusing("d", "delete on Contacts") +
           refusing("f", "update of PersonalMessage on Profile") +
           refusing("g", "update of AutoLargePictures on Globals") +
           refusing("h", "update on ProfileEventFlags when new.HasNewShopFront"));
  // Category 7 holds Bob, who can't be moved out. Invitations can't be deleted, so a block that
  // would remove one must fail as a whole. hasNewShopFront is answered with false, the value that
  // is still stored.
  play({
      {R"({"requestListRemove":{"type":"category","elements":[{"id":7}]}})", "",
       "Failed to remove category"},
      {R"({"requestListAdd":{"type":"userBlockedItem","elements":[
           {"userUri":"~user/id/3","type":"All","typeUri":""}]}})"},
      {R"({"addUserBlockedItem":{"regId":1004,"types":["All"]}})"},
      {R"({"contactInvitationDelete":{"id":"11","ignore":true,"sendResponse":true}})"},
      {R"({"contactInvitationDelete":{"id":"11","ignore":false,"sendResponse":true}})"},
      {R"({"contactRemove":{"uri":"~user/id/1","ignore":true}})", "", "Unable to delete contact"},
      {R"({"clearRecentUpdates":{"id":5}})"},
      {R"({"profileChange":{"displayName":"Anna","personalMessage":"Hello"}})"},
      {R"({"requestListChange":{"type":"global","elements":[
           {"name":"autoLargePictures","value":true},{"name":"hasNewShopFront","value":true}]}})",
       R"({"listChange global":[{"name":"hasNewShopFront","value":false}]})"},
  });
  EXPECT_THAT(ann.sql("select * from UserBlockedItems; select * from BlockedUserRequests"),
              ElementsAre());
  EXPECT_EQ(ann.list("categoryContents", "7").size(), 1u);
  // The display name has no trigger of its own; it must stay because the personal message in the
  // same change was refused.
  EXPECT_EQ(ann.element("user", R"({"uri":"kmxpim://user/id/0"})")["displayName"], "Ann");
}

// From here on with a network.

TEST_F(Contacts, AnAccountTakesItsNewPinAndAnotherAccountOnThatPinIsSomebodyElse) {
  startAsContacts({ann, bob});
  const auto meet = [&](const char* pin, int regId) {
    ann.say(R"({"startChat":{"conversationUri":"kmxpim://conversation/c$",
                "invitee":{"pin":"$","regId":$}}})",
            regId, pin, regId);
  };
  meet("2e000005", 1002);
  ann.seesRemoved("pinToUser", R"({"pin":"2b000002"})");
  ann.seesIn("pinToUser", R"({"pin":"2e000005","userUri":"kmxpim://user/id/1"})");
  // Account 77 appears on the pin that Bob has just taken. The account number decides who somebody
  // is, so this is a new user, and Bob is left without a pin.
  meet("2e000005", 77);
  ann.seesIn("pinToUser", R"({"pin":"2e000005","userUri":"kmxpim://user/id/2"})");
  EXPECT_THAT(ann.sql("select UserId, RegIdIdent, Pin from Users where UserId > 0"),
              ElementsAre("1|1002|NULL", "2|77|2e000005"));
}

TEST_F(Contacts, OneWhoIsRemovedAndIgnoredIsBlockedAtTheService) {
  startAsContacts({ann, bob});
  ann.say(R"({"contactRemove":{"uri":"kmxpim://user/id/1","ignore":true}})");
  bob.seesRemoved("contact", "{}");
  // Ann's phone has to be run on for its request to go out, hence pass() in each check.
  eventually("the block", [&] {
    ann.pass();
    return server.use<server::Profiles>()->profiles[1001].blocked.contains(1002);
  });
}

// The service's lists replace what is stored for numbered accounts: user 5, whom they don't name,
// loses both block and entry. User 6 has only a pin and keeps the block. Bob is a contact, so the
// blocked entry for 1002 isn't taken over. Account 77 is listed twice but becomes one user.
TEST_F(Contacts, TheServicesBlockListsHoldOverThePhones) {
  ann.setUp({bob});
  ann.sql(
      R"(insert into Users (UserId, RegIdIdent, Pin) values (5, 55, null), (6, null, '2e000005');
             insert into UserBlockedItems (UserId, Type) values (5, 7), (6, 7);
             update ServerRequestsState set BlockedUsersListNeeded = 1)");
  server.script("GET */outercircle", server::jsonReply(R"({"latestTimestamp":9,
      "blocked":[{"name":"no number"},{"regId":1002},{"regId":77,"name":"Eve"},{"regId":77}],
      "blockedBy":[{"regId":77}]})"),
                server.always);
  ann.start();
  eventually("the lists",
             [&] { return ann.pass(), !server.calls("POST */outercircle/ack").empty(); });

  ann.seesRemoved("user", R"({"uri":"kmxpim://user/id/5"})");
  ann.seesRemoved("userBlockedItem", R"({"userUri":"kmxpim://user/id/5"})");
  const std::string eve = ann.seesIn("user", R"({"regId":"77","displayName":"Eve"})")["uri"];
  ann.seesIn("userBlockedItem", R"({"userUri":"$","type":"IncomingMessage"})", eve);
  ann.seesIn("userBlockedItem", R"({"userUri":"$","type":"OutgoingMessage"})", eve);
  EXPECT_THAT(ann.sql("select UserId, Type from UserBlockedItems order by 1, 2"),
              ElementsAre("6|7", "7|7", "7|8"));
  // Blocks taken from the service must not be queued to be sent back to it.
  EXPECT_THAT(ann.sql("select * from BlockedUserRequests"), ElementsAre());
}

// Bob blocks news of Ann's name only. Her change of name and message still updates the name in his
// user list, but the news he gets must be about the message, and his like for it travels back to
// Ann.
TEST_F(Contacts, NewsIsLikedUnlessItIsBlocked) {
  startAsContacts({ann, bob});
  bob.say(R"({"requestListAdd":{"type":"userBlockedItem","elements":[
      {"userUri":"kmxpim://user/id/1","type":"RecentUpdateDisplayName","typeUri":""}]}})");
  bob.seesIn("userBlockedItem", "{}");
  ann.say(R"({"profileChange":{"displayName":"Anna","personalMessage":"Hello"}})");

  bob.seesIn("user", R"({"displayName":"Anna"})");
  const Json news = bob.seesIn("recentUpdate", "{}");
  EXPECT_TRUE(news.matches(R"({"type":"PersonalMessage","newData":"Hello"})")) << news;
  bob.seesGlobal("hasNewUpdate", "true");
  bob.say(R"({"updateFeedLike":{"id":"$","isLiked":true}})", news["id"]);
  ann.seesIn("recentUpdate", R"({"likeCount":1})");
}

// A failure is an answer too: it carries the cookie of the request, so the one who asked can match
// it, and no data.
TEST_F(Contacts, ALookUpGetsOneAnswerWhateverTheServiceSays) {
  startAsStrangers({ann});
  server.script("POST */profiles/pins", server::Reply{.status = 500}, server.always);
  ann.say(R"({"requestPin":{"regIds":[1002],"cookie":"p"}})");
  EXPECT_FALSE(ann.sees(R"({"pinResult":{"cookie":"p","result":"Failure"}})").has("pins"));
  // A reply with a total but nothing else counts as a failure, and the total isn't passed on.
  server.script("GET */user/directory", server::jsonReply(R"({"total":1})"), server.always);
  ann.say(R"({"searchCloudDirectory":{"query":"b","cookie":"d"}})");
  EXPECT_FALSE(
      ann.sees(R"({"cloudDirectoryResults":{"cookie":"d","result":"Failure"}})").has("total"));
}

}  // namespace
}  // namespace testing_support
