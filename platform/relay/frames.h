/*
 * Turns records into frames and back. writeFrame() and Frame::read() both go through the record's
 * own fields(), which keeps the order of writing and reading the same. takeFrame() cuts frames off
 * a buffer without copying, so a Frame is only valid while that buffer is unchanged.
 */
#pragma once

#include <cstring>
#include <stdexcept>
#include <string_view>

#include "platform/relay/protocol.h"

// Records as bytes: the length of what follows, the kind, the fields one after another.
namespace platform::relay {

// Counts the kind and the fields, but not the four bytes of the length itself.
constexpr std::uint32_t maxFrameSize = 16 * 1024 * 1024;

namespace detail {

template <class T>
concept Number = std::is_integral_v<T>;

// In the machine's own byte order, so both sides must share it.
void put(std::string& out, Number auto number) {
  out.append(reinterpret_cast<const char*>(&number), sizeof number);
}
inline void put(std::string& out, const std::string& text) {
  put(out, static_cast<std::uint32_t>(text.size()));
  out += text;
}
// Must stay below the overloads for the items: those are in this namespace, not in that of their
// arguments, and are only found if declared before.
template <class T>
void put(std::string& out, const std::vector<T>& list) {
  put(out, static_cast<std::uint32_t>(list.size()));
  for (const T& item : list) put(out, item);
}
template <class T>
void put(std::string& out, const std::optional<T>& value) {
  put(out, std::uint8_t{value.has_value()});
  if (value) put(out, *value);
}

class Reader {
 public:
  explicit Reader(std::string_view bytes) : rest_(bytes) {}

  void get(Number auto& number) { std::memcpy(&number, take(sizeof number), sizeof number); }
  void get(std::string& text) {
    const auto size = prv_size();
    text.assign(take(size), size);
  }
  template <class T>
  void get(std::vector<T>& list) {
    // Takes no memory in advance for the count, which comes from the other side. One that is too
    // high runs into the end of the frame, and take() throws.
    for (auto count = prv_size(); count; --count) get(list.emplace_back());
  }
  template <class T>
  void get(std::optional<T>& value) {
    std::uint8_t there;
    get(there);
    if (there) get(value.emplace());
  }

 private:
  std::uint32_t prv_size() {
    std::uint32_t size;
    get(size);
    return size;
  }
  const char* take(std::size_t size) {
    if (size > rest_.size()) throw std::runtime_error("a frame ends within a field");
    const char* const bytes = rest_.data();
    rest_.remove_prefix(size);
    return bytes;
  }

  std::string_view rest_;
};

}  // namespace detail

template <class Record>
void writeFrame(std::string& out, const Record& record) {
  const auto start = out.size();
  // Holds the place of the length, which is known only after the fields are written. A Taken has 1
  // byte of kind and 8 of serial, so its length is 9 and the frame has 13 bytes.
  detail::put(out, std::uint32_t{0});
  out += static_cast<char>(Record::kind);
  Record::fields(record, [&](const auto&... field) { (detail::put(out, field), ...); });
  const auto size = static_cast<std::uint32_t>(out.size() - start - sizeof(std::uint32_t));
  std::memcpy(&out[start], &size, sizeof size);
}

// A frame that has come in: its kind, and the bytes of its fields.
struct Frame {
  Kind kind;
  std::string_view bytes;

  template <class Record>
  Record read() const {  // throws std::runtime_error
    Record record;
    detail::Reader reader(bytes);
    // The comma operator goes from left to right, which keeps the fields in order. Bytes after the
    // last field are ignored.
    Record::fields(record, [&](auto&... field) { (reader.get(field), ...); });
    return record;
  }
};

// Takes the first frame off the bytes, if it is complete; throws std::runtime_error for a length
// that can't be.
inline std::optional<Frame> takeFrame(std::string_view& bytes) {
  std::uint32_t size;
  if (bytes.size() < sizeof size) return {};
  std::memcpy(&size, bytes.data(), sizeof size);
  // The length includes the kind, so it is at least 1, and size - 1 below can't wrap around.
  if (!size || size > maxFrameSize) throw std::runtime_error("impossible length of a frame");
  if (bytes.size() < sizeof size + size) return {};
  // The kind may be a number without a name in the enumeration; the caller has to cope with that.
  const Frame frame{static_cast<Kind>(bytes[sizeof size]), bytes.substr(sizeof size + 1, size - 1)};
  bytes.remove_prefix(sizeof size + size);
  return frame;
}

}  // namespace platform::relay
