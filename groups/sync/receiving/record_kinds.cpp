/*
 * Maps a table's name to what is done with its records. Each entry of the kinds array joins a
 * prefix, the moment of handling and a handler; RecordRules finds the entry through
 * findRecordKind, stores the record or not as the entry says, and calls the handler with the
 * managers and the receiver. The handlers keep no state: they check the operation or key, pass the
 * record on and turn the outcome into a bool. The same names decide which tables members may write
 * to and how a table is printed in the log.
 */
#include "groups/sync/receiving/record_kinds.h"

#include <algorithm>

#include "groups/common/record_names.h"
#include "groups/common/text.h"
#include "groups/core/chat/chat_manager.h"
#include "groups/core/chat/chat_receiving.h"
#include "groups/core/conversations/conversation_manager.h"
#include "groups/core/conversations/typing_manager.h"
#include "groups/core/tasks/incoming_tasks.h"
#include "groups/core/tasks/task_manager.h"
#include "groups/media/appointments/group_calendar_manager.h"
#include "groups/media/pictures/incoming_pictures.h"
#include "groups/media/pictures/picture_manager.h"
#include "groups/sync/receiving/member_info_records.h"
#include "groups/sync/receiving/membership_records.h"
#include "groups/sync/receiving/received_record.h"
#include "runtime/log/log.h"
#include "runtime/text/printed.h"

namespace kgx::sync {

namespace {

using Context = RecordKind::Context;
using enum RecordKind::When;

constexpr auto& logName = GroupSyncReceiver::logName;

// Makes a plain function out of a method, as RecordKind::handle can't hold a pointer to a member.
// The method is a template argument, so each one used gets its own function and nothing needs to
// be stored.
template <bool (MembershipRecords::*handle)(const ReceivedRecord&)>
bool membership(const Context& to, const ReceivedRecord& in) {
  // Unary * binds tighter than .*, so the pointer is followed first. The outer parentheses are
  // needed because a call would otherwise bind before .* does.
  return (*to.receiver.membershipRecords.*handle)(in);
}

bool handleMemberInfoMessage(const Context& to, const ReceivedRecord& in) {
  return to.receiver.memberInfo->handleMemberInfoMessage(in);
}

// For tables that need nothing beyond storing. The entry still matters: isSharedTable refuses a
// table under the metadata prefix that has no kind.
bool acceptRecord(const Context&, const ReceivedRecord&) { return true; }

bool handleChatMessage(const Context& to, const ReceivedRecord& in) {
  return to.core.chats.receiving->handleIncomingChatMessage(in);
}

// The key is the member's pin and the text is the table of the conversation. The record isn't
// stored, so the call to the typing manager is its whole effect. A malformed one is logged and
// counts as handled.
bool handleImtMessage(const Context& to, const ReceivedRecord& in) {
  YUL_LOG(6) << logName << "::prv_handleRecordMessage: not writing IMT data to database";
  const Pin member = utils::pin::fromString(in.record.key);
  const std::string* table = in.record.text();
  if (member == Pin() || !table || table->empty()) {
    YUL_LOG(2) << logName << "::prv_handleImtMessage: pin or conversation table name is empty.";
  } else {
    YUL_LOG(7) << logName << "::prv_handleImtMessage: Record is (" << member << ", "
               << printableName(*table) << ") for Group " << in.groupId << " and tableName "
               << printableName(in.table);
    to.core.typing.handleImtListUpdate(in.groupId, member, *table);
  }
  return true;
}

bool handleConversationMessage(const Context& to, const ReceivedRecord& in) {
  constexpr char operation[] = "::prv_handleConversationMessage: ";
  YUL_LOG(6) << logName << operation;
  // The kind is Always, so this check is what keeps an outdated epoch or ttl record from acting on
  // the conversation.
  if (in.isIgnored()) {
    YUL_LOG(5) << logName << operation << "Ignoring delete or update message";
    return true;
  }
  auto& conversations = to.core.conversations;
  if (in.record.key == keys::epoch)
    return conversations.handleIncomingDeleteConversationMessage(in);
  if (in.record.key == keys::ttl) conversations.handleIncomingEditConversationOptionsMessage(in);
  return true;
}

// Serves the tables of lists and those of their metadata. The prefixes don't overlap, so a
// metadata table fails the first test and goes on to the second.
bool handleListsMessage(const Context& to, const ReceivedRecord& in) {
  auto& tasks = *to.core.tasks.incoming;
  if (in.table.starts_with(tables::lists)) return tasks.handleIncomingTaskItemMessage(in);
  // The deletion runs for the epoch key alone; with other keys the left side is already true and
  // the record just stays stored.
  return in.record.key != keys::epoch || tasks.handleIncomingDeleteTaskListMessage(in);
}

bool handleTaskListCommentMessage(const Context& to, const ReceivedRecord& in) {
  return to.core.tasks.incoming->handleIncomingTaskListCommentMessage(in);
}

// Pictures and captions both come here. The manager's outcome isn't passed on, so the log never
// shows a failed handler for them.
bool handlePictureMessage(const Context& to, const ReceivedRecord& in) {
  to.core.pictures.incoming->handleIncomingPicture(in);
  return true;
}

bool handlePictureCommentMessage(const Context& to, const ReceivedRecord& in) {
  to.core.pictures.incoming->handleIncomingPictureComment(in);
  return true;
}

// An update or deletion is done once the database has it; a new record goes to the manager, whose
// result counts.
bool handlePhotosORecordMessage(const Context& to, const ReceivedRecord& in) {
  return in.operation != RecordOperation::Created ||
         to.core.pictures.incoming->handleIncomingPhotosORecordMessage(in);
}

bool handleCalendarMessage(const Context& to, const ReceivedRecord& in) {
  auto& calendar = to.core.calendar;
  if (in.operation == RecordOperation::Created)
    return calendar.handleIncomingCalendarAddMessage(in);
  if (in.operation == RecordOperation::Updated)
    return calendar.handleIncomingCalendarChangeMessage(in);
  // Ignored records don't reach a kind that is IfApplied, so Deleted is what is left here.
  return calendar.handleIncomingCalendarRemoveMessage(in);
}

// All that members say to each other. No prefix begins with another.
constexpr RecordKind kinds[] = {
    {tables::groupMembers, Always, membership<&MembershipRecords::handleGroupMembersMessage>},
    {tables::admin, IfApplied, membership<&MembershipRecords::handleAdminMessage>},
    {tables::memberInfo, IfApplied, handleMemberInfoMessage},
    {tables::statusMessage, IfApplied, membership<&MembershipRecords::handleStatusMessageMessage>},
    {tables::server, IfApplied, membership<&MembershipRecords::handleServerMessage>},

    {tables::messages, InsteadOfStoring, handleChatMessage},
    {tables::contexts, InsteadOfStoring, handleChatMessage},
    {tables::typing, InsteadOfStoring, handleImtMessage},
    {tables::messagesMetadata, Always, handleConversationMessage},

    {tables::lists, IfApplied, handleListsMessage},
    {tables::listComments, IfApplied, handleTaskListCommentMessage},
    {tables::listsMetadata, IfApplied, handleListsMessage},

    {tables::pictures, IfApplied, handlePictureMessage},
    {tables::pictureCaptions, IfApplied, handlePictureMessage},
    {"PHOTOS:K", IfApplied, handlePictureCommentMessage},
    {tables::pictureFiles, IfApplied, handlePhotosORecordMessage},
    {tables::calendar, IfApplied, handleCalendarMessage},

    {tables::displaySizes, IfApplied, acceptRecord},
    {tables::pictureVersions, IfApplied, acceptRecord},
    {tables::inbox, IfApplied, acceptRecord},
};

}  // namespace

// Takes the first entry whose prefix fits: "PHOTOS:K1" finds "PHOTOS:K". As no prefix begins with
// another, the order of entries doesn't matter, and a new entry has to keep to that. The pointer
// leads into a constant array and stays valid.
const RecordKind* findRecordKind(std::string_view table) {
  const auto kind = std::ranges::find_if(
      kinds, [&](const RecordKind& each) { return table.starts_with(each.tablePrefix); });
  return kind == std::end(kinds) ? nullptr : kind;
}

// Under the metadata prefix a table must be known by its kind; elsewhere it is enough that it
// isn't local. A new metadata table therefore needs an entry in kinds before members can write to
// it.
bool isSharedTable(std::string_view table) {
  return table.starts_with(tables::metadata) ? findRecordKind(table) != nullptr
                                             : !tables::isLocal(table);
}

std::string printableName(std::string_view table) {
  // After these prefixes comes the name of a conversation or list, so the prefix alone is
  // returned.
  for (const char* prefix : {tables::messages, tables::messagesMetadata, tables::contexts,
                             tables::lists, tables::listsMetadata, tables::listComments}) {
    if (table.starts_with(prefix)) return prefix;
  }
  // The name may come from another member, hence the escaping before it reaches the log.
  return yul::string::printed(utils::escape(table));
}

}  // namespace kgx::sync
