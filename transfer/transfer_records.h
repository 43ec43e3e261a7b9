#pragma once

#include <functional>

#include "store/messages/transfers/file_transfer.h"
#include "transfer/file_transfer_manager.h"

namespace kmx::data {
class Conversation;
class PictureTransfer;
class TextMessage;
}  // namespace kmx::data

namespace kmx::core {

// Names a transfer: a picture by its own id, since two files can belong to it.
struct RecordIdentifier {
  std::int64_t recordId = 0;
  std::int64_t pictureRecordId = 0;  // 0: no picture

  friend bool operator==(const RecordIdentifier& a, const RecordIdentifier& b) {
    return a.pictureRecordId == b.pictureRecordId &&
           (a.pictureRecordId || a.recordId == b.recordId);
  }
};

// Which transfers to end; members that aren't set match all.
struct TransferFilter {
  std::optional<std::int64_t> conversationId = {};
  std::optional<data::Pin> pin = {};
  std::optional<RecordIdentifier> transfer = {};
};
std::ostream& operator<<(std::ostream& out, const TransferFilter& filter);

// The records of transfers in both directions, what the user sees of them, and how they end early.
class TransferRecords : public yul::Concern<FileTransferManager> {
 public:
  using AbortReason = data::FileTransfer::AbortReason::type;

  using Concern::Concern;

  void applyUpdate(const data::FileTransfer::Changes& changes, std::int64_t pictureRecordId = 0);
  void publishNew(const data::FileTransfer& transfer, const data::PictureTransfer* picture,
                  data::Conversation& conversation, data::TextMessage* message);

  // Requests of the user interface.
  void fileTransferCancel(std::int64_t id);
  void pictureCancel(std::int64_t id);

  // Ends what matches, and removes the records that nothing refers to any more. Never inside a
  // database transaction.
  void cancelAndRemoveUnreferenced(AbortReason reason, const TransferFilter& filter,
                                   bool silent = false);
};

}  // namespace kmx::core
