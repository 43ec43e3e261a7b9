/*
 * Turns the payload of a message into datums. `readDatums` prepares a blank record with what the
 * message itself supplies, and `readDatum` cuts off one outer element after another; a data
 * element then goes down through `readInnerDatum`, `readRecord` and `readTable`, which fill a copy
 * of that blank. Errors reach differently far: a utils::io_error within a data element is logged
 * there and costs that element, while one from the outer lengths or from a members request leaves
 * `readDatums` and costs the whole message.
 */
#include <optional>

#include "groups/common/data_buffer.h"
#include "groups/common/errors.h"
#include "groups/common/text.h"
#include "groups/sync/wire/framing.h"
#include "groups/sync/wire/kgxd_datums.h"
#include "groups/sync/wire/kgxd_tags.h"
#include "runtime/log/log.h"

// Each element is read from a buffer of its own, so that nothing in it reaches into the next.
namespace kgx::msg::kgxd {

namespace {

using database::Record;
using utils::DataBuffer;
using Tag = PayloadTag;

constexpr char logName[] = "KGX::sync::IncomingKgxdMessage";
constexpr char recordLogName[] = "KGX::msg::kgxd::IncomingRecordMessage ";
constexpr char requestLogName[] = "KGX::msg::kgxd::IncomingMembersRequest::construct: ";

// With `sized`, a length stands before the number, as in 34 04 0000000b for an author. Without it
// the four bytes stand alone, as in the entry of a members request.
Pin readPin(DataBuffer& in, bool sized) { return Pin(utils::toString(in.readInt(sized), 8)); }

// Passes over a length and its content, and answers where that begins.
std::uint32_t skipContent(DataBuffer& in) {
  // The length is the sender's claim, so it is held against what is left before the position
  // moves. For 20 0a and ten bytes, the position ends at 12 and the answer is 2.
  const std::uint32_t size = in.readVarint();
  if (size > in.available()) throw utils::eof_error("Past end of buffer");
  in.skip(size);
  return in.position() - size;
}

// The fields may come in any order, and of a repeated one the last counts. Fields with an unknown
// tag are skipped, so they don't cost the record.
void readExtension(DataBuffer in, Record& record) {
  while (in.available()) {
    if (takeTag(in, Tag::Expiry)) {
      record.expiry = in.readLong(true);
      YUL_LOG(6) << recordLogName << "Expiry:" << *record.expiry;
    } else if (takeTag(in, Tag::State)) {
      const unsigned state = in.readByte(true);
      YUL_LOG(6) << recordLogName << "State:" << state;
      record.state = Record::toState(state);
      // A state without a meaning here doesn't cost the record either: it is kept, marked as
      // Unknown.
      if (record.state == Record::State::Unknown) {
        YUL_LOG(5) << recordLogName << "Unknown State:" << state;
      } else {
        YUL_LOG(6) << recordLogName << "State:" << record.state;
      }
    } else if (takeTag(in, Tag::RegistrationId)) {
      record.creatorRegistrationId = static_cast<std::int64_t>(in.readLong(true));
      YUL_LOG(6) << recordLogName << "RegId:" << record.creatorRegistrationId;
    } else {
      YUL_LOG(5) << recordLogName
                 << "Unexpected tag received, skipping: " << utils::toString(in.peekByte(), 2);
      skipElement(in);
    }
  }
}

// Called only when something follows the key, which must then be a text or bytes. What comes after
// the value is looked at just for a second value.
void readValue(DataBuffer& in, Record& record) {
  if (takeTag(in, Tag::Text)) {
    record.setText(in.readString());
  } else if (takeTag(in, Tag::Bytes)) {
    record.setBytes(in.readString());
  } else {
    YUL_LOG(3) << recordLogName << ": Bad record value type: " << utils::toString(in.peekByte(), 2);
    throw utils::serialization_error("Unexpected tag");
  }
  if (takeTag(in, Tag::Text) || takeTag(in, Tag::Bytes))
    throw utils::serialization_error("Duplicate value");
}

// A table's creation is a record that ends after its time.
std::optional<Datum> readTable(DataBuffer in, Record record) {
  // The order is fixed: name, author, creator, time, key, value. The two pins may be absent and
  // then stay as the blank record had them; without a name, a time or, if anything follows the
  // time, a key, there is no datum.
  if (!takeTag(in, Tag::Name)) return {};
  std::string table = in.readString();
  if (takeTag(in, Tag::Author)) record.pinAuthor = readPin(in, true);
  if (takeTag(in, Tag::Creator)) record.pinCreator = readPin(in, true);
  if (!takeTag(in, Tag::Time)) return {};
  record.time = in.readLong(true);
  // For 21 04 "Cal:" 35 08 and a time of 7, nothing is left here, so table Cal: was created at 7.
  // Pins read before are dropped, as a creation has no place for them.
  if (!in.available()) return CreateTableMessage{std::move(table), record.time};

  if (!takeTag(in, Tag::Key)) return {};
  record.key = in.readString();
  if (in.available()) {
    readValue(in, record);
  } else {
    YUL_LOG(6) << recordLogName << ": Read empty record: " << utils::escape(record.key) << ", "
               << utils::escape(table);
  }
  YUL_LOG(6) << recordLogName << ": table=" << utils::escape(table) << ' ' << record;
  return RecordMessage{std::move(table), std::move(record)};
}

// Takes a record with or without its extension. With one, the buffer holds the extension, then the
// tag and length of the data element, then the table, as `readDatum` put them together.
std::optional<Datum> readRecord(DataBuffer& in, Record record) {
  if (takeTag(in, Tag::RecordExtension)) {
    readExtension(DataBuffer(in.readString()), record);
    if (!takeTag(in, Tag::Data)) {
      YUL_LOG(5) << recordLogName << "No PayloadData found, malformed message.";
      return {};
    }
    // The length of the data element is passed over unused: `readDatum` has already checked it,
    // and the buffer ends where that element does.
    in.readVarint();
  }
  std::optional<Datum> datum;
  if (takeTag(in, Tag::Table)) datum = readTable(DataBuffer(in.readString()), std::move(record));
  if (!datum) YUL_LOG(6) << recordLogName << ": No record parsed";
  return datum;
}

// `blank` has what a record gets from its message.
std::optional<Datum> readInnerDatum(DataBuffer in, const Record& blank) try {
  if (takeTag(in, Tag::Hello)) {
    DataBuffer hello(in.readString());
    expectTag(hello, Tag::Name, "Expecting 0x21 after 0x11");
    return HelloMessage{hello.readString()};
  }
  if (takeTag(in, Tag::AllDelivered)) {
    // Before a record it is an id, which nobody needs.
    const std::uint64_t value = in.readLong(true);
    if (!in.available()) return AllDeliveredMessage{value};
  }
  if (in.peekByte() == Tag::RecordExtension || in.peekByte() == Tag::Table)
    return readRecord(in, blank);
  YUL_LOG(5) << logName << "::prv_readInnerDatum: no update";
  return {};
} catch (const utils::io_error& error) {
  YUL_LOG(5) << logName << "::prv_readInnerDatum: " << error.what();
  return {};
}

MembersRequest readMembersRequest(DataBuffer in) {
  MembersRequest request;
  while (in.available()) {
    // Tag and content are both taken before the tag is judged, so that an unknown entry is passed
    // over whole.
    const unsigned tag = in.readByte();
    DataBuffer entry(in.readString());
    if (tag != Tag::Member) {
      YUL_LOG(3) << requestLogName << "Unknown tag found=" << tag;
      continue;
    }
    // An entry is twelve bytes, eight of id and four of pin. A shorter one throws, and no handler
    // here stops that.
    const auto id = static_cast<std::int64_t>(entry.readLong());
    request.members.push_back({id, readPin(entry, false)});
    YUL_LOG(6) << requestLogName << "adding id=" << id << " pin=" << request.members.back().pin;
  }
  return request;
}

std::optional<Datum> readDatum(DataBuffer& in, const Record& blank) {
  const std::uint8_t tag = in.readByte();
  const std::uint32_t start = skipContent(in);
  // Copies from `start` up to wherever the position is when it is called, not when it is defined.
  // The case of an extension relies on this.
  const auto content = [&] { return DataBuffer(in.bytes().substr(start, in.position() - start)); };
  switch (tag) {
    case Tag::Ping:
      return PingMessage{};
    case Tag::MembersRequest:
      return readMembersRequest(content());
    case Tag::Data:
      return readInnerDatum(content(), blank);
    case Tag::DataExtension:
      // Extension and data are handed on as one piece. With 22 19 (25 bytes) and 20 23 (35 bytes),
      // `start` is 2 and the position ends at 64, so the content is 62 bytes: 25, the two of the
      // inner tag and length, and 35. If no data follows, the next element is left for the next
      // call.
      if (takeTag(in, Tag::Data)) {
        skipContent(in);
        return readInnerDatum(content(), blank);
      }
      YUL_LOG(2) << logName << "::pro_readDatums: PayloadTag::DataExtension couldn't locate the "
                 << "Data tag for the remaining record data.22 len=" << in.position() - start;
      return {};
    default:
      YUL_LOG(6) << logName << "::pro_readDatums: unexpected tag " << utils::toString(tag, 2)
                 << " len=" << in.position() - start;
      return {};
  }
}

}  // namespace

std::vector<Datum> readDatums(DataBuffer in, const Pin& sender, std::uint64_t timeReceived) {
  // Each record starts as a copy of this one, so a pin that its bytes do name replaces the
  // sender's.
  Record blank("");
  blank.pinAuthor = blank.pinCreator = sender;
  blank.timeReceived = timeReceived;
  std::vector<Datum> datums;
  while (in.available()) {
    if (auto datum = readDatum(in, blank)) datums.push_back(std::move(*datum));
  }
  return datums;
}

}  // namespace kgx::msg::kgxd
