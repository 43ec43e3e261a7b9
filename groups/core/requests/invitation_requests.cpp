#include "groups/core/requests/handlers.h"
#include "runtime/unbuilt.h"

namespace kgx::core::requests {

bool groupMemberInvite(const HandleRequest& in) {
  yul::unbuilt("kgx::core::requests::groupMemberInvite", in);
}

bool groupInvitationResponse(const HandleRequest& in) {
  yul::unbuilt("kgx::core::requests::groupInvitationResponse", in);
}

bool groupInvitationRemove(const HandleRequest& in) {
  yul::unbuilt("kgx::core::requests::groupInvitationRemove", in);
}

bool groupInvitationSentRemove(const HandleRequest& in) {
  yul::unbuilt("kgx::core::requests::groupInvitationSentRemove", in);
}

bool groupQRCodeGet(const HandleRequest& in) {
  yul::unbuilt("kgx::core::requests::groupQRCodeGet", in);
}

bool groupQRCodeScannedRequestGroupAccess(const HandleRequest& in) {
  yul::unbuilt("kgx::core::requests::groupQRCodeScannedRequestGroupAccess", in);
}

bool groupPersonalQRCodeDisplayed(const HandleRequest& in) {
  yul::unbuilt("kgx::core::requests::groupPersonalQRCodeDisplayed", in);
}

bool groupRestoreManualRetry(const HandleRequest& in) {
  yul::unbuilt("kgx::core::requests::groupRestoreManualRetry", in);
}

}  // namespace kgx::core::requests
