#pragma once

#include <cstdint>
#include <string>

#include "groups/forward.h"

namespace kgx::data {

// A named list of tasks that a group shares.
struct GroupTaskList {
  static constexpr char listType[] = "groupList";
  void toJson(JsonWriter& element) const;
  std::string uri() const;

  database::DatabaseManager* db;
  std::uint32_t groupId;
  std::string name;
};

struct GroupTaskListComment {
  static constexpr char listType[] = "groupListComment";
  void toJson(JsonWriter& element) const;

  std::string id;
  std::uint64_t time;  // milliseconds since 1970
  std::string senderUri;
  std::string message;
};

}  // namespace kgx::data
