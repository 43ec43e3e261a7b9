#pragma once

#include <cstdint>
#include <iosfwd>
#include <string>
#include <vector>

#include "groups/common/pin_set.h"
#include "groups/forward.h"
#include "groups/storage/records/group.h"
#include "groups/storage/records/record.h"
#include "groups/sync/errors.h"
#include "groups/sync/relay/send_options.h"

namespace kgx::sync {

enum class OpType : std::uint32_t {
  Update = 1,  // store it, new or changed, and send it
  Delete = 2,
  Send = 3,  // as it is, without storing it
};
std::ostream& operator<<(std::ostream& out, OpType operation);

// The one way by which this device changes a group's records:
//
//   auto queue = syncSender.createSyncQueue(group);
//   queue.add(tables::admin, Record(keys::groupName, name));
//   queue.addKey(tables::admin, keys::allowAnyoneInvite);
//   queue.addAllMembers();
//   queue.process();
//
// Without destinations nothing is sent, and records of local tables never are.
class SyncQueue {
 public:
  static constexpr char logName[] = "KGX::sync::SyncQueue";
  struct Neighbours {
    const core::Profile& profile;
    database::DatabaseManager& db;
    core::Core& core;
    core::KeyManager& keyManager;
    GroupSyncSender& syncSender;
  };

  SyncQueue(Neighbours neighbours, data::Group group)
      : core_(neighbours), group_(std::move(group)) {}

  // A record without a time gets that of the processing, and a later one than the stored has.
  void add(std::string table, database::Record record, OpType operation = OpType::Update);
  void addKey(std::string table, std::string key);  // its deletion
  void addCreateTable(std::string table, bool createLocally);
  bool isEmpty() const { return !hello && !ping && tables_.empty() && records_.empty(); }

  void addDestination(const Pin& member) { destinations.add(member); }
  void addAllMembers();  // but the user, in place of the destinations; throws sync::exception

  // Stores all or nothing, within the transaction that is open, if there is one; then sends. The
  // queue can be filled again. Throws sync::exception.
  void process();

  utils::PinSet destinations;
  hvx::SendOptions sendOptions;
  bool hello = false;
  bool ping = false;

 private:
  struct Queued {
    bool isSendable() const;

    std::string table;
    database::Record record;
    OpType operation;
    bool skipped = false;  // the deletion of what isn't there
  };
  struct NewTable {
    std::string name;
    bool createLocally;
  };

  std::uint32_t prv_findOrCreateTable(const std::string& table);
  std::uint64_t prv_timeOfChange(std::uint32_t tableId, const std::string& key, std::uint64_t now);
  void prv_update(Queued& queued, std::uint64_t now);
  bool prv_delete(Queued& queued, std::uint64_t now);
  void prv_sendRecordMessages(bool allDelivered);

  friend std::ostream& operator<<(std::ostream& out, const SyncQueue& queue);

  const Neighbours core_;
  const data::Group group_;
  std::vector<NewTable> tables_;
  std::vector<Queued> records_;
};

}  // namespace kgx::sync
