#pragma once

#include "ports/relay/yul_im_sender.h"
#include "transfer/exchange/blob.h"
#include "transfer/outgoing/outgoing_transfers.h"

namespace kmx::data {
class User;
}

namespace kmx::core {

// Sends the messages of transfers, protected as their conversation or their transfer is. Where a
// number is answered, it is the id of the packet, or 0 when none has left.
class BlobSender : public yul::Concern<FileTransferManager> {
 public:
  using Blob = detail::Blob;
  using File = detail::TransferrableFile;

  using Concern::Concern;

  // What begins a transfer. These fill in the conversation's id and the user's name.
  std::uint32_t sendFileTransferBlob(Blob& blob, const data::User& to,
                                     data::Conversation& conversation,
                                     const std::optional<OutgoingTransfers::Ephemeral>& ephemeral);
  std::uint32_t sendBlobToPin(Blob& blob, const yul::pin::Pin& to,
                              data::Conversation& conversation);

  std::uint32_t sendChunk(const File& file, const Blob& chunk);

  // Answers within a transfer. Each is sent once.
  bool respond(const File& file, Blob::Type::type type);
  void respondWithIndicator(const File& file, Blob::Type::type type,
                            detail::Indicator::type indicator, std::uint64_t fileSize = 0);
  void sendError(const File& file, detail::ErrorCode::type code);

  // Answers to what has no transfer here.
  void sendErrorTo(const detail::Received& received, detail::ErrorCode::type code);
  void respondUnknownTransfer(const detail::Received& received);

 private:
  bool prv_mayBeTimed(const data::User& to, const data::Conversation& conversation) const;
  std::uint32_t prv_sendInConversation(Blob& blob, const yul::yul_im::RecipientAddress& to,
                                       data::Conversation& conversation,
                                       const OutgoingTransfers::Ephemeral* ephemeral);
  std::uint32_t prv_sendBlobProtected(const Blob& blob, const yul::pin::Pin& to, bool isProtected,
                                      std::int64_t conversationId);
  std::optional<hvx::ProtectionContext> prv_protectionFor(const yul::pin::Pin& to,
                                                          std::int64_t conversationId);
  bool prv_respond(const File& file, const Blob& blob);
};

}  // namespace kmx::core
