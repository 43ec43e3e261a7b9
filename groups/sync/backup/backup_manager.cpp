/*
 * Tells the server when a group is created, joined or left by a member, and owns the two halves of
 * a recovery: restorer for the new device and helper for the member who lets it in. The three
 * requests go through makeEntry, so a group is described to the server in one way. They don't wait
 * for an answer; it comes later to handleSharedGroupUpdateResponse, which logs it.
 */
#include "groups/sync/backup/backup_manager.h"

#include "groups/common/profile.h"
#include "groups/storage/records/group.h"
#include "groups/sync/backup/recovery_helper.h"
#include "groups/sync/backup/restorer.h"
#include "groups/sync/server/message_sender.h"
#include "runtime/log/log.h"

namespace kgx::core {

using namespace yul::yul_im;
using Action = SharedGroupUpdateRequest::Action;

// Members are built in the order of their declaration, so core_ must stay declared before restorer
// and helper, which are handed it here.
BackupManager::BackupManager(Neighbours neighbours, Options options)
    : core_(neighbours),
      options(std::move(options)),
      restorer(std::make_unique<Restorer>(*this, core_)),
      helper(std::make_unique<RecoveryHelper>(*this, core_)) {}

// Defined here because the header only declares Restorer and RecoveryHelper, and unique_ptr needs
// the complete types to delete them.
BackupManager::~BackupManager() = default;

// The entry lists a single member, not the whole group: the one with the given registration id, or
// else the user himself.
std::unique_ptr<SharedGroup> BackupManager::makeEntry(
    const std::string& serverGroupId, const std::string& groupName,
    std::optional<std::int64_t> registrationId) const {
  List<SharedGroupMembership> members;
  members.push_back(std::make_unique<SharedGroupMembership>(
      registrationId.value_or(core_.profile.registrationId)));
  return std::make_unique<SharedGroup>(serverGroupId, std::move(members), groupName, std::nullopt);
}

void BackupManager::requestCreateGroupBackup(const data::Group& group) {
  const std::string id = group.getServerGroupId();
  YUL_LOG(5) << logName << "::requestCreateGroupBackup serverGroupId=" << id << ' ' << group;
  core_.server.sendSharedGroupUpdateRequest(Action::Create, makeEntry(id, group.displayName()));
}

void BackupManager::requestAddSelfToGroupBackup(const data::Group& group) {
  const std::string id = group.getServerGroupId();
  YUL_LOG(5) << logName << "::requestAddSelfToGroupBackup serverGroupId=" << id << ' ' << group;
  core_.server.sendSharedGroupUpdateRequest(Action::AddMember, makeEntry(id, group.displayName()));
}

void BackupManager::requestRemoveMemberFromGroupBackup(const std::string& groupName,
                                                       const std::string& serverGroupId,
                                                       std::optional<std::int64_t> registrationId) {
  YUL_LOG(5) << logName << "::requestRemoveMemberFromGroupBackup serverGroupId=" << serverGroupId
             << (registrationId ? "" : " (self)");
  core_.server.sendSharedGroupUpdateRequest(Action::RemoveMember,
                                            makeEntry(serverGroupId, groupName, registrationId));
}

void BackupManager::handleSharedGroupUpdateResponse(const SharedGroupUpdateResponse& response) {
  // Any result but 0 is a failure and is logged at level 2 instead of 5.
  YUL_LOG(response.resultCode ? 2 : 5)
      << logName << " Received SharedGroupUpdateResponse from server"
      << " Action=" << response.action
      << " ServerGroupId=" << (response.groupInfo ? response.groupInfo->groupId : "")
      << " RequestId=" << response.requestId.value_or(0) << " Result=" << response.resultCode;
}

}  // namespace kgx::core
