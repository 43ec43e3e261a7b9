#pragma once

#include "messaging/conversations/conversation_manager.h"
#include "ports/relay/envelope.h"
#include "ports/relay/unreported.h"
#include "store/messages/texts/text_message.h"

namespace yul::yul_im {
struct MessageRecallRequest;
struct MessageRecallResponse;
}  // namespace yul::yul_im

namespace yul::hvx {
struct DeliveryInfo;
}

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
  // Whether the report was on a request. One that doesn't arrive has failed.
  bool applyDeliveryInfo(const yul::hvx::DeliveryInfo& info);

 private:
  using Messages = std::vector<data::TextMessage>;

  bool prv_mayRecall(const data::TextMessage& message, const data::Conversation& conversation,
                     std::vector<data::Participant>& participants);
  Messages prv_setState(const data::TextMessage& message,
                        data::TextMessage::RecallState::type state);
  void prv_publish(Messages& changed, std::int64_t namedId);
  void prv_sendResult(const data::TextMessage& message);
  void prv_fail(std::int64_t messageId);

  yul::hvx::Unreported<std::int64_t> requests_;  // the messages that they are about
};

}  // namespace kmx::core
