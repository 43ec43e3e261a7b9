/*
 * Defines the interface through which group events are reported, and the list of those events.
 * Each method carries the fields of one family, and its Event says what happened. The types don't
 * tie an Event to its method, so the caller must pair them rightly.
 */
#pragma once

#include <cstdint>
#include <iosfwd>
#include <optional>
#include <string>

namespace kgx::metrics {

// What the groups engine reports of its use, where an organisation must keep records. The sender is
// the PIN of the user who did it.
class Emitter {
 public:
  // The values run from 0 without gaps and index the table of names in kgx_ztl_emitter.cpp. A new
  // event needs its name at the same place there; one added only here, at the end, would be
  // printed as unknown.
  enum class Event : std::uint32_t {
    GroupContactAdd,
    GroupContactUpdate,
    GroupContactDelete,
    GroupInvite,
    GroupJoin,
    GroupUpdate,
    GroupIconUpdate,
    GroupLeave,
    GroupDelete,
    InviteAccept,
    InviteDecline,
    InviteIgnore,
    ChatCreate,
    ChatMessage,
    ChatMessageRead,
    PictureShare,
    PictureComment,
    PictureViewed,
    PictureCommentRead,
    PictureDeleted,
    ListCreate,
    ListComment,
    ListViewed,
    ListDelete,
    ListItemCreate,
    ListItemViewed,
    ListItemUpdate,
    ListItemMarkComplete,
    ListItemDelete,
    CalendarEventCreate,
    CalendarEventShare,
    CalendarEventUpdate,
    CalendarEventDelete,
  };
  using Text = std::string;
  using OptionalText = std::optional<std::string>;

  Emitter() = default;
  Emitter(const Emitter&) = delete;
  Emitter& operator=(const Emitter&) = delete;
  virtual ~Emitter() = default;

  virtual void invitationEvent(Event event, const Text& sender, const Text& receiver,
                               const Text& groupName, bool isProtected, const Text& description,
                               const Text& message) = 0;
  // Neither the group nor its protection is passed, so a record of this kind can't name them.
  virtual void memberEvent(Event event, const Text& sender, const Text& caption,
                           const OptionalText& fileName) = 0;
  virtual void groupEvent(Event event, const Text& sender, const Text& groupName, bool isProtected,
                          const Text& description, const Text& fileName) = 0;
  // The id is there to look up the group's members. KgxZtlEmitter doesn't write the id itself into
  // the record.
  virtual void conversationEvent(Event event, const Text& sender, std::uint32_t groupId,
                                 bool isProtected, const Text& groupName, const Text& conversation,
                                 const OptionalText& key, const OptionalText& message) = 0;
  virtual void pictureEvent(Event event, const Text& sender, std::uint32_t groupId,
                            bool isProtected, const Text& groupName, const Text& caption,
                            const Text& fileName, const Text& key, const OptionalText& comment) = 0;
  // No group name is passed here, nor for list items and calendar events. An implementation that
  // wants it must find it by the id.
  virtual void listEvent(Event event, const Text& sender, std::uint32_t groupId, bool isProtected,
                         const Text& listTitle, const OptionalText& key,
                         const OptionalText& comment) = 0;
  virtual void listItemEvent(Event event, const Text& sender, std::uint32_t groupId,
                             bool isProtected, const Text& listTitle, const Text& itemTitle,
                             const Text& key, const Text& caption, const Text& assigned) = 0;
  virtual void calendarEvent(Event event, const Text& sender, std::uint32_t groupId,
                             bool isProtected, const Text& summary, const Text& location,
                             const Text& key, const Text& notes) = 0;
};

// Declared in the enum's own namespace, so that code in other namespaces finds it by the
// argument's type.
std::ostream& operator<<(std::ostream& out, Emitter::Event event);

}  // namespace kgx::metrics
