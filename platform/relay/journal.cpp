/*
 * Keeps a log of frames: a Letter for each one added, a Settled for each one that is done. add()
 * and settle() only collect frames in memory, and commit() brings them to the file. load() replays
 * the log and must come before the first add(), since it sets the count of open letters.
 */
#include "platform/relay/journal.h"

#include <fcntl.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <system_error>

#include "platform/relay/frames.h"

namespace platform::relay {
namespace {

struct Settled {
  std::string pin;
  std::uint64_t serial = 0;

  static constexpr Kind kind = Kind::Settled;
  static void fields(auto& self, auto&& each) { each(self.pin, self.serial); }
};

}  // namespace

Journal::Journal(const std::string& path) {
  if (path.empty()) return;
  file_ = ::open(path.c_str(), O_RDWR | O_CREAT | O_APPEND | O_CLOEXEC, 0600);
  if (file_ < 0) throw std::system_error(errno, std::generic_category(), path);
}

Journal::~Journal() {
  if (file_ >= 0) ::close(file_);
}

std::vector<Letter> Journal::load() {
  std::vector<Letter> letters;
  if (file_ < 0) return letters;
  std::string bytes(static_cast<std::size_t>(::lseek(file_, 0, SEEK_END)), '\0');
  bytes.resize(
      static_cast<std::size_t>(std::max<ssize_t>(0, ::pread(file_, &bytes[0], bytes.size(), 0))));
  std::string_view rest = bytes;
  while (const auto frame = takeFrame(rest)) {
    if (frame->kind == Kind::Letter) {
      letters.push_back(frame->read<Letter>());
    } else {
      const auto settled = frame->read<Settled>();
      std::erase_if(letters, [&](const Letter& letter) {
        // The serial number alone isn't enough, because a message to several devices gives each of
        // them a letter with the same number.
        return letter.message.serial == settled.serial && letter.pin == settled.pin;
      });
    }
  }
  // The process may have died while it wrote the last one.
  if (::ftruncate(file_, static_cast<off_t>(bytes.size() - rest.size()))) {
    throw std::system_error(errno, std::generic_category(), "the relay's journal");
  }
  open_ = letters.size();
  return letters;
}

void Journal::add(const Letter& letter) {
  ++open_;
  if (file_ >= 0) writeFrame(unwritten_, letter);
}

void Journal::settle(const Letter& letter) {
  // Must be called once for each letter that was added or loaded, or the count of open letters
  // goes wrong.
  --open_;
  if (file_ >= 0) writeFrame(unwritten_, Settled{letter.pin, letter.message.serial});
}

void Journal::commit() {
  if (unwritten_.empty()) return;
  const auto size = static_cast<ssize_t>(unwritten_.size());
  // With no letter open, nothing in the file or in the unwritten frames is needed any more, so the
  // log is emptied instead of growing for ever.
  if (open_ ? ::write(file_, unwritten_.data(), unwritten_.size()) != size
            : ::ftruncate(file_, 0) != 0) {
    throw std::system_error(errno, std::generic_category(), "the relay's journal");
  }
  unwritten_.clear();
}

}  // namespace platform::relay
