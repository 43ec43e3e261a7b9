/*
 * Keeps unread marks on several levels: single items, the sections of a group's lobby, the group
 * itself, and device-wide marks per category. Adding works upwards from the item, and each level
 * is raised only if it isn't yet. Removing also starts at the item and clears a higher level once
 * the database finds nothing left below it, so the lower mark has to be deleted or set to seen
 * before that question is asked. Changes to device-wide marks are published through the globals
 * manager, while changed items and groups are sent to the UI lists.
 */
#include "groups/core/news/notification_manager.h"

#include <algorithm>

#include "groups/common/text.h"
#include "groups/core/conversations/conversation_manager.h"
#include "groups/core/tasks/task_items.h"
#include "groups/core/tasks/task_lists.h"
#include "groups/core/ui/globals_manager.h"
#include "groups/core/ui/response_manager.h"
#include "groups/media/appointments/group_calendar.h"
#include "groups/media/pictures/gallery.h"
#include "groups/storage/database_manager.h"
#include "groups/storage/records/unread_mark.h"
#include "ports/device/notifier.h"
#include "runtime/log/log.h"

namespace kgx::core {

namespace {

constexpr char logName[] = "KGX::core::NotificationManager";

// Both the clearing of a group's mark and the test whether it may go walk through this array, so a
// section that is missing here would not keep the group marked.
constexpr const char* lobbies[] = {unread::lobbyChat, unread::lobbyPicture, unread::lobbyList,
                                   unread::lobbyCalendar};

// How the marks of each kind begin.
constexpr char conversationMarks[] = "kgxpim://conversation";
constexpr char pictureMarks[] = "kgxpim://groupPicture";
constexpr char listMarks[] = "kgxpim://groupList";

// The key of an appointment's mark is its bare id, which no prefix finds.
std::vector<std::string> unseenEvents(database::DatabaseManager& db, const data::Group& group) {
  std::vector<database::Record> marks;
  db.getRecords(group.id(), tables::notifications, marks);
  std::vector<std::string> uris;
  for (auto& mark : marks) {
    if (!database::unread_mark::isSeen(mark) && !mark.key.starts_with(groupScheme) &&
        db.hasRecord(group.id(), tables::calendar, mark.key)) {
      uris.push_back(std::move(mark.key));
    }
  }
  return uris;
}

void trace(const char* operation, const data::Group& group) {
  YUL_LOG(7) << logName << "::" << operation << ": group=" << group.id();
}

}  // namespace

NotificationManager::NotificationManager(Neighbours neighbours) : core_(neighbours) {}

// Of the whole device

bool NotificationManager::hasGlobalSplat(const std::string& key) const {
  return core_.db.hasGlobalSplat(key);
}

// A negative number from the database becomes 0; converted as it is, -1 would turn into
// 4294967295.
std::uint32_t NotificationManager::getGlobalSplatCount(const std::string& key) const {
  return std::max(core_.db.getGlobalSplatCount(key), 0);
}

// The count is the new total, not an increase. False means either that nothing had to change or
// that the write failed; only a real change is published. Without a count, a mark that exists is
// left as it is.
bool NotificationManager::addGlobalSplat(const std::string& key,
                                         std::optional<std::uint32_t> count) {
  if (count ? getGlobalSplatCount(key) == *count : hasGlobalSplat(key)) return false;
  if (!core_.db.addGlobalSplat(key, count)) return false;
  core_.globals.publishUnseenUpdates();
  return true;
}

bool NotificationManager::removeGlobalSplat(const std::string& key) {
  if (!hasGlobalSplat(key) || !core_.db.removeGlobalSplat(key)) return false;
  // The flags say which marks are part of the count. If they outlived it, deleting an old mark
  // later would lower a count that has since started anew.
  if (key == unread::updates) core_.db.clearUnseenUpdatesContributors();
  core_.globals.publishUnseenUpdates();
  return true;
}

// Invitations are refused here, as removeInvitationSplat keeps their count itself. Having nothing
// to take off is a success.
bool NotificationManager::decrementGlobalSplatCount(const std::string& key, std::uint32_t amount) {
  if (key == unread::invites) return false;
  const std::uint32_t count = getGlobalSplatCount(key);
  if (!count || !amount) {
    YUL_LOG(7) << logName << "::decrementGlobalSplatCount: "
               << "no change to splat count, no action necessary.";
    return true;
  }
  // 5 less 2 stores 3, while 5 less 5 or 5 less 7 removes the mark, so the unsigned subtraction
  // can't wrap.
  return amount < count ? addGlobalSplat(key, count - amount) : removeGlobalSplat(key);
}

// The question spans all groups, so one group's last mark doesn't clear a category that another
// group still needs.
void NotificationManager::prv_removeGlobalSplatIfNoMarks(const std::string& prefix,
                                                         const char* category) {
  if (!core_.db.hasGroupNotifications(prefix, "")) removeGlobalSplat(category);
}

// Invitations

bool NotificationManager::addInvitationSplat(std::int64_t rowId,
                                             std::optional<std::uint32_t> count) {
  YUL_LOG(7) << logName << "::addInvitationSplat: rowId=" << rowId;
  core_.notifier.addInvitation(rowId, "");
  return addGlobalSplat(unread::invites, count);
}

// An invitation that was read before is a success and leaves the count alone, so calling this
// twice takes off only one.
bool NotificationManager::removeInvitationSplat(data::GroupInvitation& invitation) {
  if (!invitation.isUnread) return true;
  invitation.isUnread = false;
  if (!core_.db.updateGroupInvitation(invitation)) return false;
  const std::uint32_t count = getGlobalSplatCount(unread::invites);
  // A count of 3 becomes 2, while 1 or 0 removes the mark. If that changed nothing, as with no
  // mark at all, the globals are still published below, because the invitation itself has changed.
  const bool published =
      count < 2 ? removeGlobalSplat(unread::invites) : addGlobalSplat(unread::invites, count - 1);
  if (!published) core_.globals.publishUnseenUpdates();
  return true;
}

// Takes back only the device's notification; the count of invitations stays.
void NotificationManager::deleteNotification(std::int64_t invitationRowId) {
  YUL_LOG(7) << logName << "::deleteNotification: rowId=" << invitationRowId;
  core_.notifier.removeInvitation(invitationRowId);
}

// Adding

// A contributor also counts among the unseen updates.
bool NotificationManager::prv_addSplatIfNeeded(const Group& group, const std::string& key,
                                               bool contributor,
                                               std::optional<std::uint64_t> contentTime) {
  constexpr char here[] = "::prv_addSplatIfNeeded: ";
  const std::uint64_t joined = core_.db.getSelfJoinTimeForGroup(group.id());
  if (!joined) {
    YUL_LOG(2) << logName << here << "couldn't load self join time for group=" << group.id();
    return false;
  }
  // Content from the very moment of joining counts as old here. Marks for a lobby section or a
  // whole group come without a time and skip this test.
  if (contentTime && *contentTime <= joined) {
    YUL_LOG(7) << logName << here << "content older than self join time"
               << " - no splat needed group=" << group.id();
    return false;
  }

  // Updates of an ignoring group are not added to the device-wide count, so its marks must not be
  // flagged as part of it, or their removal would lower the count for other groups.
  contributor = contributor && !group.ignoreUpdatesForThisGroup();
  if (!core_.db.getNotification(key, group.id())) {
    if (!core_.db.addNotification(key, group.id(), contributor)) {
      YUL_LOG(2) << logName << here << "error adding notification for group=" << group.id();
      return false;
    }
  } else if (contributor) {
    // The flag is only ever switched on here; adding the same mark again as a non-contributor
    // doesn't take it away.
    const bool modified = core_.db.setUnseenUpdatesContributor(group.id(), key, true);
    YUL_LOG(7) << logName << here << "notification SplatUpdatesContributor was"
               << (modified ? "" : " not") << " modified for group=" << group.id();
  }
  // A mark may still be stored but already seen, so it is set to unseen again. That is why an
  // existing mark also returns true and lets the caller raise the levels above.
  core_.db.markNotificationsSeen(group.id(), key, false, false);
  YUL_LOG(7) << logName << here << "notification added or exists for group=" << group.id();
  return true;
}

// The group's mark depends on the section's mark, but the category is raised in either case. The
// callers have already checked the age of the content.
void NotificationManager::prv_raiseSection(const Group& group, const char* lobby,
                                           const char* category) {
  if (prv_addSplatIfNeeded(group, group.uri() + lobby)) addGroupSplat(group);
  addGlobalSplat(category);
}

bool NotificationManager::addGroupSplat(const Group& group) {
  trace(__func__, group);
  return prv_addSplatIfNeeded(group, group.uri());
}

bool NotificationManager::addConversationSplat(const Group& group,
                                               const data::GroupConversation& conversation,
                                               std::uint64_t time) {
  trace(__func__, group);
  if (!prv_addSplatIfNeeded(group, conversation.uri(), false, time)) return false;
  prv_raiseSection(group, unread::lobbyChat, unread::chats);
  return true;
}

// The picture's mark is the contributor, whereas a comment's mark is not, so a picture with
// comments is flagged once.
bool NotificationManager::addPictureSplat(const Group& group, const data::GroupPicture& picture,
                                          std::uint64_t time) {
  trace(__func__, group);
  if (!prv_addSplatIfNeeded(group, picture.getUri(), true, time)) return false;
  prv_raiseSection(group, unread::lobbyPicture, unread::pictures);
  return true;
}

// Leaves two marks, one for the comment and one for the picture, so that the picture shows as
// unread too. The result tells only of the first.
bool NotificationManager::addPictureCommentSplat(const Group& group,
                                                 const data::GroupPicture& picture,
                                                 std::uint64_t time) {
  trace(__func__, group);
  if (!prv_addSplatIfNeeded(group, picture.getUri() + unread::comment, false, time)) return false;
  addPictureSplat(group, picture, time);
  return true;
}

bool NotificationManager::addListSplat(const Group& group, const std::string& listUri,
                                       std::uint64_t time) {
  trace(__func__, group);
  if (!prv_addSplatIfNeeded(group, listUri, true, time)) return false;
  prv_raiseSection(group, unread::lobbyList, unread::lists);
  return true;
}

bool NotificationManager::addListCommentSplat(const Group& group, const std::string& listUri,
                                              std::uint64_t time) {
  trace(__func__, group);
  if (!prv_addSplatIfNeeded(group, listUri + unread::comment, false, time)) return false;
  addListSplat(group, listUri, time);
  return true;
}

// Ten new items give ten marks but a single one for their list, and only the list's mark is a
// contributor.
bool NotificationManager::addListItemSplat(const Group& group, const std::string& itemUri,
                                           const std::string& listUri, std::uint64_t time) {
  trace(__func__, group);
  if (!prv_addSplatIfNeeded(group, itemUri, false, time)) return false;
  addListSplat(group, listUri, time);
  return true;
}

// Besides raising the marks, this sends the appointment to the group's list with the current time,
// as removeEventSplat does after clearing.
bool NotificationManager::addEventSplat(const Group& group, const data::GroupCalendar& appointment,
                                        std::uint64_t time) {
  trace(__func__, group);
  if (!prv_addSplatIfNeeded(group, appointment.uri(), true, time)) return false;
  prv_raiseSection(group, unread::lobbyCalendar, unread::events);
  prv_sendUpcoming(group, appointment);
  return true;
}

void NotificationManager::prv_sendUpcoming(const Group& group,
                                           const data::GroupCalendar& appointment) const {
  core_.ui.sendList(ListKind::listChange,
                    data::GroupEventUpcoming{appointment, data::GroupCalendar::now()}, group.uri());
}

// Removing

bool NotificationManager::prv_removeNotification(const Group& group, const std::string& key,
                                                 bool isPrefix) {
  // The contributors have to be counted before the deletion, which takes their flags along.
  const auto count = core_.db.getUnseenUpdatesContributorCount(group.id(), key, isPrefix);
  // An empty ending, as opposed to none, makes the deletion match every key that begins with the
  // given one.
  const auto anyEnding = isPrefix ? std::optional<std::string>("") : std::nullopt;
  if (!core_.db.deleteNotification(key, group.id(), anyEnding)) return false;
  if (count) decrementGlobalSplatCount(unread::updates, count);
  // Goes with each successful deletion, whatever marks are left; a later entry that raises marks
  // sets it again.
  removeGlobalSplat(unread::groups);
  return true;
}

// The marks of the sections are only set to seen, while the group's own mark is deleted.
bool NotificationManager::removeGroupSplat(const Group& group) {
  for (const char* lobby : lobbies)
    core_.db.markNotificationsSeen(group.id(), group.uri() + lobby, false, true);
  return prv_removeNotification(group, group.uri());
}

void NotificationManager::removeAllSplats(const Group& group) {
  // The empty prefix matches all marks of the group. This must come before the questions below,
  // which would otherwise still find them.
  prv_removeNotification(group, "", true);
  prv_removeGlobalSplatIfNoMarks(conversationMarks, unread::chats);
  prv_removeGlobalSplatIfNoMarks(pictureMarks, unread::pictures);
  prv_removeGlobalSplatIfNoMarks(listMarks, unread::lists);
  // Appointment marks share no prefix, so the category is judged by the calendar sections of all
  // groups instead.
  if (!core_.db.hasGroupNotifications(std::nullopt, unread::lobbyCalendar))
    removeGlobalSplat(unread::events);
}

// With chat and pictures unseen, clearing chat keeps the group's mark because of the pictures;
// clearing pictures next removes it. The UI gets the group once at most, and only if a mark was
// really deleted.
void NotificationManager::prv_removeGroupLobbySplat(const Group& group, const char* lobby) {
  bool changed = prv_removeNotification(group, group.uri() + lobby);
  const bool othersUnseen = std::ranges::any_of(lobbies, [&](const char* other) {
    return core_.db.hasGroupNotifications(group.id(), group.uri() + other);
  });
  YUL_LOG(7) << logName << "::prv_removeGroupLobbySplat: group=" << group.id()
             << (othersUnseen ? " not removing group splat" : " removing group splat");
  if (!othersUnseen) changed |= removeGroupSplat(group);
  if (changed) core_.ui.sendList(ListKind::listChange, group);
}

void NotificationManager::removeGroupLobbyConversationSplat(const Group& group) {
  // The marks stay in the table as seen. This comes before the category is checked, so that
  // conversations just viewed don't hold it up.
  core_.db.markNotificationsSeen(group.id(), conversationMarks, true, true);
  prv_removeGlobalSplatIfNoMarks(conversationMarks, unread::chats);
  prv_removeGroupLobbySplat(group, unread::lobbyChat);
}

void NotificationManager::removeGroupLobbyPhotoSplat(const Group& group) {
  core_.db.markNotificationsSeen(group.id(), pictureMarks, true, true);
  prv_removeGroupLobbySplat(group, unread::lobbyPicture);
}

// Clears the section only; the marks of the lists themselves are left as they are.
void NotificationManager::removeGroupLobbyListSplat(const Group& group) {
  prv_removeGroupLobbySplat(group, unread::lobbyList);
}

void NotificationManager::removeGroupLobbyCalendarSplat(const Group& group) {
  // Bare ids can't be matched by prefix, so each mark is set to seen by its exact key.
  for (const auto& uri : unseenEvents(core_.db, group))
    core_.db.markNotificationsSeen(group.id(), uri, false, true);
  prv_removeGroupLobbySplat(group, unread::lobbyCalendar);
  if (!core_.db.hasGroupNotifications(std::nullopt, unread::lobbyCalendar))
    removeGlobalSplat(unread::events);
}

bool NotificationManager::removeConversationSplat(const Group& group, const std::string& uri) {
  trace(__func__, group);
  if (!prv_removeNotification(group, uri)) return false;
  // If the group has other conversation marks, the category can't be empty either, so chats is
  // checked only on the way through the lobby.
  if (!core_.db.hasGroupConversationNotifications(group.id()))
    removeGroupLobbyConversationSplat(group);
  return true;
}

bool NotificationManager::removeConversationSplat(const Group& group,
                                                  const data::GroupConversation& conversation) {
  if (!removeConversationSplat(group, conversation.uri())) return false;
  core_.conversations.sendConversationChange(conversation, {.isUpdated = false});
  return true;
}

bool NotificationManager::removePictureSplat(const Group& group, const std::string& uri) {
  trace(__func__, group);
  if (!prv_removeNotification(group, uri)) return false;
  if (!core_.db.hasGroupPictureNotifications(group.id())) removeGroupLobbyPhotoSplat(group);
  prv_removeGlobalSplatIfNoMarks(pictureMarks, unread::pictures);
  return true;
}

// True means that nothing failed, not that a mark was removed: a picture with unread comments
// keeps its mark, and one that isn't updated has none to lose.
bool NotificationManager::removePictureSplat(const Group& group,
                                             const data::GroupPicture& picture) {
  if (picture.isPictureCommentsUpdated()) {
    YUL_LOG(5) << logName
               << "::removePictureSplat: not removing picture splat for group=" << group.id()
               << " and uri=" << picture.getUri() << " since there are still unread comments";
    return true;
  }
  if (!picture.isPictureUpdated()) return true;
  if (!removePictureSplat(group, picture.getUri())) return false;
  core_.ui.sendList(ListKind::listChange, picture, group.uri());
  return true;
}

bool NotificationManager::removePictureCommentSplat(const Group& group,
                                                    const data::GroupPicture& picture) {
  trace(__func__, group);
  if (!prv_removeNotification(group, picture.getUri() + unread::comment)) return false;
  removePictureSplat(group, picture);
  prv_removeGlobalSplatIfNoMarks(pictureMarks, unread::pictures);
  core_.ui.sendList(ListKind::listChange, picture, group.uri());
  return true;
}

// Takes the URI of the picture, without the comment ending. If the gallery has the picture, the
// overload above decides whether its mark may go and tells the UI; if not, the mark is removed by
// URI alone.
bool NotificationManager::removePictureCommentSplat(const Group& group, const std::string& uri) {
  trace(__func__, group);
  if (!prv_removeNotification(group, uri + unread::comment)) return false;
  const auto picture = core_.pictures.gallery->getGroupPicture(uri);
  picture ? removePictureSplat(group, *picture) : removePictureSplat(group, uri);
  prv_removeGlobalSplatIfNoMarks(pictureMarks, unread::pictures);
  return true;
}

// The URI of a list ends in its name, with which that of another list may begin.
bool NotificationManager::removeListSplat(const Group& group, const std::string& uri) {
  trace(__func__, group);
  // The slash keeps other lists out: for a list ending in "Food", the prefix "Food/" matches its
  // items but not the list "Foods".
  const bool hadContent = prv_removeNotification(group, uri + '/', true);
  // The list's own mark is deleted whether or not there was content. Only if neither was found
  // does the call fail.
  if (!prv_removeNotification(group, uri) && !hadContent) return false;
  if (!core_.db.hasGroupListNotifications(group.id())) removeGroupLobbyListSplat(group);
  prv_removeGlobalSplatIfNoMarks(listMarks, unread::lists);
  return true;
}

bool NotificationManager::removeListSplat(const Group& group, const data::GroupTaskList& list) {
  std::vector<data::GroupTaskItem> unread;
  // The items with a mark are picked out first, because removing the list's marks deletes theirs
  // as well and the UI could no longer be told which ones changed.
  core_.tasks.items->listGroupTaskItems(list, unread);
  std::erase_if(
      unread, [&](const auto& item) { return !core_.db.getNotification(item.uri(), group.id()); });
  if (!removeListSplat(group, list.uri())) return false;
  if (!unread.empty()) core_.ui.sendList(ListKind::listChange, unread, list.uri());
  core_.ui.sendList(ListKind::listChange, list, group.uri());
  return true;
}

bool NotificationManager::prv_hasUnreadContent(const std::string& listUri) const {
  return core_.db.hasGroupNotifications(listUri + '/', "");
}

bool NotificationManager::removeListCommentSplat(const Group& group,
                                                 const data::GroupTaskList& list) {
  trace(__func__, group);
  if (!prv_removeNotification(group, list.uri() + unread::comment)) return false;
  // While items of the list are unread, the list keeps its mark, and only the comment's mark goes.
  if (!prv_hasUnreadContent(list.uri())) {
    removeListSplat(group, list);
    prv_removeGlobalSplatIfNoMarks(listMarks, unread::lists);
  }
  core_.ui.sendList(ListKind::listChange, list, group.uri());
  return true;
}

bool NotificationManager::removeListCommentSplat(const Group& group, const std::string& uri) {
  trace(__func__, group);
  if (!prv_removeNotification(group, uri + unread::comment)) return false;
  if (prv_hasUnreadContent(uri)) return true;
  // The list is looked up so that the UI hears of the change; without it, the marks are still
  // cleared by URI.
  const auto list = core_.tasks.lists->getGroupTaskListByUri(uri);
  list ? removeListSplat(group, *list) : removeListSplat(group, uri);
  prv_removeGlobalSplatIfNoMarks(listMarks, unread::lists);
  return true;
}

bool NotificationManager::removeListItemSplat(const Group& group, const data::GroupTaskList& list,
                                              const std::string& itemId) {
  trace(__func__, group);
  // This must be the same key that addListItemSplat was given as the item's URI, or the mark isn't
  // found.
  if (!prv_removeNotification(group, list.uri() + '/' + itemId)) return false;
  // Reading the last unread item clears the list as well, and possibly the section and the group
  // above it.
  if (!prv_hasUnreadContent(list.uri())) removeListSplat(group, list);
  prv_removeGlobalSplatIfNoMarks(listMarks, unread::lists);
  return true;
}

bool NotificationManager::removeEventSplat(const Group& group,
                                           const data::GroupCalendar& appointment) {
  trace(__func__, group);
  if (!prv_removeNotification(group, appointment.uri())) return false;
  // Asked after the deletion, so the appointment just read no longer counts. With others unseen,
  // the section stays marked.
  if (unseenEvents(core_.db, group).empty()) removeGroupLobbyCalendarSplat(group);
  prv_sendUpcoming(group, appointment);
  return true;
}

}  // namespace kgx::core
