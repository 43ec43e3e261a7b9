/*
 * Holds the history of the groups database as SQL and hands it out as one list of scripts. The
 * entries of `changes` run from first to last: the first makes the base tables, and later ones add
 * columns and indexes, move rows into rebuilt tables or leave markers in SpecialRecords. A new
 * file goes through all twenty and an old one through those after its own version, so both end
 * with the same tables. Each entry relies on what those before it made, so their order is as fixed
 * as their text.
 */
#include "groups/storage/groups_scripts.h"

#include "runtime/db/schema.h"

namespace kgx::database {

namespace {

// Each raises the schema by one version. Databases that were made with them are out there: not a
// byte of them may change.
const std::vector<std::string> changes = {
    R"sql(pragma foreign_keys = 1;
create table Settings (Key integer primary key not null, Value text not null);
create table GlobalNotifications (Key text primary key not null, Value integer);
create table Groups (
  Id integer primary key autoincrement not null, UniqueName text not null,
  DisplayName text not null, Description text not null, Availability integer);
create table KGXTableIndex (
  GroupId integer not null, TableId integer not null, Name text not null,
  primary key (GroupId, TableId));
create table KGXRecords (
  GroupId integer not null, TableId integer not null, Time integer not null,
  TimeReceived integer not null, Deleted integer, PinAuthor text not null,
  PinCreator text not null, Key text not null, Value blob, primary key (GroupId, TableId, Key));
create table GroupInvitations (
  GroupUri text, GroupName text not null, GroupDescription text not null,
  InviterPin text not null, InvitationId integer not null, InviterName text not null,
  SharedSecret blob, SharedSecretHint text not null, TimeToLive unsigned integer,
  GroupIconIndex integer not null, Reinvite integer not null, RemoteSigningPublicKey blob,
  RemoteEncryptionPublicKey blob, RemoteKeyConfirmation blob, RemotePasswordPublicKey blob,
  Nonce integer, Invitee text not null, TimeStamp unsigned integer not null, LocalSpekeKeys blob,
  LocalLegacySpekeKeys blob, LocalEncryptionKeys blob, LocalVerifyingKeys blob, IsUnread integer,
  Status integer, IsRejected integer, IsForRestore integer, IsLegacy integer,
  NumTries unsigned integer, primary key (InvitationId));
create table UnsentMessages (
  MessageId unsigned integer not null, DestinationPin text, MessageType text not null,
  MessageSubtype text, Message blob not null, State text not null,
  PreviousSendTime unsigned integer not null, GroupId unsigned integer,
  GroupServerId unsigned integer, SendRetryCounter unsigned integer not null,
  AckRetryCounter unsigned integer, MessageExpiry unsigned integer,
  NoDeliveryConfirmation unsigned integer not null, ForeignKeyData text,
  primary key (MessageId, MessageType));
create table QuestionableGroupMembers (GroupId integer not null, Pin text not null);
create table OutofCoverage (
  Pin text primary key not null, OutofCoverage unsigned integer not null default 0);
create table RestoreTable (
  RestoreStatusId text primary key not null, GroupName text not null,
  GroupUniqueName text not null, RestoreState integer not null default 0,
  PreviousState integer not null default 0, TimeStamp unsigned integer not null);
)sql",
    R"sql(create index KGXRecords_table_key on KGXRecords (TableId, Key);
)sql",
    R"sql(alter table QuestionableGroupMembers add Timestamp unsigned integer not null default 0;
alter table OutofCoverage add Timestamp unsigned integer not null default 0;
)sql",
    R"sql(alter table UnsentMessages add AppType unsigned integer not null default 0;
alter table UnsentMessages add AppSubType unsigned integer not null default 0;
)sql",
    R"sql(create table SpecialRecords (Key text primary key not null, Value blob default null);
)sql",
    R"sql(alter table GroupInvitations add IsGroupProtected integer;
alter table GroupInvitations add IsRejectedNotProtected integer;
)sql",
    R"sql(create table IncomingKGXDMessages (
  Id integer primary key not null, RemotePin text not null, RetryCount integer not null,
  Value blob);
)sql",
    R"sql(insert into SpecialRecords (Key, Value) values ('UpgradeChatExpiry', 'true');
)sql",
    R"sql(alter table GroupInvitations add InviteeVanityPin text;
)sql",
    // A conversation that was hidden comes back with a message that is newer, or isn't there.
    R"sql(create table ConvLabels (
  GroupId integer not null, Name text not null, Label text not null unique,
  primary key (GroupId, Name));
create index ConvNames_table_key on ConvLabels (Label);
delete from Settings where Key = 17;
alter table GroupInvitations add JoinerPasswordFailure integer;
delete from KGXRecords where Key = '.Hide' and exists (
  select 1 from KGXTableIndex Chat
  join KGXTableIndex Hidden on Hidden.GroupId = Chat.GroupId
    and Hidden.Name = '#IM:' || substr(Chat.Name, 4)
  left join KGXTableIndex Ordered on Ordered.GroupId = Chat.GroupId
    and Ordered.Name = '#CHATORDER:' || substr(Chat.Name, 4)
  left join KGXRecords Message on Message.GroupId = Ordered.GroupId
    and Message.TableId = Ordered.TableId and Message.TimeReceived = KGXRecords.TimeReceived
  where Chat.Name like 'IM:%' and Hidden.GroupId = KGXRecords.GroupId
    and Hidden.TableId = KGXRecords.TableId
    and (Message.Time is null or Message.Time > KGXRecords.Time));
)sql",
    R"sql(insert into SpecialRecords (Key, Value) values ('ForceChatResort', 'true');
)sql",
    R"sql(create index IX1_UnsetMessages on UnsentMessages (State, MessageType);
)sql",
    // The new table is renamed into place: renaming the old one away would take along what refers
    // to it.
    R"sql(create table UnsentMessagesNew (
  UnsentMessagesRowId integer primary key autoincrement not null,
  MessageId unsigned integer not null, DestinationPin text, MessageType text not null,
  MessageSubtype text, State text not null, NextSendTime unsigned integer not null,
  GroupId unsigned integer, GroupServerId text, SendRetryCounter unsigned integer not null,
  AckRetryCounter unsigned integer, MessageExpiry unsigned integer not null,
  NoDeliveryConfirmation unsigned integer not null, ForeignKeyData text,
  AppType unsigned integer not null default 0, AppSubType unsigned integer not null default 0);
insert into UnsentMessagesNew (MessageId, DestinationPin, MessageType, MessageSubtype, State,
    NextSendTime, GroupId, GroupServerId, SendRetryCounter, AckRetryCounter, MessageExpiry,
    NoDeliveryConfirmation, ForeignKeyData, AppType, AppSubType)
  select MessageId, DestinationPin, MessageType, MessageSubtype, State,
    case
      when State = 'LocalFail' then PreviousSendTime + 120000
      when State = 'Sent' and MessageType in ('KGXD', 'KGXK') then PreviousSendTime + 7200000
      when State = 'Sent' and MessageType in ('proxy', 'CURL') then PreviousSendTime + 900000
      when State = 'RemoteFail' then PreviousSendTime + 900000
      when State = 'Acked' and MessageType = 'KGXD' then PreviousSendTime + 86400000
      when State = 'Acked' and MessageType = 'KGXK' then PreviousSendTime + 604800000
      else 0 end,
    GroupId, GroupServerId, SendRetryCounter, AckRetryCounter,
    coalesce(MessageExpiry, PreviousSendTime + 2419200000), NoDeliveryConfirmation,
    ForeignKeyData, AppType, AppSubType
  from UnsentMessages where State != 'Deleted';
pragma foreign_keys = 0;
create table UnsentMessagesData (
  UnsentMessagesRowId integer not null, Message blob not null,
  foreign key (UnsentMessagesRowId) references UnsentMessages (UnsentMessagesRowId)
    on delete cascade);
insert into UnsentMessagesData (UnsentMessagesRowId, Message)
  select New.UnsentMessagesRowId, Old.Message from UnsentMessagesNew New
  join UnsentMessages Old using (MessageId, MessageType);
drop table UnsentMessages;
alter table UnsentMessagesNew rename to UnsentMessages;
pragma foreign_keys = 1;
create unique index AK1_UnsetMessages on UnsentMessages (MessageType, MessageId);
create index IX1_UnsetMessages on UnsentMessages (NextSendTime);
create index UnsentMessagesData_Row on UnsentMessagesData (UnsentMessagesRowId);
create table MembershipRequests (
  GroupId unsigned integer primary key not null, ServerGroupId text not null unique,
  RequestTime unsigned integer not null, ResponseTime unsigned integer not null default 0);
create index MembershipRequests_ServerGroupId on MembershipRequests (ServerGroupId);
alter table KGXRecords add CreatorRegistrationId integer not null default 0;
create table KGXContacts (
  ContactId integer primary key autoincrement not null, RegistrationId integer not null,
  RegistrationIdTime integer not null, Pin text, Name text, NameTime integer, Avatar text,
  AvatarTime integer);
create unique index KGXContacts_RegId on KGXContacts (RegistrationId);
create index KGXContacts_Pin on KGXContacts (Pin);
insert or replace into SpecialRecords (Key, Value)
  values ('KGXContactsTableMigrationFlag', 'Migration Flag for KGXContacts Table');
alter table ConvLabels rename to Conversations;
alter table Conversations add AvailableMessageCount integer;
alter table Conversations add LatestOrderId integer;
alter table Conversations add LatestMessageId text;
alter table Conversations add LatestMessage text;
alter table Conversations add LatestMessageTime integer;
insert into SpecialRecords (Key, Value) values ('UpgradeConversationsMessages', 'true');
)sql",
    R"sql(create table MemberRepair (
  GroupId unsigned integer primary key not null, MemberRepairData text not null);
)sql",
    R"sql(alter table Conversations add NextExpiry integer not null default 0;
alter table KGXRecords add Expiry integer;
)sql",
    R"sql(insert into SpecialRecords (Key, Value) values ('FixCorruptedRecords', 'true');
)sql",
    R"sql(insert or replace into SpecialRecords (Key, Value)
  values ('KGXContactsTableMigrationFlag', 'Migration Flag for KGXContacts Table (2)');
)sql",
    R"sql(create table Conversations_Temp (
  ConversationId integer primary key autoincrement not null, GroupId integer not null,
  Name text not null, Label text not null unique, AvailableMessageCount integer,
  LatestOrderId integer, LatestMessageId text, LatestMessage text, LatestMessageTime integer,
  NextExpiry integer not null default 0);
create unique index Convs_table_key on Conversations_Temp (GroupId, Name);
create unique index ConvLabel_table_key on Conversations_Temp (Label);
insert into Conversations_Temp (GroupId, Name, Label, AvailableMessageCount, LatestOrderId,
    LatestMessageId, LatestMessage, LatestMessageTime, NextExpiry)
  select GroupId, Name, Label, AvailableMessageCount, LatestOrderId, LatestMessageId,
    LatestMessage, LatestMessageTime, NextExpiry from Conversations;
drop table Conversations;
alter table Conversations_Temp rename to Conversations;
)sql",
    R"sql(create table GroupInvitationsNew (
  InvitationRowId integer primary key autoincrement not null, GroupUri text,
  GroupName text not null, GroupDescription text not null, InviterPin text not null,
  InvitationId integer not null, InviterName text not null, SharedSecret blob,
  SharedSecretHint text not null, TimeToLive unsigned integer, GroupIconIndex integer not null,
  Reinvite integer not null, RemoteSigningPublicKey blob, RemoteEncryptionPublicKey blob,
  RemoteKeyConfirmation blob, RemotePasswordPublicKey blob, Nonce integer, Invitee text not null,
  TimeStamp unsigned integer not null, LocalSpekeKeys blob, LocalLegacySpekeKeys blob,
  LocalEncryptionKeys blob, LocalVerifyingKeys blob, IsUnread integer, Status integer,
  IsRejected integer, IsForRestore integer, IsLegacy integer, NumTries unsigned integer,
  IsGroupProtected integer, IsRejectedNotProtected integer, InviteeVanityPin text,
  JoinerPasswordFailure integer);
insert into GroupInvitationsNew
  select InvitationId, GroupUri, GroupName, GroupDescription, InviterPin, InvitationId,
    InviterName, SharedSecret, SharedSecretHint, TimeToLive, GroupIconIndex, Reinvite,
    RemoteSigningPublicKey, RemoteEncryptionPublicKey, RemoteKeyConfirmation,
    RemotePasswordPublicKey, Nonce, Invitee, TimeStamp, LocalSpekeKeys, LocalLegacySpekeKeys,
    LocalEncryptionKeys, LocalVerifyingKeys, IsUnread, Status, IsRejected, IsForRestore, IsLegacy,
    NumTries, IsGroupProtected, IsRejectedNotProtected, InviteeVanityPin, JoinerPasswordFailure
  from GroupInvitations;
drop table GroupInvitations;
alter table GroupInvitationsNew rename to GroupInvitations;
create unique index AK1_GroupInvitations on GroupInvitations (InvitationId, InviterPin);
)sql",
    // Chat_Time answers by itself what is asked after each message. An old label may be another
    // conversation's new one: all leave before any arrives, to bytes, which are no text's equal.
    R"sql(create table Chats (
  ConversationId integer not null, Key text not null, OrderId integer not null,
  Type integer not null, Message text not null, Time integer not null,
  TimeReceived integer not null, PinAuthor text not null, PinCreator text not null,
  CreatorRegistrationId integer not null default 0, State integer not null,
  Hidden boolean not null check (Hidden in (0,1)) default 0, Expiry integer,
  Priority integer not null, primary key (ConversationId, Key),
  foreign key (ConversationId) references Conversations (ConversationId) on delete cascade);
create index Chat_Order on Chats (ConversationId, OrderId);
create index Chat_Time on Chats (ConversationId, Time, Hidden, Expiry);
create table ChatData (
  ConversationId integer not null, Key text not null, Data blob,
  primary key (ConversationId, Key),
  foreign key (ConversationId) references Conversations (ConversationId) on delete cascade,
  foreign key (ConversationId, Key) references Chats (ConversationId, Key) on delete cascade);
insert into SpecialRecords (Key, Value) values ('UpgradeChatsTable', '0');
alter table Conversations add Ttl integer not null default 2592000000;
insert into SpecialRecords (Key, Value) values ('UpgradeConvTtl', 'true');
delete from SpecialRecords where Key in ('UpgradeChatExpiry', 'FixCorruptedRecords');
update Conversations set Label = cast(ConversationId as blob);
update Conversations set Label = ConversationId;
)sql"};

}  // namespace

// The version of a file is the number of changes it has been through: twenty entries give version
// 20. A change is therefore added at the end; one put in between would shift those after it, and
// an old file would go on with the wrong script. Each has to work on tables with rows in them as
// well as on empty ones. That is why the columns added to existing tables are nullable or have a
// default: SQLite refuses to add a `not null` column without one.
yul::db::Scripts groupsScripts() {
  static const yul::db::Schema scripts(changes, yul::db::Schema::ForeignKeys::AsTheChangesSay);
  // The static is built at the first call, which must come after `changes` has been initialised,
  // so the initialiser of a global in another source file mustn't call this. It then lives until
  // the program ends, and later calls hand out the same scripts without building them again. A
  // caller can cut the result short, as with first(10), to make a file of an older version.
  return scripts;
}

}  // namespace kgx::database
