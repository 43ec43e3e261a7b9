#pragma once

#include <cstdint>
#include <string>
#include <string_view>

namespace kgx::utils {

// The bytes of the groups engine's messages and records, written and read at one position:
//
//   DataBuffer out;
//   out.writeByte(tag);
//   out.writeString(name);
//   send(out.bytes());
//
//   DataBuffer in(received);
//   if (in.readByte() == tag) name = in.readString();
//
// Numbers of a fixed width are big-endian; sized ones follow a varint that holds their width. What
// is cut off throws eof_error, what is malformed serialization_error, both of the family io_error:
// no length from outside reads beyond the bytes.
class DataBuffer {
 public:
  // What stands before a string: its length as a varint or in one byte, or nothing. In one byte, a
  // string is cut after 255 bytes.
  enum class Length { Varint, Byte, None };

  DataBuffer() { bytes_.reserve(128); }
  explicit DataBuffer(std::string bytes) : bytes_(std::move(bytes)) {}  // to read from the start

  const std::string& bytes() const { return bytes_; }  // all, wherever the position is
  std::uint32_t position() const { return position_; }
  void setPosition(std::uint32_t position);
  std::uint32_t available() const { return static_cast<std::uint32_t>(bytes_.size()) - position_; }
  void requireAvailable(std::uint32_t count) const;
  void skip(std::uint32_t count);

  std::uint8_t peekByte() const;
  std::uint8_t readByte(bool sized = false);
  bool readBool(bool sized = false);
  std::uint16_t readShort(bool sized = false);
  std::uint32_t readInt(bool sized = false);
  std::uint64_t readLong(bool sized = false);
  std::uint32_t readVarint();
  std::uint64_t readVarint64();
  std::string readString(Length length = Length::Varint);  // text or bytes

  // Writing overwrites what is at the position, then appends.
  void writeByte(std::uint8_t value, bool sized = false);
  void writeBool(bool value, bool sized = false) { writeByte(value, sized); }
  void writeShort(std::uint16_t value, bool sized = false);
  void writeInt(std::uint32_t value, bool sized = false);
  void writeLong(std::uint64_t value, bool sized = false);
  void writeVarint(std::uint32_t value);
  void writeString(std::string_view text, Length length = Length::Varint);
  // What was written to the other one, up to its position.
  void writeBuffer(const DataBuffer& other, bool withLength);

 private:
  void prv_readSize(std::uint32_t size, const char* type);
  void prv_write(std::string_view bytes);
  void prv_writeFixed(std::uint64_t value, int size, bool sized);

  std::string bytes_;
  std::uint32_t position_ = 0;
};

}  // namespace kgx::utils
