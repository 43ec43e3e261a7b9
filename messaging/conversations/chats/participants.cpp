#include "messaging/conversations/chats/participants.h"

#include "runtime/unbuilt.h"

namespace kmx::core {

bool Participants::parse(const std::string&, ParticipantMap&, const yul::pin::Pin&) {
  yul::unbuilt("kmx::core::Participants::parse");
}

bool Participants::parse(const ProtectedList&, ParticipantMap&, const yul::pin::Pin&) {
  yul::unbuilt("kmx::core::Participants::parse");
}

void Participants::append(const std::vector<data::Participant>&, std::string&,
                          std::vector<yul::yul_im::RecipientAddress>*) {
  yul::unbuilt("kmx::core::Participants::append");
}

Participants::ProtectedList Participants::makeProtected(const std::vector<data::Participant>&) {
  yul::unbuilt("kmx::core::Participants::makeProtected");
}

}  // namespace kmx::core
