#include "protocol/account/device_switch.h"

#include <utility>

#include "protocol/fields.h"

namespace yul::yul_im {

DeviceSwitch::DeviceSwitch(std::int64_t registrationId, std::string encryptedRegistrationKey,
                           std::string oldPin, std::int32_t requestId)
    : registrationId(registrationId),
      encryptedRegistrationKey(std::move(encryptedRegistrationKey)),
      oldPin(std::move(oldPin)),
      requestId(requestId) {}

void DeviceSwitch::describe(FieldVisitor& field) {
  field(1, "registrationId", registrationId);
  field(2, "encryptedRegistrationKey", encryptedRegistrationKey, Secret);
  field(3, "oldPin", oldPin);
  field(4, "requestId", requestId);
}

DeviceSwitchResponse::DeviceSwitchResponse(ResultCode::type resultCode, std::int32_t requestId)
    : resultCode(resultCode), requestId(requestId) {}

void DeviceSwitchResponse::describe(FieldVisitor& field) {
  field(1, "resultCode", resultCode);
  field(2, "requestId", requestId);
}

DeviceSwitched::DeviceSwitched(std::int64_t registrationId, std::string oldPin, std::string newPin,
                               std::string hashedRegistrationPassword)
    : registrationId(registrationId),
      oldPin(std::move(oldPin)),
      newPin(std::move(newPin)),
      hashedRegistrationPassword(std::move(hashedRegistrationPassword)) {}

void DeviceSwitched::describe(FieldVisitor& field) {
  field(1, "registrationId", registrationId);
  field(2, "oldPin", oldPin);
  field(3, "newPin", newPin);
  field(4, "hashedRegistrationPassword", hashedRegistrationPassword, Secret);
}

DeviceSwitchConfirm::DeviceSwitchConfirm(std::string contactPin,
                                         std::optional<std::int64_t> contactRegistrationId)
    : contactPin(std::move(contactPin)), contactRegistrationId(contactRegistrationId) {}

void DeviceSwitchConfirm::describe(FieldVisitor& field) {
  field(1, "contactPin", contactPin);
  field(2, "contactRegistrationId", contactRegistrationId);
}

DeviceSwitchConfirmResponse::DeviceSwitchConfirmResponse(std::int64_t registrationId,
                                                         std::int64_t contactRegistrationId,
                                                         std::string encryptedRegistrationKey)
    : registrationId(registrationId),
      contactRegistrationId(contactRegistrationId),
      encryptedRegistrationKey(std::move(encryptedRegistrationKey)) {}

void DeviceSwitchConfirmResponse::describe(FieldVisitor& field) {
  field(1, "registrationId", registrationId);
  field(2, "contactRegistrationId", contactRegistrationId);
  field(3, "encryptedRegistrationKey", encryptedRegistrationKey, Secret);
}

}  // namespace yul::yul_im
