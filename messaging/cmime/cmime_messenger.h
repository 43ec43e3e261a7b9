#pragma once

#include <optional>
#include <string>
#include <string_view>

#include "messaging/invitations/invitation_data.h"
#include "ports/relay/rate_limiter.h"
#include "runtime/pin/pin.h"

namespace kmx::db {
class MasterDb;
}
namespace kmx::data {
class IdGenerator;
class Profile;
}  // namespace kmx::data
namespace kmx::marlow {
class Groups;
class Transport;
}  // namespace kmx::marlow

namespace kmx::invitation {

// How old clients say InvitationData::Type::IncorrectAnswer.
inline constexpr std::string_view incorrectAnswerText =
    "Sorry, the password answer you entered was incorrect.";

// An invitation as a message that old clients show as text.
struct CmimeInvitation {
  yul::pin::Pin pin;  // the peer's
  std::string text;
  std::optional<InvitationData> data = {};
};

}  // namespace kmx::invitation

namespace kmx::core {

class InvitationManager;

// Sends and receives messages of the content type "CMIME": invitations, and what the groups engine
// writes.
class CmimeMessenger {
 public:
  using SendResult = yul::hvx::RateLimiter::SendResult::type;

  struct Neighbours {
    db::MasterDb& db;
    const data::Profile& profile;
    const data::IdGenerator& ids;
    marlow::Transport& transport;
    InvitationManager& invitations;
    marlow::Groups& groups;
  };

  explicit CmimeMessenger(Neighbours neighbours);

  yul::hvx::DeliveryResult::type receive(const yul::hvx::MessageIn& message);

  struct Outcome {
    SendResult result;
    std::uint32_t id = 0;  // of the relay message, as reports name it
  };
  Outcome sendInvite(const invitation::CmimeInvitation& invitation);
  SendResult sendProxied(const yul::pin::Pin& to, std::string_view message) const;

 private:
  void prv_receiveInvitation(const yul::hvx::MessageIn& message, const yul::pin::Pin& from,
                             const std::string& text, const std::string& binary);
  void prv_passToGroups(const yul::hvx::MessageIn& message, const yul::pin::Pin& from);
  yul::hvx::MessageOut prv_messageTo(const yul::pin::Pin& to, std::string_view bytes) const;
  SendResult prv_send(const yul::hvx::MessageOut& message) const;

  const Neighbours core_;
};

}  // namespace kmx::core
