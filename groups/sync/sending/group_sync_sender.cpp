/*
 * Turns changes to a group into sync queues, which store them and send them on, and builds the
 * empty messages that carry them. The one-step calls follow the same path: get a queue, fill it,
 * add destinations, set its flags or options, and call process() last. Messages are signed only or
 * also encrypted, depending on the group, and the protected ones draw on one counter shared by the
 * whole sender. Errors of type sync::exception are logged in the one-step calls, but reach those
 * who ask for a queue or a message themselves.
 */
#include "groups/sync/sending/group_sync_sender.h"

#include "groups/common/profile.h"
#include "groups/common/text.h"
#include "groups/core/host/core.h"
#include "groups/storage/database_manager.h"
#include "groups/sync/errors.h"
#include "groups/sync/keys/key_manager.h"
#include "groups/sync/relay/persisted_hvx_connection.h"
#include "groups/sync/sending/member_requests.h"
#include "groups/sync/sending/table_transfer.h"
#include "groups/sync/wire/kgxd_message.h"
#include "runtime/guarded.h"
#include "runtime/log/log.h"
#include "security/crypto_error.h"

namespace kgx::sync {

namespace {

using namespace msg::kgxd;

// The signer holds a reference to the key manager, which therefore has to outlive the message. The
// group id is copied.
std::unique_ptr<OutgoingKgxdMessage> unprotected(core::KeyManager& keys, std::uint32_t groupId,
                                                 const std::string& uniqueName) {
  return std::make_unique<OutgoingUnprotectedKgxdMessage>(
      uniqueName, [&keys, groupId](auto data) { return keys.signUnprotected(groupId, data); });
}

}  // namespace

// core_ is declared before both helpers and so is ready when they receive it. *this isn't complete
// yet: while TableTransfer is built, memberRequests is still unset.
GroupSyncSender::GroupSyncSender(Neighbours neighbours)
    : core_(neighbours),
      tableTransfer(std::make_unique<TableTransfer>(*this, core_)),
      memberRequests(std::make_unique<MemberRequests>(*this, core_)) {}

// Defined here, where both helper types are complete; the header just declares them, and
// unique_ptr can't delete an incomplete type.
GroupSyncSender::~GroupSyncSender() = default;

SyncQueue GroupSyncSender::createSyncQueue(const data::Group& group) {
  return SyncQueue({.profile = core_.profile,
                    .db = core_.db,
                    .core = core_.core,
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
  // This check and the one above belong to the lookup by id. The overload that takes a Group makes
  // neither, so its callers answer for the group and the profile.
  if (core_.profile.pin == Pin()) {
    YUL_LOG(2) << SyncQueue::logName << "::SyncQueue initialized with zero pin";
    throw exception("Valid pin required");
  }
  return createSyncQueue(*group);
}

// The try covers the whole body, so a group that can't be read also ends as false. With
// To::Nobody, process() still runs, without added destinations. True means that no exception came,
// not that anybody has received the record.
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
  YUL_LOG(6) << logName << "::createTable: Cannot create table " << table;
  return false;
}

// A crypto_error, for instance from loading the key, becomes a sync::exception, the one type that
// callers such as sendHelloMessage() catch. The signer captures this, so the message must not
// outlive the sender.
std::unique_ptr<OutgoingKgxdMessage> GroupSyncSender::createMessage(const data::Group& group) try {
  if (!group.isProtected()) return unprotected(core_.keyManager, group.id(), group.uniqueName());
  return std::make_unique<OutgoingProtectedKgxdMessage>(
      group.uniqueName(),
      OutgoingProtectedKgxdMessage::Protection{.crypto = core_.crypto,
                                               .localPin = core_.profile.pin,
                                               .counter = messageCounter_,
                                               .groupKey = core_.keyManager.loadSymmetricKey(group),
                                               .signer = [this](auto prefix, auto data) {
                                                 return core_.keyManager.sign(prefix, data);
                                               }});
} catch (const yul::crypto::crypto_error& error) {
  throw exception(error.what());
}

std::unique_ptr<OutgoingKgxdMessage> GroupSyncSender::createMessage(bool isProtected,
                                                                    const std::string& uniqueName) {
  // No group is known here, so the signer is given id 0. The protected form below leaves out the
  // group key and the signer.
  if (!isProtected) return unprotected(core_.keyManager, 0, uniqueName);
  return std::make_unique<OutgoingProtectedKgxdMessage>(
      uniqueName,
      OutgoingProtectedKgxdMessage::Protection{core_.crypto, core_.profile.pin, messageCounter_});
}

void GroupSyncSender::sendHelloMessage(const data::Group& group, const Pin& member) try {
  YUL_LOG(5) << logName << "::sendHelloMessage: pin=" << member << ' ' << group;
  auto queue = createSyncQueue(group);
  queue.addDestination(member);
  queue.hello = true;
  queue.process();
} catch (const exception& error) {
  YUL_LOG(2) << logName << "::sendHelloMessage: " << error.what();
}

void GroupSyncSender::sendPingMessages(std::uint64_t minimumInterval) {
  constexpr char operation[] = "::sendPingMessages: ";
  std::string last;
  core_.db.getSpecialRecord(special_records::lastPing, last);
  const std::uint64_t now = utils::nowMs();
  // With now at 10000, the last ping at 4000 and a minimum of 9000, 6000 ms have passed and 3000
  // are left, so it returns. Without a readable last time 0 is used, which makes the ping due. A
  // last time later than now wraps round to a huge difference and counts as due too.
  if (const auto since = now - utils::toNumberOr<std::uint64_t>(last, 0); since < minimumInterval) {
    YUL_LOG(5) << logName << operation << "skipping ping for " << minimumInterval - since << " ms";
    return;
  }
  // Stored before the groups are read, so a failed lookup also waits for the next interval. Pings
  // left from the last round are dropped, and the subtype set below is how they are found.
  core_.db.setSpecialRecord(special_records::lastPing, std::to_string(now));
  core_.kgxd.removeMessages(unsent::ping);

  std::vector<data::Group> groups;
  if (!core_.db.readGroups(groups)) {
    YUL_LOG(2) << logName << operation << "failed to look up groups";
    return;
  }
  for (const auto& group : groups) {
    if (group.availability()) continue;
    YUL_LOG(5) << logName << operation << "for " << group;
    yul::guarded(std::string(logName) + "::sendPingMessages", [&] {
      auto queue = createSyncQueue(group);
      queue.addAllMembers();
      queue.sendOptions = {.noDeliveryConfirmation = true, .subtype = unsent::ping};
      queue.ping = true;
      queue.process();
    });
  }
}

}  // namespace kgx::sync
