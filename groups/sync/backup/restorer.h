#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "groups/forward.h"
#include "groups/storage/device/group_restore.h"
#include "groups/sync/backup/backup_manager.h"
#include "groups/sync/wire/kgxk_messages.h"
#include "runtime/concern.h"

namespace kgx::core {

// Gets the user's groups back, and shows how far each has come.
class Restorer : public yul::Concern<BackupManager> {
 public:
  // With a number, a restore's unique name until its invitation tells the group's. No group has it.
  static constexpr char provisionalName[] = "KGX_GRP_UNQ_NM_";

  using Concern::Concern;
  using Restores = std::vector<data::GroupRestore>;
  ~Restorer();

  void startRecoveryStep1();   // asks the server which there are
  void repeatRecoveryStep1();  // with each connection, until it has said so
  void handleRecoveryStep3(const yul::yul_im::SharedGroupMembershipResponse& response);
  void retryRecoveryStep3(const std::string& serverGroupId);
  void handleRecoveryStep7(const yul::yul_im::SharedGroupRecoveryResponse& response);
  void handleRecoveryStep9(const Pin& responder, bool proceed, const std::string& uniqueName,
                           std::int64_t registrationId);

  // How the join has ended.
  void restoredGroupJoined(const data::Group& group);
  void invitationFailed(const std::string& uniqueName,
                        msg::kgxk::InvitationRejectionMessage::Reason reason);

  bool getGroupRestores(Restores& restores);  // that aren't done; stalled ones fail first
  // True also when there is none. With removeFromBackup, no later recovery offers the group.
  bool deleteGroupRestore(const std::string& serverGroupId, bool removeFromBackup);

 private:
  using State = data::GroupRestore::State;

  // These answer the next state, or nothing when it stays.
  std::optional<State::type> prv_takeResponse(const std::string& serverGroupId,
                                              const yul::yul_im::SharedGroupRecoveryResponse&);
  std::optional<State::type> prv_proceed(const data::GroupInvitation& invitation);
  std::optional<State::type> prv_giveUp(const data::GroupInvitation& invitation);

  std::optional<data::GroupInvitation> prv_decodeImplicitInvitation(std::string encoded) const;
  bool prv_makeRoomFor(const data::GroupInvitation& invitation, const std::string& serverGroupId);
  void prv_updateGroupRestore(data::GroupRestore& restore, State::type state);
  bool prv_deleteGroupRestore(const std::string& serverGroupId);

  void prv_scheduleStalledRestoresReset();  // of one that has just begun
  void prv_scheduleStalledRestoresReset(const Restores& restores, std::uint64_t now);
  void prv_startResetTimer(std::uint64_t delay);
  void prv_resetStalledRestores();

  std::shared_ptr<yul::io::TimerTask> resetTimer_;
};

}  // namespace kgx::core
