#include "messaging/invitations/invitation_data.h"

#include "runtime/unbuilt.h"

namespace kmx::invitation {

InvitationData InvitationData::parse(std::string_view) {
  yul::unbuilt("kmx::invitation::InvitationData::parse");
}

std::string InvitationData::encode() const {
  yul::unbuilt("kmx::invitation::InvitationData::encode");
}

}  // namespace kmx::invitation
