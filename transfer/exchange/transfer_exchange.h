#pragma once

#include <map>

#include "ports/relay/message.h"
#include "transfer/exchange/chunk_queue.h"
#include "transfer/file_transfer_manager.h"
#include "transfer/files/incoming_file.h"
#include "transfer/files/outgoing_file.h"

namespace kmx::core {

// The talk between both ends of a transfer over the relay, after the offer. It owns the files that
// are on their way; whatever is handed one may end it, and then it is gone.
//
//   sender      Request                   Chunk, Chunk …
//   receiver             RequestAccepted                  DatagramReceived
//
// The receiver may answer RequestDeclined; RequestCancelled and Error end it from either side.
class TransferExchange : public yul::Concern<FileTransferManager> {
 public:
  using IncomingFile = detail::IncomingFile;
  using OutgoingFile = detail::OutgoingFile;
  using Received = detail::Received;
  using Key = detail::TransferKey;
  using Reason = data::FileTransfer::AbortReason::type;

  TransferExchange(FileTransferManager& owner, const FileTransferManager::Neighbours& core);

  // Enter a new file, and give it the time of an offer. When its key is taken, its record is
  // aborted and the answer is null; an incoming one takes the older one with it.
  IncomingFile* registerIncoming(std::unique_ptr<IncomingFile> file);
  OutgoingFile* registerOutgoing(std::unique_ptr<OutgoingFile> file);
  OutgoingFile::Staging staging() const;

  // Null when there is none.
  IncomingFile* incoming(const Key& key) const;
  OutgoingFile* outgoing(const Key& key) const;
  IncomingFile* incoming(const RecordIdentifier& id) const;
  OutgoingFile* outgoing(const RecordIdentifier& id) const;

  // A file that is sent counts once, however many get it.
  std::size_t countMoving() const;
  std::size_t countOffersReceived() const;  // that wait for the user
  std::size_t countOffersSent() const;
  std::size_t countUnaskedFrom(const yul::pin::Pin& peer) const;

  // To a path of the user's, or to the one that the core has for the record.
  void acceptTo(IncomingFile& file, const std::string& path);
  void acceptToFinalPath(IncomingFile& file, bool tellSender,
                         std::optional<std::uint64_t> finalSize = {});
  void acceptOutgoing(OutgoingFile& file);

  void finish(OutgoingFile& file);  // the peer has it
  // These end a transfer; with a code the peer is told.
  void abort(IncomingFile& file, Reason reason, std::optional<detail::ErrorCode::type> code = {});
  void abort(OutgoingFile& file, Reason reason, std::optional<detail::ErrorCode::type> code = {});
  bool cancel(const RecordIdentifier& id);  // false when there is none
  // Tells the peers, and leaves the records of what it appends to the caller.
  void stopAll(const TransferFilter& filter, std::vector<TransferIdentity>& stopped);
  void forgetAll();  // without a word

  void receiveRequestAccepted(const Received& received);
  void receiveRequestDeclined(const Received& received);
  void receiveChunk(const Received& received);
  void receiveDatagramReceived(const Received& received);
  void receiveEnd(const Received& received);  // RequestCancelled, Error

  // Whether the report was on a chunk; then the next ones go out.
  bool processDeliveryInfo(const yul::hvx::DeliveryInfo& info);

 private:
  // transfer_exchange.cpp
  void prv_acceptIncoming(IncomingFile& file, detail::Destination destination,
                          const DirectoryWhitelist& whitelist, bool tellSender,
                          std::optional<std::uint64_t> finalSize);
  void prv_acceptDatagram(IncomingFile& file, const std::string& path);
  Reason prv_tellCancelled(const IncomingFile& file);
  Reason prv_tellCancelled(const OutgoingFile& file);
  template <class File>
  void prv_startTimeout(File& file, std::chrono::milliseconds delay);
  void prv_remove(const IncomingFile& file);
  void prv_remove(const OutgoingFile& file);

  // chunks.cpp
  std::size_t prv_window() const;
  void prv_sendChunks(OutgoingFile& file, std::size_t window);
  bool prv_sendNextChunk(OutgoingFile& file);
  void prv_onChunkLost(OutgoingFile& file, const yul::hvx::DeliveryInfo& info);
  void prv_writeEarlyChunks(const Key& key);
  void prv_writeChunk(IncomingFile& file, const detail::Blob& chunk);
  bool prv_hasValidSlice(const IncomingFile& file, const detail::Blob& chunk) const;

  detail::ChunkQueue earlyChunks_;
  std::map<Key, std::unique_ptr<IncomingFile>> incoming_;
  std::map<Key, std::unique_ptr<OutgoingFile>> outgoing_;
};

}  // namespace kmx::core
