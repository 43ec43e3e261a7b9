/*
 * Declares the messages for inviting to a channel, finding its address and ending its
 * conversation. Each can be made in two ways: from values, to be sent, or from received bytes,
 * where the constructor leaves all the work to the inherited read(). The private describe() is
 * reached through the base class and names the fields.
 */
#pragma once

#include "protocol/tle.h"

namespace yul::yul_im {

// Invites a contact to a channel.
struct ChannelInvitation final : Coded<Message::ChannelInvitation> {
  std::string channelId;
  // An absent caption and an empty one are different values here.
  std::optional<std::string> caption;
  std::int32_t invitationId;
  std::optional<std::string> conversationId;
  std::optional<std::string> displayName;

  ChannelInvitation(std::string channelId, std::int32_t invitationId,
                    std::optional<std::string> caption, std::optional<std::string> conversationId,
                    std::optional<std::string> displayName);
  // pos is a reference to the caller's own pointer, so read() can move it past the message.
  ChannelInvitation(const std::uint8_t*& pos, const std::uint8_t* end) { read(pos, end); }

 private:
  void describe(FieldVisitor& field) override;
};

// Carries nothing but the number of the ChannelInvitation it answers, so the inviter has to
// remember what that number stood for.
struct ChannelInvitationAccepted final : Coded<Message::ChannelInvitationAccepted> {
  std::int32_t invitationId;

  explicit ChannelInvitationAccepted(std::int32_t invitationId);
  ChannelInvitationAccepted(const std::uint8_t*& pos, const std::uint8_t* end) { read(pos, end); }

 private:
  void describe(FieldVisitor& field) override;
};

// Asks for the PIN of a channel's owner.
struct ChannelAddressRequest final : Coded<Message::ChannelAddressRequest> {
  std::string externalChannelId;

  explicit ChannelAddressRequest(std::string externalChannelId);
  ChannelAddressRequest(const std::uint8_t*& pos, const std::uint8_t* end) { read(pos, end); }

 private:
  void describe(FieldVisitor& field) override;
};

// The answer to a ChannelAddressRequest; externalChannelId is repeated so that the two can be
// matched.
struct ChannelAddressUpdate final : Coded<Message::ChannelAddressUpdate> {
  // The enclosing struct keeps short names such as Ok out of the namespace; the value's own type
  // is ResultCode::type.
  struct ResultCode {
    YUL_IM_VALUES(std::int32_t, Ok = 0, NotAvailable = 1, GeneralError = 2);
  };

  std::string externalChannelId;
  ResultCode::type resultCode;
  std::optional<std::string> pin;

  ChannelAddressUpdate(std::string externalChannelId, ResultCode::type resultCode,
                       std::optional<std::string> pin);
  ChannelAddressUpdate(const std::uint8_t*& pos, const std::uint8_t* end) { read(pos, end); }

 private:
  void describe(FieldVisitor& field) override;
};

// The sender has ended the conversation.
struct ConversationStatus final : Coded<Message::ConversationStatus> {
  struct Status {
    // The values are given explicitly because they are not consecutive: there is no 1.
    YUL_IM_VALUES(std::int32_t, SenderLeftChannelChat = 0, Shred = 2);
  };

  Status::type status;
  std::string convId;
  std::optional<std::string> channelId;

  ConversationStatus(Status::type status, std::string convId, std::optional<std::string> channelId);
  ConversationStatus(const std::uint8_t*& pos, const std::uint8_t* end) { read(pos, end); }

 private:
  void describe(FieldVisitor& field) override;
};

}  // namespace yul::yul_im
