/*
 * Declares the concern of the channel messenger that deals with invitations: one entry takes a
 * request of the user interface, two take messages that arrive in an envelope, and one is called
 * on a subscription.
 */
#pragma once

#include "channels/messenger/channel_messenger.h"
#include "ports/relay/envelope.h"

namespace yul::yul_im {
// Declared only, since the messages and the user are taken by reference; code that builds or reads
// them needs the full types.
struct ChannelInvitation;
struct ChannelInvitationAccepted;
struct RecipientAddress;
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

  void acceptChannelInvitations(const std::string& channelId);  // the user has subscribed

 private:
  struct Invitation {
    std::string channelId;
    std::optional<std::string> message;
    // Starts empty, so an invitation can be made from the channel and the message before its users
    // are known.
    std::vector<protocol::UserUri> users = {};
  };

  // The invitation comes by value, so this method has a copy of its own to fill or keep.
  void prv_inviteToPrivateChannel(Invitation invitation, const yul::json::parser::Array& to,
                                  const kmxds::SendArgs& client);
  void prv_sendToAll(const Invitation& invitation);
  void prv_sendChannelInvitation(const Invitation& invitation, const protocol::UserUri& to);
  bool prv_sendInvitationAcceptanceAck(std::int32_t invitationId,
                                       const yul::yul_im::RecipientAddress& to);
};

}  // namespace kmx::channels
