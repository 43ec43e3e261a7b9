#include "groups/core/contacts/self_contact.h"

#include "runtime/unbuilt.h"

namespace kgx::core {

std::optional<data::Contact> SelfContact::getSelfContact() {
  yul::unbuilt("kgx::core::SelfContact::getSelfContact");
}

bool SelfContact::updateMyProfile(ProfileChange::type change) {
  yul::unbuilt("kgx::core::SelfContact::updateMyProfile", change);
}

bool SelfContact::updateMyAvatar() { yul::unbuilt("kgx::core::SelfContact::updateMyAvatar"); }

}  // namespace kgx::core
