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
  enum class To { Nobody, AllMembers };
  struct Neighbours {
    yul::io::AsyncLoop& loop;
    const core::Profile& profile;
    database::DatabaseManager& db;
    const yul::crypto::KpCrypto& crypto;
    core::Core& hub;
    core::KeyManager& keyManager;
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

  // Who answers with its records.
  void sendHelloMessage(const data::Group& group, const Pin& member);
  void sendPingMessages(std::uint64_t minimumInterval);  // milliseconds; to all groups

 private:
  const Neighbours core_;

 public:
  const std::unique_ptr<TableTransfer> tableTransfer;    // all that a new member needs
  const std::unique_ptr<MemberRequests> memberRequests;  // for those whom this device misses
};

}  // namespace kgx::sync
