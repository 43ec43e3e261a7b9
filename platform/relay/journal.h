#pragma once

#include <vector>

#include "platform/relay/protocol.h"

namespace platform::relay {

// A message on its way to a device, and the reports that its sender wants.
struct Letter {
  std::string pin;
  std::uint32_t reports = 0;
  Message message;

  static constexpr Kind kind = Kind::Letter;
  static void fields(auto& self, auto&& each) {
    each(self.pin, self.reports);
    Message::fields(self.message, each);
  }
};

// Keeps letters in a file until they are settled, so that they survive the end of the process.
class Journal {
 public:
  explicit Journal(const std::string& path);  // an empty one keeps nothing
  ~Journal();
  Journal(const Journal&) = delete;
  Journal& operator=(const Journal&) = delete;

  std::vector<Letter> load();  // what an earlier process has left, oldest first

  void add(const Letter& letter);
  void settle(const Letter& letter);
  void commit();  // writes what came since; before that, nobody may be told

 private:
  int file_ = -1;
  std::size_t open_ = 0;
  std::string unwritten_;
};

}  // namespace platform::relay
