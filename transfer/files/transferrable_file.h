#pragma once

#include <chrono>
#include <compare>
#include <functional>
#include <memory>
#include <string>
#include <string_view>

#include "runtime/io/clock.h"
#include "runtime/os/permissions.h"
#include "transfer/directory_whitelist.h"
#include "transfer/transfer_identity.h"

namespace yul::io {
class AsyncLoop;
class TimerTask;
}  // namespace yul::io

namespace kmx::core::detail {

inline constexpr std::uint32_t chunkSize = 15360;  // of all chunks but the last
inline constexpr std::uint32_t protocolMaxSize = 16383 * chunkSize;

struct ChunkLayout {
  std::uint16_t count = 0;
  std::uint32_t lastSize = 0;
};
ChunkLayout computeChunks(std::uint64_t size);  // an empty file is one empty chunk

// What both ends know a transfer by. Who begins the exchange chooses the id.
struct TransferKey {
  friend auto operator<=>(const TransferKey&, const TransferKey&) = default;

  yul::pin::Pin peer;
  std::uint32_t fileId;
};
std::ostream& operator<<(std::ostream& out, const TransferKey& key);

// Where a received file goes.
struct Destination {
  class Entered;

  std::string path;
  yul::os::Permissions permissions;
  std::optional<DirectoryWhitelist::SymlinkRules> rules = {};  // as its whitelist gave them
};

// While this lives, the destination is reached by `name`. Throws yul::os::system_error.
class Destination::Entered {
 public:
  explicit Entered(const Destination& destination);

  const std::string& name;

 private:
  std::optional<DirectoryWhitelist::SymlinkRules::Chdir> directory_;
};

// A file on its way over the relay, from or to one peer. Its staging file and its time-out end with
// it. What fails is logged.
class TransferrableFile : public TransferIdentity {
 public:
  struct Facts {
    TransferIdentity identity;
    std::uint32_t fileId;
    std::string contentType;
    bool isProtected;
  };

  virtual ~TransferrableFile();
  TransferrableFile(const TransferrableFile&) = delete;
  TransferrableFile& operator=(const TransferrableFile&) = delete;

  TransferKey key() const { return {peer, fileId}; }

  // Replaces the time-out of the state before. The function may destroy the file.
  void startStateTimeout(yul::io::AsyncLoop& loop, std::chrono::milliseconds delay,
                         std::function<void()> onTimeout);

  // One whose peer has gone off can last a day, but it only moves while chunks get through.
  void noteMove() { lastMove_ = yul::io::Clock::now(); }
  bool isMoving() const { return yul::io::Clock::now() - lastMove_ < std::chrono::minutes(1); }

  // What can't be written whole is removed.
  static bool writeEntireFile(const Destination& destination, std::string_view bytes);

  const std::uint32_t fileId;
  std::string contentType;
  const bool isProtected;  // as its conversation was when it began; so all its messages are

 protected:
  struct StagingFile {  // the content on its way; it goes with the last who holds it
    explicit StagingFile(std::string path) : path(std::move(path)) {}
    ~StagingFile() {
      if (!path.empty()) unlinkTemporaryFile(path);
    }
    StagingFile(const StagingFile&) = delete;
    StagingFile& operator=(const StagingFile&) = delete;

    std::string path;  // empty once it has been moved away
  };

  explicit TransferrableFile(Facts facts);

  virtual void pro_print(std::ostream& out) const;
  void pro_printIdentity(std::ostream& out) const;
  void unlinkStagingFile();
  static bool unlinkTemporaryFile(const std::string& path);
  // False with errno set.
  static bool pro_writeAt(const yul::os::File& file, std::uint64_t offset, std::string_view bytes);

  std::shared_ptr<StagingFile> staged_;

 private:
  friend std::ostream& operator<<(std::ostream& out, const TransferrableFile& file);

  std::shared_ptr<yul::io::TimerTask> stateTimeout_;
  yul::io::Clock::time_point lastMove_ = {};
};

}  // namespace kmx::core::detail
