/*
 * Supplies the SQL that makes the core's database and brings older ones up to date. The whole
 * schema is the first script, its tables, indexes, triggers and first rows included, and later
 * changes follow as scripts of their own. The place of a script in the list is the version it
 * leads to, so the list may grow at its end but not be reordered or shortened. The list is built
 * at the first call and then kept for all later openings.
 */
#include "store/master_scripts.h"

#include "runtime/db/schema.h"

namespace kmx::db {

namespace {

// The schema, whole. Once a release has created databases with it, not a byte of it may change:
// every change is a script of its own.
constexpr char schema[] = R"sql(-- People

-- User 0 is the local user. An identity (the columns that end in Ident, Pin, VanityPin) names one
-- user only.
create table Users (
  UserId integer primary key autoincrement, RegIdIdent integer unique, Pin text unique,
  QaidEcoIdIdent text unique, EmailIdent text unique, NfcCookieIdent integer unique,
  ChannelIdIdent integer unique references Channels (ChannelId) on delete cascade,
  ChannelOwnerPin text, VanityPin text unique, DisplayName text not null default '',
  ClientVersion integer not null default 0, ClientCapabilities integer not null default 0,
  ProtectionEnabled integer not null default 0, OrgId text,
  SystemNotifications integer not null default 1, LastConnectedTime integer);
create index Users_IX1 on Users (ChannelOwnerPin) where ChannelOwnerPin is not null;

create table Categories (
  CategoryId integer primary key not null, Name text not null, IsDefault integer not null);

-- CategoryId may name a category that is gone: it is no foreign key.
create table Contacts (
  ContactId integer primary key autoincrement,
  UserId integer not null unique references Users (UserId), CategoryId integer not null,
  ServerPin text, Nickname text not null default '',
  RegistrationPassword text not null default '',
  EncryptedEncryptionKey blob not null default x'', KeyExchangeRequestId integer,
  KeyExchangeRequestPrivateKey blob, PersonalMessage text not null default '',
  PersonalMessagePcid integer, PersonalMessageTimestamp integer not null default 0,
  NowPlayingMessage text not null default '',
  NowPlayingMessageStartupCount integer not null default 0,
  CurrentStatus text not null default '', IsStatusBusy integer not null default 0,
  PlatformVersion integer, IsPlatformEnabled integer not null default 1,
  IsBlockedByUser integer not null default 0, IsUserBlocked integer not null default 0,
  MediaUpdatesBlockedExpiry integer, SentMediaUpdatesBlockedExpiry integer, Location text,
  Timezone text, AvatarHash text not null default '', AvatarType text not null default '',
  AvatarImage blob not null default x'', AvatarState integer not null default 0,
  SmallAvatarUrl text, LargeAvatarUrl text);
create index Contacts_FK1 on Contacts (CategoryId);

-- Changes of the contact list that the server has yet to hear, oldest first.
create table ContactListRequests (
  Id integer primary key autoincrement,
  ContactId integer references Contacts (ContactId) on delete cascade, Type integer not null,
  Pin text, ServerPin text, RegistrationId integer, OldRegistrationId integer,
  CategoryId integer, InviteMethod integer, RequestId integer, Version integer);
create index ContactListRequests_FK1
  on ContactListRequests (ContactId) where ContactId is not null;

-- A removed channel takes its owner's user along, and that user its rows here.
create table UserBlockedItems (
  UserBlockedItemId integer primary key autoincrement,
  UserId integer not null references Users (UserId) on delete cascade, Type integer not null,
  AppId integer references Apps (AppId) on delete cascade);
create index UserBlockedItems_FK1 on UserBlockedItems (UserId);

create table BlockedUserRequests (
  BlockedUserRequestId integer primary key autoincrement, RegistrationId integer not null,
  Pin text, DisplayName text, Type integer not null);

create table Invitations (
  InvitationId integer primary key autoincrement,
  UserId integer not null references Users (UserId), Pin text, RemoteEmailAddress text,
  LocalAccountId integer, LocalEmailAddress text, QaidEcoId text, Cookie integer not null,
  Direction integer not null, Status integer not null, InviteMethod integer not null,
  MsgState integer not null default 0, IsRead integer not null, Subject text not null default '',
  Greeting text not null default '', Timestamp integer not null,
  Nickname text not null default '', DisplayName text not null default '',
  SecurityQuestion text not null default '', RegistrationId integer, ClientVersion integer,
  LocalPublicKey blob, LocalPrivateKey blob, RemotePublicKey blob, EncryptionKey blob,
  Confirm blob, CategoryId integer, AutoAcceptToken blob not null default x'',
  IsTokenAccepted integer not null default 0, PersonalMessage text, PersonalMessagePcid integer,
  StatusMessage text, IsStatusBusy integer, VanityPin text);
create unique index Invitations_AK1 on Invitations (Pin, Cookie);
create unique index Invitations_AK2 on Invitations (RemoteEmailAddress, Cookie);
create index Invitations_FK1 on Invitations (UserId);

-- Applications

create table Apps (
  AppId integer primary key autoincrement, Pcid integer not null unique,
  Name text not null default '', Vendor text not null default '', VendmereId text,
  IsDownloadInvitationsIgnored integer not null default 0,
  IsRecentUpdatesBlocked integer not null default 0);

create table AppIcons (
  AppId integer primary key not null references Apps (AppId) on delete cascade, Hash text,
  Icon blob);

create table ProfileApps (
  ProfileAppId integer primary key autoincrement, AppId integer references Apps (AppId),
  Dname text not null unique, Gid text, AppInstanceId integer not null, AppVersion text,
  PackageId text, Ppid text, KmxServerRegStatus integer, PlatformAccessExpiry integer,
  AppBoxVersion integer, IsAppBoxRead integer not null default 1);

create table ContactApps (
  ContactAppId integer primary key autoincrement,
  ContactId integer not null references Contacts (ContactId) on delete cascade,
  AppId integer not null references Apps (AppId), Ppid text, AppBoxVersion integer,
  IsAppBoxRead integer not null default 1, unique (ContactId, AppId));

create table AppBoxItemIcons (
  AppBoxItemIconId integer primary key autoincrement,
  AppId integer not null references Apps (AppId) on delete cascade, ExternalId text not null,
  Hash text, Icon blob);

create table ProfileAppBoxItems (
  ProfileAppBoxItemId integer primary key autoincrement,
  ProfileAppId integer not null references ProfileApps (ProfileAppId) on delete cascade,
  AppBoxItemIconId integer references AppBoxItemIcons (AppBoxItemIconId) on delete set null,
  IsRead integer not null default 0);

create table ContactAppBoxItems (
  ContactAppBoxItemId integer primary key autoincrement,
  ContactAppId integer not null references ContactApps (ContactAppId) on delete cascade,
  AppBoxItemIconId integer references AppBoxItemIcons (AppBoxItemIconId) on delete set null,
  IsRead integer not null default 0);

create table DownloadInvitations (
  DownloadInvitationId integer primary key autoincrement,
  UserId integer not null references Users (UserId),
  AppId integer not null references Apps (AppId), Incoming integer not null,
  IsRead integer not null default 0, Timestamp integer not null);
create index DownloadInvitations_FK1 on DownloadInvitations (UserId);

create table PartnerApps (
  PartnerAppId integer primary key autoincrement, AppId text not null unique,
  DisplayName text not null, Description text not null, InstallUrl text not null,
  InvokeUrl text not null, IconUrl text, IsRegistered integer not null);

create table PartnerAppTokens (
  AppId text not null, Token text not null, Timestamp integer not null,
  primary key (AppId, Token));

-- Profile, settings, service state

create table Statuses (
  StatusId integer primary key autoincrement, Status text not null, IsBusy integer not null,
  IsReadOnly integer not null default 0, IsSetByApp integer not null default 0,
  IsDefault integer not null default 0);

-- One row. Display name, registration id, eco id, e-mail address and PINs stand in the row of
-- user 0.
create table Profile (
  Pin text not null default '', Guid text not null default '', Suid text not null default '',
  IsRegistered integer not null default 0, IsProfileSetup integer not null default 0,
  UserInitiatedSetup integer not null default 0, IsDisabled integer not null default 0,
  IsBlocked integer not null default 0, QaidAuthorized integer not null default 0,
  EncryptedRegistrationKey blob not null default x'',
  KeyNegoEncryptionKey blob not null default x'', RegistrationPassword blob not null default x'',
  ContactListVersion integer not null default 0,
  ClientStatusTimestamp integer not null default 0, AppInstanceId integer not null default 0,
  ClientCapabilities integer not null default 0, OSVersion text not null default '',
  ClientBundle text not null default '', IsDisplayNameSynced integer not null default 0,
  IsPersonalMessageSynced integer not null default 0,
  IsRegistrationPasswordSynced integer not null default 0,
  IsOSVersionSynced integer not null default 0, IsClientBundleSynced integer not null default 0,
  IsClientCapabilitiesSynced integer not null default 0,
  PersonalMessage text not null default '', PersonalMessageAppId integer,
  PersonalMessageTimestamp integer not null default 0,
  StatusId integer default 1 references Statuses (StatusId) on delete set null,
  ShowLocationTimezone integer not null default 0, Location text not null default '',
  Timezone text not null default '', Locale text not null default '', MessageExpiry integer,
  AvatarHash text not null default '', AvatarType text not null default '',
  AvatarState integer not null default 0, AvatarData blob not null default x'',
  AvatarUrl text not null default '', AvatarUploadUrl text, AvatarUploadMethod text,
  AvatarUploadHeaders text, AvatarDeleteUrl text, AvatarDeleteMethod text,
  AvatarDeleteHeaders text, ChannelsState integer not null default 0,
  BusProfileState integer not null default 1, DateOfBirth text,
  IsLocationReportingEnabled integer not null default 0, MigrationRegistrationId integer,
  MigrationEncryptedRegistrationKey text not null default '', MigrationPin text,
  MigrationEmailAddress text not null default '', MigrationEmailSubject text not null default '',
  MigrationEmailBody text not null default '', MigrationEmailAuthToken text not null default '',
  MigrationPersonalMessage text not null default '', RestoreFile text not null default '');

-- One row. Triggers keep the counts; nothing else writes them.
create table ProfileEventFlags (
  HasNewInvite integer not null default 0, HasNewMessage integer not null default 0,
  HasNewSystemMessage integer not null default 0, HasNewUpdate integer not null default 0,
  HasNewShopFront integer not null default 0, HasNewFeedNotification integer not null default 0,
  HasNewChannelNotification integer not null default 0,
  HasNewChannelUpdate integer not null default 0, NewInviteCount integer not null default 0,
  NewMessageCount integer not null default 0, NewSystemMessageCount integer not null default 0,
  NewUpdateCount integer not null default 0,
  UnreadChannelNotificationCount integer not null default 0,
  NewChannelUpdateCount integer not null default 0);

create table Globals (
  SetupAccount integer not null default 0, SetupCompleteTimestamp integer not null default 0,
  SendMusicUpdates integer not null default 0, ReceiveMusicUpdates integer not null default 1,
  AutoLargePictures integer not null default 0, RevalidateStickers integer not null default 0,
  CallEventCounter integer not null default 0,
  DateOfBirthValidationState integer not null default 1);

create table OrgInfo (
  OrgId text not null default '', FirstName text not null default '',
  LastName text not null default '', Email text not null default '',
  ReadOnly integer not null default 0, BusState integer not null default 0,
  ActiveSyncEnabled integer not null default 0, Department text not null default '',
  Title text not null default '');

create table ServerRequestsState (
  PolicyRequestNeeded integer not null default 1,
  VanityPinRequestNeeded integer not null default 1,
  BlockedUsersListNeeded integer not null default 1,
  BlockUserRequestNeeded integer not null default 0,
  OrgInfoRequestNeeded integer not null default 0);

create table Policies (Name text primary key not null, Value integer not null);

create table ProtectionInfo (
  EnterpriseExisted integer not null default 0, WipeOnDisable integer not null default 0);

create table ProtectionChanged (
  Allowed integer not null default 0, Preferred integer not null default 0,
  Archiving integer not null default 0);

create table PingNotificationSetting (
  IsEnabled integer not null default 1, VibrateCount integer not null default 1,
  VibrateDuration integer not null default 250, VibrateOverride integer not null default 0);

create table RateKmxNotification (
  Enabled integer not null default 1, NextDisplayTime integer not null default 0);

create table UpgradeNotification (
  ShowNotification integer not null default 0, ForceUpgrade integer not null default 0,
  MaxSkipsAllowed integer not null default 0, NumSkipsRemaining integer not null default 0,
  LastSkipTime integer not null default 0);

create table UpgradeRequest (
  MinCheckInterval integer not null default 259200, EntityTag text not null default '',
  LastRequestTime integer not null default 0);

create table DataBackup (
  Path text not null default '', Period integer not null default 86400, Last integer,
  Error integer);

create table VirtualGoodsUpdates (
  UrlPrefix text not null default '', MinCheckInterval integer not null default 86400,
  LastRequestTime integer not null default 0, ShopFrontExpiry integer not null default 0,
  ShopFrontEntityTag text not null default '', ShopFrontTimestamp text not null default '',
  AttachmentsExpiry integer not null default 0, AttachmentsEntityTag text not null default '',
  AttachmentsTimestamp text not null default '');

create table KmxToken (
  Token text not null default '', Secret text not null default '',
  Expiry integer not null default 0, BestBefore integer not null default 0);

create table UserManagerConfig (PinCheckInterval integer not null default 86400);

-- One row: no id above LastId was ever issued.
create table IdGenerator (LastId integer not null default 0);

create table DbKeyStore (Name text not null primary key, Value blob not null);

create table StatsCounts (
  Name text not null, Value text not null, Count integer not null, LastCount integer not null,
  primary key (Name, Value));

-- Messages

-- A conversation without UriId and ExternalId is hidden.
create table Conversations (
  ConversationId integer primary key autoincrement, UriId text unique, ExternalId text unique,
  OwnerId integer references Participants (ParticipantId) on delete set null,
  InvitorId integer references Participants (ParticipantId) on delete set null,
  ChannelId integer references Channels (ChannelId) on delete cascade,
  Subject text not null default '', DraftMessage text, DraftViewTime integer,
  MuteExpiryTime integer, ProtectedCounter integer not null default 0,
  Flags integer not null default 0, MessageCount integer not null default 0,
  MessageOrdinal integer not null default 0, MessageTimestamp integer not null default 0,
  MaxMessageTimestamp integer not null default 0,
  Timestamp integer not null, PrivateState integer, PrivateStopReason integer);
-- Every update of a row rewrites its entries in partial indexes, which are for columns that are
-- seldom set.
create index Conversations_FK1 on Conversations (ChannelId) where ChannelId is not null;
create index Conversations_FK2 on Conversations (OwnerId);
create index Conversations_FK3 on Conversations (InvitorId);

create table BlockedConversations (
  BlockedConversationId integer primary key autoincrement, ExternalId text not null unique);

create table PrivateChatStoppedCache (
  PrivateChatStoppedCacheId integer primary key autoincrement, ExternalId text not null);

create table Participants (
  ParticipantId integer primary key autoincrement,
  ConversationId integer not null references Conversations (ConversationId) on delete cascade,
  UserId integer not null references Users (UserId), State integer not null,
  IsInitial integer not null, Timestamp integer not null);
create unique index Participants_AK1 on Participants (UserId, ConversationId);
create index Participants_FK1 on Participants (ConversationId);

create table TextMessages (
  TextMessageId integer primary key autoincrement, Ordinal integer not null,
  ConversationId integer not null references Conversations (ConversationId) on delete cascade,
  ParticipantId integer not null references Participants (ParticipantId) on delete cascade,
  Type integer not null, State integer not null, Timestamp integer not null,
  Content text not null, ExternalId integer,
  FileTransferId integer references FileTransfers (FileTransferId) on delete set null,
  PictureTransferId integer references PictureTransfers (PictureTransferId) on delete set null,
  ConfInviteRequestId integer references ConfInviteRequests (ConfInviteRequestId),
  LocationId integer references Locations (LocationId) on delete set null,
  CallEventId integer references CallEvents (CallEventId),
  ChannelInvitationId integer references ChannelInvitations (ChannelInvitationId)
    on delete set null,
  TextMessageContextId integer references TextMessageContext (TextMessageContextId)
    on delete set null,
  StickerId integer references Stickers (StickerId) on delete set null, SharedAdId text,
  UserKeyExchangeId integer references UserKeyExchanges (UserKeyExchangeId) on delete set null,
  ConfUserLeftReason integer,
  EphemeralMetaDataId integer references EphemeralMetaData (EphemeralMetaDataId),
  RecallState integer, StateTransitionTime integer, ExpiryTimestamp integer,
  Flags integer not null, Priority integer);
create unique index TextMessages_AK1 on TextMessages (ConversationId, Ordinal);
create unique index TextMessages_AK2 on TextMessages (ExternalId, ConversationId, ParticipantId);
create index TextMessages_FK2 on TextMessages (FileTransferId) where FileTransferId is not null;
create index TextMessages_FK3
  on TextMessages (PictureTransferId) where PictureTransferId is not null;
create index TextMessages_FK4
  on TextMessages (ConfInviteRequestId) where ConfInviteRequestId is not null;
create index TextMessages_FK5 on TextMessages (LocationId) where LocationId is not null;
create index TextMessages_FK6 on TextMessages (CallEventId) where CallEventId is not null;
create index TextMessages_FK7
  on TextMessages (ChannelInvitationId) where ChannelInvitationId is not null;
create index TextMessages_FK8
  on TextMessages (TextMessageContextId) where TextMessageContextId is not null;
create index TextMessages_FK9 on TextMessages (StickerId) where StickerId is not null;
create index TextMessages_FK10
  on TextMessages (UserKeyExchangeId) where UserKeyExchangeId is not null;
create index TextMessages_FK11
  on TextMessages (EphemeralMetaDataId) where EphemeralMetaDataId is not null;
create index TextMessages_FK12 on TextMessages (ParticipantId, Ordinal);
create index TextMessages_IX1 on TextMessages (ExpiryTimestamp) where ExpiryTimestamp is not null;
create index TextMessages_IX2 on TextMessages (SharedAdId) where SharedAdId is not null;
-- Received and unread.
create index TextMessages_IX3 on TextMessages (ConversationId, Ordinal)
  where Flags & 1 and State != 5;
-- More than a text.
create index TextMessages_IX4 on TextMessages (ConversationId, Type)
  where Type != 0;

create table RecipientStates (
  TextMessageId integer not null references TextMessages (TextMessageId) on delete cascade,
  ParticipantId integer not null references Participants (ParticipantId) on delete cascade,
  State integer not null, Timestamp integer not null, PacketId integer not null,
  primary key (TextMessageId, ParticipantId));
create index FK1_RecipientStates on RecipientStates (ParticipantId);
create index RecpientStates_IX1 on RecipientStates (PacketId) where PacketId != 0;
-- On its way, or not yet read.
create index RecipientStates_IX2 on RecipientStates (State, ParticipantId) where State != 5;

-- A peer picks the token: it isn't unique.
create table EphemeralMetaData (
  EphemeralMetaDataId integer primary key autoincrement,
  TextMessageId integer not null references TextMessages (TextMessageId) on delete cascade,
  Token text not null, ViewTime integer not null, Viewed integer not null,
  Screenshot integer not null, Hidden integer not null);
create index EphemeralMetaData_FK1 on EphemeralMetaData (TextMessageId);
create index EphemeralMetaData_IX1 on EphemeralMetaData (Token);

create table TextMessageContext (
  TextMessageContextId integer primary key autoincrement, Type integer not null, Message text);

-- Transfers outlive their conversation and user until they are cleaned up by these ids: no
-- foreign keys.
create table FileTransfers (
  FileTransferId integer primary key autoincrement, ConversationId integer not null,
  GroupId integer, RemotePin text not null, UserId integer not null,
  ParticipantId integer references Participants (ParticipantId) on delete set null,
  ContactId integer references Contacts (ContactId) on delete set null,
  Incoming integer not null, State integer not null, AbortReason integer, Path text,
  ContentType text not null, Description text not null, SuggestedFilename text,
  TotalSize integer, BytesTransferred integer not null default 0, CloudUrl text, MetaData text);
create index FileTransfers_FK1 on FileTransfers (ParticipantId);
create index FileTransfers_FK2 on FileTransfers (ContactId);
create index FileTransfers_IX1 on FileTransfers (GroupId) where GroupId is not null;
create index FileTransfers_IX2 on FileTransfers (UserId);
create index FileTransfers_IX3 on FileTransfers (ConversationId);

create table FileTransferData (
  FileTransferId integer primary key not null references FileTransfers (FileTransferId)
    on delete cascade,
  Data blob not null);

create table PictureTransfers (
  PictureTransferId integer primary key autoincrement,
  SmallFileTransferId integer not null references FileTransfers (FileTransferId),
  LargeFileTransferId integer references FileTransfers (FileTransferId), LargeUri text,
  LargeAdvertisedSize integer, LargeUriOutKey text, GroupId integer);
create unique index PictureTransfers_AK1
  on PictureTransfers (LargeUriOutKey) where LargeUriOutKey is not null;
create index PictureTransfers_FK1 on PictureTransfers (SmallFileTransferId);
create index PictureTransfers_FK2
  on PictureTransfers (LargeFileTransferId) where LargeFileTransferId is not null;
create index PictureTransfers_IX1 on PictureTransfers (GroupId) where GroupId is not null;

create table CallEvents (
  CallEventId integer primary key autoincrement, EventType integer not null,
  CallType integer not null, Incoming integer not null, Secure integer not null,
  ParticipantId integer not null references Participants (ParticipantId) on delete cascade,
  Message text not null, Duration integer, Timestamp integer not null);
create index CallEvents_FK1 on CallEvents (ParticipantId);

create table ConfInviteRequests (
  ConfInviteRequestId integer primary key autoincrement,
  InvitorId integer not null references Participants (ParticipantId) on delete cascade,
  InvitedUserId integer not null references Users (UserId), State integer not null,
  Timestamp integer not null);
create index ConfInviteRequests_FK1 on ConfInviteRequests (InvitorId);
create index ConfInviteRequests_FK2 on ConfInviteRequests (InvitedUserId);

create table Locations (
  LocationId integer primary key autoincrement, UiId text, Latitude text not null,
  Longitude text not null, Altitude text, Accuracy text, Name text, Street text, City text,
  State text, Country text, PostalCode text);
create index Locations_IX1 on Locations (UiId) where UiId is not null;

create table RecentUpdates (
  RecentUpdateId integer primary key autoincrement,
  ContactId integer references Contacts (ContactId) on delete cascade, Type integer not null,
  OldData text, NewData text, AppId integer references Apps (AppId), IsRead integer not null,
  Timestamp integer not null, ProtectedState integer, FeedId text, IsLiked integer);
create unique index RecentUpdates_AK1 on RecentUpdates (FeedId);
create index RecentUpdates_FK1 on RecentUpdates (ContactId);

create table FeedsLikes (
  RecentUpdateId integer not null references RecentUpdates (RecentUpdateId) on delete cascade,
  UserId integer not null references Users (UserId) on delete cascade, Timestamp integer not null);
create unique index FeedsLikes_AK1 on FeedsLikes (RecentUpdateId, UserId);

create table StickerPacks (
  StickerPackId integer primary key autoincrement, ExternalId text not null,
  Language text not null, Resolution text not null, DisplayName text not null,
  IconUrl text not null, DownloadAttemptsCount integer, DownloadAttemptTime integer not null,
  TimeOwned integer, Hidden integer not null, DisplayOrder integer not null);
create unique index StickerPacks_AK1 on StickerPacks (ExternalId);
create index StickerPacks_IX1 on StickerPacks (DownloadAttemptsCount, IconUrl);
create index StickerPacks_IX3 on StickerPacks (DisplayOrder);

create table StickerPacksNeeded (
  StickerPackNeededId integer primary key autoincrement, ExternalStickerPackId text not null,
  ExternalStickerId text,
  TextMessageId integer references TextMessages (TextMessageId) on delete cascade,
  Reason integer not null, DownloadAttemptsCount integer not null,
  DownloadAttemptTime integer not null, TimeOwned integer);
create index StickerPacksNeeded_IX1 on StickerPacksNeeded (ExternalStickerPackId);
create index StickerPacksNeeded_FK1
  on StickerPacksNeeded (TextMessageId) where TextMessageId is not null;

create table StickerState (BusDirtyCount integer not null default 1);

create table Stickers (
  StickerId integer primary key autoincrement, ExternalId text not null,
  StickerPackId integer not null references StickerPacks (StickerPackId) on delete cascade,
  DisplayOrder integer not null, DisplayName text not null, Hidden integer not null,
  IconUrl text not null, DownloadAttemptsCount integer, DownloadAttemptTime integer not null,
  ThumbnailUrl text not null, ThumbnailDownloadCount integer,
  ThumbnailDownloadTime integer not null);
create unique index Stickers_AK1 on Stickers (StickerPackId, ExternalId);
create index Stickers_IX1 on Stickers (DownloadAttemptsCount, IconUrl);
create index Stickers_IX2 on Stickers (ThumbnailDownloadCount, ThumbnailUrl);

create table StickerImages (
  StickerImageId integer primary key autoincrement, ExternalId text not null,
  StickerId integer not null references Stickers (StickerId) on delete cascade,
  Url text not null, Description text not null, Behaviour text);
create unique index StickerImages_AK1 on StickerImages (StickerId, ExternalId);

create table SystemMessages (
  SystemMessageId text primary key not null, SourceId text not null, Title text,
  Body text not null, IsRead integer not null);
create unique index SystemMessages_AK1 on SystemMessages (SourceId);

create table UserKeyExchanges (
  UserKeyExchangeId integer primary key autoincrement,
  UserId integer not null references Users (UserId), ExternalId blob not null,
  IsInbound integer not null, IsAutoPassphrase integer not null, Password text not null,
  Address text not null, State integer not null, IsObsolete integer not null,
  AttemptsMax integer not null, AttemptsRemaining integer not null, Timestamp integer not null,
  Version integer not null, CryptoPrefix blob, CryptoEncKey blob, CryptoHmacKey blob,
  CryptoNonce blob, CryptoProofKey blob, ExpectedMessage integer);
create unique index UserKeyExchanges_AK1 on UserKeyExchanges (UserId, ExternalId);
create index UserKeyExchanges_IX1 on UserKeyExchanges (State);

-- Channels

create table ChannelData (
  ChannelDataId integer primary key autoincrement, ExternalId text collate nocase,
  DisplayName text, Description text, AdditionalInfo text, DefaultInvitationMessage text,
  ModerationOn integer, Address text, City text, Country text, Latitude real, Longitude real,
  CreationTime integer, LastModificationTime integer, SubscriberCount integer,
  InvitationsSent integer, InvitationsAccepted integer, ChatEnabled integer not null,
  ImageUrl text, ImagePath text, WelcomeMessage text, CustomStatus text, PhoneNumber text,
  ContactEmailAddress text, WebAddress text, ShowMap integer not null, Badge integer,
  CommentsEnabled integer not null, Searchable integer not null, IsPrivate integer not null,
  MediaStorageAuthHeader text, MediaStorageUrl text, ImageUrlIsDirty integer not null,
  IsFlagged integer not null, FlagCount integer, OfficeHoursTimezone text, CategoryId integer,
  SubCategoryId integer, PrivateChannelLimit integer, IsBlocked integer not null, MinAge integer,
  ImageJson text);
create unique index ChannelData_AK1 on ChannelData (ExternalId);

create table Channels (
  ChannelId integer primary key not null references ChannelData (ChannelDataId),
  Status integer not null, Error integer,
  OwnerId integer references Users (UserId) on delete set null, IsSubscriber integer not null,
  HasNewPost integer not null, IsNewPushedChannel integer not null, IsFavourite integer not null,
  HideUpdate integer not null, NotificationsEnabled integer not null,
  CommentOnPostNotificationsEnabled integer not null);
create index Channels_FK1 on Channels (OwnerId);

create table ChannelCategories (
  Id integer not null, Locale text not null, Label text not null, unique (Id, Locale));
create index ChannelCategories_IX1 on ChannelCategories (Locale);

create table ChannelSubCategories (
  CategoryId integer not null, Id integer not null, Locale text not null, Label text not null,
  unique (CategoryId, Id, Locale),
  foreign key (CategoryId, Locale) references ChannelCategories (Id, Locale) on delete cascade);

create table ChannelComments (
  ChannelCommentId integer primary key autoincrement, ExternalId text not null,
  PostExternalId text not null,
  ChannelDataId integer not null references ChannelData (ChannelDataId) on delete cascade,
  TimePosted integer not null, TimeUpdated integer not null, ParentExternalId text,
  ParentTimePosted integer, Content text not null, DisplayName text, ByOwner integer not null,
  AvatarJson text, UserUri text, IsFlagged integer not null, CommenterBlocked integer,
  FlagIgnoredByOwner integer, FlagCount integer, CommentCount integer not null,
  ActiveCommentersCount integer);
create unique index ChannelComments_AK1 on ChannelComments (ExternalId);
create index ChannelComments_FK1 on ChannelComments (ChannelDataId, PostExternalId,
  ParentExternalId, TimePosted, ExternalId);

create table ChannelConversation (
  Id text primary key not null,
  ChannelDataId integer not null references ChannelData (ChannelDataId) on delete cascade,
  IsEnabled integer not null, HasNewMessage integer not null, LatestMessageId text not null,
  PostId text, CommentId text);
create index ChannelConversation_FK1 on ChannelConversation (ChannelDataId);

create table ChannelNotifications (
  ChannelNotificationId integer primary key autoincrement,
  ChannelId integer not null references Channels (ChannelId) on delete cascade,
  ChannelNotificationType integer not null, TargetPostSequenceId text,
  TargetCommentSequenceId text, TriggerPostSequenceId text, TriggerCommentSequenceId text,
  Count integer not null, Read integer not null, LastModifiedTime integer not null);
create index ChannelNotifications_FK1 on ChannelNotifications (ChannelId);

create table ChannelNotificationComments (
  ChannelNotificationId integer primary key not null references
    ChannelNotifications (ChannelNotificationId) on delete cascade,
  PostSequenceId text not null, CommentSequenceId text not null, ParentCommentSequenceId text,
  Content text not null, UserUri text, UserDisplayName text, ByOwner integer not null,
  TimePosted integer not null, TimeUpdated integer not null, AvatarJson text);

create table ChannelPosts (
  ChannelPostId integer primary key autoincrement, ExternalId text not null,
  ChannelDataId integer not null references ChannelData (ChannelDataId) on delete cascade,
  Title text, Content text not null, ImageUrl text, TimePosted integer not null,
  TimeUpdated integer not null, LikeCount integer not null, ReadCount integer not null,
  CommentCount integer not null, IsNew integer not null, IsRead integer not null,
  IsLiked integer not null, IsFlagged integer not null, FlagIgnoredByOwner integer,
  FlagCount integer, ActiveConversationsCount integer not null, StatsRefreshTimestamp integer);
create unique index ChannelPosts_AK1 on ChannelPosts (ExternalId);
create index ChannelPosts_FK1 on ChannelPosts (ChannelDataId, TimePosted, ExternalId);
create index ChannelPosts_IX1 on ChannelPosts (TimePosted, ExternalId);

create table ChannelOfficeHours (
  ChannelDataId integer not null references ChannelData (ChannelDataId) on delete cascade,
  Enabled integer not null, IntervalBegin integer not null, IntervalEnd integer not null);
create index ChannelOfficeHours_IX1 on ChannelOfficeHours (ChannelDataId, Enabled);

create table ChannelOwnerProfile (
  CreatedOnServer integer not null default 0, Name text, BusinessName text, EmailAddress text,
  SecondaryEmailAddress text, PhoneNumber text, Street text, City text, Region text,
  PostalCode text, Country text);

create table ChannelRecommendations (
  ChannelRecommendationId integer primary key autoincrement,
  ChannelExternalId text collate nocase not null, Timestamp integer not null);
create unique index ChannelRecommendations_AK1 on ChannelRecommendations (ChannelExternalId);

create table ChannelSearchQuery (
  ChannelSearchQueryId integer primary key autoincrement, SearchId text not null,
  Query text not null);
create unique index ChannelSearchQuery_AK1 on ChannelSearchQuery (SearchId);
create unique index ChannelSearchQuery_AK2 on ChannelSearchQuery (Query);

create table ChannelStats (
  ChannelDataId integer not null references ChannelData (ChannelDataId) on delete cascade,
  TimeRange integer not null, SubscriberCount integer, VisitCount integer, PostCount integer,
  CommentEngagementPC integer, HypeEngagementPC integer, VisitEngagementPC integer,
  JoinMethodBarcodePC integer, JoinMethodChannelPinPC integer, JoinMethodNFCPC integer,
  JoinMethodSocialInvitationPC integer, JoinMethodPromotedPC integer,
  JoinMethodPushedChannelPC integer, JoinMethodPushedInvitationPC integer,
  JoinMethodSearchPC integer, JoinMethodActiveTextPC integer, JoinMethodPromotedPostPC integer,
  JoinMethodPromotedInvitePC integer, JoinMethodFeaturedChannelPC integer,
  JoinMethodBarcodeCount integer, JoinMethodChannelPinCount integer, JoinMethodNFCCount integer,
  JoinMethodSocialInvitationCount integer, JoinMethodPromotedCount integer,
  JoinMethodPushedChannelCount integer, JoinMethodPushedInvitationCount integer,
  JoinMethodSearchCount integer, JoinMethodActiveTextCount integer,
  JoinMethodPromotedPostCount integer, JoinMethodPromotedInviteCount integer,
  JoinMethodFeaturedChannelCount integer, TimeUpdated integer not null);
create unique index ChannelStats_AK1 on ChannelStats (ChannelDataId, TimeRange);

create table PendingPosts (
  PendingPostId integer primary key autoincrement, Error integer, TimeCreated integer not null,
  ChannelExternalId text not null references ChannelData (ExternalId) on delete cascade,
  Content text not null, ImagePath text, ImageHash text, CropRectWidth integer,
  CropRectHeight integer, CropRectXOffset integer, CropRectYOffset integer, Title text);

create table PostImages (
  PostImageId integer primary key autoincrement, Url text not null, ExternalPostId text not null,
  Sequence text not null, ChannelExternalId text collate nocase not null);
create unique index PostImages_AK1 on PostImages (Url);
create index PostImages_IX1 on PostImages (ChannelExternalId);

create table FlaggedChannelPost (
  FlaggedChannelPostId integer primary key autoincrement, ExternalId text not null,
  TimePosted integer not null,
  ChannelId integer not null references Channels (ChannelId) on delete cascade);
create unique index FlaggedChannelPost_AK1 on FlaggedChannelPost (ExternalId);
create index FlaggedChannelPost_FK1 on FlaggedChannelPost (ChannelId);

create table FlaggedChannelComment (
  FlaggedChannelCommentId integer primary key autoincrement, ExternalId text not null,
  TimePosted integer not null, ParentExternalId text, ParentTimePosted integer,
  PostExternalId text not null, PostTimePosted integer not null,
  ChannelId integer not null references Channels (ChannelId) on delete cascade);
create unique index FlaggedChannelComment_AK1 on FlaggedChannelComment (ExternalId);
create index FlaggedChannelComment_FK1 on FlaggedChannelComment (ChannelId);

create table FeaturedChannels (
  Rank integer primary key autoincrement, ChannelExternalId text collate nocase not null,
  PromotedType integer);
create unique index FeaturedChannels_AK1 on FeaturedChannels (ChannelExternalId);

-- ChannelExternalId is text: ids such as 00123 and 1e5 must not become numbers.
create table ChannelInvitations (
  ChannelInvitationId integer primary key autoincrement, ExternalId integer not null,
  ChannelExternalId text not null, Caption text, Timestamp integer not null,
  Incoming integer not null, IsRead integer not null, Status integer not null);

create table SharedChannelPostImages (
  SharedChannelPostImageId integer primary key autoincrement, Url text not null,
  TextMessageContextId integer not null);
create unique index SharedChannelPostImages_AK1
  on SharedChannelPostImages (Url, TextMessageContextId);

-- Counts that follow their tables

create trigger UpdateNewMessageCount_on_insert after insert on TextMessages
  when (new.Flags & 1) = 1 and new.State != 5
begin update ProfileEventFlags set NewMessageCount = NewMessageCount + 1; end;
create trigger UpdateNewMessageCount_on_delete after delete on TextMessages
  when (old.Flags & 1) = 1 and old.State != 5
begin update ProfileEventFlags set NewMessageCount = max(NewMessageCount - 1, 0); end;
create trigger UpdateNewMessageCount_increment_on_update after update on TextMessages
  when (new.Flags & 1) = 1 and new.State != 5 and not ((old.Flags & 1) = 1 and old.State != 5)
begin update ProfileEventFlags set NewMessageCount = NewMessageCount + 1; end;
create trigger UpdateNewMessageCount_decrement_on_update after update on TextMessages
  when (old.Flags & 1) = 1 and old.State != 5 and not ((new.Flags & 1) = 1 and new.State != 5)
begin update ProfileEventFlags set NewMessageCount = max(NewMessageCount - 1, 0); end;

create trigger UpdateNewUpdateCount_on_insert after insert on RecentUpdates when new.IsRead = 0
begin update ProfileEventFlags set NewUpdateCount = NewUpdateCount + 1; end;
create trigger UpdateNewUpdateCount_on_delete after delete on RecentUpdates when old.IsRead = 0
begin update ProfileEventFlags set NewUpdateCount = max(NewUpdateCount - 1, 0); end;
create trigger UpdateNewUpdateCount_increment_on_update after update on RecentUpdates
  when new.IsRead = 0 and not old.IsRead = 0
begin update ProfileEventFlags set NewUpdateCount = NewUpdateCount + 1; end;
create trigger UpdateNewUpdateCount_decrement_on_update after update on RecentUpdates
  when old.IsRead = 0 and not new.IsRead = 0
begin update ProfileEventFlags set NewUpdateCount = max(NewUpdateCount - 1, 0); end;

create trigger UpdateNewSystemMessageCount_on_insert after insert on SystemMessages
  when new.IsRead = 0
begin update ProfileEventFlags set NewSystemMessageCount = NewSystemMessageCount + 1; end;
create trigger UpdateNewSystemMessageCount_on_delete after delete on SystemMessages
  when old.IsRead = 0
begin update ProfileEventFlags set NewSystemMessageCount = max(NewSystemMessageCount - 1, 0); end;
create trigger UpdateNewSystemMessageCount_increment_on_update after update on SystemMessages
  when new.IsRead = 0 and not old.IsRead = 0
begin update ProfileEventFlags set NewSystemMessageCount = NewSystemMessageCount + 1; end;
create trigger UpdateNewSystemMessageCount_decrement_on_update after update on SystemMessages
  when old.IsRead = 0 and not new.IsRead = 0
begin update ProfileEventFlags set NewSystemMessageCount = max(NewSystemMessageCount - 1, 0); end;

create trigger UpdateNewInviteCount_on_insert after insert on Invitations
  when new.Direction = 1 and new.Status = 0 and new.IsRead = 0
begin update ProfileEventFlags set NewInviteCount = NewInviteCount + 1; end;
create trigger UpdateNewInviteCount_on_delete after delete on Invitations
  when old.Direction = 1 and old.Status = 0 and old.IsRead = 0
begin update ProfileEventFlags set NewInviteCount = max(NewInviteCount - 1, 0); end;
create trigger UpdateNewInviteCount_increment_on_update after update on Invitations
  when new.Direction = 1 and new.Status = 0 and new.IsRead = 0 and not (old.Direction = 1
    and old.Status = 0 and old.IsRead = 0)
begin update ProfileEventFlags set NewInviteCount = NewInviteCount + 1; end;
create trigger UpdateNewInviteCount_decrement_on_update after update on Invitations
  when old.Direction = 1 and old.Status = 0 and old.IsRead = 0 and not (new.Direction = 1
    and new.Status = 0 and new.IsRead = 0)
begin update ProfileEventFlags set NewInviteCount = max(NewInviteCount - 1, 0); end;

create trigger UpdateUnreadChannelNotificationCount_on_insert after insert on ChannelNotifications
  when new.Read = 0
begin update ProfileEventFlags
  set UnreadChannelNotificationCount = UnreadChannelNotificationCount + 1; end;
create trigger UpdateUnreadChannelNotificationCount_on_delete after delete on ChannelNotifications
  when old.Read = 0
begin update ProfileEventFlags
  set UnreadChannelNotificationCount = max(UnreadChannelNotificationCount - 1, 0); end;
create trigger UpdateUnreadChannelNotificationCount_increment_on_update
  after update on ChannelNotifications when new.Read = 0 and not old.Read = 0
begin update ProfileEventFlags
  set UnreadChannelNotificationCount = UnreadChannelNotificationCount + 1; end;
create trigger UpdateUnreadChannelNotificationCount_decrement_on_update
  after update on ChannelNotifications when old.Read = 0 and not new.Read = 0
begin update ProfileEventFlags
  set UnreadChannelNotificationCount = max(UnreadChannelNotificationCount - 1, 0); end;

create trigger UpdateNewChannelUpdateCount_on_insert after insert on ChannelPosts
  when new.IsNew = 1
begin update ProfileEventFlags set NewChannelUpdateCount = NewChannelUpdateCount + 1; end;
create trigger UpdateNewChannelUpdateCount_on_delete after delete on ChannelPosts
  when old.IsNew = 1
begin update ProfileEventFlags set NewChannelUpdateCount = max(NewChannelUpdateCount - 1, 0); end;
create trigger UpdateNewChannelUpdateCount_increment_on_update after update on ChannelPosts
  when new.IsNew = 1 and not old.IsNew = 1
begin update ProfileEventFlags set NewChannelUpdateCount = NewChannelUpdateCount + 1; end;
create trigger UpdateNewChannelUpdateCount_decrement_on_update after update on ChannelPosts
  when old.IsNew = 1 and not new.IsNew = 1
begin update ProfileEventFlags set NewChannelUpdateCount = max(NewChannelUpdateCount - 1, 0); end;

create trigger SystemMessages_maxOnInsert after insert on SystemMessages
begin delete from SystemMessages where rowid not in (
  select rowid from SystemMessages order by rowid desc limit 200); end;

-- First rows

insert into Users (UserId) values (0);
insert into Statuses (StatusId, Status, IsBusy, IsReadOnly, IsDefault)
  values (1, 'Available', 0, 1, 1), (2, 'Busy', 1, 1, 0);
insert into Profile default values;
insert into ProfileEventFlags default values;
insert into Globals default values;
insert into OrgInfo default values;
insert into ServerRequestsState default values;
insert into ProtectionInfo default values;
insert into ProtectionChanged default values;
insert into PingNotificationSetting default values;
insert into RateKmxNotification default values;
insert into UpgradeNotification default values;
insert into UpgradeRequest default values;
insert into DataBackup default values;
insert into VirtualGoodsUpdates default values;
insert into KmxToken default values;
insert into UserManagerConfig default values;
insert into IdGenerator default values;
insert into StickerState default values;
insert into ChannelOwnerProfile default values;
insert into StickerPacksNeeded (ExternalStickerPackId, Reason, DownloadAttemptsCount,
  DownloadAttemptTime, TimeOwned)
  values ('kmx', 0, 0, 0, cast(strftime('%s', 'now') as integer));
)sql";

// What versions 2 to 43 changed is part of the schema above; the next change is the next text here.
std::vector<std::string> changes() {
  // Makes 43 empty scripts, for versions 1 to 43: index 0 is version 1, index 42 is version 43.
  // The schema fills the first, and the rest stay empty but hold their places. With 42 entries the
  // next script would become version 43, and a database that is at 43 already would not get its
  // change. The number therefore stays as it is however many scripts are added below.
  std::vector<std::string> changes(43);
  // Tables may refer to ones made further down, as Users does to Channels, because SQLite looks
  // for the other table when rows change and not when a table is made. For each count, one trigger
  // handles inserts, one deletes and two updates. If a message with Flags 1 goes from State 4 to
  // 5, the decrementing one alone fires; from 4 to 1 it stays new and neither does. A new
  // condition for what counts must go into all four, and into the rescue statements and the test.
  // The limit of 200 system messages also fires the delete trigger, so unread ones that drop out
  // leave the count.
  changes.front() = schema;
  // Version 44. A new database runs this after the schema, so the column must not be added to the
  // create table statement above as well: the alter statement would then fail for a duplicate
  // column, while older databases would gain nothing. The column may be null and has no default,
  // so the one row that exists reads null until something is stored. A column that is not null
  // would need a default here, as SQLite refuses to add one without it to an existing table.
  changes.push_back("alter table DataBackup add column RestoredChats integer;\n");
  // Version 45. The table has no foreign keys, so its rows don't need a user with that
  // registration id or PIN, and stay when users are removed. With autoincrement an id isn't given
  // out again after its row is deleted, so ordering by id gives the order of insertion. The next
  // change is pushed after this one as version 46. The tests must then follow: the version number
  // in OpensAgainWithoutAnyChange, its number of tables if one is added, and one more hash at the
  // end of the list in KeepsTheScriptsOfItsReleases.
  changes.push_back(
      "create table WaitingPackets (\n"
      "  WaitingPacketId integer primary key autoincrement, RegistrationId integer not null,\n"
      "  Pin text not null, ContentType text not null, Timestamp integer not null,\n"
      "  Data blob not null);\n");
  // Holds 45 entries at this point, which is the version that the tests expect of a new database.
  // An entry inserted anywhere but at the end would shift the numbers of those behind it, and
  // databases in use would skip one script or run another twice.
  return changes;
}

}  // namespace

// MasterDb passes the result to the database at each opening, and the tests take their hashes from
// it, so both see the same scripts. It needs no open database and can be called at any time.
yul::db::Scripts masterScripts() {
  // Built at the first call, and by one thread alone if several arrive together, as the language
  // requires of a local static. The large text is thus copied into the list once and not at each
  // opening. Being local, it also doesn't depend on the order in which the globals of different
  // source files are set up. If building it throws, the next call tries again.
  static const yul::db::Schema scripts(changes());
  // The Schema is converted to the return type here. As it lives until the program ends, the
  // result stays valid for its callers even if it merely points into it; a Schema that was an
  // ordinary local variable would be gone on return.
  return scripts;
}

}  // namespace kmx::db
