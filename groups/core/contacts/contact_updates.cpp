#include "groups/core/contacts/contact_updates.h"

#include "runtime/unbuilt.h"

namespace kgx::core {

void ContactUpdates::handleContactRegistrationIdUpdate(const Pin& member, std::uint32_t groupId,
                                                       const database::Record& record) {
  yul::unbuilt("kgx::core::ContactUpdates::handleContactRegistrationIdUpdate", member, groupId,
               record);
}

void ContactUpdates::handleContactNameUpdate(const Pin& member, std::uint32_t groupId,
                                             const database::Record& record) {
  yul::unbuilt("kgx::core::ContactUpdates::handleContactNameUpdate", member, groupId, record);
}

void ContactUpdates::handleContactAvatarUpdate(const Pin& member, std::uint32_t groupId,
                                               const database::Record& record) {
  yul::unbuilt("kgx::core::ContactUpdates::handleContactAvatarUpdate", member, groupId, record);
}

bool ContactUpdates::writeAvatarFile(const Pin& member, const std::string& bytes,
                                     const std::filesystem::path& file) {
  yul::unbuilt("kgx::core::ContactUpdates::writeAvatarFile", member, bytes, file);
}

}  // namespace kgx::core
