#pragma once

#include <cstdint>
#include <optional>
#include <string>

#include "groups/forward.h"
#include "groups/storage/records/group.h"

namespace kgx::core {

// The marks ("splats") of what is unread: of an item, of its section in the group, of the group,
// and of its kind on the whole device. Adding one raises those above it; removing one takes them
// away where nothing else is left. Each call answers whether its own mark came or went. Content
// from before the user joined raises none.
class NotificationManager {
 public:
  using Group = data::Group;
  struct Neighbours {
    const Profile& profile;
    database::DatabaseManager& db;
    ResponseManager& ui;
    kmx::system::Notifier& notifier;
    GlobalsManager& globals;
    ConversationManager& conversations;
    TaskManager& tasks;
    PictureManager& pictures;
  };

  explicit NotificationManager(Neighbours neighbours);
  NotificationManager(const NotificationManager&) = delete;
  NotificationManager& operator=(const NotificationManager&) = delete;

  // Of the whole device; the keys are those of kgx::unread.
  bool hasGlobalSplat(const std::string& key) const;
  std::uint32_t getGlobalSplatCount(const std::string& key) const;
  bool addGlobalSplat(const std::string& key, std::optional<std::uint32_t> count = {});
  bool removeGlobalSplat(const std::string& key);
  bool decrementGlobalSplatCount(const std::string& key, std::uint32_t amount);

  bool addInvitationSplat(std::int64_t rowId, std::optional<std::uint32_t> count);
  bool removeInvitationSplat(data::GroupInvitation& invitation);  // stores it as read
  void deleteNotification(std::int64_t invitationRowId);

  bool addGroupSplat(const Group& group);
  bool addConversationSplat(const Group& group, const data::GroupConversation& conversation,
                            std::uint64_t time);
  bool addPictureSplat(const Group& group, const data::GroupPicture& picture, std::uint64_t time);
  bool addPictureCommentSplat(const Group& group, const data::GroupPicture& picture,
                              std::uint64_t time);
  bool addListSplat(const Group& group, const std::string& listUri, std::uint64_t time);
  bool addListCommentSplat(const Group& group, const std::string& listUri, std::uint64_t time);
  bool addListItemSplat(const Group& group, const std::string& itemUri, const std::string& listUri,
                        std::uint64_t time);
  bool addEventSplat(const Group& group, const data::GroupCalendar& appointment,
                     std::uint64_t time);

  bool removeGroupSplat(const Group& group);
  void removeAllSplats(const Group& group);  // it is about to go
  void removeGroupLobbyConversationSplat(const Group& group);
  void removeGroupLobbyPhotoSplat(const Group& group);
  void removeGroupLobbyListSplat(const Group& group);
  void removeGroupLobbyCalendarSplat(const Group& group);

  // Given the element, these also show its change; given its URI, they don't.
  bool removeConversationSplat(const Group& group, const data::GroupConversation& conversation);
  bool removeConversationSplat(const Group& group, const std::string& uri);
  bool removePictureSplat(const Group& group, const data::GroupPicture& picture);
  bool removePictureSplat(const Group& group, const std::string& uri);
  bool removePictureCommentSplat(const Group& group, const data::GroupPicture& picture);
  bool removePictureCommentSplat(const Group& group, const std::string& uri);
  bool removeListSplat(const Group& group, const data::GroupTaskList& list);
  bool removeListSplat(const Group& group, const std::string& uri);
  bool removeListCommentSplat(const Group& group, const data::GroupTaskList& list);
  bool removeListCommentSplat(const Group& group, const std::string& uri);
  bool removeListItemSplat(const Group& group, const data::GroupTaskList& list,
                           const std::string& itemId);
  bool removeEventSplat(const Group& group, const data::GroupCalendar& appointment);

 private:
  bool prv_addSplatIfNeeded(const Group& group, const std::string& key, bool contributor = false,
                            std::optional<std::uint64_t> contentTime = {});
  void prv_raiseSection(const Group& group, const char* lobby, const char* category);
  bool prv_removeNotification(const Group& group, const std::string& key, bool isPrefix = false);
  void prv_removeGroupLobbySplat(const Group& group, const char* lobby);
  void prv_removeGlobalSplatIfNoMarks(const std::string& prefix, const char* category);
  bool prv_hasUnreadContent(const std::string& listUri) const;
  void prv_sendUpcoming(const Group& group, const data::GroupCalendar& appointment) const;

  const Neighbours core_;
};

}  // namespace kgx::core
