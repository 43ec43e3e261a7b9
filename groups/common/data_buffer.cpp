/*
 * Reads and writes numbers and strings at a single position that moves past whatever was handled.
 * Each read ends in a check against the bytes that remain, and the wider numbers are put together
 * from the narrower reads. The position never exceeds the size, which available() relies on, since
 * its unsigned difference would wrap otherwise.
 */
#include "groups/common/data_buffer.h"

#include <algorithm>

#include "groups/common/errors.h"

namespace kgx::utils {

void DataBuffer::setPosition(std::uint32_t position) {
  // The end itself is a valid position; nothing is left to read there, and writing appends.
  if (position > bytes_.size()) throw eof_error("position");
  position_ = position;
}

void DataBuffer::requireAvailable(std::uint32_t count) const {
  // Comparing with what remains, instead of adding the count to the position, can't overflow.
  if (count > available()) throw eof_error("index out of range");
}

void DataBuffer::skip(std::uint32_t count) {
  requireAvailable(count);
  position_ += count;
}

std::uint8_t DataBuffer::peekByte() const {
  requireAvailable(1);
  return static_cast<std::uint8_t>(bytes_[position_]);
}

void DataBuffer::prv_readSize(std::uint32_t size, const char* type) {
  // The width is consumed even if it is the wrong one.
  if (readVarint() != size) throw serialization_error(std::string("Invalid size for ") + type);
}

std::uint8_t DataBuffer::readByte(bool sized) {
  if (sized) prv_readSize(1, "byte");
  const std::uint8_t value = peekByte();
  ++position_;
  return value;
}

bool DataBuffer::readBool(bool sized) {
  if (sized) prv_readSize(1, "bool");
  // Any byte but 0 counts as true. The width has been read already, so it isn't asked for again.
  return readByte();
}

std::uint16_t DataBuffer::readShort(bool sized) {
  if (sized) prv_readSize(2, "short");
  // Checked for both bytes at once, so that a number cut in half leaves its first byte unread.
  requireAvailable(2);
  // A statement of its own, because the operands of | have no fixed order of evaluation.
  const std::uint8_t high = readByte();
  return static_cast<std::uint16_t>(high << 8 | readByte());
}

std::uint32_t DataBuffer::readInt(bool sized) {
  if (sized) prv_readSize(4, "int");
  requireAvailable(4);
  const std::uint32_t high = readShort();
  return high << 16 | readShort();
}

std::uint64_t DataBuffer::readLong(bool sized) {
  if (sized) prv_readSize(8, "long");
  const std::uint64_t high = readInt();
  return high << 32 | readInt();
}

// Seven bits per byte, the most significant group first; a set high bit announces another byte. 82
// 2c is 2 * 128 + 44 = 300.
std::uint32_t DataBuffer::readVarint() {
  std::uint32_t value = 0;
  for (int count = 1;; ++count) {
    const std::uint8_t byte = readByte();
    value |= byte & 0x7F;
    if (!(byte & 0x80)) return value;
    // A fifth group must be the last, and leaves room for four bits of the first.
    if (count == 5 || (count == 4 && value >> 25)) {
      throw serialization_error("invalid number format");
    }
    // No bit is lost here: before a fifth group the value is below 1 << 25. After 90 80 80 80 it
    // is just that, and is refused.
    value <<= 7;
  }
}

std::uint64_t DataBuffer::readVarint64() {
  std::uint64_t value = 0;
  for (int count = 1;; ++count) {
    const std::uint8_t byte = readByte();
    value |= byte & 0x7F;
    if (!(byte & 0x80)) return value;
    // Nine groups hold 63 bits, so a tenth is needed for the last one, and none may follow it.
    if (count == 10) throw serialization_error("invalid number format");
    value <<= 7;
  }
}

std::string DataBuffer::readString(Length length) {
  const std::uint32_t count = length == Length::None   ? available()
                              : length == Length::Byte ? readByte()
                                                       : readVarint();
  // Checked before copying, so a huge length in front of a short text allocates nothing.
  requireAvailable(count);
  position_ += count;
  return bytes_.substr(position_ - count, count);
}

void DataBuffer::prv_write(std::string_view bytes) {
  // replace() stops at the end of the old bytes and lets the string grow, which makes overwriting
  // and appending one step.
  bytes_.replace(position_, bytes.size(), bytes);
  position_ += static_cast<std::uint32_t>(bytes.size());
}

void DataBuffer::prv_writeFixed(std::uint64_t value, int size, bool sized) {
  char bytes[9] = {static_cast<char>(size)};
  // Filled from the back, so the lowest byte comes last; index 0 keeps the width, which the next
  // line drops unless it is wanted.
  for (int i = size; i > 0; --i, value >>= 8) bytes[i] = static_cast<char>(value);
  prv_write(std::string_view(bytes, size + 1).substr(sized ? 0 : 1));
}

void DataBuffer::writeByte(std::uint8_t value, bool sized) { prv_writeFixed(value, 1, sized); }
void DataBuffer::writeShort(std::uint16_t value, bool sized) { prv_writeFixed(value, 2, sized); }
void DataBuffer::writeInt(std::uint32_t value, bool sized) { prv_writeFixed(value, 4, sized); }
void DataBuffer::writeLong(std::uint64_t value, bool sized) { prv_writeFixed(value, 8, sized); }

void DataBuffer::writeVarint(std::uint32_t value) {
  for (int shift = 28; shift; shift -= 7) {
    // Skips leading zero groups but not inner ones: 16384 gives 81, then 80, and the line below
    // adds 00. The cast drops the bits of higher groups.
    if (value >> shift) writeByte(static_cast<std::uint8_t>(0x80 | value >> shift));
  }
  writeByte(value & 0x7F);
}

void DataBuffer::writeString(std::string_view text, Length length) {
  if (length == Length::Byte) {
    // Cut before the length is written, so that the two agree.
    text = text.substr(0, 255);
    writeByte(static_cast<std::uint8_t>(text.size()));
  } else if (length == Length::Varint) {
    writeVarint(static_cast<std::uint32_t>(text.size()));
  }
  prv_write(text);
}

void DataBuffer::writeBuffer(const DataBuffer& other, bool withLength) {
  writeString(std::string_view(other.bytes_).substr(0, other.position_),
              withLength ? Length::Varint : Length::None);
}

}  // namespace kgx::utils
