#pragma once

#include <cstddef>
#include <cstdint>
#include <iosfwd>
#include <string>
#include <string_view>

namespace kmx::img {

struct ExifResult {
  enum type : std::uint32_t { Ok = 0, NoExif = 1983, UnknownByteAlignment = 1984, Corrupt = 1985 };
};
std::ostream& operator<<(std::ostream& out, ExifResult::type result);

// What cameras write into JPEG files. Texts keep their zero byte.
struct ExifInfo {
  // From a whole file. What was read before a failure stays.
  ExifResult::type parse(const std::uint8_t* data, std::size_t length);
  ExifResult::type parse(std::string_view bytes);

  std::uint8_t byteAlign = 0;  // 1 for little-endian
  std::string imageDescription;
  std::string make;
  std::string model;
  std::uint16_t orientation = 0;  // 1 upright, 3 upside down, 6 and 8 on a side; 0 unknown
  std::uint16_t bitsPerSample = 0;
  std::string software;
  std::string dateTime;
  std::string dateTimeOriginal;
  std::string dateTimeDigitized;
  std::string subSecTimeOriginal;
  std::string rightsNotice;
  double exposureTime = 0;
  double fNumber = 0;
  std::uint16_t isoSpeedRatings = 0;
  double shutterSpeedValue = 0;
  double exposureBiasValue = 0;
  double subjectDistance = 0;
  double focalLength = 0;
  std::uint16_t focalLengthIn35mm = 0;
  std::uint8_t flash = 0;
  std::uint16_t meteringMode = 0;
  std::uint32_t imageWidth = 0;
  std::uint32_t imageHeight = 0;
};

}  // namespace kmx::img
