#include "channels/messenger/chats/channel_invitations.h"

#include "runtime/unbuilt.h"

namespace kmx::channels {

void ChannelInvitations::channelInvitationSend(const core::UiRequest&) {
  yul::unbuilt("kmx::channels::ChannelInvitations::channelInvitationSend");
}

void ChannelInvitations::receiveChannelInvitation(const core::EnvelopeIn&,
                                                  const yul::yul_im::ChannelInvitation&,
                                                  const kmx::data::UserWithPin&) {
  yul::unbuilt("kmx::channels::ChannelInvitations::receiveChannelInvitation");
}

void ChannelInvitations::receiveChannelInvitationAccepted(
    const core::EnvelopeIn&, const yul::yul_im::ChannelInvitationAccepted&,
    const kmx::data::UserWithPin&) {
  yul::unbuilt("kmx::channels::ChannelInvitations::receiveChannelInvitationAccepted");
}

}  // namespace kmx::channels
