#include "messaging/conversations/chats/conferences.h"

#include "runtime/unbuilt.h"

namespace kmx::core {

void Conferences::startConference(const data::JsonReader&) {
  yul::unbuilt("kmx::core::Conferences::startConference");
}

void Conferences::inviteToConference(const data::JsonReader&) {
  yul::unbuilt("kmx::core::Conferences::inviteToConference");
}

void Conferences::conferenceInvitationResponse(const data::JsonReader&) {
  yul::unbuilt("kmx::core::Conferences::conferenceInvitationResponse");
}

std::unique_ptr<data::User> Conferences::userFromInvitee(const yul::json::parser::Node&) {
  yul::unbuilt("kmx::core::Conferences::userFromInvitee");
}

void Conferences::addParticipants(std::vector<std::unique_ptr<data::User>>, data::Conversation&) {
  yul::unbuilt("kmx::core::Conferences::addParticipants");
}

void Conferences::participantLeft(const data::User&, data::Conversation&, std::uint32_t,
                                  std::int64_t) {
  yul::unbuilt("kmx::core::Conferences::participantLeft");
}

void Conferences::sendConfLeave(const std::string&, const data::Pin&, const ParticipantMap&,
                                std::uint32_t) {
  yul::unbuilt("kmx::core::Conferences::sendConfLeave");
}

void Conferences::publishChange(data::Conversation&, std::vector<data::TextMessage>&) {
  yul::unbuilt("kmx::core::Conferences::publishChange");
}

void Conferences::receiveConfInvite(const EnvelopeIn&, const yul::yul_im::ConfInvite&,
                                    const data::Pin&) {
  yul::unbuilt("kmx::core::Conferences::receiveConfInvite");
}

void Conferences::receiveConfJoin(const EnvelopeIn&, const yul::yul_im::ConfJoin&,
                                  const data::Pin&) {
  yul::unbuilt("kmx::core::Conferences::receiveConfJoin");
}

void Conferences::receiveConfLeave(const EnvelopeIn&, const yul::yul_im::ConfLeave&,
                                   const data::Pin&) {
  yul::unbuilt("kmx::core::Conferences::receiveConfLeave");
}

void Conferences::receiveConfAck(const EnvelopeIn&, const yul::yul_im::ConfAck&, const data::Pin&) {
  yul::unbuilt("kmx::core::Conferences::receiveConfAck");
}

void Conferences::receiveConfAllowInvite(const EnvelopeIn&, const yul::yul_im::ConfAllowInvite&,
                                         const data::Pin&) {
  yul::unbuilt("kmx::core::Conferences::receiveConfAllowInvite");
}

void Conferences::receiveConfAllowInviteResponse(const EnvelopeIn&,
                                                 const yul::yul_im::ConfAllowInviteResponse&,
                                                 const data::Pin&) {
  yul::unbuilt("kmx::core::Conferences::receiveConfAllowInviteResponse");
}

}  // namespace kmx::core
