#pragma once

#include <string>

#include "groups/forward.h"
#include "groups/sync/invitations/invitation_manager.h"
#include "runtime/concern.h"

namespace kgx::invite {

// The inviter's side of a join.
class Admission : public yul::Concern<InvitationManager> {
 public:
  using Concern::Concern;

  bool processJoin(const Pin& joiner, const std::string& groupName,
                   const msg::kgxk::JoinMessage& message);
  bool processJoinerKeyConfirmation(const Pin& joiner, const std::string& groupName,
                                    const msg::kgxk::JoinerKeyConfirmationMessage& message);
};

}  // namespace kgx::invite
