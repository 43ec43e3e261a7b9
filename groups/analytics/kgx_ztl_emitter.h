/*
 * Declares the emitter that passes group events on to the analytics library. Its owner supplies
 * the library, the user's profile and two callbacks that look up a group by its id, so the class
 * needs no access to the groups themselves. Each override gathers its arguments into a Record,
 * which a single private function sends.
 */
#pragma once

#include <functional>

#include "groups/analytics/group_emitter.h"

namespace ZTL {
// This class and the two below are used here only by reference, so naming them is enough and their
// headers are left to the source file.
class ZTL;
}
namespace kgx::core {
struct Profile;
}
namespace kgx::utils {
class PinSet;
}

namespace kmx::ztl {

// Records the events of groups with the platform's analytics library.
class KgxZtlEmitter : public kgx::metrics::Emitter {
 public:
  using GroupName = std::function<std::string(std::uint32_t groupId)>;
  using GroupMembers = std::function<void(std::uint32_t groupId, kgx::utils::PinSet& members)>;

  // Both callbacks must hold a function, since calling an empty one throws std::bad_function_call.
  KgxZtlEmitter(ZTL::ZTL& library, std::string appName, const kgx::core::Profile& profile,
                GroupName groupName, GroupMembers groupMembers);

  void invitationEvent(Event event, const Text& sender, const Text& receiver, const Text& groupName,
                       bool isProtected, const Text& description, const Text& message) override;
  void memberEvent(Event event, const Text& sender, const Text& caption,
                   const OptionalText& fileName) override;
  void groupEvent(Event event, const Text& sender, const Text& groupName, bool isProtected,
                  const Text& description, const Text& fileName) override;
  void conversationEvent(Event event, const Text& sender, std::uint32_t groupId, bool isProtected,
                         const Text& groupName, const Text& conversation, const OptionalText& key,
                         const OptionalText& message) override;
  void pictureEvent(Event event, const Text& sender, std::uint32_t groupId, bool isProtected,
                    const Text& groupName, const Text& caption, const Text& fileName,
                    const Text& key, const OptionalText& comment) override;
  void listEvent(Event event, const Text& sender, std::uint32_t groupId, bool isProtected,
                 const Text& listTitle, const OptionalText& key,
                 const OptionalText& comment) override;
  void listItemEvent(Event event, const Text& sender, std::uint32_t groupId, bool isProtected,
                     const Text& listTitle, const Text& itemTitle, const Text& key,
                     const Text& caption, const Text& assigned) override;
  void calendarEvent(Event event, const Text& sender, std::uint32_t groupId, bool isProtected,
                     const Text& summary, const Text& location, const Text& key,
                     const Text& notes) override;

 private:
  // Defined in the source file, so its fields can change without touching this header.
  struct Record;

  // Gives the group's members as text if the sender is the local user, and an empty text
  // otherwise.
  std::string prv_receiver(const Text& sender, std::uint32_t groupId) const;
  void prv_emitCorporateLiable(const Record& record);

  ZTL::ZTL& library_;
  const std::string appName_;
  // Read afresh at each event, so a display name changed in the meantime shows in later records.
  const kgx::core::Profile& profile_;
  // Called only for lists, list items and calendar events; the other methods are given the name or
  // have none.
  const GroupName groupName_;
  const GroupMembers groupMembers_;
};

}  // namespace kmx::ztl
