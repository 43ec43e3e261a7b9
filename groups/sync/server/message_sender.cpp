/*
 * Builds the shared group messages and hands them to the proxy for sending. Most functions follow
 * one path: check that there is a registration key, take a request id, log, then let prv_send
 * write the message into an UnsentMessage whose other fields say how to handle it. The invitation
 * and the handshake go to one PIN and need no registration key. A result of false means that the
 * key was absent, the message was invalid or the proxy refused it.
 */
#include "groups/sync/server/message_sender.h"

#include "groups/common/profile.h"
#include "groups/core/host/outside.h"
#include "groups/sync/server/code_names.h"
#include "groups/sync/server/persisted_proxy.h"
#include "protocol/groups/shared_group_access.h"
#include "runtime/log/log.h"

namespace kgx::proxy {
namespace {

using namespace yul::yul_im;

constexpr char logName[] = "KGX::proxy::MessageSender";

utils::PinSet only(const Pin& pin) {
  utils::PinSet pins;
  pins.add(pin);
  return pins;
}

}  // namespace

MessageSender::MessageSender(Neighbours neighbours) : core_(neighbours) {}

// Looks only at whether the key is there, not at whether it is accepted. The requests that carry
// the key ask this first and give up without it.
bool MessageSender::prv_isRegistered(const char* operation) const {
  const bool hasKey = !core_.profile.encryptedRegistrationKey.empty();
  if (!hasKey) YUL_LOG(2) << logName << "::" << operation << ": invalid registration key - failure";
  return hasKey;
}

// Fills in the data of the stored message, so callers leave that field out. An invalid message is
// logged and gives false; other exceptions pass through to the caller.
bool MessageSender::prv_send(const MessageTle& message, database::UnsentMessage stored) try {
  message.write(stored.data);
  return core_.proxy.send(std::move(stored));
} catch (const invalid_message& e) {
  YUL_LOG(2) << logName << "::send" << message.name()
             << ": Error - Invalid message passed: " << e.what();
  return false;
}

bool MessageSender::sendCmimeInvitation(const Pin& invitee, const std::string& text,
                                        std::uint64_t expiry) {
  YUL_LOG(5) << logName << "::sendCmimeInvitation";
  // The text is itself the data, so there is no message to write and prv_send isn't needed.
  return core_.proxy.send({.subtype = unsent::cmime,
                           .destinations = only(invitee),
                           .data = text,
                           .noDeliveryConfirmation = true,
                           .expiry = expiry});
}

// The request id comes from the caller here, while the other requests draw a new one. It goes both
// into the message and, as text, into foreignKeyData: 42 becomes "42".
bool MessageSender::sendSharedGroupAccessRequest(const std::string& serverGroupId, std::int32_t mcc,
                                                 std::uint32_t requestId) {
  if (!prv_isRegistered("sendSharedGroupAccessRequest")) return false;
  const auto& user = core_.profile;
  YUL_LOG(5) << logName << "::sendSharedGroupAccessRequest: RegId=" << user.registrationId
             << " GroupId=" << serverGroupId << " MCC=" << mcc << " RequestId=" << requestId;
  return prv_send(SharedGroupAccessRequest(user.registrationId, user.encryptedRegistrationKey,
                                           serverGroupId, mcc, requestId),
                  {.subtype = unsent::access,
                   .groupServerId = serverGroupId,
                   .foreignKeyData = std::to_string(requestId)});
}

bool MessageSender::sendSharedGroupUpdateRequest(UpdateAction::type action,
                                                 std::unique_ptr<SharedGroup> group) {
  if (!prv_isRegistered("sendSharedGroupUpdateRequest")) return false;
  const auto& user = core_.profile;
  const std::uint32_t requestId = core_.outside.nextId();
  // Copied because the group is moved into the request below, while its id is still needed for the
  // stored message. The group must not be null.
  const std::string serverGroupId = group->groupId;
  YUL_LOG(5) << logName << "::sendSharedGroupUpdateRequest: Action=" << action
             << " ServerGroupId=" << serverGroupId
             << " MemberSize=" << group->groupMembership.size() << " RegId=" << user.registrationId
             << " RequestId=" << requestId;
  return prv_send(SharedGroupUpdateRequest(user.registrationId, user.encryptedRegistrationKey,
                                           action, std::move(group), requestId, {}),
                  {.subtype = unsent::backup,
                   .groupServerId = serverGroupId,
                   .foreignKeyData = std::to_string(requestId)});
}

bool MessageSender::sendSharedGroupMembershipRequest() {
  if (!prv_isRegistered("sendSharedGroupMembershipRequest")) return false;
  const auto& user = core_.profile;
  const std::uint32_t requestId = core_.outside.nextId();
  YUL_LOG(5) << logName << "::sendSharedGroupMembershipRequest: RegId=" << user.registrationId
             << " RequestId=" << requestId;
  // This concerns no single group, so groupServerId is left unset.
  return prv_send(
      SharedGroupMembershipRequest(user.registrationId, user.encryptedRegistrationKey, requestId),
      {.subtype = unsent::membership, .foreignKeyData = std::to_string(requestId)});
}

bool MessageSender::sendSharedGroupRecoveryRequest(List<SharedGroup> groups) {
  if (!prv_isRegistered("sendSharedGroupRecoveryRequest")) return false;
  const auto& user = core_.profile;
  const std::uint32_t requestId = core_.outside.nextId();
  // The count has to be logged before the groups are moved into the request.
  YUL_LOG(5) << logName
             << " (RECOVERY Step 3b) sendSharedGroupRecoveryRequest: RegId=" << user.registrationId
             << " GroupCount=" << groups.size() << " RequestId=" << requestId;
  return prv_send(SharedGroupRecoveryRequest(user.registrationId, user.encryptedRegistrationKey,
                                             std::move(groups), requestId),
                  {.subtype = unsent::recovery, .foreignKeyData = std::to_string(requestId)});
}

bool MessageSender::sendSharedGroupPinUpdateResponse(const SharedGroupPinUpdateRequest& request,
                                                     const std::string& invitation) {
  using Result = SharedGroupPinUpdateResponse::ResultCode;
  if (!prv_isRegistered("sendSharedGroupPinUpdateResponse")) return false;
  const auto& user = core_.profile;
  // The caller reports failure by passing an empty invitation; the response is sent in both cases,
  // so that the request doesn't go unanswered.
  const auto result = invitation.empty() ? Result::Failed : Result::Ok;
  YUL_LOG(5) << logName << "(RECOVERY Step 5b) sendSharedGroupPinUpdateResponse: TransactionID="
             << request.transactionId << " ResultCode=" << nameOf(result)
             << " groupId=" << request.groupId << " MemberRegID=" << request.memberRegistrationId
             << " RegId=" << user.registrationId;
  // Transaction, group and member are repeated from the request, which ties the response to it; no
  // new request id is drawn.
  return prv_send(SharedGroupPinUpdateResponse(request.transactionId, result, request.groupId,
                                               request.memberRegistrationId, user.registrationId,
                                               user.encryptedRegistrationKey, invitation),
                  {.subtype = unsent::pinResponse, .noDeliveryConfirmation = true});
}

bool MessageSender::sendSharedGroupRecoveryPeerHandshake(
    const Pin& peer, bool noDeliveryConfirmation, HandshakeAction::type action,
    const std::string& uniqueName, std::optional<std::int64_t> registrationId) {
  // The -1 for an absent registration id is only for the log; the message gets the optional as it
  // is.
  YUL_LOG(5) << logName << "::sendSharedGroupRecoveryPeerHandshake: sending to pin=" << peer
             << " Action=" << nameOf(action) << " RegId=" << registrationId.value_or(-1);
  // The unique name goes into the message and also into foreignKeyData, where the requests have
  // their id.
  return prv_send(SharedGroupRecoveryPeerHandshake(action, uniqueName, registrationId, nullptr),
                  {.subtype = unsent::handshake,
                   .destinations = only(peer),
                   .noDeliveryConfirmation = noDeliveryConfirmation,
                   .foreignKeyData = uniqueName});
}

// Sends nothing itself: the error is passed on to the host through outside.
void MessageSender::sendHvxError(yul::hvx::DeliveryInfo::Error::type error) {
  YUL_LOG(5) << logName << "::sendHvxError " << error;
  core_.outside.onRelayError(error);
}

}  // namespace kgx::proxy
