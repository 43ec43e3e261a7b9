#include "groups/sync/sending/group_sync_sender.h"

#include "groups/core/host/core.h"
#include "groups/core/host/profile.h"
#include "groups/storage/database_manager.h"
#include "groups/sync/errors.h"
#include "groups/sync/keys/key_manager.h"
#include "groups/sync/sending/member_requests.h"
#include "groups/sync/sending/table_transfer.h"
#include "runtime/log/log.h"
#include "runtime/unbuilt.h"

namespace kgx::sync {

namespace {

constexpr char logName[] = "KGX::sync::GroupSyncSender";

}  // namespace

GroupSyncSender::GroupSyncSender(Neighbours neighbours)
    : core_(neighbours),
      tableTransfer(std::make_unique<TableTransfer>(*this, core_)),
      memberRequests(std::make_unique<MemberRequests>(*this, core_)) {}

GroupSyncSender::~GroupSyncSender() = default;

SyncQueue GroupSyncSender::createSyncQueue(const data::Group& group) {
  return SyncQueue({.profile = core_.profile,
                    .db = core_.db,
                    .hub = core_.hub,
                    .keyManager = core_.keyManager,
                    .syncSender = *this},
                   group);
}

SyncQueue GroupSyncSender::createSyncQueue(std::uint32_t groupId) {
  const auto group = core_.db.readGroup(groupId);
  if (!group) {
    YUL_LOG(2) << SyncQueue::logName << "::SyncQueue cannot read group " << groupId;
    throw exception("Cannot get group");
  }
  if (core_.profile.pin == Pin()) {
    YUL_LOG(2) << SyncQueue::logName << "::SyncQueue initialized with zero pin";
    throw exception("Valid pin required");
  }
  return createSyncQueue(*group);
}

bool GroupSyncSender::processRecord(std::uint32_t groupId, const std::string& table,
                                    database::Record record, OpType operation, To to) try {
  auto queue = createSyncQueue(groupId);
  queue.add(table, std::move(record), operation);
  if (to == To::AllMembers) queue.addAllMembers();
  queue.process();
  return true;
} catch (const exception& error) {
  YUL_LOG(2) << logName << "::prv_processRecord Cannot process record: " << error.what();
  return false;
}

bool GroupSyncSender::createTable(std::uint32_t groupId, const std::string& table, To to) try {
  auto queue = createSyncQueue(groupId);
  queue.addCreateTable(table, true);
  if (to == To::AllMembers) queue.addAllMembers();
  queue.process();
  return true;
} catch (const exception& error) {
  YUL_LOG(2) << logName << "::createTable: Cannot create table: " << error.what();
  return false;
}

void GroupSyncSender::sendHelloMessage(const data::Group& group, const Pin& member) {
  yul::unbuilt("kgx::sync::GroupSyncSender::sendHelloMessage", group, member, core_);
}

void GroupSyncSender::sendPingMessages(std::uint64_t minimumInterval) {
  yul::unbuilt("kgx::sync::GroupSyncSender::sendPingMessages", minimumInterval);
}

}  // namespace kgx::sync
