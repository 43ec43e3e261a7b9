#pragma once

#include <optional>
#include <string>

#include "groups/core/group/group_manager.h"
#include "groups/forward.h"
#include "groups/storage/records/group.h"
#include "runtime/concern.h"

namespace kgx::core {

// A group's name, description and flags.
class GroupSettings : public yul::Concern<GroupManager> {
 public:
  using Concern::Concern;

  // Applies an element of the user interface. Answers the group when anything has changed, and
  // whether it differs from what the element says: by another picture, or by what was refused.
  std::optional<data::Group> changeGroup(const JsonObject& element, bool& differs);

  // These only store what the user or, with an author, another member has decided.
  bool updateGroupName(const data::Group& group, const std::string& name,
                       const std::optional<Pin>& author = {});
  bool updateGroupDescription(const data::Group& group, const std::string& description,
                              const std::optional<Pin>& author = {});

 private:
  struct Change;

  void prv_changeIcon(Change& change);
  void prv_changeFlags(Change& change);
  void prv_changeTexts(Change& change);
};

}  // namespace kgx::core
