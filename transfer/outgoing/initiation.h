#pragma once

#include <map>

#include "transfer/common.h"
#include "transfer/exchange/blob.h"
#include "transfer/files/outgoing_file.h"
#include "transfer/images/image_processor.h"
#include "transfer/outgoing/outgoing_transfers.h"

namespace kmx::core::detail {

// How a file travels.
struct Mechanism {
  YUL_IM_VALUES(std::int32_t, Datagram, Chunked, Extended, Cloud);
};

// What a picture is first sent as.
struct SmallPicture : img::ImageProcessor::Picture {
  std::string bytes;
};

// One file to one conversation: what the transfers to its participants share.
struct OutgoingRequest {
  const OutgoingTransfers::File& file;
  const std::string description;
  const std::uint32_t messageId;  // on the wire
  const bool isMove;
  const bool sourceGoes;  // soon
  const bool isToSeveral;

  std::unique_ptr<yul::os::File> source = {};  // an upload takes it away
  std::optional<std::uint64_t> size = {};
  std::optional<AbortReason::type> failure = {};  // to open it
  std::map<const img::PictureRules*, std::shared_ptr<const SmallPicture>> smallPictures = {};
  std::optional<OutgoingFile::Copy> copy = {};  // once somebody gets the file in chunks

  // The first recipient's records settle these.
  bool isPicture = false;
  std::int64_t textMessageId = 0;
  std::optional<std::int64_t> group = {};
};

// Begins the transfer to one recipient, who has a PIN. Whatever goes wrong, it leaves a record and
// a message that say so.
class Initiation : public yul::Concern<FileTransferManager> {
 public:
  Initiation(FileTransferManager& owner, const FileTransferManager::Neighbours& core,
             OutgoingRequest& request, Conversation& conversation, const data::User& recipient);

  bool run();  // whether it has begun

 private:
  // initiation.cpp
  void prv_offer();
  bool prv_isOneTooMany() const;
  bool prv_isBlocked() const;
  void prv_sendDatagram();
  void prv_offerChunks();
  void prv_sendExtendedPicture();
  bool prv_offerExtendedPicture();
  std::optional<std::string> prv_makeLargeUri();
  bool prv_sendSmallPictureChunks(const OutgoingFile& file);
  void prv_sendThroughCloud();
  void prv_sendSmallCloud();
  Blob prv_makeOffer(Blob::Type::type type, std::uint64_t size) const;
  TransferrableFile::Facts prv_facts() const;
  OutgoingFile* prv_register(std::unique_ptr<OutgoingFile> file);
  void prv_abort(OutgoingFile& file);
  void prv_emitPictureSent() const;

  // mechanism.cpp
  void prv_choosePictureRules();
  img::ImageProcessor::Result::type prv_makeSmallPicture(const img::PictureRules& rules);
  void prv_chooseForPicture();
  void prv_chooseForFile();
  void prv_markAsPicture();

  // outgoing_records.cpp
  void prv_fail(AbortReason::type reason);  // before the commit or after
  bool prv_commit(RecordState::type state);
  bool prv_keepCopy(FileTransfer& record) const;
  PictureTransfer prv_storePicture(const FileTransfer& record) const;
  data::TextMessage prv_storeMessage(std::int64_t recordId) const;
  void prv_storePacketId() const;
  void prv_keepSmallPicture(const PictureTransfer& picture, bool leads) const;

  OutgoingRequest& request_;
  Conversation& conversation_;
  const data::User& recipient_;
  TransferIdentity identity_;  // the ids come with the commit
  std::string contentType_;
  Mechanism::type mechanism_ = Mechanism::Datagram;
  std::shared_ptr<const SmallPicture> small_;  // when it goes as a picture
  std::uint32_t fileId_ = 0;
  std::uint32_t packetId_ = 0;  // whose reports the message follows

  // For the records.
  std::optional<std::uint64_t> size_;
  std::optional<std::string> largeUri_;
  std::optional<AbortReason::type> failure_;
  bool isCommitted_ = false;  // or tried to
};

}  // namespace kmx::core::detail
