/*
 * Decodes one 12-byte directory entry in either byte order. Tag, type, count and value are read at
 * offsets 0, 2, 4 and 8, then the type decides which typed field is filled, from the value itself
 * or from the place it points to.
 */
#include "transfer/images/exif_entry.h"

namespace kmx::img {

// The bytes 12 34 give 0x3412 in little-endian and 0x1234 otherwise.
std::uint16_t readExifU16(const std::uint8_t* bytes, bool littleEndian) {
  return littleEndian ? bytes[0] | bytes[1] << 8 : bytes[0] << 8 | bytes[1];
}

std::uint32_t readExifU32(const std::uint8_t* bytes, bool littleEndian) {
  const std::uint32_t first = readExifU16(bytes, littleEndian);
  const std::uint32_t second = readExifU16(bytes + 2, littleEndian);
  return littleEndian ? second << 16 | first : first << 16 | second;
}

ExifEntry decodeExifEntry(const std::uint8_t* buffer, std::size_t entryOffset, bool littleEndian,
                          std::size_t tiffBase, std::size_t bufferLength) {
  const std::uint8_t* const bytes = buffer + entryOffset;
  const std::uint8_t* const valueField = bytes + 8;
  ExifEntry entry;
  entry.tag = readExifU16(bytes, littleEndian);
  entry.type = readExifU16(bytes + 2, littleEndian);
  entry.count = readExifU32(bytes + 4, littleEndian);
  entry.value = readExifU32(valueField, littleEndian);

  // Null if the range ends outside the buffer. In 32 bits, 10 + 4294967288 + 8 would wrap to 10
  // and pass.
  const auto at = [&](std::uint64_t length) -> const std::uint8_t* {
    return std::uint64_t{tiffBase} + entry.value + length <= bufferLength
               ? buffer + tiffBase + entry.value
               : nullptr;
  };
  switch (entry.type) {
    case ExifType::Byte:
      entry.byteValue = *valueField;
      break;
    case ExifType::Ascii:
      // Up to 4 bytes are stored in the value field itself. The text is a view, so it must not
      // outlive the buffer.
      if (const auto* const text = entry.count <= 4 ? valueField : at(entry.count)) {
        entry.text = {reinterpret_cast<const char*>(text), entry.count};
      }
      break;
    case ExifType::Short:
      entry.shortValue = readExifU16(valueField, littleEndian);
      break;
    case ExifType::Long:
      entry.longValue = entry.value;
      break;
    case ExifType::Rational:
      if (const auto* const numbers = at(8)) {
        const std::uint32_t denominator = readExifU32(numbers + 4, littleEndian);
        if (denominator) {
          entry.rationalValue =
              static_cast<double>(readExifU32(numbers, littleEndian)) / denominator;
        }
      }
      break;
    case ExifType::Undefined:
    case ExifType::SignedLong:
    case ExifType::SignedRational:
      break;
    default:
      // Hides the entry from readers, who go by tag.
      entry.tag = 255;
  }
  return entry;
}

}  // namespace kmx::img
