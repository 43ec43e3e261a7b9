#pragma once

#include <map>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "messaging/conversations/conversation_manager.h"
#include "runtime/pin/pin.h"

namespace yul::yul_im {
struct ProtectedParticipant;
struct RecipientAddress;
}  // namespace yul::yul_im
namespace kmx::data {
class Conversation;
struct Participant;
class User;
}  // namespace kmx::data

namespace kmx::core {

// What somebody else says of a member.
struct ParticipantInfo {
  std::string displayName;
  std::string signingKey = {};  // of members of protected conferences
  std::optional<std::uint32_t> clientCapabilities = {};
  std::optional<std::uint32_t> clientVersion = {};
};
using ParticipantMap = std::map<std::string, ParticipantInfo>;  // by PIN

// The lists of members in the messages of conferences.
class Participants : public yul::Concern<ConversationManager> {
 public:
  using ProtectedList = std::vector<std::unique_ptr<yul::yul_im::ProtectedParticipant>>;

  using Concern::Concern;

  // The user of whom somebody else speaks. All of it counts for one who isn't known yet; another
  // gets the name if he has none. Throws db_error for the local user.
  std::unique_ptr<data::User> introduced(const yul::pin::Pin& pin, const ParticipantInfo& said);

  // Without the local user and the sender. False for a list that can't be true: ignore the message
  // then.
  bool parseParticipantList(const std::string& list, ParticipantMap& participants,
                            const yul::pin::Pin& sender);
  bool parseProtectedParticipants(const ProtectedList& list, ParticipantMap& participants,
                                  const yul::pin::Pin& sender);

  // These list those who are active and have a PIN.
  void appendParticipantList(const std::vector<data::Participant>& participants, std::string& list,
                             std::vector<yul::yul_im::RecipientAddress>* addresses = nullptr);
  // Without those whose signing key isn't known; throws yul::crypto::crypto_error.
  void buildProtectedParticipants(const data::Conversation& conference,
                                  const std::vector<data::Participant>& participants,
                                  ProtectedList& list);
};

}  // namespace kmx::core
