#pragma once

#include <cstdint>
#include <optional>
#include <string>

#include "groups/forward.h"
#include "groups/storage/device/group_invitation.h"
#include "groups/sync/invitations/invitation_manager.h"
#include "runtime/concern.h"

namespace kgx::invite {

struct EmailInvitation {
  std::uint32_t emailId;  // of the account that sends it
  std::string address;
  std::string subject, body;  // empty: the usual ones
};

struct OutgoingEmailInvitation : EmailInvitation {
  static constexpr char logName[] = "KGX::invite::OutgoingEmailInvitation";
  std::string getSerializedInvite() const;  // what the mail must carry, for receiveEmailMessage

  std::string groupName;
  data::GroupInvitationSent invitation;
};

// Makes the user's invitations: to a PIN, to an address, for a group's code, for a recovery. A
// failure is logged, and answers nothing.
class SentInvitations : public yul::Concern<InvitationManager> {
 public:
  using Concern::Concern;
  using Invitation = data::GroupInvitationSent;

  // What the invitee must know. With neither a question nor a code, one is drawn and sent along.
  struct Secret {
    std::string question = {}, answer = {};
    std::string ofCode = {};
  };

  std::optional<Invitation> sendInvitationByPin(const data::Group& group, const Pin& invitee,
                                                const std::string& vanityPin, const Secret& secret);
  std::optional<Invitation> sendInvitationByEmail(const data::Group& group, EmailInvitation email,
                                                  const Secret& secret);
  // For whoever scans the group's code: the one that there is, with fresh tries, or a new one.
  std::optional<Invitation> getCodeInvitation(const data::Group& group);
  // For a member on a new device, in Base64; empty when that failed.
  std::string createInvitationForRecovery(const data::Group& group, const Pin& restorer);
  // He has joined. They would let him in again whatever becomes of him.
  void removeInvitationsOf(const data::Group& group, const Pin& joiner);

  // The one that this PIN may answer. Of one that anybody may, each gets a variant of his own.
  std::optional<Invitation> getGroupInvitationSent(std::uint16_t invitationId, const Pin& sender,
                                                   bool createVariant);

  bool handleSentInvitationRemoveRequest(std::int64_t rowId);
  bool removeSentGroupInvitationAndInformUI(const Invitation& invitation);

 private:
  Invitation prv_makeSent(const data::Group& group, utils::Uri invitee) const;
  bool prv_createInviteData(const data::Group& group, Invitation& draft, const Secret& secret);
  bool prv_makeKeys(Invitation& draft, const Secret& secret) const;
  std::optional<Invitation> prv_findSentQRCodeInvite(const std::string& groupUri) const;
  std::optional<Invitation> prv_makeVariant(Invitation original, const Pin& joiner);
  void prv_groupMemberAdminAdd(const data::Group& group);
  void prv_report(const data::Group& group, const std::string& invitee, const std::string& body);
  std::string prv_defaultBody() const;
  std::string prv_randomSecret() const;
};

}  // namespace kgx::invite
