#pragma once

#include <deque>
#include <memory>
#include <optional>
#include <set>
#include <string>
#include <vector>

#include "messaging/conversations/chats/participants.h"
#include "messaging/conversations/conversation_manager.h"
#include "ports/relay/envelope.h"
#include "ports/relay/unreported.h"
#include "protocol/enumerations.h"
#include "store/record.h"

namespace yul::json::parser {
class Array;
class Node;
}  // namespace yul::json::parser
namespace yul::yul_im {
struct ConfAck;
struct ConfAllowInvite;
struct ConfAllowInviteResponse;
struct ConfInvite;
struct ConfJoin;
struct ConfLeave;
}  // namespace yul::yul_im
namespace kmx::data {
class Conversation;
class TextMessage;
class User;
}  // namespace kmx::data

namespace yul::hvx {
struct DeliveryInfo;
}

namespace kmx::core {

// Chats of several users. No server keeps their members: whoever invites somebody tells all others.
// Where somebody else owns the conference, he asks the owner first.
class Conferences : public yul::Concern<ConversationManager> {
 public:
  using Concern::Concern;

  // Requests of the user interface.
  // conversationUri, invitees, [subject], [protect], [teamChat]
  void startConference(const data::JsonReader& body);
  void inviteToConference(const data::JsonReader& body);            // conversationUri, invitees
  void conferenceInvitationResponse(const data::JsonReader& body);  // requestId, response

  // The user whom a request names as an invitee: by his URI, or with the members userUri or pin,
  // [regId], [displayName], [applyProtected].
  std::unique_ptr<data::User> userFromInvitee(const yul::json::parser::Node& invitee);

  void addParticipants(std::vector<std::unique_ptr<data::User>> invitees,
                       data::Conversation& conversation);
  void participantLeft(const data::User& user, data::Conversation& conversation,
                       yul::yul_im::ConfLeaveReason::type reason, std::int64_t time);
  // Whether the report was on an invitation. Whom that doesn't reach isn't in the conference.
  bool applyDeliveryInfo(const yul::hvx::DeliveryInfo& info);
  // Whoever hasn't heard of it may still speak of the user as a member.
  void rememberLeft(const std::string& externalId) { prv_remember(left_, externalId); }
  bool hasLeft(const std::string& externalId) const;  // in this run
  // Members were told that the user isn't in a conference of which he doesn't know. His invitation
  // may still be on its way: then they have to hear that he is.
  void rememberDenied(const std::string& externalId) { prv_remember(denied_, externalId); }
  // Tells members that this user isn't in their conference.
  void sendConfLeave(const std::string& externalId, const data::Pin& sender,
                     const ParticipantMap& others, yul::yul_im::ConfLeaveReason::type reason);
  // Shows what a message changed, with the notes that it left in the chat.
  void publishConferenceChange(data::Conversation& conversation,
                               std::vector<data::TextMessage>& notes);

  void receiveConfInvite(const EnvelopeIn& envelope, const yul::yul_im::ConfInvite& message,
                         const data::Pin& from);
  void receiveConfJoin(const EnvelopeIn& envelope, const yul::yul_im::ConfJoin& message,
                       const data::Pin& from);
  void receiveConfLeave(const EnvelopeIn& envelope, const yul::yul_im::ConfLeave& message,
                        const data::Pin& from);
  void receiveConfAck(const EnvelopeIn& envelope, const yul::yul_im::ConfAck& message,
                      const data::Pin& from);
  void receiveConfAllowInvite(const EnvelopeIn& envelope,
                              const yul::yul_im::ConfAllowInvite& message, const data::Pin& from);
  void receiveConfAllowInviteResponse(const EnvelopeIn& envelope,
                                      const yul::yul_im::ConfAllowInviteResponse& message,
                                      const data::Pin& from);

 private:
  using Notes = std::vector<data::TextMessage>;

  // conferences.cpp
  std::vector<std::unique_ptr<data::User>> prv_parseInvitees(
      const yul::json::parser::Array& invitees);
  void prv_addParticipant(const data::User& user, data::Conversation& conversation,
                          const data::Participant* owner, Notes& notes);
  bool prv_turnIntoConference(data::Conversation& chat, const char* request);

  // conference_announcements.cpp; the newcomers are those whom this handling added or changed.
  void prv_sendConfInvite(data::Conversation& conversation, const Notes& notes);
  std::optional<std::string> prv_ownerPinOf(const data::Conversation& conversation);
  void prv_sendProtectedToEach(const yul::yul_im::ConfInvite& invitation,
                               data::Conversation& conversation,
                               const std::vector<data::Participant>& participants,
                               const Notes& notes);
  void prv_sendConfJoin(data::Conversation& conversation, const data::User& joiner,
                        const std::vector<yul::yul_im::RecipientAddress>& to);
  // To those whom the user has invited: another member may have invited him before he knew of them.
  void prv_introduceToInvitees(data::Conversation& conversation, const data::User& joiner);

  // conference_news.cpp
  static void prv_remember(std::deque<std::string>& list, const std::string& externalId);
  bool prv_answerDenied(data::Conversation& conversation);
  void prv_takeAnswer(data::Conversation& conversation, const data::User& invitee, bool allow,
                      std::int64_t time);

  struct Invited {
    std::int64_t conversationId;
    std::vector<yul::yul_im::RecipientAddress> members;
  };
  yul::hvx::Unreported<Invited> invited_;
  std::set<std::int64_t> invitees_;        // participants, of this run
  std::deque<std::string> left_, denied_;  // external ids, the latest of this run
};

}  // namespace kmx::core
