#pragma once

#include <cstdint>
#include <iosfwd>
#include <optional>

#include "runtime/pin/pin.h"

namespace kmx::core {

// The records that a running transfer belongs to.
struct TransferIdentity {
  std::int64_t recordId = 0;
  std::int64_t pictureId = 0;              // 0: a plain file
  std::optional<std::int64_t> group = {};  // of a send to several: the first file, or picture
  yul::pin::Pin peer = {};
  std::int64_t conversationId = 0;
};

// Names a transfer: a picture by its own id, since two files can belong to it.
struct RecordIdentifier {
  static RecordIdentifier of(const TransferIdentity& transfer) {
    return {transfer.recordId, transfer.pictureId};
  }
  // Unlike ==, this finds a picture's file by its record too.
  bool matches(const TransferIdentity& transfer) const {
    return pictureRecordId ? pictureRecordId == transfer.pictureId : recordId == transfer.recordId;
  }
  friend bool operator==(const RecordIdentifier& a, const RecordIdentifier& b) {
    return a.pictureRecordId == b.pictureRecordId &&
           (a.pictureRecordId || a.recordId == b.recordId);
  }

  std::int64_t recordId = 0;
  std::int64_t pictureRecordId = 0;  // 0: no picture
};

// Which transfers to end; members that aren't set match all.
struct TransferFilter {
  bool matches(const TransferIdentity& candidate) const;

  std::optional<std::int64_t> conversationId = {};
  std::optional<yul::pin::Pin> pin = {};
  std::optional<RecordIdentifier> transfer = {};  // stands for its group too
};

std::ostream& operator<<(std::ostream& out, const RecordIdentifier& id);
std::ostream& operator<<(std::ostream& out, const TransferFilter& filter);

}  // namespace kmx::core
