#include "groups/storage/database_manager.h"
#include "groups/storage/records/unread_mark.h"

namespace kgx::database {

bool DatabaseManager::addNotification(const std::string& uri, std::uint32_t groupId,
                                      bool unseenContributor) {
  Record record(uri, "");
  unread_mark::updatesOf(record) = unseenContributor;
  if (unseenContributor) {
    YUL_LOG(6) << managerName << "::addNotification: UnseenUpdatesContributor uri=" << uri
               << " for groupId=" << groupId;
  }
  return check(createRecord(groupId, TableId::Notifications, record), 6,
               "::addNotification: Error creating Notification with uri=", uri,
               " in database for groupId=", groupId);
}

bool DatabaseManager::deleteNotification(const std::string& uri, std::uint32_t groupId,
                                         const std::optional<std::string>& suffix) {
  return orElse(false,
                Failure(6, "::deleteNotification: Cannot delete Notification with uri=", uri,
                        " in database for groupId=", groupId, ": "),
                [&] {
                  return prv_deleteNotifications(groupId, {uri, suffix}) > 0;
                });
}

bool DatabaseManager::getNotification(const std::string& uri, std::uint32_t groupId) {
  return hasRecord(groupId, TableId::Notifications, uri);
}

bool DatabaseManager::isNotificationUnseen(std::uint32_t groupId, const std::string& uri) {
  if (uri.empty()) return false;
  auto record = getRecord(groupId, TableId::Notifications, uri);
  return record && unread_mark::updatesOf(*record);
}

std::uint32_t DatabaseManager::setUnseenUpdatesContributor(std::uint32_t groupId,
                                                           const std::string& uri, bool set) {
  YUL_LOG(6) << managerName << "::setUnseenUpdatesContributor: groupId=" << groupId
             << ", uri=" << uri;
  auto record = getRecord(groupId, TableId::Notifications, uri);
  if (!record || (!set && !unread_mark::updatesOf(*record))) {
    YUL_LOG(6) << managerName << "::setUnseenUpdatesContributor: record doesnt exist or no-op";
    return 0;
  }
  const auto before = static_cast<std::uint32_t>(unread_mark::updatesOf(*record));
  unread_mark::updatesOf(*record) = set ? before + 1 : 0;
  if (!updateRecord(groupId, TableId::Notifications, *record)) return 0;
  return set ? 1 : before;
}

bool DatabaseManager::hasGroupNotifications(std::uint32_t groupId) {
  return prv_hasNotificationsOf(groupId, "::hasGroupNotifications: ", "group/");
}

bool DatabaseManager::hasGroupNotifications(std::uint32_t groupId, const std::string& key) {
  return orElse(false,
                Failure(6, "::hasGroupNotifications: Cannot get Notification for groupId=", groupId,
                        " groupKey=", key, ": "),
                [&] { return prv_hasNotifications(groupId, {key}); });
}

bool DatabaseManager::hasGroupNotifications(const std::optional<std::string>& prefix,
                                            const std::optional<std::string>& suffix) {
  const KeyPattern keys{prefix.value_or(""), prefix ? suffix : std::optional(suffix.value_or(""))};
  return orElse(false,
                Failure(6, "::hasGroupNotifications: Cannot get Notification using prefix=",
                        keys.start, " suffix=", suffix.value_or(""), ": "),
                [&] { return prv_hasNotifications({}, keys); });
}

bool DatabaseManager::hasGroupConversationNotifications(std::uint32_t groupId) {
  return prv_hasNotificationsOf(groupId, "::hasGroupConversationNotifications: ", "conversation");
}

bool DatabaseManager::hasGroupPictureNotifications(std::uint32_t groupId) {
  return prv_hasNotificationsOf(groupId, "::hasGroupPictureNotifications: ", "groupPicture");
}

bool DatabaseManager::hasGroupListNotifications(std::uint32_t groupId) {
  return prv_hasNotificationsOf(groupId, "::hasGroupListNotifications: ", "groupList");
}

bool DatabaseManager::hasGroupCalendarNotifications(std::uint32_t groupId) {
  return prv_hasNotificationsOf(groupId,
                                "::hasGroupCalendarNotifications: ", "groupCalendarAppointment");
}

bool DatabaseManager::prv_hasNotificationsOf(std::uint32_t groupId, const char* operation,
                                             const char* type) {
  const auto elements = KeyPattern::startingWith(std::string(groupScheme) + type);
  return orElse(false,
                Failure(6, operation, "Cannot get Notification for groupId=", groupId,
                        " using prefix ", elements.start, ": "),
                [&] { return prv_hasNotifications(groupId, elements); });
}

}  // namespace kgx::database
