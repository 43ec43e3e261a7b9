#pragma once

#include "protocol/enumerations.h"
#include "protocol/tle.h"

namespace yul::yul_im {

// Takes over the account of another device.
struct DeviceSwitch final : CodedServer<DeviceSwitch, Message::DeviceSwitch> {
  std::int64_t registrationId;
  std::string encryptedRegistrationKey;
  std::string oldPin;
  std::int32_t requestId;

  DeviceSwitch(std::int64_t registrationId, std::string encryptedRegistrationKey,
               std::string oldPin, std::int32_t requestId);
  DeviceSwitch(const std::uint8_t*& pos, const std::uint8_t* end) { read(pos, end); }

 private:
  void describe(FieldVisitor& field) override;
};

struct DeviceSwitchResponse final
    : CodedServer<DeviceSwitchResponse, Message::DeviceSwitchResponse> {
  ResultCode::type resultCode;
  std::int32_t requestId;

  DeviceSwitchResponse(ResultCode::type resultCode, std::int32_t requestId);
  DeviceSwitchResponse(const std::uint8_t*& pos, const std::uint8_t* end) { read(pos, end); }

 private:
  void describe(FieldVisitor& field) override;
};

// Tells a device that its account has moved.
struct DeviceSwitched final : Coded<Message::DeviceSwitched> {
  std::int64_t registrationId;
  std::string oldPin;
  std::string newPin;
  std::string hashedRegistrationPassword;

  DeviceSwitched(std::int64_t registrationId, std::string oldPin, std::string newPin,
                 std::string hashedRegistrationPassword);
  DeviceSwitched(const std::uint8_t*& pos, const std::uint8_t* end) { read(pos, end); }

 private:
  void describe(FieldVisitor& field) override;
};

// The answer to a contact who announces a new PIN.
struct DeviceSwitchConfirm final : Coded<Message::DeviceSwitchConfirm> {
  std::string contactPin;
  std::optional<std::int64_t> contactRegistrationId;

  DeviceSwitchConfirm(std::string contactPin, std::optional<std::int64_t> contactRegistrationId);
  DeviceSwitchConfirm(const std::uint8_t*& pos, const std::uint8_t* end) { read(pos, end); }

 private:
  void describe(FieldVisitor& field) override;
};

struct DeviceSwitchConfirmResponse final : Coded<Message::DeviceSwitchConfirmResponse> {
  std::int64_t registrationId;
  std::int64_t contactRegistrationId;
  std::string encryptedRegistrationKey;

  DeviceSwitchConfirmResponse(std::int64_t registrationId, std::int64_t contactRegistrationId,
                              std::string encryptedRegistrationKey);
  DeviceSwitchConfirmResponse(const std::uint8_t*& pos, const std::uint8_t* end) { read(pos, end); }

 private:
  void describe(FieldVisitor& field) override;
};

}  // namespace yul::yul_im
