#include "protocol/groups/shared_group.h"

#include <utility>

#include "protocol/fields.h"

namespace yul::yul_im {

SharedGroupMembership::SharedGroupMembership(std::int64_t registrationId)
    : registrationId(registrationId) {}

void SharedGroupMembership::describe(FieldVisitor& field) {
  field(1, "registrationId", registrationId);
}

SharedGroup::SharedGroup(std::string groupId, List<SharedGroupMembership> groupMembership,
                         std::optional<std::string> displayName,
                         std::optional<std::int32_t> hashCode)
    : groupId(std::move(groupId)),
      groupMembership(std::move(groupMembership)),
      displayName(std::move(displayName)),
      hashCode(hashCode) {
  checkArguments();
}

void SharedGroup::describe(FieldVisitor& field) {
  field(1, "groupId", groupId);
  field(2, "groupMembership", groupMembership);
  field(3, "displayName", displayName);
  field(4, "hashCode", hashCode);
}

SharedGroupUpdateRequest::SharedGroupUpdateRequest(std::int64_t registrationId,
                                                   std::string encryptedRegistrationKey,
                                                   Action::type action,
                                                   std::unique_ptr<SharedGroup> group,
                                                   std::optional<std::int32_t> requestId,
                                                   std::optional<InviteMethod::type> inviteMethod)
    : registrationId(registrationId),
      encryptedRegistrationKey(std::move(encryptedRegistrationKey)),
      action(action),
      group(std::move(group)),
      requestId(requestId),
      inviteMethod(inviteMethod) {
  checkArguments();
}

void SharedGroupUpdateRequest::describe(FieldVisitor& field) {
  field(1, "registrationId", registrationId);
  field(2, "encryptedRegistrationKey", encryptedRegistrationKey, Secret);
  field(3, "action", action, Number);
  field(4, "group", group, Required);
  field(5, "requestId", requestId);
  field(6, "inviteMethod", inviteMethod);
}

SharedGroupUpdateResponse::SharedGroupUpdateResponse(std::int32_t resultCode,
                                                     std::unique_ptr<SharedGroup> groupInfo,
                                                     SharedGroupUpdateRequest::Action::type action,
                                                     std::optional<std::int32_t> requestId)
    : resultCode(resultCode),
      groupInfo(std::move(groupInfo)),
      action(action),
      requestId(requestId) {
  checkArguments();
}

void SharedGroupUpdateResponse::describe(FieldVisitor& field) {
  field(1, "resultCode", resultCode);
  field(2, "groupInfo", groupInfo, Required);
  field(3, "action", action, Number);
  field(4, "requestId", requestId);
}

SharedGroupRecoveryRequest::SharedGroupRecoveryRequest(std::int64_t registrationId,
                                                       std::string encryptedRegistrationKey,
                                                       List<SharedGroup> groups,
                                                       std::optional<std::int32_t> requestId)
    : registrationId(registrationId),
      encryptedRegistrationKey(std::move(encryptedRegistrationKey)),
      groups(std::move(groups)),
      requestId(requestId) {
  checkArguments();
}

void SharedGroupRecoveryRequest::describe(FieldVisitor& field) {
  field(1, "registrationId", registrationId);
  field(2, "encryptedRegistrationKey", encryptedRegistrationKey, Secret);
  field(3, "groups", groups, Required);
  field(4, "requestId", requestId);
}

SharedGroupRecoveryResponse::SharedGroupRecoveryResponse(ResultCode::type resultCode,
                                                         std::unique_ptr<SharedGroup> group,
                                                         std::optional<std::string> invitation,
                                                         std::optional<std::int32_t> requestId)
    : resultCode(resultCode),
      group(std::move(group)),
      invitation(std::move(invitation)),
      requestId(requestId) {
  checkArguments();
}

void SharedGroupRecoveryResponse::describe(FieldVisitor& field) {
  field(1, "resultCode", resultCode, Number);
  field(2, "group", group, Required);
  field(3, "invitation", invitation, Secret);
  field(4, "requestId", requestId);
}

SharedGroupPinUpdateRequest::SharedGroupPinUpdateRequest(std::int32_t transactionId,
                                                         std::string groupId,
                                                         std::int64_t memberRegistrationId,
                                                         std::string encryptedNewDevicePIN,
                                                         std::int64_t expiryTime)
    : transactionId(transactionId),
      groupId(std::move(groupId)),
      memberRegistrationId(memberRegistrationId),
      encryptedNewDevicePIN(std::move(encryptedNewDevicePIN)),
      expiryTime(expiryTime) {}

void SharedGroupPinUpdateRequest::describe(FieldVisitor& field) {
  field(1, "transactionId", transactionId);
  field(2, "groupId", groupId);
  field(3, "memberRegistrationId", memberRegistrationId);
  field(4, "encryptedNewDevicePIN", encryptedNewDevicePIN);
  field(5, "expiryTime", expiryTime);
}

SharedGroupPinUpdateResponse::SharedGroupPinUpdateResponse(
    std::int32_t transactionId, ResultCode::type resultCode, std::string groupId,
    std::int64_t memberRegistrationId, std::int64_t registrationId,
    std::string encryptedRegistrationKey, std::optional<std::string> invitation)
    : transactionId(transactionId),
      resultCode(resultCode),
      groupId(std::move(groupId)),
      memberRegistrationId(memberRegistrationId),
      registrationId(registrationId),
      encryptedRegistrationKey(std::move(encryptedRegistrationKey)),
      invitation(std::move(invitation)) {}

void SharedGroupPinUpdateResponse::describe(FieldVisitor& field) {
  field(1, "transactionId", transactionId);
  field(2, "resultCode", resultCode, Number);
  field(3, "groupId", groupId);
  field(4, "memberRegistrationId", memberRegistrationId);
  field(5, "registrationId", registrationId);
  field(6, "encryptedRegistrationKey", encryptedRegistrationKey, Secret);
  field(7, "invitation", invitation, Secret);
}

SharedGroupRecoveryPeerHandshake::SharedGroupRecoveryPeerHandshake(
    Action::type action, std::string groupName, std::optional<std::int64_t> registrationID,
    std::unique_ptr<PluginInfo> pluginInfo)
    : pluginInfo(std::move(pluginInfo)),
      action(action),
      groupName(std::move(groupName)),
      registrationID(registrationID) {}

void SharedGroupRecoveryPeerHandshake::describe(FieldVisitor& field) {
  field(127, "pluginInfo", pluginInfo);
  field(1, "action", action, Number);
  field(2, "groupName", groupName);
  field(3, "registrationID", registrationID);
}

}  // namespace yul::yul_im
