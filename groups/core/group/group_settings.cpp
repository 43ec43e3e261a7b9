#include "groups/core/group/group_settings.h"

#include "runtime/unbuilt.h"

namespace kgx::core {

std::optional<data::Group> GroupSettings::changeGroup(const JsonObject& element,
                                                      bool& iconChanged) {
  yul::unbuilt("kgx::core::GroupSettings::changeGroup", element, iconChanged);
}

bool GroupSettings::updateGroupName(const data::Group& group, const std::string& name,
                                    const std::optional<Pin>& author) {
  yul::unbuilt("kgx::core::GroupSettings::updateGroupName", group, name, author);
}

bool GroupSettings::updateGroupDescription(const data::Group& group, const std::string& description,
                                           const std::optional<Pin>& author) {
  yul::unbuilt("kgx::core::GroupSettings::updateGroupDescription", group, description, author);
}

}  // namespace kgx::core
