#pragma once

#include <cstdint>
#include <optional>
#include <string>

#include "groups/common/uri.h"
#include "groups/forward.h"
#include "groups/storage/records/record.h"

namespace kgx::data {

enum class TaskStatus : std::uint8_t { Waiting, Pending, Completed, Deferred };
enum class TaskPriority : std::uint8_t { High, Normal, Low };
// How long before it is due a task counts as urgent.
enum class MakeHighPriority : std::uint8_t {
  Never,
  OneDay,
  TwoDays,
  ThreeDays,
  OneWeek,
  TwoWeeks,
  ThreeWeeks,
  OneMonth
};

// A task. Whether it is unread is read when it is written. Times are milliseconds since 1970.
struct GroupTaskItem {
  struct Content {
    utils::Uri creator = {};
    TaskStatus status = TaskStatus::Pending;
    TaskStatus previousStatus = TaskStatus::Pending;
    TaskPriority priority = TaskPriority::Normal;
    std::string name = {};
    std::string previousName = {};
    std::string category = {};
    utils::Uri completedBy = {};
    utils::Uri assignedToContact = {};
    std::string assignedToString = {};
    MakeHighPriority makeHighPriority = MakeHighPriority::Never;
    std::uint64_t dueDate = 0;  // 0: none
    bool modified = false;      // by the last changes
    bool deleted = false;       // it stays in its list, and can be restored
  };
  struct Changes {
    std::optional<TaskStatus> status = {};
    std::optional<TaskPriority> priority = {};
    std::optional<std::string> name = {};
    std::optional<std::string> category = {};
    std::optional<utils::Uri> completedBy = {};
    std::optional<utils::Uri> assignedToContact = {};
    std::optional<std::string> assignedToString = {};
    std::optional<MakeHighPriority> makeHighPriority = {};
    std::optional<std::uint64_t> dueDate = {};
    std::optional<bool> deleted = {};
  };

  // Nothing for what is no name.
  static std::optional<TaskStatus> statusFromName(const std::string& name);
  static std::optional<TaskPriority> priorityFromName(const std::string& name);
  static std::optional<MakeHighPriority> makeHighPriorityFromName(const std::string& name);

  static constexpr char listType[] = "groupListItem";
  void toJson(JsonWriter& element) const;
  std::string uri() const { return listUri + '/' + itemId; }

  bool fromRecord(const database::Record& record);  // logs what can't be read
  database::Record toRecord() const;
  bool applyChanges(const Changes& changes);  // whether anything has changed

  core::ContactManager* contacts;
  database::DatabaseManager* db;
  std::uint32_t groupId;
  std::string listUri;
  std::string itemId;  // the time of its creation, in decimal, "/" and its creator's PIN
  Content content = {};
  std::uint64_t lastUpdated = 0;
  Pin lastEditor = {};
};

}  // namespace kgx::data
