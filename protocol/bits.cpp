#include "protocol/bits.h"

#include "runtime/text/hex.h"
#include "runtime/text/utf.h"

namespace yul::bits {
namespace {

constexpr std::size_t kMaxLengthBytes = 5;
constexpr std::size_t kMaxVarintBytes = 10;

const std::string kCannotFinishField = "Cannot finish writing length field for type=";

template <typename T>
T readGroups(const std::uint8_t*& pos, const std::uint8_t* end, std::size_t maxBytes) {
  if (pos == end) throw underflow_error(1, 0);
  const std::uint8_t* const last = pos + std::min<std::size_t>(end - pos, maxBytes);
  T value = 0;
  for (const std::uint8_t* next = pos; next != last;) {
    const std::uint8_t byte = *next++;
    value = value << 7 | (byte & 0x7f);
    if (byte < 0x80) {
      pos = next;
      return value;
    }
  }
  std::string hex;
  string::hex::encode(hex, pos, last - pos);
  throw invalid_varlength_encoding(hex);
}

std::string tooFewBytes(std::size_t required, std::size_t available) {
  return "Too few bytes to represent payload, available=" + std::to_string(available) +
         ", required=" + std::to_string(required);
}

template <typename Type>
void readFrame(TleView& view, const std::uint8_t*& pos, const std::uint8_t* end) {
  const char* field = "Type";
  try {
    view.type = read<Type>(pos, end);
    field = "Length";
    view.length = readVarLength(pos, end);
  } catch (const exception& e) {
    throw invalid_tle(std::string("Failed to read ") + field + " field: " + e.what());
  }
  const auto available = static_cast<std::size_t>(end - pos);
  if (view.length > available) throw invalid_tle(tooFewBytes(view.length, available));
  view.begin = pos;
  view.end = pos + view.length;
}

}  // namespace

exception::exception() : std::runtime_error("yul::bits::exception") {}

underflow_error::underflow_error(std::size_t required, std::size_t available)
    : std::runtime_error(
          "yul::bits::underflow_error: Can't extract arithmetic value from buffer. Too few bytes "
          "available=" +
          std::to_string(available) + ", required=" + std::to_string(required)) {}

overflow_error::overflow_error(std::size_t required, std::size_t size, std::size_t pos)
    : std::runtime_error("yul::bits::overflow_error: Can't insert arithmetic value at pos=" +
                         std::to_string(pos) + ". The bytes required=" + std::to_string(required) +
                         " exceeds the bounds of the buffer, size=" + std::to_string(size)) {}

invalid_tle::invalid_tle(const std::string& text)
    : std::runtime_error("yul::bits::invalid_tle: " + text) {}

invalid_lte::invalid_lte(const std::string& text)
    : std::runtime_error("yul::bits::invalid_lte: " + text) {}

invalid_lte::invalid_lte(unsigned tag, std::size_t size)
    : invalid_lte(kCannotFinishField + std::to_string(tag) +
                  "; The payload size=" + std::to_string(size) +
                  " exceeds maximum=" + std::to_string(kMaxFieldSize) + " bytes") {}

invalid_varlength_encoding::invalid_varlength_encoding(const std::string& hex)
    : std::runtime_error("yul::bits::invalid_varlength_encoding: 0x" + hex) {}

bool allZero(const std::uint8_t* begin, const std::uint8_t* end) {
  return std::all_of(begin, end, [](std::uint8_t byte) { return byte == 0; });
}

std::uint32_t readVarLength(const std::uint8_t*& pos, const std::uint8_t* end) {
  return readGroups<std::uint32_t>(pos, end, kMaxLengthBytes);
}

std::uint32_t readVarint32(const std::uint8_t*& pos, const std::uint8_t* end) {
  return readGroups<std::uint32_t>(pos, end, kMaxLengthBytes);
}

std::uint64_t readVarint64(const std::uint8_t*& pos, const std::uint8_t* end) {
  return readGroups<std::uint64_t>(pos, end, kMaxVarintBytes);
}

void writeVarint64(std::uint64_t value, std::string& out) {
  char groups[kMaxVarintBytes];
  out.append(putVarint(value, std::end(groups)), std::end(groups));
}

void writeVarLength(std::uint32_t value, std::string& out, std::size_t offset, std::size_t count) {
  if (offset > out.size() || count > out.size() - offset) {
    throw overflow_error(count, out.size(), offset);
  }
  for (std::uint32_t more = 0; count--; value >>= 7, more = 0x80) {
    out[offset + count] = static_cast<char>((value & 0x7f) | more);
  }
}

void readTle(TleView& view, const std::uint8_t*& pos, const std::uint8_t* end) {
  readFrame<std::uint8_t>(view, pos, end);
}

void readTle32(TleView& view, const std::uint8_t*& pos, const std::uint8_t* end) {
  readFrame<std::uint32_t>(view, pos, end);
}

void detail::failLte(const std::uint8_t*& pos, const std::uint8_t* end) {
  const auto cutOff = [](const char* field, std::size_t required, std::size_t available) {
    return invalid_lte(std::string("Failed to read ") + field +
                       " field: " + underflow_error(required, available).what());
  };
  const auto available = static_cast<std::size_t>(end - pos);
  if (available < 2) throw cutOff("Length", 2, available);
  const auto length = read<std::uint16_t>(pos, end);
  if (available < 3) throw cutOff("Type", 1, 0);
  ++pos;
  throw invalid_lte(tooFewBytes(length, available - 3));
}

template <typename Type>
FrameWriter<Type>::FrameWriter(Type type, std::string& out)
    : out_(out), start_(out.size()), type_(type) {
  write(type, out);
  out.push_back(0);
}

template <typename Type>
void FrameWriter<Type>::finish() {
  const std::size_t lengthAt = start_ + sizeof(Type);
  if (out_.size() <= lengthAt) {
    throw invalid_tle("Cannot finish writing structure for type=" + std::to_string(type_) +
                      ", the data has been truncated");
  }
  const std::size_t length = out_.size() - lengthAt - 1;
  const std::size_t groups = varintSize(length);
  out_.insert(lengthAt, groups - 1, 0);
  putVarint(length, out_.data() + lengthAt + groups);
}

template class FrameWriter<std::uint8_t>;
template class FrameWriter<std::uint32_t>;

LteWriter::LteWriter(std::uint8_t tag, std::string& out)
    : out_(out), start_(out.size()), tag_(tag) {
  out.append({0, 0, static_cast<char>(tag)});
}

void LteWriter::finish() {
  if (out_.size() < start_ + 3) {
    throw invalid_lte(kCannotFinishField + std::to_string(tag_) + ", the data has been truncated");
  }
  const std::size_t length = out_.size() - start_ - 3;
  if (length > kMaxFieldSize) throw invalid_lte(tag_, length);
  insert(static_cast<std::uint16_t>(length), out_, start_, true);
}

namespace protocol {

exception::exception() : std::runtime_error("yul::bits::protocol::exception") {}

invalid_string::invalid_string(unsigned tag, const std::string& text)
    : std::runtime_error("yul::bits::protocol::invalid_string: In LTE type=" + std::to_string(tag) +
                         ": " + text) {}

void decodeString(std::uint8_t tag, const std::uint8_t* data, std::size_t length,
                  std::string& out) {
  std::string_view text(reinterpret_cast<const char*>(data), length);
  if (tag & kTextFlag) {
    if (text.empty()) throw invalid_string(tag, "Missing UTF-8 marker");
    if (text[0] != 0) {
      std::string problem = "Unsupported encoding marker=0x";
      string::hex::encode(problem, data, 1);
      throw invalid_string(tag, problem);
    }
    out = std::string(text.substr(1));  // quicker than to let the old one grow
  } else {
    if (text.ends_with('\0')) text.remove_suffix(1);
    out.clear();
    string::windows1252::toUtf8(out, text);
  }
}

void readString(const LteView& view, std::string& out) {
  decodeString(view.tag, view.begin, view.length, out);
}

}  // namespace protocol

}  // namespace yul::bits
