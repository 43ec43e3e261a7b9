#pragma once

#include <cstdint>
#include <string>

#include "groups/forward.h"
#include "groups/storage/records/record.h"

namespace kgx::sync {

// What became of a member's record here.
enum class RecordOperation {
  Created = 0,
  Updated = 1,
  Deleted = 2,
  UpdateIgnored = 4,
  DeleteIgnored = 5
};

// A record that a member has sent, as the manager of its kind gets it.
struct ReceivedRecord {
  bool isDeletion() const { return !record.text() && !record.bytes(); }
  bool isIgnored() const { return operation >= RecordOperation::UpdateIgnored; }

  std::uint32_t groupId;
  std::string table;
  database::Record record;
  Pin sender;               // needn't be its author: members pass on each other's
  std::uint32_t messageId;  // of the relay
  // Of the kinds that are stored before they are handled.
  RecordOperation operation = RecordOperation::Created;
  bool tableCreated = false;  // for this record
};

}  // namespace kgx::sync
