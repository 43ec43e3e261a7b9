#pragma once

#include <cstdint>
#include <string>

#include "groups/forward.h"

namespace kgx::data {

// A task. Whether it is unread is read when it is written.
struct GroupTaskItem {
  static constexpr char listType[] = "groupListItem";
  void toJson(JsonWriter& element) const;
  std::string uri() const { return listUri + '/' + itemId; }

  std::uint32_t groupId;
  std::string listUri;
  std::string itemId;
};

}  // namespace kgx::data
