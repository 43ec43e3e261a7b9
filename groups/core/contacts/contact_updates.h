#pragma once

#include <cstdint>
#include <filesystem>
#include <string>

#include "groups/core/contacts/contact_manager.h"
#include "groups/forward.h"
#include "runtime/concern.h"

namespace kgx::core {

// Takes the records of MemberInfo over into the contacts, which all groups share. A contact that
// other groups know too isn't changed by what this group's members say of each other.
class ContactUpdates : public yul::Concern<ContactManager> {
 public:
  using Concern::Concern;

  // The record of a member that the sender, often itself, has sent.
  struct Source {
    const Pin& member;
    std::uint32_t groupId;
    const Pin& sender;
  };
  void handleContactRegistrationIdUpdate(const Source& from, const database::Record& record);
  // Of its own name or, by the record's key, a temporary one.
  void handleContactNameUpdate(const Source& from, const database::Record& record);
  void handleContactAvatarUpdate(const Source& from, const database::Record& record);
  // A contact then has the PIN that its newest record in the other groups names.
  void handleMemberLeft(const Pin& member, std::uint32_t groupId);

  // Scales the image into the file; without bytes, deletes the file.
  bool writeAvatarFile(const Pin& member, const std::string& bytes,
                       const std::filesystem::path& file);

 private:
  bool prv_isKnownElsewhere(const data::Contact& contact, std::uint32_t groupId);
  bool prv_mayChange(const data::Contact& contact, const Source& from, bool isGap);
  void prv_describe(const Source& from);
};

}  // namespace kgx::core
