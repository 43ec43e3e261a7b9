#pragma once

#include <cstdint>
#include <memory>
#include <string>

#include "groups/forward.h"
#include "groups/storage/records/record.h"
#include "groups/sync/sending/sync_queue.h"

namespace kgx::sync {

class MemberRequests;
class TableTransfer;

// Makes the changes of this device to a group's records: stores them and sends them to the members.
class GroupSyncSender {
 public:
  static constexpr char logName[] = "KGX::sync::GroupSyncSender";
  enum class To { Nobody, AllMembers };
  struct Neighbours {
    yul::io::AsyncLoop& loop;
    const core::Profile& profile;
    database::DatabaseManager& db;
    const yul::crypto::KpCrypto& crypto;
    core::Core& core;
    core::KeyManager& keyManager;
    hvx::PersistedHVXConnection& kgxd;
  };

  explicit GroupSyncSender(Neighbours neighbours);
  ~GroupSyncSender();
  GroupSyncSender(const GroupSyncSender&) = delete;
  GroupSyncSender& operator=(const GroupSyncSender&) = delete;

  // For several changes, or other destinations than all. The second throws sync::exception.
  SyncQueue createSyncQueue(const data::Group& group);
  SyncQueue createSyncQueue(std::uint32_t groupId);

  // For one. A failure is logged.
  bool processRecord(std::uint32_t groupId, const std::string& table, database::Record record,
                     OpType operation, To to);
  bool createTable(std::uint32_t groupId, const std::string& table, To to);

  // An empty message, protected as the group is; throws sync::exception.
  std::unique_ptr<msg::kgxd::OutgoingKgxdMessage> createMessage(const data::Group& group);
  // For a group whose keys aren't here.
  std::unique_ptr<msg::kgxd::OutgoingKgxdMessage> createMessage(bool isProtected,
                                                                const std::string& uniqueName);

  // Who answers with its records.
  void sendHelloMessage(const data::Group& group, const Pin& member);
  void sendPingMessages(std::uint64_t minimumInterval);  // milliseconds; to all groups

 private:
  const Neighbours core_;
  std::uint32_t messageCounter_ = 1;  // of encrypted messages

 public:
  const std::unique_ptr<TableTransfer> tableTransfer;    // all that a new member needs
  const std::unique_ptr<MemberRequests> memberRequests;  // for those whom this device misses
};

}  // namespace kgx::sync
