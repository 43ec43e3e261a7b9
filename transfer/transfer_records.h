#pragma once

#include <map>

#include "runtime/io/clock.h"
#include "store/messages/transfers/file_transfer.h"
#include "transfer/file_transfer_manager.h"
#include "transfer/transfer_identity.h"

namespace kmx::data {
class Conversation;
class PictureTransfer;
class TextMessage;
}  // namespace kmx::data

namespace kmx::core {

// The records of transfers in both directions, what the user sees of them, and how they end early.
class TransferRecords : public yul::Concern<FileTransferManager> {
 public:
  using AbortReason = data::FileTransfer::AbortReason::type;

  using Concern::Concern;

  // These write a change and show it, as one of the picture if the file belongs to one. What can't
  // be written isn't shown.
  void applyUpdate(const TransferIdentity& transfer, data::FileTransfer::Changes changes);
  void abort(const TransferIdentity& transfer, AbortReason reason);

  // After the commit. The picture and the message may be null.
  void publishNew(const data::FileTransfer& transfer, const data::PictureTransfer* picture,
                  data::Conversation& conversation, data::TextMessage* message);
  void publishPicture(const data::PictureTransfer& picture);
  // Tells analytics of a file that comes or goes.
  void emitMessage(const data::FileTransfer& transfer, const data::Conversation& conversation,
                   const std::string& fileName, const std::optional<std::string>& description);

  // Requests of the user interface.
  void fileTransferCancel(std::int64_t id) { prv_cancel({.recordId = id}); }
  void pictureCancel(std::int64_t id) { prv_cancel({.pictureRecordId = id}); }

  // Ends what matches, and removes the records that nothing refers to any more. Never inside a
  // database transaction.
  void cancelAndRemoveUnreferenced(AbortReason reason, const TransferFilter& filter,
                                   bool silent = false);

 private:
  bool prv_store(data::FileTransfer::Changes& changes);
  void prv_cancel(const RecordIdentifier& id);
  void prv_publishCancelled(const TransferIdentity& transfer);

  struct Progress {
    yul::io::Clock::time_point stored = {};
    std::uint64_t bytes = 0;
  };
  std::map<std::int64_t, Progress> progress_;  // by record
};

}  // namespace kmx::core
