#pragma once

#include "channels/messenger/channel_messenger.h"
#include "ports/relay/envelope.h"

namespace yul::yul_im {
struct ChannelInvitation;
struct ChannelInvitationAccepted;
}  // namespace yul::yul_im
namespace kmx::data {
struct UserWithPin;
}

namespace kmx::channels {

// Invitations to read a channel, from user to user.
class ChannelInvitations : public yul::Concern<ChannelMessenger> {
 public:
  using Concern::Concern;

  // channelUri, to, inviteMessage, [cookie]
  void channelInvitationSend(const core::UiRequest& request);

  void receiveChannelInvitation(const core::EnvelopeIn& envelope,
                                const yul::yul_im::ChannelInvitation& message,
                                const kmx::data::UserWithPin& from);
  void receiveChannelInvitationAccepted(const core::EnvelopeIn& envelope,
                                        const yul::yul_im::ChannelInvitationAccepted& message,
                                        const kmx::data::UserWithPin& from);
};

}  // namespace kmx::channels
