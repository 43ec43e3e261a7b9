/*
 * Queues the datums of received messages and applies them in order of arrival, a limited number at
 * a turn of the loop, with one transaction around each batch. A new message joins the end of the
 * queue and a batch runs at once; while something waits, the batch schedules the next. An entry
 * carries the id of its stored message, which is deleted when no more of its datums follow. A
 * database error undoes the batch and drops what was begun from the queue, while the stored
 * messages stay.
 */
#include "groups/sync/receiving/group_sync_receiver.h"

#include <algorithm>
#include <set>

#include "groups/common/text.h"
#include "groups/core/conversations/conversation_manager.h"
#include "groups/core/members/member_records.h"
#include "groups/core/members/membership_manager.h"
#include "groups/core/tasks/incoming_tasks.h"
#include "groups/storage/database_manager.h"
#include "groups/storage/records/group.h"
#include "groups/sync/keys/key_manager.h"
#include "groups/sync/receiving/former_members.h"
#include "groups/sync/receiving/greetings.h"
#include "groups/sync/receiving/member_info_records.h"
#include "groups/sync/receiving/membership_records.h"
#include "groups/sync/receiving/record_kinds.h"
#include "groups/sync/receiving/record_rules.h"
#include "groups/sync/wire/kgxd_message.h"
#include "runtime/db/transaction.h"
#include "runtime/guarded.h"
#include "runtime/io/async_loop.h"
#include "runtime/log/log.h"

namespace kgx::sync {

namespace {

using namespace msg::kgxd;

constexpr std::ptrdiff_t batchSize = 15;   // datums at a turn of the loop
constexpr std::size_t maxTaskLists = 500;  // of a group; nobody keeps as many
constexpr std::size_t sizeOfPins = 12;     // of author and creator, whom a record needn't name

// Null when it is protected as its group is.
const char* wrongProtection(const data::Group& group, const IncomingKgxdMessage& message) {
  // Both directions are refused: a protected message in a plain group as well as a plain one in a
  // protected group. In a protected group the signature is a second condition.
  if (!group.isProtected())
    return message.isProtected ? " Received protected KGXD packet for non-protected " : nullptr;
  if (!message.isProtected) return " Received unprotected KGXD packet for ";
  return message.isSigned ? nullptr : " Received unsigned protected KGXD packet for ";
}

}  // namespace

// One datum and what applying it later needs. Entries of one message lie side by side and share
// storedId; prv_processNext tells by that when a message is finished. isMember is as it was on
// arrival.
struct GroupSyncReceiver::PendingMessage {
  Pin sender;
  std::uint32_t groupId;
  Datum datum;
  bool isMember;
  std::uint32_t storedId;
};

// The helpers are given core_, so core_ must stay declared ahead of them in the class: members are
// initialised in that order, not in the order of this list.
GroupSyncReceiver::GroupSyncReceiver(Neighbours neighbours, Options options)
    : core_(neighbours),
      options(std::move(options)),
      records(std::make_unique<RecordRules>(*this, core_)),
      membershipRecords(std::make_unique<MembershipRecords>(*this, core_)),
      memberInfo(std::make_unique<MemberInfoRecords>(*this, core_)),
      greetings(std::make_unique<Greetings>(*this, core_)),
      formerMembers(std::make_unique<FormerMembers>(*this, core_)) {}

// The scheduled batch captures a bare this and must not run once the receiver is gone.
GroupSyncReceiver::~GroupSyncReceiver() {
  if (nextBatch_) nextBatch_->cancel();
}

void GroupSyncReceiver::onMessageReceived(const data::Group& group, IncomingKgxdMessage message) {
  if (const char* refusal = wrongProtection(group, message)) {
    YUL_LOG(5) << logName << "::onMessageReceived: " << refusal << group;
    // Emptied instead of returning here, so that the refused message reaches the branch below that
    // deletes it from storage.
    message.datums.clear();
  }
  // No member's program sends more, so nobody could pass it on to who joins later.
  const auto refused = std::erase_if(message.datums, [](const Datum& datum) {
    // Judged datum by datum: one that is too big goes, the others of its message are still
    // applied.
    return serializedSize(datum) > maxDatumsSize + sizeOfPins;
  });
  if (refused)
    YUL_LOG(3) << logName << "::onMessageReceived: ignoring what is too big for " << group;
  // With no datum left, no entry would carry the stored id to prv_processNext, so the deletion has
  // to happen here.
  if (message.datums.empty()) {
    core_.db.deleteIncomingMessage(message.storedId);
    return;
  }
  YUL_LOG(6) << logName << "::onMessageReceived: Received message for " << group;
  for (auto& datum : message.datums) {
    pending_.push_back(
        {message.sender, group.id(), std::move(datum), message.isMember, message.storedId});
  }
  // The batch starts at the front, with older entries. If 20 wait and 3 arrive, 15 of the old ones
  // are handled now and 8 entries remain for later turns.
  prv_processMessages(batchSize);
}

// Looks from the back for the newest change that a member sent to this member's record. The
// distance to rend is its place counted from the front: an entry at index 4 gives 5, so the first
// five are handled, itself included. This may exceed the usual batch, and nothing ahead of it is
// skipped, which keeps the order.
bool GroupSyncReceiver::applyMembership(std::uint32_t groupId, const Pin& member) {
  const auto last = std::find_if(pending_.rbegin(), pending_.rend(), [&](const auto& entry) {
    const auto* change = std::get_if<RecordMessage>(&entry.datum);
    return change && entry.isMember && entry.groupId == groupId &&
           change->table == tables::groupMembers && change->record.key == member.text();
  });
  if (last == pending_.rend()) return false;
  prv_processMessages(std::distance(last, pending_.rend()));
  return true;
}

bool GroupSyncReceiver::isPending(std::uint32_t storedId) const {
  return std::ranges::find(pending_, storedId, &PendingMessage::storedId) != pending_.end();
}

// Clears only the queue; the stored messages are not touched here. A handler may cause this in the
// middle of a batch, which is why the batch loop tests for an empty queue each time.
void GroupSyncReceiver::erasePendingMessages(std::optional<std::uint32_t> groupId) {
  YUL_LOG(5) << logName << "::erasePendingMessages: "
             << (groupId ? "for groupId=" + std::to_string(*groupId)
                         : "erasing all pending messages");
  pending_.remove_if([&](const auto& entry) { return !groupId || entry.groupId == groupId; });
}

void GroupSyncReceiver::prv_processMessages(std::ptrdiff_t most) {
  YUL_LOG(6) << logName << "::prv_processMessages: start (" << pending_.size() << " remaining)";
  // This is also called directly, by a new message or by applyMembership, while a batch may be
  // scheduled. Without the cancel, two chains of batches would run side by side.
  if (nextBatch_) nextBatch_->cancel();
  std::set<std::uint32_t> begun;  // the ids of their messages
  // Noted before the transaction opens: if opening it throws, the front message still counts as
  // begun and is dropped below, so the next turn doesn't meet the same one again.
  if (!pending_.empty()) begun.insert(pending_.front().storedId);
  try {
    // Each write by itself would wait for the disk.
    yul::db::Transaction transaction(core_.db.database(), true);
    core::KeyManager::Batch changedKeys(core_.keyManager);
    for (; most > 0 && !pending_.empty(); --most) {
      begun.insert(pending_.front().storedId);
      prv_processNext();
    }
    // Has to precede the commit, so that changed keys and the records applied with them are kept
    // or lost together.
    changedKeys.write();
    transaction.commit();
  } catch (const yul::db::db_error& error) {
    // Nothing of this batch is stored but the messages themselves, which the next start applies.
    YUL_LOG(2) << logName << "::prv_processMessages: " << error.what();
    // Goes by message, not by datum. If a message of 20 fails at its tenth, the ten still queued
    // go too, as the first nine have been undone. Messages not yet begun stay and get their turn.
    pending_.remove_if([&](const auto& entry) { return begun.contains(entry.storedId); });
  }
  if (!pending_.empty()) {
    nextBatch_ = core_.loop.schedule([this] { prv_processMessages(batchSize); },
                                     "GroupSyncReceiver_processMessages", {});
  }
  YUL_LOG(6) << logName << "::prv_processMessages: end (" << pending_.size() << " remaining)";
}

void GroupSyncReceiver::prv_processNext() {
  static const std::string failure =
      std::string(logName) + "::prv_processMessages:  an inner message threw an exception";
  // Off the queue first: it may end its group, and all that waits for that.
  PendingMessage entry = std::move(pending_.front());
  pending_.pop_front();
  yul::guarded(failure, [&] { prv_handle(entry); });
  // An exception in a handler is held back by the guard, so a transaction that ended meanwhile
  // must be noticed here. Otherwise later datums would be written outside it. The throw ends the
  // batch in prv_processMessages.
  if (!core_.db.database().inTransaction()) throw yul::db::db_error("the transaction has ended");
  // The others of its message come next, unless they have gone with their group.
  if (pending_.empty() || pending_.front().storedId != entry.storedId)
    core_.db.deleteIncomingMessage(entry.storedId);
}

void GroupSyncReceiver::prv_handle(PendingMessage& entry) {
  Datum& datum = entry.datum;
  // Hellos come first because they are the one kind that is also acted on when a non-member sends
  // it. The next branch stops everything else from non-members, so the branches after it may take
  // the sender for a member.
  if (std::holds_alternative<HelloMessage>(datum)) {
    entry.isMember ? greetings->handleHelloMessage(entry.groupId, entry.sender)
                   : greetings->handleEarlyHello(entry.groupId, entry.sender);
  } else if (!entry.isMember) {
    prv_handleNonMember(entry);
  } else if (auto* change = std::get_if<RecordMessage>(&datum)) {
    // Table and record are moved out, so the datum is spent after this; the sender and the stored
    // id remain usable.
    records->handleRecordMessage({.groupId = entry.groupId,
                                  .table = std::move(change->table),
                                  .record = std::move(change->record),
                                  .sender = entry.sender,
                                  .messageId = entry.storedId});
  } else if (const auto* creation = std::get_if<CreateTableMessage>(&datum)) {
    prv_handleCreateTableMessage(creation->table, entry);
  } else if (const auto* request = std::get_if<MembersRequest>(&datum)) {
    prv_handleMembersRequest(request->members, entry);
  } else if (std::holds_alternative<PingMessage>(datum)) {
    YUL_LOG(5) << logName << " <Ping/> ignored (from " << entry.sender << ')';
  } else {
    YUL_LOG(6) << logName << " <AllDelivered/> ignored (from " << entry.sender << ')';
  }
}

// It may be a member of whom this device has never heard.
void GroupSyncReceiver::prv_handleNonMember(const PendingMessage& entry) {
  // Whatever the check answers, the datum is not queued again. The answer only decides whether the
  // line below is logged.
  const auto group = core_.db.readGroup(entry.groupId);
  if (group && core_.membership.checkMembership(entry.groupId, group->getServerGroupId(),
                                                core::MembershipManager::RequestReason::Member)) {
    return;
  }
  YUL_LOG(5) << logName
             << "::prv_processMessages: ignoring KGXD packet from non-member pin=" << entry.sender
             << " groupId=" << entry.groupId;
}

std::uint32_t GroupSyncReceiver::createTable(std::uint32_t groupId, const std::string& table) {
  // Counted for each group, and before the other tests, so an attempt that fails further down has
  // used up a place too.
  if (!newTables_.take(std::to_string(groupId))) {
    YUL_LOG(3) << logName << "::createTable: too many new tables in groupId=" << groupId;
    return 0;
  }
  if (table.starts_with(tables::lists)) {
    database::SharedDatabase::TableNames lists;
    core_.db.findTablesLike(groupId, tables::lists, lists);
    // With 499 lists one more is let through and makes 500; from then on each further one gets 0.
    if (lists.size() >= maxTaskLists) {
      YUL_LOG(3) << logName << "::createTable: too many task lists in groupId=" << groupId;
      return 0;
    }
  }
  return core_.db.createTable(groupId, table);
}

void GroupSyncReceiver::prv_handleCreateTableMessage(const std::string& table,
                                                     const PendingMessage& entry) {
  constexpr char operation[] = "::prv_handleCreateTableMessage: ";
  // Typing tables are dropped whatever isSharedTable says of them. The name comes from the sender,
  // hence the escaping in the log.
  if (const bool isTyping = table.starts_with(tables::typing); isTyping || !isSharedTable(table)) {
    YUL_LOG(6) << logName << operation << (isTyping ? " dropping IMT table=" : " dropping table=")
               << utils::escape(table);
    return;
  }
  YUL_LOG(5) << logName << " <CreateTable> groupId=" << entry.groupId
             << " table=" << printableName(table) << " from pin=" << entry.sender;
  if (table.starts_with(tables::messages) || table.starts_with(tables::contexts)) {
    // No test for an existing table is needed on this path, since the call fetches the
    // conversation or makes it.
    core_.conversations.getOrCreateConversation(entry.sender, table, entry.groupId);
  } else if (core_.db.tableExists(entry.groupId, table)) {
    YUL_LOG(6) << logName << " </CreateTable> ignored (already exists)";
    // Leaving before createTable means that a repeated announcement takes nothing from the group's
    // quota.
    return;
  } else if (!createTable(entry.groupId, table)) {
    YUL_LOG(2) << logName << operation << " </CreateTable> cannot create table";
    return;
  } else {
    YUL_LOG(6) << logName << operation << "created table groupId=" << entry.groupId
               << " tableName=" << utils::escape(table);
    // A task list needs its table first and is then announced to the tasks. If that fails, the
    // table just made is not removed here.
    if (table.starts_with(tables::lists) &&
        !core_.tasks.incoming->handleIncomingCreateTaskListMessage(entry.sender, table,
                                                                   entry.groupId)) {
      YUL_LOG(2) << logName << " </CreateTable> failed";
      return;
    }
  }
  YUL_LOG(6) << logName << " </CreateTable>";
}

void GroupSyncReceiver::prv_handleMembersRequest(const std::vector<utils::Member>& members,
                                                 const PendingMessage& entry) {
  // Read afresh, as the entry holds only the id and the group may have ended while it waited.
  const auto group = core_.db.readGroup(entry.groupId);
  if (!group) {
    YUL_LOG(2) << logName << "::prv_handleMembersRequest:  group not found id=" << entry.groupId;
    return;
  }
  YUL_LOG(5) << logName << "::prv_handleMembersRequest: " << *group;
  core_.groups.memberRecords->membersRequest(members, *group, entry.sender);
}

}  // namespace kgx::sync
