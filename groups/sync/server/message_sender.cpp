#include "groups/sync/server/message_sender.h"

#include "runtime/unbuilt.h"

namespace kgx::proxy {

MessageSender::MessageSender(Neighbours neighbours) : core_(neighbours) {}

bool MessageSender::sendCmimeInvitation(const Pin& invitee, const std::string& text,
                                        std::uint64_t expiry) {
  yul::unbuilt("kgx::proxy::MessageSender::sendCmimeInvitation", invitee, text, expiry, core_);
}

bool MessageSender::sendSharedGroupAccessRequest(const std::string& serverGroupId, std::int32_t mcc,
                                                 std::uint32_t requestId) {
  yul::unbuilt("kgx::proxy::MessageSender::sendSharedGroupAccessRequest", serverGroupId, mcc,
               requestId);
}

bool MessageSender::sendSharedGroupUpdateRequest(UpdateAction::type action,
                                                 std::unique_ptr<SharedGroup> group) {
  yul::unbuilt("kgx::proxy::MessageSender::sendSharedGroupUpdateRequest", action, group);
}

bool MessageSender::sendSharedGroupMembershipRequest() {
  yul::unbuilt("kgx::proxy::MessageSender::sendSharedGroupMembershipRequest");
}

bool MessageSender::sendSharedGroupRecoveryRequest(yul::yul_im::List<SharedGroup> groups) {
  yul::unbuilt("kgx::proxy::MessageSender::sendSharedGroupRecoveryRequest", groups);
}

bool MessageSender::sendSharedGroupPinUpdateResponse(
    const yul::yul_im::SharedGroupPinUpdateRequest& request, const std::string& invitation) {
  yul::unbuilt("kgx::proxy::MessageSender::sendSharedGroupPinUpdateResponse", request, invitation);
}

bool MessageSender::sendSharedGroupRecoveryPeerHandshake(
    const Pin& peer, bool noDeliveryConfirmation, HandshakeAction::type action,
    const std::string& uniqueName, std::optional<std::int64_t> registrationId) {
  yul::unbuilt("kgx::proxy::MessageSender::sendSharedGroupRecoveryPeerHandshake", peer,
               noDeliveryConfirmation, action, uniqueName, registrationId);
}

void MessageSender::sendHvxError(yul::hvx::DeliveryInfo::Error::type error) {
  yul::unbuilt("kgx::proxy::MessageSender::sendHvxError", error);
}

}  // namespace kgx::proxy
