#include "groups/sync/invitations/admission.h"

#include "runtime/unbuilt.h"

namespace kgx::invite {

bool Admission::processJoin(const Pin& joiner, const std::string& groupName,
                            const msg::kgxk::JoinMessage& message) {
  yul::unbuilt("kgx::invite::Admission::processJoin", joiner, groupName, message);
}

bool Admission::processJoinerKeyConfirmation(
    const Pin& joiner, const std::string& groupName,
    const msg::kgxk::JoinerKeyConfirmationMessage& message) {
  yul::unbuilt("kgx::invite::Admission::processJoinerKeyConfirmation", joiner, groupName, message);
}

}  // namespace kgx::invite
