#pragma once

#include <cstdint>
#include <filesystem>
#include <string>

#include "groups/core/contacts/contact_manager.h"
#include "groups/forward.h"
#include "runtime/concern.h"

namespace kgx::core {

// Takes the records of MemberInfo over into the contacts.
class ContactUpdates : public yul::Concern<ContactManager> {
 public:
  using Concern::Concern;

  void handleContactRegistrationIdUpdate(const Pin& member, std::uint32_t groupId,
                                         const database::Record& record);
  // Of its own name or, by the record's key, a temporary one.
  void handleContactNameUpdate(const Pin& member, std::uint32_t groupId,
                               const database::Record& record);
  void handleContactAvatarUpdate(const Pin& member, std::uint32_t groupId,
                                 const database::Record& record);

  // Scales the image into the file; without bytes, deletes the file.
  bool writeAvatarFile(const Pin& member, const std::string& bytes,
                       const std::filesystem::path& file);
};

}  // namespace kgx::core
