#pragma once

#include <cstdint>
#include <string>

#include "groups/core/group/group_manager.h"
#include "groups/forward.h"
#include "runtime/concern.h"

namespace kgx::core {

// A group's picture: a stock icon, or a file of its own.
class GroupIcons : public yul::Concern<GroupManager> {
 public:
  using Concern::Concern;

  static constexpr std::uint16_t maxIconIndex = 14;

  // An empty source takes the custom icon away.
  bool changeGroupCustomIcon(std::uint32_t groupId, const std::string& source, bool deleteSource);
  // What an admin has sent; no bytes: back to the stock icon.
  void processCustomAvatarChange(const data::Group& group, const std::string& bytes,
                                 const Pin& author);
  void deleteAllGroupAvatars();
};

}  // namespace kgx::core
