#pragma once

#include <cstddef>
#include <cstdint>
#include <string_view>

// Entries of the TIFF directories that EXIF is made of.
namespace kmx::img {

struct ExifType {
  enum type : std::uint16_t {
    Byte = 1,
    Ascii = 2,
    Short = 3,
    Long = 4,
    Rational = 5,
    Undefined = 7,
    SignedLong = 9,
    SignedRational = 10
  };
};

// The values that don't belong to the type stay empty, as do those that lie outside the buffer.
struct ExifEntry {
  std::uint16_t tag = 0;  // 255 for types that no reader looks for
  std::uint16_t type = 0;
  std::uint32_t value = 0;  // or its offset from the TIFF header
  std::uint32_t count = 0;
  std::string_view text;  // in the buffer, with its zero byte
  std::uint16_t shortValue = 0;
  std::uint32_t longValue = 0;
  double rationalValue = 0;
  std::uint8_t byteValue = 0;
};

constexpr std::size_t exifEntrySize = 12;

std::uint16_t readExifU16(const std::uint8_t* bytes, bool littleEndian);
std::uint32_t readExifU32(const std::uint8_t* bytes, bool littleEndian);

// The entry itself must lie inside the buffer.
ExifEntry decodeExifEntry(const std::uint8_t* buffer, std::size_t entryOffset, bool littleEndian,
                          std::size_t tiffBase, std::size_t bufferLength);

}  // namespace kmx::img
