/*
 * Writes datums as the elements that the reader of this format takes apart, estimates their size
 * and finds the flags of their tables. `serialize` and `serializedSize` pick an overload of
 * `write` or `sizeOf` by the datum's type, so a new kind of datum doesn't compile until it has
 * both. The two go by the same conditions, `hasExtension`, `hasState` and `valueOf`, and have to
 * change together, or the estimate drifts from what is written.
 */
#include "groups/common/constants.h"
#include "groups/common/data_buffer.h"
#include "groups/sync/wire/framing.h"
#include "groups/sync/wire/kgxd_datums.h"
#include "groups/sync/wire/kgxd_tags.h"

namespace kgx::msg::kgxd {

namespace {

using database::Record;
using utils::DataBuffer;
using Tag = PayloadTag;

// One rule for the name of a table: equal to `name`, or beginning with it.
struct TableFlags {
  enum Match { Is, Starts } match;
  std::string_view name;
  std::uint32_t flags;
};
using enum TableFlags::Match;

// Each flag is a single bit, so that a message can join those of its datums with a bitwise or. The
// first rule that fits decides, which makes the order count wherever a name fits two.
constexpr TableFlags flagsOfTables[] = {
    {Starts, tables::messages, 1},    {Starts, tables::contexts, 1},
    {Is, tables::pictureCaptions, 2}, {Starts, "PHOTOS:K", 512},
    {Starts, tables::lists, 4},       {Starts, tables::listComments, 1024},
    {Is, tables::calendar, 8},        {Is, tables::groupMembers, 16},
    {Is, tables::admin, 32},          {Is, tables::server, 32},
    {Is, tables::memberInfo, 64},     {Is, tables::version, 64},
    {Is, tables::statusMessage, 64},  {Is, tables::typing, 128},
    {Is, tables::pictures, 256},      {Is, tables::pictureVersions, 256},
    {Is, tables::pictureFiles, 256},
};

std::uint32_t tableFlags(std::string_view table) {
  for (const auto& [match, name, flags] : flagsOfTables) {
    if (match == Is ? table == name : table.starts_with(name)) return flags;
  }
  return 0;
}

// Null when the record has neither, which is how a deletion is told from a change.
const std::string* valueOf(const Record& record) {
  return record.text() ? record.text() : record.bytes();
}

// Also true for a deleted record, whose state is then not written: with no id or expiry either,
// its extension is the empty 22 02 15 00.
bool hasExtension(const Record& record) {
  return record.creatorRegistrationId || record.expiry || record.state != Record::State::Available;
}

// That a record is deleted, no member learns by its state.
bool hasState(const Record& record) { return record.state > Record::State::Deleted; }

void writeLong(DataBuffer& out, Tag::type tag, std::uint64_t value) {
  out.writeByte(tag);
  out.writeLong(value, true);
}

// The inner element is finished first, because the outer length has to count its tag and length
// too. Eight bytes of content become 13 08 and those, ten bytes in all, and then 20 0a and these.
void writeNested(DataBuffer& out, Tag::type outer, Tag::type inner, const DataBuffer& content) {
  DataBuffer element;
  writeElement(element, inner, content.bytes());
  writeElement(out, outer, element.bytes());
}

void write(const PingMessage&, DataBuffer& out) { writeElement(out, Tag::Ping, ""); }

void write(const AllDeliveredMessage& datum, DataBuffer& out) {
  DataBuffer content;
  // Written without a length, since that of the element around it serves: the reader sees 13 08
  // and the time.
  content.writeLong(datum.time);
  writeNested(out, Tag::Data, Tag::AllDelivered, content);
}

void write(const HelloMessage& datum, DataBuffer& out) {
  DataBuffer content;
  writeElement(content, Tag::Name, datum.name);
  writeNested(out, Tag::Data, Tag::Hello, content);
}

void write(const CreateTableMessage& datum, DataBuffer& out) {
  DataBuffer content;
  writeElement(content, Tag::Name, datum.table);
  writeLong(content, Tag::Time, datum.time);
  writeNested(out, Tag::Data, Tag::Table, content);
}

void write(const MembersRequest& datum, DataBuffer& out) {
  DataBuffer content;
  for (const auto& member : datum.members) {
    DataBuffer entry;
    entry.writeLong(member.registrationId);
    entry.writeInt(member.pin.toUint32());
    writeElement(content, Tag::Member, entry.bytes());
  }
  writeElement(out, Tag::MembersRequest, content.bytes());
}

void writeExtension(const Record& record, DataBuffer& out) {
  DataBuffer content;
  if (record.creatorRegistrationId)
    writeLong(content, Tag::RegistrationId, record.creatorRegistrationId);
  if (record.expiry) writeLong(content, Tag::Expiry, *record.expiry);
  if (hasState(record)) {
    content.writeByte(Tag::State);
    content.writeByte(static_cast<std::uint8_t>(record.state), true);
  }
  writeNested(out, Tag::DataExtension, Tag::RecordExtension, content);
}

void write(const RecordMessage& datum, DataBuffer& out) {
  const Record& record = datum.record;
  // The extension goes directly before its data; the reader looks for the data nowhere else.
  if (hasExtension(record)) writeExtension(record, out);
  DataBuffer content;
  const auto writePin = [&](Tag::type tag, const Pin& pin) {
    // A pin that isn't set is left out, and the reader then puts the sender in its place.
    if (pin == Pin()) return;
    content.writeByte(tag);
    content.writeInt(pin.toUint32(), true);
  };
  writeElement(content, Tag::Name, datum.table);
  writePin(Tag::Author, record.pinAuthor);
  writePin(Tag::Creator, record.pinCreator);
  writeLong(content, Tag::Time, record.time);
  writeElement(content, Tag::Key, record.key);
  // Without a value, the element ends after the key, and that is what a deletion looks like to the
  // reader.
  if (const auto* value = valueOf(record))
    writeElement(content, record.text() ? Tag::Text : Tag::Bytes, *value);
  writeNested(out, Tag::Data, Tag::Table, content);
}

std::size_t sizeOf(const PingMessage&) { return 2; }
std::size_t sizeOf(const AllDeliveredMessage&) { return 12; }
std::size_t sizeOf(const HelloMessage& datum) { return datum.name.size() + 6; }
std::size_t sizeOf(const CreateTableMessage& datum) { return datum.table.size() + 16; }
// Per member, a tag, a length and twelve bytes; the 2 is for the tag and length around them,
// taking the length as one byte.
std::size_t sizeOf(const MembersRequest& datum) { return 14 * datum.members.size() + 2; }

std::size_t sizeOf(const RecordMessage& datum) {
  const Record& record = datum.record;
  // The fixed parts take 18 bytes while lengths fit in one byte: 4 for the two outer elements, 2
  // for the name, 10 for the time, 2 for the key. The other 5 leave room for longer lengths, as do
  // 4 of the 6 added for a value.
  std::size_t size = datum.table.size() + record.key.size() + 23;
  if (record.pinAuthor != Pin()) size += 6;
  if (record.pinCreator != Pin()) size += 6;
  if (const auto* value = valueOf(record)) size += value->size() + 6;
  if (hasExtension(record)) size += 4;
  if (record.creatorRegistrationId) size += 10;
  if (record.expiry) size += 10;
  if (hasState(record)) size += 3;
  return size;
}

}  // namespace

void serialize(const Datum& datum, DataBuffer& out) {
  std::visit([&](const auto& each) { write(each, out); }, datum);
}

std::size_t serializedSize(const Datum& datum) {
  return std::visit([](const auto& each) { return sizeOf(each); }, datum);
}

std::uint32_t appSubType(const Datum& datum) {
  if (const auto* creation = std::get_if<CreateTableMessage>(&datum))
    return tableFlags(creation->table);
  const auto* change = std::get_if<RecordMessage>(&datum);
  // Deletions have no flags: a text in IM: gives 1, its deletion 0. Datums without a table give 0
  // as well.
  return change && valueOf(change->record) ? tableFlags(change->table) : 0;
}

}  // namespace kgx::msg::kgxd
