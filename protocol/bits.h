#pragma once

#include <algorithm>
#include <array>
#include <bit>
#include <cstddef>
#include <cstdint>
#include <cstring>
#include <stdexcept>
#include <string>
#include <string_view>

// The bytes under the instant-messaging protocol, all big-endian:
//
//   varlength  1 to 5 bytes, 7 bits each, the most significant first, 0x80 on all but the last
//   varint     the same with up to 10 bytes; negative numbers take 10
//   TLE        type byte (or 4 bytes), varlength, payload: the frame of a message
//   LTE        two bytes of length, tag byte, payload: a field
//
// Readers take a position, which they advance over what they have read, and the end of the bytes; a
// failure leaves it where the failing step began. Writers append to a string.
namespace yul::bits {

class exception : public virtual std::runtime_error {
 public:
  exception();
};

class underflow_error : public virtual exception {
 public:
  underflow_error(std::size_t required, std::size_t available);
};

class overflow_error : public virtual exception {
 public:
  overflow_error(std::size_t required, std::size_t size, std::size_t pos);
};

class invalid_tle : public virtual exception {
 public:
  explicit invalid_tle(const std::string& text);
};

class invalid_lte : public virtual exception {
 public:
  explicit invalid_lte(const std::string& text);
  invalid_lte(unsigned tag, std::size_t size);  // a field that has grown too long
};

class invalid_varlength_encoding : public virtual exception {
 public:
  explicit invalid_varlength_encoding(const std::string& hex);
};

// The bytes of a number, the low byte first unless bigEndian is set.
template <typename T>
std::array<char, sizeof(T)> toBytes(T value, bool bigEndian) {
  auto bytes = std::bit_cast<std::array<char, sizeof(T)>>(value);
  if (bigEndian != (std::endian::native == std::endian::big)) std::ranges::reverse(bytes);
  return bytes;
}

// Numbers of any fixed width, float too.
template <typename T>
T read(const std::uint8_t*& pos, const std::uint8_t* end, bool bigEndian = true) {
  const auto available = static_cast<std::size_t>(end - pos);
  if (available < sizeof(T)) throw underflow_error(sizeof(T), available);
  std::array<char, sizeof(T)> bytes;
  std::memcpy(bytes.data(), pos, sizeof(T));
  pos += sizeof(T);
  if (bigEndian != (std::endian::native == std::endian::big)) std::ranges::reverse(bytes);
  return std::bit_cast<T>(bytes);
}

template <typename T>
void write(T value, std::string& out, bool bigEndian = true) {
  const auto bytes = toBytes(value, bigEndian);
  out.append(bytes.data(), bytes.size());
}

template <typename T>
void insert(T value, std::string& out, bool bigEndian) {
  write(value, out, bigEndian);
}

// Over the bytes at offset, which must be there.
template <typename T>
void insert(T value, std::string& out, std::size_t offset, bool bigEndian) {
  if (offset > out.size() || out.size() - offset < sizeof(T)) {
    throw overflow_error(sizeof(T), out.size(), offset);
  }
  const auto bytes = toBytes(value, bigEndian);
  out.replace(offset, bytes.size(), bytes.data(), bytes.size());
}

constexpr std::uint16_t toBigEndian16(std::uint16_t value) {
  return std::endian::native == std::endian::big
             ? value
             : static_cast<std::uint16_t>(value << 8 | value >> 8);
}

bool allZero(const std::uint8_t* begin, const std::uint8_t* end);

std::uint32_t readVarLength(const std::uint8_t*& pos, const std::uint8_t* end);
std::uint32_t readVarint32(const std::uint8_t*& pos, const std::uint8_t* end);
std::uint64_t readVarint64(const std::uint8_t*& pos, const std::uint8_t* end);
void writeVarint64(std::uint64_t value, std::string& out);
constexpr std::size_t varintSize(std::uint64_t value) {
  return (std::bit_width(value | 1) + 6) / 7;
}
inline char* putVarint(std::uint64_t value, char* end) {  // before end; returns where it begins
  *--end = static_cast<char>(value & 0x7f);
  while (value >>= 7) *--end = static_cast<char>(value | 0x80);
  return end;
}
// In exactly count bytes, over those at offset.
void writeVarLength(std::uint32_t value, std::string& out, std::size_t offset, std::size_t count);

constexpr std::size_t kMaxFieldSize = 65535;

// Where a frame or field lies in the bytes that were read.
struct TleView {
  std::uint32_t type;
  const std::uint8_t* begin;
  const std::uint8_t* end;
  std::uint32_t length;
};

struct LteView {
  std::uint8_t tag;
  const std::uint8_t* begin;
  const std::uint8_t* end;
  std::uint16_t length;
};

// Leave pos at the payload, which lies wholly before end. Throw invalid_tle, invalid_lte.
void readTle(TleView& view, const std::uint8_t*& pos, const std::uint8_t* end);
void readTle32(TleView& view, const std::uint8_t*& pos, const std::uint8_t* end);
void readLte(LteView& view, const std::uint8_t*& pos, const std::uint8_t* end);

namespace detail {
[[noreturn, gnu::cold]] void failLte(const std::uint8_t*& pos, const std::uint8_t* end);
}

inline void readLte(LteView& view, const std::uint8_t*& pos, const std::uint8_t* end) {
  if (end - pos < 3 || end - pos - 3 < (pos[0] << 8 | pos[1])) detail::failLte(pos, end);
  view.length = static_cast<std::uint16_t>(pos[0] << 8 | pos[1]);
  view.tag = pos[2];
  view.begin = pos += 3;
  view.end = pos + view.length;
}

// Begin a frame or field; what is appended to the string until finish() is its payload.
template <typename Type>
class FrameWriter {
 public:
  FrameWriter(Type type, std::string& out);
  void finish();

 private:
  std::string& out_;
  const std::size_t start_;
  const Type type_;
};
using TleWriter = FrameWriter<std::uint8_t>;
using Tle32Writer = FrameWriter<std::uint32_t>;

class LteWriter {
 public:
  LteWriter(std::uint8_t tag, std::string& out);
  void finish();  // throws invalid_lte for a payload of more than 65535 bytes

 private:
  std::string& out_;
  const std::size_t start_;
  const std::uint8_t tag_;
};

// Text fields: the tag's top bit announces a marker byte and UTF-8; without it the text is
// Windows-1252 of old clients, perhaps with a NUL at its end.
namespace protocol {

constexpr std::uint8_t kTextFlag = 0x80;

class exception : public virtual std::runtime_error {
 public:
  exception();
};

class invalid_string : public virtual exception {  // not a yul::bits::exception
 public:
  invalid_string(unsigned tag, const std::string& text);
};

// Assign the text to out.
void decodeString(std::uint8_t tag, const std::uint8_t* data, std::size_t length, std::string& out);
void readString(const LteView& view, std::string& out);

}  // namespace protocol

}  // namespace yul::bits
