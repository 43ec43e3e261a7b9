/*
 * Decides whether a transfer fits a filter, and prints filters and record ids, leaving out members
 * that aren't set.
 */
#include "transfer/transfer_identity.h"

#include <ostream>
#include <utility>

namespace kmx::core {

bool TransferFilter::matches(const TransferIdentity& candidate) const {
  if (conversationId && conversationId != candidate.conversationId) return false;
  if (pin && pin != candidate.peer) return false;
  if (!transfer || transfer == RecordIdentifier::of(candidate)) return true;
  // A picture in group 5 gives {5, 5}, which == compares by picture id; a plain file gives {5, 0},
  // compared by recordId.
  return candidate.group &&
         transfer == RecordIdentifier{*candidate.group, candidate.pictureId ? *candidate.group : 0};
}

std::ostream& operator<<(std::ostream& out, const RecordIdentifier& id) {
  return id.pictureRecordId ? out << "pictureRecordId=" << id.pictureRecordId
                            : out << "recordId=" << id.recordId;
}

std::ostream& operator<<(std::ostream& out, const TransferFilter& filter) {
  const char* blank = "";
  const auto print = [&](const char* name, const auto& member) {
    // The first member printed turns blank into a space, which separates the later ones and tells
    // the end that the filter wasn't empty.
    if (member) out << std::exchange(blank, " ") << name << *member;
  };
  out << '[';
  print("conversationId=", filter.conversationId);
  print("pin=", filter.pin);
  print("", filter.transfer);
  return out << (*blank ? "]" : "any]");
}

}  // namespace kmx::core
