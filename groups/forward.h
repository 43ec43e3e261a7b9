#pragma once

#include <optional>
#include <string>

#include "runtime/pin/pin.h"

// The types that the headers of the groups engine only refer to.

namespace ZTL {
class ZTL;
}  // namespace ZTL
namespace yul::crypto {
class KeyStore;
class KpCrypto;
}  // namespace yul::crypto
namespace yul::db {
class Sqlite3;
}  // namespace yul::db
namespace yul::http {
class Multi;
}  // namespace yul::http
namespace yul::io {
class AsyncLoop;
class TimerTask;
}  // namespace yul::io
namespace yul::json {
class Object;
}  // namespace yul::json
namespace yul::json::parser {
class Array;
class Object;
}  // namespace yul::json::parser
namespace yul::yul_im {
struct SharedGroupAccessResponse;
struct SharedGroupMembershipResponse;
struct SharedGroupPinUpdateRequest;
struct SharedGroupRecoveryResponse;
struct SharedGroupUpdateResponse;
}  // namespace yul::yul_im
namespace kmx::img {
class ImageProcessor;
}  // namespace kmx::img
namespace kmx::system {
class Notifier;
}  // namespace kmx::system

namespace kgx::core {
class BackupManager;
class ChatManager;
class ContactManager;
class ConversationManager;
class Core;
class GlobalsManager;
class GroupCalendarManager;
class GroupManager;
class GroupUpdateManager;
class GroupUriManager;
struct HandleRequest;
class KeyManager;
class MembershipManager;
class NotificationManager;
struct Outside;
class PersistedPictureTransferManager;
class PictureManager;
struct Profile;
class ResponseManager;
struct Setup;
class TaskManager;
class TypingManager;
}  // namespace kgx::core
namespace kgx::corvina {
class Connection;
class ImageHelper;
}  // namespace kgx::corvina
namespace kgx::data {
struct Contact;
class Group;
class GroupCalendar;
struct GroupChat;
struct GroupContactInactive;
class GroupConversation;
struct GroupEventUpcoming;
struct GroupInvitation;
struct GroupInvitationSent;
struct GroupMember;
class GroupMessage;
struct GroupPicture;
struct GroupPictureComment;
struct GroupRestore;
struct GroupTaskItem;
struct GroupTaskList;
struct GroupTaskListComment;
struct GroupUpdateItem;
struct GroupUri;
}  // namespace kgx::data
namespace kgx::database {
class AccessInterface;
class DatabaseManager;
class PersistedConnection;
class Record;
}  // namespace kgx::database
namespace kgx::hvx {
class PersistedHVXConnection;
struct SendOptions;
}  // namespace kgx::hvx
namespace kgx::invite {
class InvitationManager;
}  // namespace kgx::invite
namespace kgx::metrics {
class Emitter;
}  // namespace kgx::metrics
namespace kgx::msg {
struct MessageContext;
class OutgoingOuterMessage;
}  // namespace kgx::msg
namespace kgx::msg::kgxd {
class OutgoingKgxdMessage;
}  // namespace kgx::msg::kgxd
namespace kgx::msg::kgxk {
struct InvitationRejectionMessage;
struct InviterKeyConfirmationMessage;
struct JoinMessage;
struct JoinerKeyConfirmationMessage;
}  // namespace kgx::msg::kgxk
namespace kgx::protocol {
struct Request;
}  // namespace kgx::protocol
namespace kgx::proxy {
class MessageSender;
class PersistedProxy;
}  // namespace kgx::proxy
namespace kgx::sync {
class GroupSyncReceiver;
class GroupSyncSender;
class SyncQueue;
class GroupTransportMessenger;
class InactiveMemberChecker;
class MembershipRecords;
struct ReceivedRecord;
}  // namespace kgx::sync
namespace kgx::utils {
class DataBuffer;
struct Member;
class MemberSet;
class PinSet;
class Uri;
}  // namespace kgx::utils

namespace kgx {

using yul::pin::Pin;  // Pin() stands for none

using JsonWriter = yul::json::Object;
using JsonObject = yul::json::parser::Object;
using JsonArray = yul::json::parser::Array;

using ListId = std::optional<std::string>;  // whose list it is, for the user interface

}  // namespace kgx
