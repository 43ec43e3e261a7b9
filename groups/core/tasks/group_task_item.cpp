#include "groups/core/tasks/group_task_item.h"

#include <algorithm>

#include "groups/common/data_buffer.h"
#include "groups/common/errors.h"
#include "groups/common/text.h"
#include "groups/core/contacts/contact_manager.h"
#include "groups/storage/database_manager.h"
#include "runtime/json/writer.h"
#include "runtime/log/log.h"

namespace kgx::data {

namespace {

using database::Record;
using utils::DataBuffer;
using utils::Uri;

constexpr char logName[] = "KGX::data::GroupTaskItem";

// All by value.
constexpr std::string_view statusNames[] = {"Waiting", "Pending", "Completed", "Deferred"};
constexpr std::string_view priorityNames[] = {"High", "Normal", "Low"};
constexpr std::string_view leadNames[] = {"Never",          "1 day before",  "2 days before",
                                          "3 days before",  "1 week before", "2 weeks before",
                                          "3 weeks before", "1 month before"};
constexpr std::uint64_t day = 86400000;
constexpr std::uint64_t leadTimes[] = {forever, day,      2 * day,  3 * day,
                                       7 * day, 14 * day, 21 * day, 30 * day};

const auto& entryOf(const auto& table, auto value) { return table[static_cast<int>(value)]; }

template <class Enum>
std::optional<Enum> valueOf(const auto& table, const auto& entry) {
  const auto found = std::ranges::find(table, entry);
  if (found == std::end(table)) return std::nullopt;
  return static_cast<Enum>(found - std::begin(table));
}

// A record's bytes are fields, each after its tag.
enum Tag : std::uint8_t {
  Name = 0,
  Status = 1,
  Flags = 2,
  Priority = 3,
  DueDate = 4,
  LeadTime = 5,
  Category = 6,
  AssignedToContact = 7,
  AssignedToString = 9,
  WithoutValue = 10,
  PreviousName = 11,
  PreviousStatus = 12,
  Creator = 13,
  UnusedText = 14,
  CompletedBy = 15,
  OtherUnusedText = 16,
};
constexpr std::uint8_t deletedFlag = 1, modifiedFlag = 2;

// They count from 1 there.
template <class Enum>
Enum readEnum(DataBuffer& in, Enum last) {
  return static_cast<Enum>(std::clamp(in.readByte(true) - 1, 0, static_cast<int>(last)));
}

void readField(DataBuffer& in, GroupTaskItem& item) {
  auto& task = item.content;
  const auto readPin = [&] { return Pin(utils::toString(in.readInt(true))); };
  const auto uriOf = [&](const Pin& pin) {
    return item.contacts->getContactURI(item.groupId, pin);
  };
  switch (const std::uint8_t tag = in.readByte()) {
    case Name:
      task.name = in.readString();
      break;
    case Status:
      task.status = readEnum(in, TaskStatus::Deferred);
      break;
    case Flags: {
      const std::uint8_t flags = in.readByte(true);
      task.deleted = flags & deletedFlag;
      task.modified = flags & modifiedFlag;
      break;
    }
    case Priority:
      task.priority = readEnum(in, TaskPriority::Low);
      break;
    case DueDate:
      task.dueDate = in.readLong(true);
      break;
    case LeadTime:
      task.makeHighPriority =
          valueOf<MakeHighPriority>(leadTimes, in.readLong(true)).value_or(MakeHighPriority::Never);
      break;
    case Category:
      task.category = in.readString();
      break;
    case AssignedToContact:
      task.assignedToContact = uriOf(readPin());
      break;
    case AssignedToString:
      task.assignedToString = in.readString();
      break;
    case PreviousName:
      task.previousName = in.readString();
      break;
    case PreviousStatus:
      task.previousStatus = readEnum(in, TaskStatus::Deferred);
      break;
    case Creator: {
      const Pin creator = readPin();
      task.creator = creator == Pin() ? Uri() : uriOf(creator);
      break;
    }
    case CompletedBy:
      task.completedBy = uriOf(readPin());
      break;
    case WithoutValue:
      break;
    default:
      in.skip(in.readVarint());
      if (tag != UnusedText && tag != OtherUnusedText)
        YUL_LOG(3) << logName << "::fromRecord(): Unexpected tag: " << int{tag};
  }
}

}  // namespace

std::optional<TaskStatus> GroupTaskItem::statusFromName(const std::string& name) {
  return valueOf<TaskStatus>(statusNames, name);
}

std::optional<TaskPriority> GroupTaskItem::priorityFromName(const std::string& name) {
  return valueOf<TaskPriority>(priorityNames, name);
}

std::optional<MakeHighPriority> GroupTaskItem::makeHighPriorityFromName(const std::string& name) {
  return valueOf<MakeHighPriority>(leadNames, name);
}

void GroupTaskItem::toJson(JsonWriter& element) const {
  element.add("itemId", itemId).add("lastUpdated", utils::toSecondsString(lastUpdated));
  if (lastEditor != Pin())
    element.add("lastEditorUri", contacts->getContactURI(groupId, lastEditor).text());
  element.add("category", content.category)
      .add("creatorUri", content.creator.text())
      .add("completedByUri", content.completedBy.text())
      .add("status", entryOf(statusNames, content.status))
      .add("priority", entryOf(priorityNames, content.priority))
      .add("assignedToContactUri", content.assignedToContact.text())
      .add("makeHighPriority", entryOf(leadNames, content.makeHighPriority))
      .add("assignedToString", content.assignedToString)
      .add("isUpdated", db->getNotification(uri(), groupId))
      .add("itemName", content.name)
      .add("dueDate", content.dueDate ? utils::toSecondsString(content.dueDate) : "")
      .add("isDeleted", content.deleted);
}

bool GroupTaskItem::fromRecord(const Record& record) try {
  if (record.type() != Record::Type::ByteArray)
    throw utils::serialization_error("GroupTaskItem bad record value type");
  lastUpdated = record.time;
  lastEditor = record.pinAuthor;
  DataBuffer in(record.bytes() ? *record.bytes() : "");
  if (in.available() == 1) {  // the oldest form: only whether it is done
    content.status = in.readByte() ? TaskStatus::Completed : TaskStatus::Pending;
    content.previousStatus = content.status;
  }
  while (in.available()) readField(in, *this);
  return true;
} catch (const utils::io_error& error) {
  YUL_LOG(2) << logName << "::fromRecord(): Couldn't deserialize record: " << error.what();
  return false;
}

Record GroupTaskItem::toRecord() const {
  DataBuffer out;
  const auto field = [&](Tag tag) -> DataBuffer& {
    out.writeByte(tag);
    return out;
  };
  const auto writeText = [&](Tag tag, const std::string& text) {
    if (!text.empty()) field(tag).writeString(text);
  };
  const auto writeEnum = [&](Tag tag, auto value, auto omitted) {
    if (value != omitted) field(tag).writeByte(static_cast<std::uint8_t>(value) + 1, true);
  };
  const auto writeMember = [&](Tag tag, const Uri& uri) {
    if (uri.type()) field(tag).writeInt(contacts->getPinFromUri(uri).toUint32(), true);
  };
  field(Name).writeString(content.name);
  writeEnum(Status, content.status, TaskStatus::Pending);
  if (content.deleted || content.modified)
    field(Flags).writeByte(content.deleted * deletedFlag | content.modified * modifiedFlag, true);
  writeEnum(Priority, content.priority, TaskPriority::Normal);
  if (content.dueDate) {
    field(DueDate).writeLong(content.dueDate, true);
    if (content.makeHighPriority != MakeHighPriority::Never)
      field(LeadTime).writeLong(entryOf(leadTimes, content.makeHighPriority), true);
  }
  writeText(Category, content.category);
  writeMember(AssignedToContact, content.assignedToContact);
  writeText(AssignedToString, content.assignedToString);
  writeMember(Creator, content.creator);
  writeMember(CompletedBy, content.completedBy);
  writeText(PreviousName, content.previousName);
  writeEnum(PreviousStatus, content.previousStatus, TaskStatus::Waiting);  // read as Pending then

  Record record = Record::ofBytes(itemId, out.bytes());
  record.time = lastUpdated;
  record.pinAuthor = lastEditor;
  return record;
}

bool GroupTaskItem::applyChanges(const Changes& changes) {
  const Content before = content;
  content.modified = false;
  const auto apply = [this](auto& field, const auto& change) {
    if (!change || *change == field) return false;
    field = *change;
    return content.modified = true;
  };
  if (apply(content.status, changes.status)) {
    content.previousStatus = before.status;
    content.completedBy =
        content.status == TaskStatus::Completed ? changes.completedBy.value_or(Uri()) : Uri();
  } else {
    apply(content.completedBy, changes.completedBy);
  }
  apply(content.priority, changes.priority);
  if (apply(content.name, changes.name)) content.previousName = before.name;
  apply(content.category, changes.category);
  apply(content.assignedToContact, changes.assignedToContact);
  apply(content.assignedToString, changes.assignedToString);
  apply(content.makeHighPriority, changes.makeHighPriority);
  apply(content.dueDate, changes.dueDate);
  apply(content.deleted, changes.deleted);
  return content.modified;
}

}  // namespace kgx::data
