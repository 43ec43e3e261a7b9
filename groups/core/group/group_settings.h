#pragma once

#include <optional>
#include <string>

#include "groups/core/group/group.h"
#include "groups/core/group/group_manager.h"
#include "groups/forward.h"
#include "runtime/concern.h"

namespace kgx::core {

// A group's name, description and flags.
class GroupSettings : public yul::Concern<GroupManager> {
 public:
  using Concern::Concern;

  // Applies an element of the user interface. Answers the group when anything has changed.
  std::optional<data::Group> changeGroup(const JsonObject& element, bool& iconChanged);

  // These only store what the user or, with an author, another member has decided.
  bool updateGroupName(const data::Group& group, const std::string& name,
                       const std::optional<Pin>& author = {});
  bool updateGroupDescription(const data::Group& group, const std::string& description,
                              const std::optional<Pin>& author = {});

 private:
  bool prv_changeIcon(const data::Group& group, const JsonObject& element, sync::SyncQueue& queue);
  void prv_changeFlags(const data::Group& group, const JsonObject& element, sync::SyncQueue& queue);
  void prv_changeTexts(const data::Group& group, const JsonObject& element, sync::SyncQueue& queue);
};

}  // namespace kgx::core
