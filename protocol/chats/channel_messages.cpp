/*
 * Builds the channel messages from values and lists their fields. Each describe() hands the
 * members to a visitor with a number and a name, so the code in the base class can walk any of
 * these messages without knowing its members. A member that is missing from describe() is
 * invisible to that code.
 */
#include "protocol/chats/channel_messages.h"

#include <utility>

#include "protocol/fields.h"

namespace yul::yul_im {

ChannelInvitation::ChannelInvitation(std::string channelId, std::int32_t invitationId,
                                     std::optional<std::string> caption,
                                     std::optional<std::string> conversationId,
                                     std::optional<std::string> displayName)
    : channelId(std::move(channelId)),
      caption(std::move(caption)),
      invitationId(invitationId),
      conversationId(std::move(conversationId)),
      displayName(std::move(displayName)) {}

// The numbers follow neither the constructor's parameters nor a rule that could be derived:
// invitationId is the second parameter but field 3. They identify the fields, so they must stay as
// they are when members are moved.
void ChannelInvitation::describe(FieldVisitor& field) {
  field(1, "channelId", channelId);
  field(2, "caption", caption);
  field(3, "invitationId", invitationId);
  field(4, "conversationId", conversationId);
  field(5, "displayName", displayName);
}

ChannelInvitationAccepted::ChannelInvitationAccepted(std::int32_t invitationId)
    : invitationId(invitationId) {}

void ChannelInvitationAccepted::describe(FieldVisitor& field) {
  field(1, "invitationId", invitationId);
}

ChannelAddressRequest::ChannelAddressRequest(std::string externalChannelId)
    : externalChannelId(std::move(externalChannelId)) {}

void ChannelAddressRequest::describe(FieldVisitor& field) {
  field(1, "externalChannelId", externalChannelId);
}

// Nothing here ties pin to resultCode; whoever handles the update has to check pin even when the
// code is Ok.
ChannelAddressUpdate::ChannelAddressUpdate(std::string externalChannelId,
                                           ResultCode::type resultCode,
                                           std::optional<std::string> pin)
    : externalChannelId(std::move(externalChannelId)),
      resultCode(resultCode),
      pin(std::move(pin)) {}

// Number 3 is not used, so pin is field 4 although it is listed third.
void ChannelAddressUpdate::describe(FieldVisitor& field) {
  field(1, "externalChannelId", externalChannelId);
  field(2, "resultCode", resultCode);
  field(4, "pin", pin);
}

ConversationStatus::ConversationStatus(Status::type status, std::string convId,
                                       std::optional<std::string> channelId)
    : status(status), convId(std::move(convId)), channelId(std::move(channelId)) {}

// As above, 3 is skipped and channelId is field 4.
void ConversationStatus::describe(FieldVisitor& field) {
  field(1, "status", status);
  field(2, "convId", convId);
  field(4, "channelId", channelId);
}

}  // namespace yul::yul_im
