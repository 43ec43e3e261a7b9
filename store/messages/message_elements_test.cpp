// The elements of messages and what belongs to them, each with all its members.

#include <gmock/gmock.h>

#include "runtime/json/reader.h"
#include "store/keys/user_key_exchange.h"
#include "store/messages/conversations/conversation.h"
#include "store/messages/news/recent_update.h"
#include "store/messages/news/system_message.h"
#include "store/messages/stickers/sticker.h"
#include "store/messages/stickers/sticker_pack.h"
#include "store/messages/stickers/sticker_state.h"
#include "store/messages/texts/location.h"
#include "store/messages/texts/recipient_state.h"
#include "store/messages/texts/text_message_context.h"
#include "store/messages/transfers/picture_transfer.h"
#include "testing/element.h"
#include "testing/master_db.h"

namespace kmx::data {
namespace {

using testing_support::element;
using testing_support::normalJson;
// Rows of different tables have different ids here, so a member filled from the wrong table shows
// up in the comparison. Pairs such as locations 31 and 32 set a full row beside one with nulls, to
// show which members are left out. The display order -1 of pack 51 is expected as
// 18446744073709551615, the same 64 bits read as an unsigned number.
constexpr char rows[] = R"sql(
insert into Users (UserId, Pin, DisplayName) values (1, '2a000001', 'Ann');
insert into Contacts (ContactId, UserId, CategoryId) values (2, 1, 1);
insert into Apps (AppId, Pcid) values (3, 4);
insert into Conversations (ConversationId, UriId, ExternalId, Timestamp) values (5, 'c', 'EXT', 0);
insert into Participants values (6, 5, 1, 0, 0, 0), (7, 5, 0, 0, 0, 0);
insert into FileTransfers (FileTransferId, ConversationId, RemotePin, UserId, Incoming, State,
  AbortReason, Path, ContentType, Description, SuggestedFilename, TotalSize, BytesTransferred,
  MetaData) values
  (11, 5, '2a000001', 1, 1, 3, null, '/small', 'image/png', 'sun', '/a/sun.png', 90, 90, 'meta'),
  (12, 5, '2a000001', 1, 1, 0, null, null, 'image/png', 'sun', null, 900, 0, null),
  (13, 5, '2a000001', 1, 0, 2, 7, '/mine', 'image/gif', 'moon', null, 80, 10, null);
insert into PictureTransfers (PictureTransferId, SmallFileTransferId, LargeFileTransferId, LargeUri,
  LargeAdvertisedSize, GroupId) values (21, 11, 12, 'u', 900, 21), (22, 13, null, 'v', 800, 21);
insert into Locations values (31, 'ui', '1.5', '2.5', '3.', '4', 'Home', 'Road 1', 'Bonn', 'NRW',
  'DE', '53111'), (32, null, '1.', '2.', null, null, null, null, null, null, null, null);
insert into TextMessageContext values (33, 2, 'mood'), (34, 13, '{"id":"7"}');
insert into SystemMessages values ('s1', 'source', 'Title', 'Body', 1), ('s2', 'b', null, 'B', 0);
insert into RecentUpdates values (41, 2, 5, 'old', 'new', 3, 1, 40, 3, 'feed', 1),
  (42, null, 2, null, null, null, 0, 39, null, 'own', null);
insert into FeedsLikes values (42, 1, 0);
insert into StickerPacks values (51, 'pack', 'en', 'hd', 'Cats', 'url', null, 0, 38, 1, -1),
  (52, 'other', 'en', 'hd', 'Dogs', 'url', 0, 0, null, 0, 0);
insert into Stickers values (53, 'paw', 51, 4, 'Paw', 1, 'url', null, 0, 'url', 2, 0);
insert into StickerImages values (54, 'big', 53, 'url', 'A paw', '{"a":1}');
insert into UserKeyExchanges values (61, 1, x'ff', 1, 1, 'pass', 'address', 6, 1, 5, 4, 37, 1,
  null, null, null, null, null, null);
)sql";

class MessageElements : public testing::Test {
 protected:
  // The framework makes a new fixture object for each test, so the rows are inserted anew and the
  // updates that one test makes don't reach the other.
  MessageElements() { db.run(rows); }

  testing_support::TestDb db;
};

TEST_F(MessageElements, HaveAllTheirMembers) {
  // For the constructors that take a request and an element: the id comes from the JSON and the
  // database from here. No other field of the request is set.
  const ListRequest request{.db = db};
  // These paths depend on where the test database lives, so the expected texts are put together at
  // run time. The icons of pack 51 and of its sticker 53 are expected below this folder.
  const auto folder = (db.folder() / "stickers/51").string();
  // Expected as the smallest path of outgoing picture 22, whose own transfer has the path /mine;
  // that one is expected as the largest.
  const auto file = (db.folder() / "files/11").string();
  // A change carries only what is set here. Its element is expected without members such as
  // userUri or address, which the whole exchange loaded from row 61 has.
  UserKeyExchange::Update update{.id = 61,
                                 .password = "p",
                                 .state = UserKeyExchange::State::Success,
                                 .isObsolete = true,
                                 .attemptsRemaining = 2};
  // Transfer 12 is the large file of picture 21, so its changes are told under the picture's id.
  // New transferred bytes alone give just currentSize, while a new total size gives the whole
  // picture again, as the two cases that use this show.
  const auto change = [&](const FileTransfer::Changes& changes) {
    return PictureTransfer::changeToJson(db, changes, 21);
  };
  // The elements are made while the array is initialized, from top to bottom, and one case writes:
  // likeOutgoing sets update 41 to not liked. It has to stay behind the case that expects isLiked
  // to be true for 41. The bare location loads row 32 only if the lookup by "ui" gave 31;
  // otherwise it loads the wrong row, so a failed lookup shows as a mismatch.
  const struct {
    const char* name;
    std::string element;
    std::string expected;
  } cases[] = {
      {"picture, incoming and large", element(PictureTransfer(db, 21)),
       R"({"id":"21","groupId":"21","incoming":true,"userUri":"kmxpim://user/id/1",
           "higherQualityAvailable":false,"suggestedFilename":"sun.png","success":true,
           "successfulSize":90,"contentType":"image/png","description":"sun",
           "status":"RequestHigherQuality","smallestPicturePath":"/small",
           "largestPicturePath":"/small","metaData":"meta"})"},
      {"picture, outgoing", element(PictureTransfer(db, 22)),
       R"({"id":"22","groupId":"21","incoming":false,"userUri":"kmxpim://user/id/1",
           "higherQualityAvailable":false,"success":false,"contentType":"image/gif",
           "description":"moon","status":"Idle","mostRecentError":"TooLarge",
           "smallestPicturePath":")" +
           file + R"(","largestPicturePath":"/mine"})"},
      {"picture, progress", change({.id = 12, .bytesTransferred = 1024}),
       R"({"id":"21","currentSize":1024})"},
      {"picture, change", change({.id = 12, .totalSize = 5}), element(PictureTransfer(db, 21))},
      {"location", element(Location(db, 31)),
       R"({"id":"31","uiId":"ui","latitude":"1.5","longitude":"2.5","altitude":"3.",
           "horizontalAccuracy":"4","name":"Home","street":"Road 1","city":"Bonn","state":"NRW",
           "country":"DE","postalCode":"53111"})"},
      {"location, bare",
       element(Location::loadByUiId(db, "ui").id == 31 ? Location(db, 32) : Location(db, 31)),
       R"({"id":"32","latitude":"1.","longitude":"2."})"},
      {"context, text", element(TextMessageContext(db, 33)),
       R"({"id":"33","type":"PersonalMessage","content":"mood"})"},
      {"context, object", element(TextMessageContext(db, 34)),
       R"({"id":"34","type":"Quote","quote":{"id":"7"}})"},
      {"systemMessage", element(SystemMessage(db, "s1")),
       R"({"id":"s1","sourceId":"source","title":"Title","body":"Body","read":true})"},
      {"systemMessage, untitled", element(SystemMessage(request, JsonReader(R"({"id":"s2"})"))),
       R"({"id":"s2","sourceId":"b","body":"B","read":false})"},
      {"recentUpdate", element(RecentUpdate::loadById(db, 41)),
       R"({"id":"41","userUri":"kmxpim://user/id/1","type":"Protected","read":true,
           "timestamp":"40","oldData":"old","newData":"new","protectedState":"PreferredDisabled",
           "likable":"Local","isLiked":true,"tpaUri":"kmxpim://app/pcid/4"})"},
      {"recentUpdate, own", element(RecentUpdate(request, JsonReader(R"({"id":"42"})"))),
       R"({"id":"42","userUri":"kmxpim://user/id/0","type":"PersonalMessage","read":false,
           "timestamp":"39","likable":"Remote","likeCount":1})"},
      {"recentUpdate, liked", element(RecentUpdate::likeOutgoing(db, 41, false)),
       R"({"id":"41","isLiked":false})"},
      {"stickerPack", element(StickerPack(db, 51)),
       R"({"id":"51","externalId":"pack","name":"Cats","isOwner":true,"timeOwned":"38",
           "iconUrl":"file://)" +
           folder + R"(/icon","hidden":true,"displayOrder":"18446744073709551615"})"},
      {"stickerPack, not owned", element(StickerPack(db, "other")),
       R"({"id":"52","externalId":"other","name":"Dogs","isOwner":false,"iconUrl":""})"},
      {"stickerPack, icon", element(StickerPack::IconChange{51, "/icon"}),
       R"({"id":"51","iconUrl":"file:///icon"})"},
      {"localStickerPack", element(LocalStickerPack{51}), R"({"id":"51"})"},
      {"sticker", element(Sticker(db, 53)),
       R"({"id":"53","externalId":"paw","internalStickerPackId":"51",
           "externalStickerPackId":"pack","displayOrder":"4","name":"Paw","hidden":true,
           "iconUrl":"file://)" +
           folder + R"(/icons/53","thumbnailUrl":""})"},
      {"sticker, files",
       element(Sticker::Resources{.id = 53, .iconPath = "/i", .thumbnailPath = "/t"}),
       R"({"id":"53","iconUrl":"file:///i","thumbnailUrl":"file:///t"})"},
      {"stickerImage", element(StickerImage(db, 54)),
       R"({"id":"54","externalId":"big","internalStickerId":"53","description":"A paw",
           "url":"url","behaviour":{"a":1}})"},
      {"stickerState", element(StickerState(db)),
       R"({"name":"stickerState","value":{"state":"Bus"}})"},
      {"userKeyExchange", element(UserKeyExchange::loadById(db, 61)),
       R"({"id":"61","userUri":"kmxpim://user/id/1","password":"pass","address":"address",
           "state":"FailedTimedOut","isObsolete":true,"attemptsMax":5,"attemptsRemaining":4,
           "isInbound":true,"isAutoPassphrase":true,"timestamp":"37"})"},
      {"userKeyExchange, change", element(update),
       R"({"id":"61","password":"p","state":"Success","isObsolete":true,"attemptsRemaining":2})"},
  };
  // The binding named element hides the function of that name inside the loop; here it is the
  // finished text.
  for (const auto& [name, element, expected] : cases) {
    SCOPED_TRACE(name);
    // Both sides go through normalJson because the expected texts are broken and indented for
    // reading, which the written elements are not.
    EXPECT_EQ(normalJson(element), normalJson(expected));
  }
}

// What a message's type adds, in an ordinary message, a recalled one and an ephemeral one; there
// the members after the bar are those that are shown for some seconds only.
TEST_F(MessageElements, TellWhatMessagesAreAbout) {
  using Type = TextMessage::Type;
  // A recall takes away what a message refers to, but not in one way: a file transfer keeps an
  // empty id, a picture the id 0, and a location loses the member. Text content stays. For the
  // ephemeral column, a bar in front means that nothing of the type is shown outside, as for
  // Location; a bar at the end means that nothing is held back, as for ConfUserLeft.
  const struct {
    Type::type type;
    const char* ordinary;
    const char* recalled;
    const char* ephemeral;
  } cases[] = {
      {Type::Text, R"("message":"a\"b")", R"("message":"a\"b")",
       R"("message":" "|"message":"a\"b")"},
      {Type::Ping, "", "", "|"},
      {Type::Broadcast, R"("message":"a\"b")", R"("message":"a\"b")",
       R"("message":" "|"message":"a\"b")"},
      {Type::FileTransfer, R"("fileTransferId":"11")", R"("fileTransferId":"")",
       R"(|"fileTransferId":"11")"},
      {Type::PictureTransfer, R"("pictureTransferId":"21")", R"("pictureTransferId":"0")",
       R"("pictureTransferId":"0"|"pictureTransferId":"21")"},
      {Type::HighQualityPictureReq, R"("pictureTransferId":"21")", R"("pictureTransferId":"0")",
       R"("pictureTransferId":"0"|"pictureTransferId":"21")"},
      {Type::ConfUserLeft, R"("confUserLeftReason":"ProtectionDisabled")",
       R"("confUserLeftReason":"ProtectionDisabled")",
       R"("confUserLeftReason":"ProtectionDisabled"|)"},
      {Type::ConfIncomingInviteReq, R"("confInviteRequestId":"71")", "",
       R"("confInviteRequestId":"71"|)"},
      {Type::Location, R"("locationId":"31")", "", R"(|"locationId":"31")"},
      {Type::CallEvent, R"("callEventId":"72","message":"a\"b")", R"("message":"a\"b")",
       R"("callEventId":"72","message":"a\"b"|)"},
      {Type::ChannelInvitation, R"("channelInvitationId":"73","message":"a\"b")",
       R"("message":"a\"b")", R"("message":" "|"channelInvitationId":"73","message":"a\"b")"},
      {Type::TextWithContext, R"("textMessageContextId":"33","message":"a\"b")",
       R"("message":"a\"b")", R"("message":" "|"textMessageContextId":"33","message":"a\"b")"},
      {Type::Sticker, R"("stickerId":"53","message":"a\"b")", R"("message":"a\"b")",
       R"("message":" "|"stickerId":"53","message":"a\"b")"},
      {Type::SharedAd, R"("adId":"ad","message":"a\"b")", R"("adId":"","message":"a\"b")",
       R"("message":" "|"adId":"ad","message":"a\"b")"},
      {Type::KeyExchange, R"("userKeyExchangeId":"61")", "", R"("userKeyExchangeId":"61"|)"},
      {Type::Shred, "", "", "|"},
  };
  // One message refers to an object of each kind at once, so an element that gave more than its
  // type calls for would fail: as a Location it may show 31 but not the file 11 or the sticker 53.
  // Its ordinal 9 is what elements give as the id; the row id 81 is not shown. The sender is
  // participant 6, which is user 1.
  db.run(R"sql(
insert into ConfInviteRequests values (71, 6, 1, 0, 0);
insert into CallEvents values (72, 0, 0, 0, 0, 6, '', null, 0);
insert into ChannelInvitations values (73, 0, '', '', 0, 0, 0, 0);
insert into TextMessages (TextMessageId, Ordinal, ConversationId, ParticipantId, Type, State,
  Timestamp, Content, FileTransferId, PictureTransferId, ConfInviteRequestId, LocationId, CallEventId,
  ChannelInvitationId, TextMessageContextId, StickerId, SharedAdId, UserKeyExchangeId,
  ConfUserLeftReason, Flags, Priority)
  values (81, 9, 5, 6, 0, 6, 36, 'a"b', 11, 21, 71, 31, 72, 73, 33, 53, 'ad', 61, 1, 7, 1);
insert into EphemeralMetaData values (82, 81, 't', 5, 0, 0, 0);
)sql");
  // Builds the whole expected element around the members of the type and compares it as plain
  // text, so the order of members counts too. The state goes in the middle and must bring its own
  // trailing comma, or be empty.
  const auto check = [&](const char* state, const std::string& type, const std::string& about) {
    const auto bar = about.find('|');
    // Without a bar, find gives npos and this takes the whole text.
    const auto plain = about.substr(0, bar);
    // Puts the comma in front only if there are members, so that an empty list such as that of
    // Ping leaves no stray comma.
    const auto list = [](const std::string& members) {
      return members.empty() ? "" : "," + members;
    };
    auto expected =
        R"({"id":"9","conv":"c","status":"Pending","statusIsPartial":true,)" + std::string(state) +
        R"("deleted":true,"timestamp":"36","priority":"High","senderUri":"kmxpim://user/id/1",)" +
        R"("incoming":true,"type":")" + type + '"' + list(plain);
    // It is the bar that asks for the ephemeral object, not the text behind it. For "|" the object
    // is still expected, with the id 82 as its only member.
    if (bar != std::string::npos) {
      expected += R"(,"ephemeral":{"ephemeralMetaDataId":"82")" + list(about.substr(bar + 1)) + '}';
    }
    // The closing brace of the element is added here, after the optional ephemeral object.
    EXPECT_EQ(element(TextMessage::loadById(db, 81)), expected + '}');
  };
  // The same row goes through the types in turn. Each round has three states, ordinary, recalled
  // and ephemeral, and must leave the row ordinary for the next.
  for (const auto& [type, ordinary, recalled, ephemeral] : cases) {
    const std::string name(nameOf(type));
    db.run("update TextMessages set Type = " + std::to_string(type));
    // The metadata row 82 already names message 81 at this point, yet no ephemeral object is
    // expected: what counts is the reference from the message.
    check("", name, ordinary);
    db.run("update TextMessages set RecallState = 2");
    check(R"("recallStatus":"Recalled",)", name, recalled);
    // Ends the recall in the same statement, so that the ephemeral check sees no recallStatus.
    db.run("update TextMessages set RecallState = null, EphemeralMetaDataId = 82");
    check("", name, ephemeral);
    // Without this, the ordinary check of the next type would find an ephemeral object.
    db.run("update TextMessages set EphemeralMetaDataId = null");
  }

  // Elements of one change.
  const ConversationUri uri("c");
  // Only the row id is given, so the ordinal 9 and the conversation "c" have to come from the
  // database. The state Read comes from the argument; the message was stored with another one,
  // shown as Pending above.
  EXPECT_EQ(element(TextMessage::StateUpdate(db, 81, TextMessage::State::Read, false)),
            R"({"id":"9","conv":"c","status":"Read","statusIsPartial":false})");
  // This one and the next get the conversation and the ordinal directly, without the database.
  EXPECT_EQ(element(TextMessage::RecallUpdate{uri, 9, TextMessage::RecallState::Failed}),
            R"({"id":"9","conv":"c","recallStatus":"Failed"})");
  // No ad is named, and the member is still written, as an empty text.
  EXPECT_EQ(element(TextMessage::AdReference{uri, 9}), R"({"id":"9","conv":"c","adId":""})");
  // The row id 81 is carried along but not written; the element names the message by its ordinal
  // 9.
  EXPECT_EQ(element(TextMessage::UpdateForeignId{81, 53, 9, "c"}),
            R"({"id":"9","conv":"c","stickerId":"53"})");
  // The row names participant 6, while the load below asks for user 1, so the two must be matched
  // through Participants.
  db.run("insert into RecipientStates values (81, 6, 3, 0, 0)");
  // Only the uri is expected; the numbers stored with the state give no members.
  EXPECT_EQ(element(RecipientState(db, 81, 1)), R"({"uri":"kmxpim://user/id/1"})");
}

}  // namespace
}  // namespace kmx::data
