#pragma once

#include "messaging/conversations/conversation_manager.h"
#include "ports/relay/envelope.h"
#include "store/record.h"

namespace yul::yul_im {
struct MessageRecallRequest;
struct MessageRecallResponse;
}  // namespace yul::yul_im

namespace kmx::core {

// Takes a message back from those who got it.
class MessageRecall : public yul::Concern<ConversationManager> {
 public:
  using Concern::Concern;

  // A request of the user interface.
  void recallMessage(const data::JsonReader& body);  // conversationUri, id

  void receiveMessageRecallRequest(const EnvelopeIn& envelope,
                                   const yul::yul_im::MessageRecallRequest& message,
                                   const data::Pin& from);
  void receiveMessageRecallResponse(const EnvelopeIn& envelope,
                                    const yul::yul_im::MessageRecallResponse& message,
                                    const data::Pin& from);
};

}  // namespace kmx::core
