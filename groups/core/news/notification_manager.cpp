#include "groups/core/news/notification_manager.h"

#include "runtime/unbuilt.h"

namespace kgx::core {

NotificationManager::NotificationManager(Neighbours neighbours) : core_(neighbours) {}

bool NotificationManager::hasGlobalSplat(const std::string& key) const {
  yul::unbuilt("kgx::core::NotificationManager::hasGlobalSplat", key, core_);
}

std::uint32_t NotificationManager::getGlobalSplatCount(const std::string& key) const {
  yul::unbuilt("kgx::core::NotificationManager::getGlobalSplatCount", key);
}

bool NotificationManager::addGlobalSplat(const std::string& key,
                                         std::optional<std::uint32_t> count) {
  yul::unbuilt("kgx::core::NotificationManager::addGlobalSplat", key, count);
}

bool NotificationManager::removeGlobalSplat(const std::string& key) {
  yul::unbuilt("kgx::core::NotificationManager::removeGlobalSplat", key);
}

bool NotificationManager::decrementGlobalSplatCount(const std::string& key, std::uint32_t amount) {
  yul::unbuilt("kgx::core::NotificationManager::decrementGlobalSplatCount", key, amount);
}

bool NotificationManager::addInvitationSplat(std::int64_t rowId,
                                             std::optional<std::uint32_t> count) {
  yul::unbuilt("kgx::core::NotificationManager::addInvitationSplat", rowId, count);
}

bool NotificationManager::removeInvitationSplat(data::GroupInvitation& invitation) {
  yul::unbuilt("kgx::core::NotificationManager::removeInvitationSplat", invitation);
}

void NotificationManager::deleteNotification(std::int64_t invitationRowId) {
  yul::unbuilt("kgx::core::NotificationManager::deleteNotification", invitationRowId);
}

bool NotificationManager::addGroupSplat(const Group& group) {
  yul::unbuilt("kgx::core::NotificationManager::addGroupSplat", group);
}

bool NotificationManager::addConversationSplat(const Group& group,
                                               const data::GroupConversation& conversation,
                                               std::uint64_t time) {
  yul::unbuilt("kgx::core::NotificationManager::addConversationSplat", group, conversation, time);
}

bool NotificationManager::addPictureSplat(const Group& group, const data::GroupPicture& picture,
                                          std::uint64_t time) {
  yul::unbuilt("kgx::core::NotificationManager::addPictureSplat", group, picture, time);
}

bool NotificationManager::addPictureCommentSplat(const Group& group,
                                                 const data::GroupPicture& picture,
                                                 std::uint64_t time) {
  yul::unbuilt("kgx::core::NotificationManager::addPictureCommentSplat", group, picture, time);
}

bool NotificationManager::addListSplat(const Group& group, const std::string& listUri,
                                       std::uint64_t time) {
  yul::unbuilt("kgx::core::NotificationManager::addListSplat", group, listUri, time);
}

bool NotificationManager::addListCommentSplat(const Group& group, const std::string& listUri,
                                              std::uint64_t time) {
  yul::unbuilt("kgx::core::NotificationManager::addListCommentSplat", group, listUri, time);
}

bool NotificationManager::addListItemSplat(const Group& group, const std::string& itemUri,
                                           const std::string& listUri, std::uint64_t time) {
  yul::unbuilt("kgx::core::NotificationManager::addListItemSplat", group, itemUri, listUri, time);
}

bool NotificationManager::addEventSplat(const Group& group, const data::GroupCalendar& appointment,
                                        std::uint64_t time) {
  yul::unbuilt("kgx::core::NotificationManager::addEventSplat", group, appointment, time);
}

bool NotificationManager::removeGroupSplat(const Group& group) {
  yul::unbuilt("kgx::core::NotificationManager::removeGroupSplat", group);
}

void NotificationManager::removeGroupLobbyConversationSplat(const Group& group) {
  yul::unbuilt("kgx::core::NotificationManager::removeGroupLobbyConversationSplat", group);
}

void NotificationManager::removeGroupLobbyPhotoSplat(const Group& group) {
  yul::unbuilt("kgx::core::NotificationManager::removeGroupLobbyPhotoSplat", group);
}

void NotificationManager::removeGroupLobbyListSplat(const Group& group) {
  yul::unbuilt("kgx::core::NotificationManager::removeGroupLobbyListSplat", group);
}

void NotificationManager::removeGroupLobbyCalendarSplat(const Group& group) {
  yul::unbuilt("kgx::core::NotificationManager::removeGroupLobbyCalendarSplat", group);
}

bool NotificationManager::removeConversationSplat(const Group& group,
                                                  const data::GroupConversation& conversation) {
  yul::unbuilt("kgx::core::NotificationManager::removeConversationSplat", group, conversation);
}

bool NotificationManager::removeConversationSplat(const Group& group, const std::string& uri) {
  yul::unbuilt("kgx::core::NotificationManager::removeConversationSplat", group, uri);
}

bool NotificationManager::removePictureSplat(const Group& group,
                                             const data::GroupPicture& picture) {
  yul::unbuilt("kgx::core::NotificationManager::removePictureSplat", group, picture);
}

bool NotificationManager::removePictureSplat(const Group& group, const std::string& uri) {
  yul::unbuilt("kgx::core::NotificationManager::removePictureSplat", group, uri);
}

bool NotificationManager::removePictureCommentSplat(const Group& group,
                                                    const data::GroupPicture& picture) {
  yul::unbuilt("kgx::core::NotificationManager::removePictureCommentSplat", group, picture);
}

bool NotificationManager::removePictureCommentSplat(const Group& group, const std::string& uri) {
  yul::unbuilt("kgx::core::NotificationManager::removePictureCommentSplat", group, uri);
}

bool NotificationManager::removeListSplat(const Group& group, const data::GroupTaskList& list) {
  yul::unbuilt("kgx::core::NotificationManager::removeListSplat", group, list);
}

bool NotificationManager::removeListSplat(const Group& group, const std::string& uri) {
  yul::unbuilt("kgx::core::NotificationManager::removeListSplat", group, uri);
}

bool NotificationManager::removeListCommentSplat(const Group& group,
                                                 const data::GroupTaskList& list) {
  yul::unbuilt("kgx::core::NotificationManager::removeListCommentSplat", group, list);
}

bool NotificationManager::removeListCommentSplat(const Group& group, const std::string& uri) {
  yul::unbuilt("kgx::core::NotificationManager::removeListCommentSplat", group, uri);
}

bool NotificationManager::removeListItemSplat(const Group& group, const data::GroupTaskList& list,
                                              const std::string& itemId) {
  yul::unbuilt("kgx::core::NotificationManager::removeListItemSplat", group, list, itemId);
}

bool NotificationManager::removeEventSplat(const Group& group,
                                           const data::GroupCalendar& appointment) {
  yul::unbuilt("kgx::core::NotificationManager::removeEventSplat", group, appointment);
}

}  // namespace kgx::core
