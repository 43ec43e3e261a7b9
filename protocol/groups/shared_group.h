#pragma once

#include "protocol/contacts/plugin_info.h"
#include "protocol/enumerations.h"
#include "protocol/tle.h"

namespace yul::yul_im {

// A member device of a group.
struct SharedGroupMembership final : Structure<"SharedGroupMembership"> {
  std::int64_t registrationId;

  explicit SharedGroupMembership(std::int64_t registrationId);
  SharedGroupMembership(const std::uint8_t*& pos, const std::uint8_t* end) { read(pos, end); }

 private:
  void describe(FieldVisitor& field) override;
};

// The record that the server keeps of a group.
struct SharedGroup final : Structure<"SharedGroup"> {
  std::string groupId;
  List<SharedGroupMembership> groupMembership;
  std::optional<std::string> displayName;
  std::optional<std::int32_t> hashCode;

  SharedGroup(std::string groupId, List<SharedGroupMembership> groupMembership,
              std::optional<std::string> displayName, std::optional<std::int32_t> hashCode);
  SharedGroup(const std::uint8_t*& pos, const std::uint8_t* end) { read(pos, end); }

 private:
  void describe(FieldVisitor& field) override;
};

// Changes the server's record of a group.
struct SharedGroupUpdateRequest final : Coded<Message::SharedGroupUpdateRequest> {
  struct Action {
    YUL_IM_VALUES(std::int32_t, Create = 1, AddMember = 2, RemoveMember = 3, ModifyMember = 4,
                  FullBackup = 5, GetHashcode = 6, Touch = 7);
  };

  std::int64_t registrationId;
  std::string encryptedRegistrationKey;
  Action::type action;
  std::unique_ptr<SharedGroup> group;
  std::optional<std::int32_t> requestId;
  std::optional<InviteMethod::type> inviteMethod;

  SharedGroupUpdateRequest(std::int64_t registrationId, std::string encryptedRegistrationKey,
                           Action::type action, std::unique_ptr<SharedGroup> group,
                           std::optional<std::int32_t> requestId,
                           std::optional<InviteMethod::type> inviteMethod);
  SharedGroupUpdateRequest(const std::uint8_t*& pos, const std::uint8_t* end) { read(pos, end); }

 private:
  void describe(FieldVisitor& field) override;
};

struct SharedGroupUpdateResponse final : Coded<Message::SharedGroupUpdateResponse> {
  std::int32_t resultCode;
  std::unique_ptr<SharedGroup> groupInfo;
  SharedGroupUpdateRequest::Action::type action;
  std::optional<std::int32_t> requestId;

  SharedGroupUpdateResponse(std::int32_t resultCode, std::unique_ptr<SharedGroup> groupInfo,
                            SharedGroupUpdateRequest::Action::type action,
                            std::optional<std::int32_t> requestId);
  SharedGroupUpdateResponse(const std::uint8_t*& pos, const std::uint8_t* end) { read(pos, end); }

 private:
  void describe(FieldVisitor& field) override;
};

// A restored device asks for its groups.
struct SharedGroupRecoveryRequest final : Coded<Message::SharedGroupRecoveryRequest> {
  std::int64_t registrationId;
  std::string encryptedRegistrationKey;
  List<SharedGroup> groups;
  std::optional<std::int32_t> requestId;

  SharedGroupRecoveryRequest(std::int64_t registrationId, std::string encryptedRegistrationKey,
                             List<SharedGroup> groups, std::optional<std::int32_t> requestId);
  SharedGroupRecoveryRequest(const std::uint8_t*& pos, const std::uint8_t* end) { read(pos, end); }

 private:
  void describe(FieldVisitor& field) override;
};

// The answer for one group.
struct SharedGroupRecoveryResponse final : Coded<Message::SharedGroupRecoveryResponse> {
  struct ResultCode {
    YUL_IM_VALUES(std::int32_t, Ok = 1, FailedCandidatesOffline = 2, FailedNoCandidates = 3,
                  FailedEmptyGroup = 4, FailedGeneric = 5, FailedAllCandidatesFailedToReinvite = 6,
                  FailedTryAgain = 7);
  };

  ResultCode::type resultCode;
  std::unique_ptr<SharedGroup> group;
  std::optional<std::string> invitation;
  std::optional<std::int32_t> requestId;

  SharedGroupRecoveryResponse(ResultCode::type resultCode, std::unique_ptr<SharedGroup> group,
                              std::optional<std::string> invitation,
                              std::optional<std::int32_t> requestId);
  SharedGroupRecoveryResponse(const std::uint8_t*& pos, const std::uint8_t* end) { read(pos, end); }

 private:
  void describe(FieldVisitor& field) override;
};

// The server tells a member the new PIN of another who is being restored.
struct SharedGroupPinUpdateRequest final : Coded<Message::SharedGroupPinUpdateRequest> {
  std::int32_t transactionId;
  std::string groupId;
  std::int64_t memberRegistrationId;
  std::string encryptedNewDevicePIN;
  std::int64_t expiryTime;

  SharedGroupPinUpdateRequest(std::int32_t transactionId, std::string groupId,
                              std::int64_t memberRegistrationId, std::string encryptedNewDevicePIN,
                              std::int64_t expiryTime);
  SharedGroupPinUpdateRequest(const std::uint8_t*& pos, const std::uint8_t* end) { read(pos, end); }

 private:
  void describe(FieldVisitor& field) override;
};

struct SharedGroupPinUpdateResponse final : Coded<Message::SharedGroupPinUpdateResponse> {
  struct ResultCode {
    YUL_IM_VALUES(std::int32_t, Ok = 0, Failed = 1);
  };

  std::int32_t transactionId;
  ResultCode::type resultCode;
  std::string groupId;
  std::int64_t memberRegistrationId;
  std::int64_t registrationId;
  std::string encryptedRegistrationKey;
  std::optional<std::string> invitation;

  SharedGroupPinUpdateResponse(std::int32_t transactionId, ResultCode::type resultCode,
                               std::string groupId, std::int64_t memberRegistrationId,
                               std::int64_t registrationId, std::string encryptedRegistrationKey,
                               std::optional<std::string> invitation);
  SharedGroupPinUpdateResponse(const std::uint8_t*& pos, const std::uint8_t* end) {
    read(pos, end);
  }

 private:
  void describe(FieldVisitor& field) override;
};

// Between a restored device and a member.
struct SharedGroupRecoveryPeerHandshake final : Coded<Message::SharedGroupRecoveryPeerHandshake> {
  struct Action {
    YUL_IM_VALUES(std::int32_t, RecoveryJoinInitiated = 1, Proceed = 2, Refused = 3);
  };

  std::unique_ptr<PluginInfo> pluginInfo;
  Action::type action;
  std::string groupName;
  std::optional<std::int64_t> registrationID;

  SharedGroupRecoveryPeerHandshake(Action::type action, std::string groupName,
                                   std::optional<std::int64_t> registrationID,
                                   std::unique_ptr<PluginInfo> pluginInfo);
  SharedGroupRecoveryPeerHandshake(const std::uint8_t*& pos, const std::uint8_t* end) {
    read(pos, end);
  }

 private:
  void describe(FieldVisitor& field) override;
};

}  // namespace yul::yul_im
