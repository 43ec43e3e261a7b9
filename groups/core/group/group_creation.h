#pragma once

#include <cstdint>
#include <optional>
#include <string>

#include "groups/core/group/group_manager.h"
#include "groups/forward.h"
#include "groups/storage/records/group.h"
#include "runtime/concern.h"

namespace kgx::core {

// Makes groups: new ones, and those that the user joins.
class GroupCreation : public yul::Concern<GroupManager> {
 public:
  using Concern::Concern;

  struct NewGroup {
    std::string name;
    std::string description = {};
    bool isProtected = false;
    bool allowNonAdminToInvite = true;
    std::string customIconPath = {};
    bool deleteCustomIcon = false;
    std::uint16_t iconIndex = 0;
    bool showChatsInMessageApp = true;
    bool showPicturesInMessageApp = true;
    std::optional<std::string> localizedGeneralDiscussionName = {};
    std::optional<std::string> passphrase = {};
  };

  // With the user as its only member and admin. Throws utils::group_error, as the next does.
  data::Group createGroup(const NewGroup& wanted, const protocol::Request& request);

  // The hidden group that stands in while a join runs, and what makes it a real one.
  data::Group createDummyGroupFromInvitation(const data::GroupInvitation& invitation);
  std::optional<data::Group> updateGroupFromInvitation(const data::GroupInvitation& invitation);

 private:
  database::Record prv_makeIcon(const data::Group& group, const NewGroup& wanted);
  std::string prv_generateRandomServerId() const;
  void prv_writeRecords(const data::Group& group, const NewGroup& wanted);
  void prv_found(const data::Group& group, const NewGroup& wanted,
                 const protocol::Request& request);
};

}  // namespace kgx::core
