#pragma once

#include <chrono>
#include <cstdint>
#include <memory>
#include <optional>
#include <string>

#include "groups/forward.h"

namespace yul::yul_im {
struct SharedGroup;
}

namespace kgx::core {

class RecoveryHelper;
class Restorer;

// The server keeps who is in which group. With that, a user on a new device is invited again by a
// member of each of his groups. The recovery's steps, as the log numbers them:
//   1  the new device asks the server for the user's groups; 3 gets them, and asks for each
//   5  the device of a member whom the server has chosen makes an invitation
//   7  the new device gets that from the server, and tells the member that it is there
//   8  the member removes the user's old device, and says so; 9 the new one joins
class BackupManager {
 public:
  static constexpr char logName[] = "KGX::core::BackupManager";
  struct Neighbours {
    yul::io::AsyncLoop& loop;
    const Profile& profile;
    database::DatabaseManager& db;
    ResponseManager& ui;
    GlobalsManager& globals;
    GroupManager& groups;
    invite::InvitationManager& invitations;
    hvx::PersistedHVXConnection& kgxd;
    proxy::MessageSender& server;
    sync::GroupSyncSender& syncSender;
  };
  struct Options {
    std::chrono::seconds kickDeliveryTimeout{30};
  };

  BackupManager(Neighbours neighbours, Options options);
  ~BackupManager();
  BackupManager(const BackupManager&) = delete;
  BackupManager& operator=(const BackupManager&) = delete;

  void requestCreateGroupBackup(const data::Group& group);
  void requestAddSelfToGroupBackup(const data::Group& group);
  // Without a registration id: the user himself.
  void requestRemoveMemberFromGroupBackup(const std::string& groupName,
                                          const std::string& serverGroupId,
                                          std::optional<std::int64_t> registrationId = {});
  void handleSharedGroupUpdateResponse(const yul::yul_im::SharedGroupUpdateResponse& response);

  // How the server is told of a group and one of its members.
  std::unique_ptr<yul::yul_im::SharedGroup> makeEntry(
      const std::string& serverGroupId, const std::string& groupName,
      std::optional<std::int64_t> registrationId = {}) const;

 private:
  const Neighbours core_;

 public:
  const Options options;

  const std::unique_ptr<Restorer> restorer;      // on the new device
  const std::unique_ptr<RecoveryHelper> helper;  // on that of the member
};

}  // namespace kgx::core
