/*
 * Finds the Exif segment in a file's bytes and copies the tags it knows into an ExifInfo. The main
 * directory is walked first, because one of its entries holds the offset of the camera directory,
 * which is walked second. Each entry is decoded, matched by tag in setMain or setCamera, and
 * handed to the overload of set for the field's C++ type, which ignores an entry of another type.
 * Offsets and counts from the file are checked against its length before they are followed.
 */
#include "transfer/images/exif.h"

#include <cstring>

#include "runtime/log/names.h"
#include "transfer/images/exif_entry.h"

namespace kmx::img {
namespace {

// These set a field when the entry has the field's type. Only the first text counts: thousands of
// entries may all claim the whole file as theirs.
void set(std::string& field, const ExifEntry& entry) {
  // A text that came out empty, such as one outside the buffer, leaves the field open for a later
  // entry.
  if (entry.type == ExifType::Ascii && field.empty()) field = entry.text;
}
void set(std::uint16_t& field, const ExifEntry& entry) {
  if (entry.type == ExifType::Short) field = entry.shortValue;
}
// Of repeated numbers the last one counts. A zero denominator arrives here as 0 and is stored as
// such.
void set(double& field, const ExifEntry& entry) {
  if (entry.type == ExifType::Rational) field = entry.rationalValue;
}
// Picture sizes may be written in either width, so both types are taken.
void set(std::uint32_t& field, const ExifEntry& entry) {
  if (entry.type == ExifType::Long) field = entry.longValue;
  if (entry.type == ExifType::Short) field = entry.shortValue;
}

constexpr std::uint16_t exifDirectory = 34665;

// Tags without a case are ignored, among them the 255 that decodeExifEntry gives to types it
// doesn't know.
void setMain(ExifInfo& info, const ExifEntry& entry) {
  switch (entry.tag) {
    case 258:
      return set(info.bitsPerSample, entry);
    case 270:
      return set(info.imageDescription, entry);
    case 271:
      return set(info.make, entry);
    case 272:
      return set(info.model, entry);
    case 274:
      return set(info.orientation, entry);
    case 305:
      return set(info.software, entry);
    case 306:
      return set(info.dateTime, entry);
    case 33432:
      return set(info.rightsNotice, entry);
  }
}

void setCamera(ExifInfo& info, const ExifEntry& entry) {
  switch (entry.tag) {
    case 33434:
      return set(info.exposureTime, entry);
    case 33437:
      return set(info.fNumber, entry);
    case 34855:
      return set(info.isoSpeedRatings, entry);
    case 36867:
      return set(info.dateTimeOriginal, entry);
    case 36868:
      return set(info.dateTimeDigitized, entry);
    case 37377:
      return set(info.shutterSpeedValue, entry);
    case 37380:
      return set(info.exposureBiasValue, entry);
    case 37382:
      return set(info.subjectDistance, entry);
    case 37383:
      return set(info.meteringMode, entry);
    case 37385:
      if (entry.type == ExifType::Short) info.flash = entry.shortValue != 0;
      return;
    case 37386:
      return set(info.focalLength, entry);
    case 37521:
      return set(info.subSecTimeOriginal, entry);
    case 40962:
      return set(info.imageWidth, entry);
    case 40963:
      return set(info.imageHeight, entry);
    case 41989:
      return set(info.focalLengthIn35mm, entry);
  }
}

}  // namespace

ExifResult::type ExifInfo::parse(std::string_view bytes) {
  return parse(reinterpret_cast<const std::uint8_t*>(bytes.data()), bytes.size());
}

ExifResult::type ExifInfo::parse(const std::uint8_t* data, std::size_t length) {
  // This returns before the fields are cleared, so null or empty input leaves them as they were.
  if (!data || !length) return ExifResult::NoExif;
  *this = {};

  const std::string_view bytes(reinterpret_cast<const char*>(data), length);
  std::size_t marker = 0;
  while (true) {  // others use such segments too
    marker = bytes.find("\xFF\xE1", marker);
    // A marker too close to the end to have a length counts as no EXIF.
    if (marker == bytes.npos || marker + 4 > length) return ExifResult::NoExif;
    const std::size_t segment = readExifU16(data + marker + 2, false);
    // The length counts its own 2 bytes but not the marker. 16 is the least that holds them, the 6
    // of the name and the 8 of the TIFF header, so the header can be read below without further
    // checks.
    if (segment < 16 || marker + 2 + segment > length) return ExifResult::Corrupt;
    // The sixth byte compared is the literal's own terminating zero.
    if (!std::memcmp(data + marker + 4, "Exif\0", 6)) break;
    marker += 2 + segment;
  }

  // Behind 2 bytes of marker, 2 of length and 6 of name. Offsets in the directories count from
  // here.
  const std::size_t tiff = marker + 10;
  const bool isLittle = !std::memcmp(data + tiff, "II", 2);
  if (!isLittle && std::memcmp(data + tiff, "MM", 2)) return ExifResult::UnknownByteAlignment;
  byteAlign = isLittle;
  if (readExifU16(data + tiff + 2, isLittle) != 42) return ExifResult::Corrupt;

  // A directory has its number of entries, these, and a link of 4 bytes. Offsets may be anything.
  const auto walk = [&](std::uint64_t directory, auto set) {
    // The sums are in 64 bits, so an offset near 2^32 can't wrap round to a small one.
    if (directory + 2 > length) return false;
    const std::uint64_t count = readExifU16(data + directory, isLittle);
    // Checked for the whole directory at once, which gives decodeExifEntry the room it requires.
    // One entry needs 2 + 12 + 4 = 18 bytes.
    if (directory + 6 + exifEntrySize * count > length) return false;
    for (std::uint64_t i = 0; i < count; ++i) {
      set(decodeExifEntry(data, directory + 2 + exifEntrySize * i, isLittle, tiff, length));
    }
    return true;
  };
  // 0 stands for no camera directory; a real one lies at 10 or beyond, as the TIFF header does.
  std::uint64_t camera = 0;
  const auto setField = [&](const ExifEntry& entry) {
    if (entry.tag == exifDirectory) camera = std::uint64_t{tiff} + entry.value;
    setMain(*this, entry);
  };
  if (!walk(std::uint64_t{tiff} + readExifU32(data + tiff + 4, isLittle), setField)) {
    return ExifResult::Corrupt;
  }
  // A link that leads past the end is no failure, and the main fields count. A directory that
  // begins inside but doesn't fit is corrupt.
  if (!camera || camera + 4 > length) return ExifResult::Ok;
  return walk(camera, [&](const ExifEntry& entry) { setCamera(*this, entry); })
             ? ExifResult::Ok
             : ExifResult::Corrupt;
}

std::ostream& operator<<(std::ostream& out, ExifResult::type result) {
  return yul::log::printName(out, result,
                             {{ExifResult::Ok, "Ok"},
                              {ExifResult::NoExif, "NoExif"},
                              {ExifResult::UnknownByteAlignment, "UnknownByteAlignment"},
                              {ExifResult::Corrupt, "Corrupt"}});
}

}  // namespace kmx::img
