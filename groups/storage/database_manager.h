#pragma once

#include <cstdint>
#include <filesystem>
#include <functional>
#include <optional>
#include <string>
#include <vector>

#include "groups/storage/chats/chat_store.h"
#include "groups/storage/chats/conversation_store.h"
#include "groups/storage/connection.h"
#include "groups/storage/device/contact_store.h"
#include "groups/storage/device/general_database.h"
#include "groups/storage/device/invitation_database.h"
#include "groups/storage/device/restore_store.h"
#include "groups/storage/outbox/unsent_message_store.h"
#include "groups/storage/records/group_picture.h"
#include "groups/storage/records/group_update_item.h"
#include "groups/storage/records/shared_database.h"
#include "runtime/os/permissions.h"

namespace kgx::database {

// Pictures from a time on, up to another, and only those with these keys.
struct PictureFilter {
  std::optional<std::uint64_t> from = {};
  std::optional<std::uint64_t> before = {};
  std::optional<std::vector<std::string>> keys = {};
};

// The groups database, and the only way to it: its operations are those of its stores, each with a
// header of its own, and what takes more than one of them. The rules are the same: a failure of the
// database is logged, and the answer is false, 0 or empty; lists are added to, not cleared.
class DatabaseManager final : public Connection,
                              public SharedDatabase,
                              public ChatStore,
                              public GeneralDatabase,
                              public ConversationStore,
                              public ContactStore,
                              public RestoreStore,
                              public UnsentMessageStore,
                              public InvitationDatabase {
 public:
  struct Neighbours {
    core::Profile& profile;  // gets what the file holds of it
    const yul::db::Sqlite3& sqlite;
    const yul::crypto::KpCrypto& crypto;
  };
  struct Callbacks {
    std::function<void(std::uint32_t groupId, const yul::pin::Pin& member)> sendKickMessage = {};
    data::GroupUpdateItem::NameResolver contactNameFromPin = {};
    std::function<void(const std::string& groupUri)> groupRemoved = {};  // may be missing
    std::function<void()> groupListCleared = {};
    // Completes a picture of the gallery, or leaves it out.
    std::function<bool(data::GroupPicture& picture)> makeGroupPicture = {};
    std::function<void(const std::string& pictureUri, bool localOnly)> deletePicture = {};
    // Of one group or all.
    std::function<void(std::optional<std::uint32_t> groupId)> erasePendingMessages = {};
  };
  struct Options {
    std::filesystem::path file;
    std::filesystem::path picturesDirectory;
    yul::os::Permissions picturesDirectoryMode{0755};
    yul::db::Database::Settings database = {};
  };

  // Throws yul::db::db_error when the file can't be opened, or the profile not be read.
  DatabaseManager(const Neighbours& neighbours, Callbacks callbacks, Options options);
  DatabaseManager(const DatabaseManager&) = delete;
  DatabaseManager& operator=(const DatabaseManager&) = delete;

  // Deletes everything and begins with an empty file. Throws like the constructor.
  void eraseAndRestartDatabase();

  // Groups
  std::optional<data::Group> createGroupAndGenerateUniqueName(const std::string& displayName,
                                                              const std::string& description);
  // Without a display name, it is the unique one up to its last '~'.
  std::optional<data::Group> createGroupFromUniqueName(
      const std::string& uniqueName, const std::string& description, std::int64_t availability,
      const std::optional<std::string>& displayName = {});
  void createStandardTables(std::uint32_t groupId);  // throws yul::db::db_error
  std::optional<data::Group> getGroup(const std::string& uniqueName, bool rethrow = false);
  std::optional<data::Group> getGroupByUri(const std::string& uri);
  bool deleteGroup(const data::Group& group, bool notifyMembers);
  std::string getCustomGroupIconPath(std::uint32_t groupId) override;
  std::string getHashedName(const std::string& name, bool cutAtTilde) override;

  // Members
  void setSelfJoinTimeForGroup(std::uint32_t groupId);  // to now
  bool hasGroupMemberRecord(std::uint32_t groupId, const yul::pin::Pin& pin);
  void deleteMemberInfoTempName(const yul::pin::Pin& pin, std::uint32_t groupId);
  yul::pin::Pin findPinByRegistrationId(std::uint32_t groupId, std::int64_t registrationId);
  bool listFormerGroupMembers(std::uint32_t groupId,
                              std::vector<data::GroupContactInactive>& members);
  std::optional<data::GroupContactInactive> getContactOutOfCoverage(std::uint32_t groupId,
                                                                    const yul::pin::Pin& pin);

  // Hellos of new members; an early one came before the group was known, and is kept for a week.
  bool hasHello(const yul::pin::Pin& pin, std::uint32_t groupId);
  bool setHelloInProgress(const yul::pin::Pin& pin, std::uint32_t groupId);
  bool setHelloCompleted(const yul::pin::Pin& pin, std::uint32_t groupId);
  bool deleteHello(const yul::pin::Pin& pin, std::uint32_t groupId);
  void addEarlyHello(const yul::pin::Pin& pin, std::uint32_t groupId);
  bool getEarlyHello(const yul::pin::Pin& pin, std::uint32_t groupId);
  void deleteEarlyHello(const yul::pin::Pin& pin, std::uint32_t groupId);

  // Unread marks
  bool addNotification(const std::string& uri, std::uint32_t groupId, bool unseenContributor);
  // With a suffix, all marks that begin with the URI and end in the suffix. False: there was none.
  bool deleteNotification(const std::string& uri, std::uint32_t groupId,
                          const std::optional<std::string>& suffix = {});
  bool getNotification(const std::string& uri, std::uint32_t groupId) override;
  bool isNotificationUnseen(std::uint32_t groupId, const std::string& uri);
  // Counts one more and answers 1, or goes back to 0 and answers the count that was.
  std::uint32_t setUnseenUpdatesContributor(std::uint32_t groupId, const std::string& uri,
                                            bool set);
  bool hasGroupNotifications(std::uint32_t groupId);
  bool hasGroupNotifications(std::uint32_t groupId, const std::string& key);
  bool hasGroupNotifications(const std::optional<std::string>& prefix,
                             const std::optional<std::string>& suffix);
  bool hasGroupConversationNotifications(std::uint32_t groupId);
  bool hasGroupPictureNotifications(std::uint32_t groupId);
  bool hasGroupListNotifications(std::uint32_t groupId);
  bool hasGroupCalendarNotifications(std::uint32_t groupId);

  // Updates: what happened in a group.
  using Updates = std::vector<data::GroupUpdateItem>;
  bool addUpdate(std::uint32_t groupId, const data::GroupUpdateItem& item);
  bool updateGroupUpdateItem(std::uint32_t groupId, const data::GroupUpdateItem& item);
  std::uint32_t getUpdateCount(std::uint32_t groupId);
  // The newest first. Answers the time of the oldest, 0 when there is none, or nothing on failure.
  // Group 0: the newest 200 of all groups, and the time of the newest.
  std::optional<std::uint64_t> getGroupUpdates(std::uint32_t groupId, const Range& range,
                                               Updates& items);
  bool getGroupUpdatesById(std::uint32_t groupId, const std::vector<std::string>& updateIds,
                           Updates& items);
  std::uint64_t getLatestGroupUpdateTimestamp(std::uint32_t groupId) override;

  // Pictures, by their times
  using Pictures = std::vector<data::GroupPicture>;
  using Timestamps = std::vector<std::uint64_t>;
  struct Comment {
    std::uint64_t time;
    std::string text;
    utils::Uri author;
  };
  bool getAllPictures(std::uint32_t groupId, Pictures& pictures);
  void getPictures(std::uint32_t groupId, const Timestamps& timestamps, Pictures& pictures);
  void listAllPictures(std::uint32_t groupId, Pictures& pictures);  // without what belongs to them
  bool getPictureContent(std::uint32_t groupId, std::uint64_t timestamp, std::string& content);
  std::string getPictureCaption(std::uint32_t groupId, std::uint64_t timestamp);
  std::string getPictureFileId(std::uint32_t groupId, std::uint64_t timestamp);
  bool getOldPicturesIfAtLimit(std::uint32_t groupId, Timestamps& timestamps,
                               std::uint32_t limit);  // those beyond it
  std::optional<Comment> findLastCommentTimestamp(std::uint32_t groupId, std::uint64_t timestamp);
  // The pictures that were posted in a conversation, as their links to it.
  bool getChatPictureRecords(Records& records, std::uint32_t groupId,
                             const std::string& conversation, const PictureFilter& filter = {});

  // Conversations
  bool deleteConversationEpoch(std::uint32_t groupId, const std::string& table);

  // Contacts as the user interface knows them: by contact id, or else as a member of the group.
  utils::Uri getContactURI(std::int64_t registrationId);  // of no type for nobody known
  utils::Uri getContactURI(std::uint32_t groupId, const yul::pin::Pin& pin);
  utils::Uri getCreatorUri(std::uint32_t groupId, const yul::pin::Pin& pin,
                           std::int64_t registrationId);
  utils::Uri getCreatorUri(std::uint32_t groupId, const Record& record) {
    return getCreatorUri(groupId, record.pinCreator, record.creatorRegistrationId);
  }
  utils::Uri getCreatorUri(std::uint32_t groupId, const ChatRecord& chat) {
    return getCreatorUri(groupId, chat.creatorPin, chat.creatorRegistrationId);
  }

 private:
  std::optional<data::Group> prv_createGroup(const char* operation, const std::string& uniqueName,
                                             const std::string& displayName,
                                             const std::string& description,
                                             std::int64_t availability);
  bool prv_setHello(const char* operation, const yul::pin::Pin& pin, std::uint32_t groupId,
                    const std::string& text);
  bool prv_hasNotificationsOf(std::uint32_t groupId, const char* operation, const char* type);
  std::uint64_t prv_parseUpdates(std::uint32_t groupId, const Records& records, Updates& items);
  Timestamps prv_pictureTimestamps(std::uint32_t groupId);
  void prv_buildPictures(std::uint32_t groupId, const Timestamps& timestamps,
                         const std::optional<std::vector<std::string>>& keys, Pictures& pictures);

  core::Profile& profile_;
  const yul::crypto::KpCrypto& crypto_;
  const Callbacks callbacks_;
  const std::filesystem::path picturesDirectory_;
  const yul::os::Permissions picturesDirectoryMode_;
};

}  // namespace kgx::database
