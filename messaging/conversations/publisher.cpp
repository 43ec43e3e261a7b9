#include "messaging/conversations/publisher.h"

#include "runtime/unbuilt.h"

namespace kmx::core {

void Publisher::publishMessage(data::Conversation&, data::TextMessage&, bool) {
  yul::unbuilt("kmx::core::Publisher::publishMessage");
}

void Publisher::clearHasNewMessage() { yul::unbuilt("kmx::core::Publisher::clearHasNewMessage"); }

void Publisher::publishMessages(Kind, const std::vector<data::TextMessage>&,
                                const kmxds::SendArgs&) {
  yul::unbuilt("kmx::core::Publisher::publishMessages");
}

void Publisher::publishConversation(Kind, const data::Conversation&, const kmxds::SendArgs&) {
  yul::unbuilt("kmx::core::Publisher::publishConversation");
}

void Publisher::publishParticipants(Kind, const std::vector<data::Participant>&,
                                    const kmxds::SendArgs&) {
  yul::unbuilt("kmx::core::Publisher::publishParticipants");
}

}  // namespace kmx::core
