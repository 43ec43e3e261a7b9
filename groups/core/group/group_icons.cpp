#include "groups/core/group/group_icons.h"

#include "runtime/unbuilt.h"

namespace kgx::core {

bool GroupIcons::changeGroupCustomIcon(std::uint32_t groupId, const std::string& source,
                                       bool deleteSource) {
  yul::unbuilt("kgx::core::GroupIcons::changeGroupCustomIcon", groupId, source, deleteSource);
}

void GroupIcons::processCustomAvatarChange(const data::Group& group, const std::string& bytes,
                                           const Pin& author) {
  yul::unbuilt("kgx::core::GroupIcons::processCustomAvatarChange", group, bytes, author);
}

void GroupIcons::deleteAllGroupAvatars() {
  yul::unbuilt("kgx::core::GroupIcons::deleteAllGroupAvatars");
}

}  // namespace kgx::core
