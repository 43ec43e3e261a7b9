#pragma once

#include <cstdint>
#include <limits>
#include <string>

// The names and numbers that the parts of the groups engine share, with peers and with the file.
namespace kgx {

inline constexpr char groupScheme[] = "kgxpim://";
inline constexpr char userScheme[] = "kmxpim://";

// A time that never comes, as the expiry of a message.
inline constexpr std::uint64_t forever = std::numeric_limits<std::int64_t>::max();

// Characters that are kept of each text that a user writes in a group.
inline constexpr std::size_t longestText = 2000;

// Labels of keys in the key store begin with it.
inline constexpr char keyLabelPrefix[] = "kgx_";

// What marks a text in a way that nobody sees.
inline constexpr char zeroWidthSpace[] = "\u200B";
inline constexpr char generalDiscussion[] = "\u200BGeneral Discussion";

// Ends texts for members whose program is too old for their content; the address is a setting.
inline std::string updateNotice(const std::string& address) { return "\r\n" + address + "/update"; }

// The tables of a group. Those that begin with '#' never leave the device; a name that ends in ':'
// is followed by that of a conversation, a task list or a picture.
namespace tables {
inline constexpr char memberInfo[] = "MemberInfo";  // PIN and "/R", "/N", "/T" or "/A"
inline constexpr char admin[] = "~Admin";
inline constexpr char groupMembers[] = "~GroupMembers";  // a member's keys by PIN
inline constexpr char notifications[] = "#SPLAT";        // unread marks by URI
inline constexpr char statusMessage[] = "StatusMessage";
inline constexpr char server[] = "Server";
inline constexpr char pictureCaptions[] = "PHOTOS:C";  // pictures have their time as key
inline constexpr char pictures[] = "PHOTOS:P";
inline constexpr char displaySizes[] = "PHOTOS:S";
inline constexpr char pictureFiles[] = "PHOTOS:O";  // ids in the file store
inline constexpr char pictureConversations[] = "#PHOTOS:M";
inline constexpr char pictureVersions[] = "PHOTOS:V";
inline constexpr char pictureComments[] = "PHOTOS:K:";
inline constexpr char calendar[] = "Cal:";
inline constexpr char calendarVersions[] = "#CAL";
inline constexpr char settings[] = "#DATA";
inline constexpr char hello[] = "#HELLO";
inline constexpr char earlyHello[] = "#EARLYHELLO";
inline constexpr char favorites[] = "#PHOTO:FAVORITES";
inline constexpr char updates[] = "#UPDATES";
inline constexpr char joinTime[] = "#JOINTIME";
inline constexpr char inactiveContacts[] = "#INACTIVECONTACTS";
inline constexpr char restoreMember[] = "#RESTOREMEMBER";
inline constexpr char version[] = "Version";
inline constexpr char inbox[] = "INBOX:V:0";
inline constexpr char messages[] = "IM:";
inline constexpr char contexts[] = "Context:";
inline constexpr char typing[] = "IMT:";
inline constexpr char lists[] = "Lists:";
inline constexpr char listComments[] = "ListC:";
inline constexpr char metadata[] = "~Metadata:";  // then the whole name of the other table
inline constexpr char messagesMetadata[] = "~Metadata:IM:";
inline constexpr char listsMetadata[] = "~Metadata:Lists:";
inline constexpr char chatOrder[] = "#CHATORDER:";
inline constexpr char localMessages[] = "#IM:";
}  // namespace tables

// Tables whose ids are the same in every group; all others have ids from 100 on.
struct TableId {
  enum type : std::uint32_t {
    None = 0,
    MemberInfo = 1,
    Admin = 3,
    GroupMembers = 4,
    Notifications = 5,
    FirstFree = 100,
  };
};

// Keys of records.
namespace keys {
inline constexpr char adminPrefix[] = ".Admin-";  // then a PIN; in ~Admin
inline constexpr char groupName[] = ".GroupName";
inline constexpr char groupDescription[] = ".GroupDescription";
inline constexpr char icon[] = ".Icon";
inline constexpr char symmetricKey[] = ".SymmetricKey";
inline constexpr char adminPassword[] = ".AdminPassword";
inline constexpr char allowAnyoneInvite[] = ".AllowAnyoneInvite";
inline constexpr char passphrase[] = ".Passphrase";
inline constexpr char autoPassphraseEnabled[] = ".AutoPassphraseEnabled";
inline constexpr char epoch[] = ".Epoch";  // in ~Metadata: tables
inline constexpr char ttl[] = ".TTL";
inline constexpr char owner[] = ".Owner";
inline constexpr char hide[] = ".Hide";  // in #IM: tables
inline constexpr char sort[] = ".Sort";
inline constexpr char serverGroupId[] = "SrvGrpId";   // in Server
inline constexpr char isProtected[] = "IsProtected";  // in #DATA
inline constexpr char groupIcon[] = "GroupIcon";
inline constexpr char customGroupIconPath[] = "CustomGroupIconPath";
inline constexpr char showChatsInMessageApp[] = "ShowChatsInMessageApp";
inline constexpr char showPicturesInMessageApp[] = "ShowPicturesInMessageApp";
inline constexpr char deletePictureInvoked[] = "DeletePictureFromMessageAppInvoked";
inline constexpr char ignoreUpdates[] = "IgnoreUpdates";
inline constexpr char signingKey[] = "KeyS";
inline constexpr char encryptingKey[] = "KeyE";
}  // namespace keys

// Flags and times of the device.
namespace special_records {
inline constexpr char ignoreDelete[] = "IgnoreDelete_";  // then a group's id, "_" and a PIN
inline constexpr char lastPing[] = "LastPing";
inline constexpr char recoveryStarted[] = "RecoveryStarted";
inline constexpr char lastOnline[] = "LastOnline";
inline constexpr char forceChatResort[] = "ForceChatResort";
inline constexpr char upgradeConvTtl[] = "UpgradeConvTtl";
inline constexpr char upgradeChatsTable[] = "UpgradeChatsTable";
inline constexpr char upgradeConversationsMessages[] = "UpgradeConversationsMessages";
inline constexpr char contactsMigration[] = "KGXContactsTableMigrationFlag";
}  // namespace special_records

// Counters of what is unread on this device, and how the keys of a group's own marks end.
namespace unread {
inline constexpr char groups[] = "GROUPS";
inline constexpr char chats[] = "CHATS";
inline constexpr char pictures[] = "PICTURES";
inline constexpr char lists[] = "LISTS";
inline constexpr char events[] = "EVENTS";
inline constexpr char invites[] = "INVITES";
inline constexpr char updates[] = "UPDATES";
inline constexpr char lobbyChat[] = "/GROUPLOBBYCHAT";
inline constexpr char lobbyPicture[] = "/GROUPLOBBYPIC";
inline constexpr char lobbyList[] = "/GROUPLOBBYLIST";
inline constexpr char lobbyCalendar[] = "/GROUPLOBBYCAL";
inline constexpr char comment[] = "/COMMENT";
}  // namespace unread

// Messages that are kept until they have arrived: who sends them, of what kind they are, and how
// far they have come.
namespace unsent {
inline constexpr char kgxd[] = "KGXD";
inline constexpr char kgxk[] = "KGXK";
inline constexpr char proxy[] = "proxy";
inline constexpr char curl[] = "CURL";

inline constexpr char accept[] = "ACCEPT";  // of KGXK and KGXD
inline constexpr char joinerKeyConfirmation[] = "JKC";
inline constexpr char kick[] = "KICK";
inline constexpr char keyDistribution[] = "KEYDIST";
inline constexpr char nack[] = "NACK";
inline constexpr char ping[] = "PING";
inline constexpr char restoreKick[] = "RESTORE_KICK";
inline constexpr char yulIm[] = "YUL_IM";  // of the proxy
inline constexpr char cmime[] = "CMIME";
inline constexpr char access[] = "ACCESS";
inline constexpr char backup[] = "BACKUP";
inline constexpr char membership[] = "MEMBERSHIP";
inline constexpr char recovery[] = "RECOVERY";
inline constexpr char handshake[] = "HANDSHAKE";
inline constexpr char pinResponse[] = "PIN_RESPONSE";
inline constexpr char curlUpload[] = "CURL_UPLOAD";
inline constexpr char curlDownload[] = "CURL_DOWNLOAD";

inline constexpr char initial[] = "Initial";
inline constexpr char queued[] = "Queued";
inline constexpr char sent[] = "Sent";
inline constexpr char acked[] = "Acked";
inline constexpr char localFail[] = "LocalFail";
inline constexpr char remoteFail[] = "RemoteFail";
}  // namespace unsent

// Members of the transport's JSON messages.
namespace transport {
inline constexpr char message[] = "kgx.message";
inline constexpr char membersLookup[] = "kgx.membersLookup";
inline constexpr char invalidMessage[] = "invalidMessage";
inline constexpr char nack[] = "nack";
inline constexpr char member[] = "member";
inline constexpr char ooc[] = "ooc";
inline constexpr char response[] = "response";
}  // namespace transport

}  // namespace kgx
