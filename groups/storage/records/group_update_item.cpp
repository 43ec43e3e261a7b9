/*
 * Turns a group update into the bytes of its record, back again, and into JSON. The bytes start
 * with five tagged fields in fixed order, followed by optional ones that a single table describes
 * for both writer and reader. Reading throws on bad input internally, and fromByteVector turns
 * that into a log line and an empty answer. The contact's name and URI are worked out when the
 * JSON is written, not when the bytes are read.
 */
#include "groups/storage/records/group_update_item.h"

#include "groups/common/data_buffer.h"
#include "groups/common/errors.h"
#include "groups/common/uri.h"
#include "runtime/json/writer.h"
#include "runtime/log/log.h"

namespace kgx::data {

namespace {

using Type = GroupUpdateType;

constexpr const char* logName = "KGX::data::GroupUpdateItem";

// These numbers are in stored records, so changing one makes existing updates unreadable.
// Timestamp and ContactUri count on from the first, to 0x21 and 0x22.
enum Tag : std::uint8_t {
  UpdateType = 0x20,
  Timestamp,
  ContactUri,
  ContactPin = 0x32,
  IsUnread = 0x29
};

// The members that follow, each only with some types of updates.
struct Optional {
  std::uint8_t tag;
  std::optional<std::string> GroupUpdateItem::*member;
  std::uint32_t types;  // a bit for each
  const char* name;
};

template <class... Types>
constexpr std::uint32_t of(Types... types) {
  // Sets bit n for type n, so types must stay below 32. ListItemNew to ListItemDeleted are 3 to 6,
  // which gives 0x78.
  return (0 | ... | (1u << types));
}

constexpr std::uint32_t items =
    of(Type::ListItemNew, Type::ListItemChange, Type::ListItemCompleted, Type::ListItemDeleted);
constexpr std::uint32_t comments =
    of(Type::PictureCommentPost, Type::PictureCaptionChange, Type::PictureLike);
constexpr std::uint32_t all = ~0u;  // also those of programs to come
// Fields are written in this order but read in any. A new one needs an unused tag and a line here,
// and a line in toJson if it is to be shown.
constexpr Optional optionals[] = {
    {0x24, &GroupUpdateItem::itemId, items, "itemId"},
    {0x25, &GroupUpdateItem::messageId, comments | of(Type::ListCommentPost), "messageId"},
    {0x26, &GroupUpdateItem::groupListUri, items | of(Type::ListCommentPost), "groupListUri"},
    {0x27, &GroupUpdateItem::pictureUri, comments | of(Type::PicturePost), "pictureUri"},
    {0x28, &GroupUpdateItem::calendarAppointmentUri,
     of(Type::CalendarEventNew, Type::CalendarEventChange), "calendarUri"},
    {0x30, &GroupUpdateItem::name, all, "name"},
    {0x31, &GroupUpdateItem::itemName, all, "itemName"},
};

// Being an io_error too, it must be caught before that one, or its own text would be lost. The
// virtual base makes this class initialise runtime_error itself.
struct invalid_update : virtual utils::io_error {
  explicit invalid_update(const std::string& text) : std::runtime_error(text) {}
};

void expect(utils::DataBuffer& in, Tag tag, const char* name) {
  if (in.readByte() != tag) throw invalid_update(std::string(" invalid ") + name + " tag");
}

void readOptional(utils::DataBuffer& in, GroupUpdateItem& item) {
  const std::uint8_t tag = in.readByte();
  for (const auto& optional : optionals) {
    if (optional.tag != tag) continue;
    // Types from 32 on have no bit, and shifting that far would be undefined, so they may carry
    // just the fields open to all. An itemId on a PicturePost fails: 0x78 >> 1 is even. One such
    // field rejects the whole update.
    if (optional.types != all &&
        (item.updateType >= 32 || !(optional.types >> item.updateType & 1))) {
      throw invalid_update(std::string(" - ") + optional.name + " invalid tag and update type");
    }
    item.*optional.member = in.readString();
    return;
  }
  YUL_LOG(3) << logName << "::fromByteVector came across unknown tag, skipping";
  // Skipping works because an unknown field is expected to give its length first; new fields must
  // keep to that.
  in.skip(in.readVarint());
}

}  // namespace

// Doesn't check the optional members against the type. Callers must set just those that the type
// allows, as fromByteVector refuses the others.
std::string GroupUpdateItem::toByteVector() const {
  utils::DataBuffer out;
  out.writeByte(UpdateType);
  out.writeByte(updateType);
  out.writeByte(Timestamp);
  out.writeLong(timestamp);
  out.writeByte(ContactUri);
  out.writeString(contactUri);
  out.writeByte(ContactPin);
  out.writeString(contactPin.text());
  out.writeByte(IsUnread);
  out.writeBool(isUnread);
  for (const auto& optional : optionals) {
    // An empty string is written and comes back as one; just an absent member is left out.
    if (const auto& value = this->*optional.member) {
      out.writeByte(optional.tag);
      out.writeString(*value);
    }
  }
  return out.bytes();
}

std::optional<GroupUpdateItem> GroupUpdateItem::fromByteVector(std::uint32_t groupId,
                                                               NameResolver nameResolver,
                                                               const std::string& bytes,
                                                               std::string updateId) try {
  GroupUpdateItem item{.groupId = groupId, .updateId = std::move(updateId)};
  item.nameResolver = std::move(nameResolver);
  utils::DataBuffer in(bytes);
  expect(in, UpdateType, "UpdateType");
  item.updateType = Type::type(in.readByte());
  expect(in, Timestamp, "Timestamp");
  item.timestamp = in.readLong();
  expect(in, ContactUri, "ContactUri");
  item.contactUri = in.readString();
  expect(in, ContactPin, "Contact Pin");
  const std::string pin = in.readString();
  expect(in, IsUnread, "IsUnread");
  item.isUnread = in.readBool();
  // An update of this type has no optional fields, so any byte left over is caught by the check
  // below. For other types the loop runs to the end of the buffer.
  if (item.updateType != Type::SomebodyNewJoinsTheGroup) {
    while (in.available()) readOptional(in, item);
  }
  if (in.available()) throw invalid_update(" did not reach end of buffer");
  // An update without a PIN is dropped without a log line, while a malformed one throws and is
  // logged.
  if (pin.empty()) return {};
  item.contactPin = yul::pin::Pin(pin);
  return item;
} catch (const invalid_update& e) {
  YUL_LOG(2) << logName << "::fromByteVector" << e.what();
  return {};
} catch (const utils::io_error&) {
  YUL_LOG(2) << logName << "::fromByteVector end of buffer reached";
  return {};
} catch (const yul::pin::invalid_pin& e) {
  YUL_LOG(2) << logName << "::fromByteVector - couldn't build PIN: " << e.what();
  return {};
}

std::string GroupUpdateItem::getContactName() const {
  // The resolver is called when no name is set, and calling an empty std::function throws. So an
  // item needs one or the other before toJson.
  return contactName.empty() ? nameResolver(groupId, contactPin) : contactName;
}

// One that names a PIN alone becomes that of the member.
std::string GroupUpdateItem::prv_getContactUri() const try {
  const auto uri = utils::Uri::parse(contactUri);
  // A plus or minus sign means that the URI names more than a PIN already, so it is passed on
  // untouched.
  if (uri.text().find_first_of("+-") != std::string::npos) return contactUri;
  return utils::Uri::member(uri.getPin(), groupId).text();
} catch (const utils::invalid_uri& e) {
  YUL_LOG(2) << logName << "::prv_getContactUri - get contactUri: " << e.what();
  return contactUri;
}

void GroupUpdateItem::toJson(JsonWriter& element) const {
  // Indexed by update type, so the order must follow the enum. Types beyond the end can come out
  // of fromByteVector and are shown as "ERROR".
  constexpr const char* names[] = {
      "SomebodyNewJoinsTheGroup", "PicturePost",       "PictureCommentPost", "ListItemNew",
      "ListItemChange",           "ListItemCompleted", "ListItemDeleted",    "ListCommentPost",
      "PictureCaptionChange",     "PictureLike",       "CalendarEventNew",   "CalendarEventChange"};
  element.add("groupUri", utils::makeGroupUri(groupId))
      .addOptional("itemId", itemId)
      .addQuoted("timestamp", timestamp / 1000)
      .addOptional("messageId", messageId)
      .addOptional("groupListUri", groupListUri)
      .add("updateId", updateId)
      .addOptional("pictureUri", pictureUri)
      .add("updateType", updateType < std::size(names) ? names[updateType] : "ERROR")
      .add("contactName", getContactName())
      .add("contactUri", prv_getContactUri())
      .add("isUnread", isUnread)
      .addOptional("calendarAppointmentUri", calendarAppointmentUri)
      .addOptional("name", name)
      .addOptional("itemName", itemName);
}

}  // namespace kgx::data
