#pragma once

#include <string>
#include <string_view>

#include "groups/forward.h"
#include "groups/sync/receiving/group_sync_receiver.h"

namespace kgx::sync {

// What is done with the records of some tables.
struct RecordKind {
  struct Context {
    const GroupSyncReceiver::Neighbours& core;
    GroupSyncReceiver& receiver;
  };
  enum When {
    InsteadOfStoring,
    IfApplied,  // after it was stored or deleted
    Always,     // also when the stored one has won
  };

  std::string_view tablePrefix;
  When when;
  bool (*handle)(const Context& context, const ReceivedRecord& in);  // false is only logged
};

const RecordKind* findRecordKind(std::string_view table);  // null: its records are only stored

// Whether members may write to a table at all.
bool isSharedTable(std::string_view table);
// For the log: without the name of a conversation or list.
std::string printableName(std::string_view table);

}  // namespace kgx::sync
