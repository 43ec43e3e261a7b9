#include "groups/common/text.h"
#include "groups/core/conversations/conversation_manager.h"
#include "groups/core/news/group_update_manager.h"
#include "groups/core/news/notification_manager.h"
#include "groups/core/requests/handlers.h"
#include "groups/core/tasks/task_items.h"
#include "groups/core/tasks/task_lists.h"
#include "groups/core/ui/response_manager.h"
#include "groups/media/appointments/group_calendar_manager.h"
#include "groups/media/pictures/gallery.h"
#include "groups/storage/database_manager.h"
#include "runtime/log/log.h"

namespace kgx::core::requests {

namespace {

constexpr char logName[] = "KGX::core::RequestManager";

template <class Element>
bool isLoaded(const HandleRequest& in, const std::optional<Element>& element, const char* what) {
  if (!element) YUL_LOG(2) << logName << "::" << in.name << " - can't load " << what;
  return element.has_value();
}

std::optional<data::Group> loadGroup(const HandleRequest& in, std::uint32_t id,
                                     const char* colon = "") {
  auto group = in.core.db.readGroup(id);
  if (!group) YUL_LOG(2) << logName << "::" << in.name << colon << " - can't load group " << id;
  return group;
}

std::optional<std::int64_t> invitationId(const HandleRequest& in) {
  const auto text = in.body.getOptionalString("invitationId");
  if (!text) return {};
  return static_cast<std::int64_t>(utils::toNumberOr<std::uint64_t>(*text, 0));
}

bool clearPicture(const HandleRequest& in, bool comments) {
  const std::string uri = in.text("pictureUri");
  const auto id = data::GroupPicture::parseUri(uri);
  if (!id) {
    YUL_LOG(6) << logName << "::" << in.name << ": "
               << "- Parsing Group failed for pictureUri=" << uri;
    return false;
  }
  if (!in.core.db.getNotification(comments ? uri + unread::comment : uri, id->groupId)) return true;
  const auto picture = in.core.pictures.gallery->getGroupPicture(uri);
  if (!picture) {
    YUL_LOG(2) << logName << "::" << in.name << ": - can't load picture " << uri;
    return false;
  }
  const auto group = loadGroup(in, id->groupId, ":");
  return group && (comments ? in.core.notifications.removePictureCommentSplat(*group, *picture)
                            : in.core.notifications.removePictureSplat(*group, *picture));
}

bool clearList(const HandleRequest& in, bool comments) {
  const auto list = in.core.tasks.lists->getGroupTaskListByUri(in.text("listUri"));
  if (!isLoaded(in, list, "list")) return false;
  const auto group = loadGroup(in, list->groupId);
  return group && (comments ? in.core.notifications.removeListCommentSplat(*group, *list)
                            : in.core.notifications.removeListSplat(*group, *list));
}

bool clearInvitation(const HandleRequest& in, data::GroupInvitation& invitation) {
  if (!in.core.notifications.removeInvitationSplat(invitation)) return false;
  in.core.ui.sendList(ListKind::listChange, invitation);
  return true;
}

}  // namespace

bool groupClearSplat(const HandleRequest& in) {
  constexpr std::pair<const char*, const char*> categories[] = {
      {"groups", unread::groups},   {"chats", unread::chats}, {"events", unread::events},
      {"invites", unread::invites}, {"lists", unread::lists}, {"pictures", unread::pictures}};
  std::vector<const char*> asked;  // a malformed request clears nothing
  for (const auto& [key, category] : categories) {
    if (in.body.getOptionalBool(key).value_or(false)) asked.push_back(category);
  }
  for (const char* category : asked) in.core.notifications.removeGlobalSplat(category);
  return true;
}

bool groupClearSplatGroup(const HandleRequest& in) {
  const auto group = in.group();
  const std::string section = in.text("splat");
  auto& marks = in.core.notifications;
  if (!group) {
    YUL_LOG(2) << logName << "::groupClearSplatLobby: Cannot find group: " << in.text("groupUri");
    return false;
  }
  if (section == "Calendar") {
    marks.removeGroupLobbyCalendarSplat(*group);
  } else if (section == "Chats") {
    marks.removeGroupLobbyConversationSplat(*group);
  } else if (section == "Lists") {
    marks.removeGroupLobbyListSplat(*group);
  } else if (section == "Pictures") {
    marks.removeGroupLobbyPhotoSplat(*group);
  } else {
    YUL_LOG(2) << logName << "::groupClearSplatLobby - Unknown enum type : " << section;
    return false;
  }
  return true;
}

bool groupClearSplatGroupList(const HandleRequest& in) {
  const auto group = in.group();
  if (!group) YUL_LOG(2) << logName << "::groupClearSplatGroupList: Cannot find group";
  if (!group || !in.core.notifications.removeGroupSplat(*group)) return false;
  in.core.ui.sendList(ListKind::listChange, *group);
  return true;
}

bool groupClearSplatConversation(const HandleRequest& in) {
  const auto conversation = in.core.conversations.getConversation(in.uri("conversationUri").text());
  if (!isLoaded(in, conversation, "conversation")) return false;
  const auto group = loadGroup(in, conversation->groupId());
  return group && in.core.notifications.removeConversationSplat(*group, *conversation);
}

bool groupClearSplatPicture(const HandleRequest& in) { return clearPicture(in, false); }
bool groupClearSplatPictureComments(const HandleRequest& in) { return clearPicture(in, true); }

bool groupClearSplatList(const HandleRequest& in) { return clearList(in, false); }
bool groupClearSplatListComments(const HandleRequest& in) { return clearList(in, true); }

bool groupClearSplatListItem(const HandleRequest& in) {
  const utils::Uri listUri = in.uri("listUri");
  const std::string itemId = in.text("itemId");
  const auto list = in.core.tasks.lists->getGroupTaskListByUri(listUri.text());
  if (!isLoaded(in, list, "list")) return false;
  const auto item = in.core.tasks.items->getTaskItem(listUri, itemId);
  if (!isLoaded(in, item, "list item")) return false;
  const auto group = loadGroup(in, list->groupId);
  if (!group) return false;
  in.core.notifications.removeListItemSplat(*group, *list, itemId);
  in.core.ui.sendList(ListKind::listChange, *item, list->uri());
  return true;
}

bool groupClearSplatEventUpcoming(const HandleRequest& in) {
  const std::string uri = in.text("eventUpcomingUri"), groupUri = in.text("groupUri");
  const auto appointment =
      in.core.calendar.getGroupCalendarAppointment(data::Group::getGroupIdFromUri(groupUri), uri);
  if (!appointment) {
    YUL_LOG(2) << logName << "::groupClearSplatEventUpcoming can't load appointment " << uri;
    return false;
  }
  const auto group = in.group();
  if (!group)
    YUL_LOG(2) << logName << "::groupClearSplatEventUpcoming can't load group " << groupUri;
  return group && in.core.notifications.removeEventSplat(*group, *appointment);
}

bool groupClearSplatInvitation(const HandleRequest& in) {
  if (const auto id = invitationId(in)) {
    auto invitation = in.core.db.getGroupInvitationById(*id);
    if (!invitation)
      YUL_LOG(6) << logName << ":groupClearSplatInvitation Failed to retrieve invitation";
    return invitation && clearInvitation(in, *invitation);
  }

  in.core.notifications.removeGlobalSplat(unread::invites);
  std::vector<data::GroupInvitation> invitations;
  if (!in.core.db.getReceivedGroupInvitations(invitations)) {
    YUL_LOG(2) << logName << "::groupClearSplatInvitation - "
               << "failed to get received Group Invitations";
    return false;
  }
  for (auto& invitation : invitations) {
    if (invitation.isUnread) clearInvitation(in, invitation);
  }
  return true;
}

bool groupClearSplatInvitationSent(const HandleRequest& in) {
  const auto id = invitationId(in);
  if (!id) return false;
  auto invitation = in.core.db.getGroupSentInvitationById(*id);
  if (!invitation) {
    YUL_LOG(2) << logName << ":groupClearSplatInvitationSent failed to retrieve invitation";
    return false;
  }
  invitation->isUnread = false;
  if (!in.core.db.updateGroupInvitation(*invitation)) return false;
  in.core.ui.sendList(ListKind::listChange, *invitation);
  return true;
}

bool groupClearSplatUpdate(const HandleRequest& in) {
  return in.core.updates.clearSplatUpdates(in.body.getOptionalString("groupUri"),
                                           in.body.getOptionalString("updateId"));
}

}  // namespace kgx::core::requests
