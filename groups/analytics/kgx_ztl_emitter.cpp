/*
 * Turns each group event into a Record and sends it to the analytics library as one flat event.
 * The public methods only pick out fields and, where they are given a group's id, look up the
 * receivers and if need be the group's name. They all end in prv_emitCorporateLiable, which checks
 * that such reporting is enabled, fills in the user's profile and the time, and logs a failed
 * send.
 */
#include "groups/analytics/kgx_ztl_emitter.h"

#include <sstream>
#include <utility>

#include "groups/common/pin_set.h"
#include "groups/common/profile.h"
#include "ports/analytics/event.h"
#include "runtime/log/names.h"

namespace kgx::metrics {

std::ostream& operator<<(std::ostream& out, Emitter::Event event) {
  // The order must be that of Emitter::Event, as the value is the index: ChatCreate is 12 and
  // finds the thirteenth name.
  constexpr const char* names[] = {
      "GroupContactAdd",    "GroupContactUpdate",  "GroupContactDelete", "GroupInvite",
      "GroupJoin",          "GroupUpdate",         "GroupIconUpdate",    "GroupLeave",
      "GroupDelete",        "InviteAccept",        "InviteDecline",      "InviteIgnore",
      "ChatCreate",         "ChatMessage",         "ChatMessageRead",    "PictureShare",
      "PictureComment",     "PictureViewed",       "PictureCommentRead", "PictureDeleted",
      "ListCreate",         "ListComment",         "ListViewed",         "ListDelete",
      "ListItemCreate",     "ListItemViewed",      "ListItemUpdate",     "ListItemMarkComplete",
      "ListItemDelete",     "CalendarEventCreate", "CalendarEventShare", "CalendarEventUpdate",
      "CalendarEventDelete"};
  const auto code = static_cast<std::uint32_t>(event);
  // There are 33 names, so a value of 33 or more, which a cast could produce, is printed as
  // unknown instead of being read from beyond the table.
  return code < std::size(names) ? out << names[code] : yul::log::printUnknown(out, code);
}

}  // namespace kgx::metrics

namespace kmx::ztl {
namespace {

constexpr char logName[] = "kmx::ztl::KgxZtlEmitter";

}  // namespace

// Gathers the fields of all the kinds of event, so that one function can send them. Each method
// names just those it has, and the rest stay empty. Designated initialisers must follow the order
// of declaration, so moving a field here means moving it in the methods too.
struct KgxZtlEmitter::Record {
  Event event;
  // Refers to the caller's text without a copy. That holds because a Record is a temporary that is
  // gone before the reporting method returns.
  const Text& sender;
  // Unset means that the event says nothing of protection, which differs from false.
  std::optional<bool> isProtected = {};
  Text groupName = {}, key = {}, conversation = {}, message = {}, receiver = {}, caption = {},
       fileName = {}, summary = {}, description = {}, location = {}, notes = {}, listTitle = {},
       listItemTitle = {}, assigned = {}, comment = {};
};

// The library and the profile are kept as references and must outlive the emitter. The name and
// the two callbacks are its own.
KgxZtlEmitter::KgxZtlEmitter(ZTL::ZTL& library, std::string appName,
                             const kgx::core::Profile& profile, GroupName groupName,
                             GroupMembers groupMembers)
    : library_(library),
      appName_(std::move(appName)),
      profile_(profile),
      groupName_(std::move(groupName)),
      groupMembers_(std::move(groupMembers)) {}

// The caller names the receiver, so no members are looked up, and the check whether reporting is
// enabled can be left to prv_emitCorporateLiable.
void KgxZtlEmitter::invitationEvent(Event event, const Text& sender, const Text& receiver,
                                    const Text& groupName, bool isProtected,
                                    const Text& description, const Text& message) {
  prv_emitCorporateLiable({.event = event,
                           .sender = sender,
                           .isProtected = isProtected,
                           .groupName = groupName,
                           .message = message,
                           .receiver = receiver,
                           .description = description});
}

// Protection isn't set, so the event's type will be blank. A missing file name becomes an empty
// one.
void KgxZtlEmitter::memberEvent(Event event, const Text& sender, const Text& caption,
                                const OptionalText& fileName) {
  prv_emitCorporateLiable(
      {.event = event, .sender = sender, .caption = caption, .fileName = fileName.value_or("")});
}

// No receiver is set, even when the local user made the change.
void KgxZtlEmitter::groupEvent(Event event, const Text& sender, const Text& groupName,
                               bool isProtected, const Text& description, const Text& fileName) {
  prv_emitCorporateLiable({.event = event,
                           .sender = sender,
                           .isProtected = isProtected,
                           .groupName = groupName,
                           .fileName = fileName,
                           .description = description});
}

void KgxZtlEmitter::conversationEvent(Event event, const Text& sender, std::uint32_t groupId,
                                      bool isProtected, const Text& groupName,
                                      const Text& conversation, const OptionalText& key,
                                      const OptionalText& message) {
  // Checked here as well as in prv_emitCorporateLiable, because the arguments are worked out
  // before that call: without this line the members would be fetched and written out for nothing.
  if (!library_.IsCorpLiableEnabled()) return;
  prv_emitCorporateLiable({.event = event,
                           .sender = sender,
                           .isProtected = isProtected,
                           .groupName = groupName,
                           .key = key.value_or(""),
                           .conversation = conversation,
                           .message = message.value_or(""),
                           .receiver = prv_receiver(sender, groupId)});
}

// The receiver is found as for a conversation. A picture always has a key, but a comment only
// sometimes, and a missing one is recorded as empty.
void KgxZtlEmitter::pictureEvent(Event event, const Text& sender, std::uint32_t groupId,
                                 bool isProtected, const Text& groupName, const Text& caption,
                                 const Text& fileName, const Text& key,
                                 const OptionalText& comment) {
  if (!library_.IsCorpLiableEnabled()) return;
  prv_emitCorporateLiable({.event = event,
                           .sender = sender,
                           .isProtected = isProtected,
                           .groupName = groupName,
                           .key = key,
                           .receiver = prv_receiver(sender, groupId),
                           .caption = caption,
                           .fileName = fileName,
                           .comment = comment.value_or("")});
}

// The caller passes no group name, so the callback supplies it at the time of the event. The check
// at the top spares that lookup too.
void KgxZtlEmitter::listEvent(Event event, const Text& sender, std::uint32_t groupId,
                              bool isProtected, const Text& listTitle, const OptionalText& key,
                              const OptionalText& comment) {
  if (!library_.IsCorpLiableEnabled()) return;
  prv_emitCorporateLiable({.event = event,
                           .sender = sender,
                           .isProtected = isProtected,
                           .groupName = groupName_(groupId),
                           .key = key.value_or(""),
                           .receiver = prv_receiver(sender, groupId),
                           .listTitle = listTitle,
                           .comment = comment.value_or("")});
}

// The title of the list and that of the item go into separate fields, so an item's record can be
// matched to its list by name. The key is required here, unlike in listEvent.
void KgxZtlEmitter::listItemEvent(Event event, const Text& sender, std::uint32_t groupId,
                                  bool isProtected, const Text& listTitle, const Text& itemTitle,
                                  const Text& key, const Text& caption, const Text& assigned) {
  if (!library_.IsCorpLiableEnabled()) return;
  prv_emitCorporateLiable({.event = event,
                           .sender = sender,
                           .isProtected = isProtected,
                           .groupName = groupName_(groupId),
                           .key = key,
                           .receiver = prv_receiver(sender, groupId),
                           .caption = caption,
                           .listTitle = listTitle,
                           .listItemTitle = itemTitle,
                           .assigned = assigned});
}

// The name and the receivers are both looked up by the group's id, as for lists.
void KgxZtlEmitter::calendarEvent(Event event, const Text& sender, std::uint32_t groupId,
                                  bool isProtected, const Text& summary, const Text& location,
                                  const Text& key, const Text& notes) {
  if (!library_.IsCorpLiableEnabled()) return;
  prv_emitCorporateLiable({.event = event,
                           .sender = sender,
                           .isProtected = isProtected,
                           .groupName = groupName_(groupId),
                           .key = key,
                           .receiver = prv_receiver(sender, groupId),
                           .summary = summary,
                           .location = location,
                           .notes = notes});
}

// Whoever the local user writes to is known; of others' messages only that they came.
std::string KgxZtlEmitter::prv_receiver(const Text& sender, std::uint32_t groupId) const {
  // For another's event this returns an empty text before the members are asked for.
  if (profile_.pin != sender) return {};
  // The callback fills the set, and the set's own output operator decides how the PINs are
  // written. Whether the local user is among them is up to the callback.
  kgx::utils::PinSet members;
  groupMembers_(groupId, members);
  std::ostringstream text;
  text << members;
  return text.str();
}

void KgxZtlEmitter::prv_emitCorporateLiable(const Record& record) {
  // The methods for invitations, members and groups rely on this check, as they make none of their
  // own.
  if (!library_.IsCorpLiableEnabled()) return;
  // Three outcomes: unset gives an empty type, true "Protected" and false "Unprotected". The value
  // is read only after it is known to be set.
  const char* const protection = !record.isProtected   ? ""
                                 : *record.isProtected ? "Protected"
                                                       : "Unprotected";
  // Taken once, so that the log line and the event carry the same time and can be matched.
  const std::time_t now = std::time(nullptr);
  YUL_LOG(6) << logName << "::prv_emitCorporateLiable: kgxEvent=" << record.event
             << " sender=" << record.sender << " type=" << protection << " key=" << record.key
             << " receiver=" << record.receiver << " now=" << now;

  // The namespace is needed: inside this class, plain Event is the enum inherited from Emitter.
  ztl::Event event("kgxEvent", appName_);
  // Every field is inserted whatever the event, with an empty text where it has none, so all
  // records have the same set of names. A new field of Record reaches the library only if it is
  // added here too.
  event.Insert("Name.ID", "")
      .Insert("Event Name", record.event)
      .Insert("Name", profile_.displayName)
      .Insert("PIN", profile_.pin.text())
      .Insert("Sender", record.sender)
      .Insert("Receiver", record.receiver)
      .Insert("GroupName", record.groupName)
      .Insert("EventType", protection)
      .Insert("EventKey", record.key)
      .Insert("GroupConversation", record.conversation)
      .Insert("Message", record.message)
      .Insert("Caption", record.caption)
      .Insert("Filename", record.fileName)
      .Insert("Summary", record.summary)
      .Insert("Description", record.description)
      .Insert("Location", record.location)
      .Insert("Notes", record.notes)
      .Insert("ListTitle", record.listTitle)
      .Insert("ListItem", record.listItemTitle)
      .Insert("Title", "")
      .Insert("Assigned", record.assigned)
      .Insert("Comment", record.comment)
      .InsertTime("Send/Received", now)
      .Insert("Server Log Date", "")
      .Insert("Log Version", "2.0");
  // A failed send is logged and not tried again. The reporting methods return nothing, so their
  // callers don't learn of it.
  if (!library_.SendCorpLiable(event.get())) {
    YUL_LOG(3) << logName << ": Can't emit ZTL event: " << event;
  }
}

}  // namespace kmx::ztl
