#include "protocol/groups/shared_group_access.h"

#include <utility>

#include "protocol/fields.h"

namespace yul::yul_im {

SharedGroupMembershipRequest::SharedGroupMembershipRequest(std::int64_t registrationId,
                                                           std::string encryptedRegistrationKey,
                                                           std::optional<std::int32_t> requestId)
    : registrationId(registrationId),
      encryptedRegistrationKey(std::move(encryptedRegistrationKey)),
      requestId(requestId) {}

void SharedGroupMembershipRequest::describe(FieldVisitor& field) {
  field(1, "registrationId", registrationId);
  field(2, "encryptedRegistrationKey", encryptedRegistrationKey, Secret);
  field(3, "requestId", requestId);
}

SharedGroupMembershipResponse::SharedGroupMembershipResponse(std::optional<std::int32_t> resultCode,
                                                             List<SharedGroup> groups,
                                                             std::optional<std::int32_t> requestId)
    : resultCode(resultCode), groups(std::move(groups)), requestId(requestId) {
  checkArguments();
}

void SharedGroupMembershipResponse::describe(FieldVisitor& field) {
  field(1, "resultCode", resultCode);
  field(2, "groups", groups);
  field(3, "requestId", requestId);
}

SharedGroupAccessRequest::SharedGroupAccessRequest(std::int64_t registrationId,
                                                   std::string encryptedRegistrationKey,
                                                   std::string groupId, std::int32_t mcc,
                                                   std::int32_t requestId)
    : registrationId(registrationId),
      encryptedRegistrationKey(std::move(encryptedRegistrationKey)),
      groupId(std::move(groupId)),
      mcc(mcc),
      requestId(requestId) {}

void SharedGroupAccessRequest::describe(FieldVisitor& field) {
  field(1, "registrationId", registrationId);
  field(2, "encryptedRegistrationKey", encryptedRegistrationKey, Secret);
  field(3, "groupId", groupId);
  field(4, "mcc", mcc);
  field(6, "requestId", requestId);
}

SharedGroupAccessResponse::SharedGroupAccessResponse(std::int32_t resultCode,
                                                     std::int32_t requestId,
                                                     std::optional<std::string> cloudURL,
                                                     std::optional<std::string> authHeader,
                                                     std::optional<std::int32_t> httpCode)
    : cloudURL(std::move(cloudURL)),
      authHeader(std::move(authHeader)),
      httpCode(httpCode),
      resultCode(resultCode),
      requestId(requestId) {}

void SharedGroupAccessResponse::describe(FieldVisitor& field) {
  field(1, "cloudURL", cloudURL);
  field(2, "authHeader", authHeader, Secret);
  field(3, "httpCode", httpCode);
  field(4, "resultCode", resultCode);
  field(5, "requestId", requestId);
}

}  // namespace yul::yul_im
