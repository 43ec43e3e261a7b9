/*
 * Packs a record's type and value into one blob for the database and unpacks it again. The blob is
 * a kind byte followed by the unchanged content, so the byte alone tells text from bytes and a
 * missing value from an empty one. Rows are read by column position and written by parameter name,
 * and both ways go through decodeValue and encodeValue. type_ and value_ change together, so a
 * record without a value still has a type.
 */
#include "groups/storage/records/record.h"

#include <ostream>

#include "groups/common/errors.h"
#include "groups/common/text.h"
#include "runtime/db/query.h"

namespace kgx::database {

namespace {

// The first byte of a stored value.
enum Kind : char { Text = 4, Bytes = 5, NoText = 10, NoBytes = 11 };

}  // namespace

Record::State::type Record::toState(std::uint32_t number) {
  // Numbers between the known states and Unknown are not passed on as they are: 2 gives Recalled,
  // 3 gives Unknown.
  return number <= State::Recalled ? State::type(number) : State::Unknown;
}

Record Record::ofBytes(std::string key, std::string bytes) {
  Record record(std::move(key));
  record.setBytes(std::move(bytes));
  return record;
}

Record Record::read(yul::db::Query& row) {
  Record head("");
  // Columns are taken by position, so this order and the one below must stay that of columns, with
  // Key and Value last.
  row >> head.time >> head.timeReceived >> head.state >> head.pinAuthor >> head.pinCreator >>
      head.creatorRegistrationId >> head.expiry;
  std::string value;
  row >> head.key >> yul::db::blob(value);
  head.decodeValue(value);
  return head;
}

Record Record::readKeyAndValue(yul::db::Query& row) {
  Record record("");
  std::string value;
  row >> record.key >> yul::db::blob(value);
  record.decodeValue(value);
  return record;
}

void Record::bind(yul::db::Query& query) const {
  query.bind("@time", time)
      .bind("@timeReceived", timeReceived)
      .bind("@deleted", state)
      .bind("@pinA", pinAuthor)
      .bind("@pinC", pinCreator)
      .bind("@registrationId", creatorRegistrationId)
      .bind("@expiry", expiry)
      .bind("@key", key)
      .bind("@value", yul::db::Bytes{encodeValue()});
}

void Record::setText(std::string text) {
  type_ = Type::String;
  value_ = std::move(text);
}

void Record::setBytes(std::string bytes) {
  type_ = Type::ByteArray;
  value_ = std::move(bytes);
}

void Record::clearValue() {
  type_ = Type::String;
  value_.reset();
}

std::string Record::encodeValue() const {
  const bool isText = type_ == Type::String;
  // One byte: 10 for a missing text, 11 for missing bytes. An empty text is also one byte, but 4,
  // so the two stay apart.
  if (!value_) return {isText ? NoText : NoBytes};
  return char{isText ? Text : Bytes} + *value_;
}

// Both checks come before the first assignment: when this throws, the record keeps its former type
// and value.
void Record::decodeValue(std::string_view encoded) {
  if (encoded.empty()) throw utils::corrupt_record_error("Empty value");
  const char kind = encoded.front();
  if (kind != Text && kind != Bytes && kind != NoText && kind != NoBytes) {
    throw utils::corrupt_record_error("Bad type");
  }
  type_ = kind == Text || kind == NoText ? Type::String : Type::ByteArray;
  // The kinds without a value assign nothing below, so a value from before has to go here.
  value_.reset();
  if (kind == Text || kind == Bytes) value_ = encoded.substr(1);
}

// Gives the same bytes as encodeValue for a record with this text, so a query can compare them
// with a stored value: "hi" becomes 4, 'h', 'i'.
std::string Record::encodeText(std::string_view text) { return std::string(1, Text).append(text); }

std::optional<std::string> Record::decodeText(std::string_view encoded) {
  // Empty input, bytes and a missing text all give nothing, without an exception; the single byte
  // 4 gives an empty text.
  if (!encoded.starts_with(Text)) return {};
  return std::string(encoded.substr(1));
}

void Record::setAuthor(const yul::pin::Pin& pin, std::int64_t registrationId) {
  const yul::pin::Pin nobody;
  if (pinAuthor == nobody) pinAuthor = pin;
  if (pinCreator == nobody) pinCreator = pin;
  // The registration id belongs to the creator, not the author. If A created the record and B now
  // writes it, B can become the author, but B's id is not entered beside A's PIN.
  if (pinCreator == pin && !creatorRegistrationId) creatorRegistrationId = registrationId;
}

std::ostream& operator<<(std::ostream& out, const Record& record) {
  const yul::pin::Pin nobody;
  out << "Record(Key=" << utils::escape(record.key) << " Type=";
  if (record.type() == Record::Type::String) {
    // An empty text shows as Length=0, a missing one as Value=null.
    record.text() ? out << "String Length=" << record.text()->size() : out << "String Value=null";
  } else {
    record.bytes() ? out << "ByteArray-" << record.bytes()->size() : out << "ByteArray-null";
  }
  if (record.time) out << " Time=" << record.time;
  if (record.timeReceived) out << " TimeRcv=" << record.timeReceived;
  if (record.pinAuthor != nobody) out << " Author pin=" << record.pinAuthor;
  if (record.pinCreator != nobody) out << " Creator pin=" << record.pinCreator;
  if (record.creatorRegistrationId) out << " CreatorRegId=" << record.creatorRegistrationId;
  if (record.expiry) out << " Expiry=" << *record.expiry;
  if (record.state != Record::State::Available) out << " State=" << record.state;
  return out << ')';
}

std::ostream& operator<<(std::ostream& out, Record::State::type state) {
  switch (state) {
    case Record::State::Available:
      return out << "Available";
    case Record::State::Deleted:
      return out << "Deleted";
    case Record::State::Recalled:
      return out << "Recalled";
    case Record::State::Unknown:
      return out << "Unknown";
  }
  // Reached by a number that is none of the enumerators, such as 7.
  return out << static_cast<std::uint32_t>(state);
}

}  // namespace kgx::database
