#pragma once

#include <cstdint>
#include <optional>
#include <string>

#include "groups/common/constants.h"
#include "groups/forward.h"

namespace kgx::data {

// A named list of tasks that a group shares. It exists as long as the table of its items does.
struct GroupTaskList {
  struct LatestItem {
    std::string id = {};
    std::uint64_t time = 0;  // milliseconds since 1970
  };

  static constexpr char listType[] = "groupList";
  void toJson(JsonWriter& element) const;
  std::string uri() const;
  std::string itemsTable() const { return tables::lists + name; }
  std::string commentsTable() const { return tables::listComments + name; }
  LatestItem latestItem() const;

  database::DatabaseManager* db;
  std::uint32_t groupId;
  std::string name;
};

struct GroupTaskListComment {
  static constexpr char listType[] = "groupListComment";
  void toJson(JsonWriter& element) const;

  // Throws utils::data_error.
  static GroupTaskListComment fromRecord(std::string senderUri, const database::Record& record);
  database::Record toRecord() const;

  std::string id;      // keys::message
  std::uint64_t time;  // milliseconds since 1970
  std::string senderUri;
  std::string message;
};

}  // namespace kgx::data
