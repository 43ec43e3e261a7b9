#include "messaging/conversations/removal/message_recall.h"

#include "runtime/unbuilt.h"

namespace kmx::core {

void MessageRecall::recallMessage(const data::JsonReader&) {
  yul::unbuilt("kmx::core::MessageRecall::recallMessage");
}

void MessageRecall::receiveMessageRecallRequest(const EnvelopeIn&,
                                                const yul::yul_im::MessageRecallRequest&,
                                                const data::Pin&) {
  yul::unbuilt("kmx::core::MessageRecall::receiveMessageRecallRequest");
}

void MessageRecall::receiveMessageRecallResponse(const EnvelopeIn&,
                                                 const yul::yul_im::MessageRecallResponse&,
                                                 const data::Pin&) {
  yul::unbuilt("kmx::core::MessageRecall::receiveMessageRecallResponse");
}

}  // namespace kmx::core
