#pragma once

#include "ports/relay/envelope.h"
#include "runtime/os/unlinker.h"
#include "store/messages/texts/ephemeral_meta_data.h"
#include "store/messages/texts/text_message.h"
#include "transfer/common.h"
#include "transfer/exchange/blob.h"
#include "transfer/files/incoming_file.h"

namespace kmx::core::detail {

// One offer on its way into its chat: a Datagram, which holds the file, a Request, which chunks
// follow, or a Cloud blob. It is recorded and shown first, also when it is refused right after.
class Arrival : public yul::Concern<FileTransferManager> {
 public:
  Arrival(FileTransferManager& owner, const FileTransferManager::Neighbours& core,
          const EnvelopeIn& envelope, const Received& received, data::User& sender);

  void take();  // throws hvx::not_delivered for a blocked chat
  bool isStored() const { return isStored_; }

 private:
  // What a Request offers: pictures of old clients come in chunks when the user accepts them, with
  // their small form inside or without; the small form of an extended one follows unasked.
  struct RequestKind {
    YUL_IM_VALUES(std::int32_t, Invalid, FileChunked, PictureChunkedSmall, PictureChunkedBoth,
                  PictureExtendedSmall, PictureExtendedBoth);
  };

  // arrival.cpp. The steps between finding the conversation and publishing throw db_error.
  bool prv_findConversationForInbound();
  FileTransfer prv_create(FileTransfer::New fields) const;
  FileTransfer prv_createAtFinalPath(FileTransfer::New fields, const char* failure) const;
  FileTransfer prv_createWithContent();
  std::optional<std::string> prv_suggestedReceivePath() const;
  void prv_storeMessage();
  void prv_publish();
  bool prv_write(const FileTransfer& record) const;
  TransferIdentity prv_identity() const;
  IncomingFile* prv_register(IncomingFile::Mode mode) const;

  void prv_receiveDatagram();
  void prv_receiveCloud();
  void prv_storeCloud();

  // requests.cpp
  void prv_receiveRequest();
  RequestKind::type prv_kindOf(const std::optional<std::string>& largeUri) const;
  void prv_storeRequest(RequestKind::type kind, const std::optional<std::string>& largeUri);
  std::optional<AbortReason::type> prv_refusal(RequestKind::type kind) const;
  void prv_expectChunks(RequestKind::type kind);
  static bool prv_isExtended(RequestKind::type kind) {
    return kind == RequestKind::PictureExtendedSmall || kind == RequestKind::PictureExtendedBoth;
  }
  bool prv_isUnasked(RequestKind::type kind) const { return isAutomatic_ || prv_isExtended(kind); }

  const EnvelopeIn& envelope_;
  const Received& received_;
  const Blob& blob_;
  const TransferKey key_;
  data::User& sender_;
  const std::uint32_t size_;  // as announced
  const bool isPicture_;
  const bool isAutomatic_;  // another kind of file that the user isn't asked about
  std::optional<std::string> description_;

  std::optional<Conversation> conversation_;
  std::unique_ptr<data::Participant> author_;
  std::optional<FileTransfer> record_;  // of two, the one whose content is still to come
  std::optional<PictureTransfer> picture_;
  std::optional<data::TextMessage> message_;
  std::unique_ptr<data::EphemeralMetaData> metaData_;
  std::optional<yul::os::Unlinker> content_;  // a file that goes if its record is rolled back
  bool isStored_ = false;
};

}  // namespace kmx::core::detail
