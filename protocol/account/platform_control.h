#pragma once

#include "protocol/contacts/plugin_info.h"
#include "protocol/enumerations.h"
#include "protocol/tle.h"

namespace yul::yul_im {

// The server blocks or unblocks an application.
struct PlatformControlRequest final
    : CodedServer<PlatformControlRequest, Message::PlatformControlRequest> {
  std::int32_t requestId;
  std::unique_ptr<PluginInfo> pluginInfo;
  BlockCommand::type command;

  PlatformControlRequest(std::int32_t requestId, std::unique_ptr<PluginInfo> pluginInfo,
                         BlockCommand::type command);
  PlatformControlRequest(const std::uint8_t*& pos, const std::uint8_t* end) { read(pos, end); }

 private:
  void describe(FieldVisitor& field) override;
};

struct PlatformControlResponse final
    : CodedServer<PlatformControlResponse, Message::PlatformControlResponse> {
  std::int32_t requestId;
  PluginCommandResult::type resultCode;

  PlatformControlResponse(std::int32_t requestId, PluginCommandResult::type resultCode);
  PlatformControlResponse(const std::uint8_t*& pos, const std::uint8_t* end) { read(pos, end); }

 private:
  void describe(FieldVisitor& field) override;
};

// Several commands at once.
struct PlatformControlMultiRequest final : Coded<Message::PlatformControlMultiRequest> {
  std::int32_t packetId;
  List<PluginInfoCommand> pluginInfoCmd;

  PlatformControlMultiRequest(std::int32_t packetId, List<PluginInfoCommand> pluginInfoCmd);
  PlatformControlMultiRequest(const std::uint8_t*& pos, const std::uint8_t* end) { read(pos, end); }

 private:
  void describe(FieldVisitor& field) override;
};

struct PlatformControlMultiResponse final : Coded<Message::PlatformControlMultiResponse> {
  std::int32_t packetId;
  List<PluginInfoCommandResponse> pluginResponse;

  PlatformControlMultiResponse(std::int32_t packetId,
                               List<PluginInfoCommandResponse> pluginResponse);
  PlatformControlMultiResponse(const std::uint8_t*& pos, const std::uint8_t* end) {
    read(pos, end);
  }

 private:
  void describe(FieldVisitor& field) override;
};

// The sender's applications, and what the recipient is asked to do.
struct PlatformNotification final : Coded<Message::PlatformNotification> {
  struct PlatformState {
    enum type : std::int32_t {
      RequestNone = 0,
      RequestPluginState = 0x1,
      RefreshPluginState = 0x2,
      RequestBlockState = 0x4,
      RequestUnblockState = 0x8,
      RequestPlatformEnableState = 0x10,
      RequestPlatformDisableState = 0x20,
    };
  };

  List<PluginState> pluginState;
  std::int32_t platformState;  // PlatformState bits
  std::optional<std::string> qaidEcoId;

  PlatformNotification(std::int32_t platformState, List<PluginState> pluginState,
                       std::optional<std::string> qaidEcoId);
  PlatformNotification(const std::uint8_t*& pos, const std::uint8_t* end) { read(pos, end); }

 private:
  void describe(FieldVisitor& field) override;
};

std::ostream& operator<<(std::ostream& out, PlatformNotification::PlatformState::type state);

// About a connection between applications.
struct ConnectionManageBlob final : Coded<Message::ConnectionManageBlob> {
  struct Type {
    YUL_IM_VALUES(std::int32_t, JoinInvite = 0, DownloadInvite = 4, InviteFailed = 7);
  };

  std::unique_ptr<PluginInfo> pluginInfo;
  Type::type type;
  std::optional<std::string> message;
  std::optional<std::int32_t> invitationId;
  std::optional<std::int32_t> legacyLinkId;
  std::optional<std::int32_t> reasonCode;

  ConnectionManageBlob(Type::type type, std::optional<std::string> message,
                       std::optional<std::int32_t> invitationId,
                       std::optional<std::int32_t> legacyLinkId,
                       std::optional<std::int32_t> reasonCode,
                       std::unique_ptr<PluginInfo> pluginInfo);
  ConnectionManageBlob(const std::uint8_t*& pos, const std::uint8_t* end) { read(pos, end); }

 private:
  void describe(FieldVisitor& field) override;
};

}  // namespace yul::yul_im
