#pragma once

#include "store/messages/texts/text_message.h"

namespace kmx::core::backup {

// Whether messages of the type mean anything without the files, keys and requests of this device.
inline bool isKept(data::TextMessage::Type::type type) {
  using Type = data::TextMessage::Type;
  switch (type) {
    case Type::Text:
    case Type::Ping:
    case Type::Broadcast:
    case Type::ConfWeJoined:
    case Type::ConfUserJoined:
    case Type::ConfUserLeft:
    case Type::ConfOutgoingInviteReq:
    case Type::ConfOutgoingInviteReqDenied:
    case Type::Location:
    case Type::ContactReInvite:
    case Type::CallEvent:
    case Type::ChannelInvitation:
    case Type::TextWithContext:
    case Type::ChannelParticipantLeft:
    case Type::SharedAd:
    case Type::ContactInvite:
      return true;
    default:
      return false;
  }
}

}  // namespace kmx::core::backup
