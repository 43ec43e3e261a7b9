#pragma once

#include <cstdint>
#include <iosfwd>
#include <optional>
#include <string>

#include "groups/forward.h"
#include "groups/sync/invitations/invitation_manager.h"
#include "runtime/concern.h"

namespace kgx::data {

// Whoever has one of its three texts can join.
struct GroupQRCode {
  static constexpr char messageName[] = "GroupQRCode";
  void toJson(JsonWriter& body) const;

  std::string groupUri, qrcode, base64Code, inviteUrl;
};

struct GroupQRCodeScanned {
  enum class Status {
    AlreadyAMember,
    AttemptingToJoin,
    GeneralFailure,
    InviteExpired,
    InviteSaved
  };

  static constexpr char messageName[] = "groupQRCodeScannedResponse";
  void toJson(JsonWriter& body) const;

  Status status;
  std::string cookie;
  std::int64_t invitationId = 0;  // the row of one that was saved
};

std::ostream& operator<<(std::ostream& out, const GroupQRCode& code);  // without its secret

}  // namespace kgx::data

namespace kgx::invite {

// Invitations through a camera: the joiner scans the group's code, or the inviter the joiner's.
class QRCodes : public yul::Concern<InvitationManager> {
 public:
  using Concern::Concern;

  std::optional<data::GroupQRCode> createGroupQRCode(const data::Group& group);
  // A code is accepted at once; the path of a link is only kept for the user to answer.
  bool handleGroupQRCodeScanned(const std::string& text, const std::string& cookie);

  static std::optional<std::string> secretOf(const std::string& personalCode);  // if long enough
  void setPersonalQRCode(const std::optional<std::string>& code);  // while it is on the screen
  bool autoAcceptQRCodeInvite(const data::GroupInvitation& invitation);  // if it has that secret

 private:
  std::optional<std::string> personalSecret_;
};

}  // namespace kgx::invite
