#pragma once

#include "protocol/groups/shared_group.h"
#include "protocol/tle.h"

namespace yul::yul_im {

// Asks for the records of the sender's groups.
struct SharedGroupMembershipRequest final : Coded<Message::SharedGroupMembershipRequest> {
  std::int64_t registrationId;
  std::string encryptedRegistrationKey;
  std::optional<std::int32_t> requestId;

  SharedGroupMembershipRequest(std::int64_t registrationId, std::string encryptedRegistrationKey,
                               std::optional<std::int32_t> requestId);
  SharedGroupMembershipRequest(const std::uint8_t*& pos, const std::uint8_t* end) {
    read(pos, end);
  }

 private:
  void describe(FieldVisitor& field) override;
};

struct SharedGroupMembershipResponse final : Coded<Message::SharedGroupMembershipResponse> {
  std::optional<std::int32_t> resultCode;
  List<SharedGroup> groups;
  std::optional<std::int32_t> requestId;

  SharedGroupMembershipResponse(std::optional<std::int32_t> resultCode, List<SharedGroup> groups,
                                std::optional<std::int32_t> requestId);
  SharedGroupMembershipResponse(const std::uint8_t*& pos, const std::uint8_t* end) {
    read(pos, end);
  }

 private:
  void describe(FieldVisitor& field) override;
};

// Asks for access to a group's cloud store.
struct SharedGroupAccessRequest final
    : CodedServer<SharedGroupAccessRequest, Message::SharedGroupAccessRequest> {
  std::int64_t registrationId;
  std::string encryptedRegistrationKey;
  std::string groupId;
  std::int32_t mcc;
  std::int32_t requestId;

  SharedGroupAccessRequest(std::int64_t registrationId, std::string encryptedRegistrationKey,
                           std::string groupId, std::int32_t mcc, std::int32_t requestId);
  SharedGroupAccessRequest(const std::uint8_t*& pos, const std::uint8_t* end) { read(pos, end); }

 private:
  void describe(FieldVisitor& field) override;
};

struct SharedGroupAccessResponse final
    : CodedServer<SharedGroupAccessResponse, Message::SharedGroupAccessResponse> {
  std::optional<std::string> cloudURL;
  std::optional<std::string> authHeader;
  std::optional<std::int32_t> httpCode;
  std::int32_t resultCode;
  std::int32_t requestId;

  SharedGroupAccessResponse(std::int32_t resultCode, std::int32_t requestId,
                            std::optional<std::string> cloudURL,
                            std::optional<std::string> authHeader,
                            std::optional<std::int32_t> httpCode);
  SharedGroupAccessResponse(const std::uint8_t*& pos, const std::uint8_t* end) { read(pos, end); }

 private:
  void describe(FieldVisitor& field) override;
};

}  // namespace yul::yul_im
