/*
 * Builds messages from records, chat rows and context data, the reverse of the writing in
 * message_kinds.cpp. The record and row readers collect the common fields with commonOf;
 * deserializeContextData then walks the entries, takes the text and hands other markers to
 * readKind. For kinds with fields that calls fromBlob, which fills them through readEntries and
 * the readValue overload for their type. Unknown entries are skipped by their length, while a read
 * past the end becomes a corrupt record error.
 */
#include "groups/common/data_buffer.h"
#include "groups/common/errors.h"
#include "groups/common/files.h"
#include "groups/common/text.h"
#include "groups/core/messages/message_kinds.h"
#include "runtime/log/log.h"

namespace kgx::data {

namespace {

using database::Record;
using utils::DataBuffer;
using Common = GroupMessage::Common;
using Context = GroupMessage::Context;
using Message = std::unique_ptr<GroupMessage>;

constexpr char logName[] = "KGX::data::GroupContextMessage";

void readValue(DataBuffer& in, std::string& bytes) { bytes = in.readString(); }
void readValue(DataBuffer& in, std::uint64_t& number) { number = in.readLong(true); }
void readValue(DataBuffer& in, std::uint8_t& number) { number = in.readByte(true); }
// Declared here because readEntries needs it and its own body needs readEntries.
void readValue(DataBuffer& in, std::vector<SharedUrlThumbnail>& thumbnails);
template <class Value>
void readValue(DataBuffer& in, std::optional<Value>& value) {
  readValue(in, value.emplace());
}

void skipEntry(DataBuffer& in, std::uint8_t marker, std::string_view kind, const char* reader) {
  YUL_LOG(6) << "KGX::data::" << kind << reader << "Unknown key marker found=" << int{marker};
  in.skip(in.readVarint());
}

// Reads the entries within the next one into the fields, whose markers count from 1.
void readEntries(DataBuffer& outer, const char* kind, const char* reader, auto&... fields) {
  // readString takes the whole entry off outer, so reading its fields can't run into the next
  // entry.
  for (DataBuffer in(outer.readString()); in.available();) {
    const std::uint8_t marker = in.readByte();
    std::uint8_t each = 0;
    // The fold counts up to the marker, reads that field and stops. For marker 3 of a quote, the
    // first two comparisons fail and the third reads quotedTimestamp. With no match, such as
    // marker 9, the value is skipped. A repeated marker overwrites its field, except that
    // thumbnails grow by one.
    if (!((++each == marker && (readValue(in, fields), true)) || ...))
      skipEntry(in, marker, kind, reader);
  }
}

void readValue(DataBuffer& in, std::vector<SharedUrlThumbnail>& thumbnails) {
  // Runs once per thumbnail entry, so each adds an element; x and y stay 0 if their entries are
  // missing.
  auto& [url, x, y] = thumbnails.emplace_back();
  readEntries(in, "GroupSharedUrlMessage", "SharedUrlThumbnail::fromBlob: ", url, x, y);
}

template <class Kind, class... Fields>
std::unique_ptr<Kind> fromBlob(DataBuffer& in, const char* name, Kind message,
                               Fields Kind::*... fields) try {
  // The message comes in holding defaults, and fields without an entry keep them. A read error is
  // turned into one that names the kind.
  readEntries(in, name, "::fromBlob: ", message.*fields...);
  return std::make_unique<Kind>(std::move(message));
} catch (const utils::io_error& error) {
  YUL_LOG(2) << "KGX::data::" << name << "::fromBlob: " << error.what();
  throw utils::corrupt_record_error(std::string(name) + " corrupt data");
}

// Null, and nothing is read, for a marker of no known kind.
Message readKind(DataBuffer& in, std::uint8_t marker, const Common& common,
                 const Context& context) {
  switch (marker) {
    case MessageKind::Sticker: {
      using M = GroupStickerMessage;
      auto sticker =
          fromBlob(in, "GroupStickerMessage", M(common), &M::stickerPackName, &M::stickerName);
      // Called once the names are read, so that the callback can use them to fill in stickerId.
      context.onSticker(*sticker);
      return sticker;
    }
    case MessageKind::GalleryPhoto: {
      using M = GroupGalleryPhotoMessage;
      return fromBlob(in, "GroupGalleryPhotoMessage", M(common, context.groupId, ""), &M::caption);
    }
    case MessageKind::Quote: {
      using M = GroupQuoteMessage;
      return fromBlob(in, "GroupQuoteMessage", M(common), &M::source, &M::quotedText,
                      &M::quotedTimestamp);
    }
    case MessageKind::System: {
      using M = GroupSystemMessage;
      return fromBlob(in, "GroupSystemMessage", M(common), &M::systemType);
    }
    case MessageKind::SharedSystem: {
      using M = GroupSharedSystemMessage;
      return fromBlob(in, "GroupSharedSystemMessage", M(common), &M::systemType);
    }
    case MessageKind::SharedUrl: {
      using M = GroupSharedUrlMessage;
      return fromBlob(in, "GroupSharedUrlMessage", M(common), &M::url, &M::caption, &M::contentType,
                      &M::filename, &M::size, &M::thumbnails);
    }
    case MessageKind::StateChange:
      // A state change has no fields of its own; what its entry holds is passed over, and the
      // common fields carry the change.
      in.skip(in.readVarint());
      if (common.state == Record::State::Available) {
        YUL_LOG(5) << "KGX::data::GroupStateChangeMessage::fromBlob: "
                   << "state: Available, message sender pin=" << common.authorPin;
      }
      return std::make_unique<GroupStateChangeMessage>(common);
    case MessageKind::Picture: {
      using M = GroupPictureMessage;
      auto picture = fromBlob(in, "GroupPictureMessage", M(common), &M::caption, &M::pictureData);
      picture->picturePath = utils::paths::getPicturePath(context.photosDirectory, context.groupId,
                                                          common.timestamp, false);
      return picture;
    }
    default:
      return nullptr;
  }
}

// Of a record or a row.
Common commonOf(const auto& stored, std::string text, const Pin& author, const Context& context) {
  return {.recordKey = stored.key,
          .timestamp = stored.time,
          .text = std::move(text),
          .incoming = context.incoming,
          .authorPin = author,
          .senderUri = context.senderUri,
          .expiry = stored.expiry.value_or(0),
          .orderId = context.orderId,
          .state = stored.state};
}

Common commonOf(const Record& record, Record::Type::type type, const std::string& reader,
                const Context& context) {
  if (record.type() != type) throw utils::data_error(reader + " bad record value type");
  // The author is the part of the key after the first slash: 159/2a000001 gives 2a000001. A key
  // without a slash is refused.
  const auto slash = record.key.find('/');
  if (slash == record.key.npos) throw utils::data_error(reader + " bad record");
  // A record without a text starts with an empty one; for context data the text entry fills it
  // later.
  return commonOf(record, record.text() ? *record.text() : "",
                  utils::pin::fromString(record.key.substr(slash + 1)), context);
}

}  // namespace

Message GroupMessage::fromRecord(const Record& record, const Context& context) {
  return std::make_unique<GroupMessage>(
      commonOf(record, Record::Type::String, "GroupMessage", context));
}

Message GroupMessage::fromChatRecord(const database::ChatRecord& row, const Context& context) {
  if (row.type == MessageKind::Text)
    return std::make_unique<GroupMessage>(commonOf(row, row.message, row.authorPin, context));
  // The kind comes from the bytes, not from row.type, and a row without bytes ends in the empty
  // data error.
  return GroupContextMessage::deserializeContextData(
      row.contextData.value_or(""), commonOf(row, "", row.authorPin, context), context);
}

Message GroupContextMessage::fromRecord(const Record& record, const Context& context) {
  auto common = commonOf(record, Record::Type::ByteArray, "GroupContextMessage", context);
  return deserializeContextData(record.bytes() ? *record.bytes() : "", std::move(common), context);
}

Message GroupContextMessage::deserializeContextData(const std::string& bytes, Common common,
                                                    const Context& context) try {
  if (bytes.empty()) throw utils::data_error("GroupContextMessage empty data");
  for (DataBuffer in(bytes); in.available();) {
    const std::uint8_t marker = in.readByte();
    // The text has to be read before the kind, because readKind copies common into the message it
    // makes.
    if (marker == MessageKind::Text) {
      readEntries(in, "GroupContextMessage", "::deserializeTextMessage: ", common.text);
    } else if (auto message = readKind(in, marker, common, context)) {
      return message;
    } else {
      // readKind has left the buffer at the entry's length, which is where skipEntry has to start.
      skipEntry(in, marker, "GroupContextMessage", "::deserializeContextData: ");
    }
  }
  // No known kind was found, but the text can stand in for it. Without a text there is nothing to
  // show, so the data is refused.
  if (!common.text.empty()) return std::make_unique<GroupContextMessage>(std::move(common));
  YUL_LOG(3) << logName << "::deserializeContextData: "
             << "textMessage is empty and no valid object found";
  throw utils::corrupt_record_error("GroupContextMessage unknown data and corrupt alternateText");
} catch (const utils::io_error& error) {
  // Damage within a kind's fields doesn't get here as an io_error, since fromBlob has already
  // turned it into an error with the kind's name.
  YUL_LOG(2) << logName << "::deserializeContextData: " << error.what();
  throw utils::corrupt_record_error("GroupContextMessage corrupt data");
}

}  // namespace kgx::data
