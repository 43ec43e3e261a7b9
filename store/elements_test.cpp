// The elements that the user interface gets, each with all its members.

#include <gmock/gmock.h>

#include "runtime/json/reader.h"
#include "store/apps/app.h"
#include "store/apps/app_box.h"
#include "store/apps/partner_app.h"
#include "store/messages/conversations/conf_invite_request.h"
#include "store/messages/conversations/conversation.h"
#include "store/messages/news/feed_like.h"
#include "store/messages/texts/call_event.h"
#include "store/messages/texts/ephemeral_meta_data.h"
#include "store/messages/transfers/file_transfer.h"
#include "store/people/blocking.h"
#include "store/people/category.h"
#include "store/people/emittable_user.h"
#include "store/people/invitation.h"
#include "store/profile/settings.h"
#include "store/profile/status.h"
#include "testing/element.h"
#include "testing/master_db.h"

namespace kmx::data {
namespace {

using testing_support::element;
using testing_support::normalJson;
// One row of everything, with a value in every column that shows.
constexpr char rows[] = R"sql(
insert into Users (UserId, RegIdIdent, Pin, QaidEcoIdIdent, EmailIdent, VanityPin, DisplayName,
  ProtectionEnabled, SystemNotifications, LastConnectedTime)
  values (1, 1001, '2a000001', 'eco', 'a@b', 'VANITY', 'Ann "A"', 1, 0, 99);
insert into Contacts (ContactId, UserId, CategoryId, Nickname, AvatarHash, PersonalMessage,
  PersonalMessageTimestamp, PersonalMessagePcid, NowPlayingMessage, CurrentStatus, IsStatusBusy,
  Location, Timezone, IsPlatformEnabled, IsBlockedByUser)
  values (2, 1, 3, 'Nick', 'hash', 'hello', 98, 4, 'song', 'Busy', 1, 'DE', 'CET', 0, 1);
insert into Categories values (3, 'Friends', 0);
insert into Apps (AppId, Pcid, Name, Vendor, VendmereId, IsDownloadInvitationsIgnored,
  IsRecentUpdatesBlocked) values (5, 4, 'App', 'Vendor', 'store', 1, 1);
insert into AppIcons (AppId, Icon) values (5, 'icon');
insert into ContactApps (ContactAppId, ContactId, AppId, AppBoxVersion) values (6, 2, 5, 1);
insert into ContactAppBoxItems (ContactAppBoxItemId, ContactAppId, IsRead) values (7, 6, 1);
insert into DownloadInvitations values (8, 1, 5, 1, 1, 97);
insert into PartnerApps values (9, 'partner', 'Name', 'Text', 'install', 'invoke', null, 1);
insert into UserBlockedItems values (10, 1, 6, 5);
insert into Invitations (InvitationId, UserId, Pin, Cookie, Direction, Status, InviteMethod, IsRead,
  Greeting, SecurityQuestion, Timestamp) values (11, 1, '2a000001', 1, 1, 0, 4, 1, 'hi', 'why?', 96);
insert into Conversations (ConversationId, UriId, ExternalId, Subject, DraftMessage, DraftViewTime,
  MuteExpiryTime, Flags, MessageCount, MessageOrdinal, MessageTimestamp, Timestamp, PrivateState,
  PrivateStopReason)
  values (13, 'c1', 'EXT', 'Subject', 'draft', 5, 95, 61, 4, 6, 94, 93, 2, 5);
insert into Participants values (14, 13, 1, 1, 1, 0);
insert into FileTransfers (FileTransferId, ConversationId, GroupId, RemotePin, UserId, Incoming,
  State, AbortReason, Path, ContentType, Description, SuggestedFilename, TotalSize,
  BytesTransferred, MetaData)
  values (15, 13, 15, '2a000001', 1, 1, 2, 7, '/x', 'image/png', 'text', 'x.png', 9, 8, 'meta');
insert into CallEvents values (16, 2, 1, 1, 1, 14, 'missed', 30, 92);
insert into ConfInviteRequests values (17, 14, 1, 2, 91);
insert into TextMessages (TextMessageId, Ordinal, ConversationId, ParticipantId, Type, State,
  Timestamp, Content, Flags) values (18, 1, 13, 14, 0, 5, 0, '', 1);
insert into EphemeralMetaData values (19, 18, 'token', 10, 1, 1, 1);
insert into RecentUpdates (RecentUpdateId, Type, IsRead, Timestamp) values (20, 1, 1, 0);
insert into FeedsLikes values (20, 1, 90);
insert into Policies values ('a', 1), ('b', 0);
update ProtectionChanged set Allowed = 1, Preferred = 1, Archiving = 1;
update UpgradeNotification set ShowNotification = 1, ForceUpgrade = 1, MaxSkipsAllowed = 3,
  NumSkipsRemaining = 2, LastSkipTime = 89;
update RateKmxNotification set NextDisplayTime = 88;
update DataBackup set Path = '/b', Last = 87, Error = 2;
)sql";

TEST(Elements, HaveAllTheirMembers) {
  testing_support::TestDb db;
  db.run(rows);
  const ListRequest request{.db = db};
  const auto only = [&]<class T>(bool (*load)(const ListRequest&, std::vector<T>&)) {
    std::vector<T> records;
    EXPECT_TRUE(load(request, records));
    return element(records.back());
  };
  const auto named = [&]<class T>(std::type_identity<T>, const char* json) {
    return element(T(request, JsonReader(json)));
  };
  const JsonReader newest(R"({"newest":5})");
  EmittableUser channelOwner(UserUri(1));
  channelOwner.isProtectionSupported = true;
  channelOwner.channel.emplace(12);
  channelOwner.org = {"org", "Ann", "Ames", "a@org", "Sales", "Head", true};
  channelOwner.apps = {{AppUri(4), "App"}};
  std::vector<FeedLike> likes;
  ASSERT_TRUE(FeedLike::loadMatching({.db = db, .criteria = &newest}, likes));

  const struct {
    const char* name;
    std::string element;
    std::string expected;
  } cases[] = {
      {"user", element(User(db, 1)),
       R"({"uri":"kmxpim://user/id/1","displayName":"Ann \"A\"","nickname":"Nick",
           "pin":"2a000001","regId":"1001","ecoId":"eco","vanityPin":"VANITY","emailAddress":"a@b",
           "contactId":"2","categoryId":"3","avatarHash":"hash","personalMessage":"hello",
           "personalMessageTimestamp":"98","tpaUri":"kmxpim://app/pcid/4",
           "nowPlayingMessage":"song","currentStatus":"Busy","showBusy":true,
           "showLocationTimezone":true,"location":"DE","timezone":"CET","isProtected":true,
           "systemNotifications":false,"lastConnectedTime":"99"})"},
      {"user, of an organisation", element(channelOwner),
       R"({"uri":"kmxpim://user/id/1","isProtectionSupported":true,
           "channelUri":"kmxpim://channel/id/12",
           "org":{"orgId":"org","firstName":"Ann","lastName":"Ames","email":"a@org",
                  "department":"Sales","title":"Head","readOnly":true},
           "apps":[{"uri":"kmxpim://app/pcid/4","appName":"App"}]})"},
      {"pinToUser", only(PinToUser::loadAll),
       R"({"pin":"2a000001","userUri":"kmxpim://user/id/1"})"},
      {"contact", named(std::type_identity<ContactUri>(), R"({"id":"2"})"),
       R"({"uri":"kmxpim://user/id/1"})"},
      {"platformDisabledUsers", only(PlatfromDisabledUser::loadAll),
       R"({"uri":"kmxpim://user/id/1"})"},
      {"platformIgnoredUsers", only(SdkIgnoredUser::loadAll), R"({"uri":"kmxpim://user/id/1"})"},
      {"category", element(Category(db, 3)), R"({"id":3,"name":"Friends","canDelete":true})"},
      {"userBlockedItem", only(UserBlockedItem::loadAll),
       R"({"userUri":"kmxpim://user/id/1","type":"RecentUpdateApp",
           "typeUri":"kmxpim://app/pcid/4"})"},
      {"pendingContact", only(Invitation::loadAll),
       R"({"id":"11","userUri":"kmxpim://user/id/1","status":"New","read":true,"greeting":"hi",
           "securityQuestion":"why?","timestamp":"96","incoming":true,"inviteMethod":"Nfc"})"},
      {"status", named(std::type_identity<Status>(), R"({"id":"2"})"),
       R"({"id":2,"status":"Busy","showBusy":true,"canDelete":false})"},
      {"tpa", only(App::loadAll),
       R"({"uri":"kmxpim://app/pcid/4","appName":"App","appAuthor":"Vendor","appIcon":"icon",
           "ignoreDownload":true,"isRecentUpdatesBlocked":true,"vendmereId":"store"})"},
      {"box", named(std::type_identity<AppBox>(), R"({"boxId":"kmxpim://contact/box/6"})"),
       R"({"boxId":"kmxpim://contact/box/6","tpaUri":"kmxpim://app/pcid/4",
           "userUri":"kmxpim://user/id/1","read":true})"},
      {"boxItem",
       named(std::type_identity<AppBoxItem>(), R"({"itemId":"kmxpim://contact/item/7"})"),
       R"({"itemId":"kmxpim://contact/item/7","tpaUri":"kmxpim://app/pcid/4",
           "userUri":"kmxpim://user/id/1","read":true})"},
      {"tpaDownloadInvitation", only(DownloadInvitation::loadAll),
       R"({"id":"kmxpim://platform/download/8","userUri":"kmxpim://user/id/1",
           "tpaUri":"kmxpim://app/pcid/4","read":true,"timestamp":"97"})"},
      {"partnerApp", only(PartnerApp::loadMatching),
       R"({"appId":"partner","displayName":"Name","description":"Text","installUrl":"install",
           "invokeUrl":"invoke","isRegistered":true,"imagePath":")" +
           (db.folder() / "apps/9/icon").string() + R"("})"},
      {"conversation", only(Conversation::loadAll),
       R"({"privateUri":"kmxpim://conversation/c1","externalId":"EXT","isConference":true,
           "isProtected":true,"isRestricted":true,"isTeamChat":true,"isOwner":false,
           "messageCount":"4","lastMessageId":"6","timestamp":"94",
           "privateData":{"state":"Stopped","stopReason":"Declined"},"subject":"Subject",
           "draft":{"message":"draft","viewTime":5},"muteExpiryTime":95})"},
      {"participant", only(Participant::loadAll),
       R"({"conversationUri":"kmxpim://conversation/c1","userUri":"kmxpim://user/id/1",
           "state":"Restricted","isInitial":true})"},
      {"fileTransfer", only(FileTransfer::loadAll),
       R"({"id":"15","groupId":"15","conversationUri":"kmxpim://conversation/c1","incoming":true,
           "userUri":"kmxpim://user/id/1","contentType":"image/png","description":"text",
           "suggestedFilename":"x.png","path":"/x","totalSize":9,"currentSize":8,
           "status":"Aborted","abortReason":"TooLarge","metaData":"meta"})"},
      {"callEvent", only(CallEvent::loadAll),
       R"({"id":"16","eventType":"Missed","callType":"Video","incoming":true,"secure":true,
           "userUri":"kmxpim://user/id/1","message":"missed","duration":30,"timestamp":"92"})"},
      {"conferenceInviteRequest", only(ConfInviteRequest::loadAll),
       R"({"id":"17","conferenceUri":"kmxpim://conversation/c1","invitor":"kmxpim://user/id/1",
           "invitee":"kmxpim://user/id/1","status":"Denied","timestamp":"91"})"},
      {"ephemeralMetaData", named(std::type_identity<EphemeralMetaData>(), R"({"id":"19"})"),
       R"({"id":"19","viewTime":10,"viewed":true,"screenshot":true,"hidden":true})"},
      {"feedLike", element(likes.at(0)),
       R"({"recentUpdateId":"20","userUri":"kmxpim://user/id/1","timestamp":"90"})"},
      {"policies", element(Policies::load(db)), R"({"a":true,"b":false})"},
      {"protectionChanged", element(ProtectionChanged::load(db)),
       R"({"allowed":true,"preferred":true,"archiving":true})"},
      {"pingNotificationSetting", element(PingNotificationSetting::load(db)),
       R"({"vibrate":true,"vibCount":1,"duration":250,"vibrateOverride":false})"},
      {"rateKmxNotification", element(RateKmxNotification::load(db, 7)),
       R"({"enabled":true,"nextDisplayTime":"88","delayTime":"7"})"},
      {"upgradeNotification", element(UpgradeNotification::load(db)),
       R"({"showNotification":true,"forceUpgrade":true,"maxSkipsAllowed":"3","skipsRemaining":"2",
           "lastSkipTime":"89"})"},
      {"dataBackup", element(DataBackup::load(db)),
       R"({"backupFile":"/b","backupPeriod":"86400","lastBackup":"87",
           "mostRecentError":"InsufficientDiskSpace"})"},
  };
  for (const auto& [name, element, expected] : cases) {
    SCOPED_TRACE(name);
    EXPECT_EQ(normalJson(element), normalJson(expected));
  }
}

}  // namespace
}  // namespace kmx::data
