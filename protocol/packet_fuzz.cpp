// Takes any bytes for a packet and reads, prints and writes every message in it.
#include <sanitizer/allocator_interface.h>

#include <array>
#include <cstdlib>
#include <sstream>

#include "protocol/packet.h"
#include "runtime/log/sinks.h"
#include "testing/protocol_classes.h"

namespace {

using namespace yul::yul_im;
using Read = std::unique_ptr<Tle> (*)(const std::uint8_t*& pos, const std::uint8_t* end);

void require(bool holds) {
  if (!holds) std::abort();
}

template <typename M>
std::unique_ptr<Tle> readAs(const std::uint8_t*& pos, const std::uint8_t* end) {
  return std::make_unique<M>(pos, end);
}

// By type code.
std::array<Read, 256> readersOfMessages() {
  std::array<Read, 256> readers{};
  testing_support::Messages::each([&]<typename M>() {
    for (int code = 0; code < 256; ++code) {
      if (nameOf(Message::type(code)) == testing_support::className<M>()) readers[code] = readAs<M>;
    }
  });
  return readers;
}

std::vector<Read> readersOfStructures() {
  std::vector<Read> readers{readAs<UserProfileRequest>};  // has the type code of its response
  testing_support::Structures::each([&]<typename S>() { readers.push_back(readAs<S>); });
  return readers;
}

// Made before the first input, whose time is limited.
const auto messages = readersOfMessages();
const auto structures = readersOfStructures();

// Ends the program when reading takes much more memory than the bytes that are read.
class MemoryLimit {
 public:
  explicit MemoryLimit(std::size_t size) : limit_(inUse_ + 64 * size + 4096) { most_ = inUse_; }
  ~MemoryLimit() { require(most_ <= limit_); }

  static void install() {
    require(__sanitizer_install_malloc_and_free_hooks(
        [](const volatile void*, std::size_t size) { most_ = std::max(most_, inUse_ += size); },
        [](const volatile void* memory) {
          inUse_ -= __sanitizer_get_allocated_size(const_cast<const void*>(memory));
        }));
  }

 private:
  static inline std::size_t inUse_, most_;
  const std::size_t limit_;
};

std::string printed(const Tle& tle) { return (std::ostringstream() << tle).str(); }

void check(Read read, const std::uint8_t*& pos, const std::uint8_t* end) {
  std::unique_ptr<Tle> tle;
  {
    const MemoryLimit limit(end - pos);
    tle = read(pos, end);
  }
  std::string bytes;
  try {
    tle->write(bytes);
  } catch (const invalid_message&) {
    return;  // texts of old clients can outgrow a field
  }
  const auto* next = reinterpret_cast<const std::uint8_t*>(bytes.data());
  const auto* const last = next + bytes.size();
  const std::unique_ptr<Tle> again = read(next, last);
  require(next == last);
  require(printed(*again) == printed(*tle));
}

}  // namespace

extern "C" int LLVMFuzzerInitialize(int*, char***) {
  yul::log::useNoSink();
  MemoryLimit::install();
  return 0;
}

extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* data, std::size_t size) {
  const std::uint8_t* pos = data;
  const std::uint8_t* const end = data + size;
  try {
    if (size && *pos >= 0x80) {  // no packet begins like this: a structure without one
      const Read read = structures[*pos++ % structures.size()];
      check(read, pos, end);
      return 0;
    }
    const Deserializer packet({reinterpret_cast<const char*>(data), size});
    pos = packet.begin;
    while (pos != packet.end && messages[*pos]) check(messages[*pos], pos, packet.end);
  } catch (const invalid_message&) {
  }
  return 0;
}
