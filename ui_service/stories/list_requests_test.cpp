/*
 * Tests how the app answers requests to read, edit and search its lists, and what it does with
 * requests that make no sense. Tests put SQL into Ann's database through startAnn and then mostly
 * play steps, each made of a request, the expected answer and a text expected in the log. Expected
 * JSON names just the members that matter, so {} stands for an element of any content, while
 * arrays are given at full length. Steps share the state that earlier ones left, so their order
 * counts. Between tests nothing is shared but the constant rows, as GoogleTest builds a new
 * fixture for each test.
 */
#include <fstream>

#include "testing/request_story.h"

namespace testing_support {
namespace {

using Lists = RequestStory;

// Something for each list.
constexpr char rows[] = R"sql(
update Contacts set IsPlatformEnabled = 0, IsBlockedByUser = 1 where ContactId = 2;
insert into Apps (AppId, Pcid, Name) values (5, 4, 'App');
insert into ContactApps (ContactAppId, ContactId, AppId, AppBoxVersion) values (6, 2, 5, 1);
insert into ContactAppBoxItems (ContactAppBoxItemId, ContactAppId) values (7, 6);
insert into DownloadInvitations values (8, 1, 5, 1, 1, 97);
insert into PartnerApps values (9, 'partner', 'Name', 'Text', 'install', 'invoke', null, 1);
insert into UserBlockedItems values (10, 1, 2, null);
insert into Conversations (ConversationId, UriId, ExternalId, Subject, MessageCount,
  MessageOrdinal, Timestamp) values (13, 'c1', 'EXT', 'Picnic', 1, 1, 93);
insert into Participants values (12, 13, 0, 0, 1, 0), (14, 13, 1, 0, 1, 0);
insert into FileTransfers (FileTransferId, ConversationId, RemotePin, UserId, Incoming, State,
  ContentType, Description, BytesTransferred)
  values (15, 13, '2b000002', 1, 1, 3, 'text/plain', '', 0),
         (25, 13, '2b000002', 1, 1, 3, 'image/png', '', 0);
insert into PictureTransfers (PictureTransferId, SmallFileTransferId) values (26, 25);
insert into CallEvents values (16, 2, 1, 1, 1, 14, 'missed', 30, 92);
insert into ConfInviteRequests values (17, 14, 2, 2, 91);
insert into TextMessages (TextMessageId, Ordinal, ConversationId, ParticipantId, Type, State,
  Timestamp, Content, Flags, FileTransferId, PictureTransferId)
  values (18, 1, 13, 14, 0, 5, 0, 'bring 100% cake', 1, 15, 26);
insert into EphemeralMetaData values (19, 18, 'token', 10, 0, 0, 0);
insert into RecentUpdates (RecentUpdateId, Type, IsRead, Timestamp) values (20, 1, 1, 0);
insert into FeedsLikes values (20, 1, 90);
insert into TextMessageContext values (21, 1, 'context');
insert into Locations (LocationId, UiId, Latitude, Longitude) values (22, 'here', '1', '2');
insert into SystemMessages values ('s1', 'source', null, 'news', 0);
insert into StickerPacks values (27, 'p', 'en', 'r', 'Pack', 'u', null, 0, 5, 0, 1);
insert into Stickers values (28, 's', 27, 1, 'Sticker', 0, 'u', null, 0, 'u', null, 0);
insert into StickerImages values (29, 'i', 28, 'u', 'Image', null);
insert into UserKeyExchanges (UserKeyExchangeId, UserId, ExternalId, IsInbound, IsAutoPassphrase,
  Password, Address, State, IsObsolete, AttemptsMax, AttemptsRemaining, Timestamp, Version)
  values (30, 1, x'01', 1, 0, '', '', 5, 0, 5, 5, 0, 0);
)sql";

// Asks for each type in three ways, as a whole, by key and by criteria, and expects an answer just
// where the table has an entry for that way. A type may have more than one entry, as user does, to
// try different elements.
TEST_F(Lists, EachIsReadInItsWaysAndInNoOther) {
  // The rows refer to each other, so what is referred to comes first: conversation 13, then
  // participants 12 and 14, files 15 and 25, picture 26, and later message 18, which carries file
  // and picture. Ids run on from table to table, so that an answer built from the wrong table
  // shows. What is expected without a row here, such as pending contact 11, comes with startAnn
  // itself.
  startAnn(rows);
  // A way is a key or criteria, or for all how many there are; none where the list has no such way.
  const struct {
    // The element names enough to tell it from others. A message goes by its ordinal within the
    // conversation, so the row with TextMessageId 18 is expected as id 1. Two files are inserted,
    // but the fileTransfer list has one element, as 25 is part of picture 26.
    std::string type, element;
    // Zero means that requestListAll gets no answer, which is not the same as an empty list. With
    // more than one, the described element has to be the first in the answer.
    std::size_t all;
    // An empty string means that there is no such way. Criteria of {} are different: participant
    // and fileTransfer accept them and answer.
    std::string key = "", criteria = "";
  } lists[] = {
      {"user", R"({"displayName":"Bob","isProtectionSupported":false})", 0,
       R"({"uri":"~user/id/1"})", R"({"regId":"1002"})"},
      {"user", R"({"displayName":"Ann","currentStatus":"Available","apps":[]})", 0,
       R"({"uri":"~user/id/0"})", R"({"regId":"1001"})"},
      {"pinToUser", R"({"userUri":"~user/id/1"})", 3, R"({"pin":"2B000002"})"},
      {"contact", R"({"uri":"~user/id/1"})", 2, R"({"id":"1"})"},
      {"category", R"({"id":1,"canDelete":false})", 1},
      {"status", R"({"status":"Available"})", 2, R"({"id":"1"})"},
      {"pendingContact", R"({"userUri":"~user/id/3"})", 1, R"({"id":"11"})"},
      {"userBlockedItem", R"({"type":"NowPlaying"})", 1,
       R"({"userUri":"~user/id/1","type":"NowPlaying","typeUri":""})", R"({"type":"NowPlaying"})"},
      {"userKeyExchange", R"({"id":"30"})", 1, R"({"id":"30"})", R"({"userUri":"~user/id/1"})"},
      {"conversation", R"({"subject":"Picnic"})", 1, R"({"conversationUri":"~conversation/c1"})"},
      {"participant", R"({"userUri":"~user/id/1"})", 1,
       R"({"conversationUri":"~conversation/c1","userUri":"~user/id/1"})", "{}"},
      {"conferenceInvitation", R"({"id":"17"})", 1, R"({"id":"17"})"},
      {"message", R"({"id":"1"})", 0, R"({"id":"1","conv":"~conversation/c1"})",
       R"({"conv":"c1"})"},
      {"textMessageContext", R"({"id":"21"})", 0, R"({"id":"21"})"},
      {"ephemeralMetaData", R"({"viewTime":10})", 0, R"({"id":"19"})"},
      {"callEvent", R"({"id":"16"})", 1, R"({"id":"16"})"},
      {"location", R"({"id":"22"})", 1, R"({"id":"22"})"},
      {"fileTransfer", R"({"id":"15"})", 1, R"({"id":"15"})", "{}"},
      {"picture", R"({"id":"26"})", 1, R"({"id":"26"})", R"({"groupLeaderOnly":true})"},
      {"recentUpdate", R"({"id":"20"})", 1, R"({"id":"20"})"},
      {"feedLike", R"({"userUri":"~user/id/1"})", 0, "", R"({"newest":5000})"},
      {"systemMessage", R"({"id":"s1"})", 1, R"({"id":"s1"})"},
      {"localStickerPack", R"({"id":"27"})", 1},
      {"stickerPack", R"({"id":"27"})", 0, R"({"id":"27"})", R"({"isOwner":true})"},
      {"sticker", R"({"id":"28"})", 0, R"({"id":"28"})", R"({"internalStickerPackId":"27"})"},
      {"stickerImage", R"({"id":"29"})", 0, R"({"id":"29"})", R"({"internalStickerId":"28"})"},
      {"tpa", R"({"appName":"App"})", 1, R"({"id":"5"})"},
      {"tpaDownloadInvitation", R"({"tpaUri":"~app/pcid/4"})", 1,
       R"({"id":"~platform/download/8"})"},
      {"profileBox", R"({"userUri":"~user/id/2"})", 1, R"({"boxId":"~contact/box/6"})"},
      {"profileBoxItem", R"({"userUri":"~user/id/2"})", 1, R"({"itemId":"~contact/item/7"})"},
      {"platformDisabledUsers", R"({"uri":"~user/id/2"})", 1, R"({"id":"2"})"},
      {"platformIgnoredUsers", R"({"uri":"~user/id/2"})", 1, R"({"id":"2"})"},
  };
  // All entries run in one session, so a request that changed data would spoil the entries after
  // it.
  for (const auto& [type, element, all, key, criteria] : lists) {
    std::string others;
    // Pads the expected array to its full length. For pinToUser, with 3, the loop runs for 1 and 2
    // and adds ,{},{} after the described element. Counting up from 1 also copes with 0, where an
    // unsigned all - 1 would wrap around.
    for (std::size_t i = 1; i < all; ++i) others += ",{}";
    // Each $ takes the next argument, so $$ is the element directly followed by its padding, which
    // brings its own commas. Raw marks arguments that are JSON already.
    const auto whole = fill(R"({"listAll $":[$$],"id":"i"})", type, Raw{element}, Raw{others});
    // Requests by key and by criteria are both answered with listElements, so one expectation
    // serves the two. It also checks that id and cookie come back as they were sent.
    const auto one = fill(R"({"listElements $":[$],"id":"i","cookie":"c"})", type, Raw{element});
    // The binding is captured through an initializer, which works even where a compiler can't
    // capture structured bindings directly. The extra text has to start with a comma, since it
    // lands right behind the cookie.
    const auto ask = [&, &type = type](const char* name, const std::string& more) {
      return fill(R"({"$":{"type":"$","id":"i","cookie":"c"$}})", name, type, Raw{more});
    };
    // A way that doesn't exist is tried as well, with no elements or with {} as criteria, and must
    // be met with silence. This differs from a list that can be read by key, where an empty
    // request gets an empty list, as a contact step in the next test shows.
    play({{ask("requestListAll", ""), all ? whole : ""},
          {ask("requestListElements", R"(,"elements":[)" + key + ']'), key.empty() ? "" : one},
          {ask("requestListMatching", R"(,"criteria":)" + (criteria.empty() ? "{}" : criteria)),
           criteria.empty() ? "" : one}});
  }
}

// Bad input must not cost more than the part that is bad. A message that can't be read gets no
// answer and leaves a line in the log, whereas a bad element in a readable list request is left
// out and the others are still answered.
TEST_F(Lists, WhatIsMalformedOrMissingCostsOnlyItself) {
  startAnn(rows);
  // This begins the log line for text that isn't JSON, but also for JSON with a member missing or
  // of the wrong type, such as a cookie that is the number 7.
  constexpr char unreadable[] = "Error parsing JSON message: ";
  // Some steps show where the limits lie. Type names are case sensitive, so Status is unknown.
  // Category id 1a is refused, while +1 is read as 1 and returned as +1. Of six contact elements,
  // 9 isn't found, the number 1 and the string x can't serve as keys, and the remaining three are
  // answered in the order asked, with contact 2 appearing twice. An unknown message in front of a
  // good one leaves the good one unanswered too.
  play({
      {"not JSON", "", unreadable},
      {"[]", "", unreadable},
      {"{}", "", "Received empty JSON message from=kmxui"},
      {R"({"nonsense":{},"requestListAll":{"type":"status"}})", "", "Ignoring unknown message"},
      {R"({"profileChange":null})", "", unreadable},
      {R"({"clearSystemNotifications":"x"})", "", unreadable},
      {R"({"clearSystemNotifications":null})", "", R"(Received from=kmxui: "clearSystem)"},
      {R"({"requestListAll":{}})", "", unreadable},
      {R"({"requestListAll":{"type":"Status"}})", "", "Ignoring unknown message"},
      {R"({"requestListAll":{"type":"categoryContents"}})", "", "No listId found in context"},
      {R"({"requestListAll":{"type":"categoryContents","id":"1a"}})"},
      {R"({"requestListAll":{"type":"categoryContents","id":"+1"}})",
       R"({"listAll categoryContents":[{"userUri":"~user/id/1"},{"userUri":"~user/id/2"}],
           "id":"+1"})"},
      {R"({"requestListElements":{"type":"contact","elements":[{"id":"1"}],"cookie":7}})", "",
       unreadable},
      {R"({"requestListElements":{"type":"contact","elements":[]}})",
       R"({"listElements contact":[]})"},
      {R"({"requestListElements":{"type":"contact",
           "elements":[{"id":"2"},{"id":"9"},{"id":1},"x",{"id":"1"},{"id":"2"}]}})",
       R"({"listElements contact":[{"uri":"~user/id/2"},{"uri":"~user/id/1"},
                                   {"uri":"~user/id/2"}]})",
       R"(Object not found; ignoring JSON object={"id":"9"})"},
      {R"({"requestListElements":{"type":"message","elements":[{"id":"1"}]}})",
       R"({"listElements message":[]})", "No listId found in context; cannot load message"},
      {R"({"requestListElements":{"type":"tpaDownloadInvitation",
           "elements":[{"id":"~platform/download/1"}]}})",
       R"({"listElements tpaDownloadInvitation":[]})", "Failed to construct data object"},
      {R"({"requestListMatching":{"type":"message","criteria":{}}})", "", unreadable},
      {R"({"requestListMatching":{"type":"message","criteria":{"conv":"none"}}})",
       R"({"listElements message":[]})"},
      {R"({"requestListMatching":{"type":"feedLike","criteria":{}}})", "", "may not be empty"},
      {R"({"requestListAdd":{"type":"user","elements":[]}})", "", "Ignoring unknown message"},
      {R"({"requestListChange":{"type":"status","elements":{}}})", "", unreadable},
      {R"({"requestListChange":{"type":"global","elements":[{"name":"localPin","value":"1"}]}})",
       "", "Ignoring change of global \"localPin\""},
      {R"({"requestListRemove":{"type":"conversation","elements":["x"]}})", "",
       "Ignoring invalid conversation JSON="},
      {R"({"stopConversation":{"conversationUri":"~conversation/c1","action":"shred"}})", "",
       unreadable},
      {R"({"deleteMessage":{"conversationUri":"~conversation/c1","id":1}})", "", unreadable},
      {R"({"fileTransferCancel":{"id":15}})", "", unreadable},
      {R"({"fileTransferSend":{"path":"/a","description":"","ownershipPolicy":"move","to":[]}})",
       "", unreadable},
      {R"({"locationSend":{"uiId":"there","to":[]}})", "", "Unable to send Location: "},
      {R"({"locationSend":{"uiId":"here","to":["x"]}})", "", R"(Invalid recipient URI="x")"},
      {R"({"locationSend":{"uiId":"here","to":["~user/id/2"]}})", "",
       "Error looking up conversation URI="},
      {R"({"getVirtualGoodsContent":{"cookie":"c","type":"shopfront"}})", "", unreadable},
      {R"({"nowPlayingState":{"state":"playing"}})", "", R"(nowPlayingState "playing"; ignoring)"},
      {R"({"nowPlayingUpdate":{"track":"t","duration":1}})", "", unreadable},
      {R"({"authToken":{"authToken":"secret words"},)", "", unreadable},
  });
  // The last step sends a token in a message that lacks its final brace. The parse error is
  // logged, but without the text that caused it, unlike the step for the missing contact, where
  // the log quotes the JSON.
  EXPECT_EQ(ann.log().find("secret words"), std::string::npos);
}

// Elements are applied one at a time, and the answer lists those that took effect. A request in
// which nothing took effect gets no answer.
TEST_F(Lists, AreEditedElementByElement) {
  // The steps build on each other: the system message is marked as read before it is removed, and
  // the partner app must lose its registration before the criteria can find it and the removal can
  // follow.
  startAnn(rows);
  // Doing something twice must not be announced twice, so the second Bobby and the second reading
  // of invitation 11 stay silent. The first reading also turns hasNewInvite off, as no other
  // invitation is pending. In the first user request, 7 is no object, user 3 is no contact yet and
  // 9 is unknown, which leaves user 1. Keys must have the right type: ephemeral data is found by
  // the string 19 but not by the number. Key exchange with Bob fails, in line with
  // isProtectionSupported being false for him in the first test.
  play({
      {R"({"requestListAdd":{"type":"location","id":"i","cookie":"c","elements":[
           {"uiId":"a","latitude":"north","longitude":"2"},
           {"uiId":"b","latitude":"1.5","longitude":"2"}]}})",
       R"({"listAdd location":[{"uiId":"b"}],"id":"i"})", "Invalid number in coordinates"},
      {R"({"requestListChange":{"type":"user","id":"i","cookie":"c","elements":[7,
           {"uri":"~user/id/3","nickname":"no contact"},{"uri":"~user/id/9"},
           {"uri":"~user/id/1","nickname":"Bobby","more":1}]}})",
       R"({"listChange user":[{"nickname":"Bobby","more":1}],"id":"i","cookie":"c"})",
       "Ignoring error applying action=listChange to list element: "},
      {R"({"requestListChange":{"type":"user","elements":[
           {"uri":"~user/id/1","nickname":"Bobby"}]}})"},
      {R"({"requestListChange":{"type":"pendingContact","elements":[{"id":"11","read":true}]}})",
       R"({"listChange pendingContact":[{"id":"11"}]},
          {"listChange global":[{"name":"hasNewInvite","value":false}]})"},
      {R"({"requestListChange":{"type":"pendingContact","elements":[{"id":"11","read":true}]}})"},
      {R"({"requestListChange":{"type":"conversation","elements":[
           {"conversationUri":"~conversation/none","subject":"S"},
           {"conversationUri":"~conversation/c1","draft":{"message":"D"}}]}})",
       R"({"listChange conversation":[{"draft":{"message":"D"}}]})"},
      {R"({"requestListChange":{"type":"stickerPack","elements":[{"id":"27","hidden":true}]}})",
       R"({"listChange stickerPack":[{"hidden":true}]})"},
      {R"({"requestListChange":{"type":"systemMessage","elements":[{"id":"s1","read":true}]}})",
       R"({"listChange systemMessage":[{"id":"s1"}]})"},
      {R"({"requestListRemove":{"type":"systemMessage","id":"i","elements":[{"id":"s1"}]}})",
       R"({"listRemove systemMessage":[{"id":"s1"}]})"},
      {R"({"requestListChange":{"type":"partnerApp","elements":[
           {"appId":"partner","isRegistered":false}]}})",
       R"({"listChange partnerApp":[{"appId":"partner"}]})"},
      {R"({"requestListMatching":{"type":"partnerApp","criteria":{"isRegistered":false}}})",
       R"({"listElements partnerApp":[{"appId":"partner"}]})"},
      {R"({"requestListRemove":{"type":"partnerApp","id":"i","elements":[
           {"appId":null},{"appId":"other"},{"appId":"partner"}]}})",
       R"({"listRemove partnerApp":[{"appId":"partner"}],"id":"i"})"},
      {R"({"requestListChange":{"type":"ephemeralMetaData","cookie":"c","elements":[
           {"id":19},{"id":"1"},{"id":"19","hidden":true}]}})",
       R"({"listChange ephemeralMetaData":[{"hidden":true,"viewed":false}]})"},
      {R"({"requestListChange":{"type":"userKeyExchange","elements":[
           {"id":"30","password":"ended"},{"id":"1","password":"p"}]}})",
       "", "Ignoring change for unknown UserKeyExchange id=1"},
      {R"({"requestListAdd":{"type":"userKeyExchange","elements":[
           {"userUri":"~user/id/9","password":"p","address":"","isAutoPassphrase":false},
           {"userUri":"~user/id/1","password":"p","address":"","isAutoPassphrase":false}]}})",
       "", "with whom protected messaging is not possible"},
  });
}

// Reads each global, then writes a new value where the table has one and reads it back.
TEST_F(Lists, GlobalsHaveTheirValuesAndKeepNewOnes) {
  // These values are set so that the reads below show what is stored: 3 for callEventCounter,
  // policy p as true and 2 remaining skips.
  startAnn(
      "update Globals set CallEventCounter = 3; insert into Policies values ('p', 1);"
      "update UpgradeNotification set NumSkipsRemaining = 2;");
  const struct {
    // A global with an empty third member is just read. In values, * stands for any string. For
    // hasNewMessage old and new value are both false, which shows that writing a global is
    // announced even if nothing changes, unlike the repeated nickname in the test before.
    std::string name, value, changed = "";
  } globals[] = {
      {"qaidState", R"({"credentials":"Verified"})"},
      {"setupState", R"({"state":"Success"})"},
      {"channelsState", R"({"state":"*"})"},
      {"dateOfBirthValidationState", R"("*")"},
      {"localPin", R"("2a000001")"},
      {"localUri", R"("~user/id/0")"},
      {"maxFileTransfers", "100"},
      {"statusMessageId", R"({"id":1})"},
      {"currentCountryCode", R"("")"},
      {"avatarBaseDirectory", fill(R"("$")", ann.home() / "kmxcore/avatars/")},
      {"defaultCategory", "1"},
      {"stickerState", R"({"state":"*"})"},
      {"callEventCounter", "3"},
      {"policies", R"({"p":true})"},
      {"nowPlayingMessageEnabled", "false", "true"},
      {"receiveMusicUpdates", "true", "false"},
      {"autoLargePictures", "false", "true"},
      {"revalidateStickers", "false", "true"},
      {"hasNewInvite", "true", "false"},
      {"hasNewMessage", "false", "false"},
      {"hasNewSystemMessage", "false", "true"},
      {"hasNewUpdate", "false", "true"},
      {"hasNewShopFront", "false", "true"},
      {"hasNewFeedNotification", "false", "true"},
      {"pingNotificationSetting", R"({"vibCount":1})",
       R"({"vibrate":false,"vibCount":9,"duration":9999,"vibrateOverride":true})"},
      {"upgradeNotification", R"({"skipsRemaining":"2"})", R"({"skipsRemaining":"1"})"},
      {"rateKmxNotification", R"({"enabled":true,"delayTime":"259200"})", R"({"enabled":false})"},
      {"protectionChanged", R"({"allowed":false})", R"({"allowed":true})"},
      {"dataBackup", R"({"backupFile":"","lastBackup":null})", R"({"backupPeriod":"60"})"},
      {"virtualGoodsContentParameters", R"("")", R"("a=1&b")"},
  };
  for (const auto& [name, value, changed] : globals) {
    // Builds the array that requests and answers have in common. For maxFileTransfers and 100 it
    // gives [{"name":"maxFileTransfers","value":100}].
    const auto with = [&name = name](const std::string& json) {
      return fill(R"([{"name":"$","value":$}])", name, Raw{json});
    };
    // The value 0 is a filler, as reading goes by the name; the answer must carry the stored value
    // instead.
    const auto ask =
        R"({"requestListElements":{"type":"global","id":"i","cookie":"c","elements":)" + with("0") +
        "}}";
    play({{ask, R"({"cookie":"c","listElements global":)" + with(value) + '}'}});
    if (changed.empty()) continue;
    // The change must be announced and then also be found by a second read, which shows that it
    // was stored. Objects may be given in part, as with enabled alone for rateKmxNotification.
    play({{R"({"requestListChange":{"type":"global","cookie":"c","elements":)" + with(changed) +
               "}}",
           R"({"listChange global":)" + with(changed) + '}'},
          {ask, R"({"cookie":"c","listElements global":)" + with(changed) + '}'}});
  }

  // These steps need what the loop left behind. It took upgradeNotification from 2 to 1, so a
  // return to 2 is refused as greater than the current value, and it set hasNewUpdate, which can
  // now be cleared. A global that gives no value, here authTokenState, is left out of the answer,
  // while an element without a name costs the whole request. The call counter goes from the 3 set
  // above to 0.
  play({
      {R"({"requestListElements":{"type":"global","elements":[
           {"name":"localUri"},{"name":"authTokenState"},{"name":"localPin"}]}})",
       R"({"listElements global":[{"name":"localUri"},{"name":"localPin"}]})",
       R"(type="global[localUri authTokenState localPin]")"},
      {R"({"requestListElements":{"type":"global","elements":[{"name":"localUri"},{}]}})"},
      {R"({"requestListChange":{"type":"global","elements":[{"name":"hasNewUpdate","value":false},
           {"name":"upgradeNotification","value":{"skipsRemaining":"2"}},
           {"name":"hasNewInvite","value":true}]}})",
       R"({"listChange global":[{"name":"hasNewUpdate"}]})", "greater than current value=1"},
      {R"({"requestListChange":{"type":"global","elements":[
           {"name":"virtualGoodsContentParameters","value":"a b"}]}})",
       "", "Can't set invalid URL parameters"},
      {R"({"clearCallEventCounter":{}})",
       R"({"listChange global":[{"name":"callEventCounter","value":0}]})"},
  });
}

// Reading must not use the counters up, or a reader that failed before passing them on would lose
// them.
TEST_F(Lists, CountersAreReportedUntilTheReportIsConfirmed) {
  startAnn("insert into StatsCounts values ('test', '1', 2, 0);");
  // Each call fetches the list anew. It looks for one id, so other counters in the list don't
  // matter.
  const auto isReported = [&] {
    return std::ranges::any_of(ann.list("stat"),
                               [](const Json& stat) { return stat["id"] == "test"; });
  };
  EXPECT_TRUE(isReported());
  // The second call is no repetition by mistake: it shows that the first one left the counter in
  // place.
  EXPECT_TRUE(isReported());
  ann.say(R"({"statsCommitted":{}})");
  EXPECT_FALSE(isReported());
}

TEST_F(Lists, ASearchFindsNamesSubjectsAndTexts) {
  startAnn(rows);
  // The extra text follows a comma that is already there, so it starts without one, unlike in the
  // first test.
  const auto search = [](const std::string& more) {
    return R"({"search":{"cookie":"c",)" + more + "}}";
  };
  // With no elements this still expects a result, an empty one. That is distinct from the search
  // without any text, which gets no answer.
  const auto finds = [](const std::string& elements) {
    return R"({"searchResult":{"cookie":"c","elements":[)" + elements + "]}}";
  };
  // Case doesn't count, so PIC finds Picnic. A percent sign is literal: 0% c is found in "bring
  // 100% cake", while b%e finds nothing, though as an SQL wildcard it would match the same
  // message. A maximum of 0 gives an empty result, and 1000 is lowered to 250.
  play({
      {search(R"("text":"bo")"), finds(R"({"conversationUri":"~conversation/c1",
           "type":"DisplayName","identifier":"~user/id/1"})")},
      {search(R"("text":"PIC")"), finds(R"({"type":"Subject"})")},
      {search(R"("text":"0% c")"), finds(R"({"type":"Message","messageId":"1"})")},
      {search(R"("text":"b%e")"), finds("")},
      {search(R"("text":"")"), finds(""), "is too short; returning empty result set"},
      {search(R"("text":"b","suggestedMaxResults":0)"), finds("")},
      {search(R"("text":"b","suggestedMaxResults":1000)"),
       finds(R"({"type":"DisplayName"},{"type":"Message"})"), "is too big; using 250 instead"},
      {search(R"("suggestedMaxResults":1)")},
  });
  // Searching for b finds both Bob and the message about the cake. Either of these limits alone
  // leaves one hit, the display name.
  for (const char* const limit : {R"("returnIdentifier":false)", R"("suggestedMaxResults":1)"}) {
    // The pattern below fits any search result, so those of earlier searches have to be dropped
    // first.
    ann.forget();
    ann.say(search(R"("text":"b",)" + std::string(limit)));
    const auto found = ann.sees(R"({"searchResult":{}})")["elements"].items();
    // This must be an ASSERT, as the next line reads the first element and needs one to be there.
    ASSERT_EQ(found.size(), 1u) << limit;
    EXPECT_EQ(found[0]["type"], "DisplayName");
  }
}

// One search covers both databases, with hits from contacts and conversations listed before those
// in group messages.
TEST_F(Lists, ASearchGoesOnInGroups) {
  startAnn(rows);
  // Groups live in a database of their own, which is why the call to sql names a file. The app is
  // stopped while the rows are written and meets them at its next start.
  ann.stop();
  ann.sql(R"(
      insert into Groups (Id, UniqueName, DisplayName, Description) values (1, 'u', 'Cakes', '');
      insert into Conversations (ConversationId, GroupId, Name, Label)
        values (1, 1, 'General', 'a');
      insert into Chats (ConversationId, Key, OrderId, Type, Message, Time, TimeReceived, PinAuthor,
        PinCreator, State, Priority)
        values (1, 'k', 4, 1, 'who brings tea?', 0, 0, '', '', 0, 0),
               (1, 'n', 0, 1, 'nobody', 2, 0, '', '', 0, 0),
               (1, 'm', 0, 1, 'me', 1, 0, '', '', 0, 0))",
          "kgxgroups/kgxgroups.db");
  ann.start();
  const auto finding = [](const char* text, const char* elements) {
    return Step{fill(R"({"search":{"cookie":"c","text":"$"}})", text),
                fill(R"({"searchResult":{"elements":[$]}})", Raw{elements})};
  };
  // The id of a group message is its OrderId, 4 for the first. Those with OrderId 0 are numbered
  // on from there by time: "me" at time 1 becomes 5 and "nobody" at time 2 becomes 6, although it
  // was inserted earlier.
  play({finding("cake", R"({"type":"GroupName"},{"type":"Message"})"),
        finding("gener", R"({"type":"GroupConversationName"})"),
        finding("bring", R"({"type":"Message"},{"type":"GroupMessage","messageId":"4"})"),
        finding("nobody", R"({"type":"GroupMessage","messageId":"6"})")});
}

TEST_F(Lists, AWhiteLabelEditionHasFewer) {
  // The edition is an option of the program, so it has to be set before startAnn.
  ann.options.whitelabelId = "other";
  startAnn();
  // An unsupported list or message gets no answer, but an unsupported global is merely left out,
  // so localPin still arrives.
  play({
      {R"({"requestListAll":{"type":"contact"}})", "", "Ignoring unsupported list type"},
      {R"({"contactRemove":{"uri":"~user/id/1"}})", "", "Ignoring unsupported message"},
      {R"({"requestListElements":{"type":"global","elements":[
           {"name":"dataBackup"},{"name":"localPin"}]}})",
       R"({"listElements global":[{"name":"localPin"}]})",
       "Ignoring unsupported global dataBackup"},
  });
}

TEST_F(Lists, AnOldVersionsPingSettingIsTakenOverOnce) {
  const auto file = ann.home() / "kmxcore/pingNotificationSetting.json";
  // The app hasn't run yet, so its directory may not exist, and the stream below would not create
  // it.
  std::filesystem::create_directories(file.parent_path());
  // The stream is a temporary, so the file is written and closed at the end of this statement,
  // before the app starts and looks for it.
  std::ofstream(file) << R"({"vibrate":true,"vibCount":4,"duration":5,"vibrateOverride":true})";
  startAnn();
  // The file has the count as the number 4, whereas the global gives it as a string.
  EXPECT_EQ(ann.global("pingNotificationSetting")["vibCount"], "4");
  // With the file gone, a later start can't overwrite a newer setting with the old one.
  EXPECT_FALSE(std::filesystem::exists(file));
}

}  // namespace
}  // namespace testing_support
