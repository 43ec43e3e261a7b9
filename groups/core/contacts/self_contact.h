#pragma once

#include <optional>

#include "groups/common/profile.h"
#include "groups/core/contacts/contact_manager.h"
#include "groups/storage/device/contact.h"
#include "runtime/concern.h"

namespace kgx::core {

// The user's own contact, and his name, message and avatar in every group.
class SelfContact : public yul::Concern<ContactManager> {
 public:
  using Concern::Concern;

  std::optional<data::Contact> getSelfContact();  // made when missing
  bool updateMyProfile(ProfileChange::type change);
  bool updateMyAvatar();

 private:
  std::optional<data::Contact> prv_generateSelfContact();
  void prv_tellAllGroups(const char* table, const database::Record& record,
                         bool isDeletion = false);
};

}  // namespace kgx::core
