#pragma once

#include <memory>

#include "messaging/conversations/conversation_manager.h"
#include "ports/relay/envelope.h"
#include "store/record.h"

namespace yul::yul_im {
struct TextMessage;
}
namespace kmx::data {
class TextMessage;
struct EphemeralMetaData;
}  // namespace kmx::data

namespace kmx::core {

// Takes the texts of chats. Those of channels go to channels::ChannelChats; dispatch.cpp chooses.
class Receiving : public yul::Concern<ConversationManager> {
 public:
  using Concern::Concern;

  void receiveTextMessage(const EnvelopeIn& envelope, const yul::yul_im::TextMessage& message,
                          const data::Pin& from);

  // Stores what the envelope says of a message that is seen for some seconds only; often nothing.
  std::unique_ptr<data::EphemeralMetaData> addEphemeralMetaData(data::TextMessage& message,
                                                                const EnvelopeIn& envelope);
};

}  // namespace kmx::core
