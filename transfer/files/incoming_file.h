#pragma once

#include <vector>

#include "protocol/enumeration.h"
#include "transfer/files/transferrable_file.h"

namespace kmx::core::detail {

// The receiving end: collects chunks, in any order, in a staging file, and moves that into place.
// Nothing here throws for a file's sake.
class IncomingFile : public TransferrableFile {
 public:
  struct State {
    YUL_IM_VALUES(std::int32_t, Offered, Progressing, Completed);
  };
  enum class Mode {
    Chunked,         // a file that the user has to accept
    Unasked,         // one that he needn't, or a small picture, whose chunks just come
    ChunkedPicture,  // a picture of an old client
    LargePicture,    // which the user has asked for
    Datagram,        // came whole, and waits in the database for the user
  };

  IncomingFile(Facts facts, Mode receiveMode, std::uint64_t size)
      : TransferrableFile(std::move(facts)), receiveMode(receiveMode), size_(size) {}

  State::type state() const;
  std::uint64_t size() const { return size_; }
  std::uint64_t bytesReceived() const;

  // A final size replaces the one that was announced.
  bool accept(const std::string& stagingDirectory, Destination destination,
              std::optional<std::uint64_t> finalSize = {});
  // After false the transfer must fail. A chunk that has come before is ignored.
  bool receiveChunk(std::uint32_t total, std::uint32_t sequence, std::string_view bytes);
  bool rename();  // the completed file, to its destination

  // An open file of that size, with a name of its own beside the path; null when that fails.
  static std::unique_ptr<yul::os::File> createTempFile(const std::string& path,
                                                       const yul::os::Permissions& permissions,
                                                       std::uint64_t size);
  // In one step, also from another file system: what stood there stays unless this succeeds.
  static bool moveStagingFile(const std::string& stagingPath, const Destination& destination,
                              bool forceCopy = false);

  const Mode receiveMode;

 private:
  void pro_print(std::ostream& out) const override;
  bool prv_fits(std::uint32_t total, std::uint32_t sequence, std::size_t length) const;
  bool prv_write(std::uint64_t offset, std::string_view bytes) const;

  std::uint64_t size_;
  std::optional<Destination> destination_;  // once accepted
  std::vector<bool> received_;              // by chunk
  std::uint32_t lastChunkSize_ = 0;
  std::uint32_t receivedCount_ = 0;
};

}  // namespace kmx::core::detail
