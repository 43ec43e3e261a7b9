#pragma once

#include <cstdint>
#include <filesystem>
#include <memory>

#include "groups/common/profiler.h"
#include "groups/forward.h"
#include "runtime/os/permissions.h"
#include "runtime/quota.h"
#include "runtime/version/version.h"

namespace kgx::core {

class GroupCreation;
class GroupIcons;
class GroupLeaving;
class GroupMembers;
class GroupRepairs;
class GroupSettings;
class GroupVersions;
class MemberRecords;

// A group's life on this device, from its creation or the join to its deletion. It has no state of
// its own: a group is a row and its tables of records.
class GroupManager {
 public:
  static constexpr char logName[] = "KGX::core::GroupManager";

  struct Neighbours {
    const Profile& profile;
    database::DatabaseManager& db;
    ResponseManager& ui;
    metrics::Emitter& emitter;
    const yul::crypto::KpCrypto& crypto;
    corvina::ImageHelper& imageHelper;
    GlobalsManager& globals;
    ContactManager& contacts;
    NotificationManager& notifications;
    GroupUpdateManager& updates;
    ConversationManager& conversations;
    TaskManager& tasks;
    PictureManager& pictures;
    GroupCalendarManager& calendar;
    BackupManager& backup;
    KeyManager& keyManager;
    hvx::PersistedHVXConnection& kgxd;
    sync::GroupSyncSender& syncSender;
  };
  struct Options {
    std::uint32_t clientVersion;
    yul::version::Version appVersion;
    std::filesystem::path photosDirectory;
    yul::os::Permissions directoryMode;
  };

  GroupManager(Neighbours neighbours, Options options);
  ~GroupManager();
  GroupManager(const GroupManager&) = delete;
  GroupManager& operator=(const GroupManager&) = delete;

  bool isMaxGroupsReached() const;
  std::uint32_t getRemainingMemberCapacity(std::uint32_t groupId) const;
  // Not more than two inviters who don't know of each other can have let in, nor without end from
  // one who has them come and go.
  bool takesNewMember(std::uint32_t groupId, const Pin& teller);

 private:
  utils::ServiceProfiler profiler_{"GroupManager"};
  const Neighbours core_;
  yul::Quota newMembers_;

 public:
  const Options options;

  const std::unique_ptr<GroupCreation> creation;
  const std::unique_ptr<GroupSettings> settings;  // name, description, flags
  const std::unique_ptr<GroupIcons> icons;
  const std::unique_ptr<GroupMembers> members;         // and admins
  const std::unique_ptr<MemberRecords> memberRecords;  // what a member says of itself
  const std::unique_ptr<GroupVersions> versions;       // which program each member runs
  const std::unique_ptr<GroupRepairs> repairs;         // of what old versions left
  const std::unique_ptr<GroupLeaving> leaving;         // and deleting
};

}  // namespace kgx::core
