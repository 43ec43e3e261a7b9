#pragma once

#include <stdexcept>
#include <vector>

#include "store/messages/transfers/file_transfer.h"
#include "transfer/files/transferrable_file.h"

namespace kmx::img {
class ImageProcessor;
}

namespace kmx::core::detail {

// The sending end: reads chunks from a copy of its own, so that the user may do as he likes with
// the source, and knows which of them are on their way.
class OutgoingFile : public TransferrableFile {
 public:
  using AbortReason = data::FileTransfer::AbortReason;
  struct State {
    YUL_IM_VALUES(std::int32_t, Offered, Progressing, Sent, Completed);
  };
  // A file can't be made ready to be sent. It is logged.
  struct prep_failed : std::runtime_error {
    explicit prep_failed(AbortReason::type reason);
    AbortReason::type reason;
  };
  struct Staging {
    img::ImageProcessor& images;
    std::string directory;
    yul::os::Permissions permissions;
    std::uint32_t maxSize;  // a larger picture is shrunk, any other file refused
    bool simulateLowMemory = false;
  };
  // What is sent in place of the source. The files of one request share it.
  struct Copy {
    std::shared_ptr<StagingFile> file;
    std::uint64_t size;
    std::string contentType;
  };
  struct Chunk {
    std::uint16_t sequence;
    std::string bytes;
  };

  explicit OutgoingFile(Facts facts, bool isLarge = false)
      : TransferrableFile(std::move(facts)), isLarge(isLarge) {}

  State::type state() const { return state_; }
  std::uint64_t size() const { return size_; }  // 0 until it is staged
  std::uint16_t chunkCount() const { return computeChunks(size_).count; }
  std::uint64_t bytesSent() const { return readOffset_; }
  std::size_t chunksInFlight() const { return pendingPacketIds_.size(); }
  bool isSending() const { return state_ == State::Progressing && isMoving(); }

  Copy stage(const yul::os::File& source, const Staging& staging);  // throws prep_failed
  void stage(const Copy& copy);
  const void* content() const { return staged_.get(); }  // the same for all that share it
  void markSentWithOffer(std::uint64_t size);  // in place of staging: nothing is left to read

  // Each is refused in any state but the one before.
  bool accept();
  std::optional<Chunk> readNextChunk();  // after the last one the file is Sent
  bool markReceived();

  void addInFlight(std::uint32_t packetId) { pendingPacketIds_.push_back(packetId); }
  // Whether the packet holds one of its chunks. A final report ends that one's flight.
  bool deliveryReported(std::uint32_t packetId, bool isFinal);

  // For a file that the user has named; these throw prep_failed too.
  static std::unique_ptr<yul::os::File> openSource(
      const std::string& path, const std::optional<DirectoryWhitelist::SymlinkRules>& rules);
  static std::string readEntireSource(const yul::os::File& source, std::uint64_t size);
  static std::string readDatagram(const yul::os::File& source, std::uint64_t size);
  // Nothing, with errno set, when it can't be told; EFBIG from 2 GiB on.
  static std::optional<std::uint32_t> sizeOf(const yul::os::File& file);
  static prep_failed sizeFailure();  // after that

  const bool isLarge;  // a picture that the peer has asked for: it is this side that accepts
  // Of a small picture that follows its offer; between them are its other packets. Its message
  // follows the last one.
  std::uint32_t offerPacketId = 0, lastPacketId = 0;

 private:
  void pro_print(std::ostream& out) const override;
  void prv_setState(State::type state);
  std::uint32_t prv_checkSource(const yul::os::File& source, std::uint32_t maxSize) const;
  bool prv_shrink(const yul::os::File& source, const yul::os::File& target, const Staging& staging);
  void prv_fill(yul::os::File& copy, const yul::os::File& source, std::uint32_t sourceSize,
                const Staging& staging);
  bool prv_read(std::string& bytes) const;

  State::type state_ = State::Offered;
  std::uint64_t size_ = 0;
  std::uint64_t readOffset_ = 0;
  std::vector<std::uint32_t> pendingPacketIds_;
};

}  // namespace kmx::core::detail
