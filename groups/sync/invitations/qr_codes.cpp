/*
 * Puts a group's invitation into texts that a camera or a link can carry, and reads such texts
 * back. A scanned text is decoded to bytes and handed to onInvitationReceived, which does the
 * checking and storing; the row it returns decides whether a join may begin. The other way round,
 * the secret in the user's own code is remembered while that code is set, and prv_keep asks
 * autoAcceptQRCodeInvite whether a newly stored invitation has the same one.
 */
#include "groups/sync/invitations/qr_codes.h"

#include "groups/common/base45.h"
#include "groups/core/ui/response_manager.h"
#include "groups/sync/invitations/invitation_data.h"
#include "groups/sync/invitations/joining.h"
#include "groups/sync/invitations/received_invitations.h"
#include "groups/sync/invitations/sent_invitations.h"
#include "groups/sync/wire/cmime.h"
#include "runtime/text/base64.h"

namespace kgx {

void data::GroupQRCode::toJson(JsonWriter& body) const {
  body.add("groupUri", groupUri)
      .add("qrcode", qrcode)
      .add("base64Code", base64Code)
      .add("inviteUrl", inviteUrl);
}

std::ostream& data::operator<<(std::ostream& out, const GroupQRCode& code) {
  return out << "KGX::data::GroupQRCode(group=" << code.groupUri << ", qrcode=*sensitive*)";
}

void data::GroupQRCodeScanned::toJson(JsonWriter& body) const {
  // Indexed by the value of Status, so the order must stay that of the enum: InviteSaved is 4 and
  // takes the fifth name. A new status needs its name at the same place.
  constexpr const char* names[] = {"AlreadyAMember", "AttemptingToJoin", "GeneralFailure",
                                   "InviteExpired", "InviteSaved"};
  body.add("status", names[static_cast<int>(status)]).add("cookie", cookie);
  if (status == Status::InviteSaved) body.add("invitationId", invitationId);
}

namespace invite {

namespace {

using Status = data::GroupQRCodeScanned::Status;

constexpr auto scanning = operation("::handleGroupQRCodeScanned: ");
constexpr std::size_t longestCode = 4296;  // no QR code has room for more; reading takes its square

// The beginning of the text tells its form. A marked text of more than 4296 characters fails the
// first test in spite of its marker, and isn't read as base45.
std::optional<std::string> decode(std::string_view text) {
  if (text.starts_with(cmime::marker) && text.size() <= longestCode) {
    if (auto bytes = utils::base45Decode(text.substr(cmime::marker.size()))) return bytes;
    YUL_LOG(3) << scanning << "base45 qrCode is invalid";
  } else if (text.starts_with(cmime::linkPath)) {
    namespace base64 = yul::string::base64;
    // Drops the padding: "abc==" has its last other character at 2, so 3 characters stay.
    text = text.substr(0, text.find_last_not_of('=') + 1);
    if (std::string bytes; base64::decode(base64::url, bytes, text, cmime::linkPath.size()))
      return bytes;
    YUL_LOG(3) << scanning << "base64 data is invalid";
  } else {
    scanning.fail("Bad encoded data");
  }
  return {};
}

}  // namespace

std::optional<data::GroupQRCode> QRCodes::createGroupQRCode(const data::Group& group) {
  const auto invitation = owner_.sent->getCodeInvitation(group);
  if (!invitation) return {};
  const std::string bytes = createOutgoingInvitationData(*invitation);
  const auto forms = cmime::encodeBase64(bytes, owner_.options.invitationHost);
  YUL_LOG(6) << operation("::createGroupQRCode: ") << "Len=" << bytes.size()
             << " QRCode=*sensitive* base64Code=*sensitive* inviteUrl=*sensitive*";
  return {{invitation->groupUri, std::string(cmime::marker) + utils::base45Encode(bytes),
           forms.code, forms.link}};
}

bool QRCodes::handleGroupQRCodeScanned(const std::string& text, const std::string& cookie) {
  YUL_LOG(5) << scanning << " encoded=*sensitive*";
  auto bytes = decode(text);
  if (!bytes) return false;
  auto [rowId, status] = owner_.received->onInvitationReceived(std::move(*bytes), true);
  if (!rowId) {
    YUL_LOG(3) << scanning << "Can't accept group qr code invitation";
  } else if (text.starts_with(cmime::marker)) {
    // A failure leaves before sendCustom, as an unreadable text does, so the UI gets no response
    // from here in either case.
    if (!owner_.joining->acceptInvitation(rowId, ""))
      return scanning.fail("Failed to accept group invitation");
    status = Status::AttemptingToJoin;
  }
  core_.ui.sendCustom(data::GroupQRCodeScanned{status, cookie, rowId});
  return rowId != 0;
}

// Takes the characters 12 to 19. The shortest code allowed, of 28, has 8 more behind them.
std::optional<std::string> QRCodes::secretOf(const std::string& personalCode) {
  if (personalCode.size() < 28) return {};
  return personalCode.substr(12, 8);
}

void QRCodes::setPersonalQRCode(const std::optional<std::string>& code) {
  // A code that is too short clears the secret as no code does, so that of an earlier code can't
  // stay in force.
  personalSecret_ = code ? secretOf(*code) : std::nullopt;
  if (code && !personalSecret_)
    YUL_LOG(3) << operation("::setPersonalQRCode qrCode is not long enough");
}

// On false, prv_keep goes on as with an ordinary invitation and leaves it to the user.
bool QRCodes::autoAcceptQRCodeInvite(const data::GroupInvitation& invitation) {
  constexpr auto at = operation("::prv_autoAcceptQRCodeInvite: ");
  if (!personalSecret_) return false;
  YUL_LOG(6) << operation("::onInvitationReceived: ")
             << "Personal QRCode is displayed on screen, attempting to auto-accept";
  if (invitation.sharedSecret != personalSecret_) {
    YUL_LOG(5) << at << "qrCodes do not match";
    return false;
  }
  if (!owner_.joining->acceptInvitation(invitation.rowId, ""))
    return at.fail("Failed to accept group invitation");
  YUL_LOG(5) << at << "Successfully accepted Invite";
  return true;
}

}  // namespace invite
}  // namespace kgx
