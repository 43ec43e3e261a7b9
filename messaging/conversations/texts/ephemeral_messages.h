#pragma once

#include <string>

#include "messaging/conversations/conversation_manager.h"
#include "ports/relay/envelope.h"
#include "ports/ui/message_sender.h"
#include "store/record.h"

namespace yul::yul_im {
struct EphemeralMessageUpdate;
}
namespace kmx::data {
struct EphemeralMetaData;
struct UserWithPin;
}  // namespace kmx::data

namespace kmx::core {

// Messages that their recipients see for some seconds only.
class EphemeralMessages : public yul::Concern<ConversationManager> {
 public:
  using Concern::Concern;

  // Tells the sender of one that it was viewed, or photographed.
  void sendUpdate(const data::Pin& to, const std::string& token, bool screenshot, bool viewed);
  void publish(kmxds::ListMessage::type kind, const data::EphemeralMetaData& metaData,
               const kmxds::SendArgs& args = {});

  void receiveEphemeralMessageUpdate(const EnvelopeIn& envelope,
                                     const yul::yul_im::EphemeralMessageUpdate& message,
                                     const data::UserWithPin& from);
};

}  // namespace kmx::core
