#include "transfer/transfer_records.h"

#include "ports/ui/list_message.h"
#include "ports/ui/list_types.h"
#include "runtime/unbuilt.h"
#include "store/master_db.h"
#include "store/messages/transfers/picture_transfer.h"

namespace kmx::core {

namespace {
constexpr std::string_view className = "kmx::core::FileTransferManager";
}

std::ostream& operator<<(std::ostream& out, const TransferFilter& filter) {
  out << '[';
  if (filter.conversationId) out << " conversationId=" << *filter.conversationId;
  if (filter.pin) out << " pin=" << *filter.pin;
  if (const auto& id = filter.transfer) {
    id->pictureRecordId ? out << " pictureRecordId=" << id->pictureRecordId
                        : out << " recordId=" << id->recordId;
  }
  return out << " ]";
}

void TransferRecords::applyUpdate(const data::FileTransfer::Changes&, std::int64_t) {
  yul::unbuilt("kmx::core::TransferRecords::applyUpdate");
}

void TransferRecords::publishNew(const data::FileTransfer&, const data::PictureTransfer*,
                                 data::Conversation&, data::TextMessage*) {
  yul::unbuilt("kmx::core::TransferRecords::publishNew");
}

void TransferRecords::fileTransferCancel(std::int64_t) {
  yul::unbuilt("kmx::core::TransferRecords::fileTransferCancel");
}

void TransferRecords::pictureCancel(std::int64_t) {
  yul::unbuilt("kmx::core::TransferRecords::pictureCancel");
}

void TransferRecords::cancelAndRemoveUnreferenced(AbortReason reason, const TransferFilter& filter,
                                                  bool silent) {
  YUL_LOG(5) << className << ": Cancelling all file and picture transfers matching " << filter
             << " with reason=" << reason
             << ", then removing all unreferenced terminated transfers matching the same filter";
  if (core_.db.database().inTransaction()) {
    YUL_LOG(2) << className
               << ": Logic error: cancelAndRemoveUnreferenced() called within a database "
                  "transaction!";
    return;
  }
  // No transfer runs yet: OutgoingTransfers and IncomingTransfers aren't built.
  const auto [fileId, pictureId] = filter.transfer.value_or(RecordIdentifier{});
  const auto ifSet = [](std::int64_t id) { return id ? std::optional(id) : std::nullopt; };
  const auto& directory = owner_.options.autoReceive.directory;
  std::vector<std::int64_t> files, pictures;
  std::vector<data::UserUri> users;
  data::FileTransfer::removeIfCompleted(core_.db, files, users, directory, ifSet(fileId),
                                        filter.pin, filter.conversationId);
  data::PictureTransfer::removeIfCompleted(core_.db, pictures, users, directory, ifSet(pictureId),
                                           filter.pin, filter.conversationId);
  YUL_LOG(5) << className << ": Removed " << files.size() << " file transfer(s) and "
             << pictures.size() << " picture transfer(s)";
  if (silent) return;
  constexpr auto remove = kmxds::ListMessage::listRemove;
  kmxds::sendKeys(core_.ui, remove, kmxds::list::fileTransfer, "id", files);
  kmxds::sendKeys(core_.ui, remove, kmxds::list::picture, "id", pictures);
  kmxds::sendKeys(core_.ui, remove, kmxds::list::user, "uri", users);
}

}  // namespace kmx::core
