/*
 * Writes the content of message kinds in two forms: bytes for the record and fields for the user
 * interface. Each writeContent here passes its fields in a fixed order to writeEntries, which
 * numbers them and picks a writeEntry overload by type. What belongs to this device or comes from
 * the context, such as a sticker's id, the group id or a picture's path, stays out of the bytes.
 */
#include "groups/core/messages/message_kinds.h"

#include "groups/common/data_buffer.h"
#include "groups/common/text.h"
#include "runtime/json/writer.h"

namespace kgx::data {

namespace {

using utils::DataBuffer;

void writeEntry(DataBuffer& out, std::uint8_t marker, const std::string& bytes) {
  out.writeByte(marker);
  out.writeString(bytes);
}

// The field's type picks the overload and so the width in the bytes: a 64-bit number takes length
// 8, a std::uint8_t length 1. Changing a field's type changes the format.
void writeEntry(DataBuffer& out, std::uint8_t marker, std::uint64_t number) {
  out.writeByte(marker);
  out.writeLong(number, true);
}

void writeEntry(DataBuffer& out, std::uint8_t marker, std::uint8_t number) {
  out.writeByte(marker);
  out.writeByte(number, true);
}

template <class Value>
void writeEntry(DataBuffer& out, std::uint8_t marker, const std::optional<Value>& value) {
  if (value) writeEntry(out, marker, *value);
}

// Their markers count from 1; message_reading.cpp has the same order.
void writeEntries(DataBuffer& out, const auto&... values) {
  // The comma fold runs from left to right, and an absent optional uses up its marker without
  // writing. A link with no caption or content type thus has its url at 1 and its filename still
  // at 4. A field put in before others would shift their markers.
  std::uint8_t marker = 0;
  (writeEntry(out, ++marker, values), ...);
}

}  // namespace

void GroupStickerMessage::writeContent(DataBuffer& out) const {
  writeEntries(out, stickerPackName, stickerName);
}

void GroupStickerMessage::writeKindFields(JsonWriter& element) const {
  element.add("type", "Sticker");
  if (stickerId) element.addQuoted("stickerId", stickerId);
}

void GroupGalleryPhotoMessage::writeContent(DataBuffer& out) const { writeEntries(out, caption); }

void GroupGalleryPhotoMessage::writeKindFields(JsonWriter& element) const {
  element.add("type", "Photo");
  element.add("pictureUri", utils::makeGroupPictureUri(groupId, common.timestamp));
}

void GroupQuoteMessage::writeContent(DataBuffer& out) const {
  writeEntries(out, source, quotedText, quotedTimestamp);
}

void GroupQuoteMessage::writeKindFields(JsonWriter& element) const {
  auto quote = element.add("type", "Quote").addObject("quote");
  if (!source.empty()) quote.add("source", source);
  quote.add("text", quotedText);
  if (quotedTimestamp) quote.add("timestamp", utils::toSecondsString(quotedTimestamp));
}

void GroupSystemMessage::writeContent(DataBuffer& out) const { writeEntries(out, systemType); }

void GroupSystemMessage::writeKindFields(JsonWriter& element) const {
  element.add("type", "System").add("systemType", "Expired");
}

void GroupSharedSystemMessage::writeContent(DataBuffer& out) const {
  writeEntries(out, systemType);
}

void GroupSharedSystemMessage::writeKindFields(JsonWriter& element) const {
  element.add("type", "System").add("systemType", "Screencap");
}

void GroupSharedUrlMessage::writeContent(DataBuffer& out) const {
  writeEntries(out, url, caption, contentType, filename, size);
  for (const auto& thumbnail : thumbnails) {
    DataBuffer inner;
    writeEntries(inner, thumbnail.url, thumbnail.x, thumbnail.y);
    // The marker follows the five fields above and repeats for each thumbnail, which is a block of
    // its own with markers that start again at 1.
    writeEntry(out, 6, inner.bytes());
  }
}

void GroupSharedUrlMessage::writeKindFields(JsonWriter& element) const {
  auto link = element.add("type", "SharedUrl").addObject("sharedUrl");
  link.add("url", url)
      .addOptional("caption", caption)
      .addOptional("contentType", contentType)
      .addOptional("filename", filename)
      .addOptionalNumber("size", size);
  if (thumbnails.empty()) return;
  auto list = link.addArray("thumbnails");
  for (const auto& each : thumbnails)
    list.addObject().add("url", each.url).addNumber("x", each.x).addNumber("y", each.y);
}

void GroupPictureMessage::writeContent(DataBuffer& out) const {
  writeEntries(out, caption, pictureData);
}

void GroupPictureMessage::writeKindFields(JsonWriter& element) const {
  auto picture = element.add("type", "Picture").addObject("picture");
  picture.add("caption", caption).add("picturePath", picturePath.string());
}

}  // namespace kgx::data
