/*
 * Declares the records about partner applications that travel as tagged fields. Each can be made
 * from values or from the bytes between pos and end, and its describe() serves both directions.
 * The member types are part of the format: std::int64_t is written as a varint, std::optional and
 * std::unique_ptr may be absent, and the other members are required.
 */
#pragma once

#include "protocol/enumerations.h"
#include "protocol/tle.h"

namespace yul::yul_im {

// A partner application: the one that a message belongs to or concerns.
struct PluginInfo final : Structure<"PluginInfo"> {
  std::int64_t pcid;
  std::int64_t appInstId;
  std::optional<std::string> vendmereId;
  std::optional<std::string> appVersion;
  std::optional<std::string> appName;
  std::optional<std::string> appVendor;
  std::optional<std::string> ppid;
  std::optional<std::string> packageId;
  // No value differs from false: the first writes no field, the second writes one.
  std::optional<bool> blocked;
  std::optional<std::int32_t> platformVersion;

  PluginInfo(std::int64_t pcid, std::int64_t appInstId, std::optional<std::string> vendmereId,
             std::optional<std::string> appVersion, std::optional<std::string> appName,
             std::optional<std::string> appVendor, std::optional<std::string> ppid,
             std::optional<std::string> packageId, std::optional<bool> blocked,
             std::optional<std::int32_t> platformVersion);
  // The plain numbers are uninitialized until read() has filled them, so a missing required field
  // must be an error. read() is called here and not in a base constructor, because only now does
  // the virtual describe() reach this class.
  PluginInfo(const std::uint8_t*& pos, const std::uint8_t* end) { read(pos, end); }

 private:
  void describe(FieldVisitor& field) override;
};

// Blocks or unblocks one application, in a PlatformControlMultiRequest.
struct PluginInfoCommand final : Structure<"PluginInfoCommand"> {
  std::int32_t requestId;
  std::int64_t pcid;
  std::int64_t appInstId;
  std::optional<BlockCommand::type> blockCommand;

  PluginInfoCommand(std::int32_t requestId, std::int64_t pcid, std::int64_t appInstId,
                    std::optional<BlockCommand::type> blockCommand);
  PluginInfoCommand(const std::uint8_t*& pos, const std::uint8_t* end) { read(pos, end); }

 private:
  void describe(FieldVisitor& field) override;
};

// Repeats the ids of the command that it answers.
struct PluginInfoCommandResponse final : Structure<"PluginInfoCommandResponse"> {
  std::int32_t requestId;
  std::int64_t pcid;
  std::int64_t appInstId;
  PluginCommandResult::type resultCode;

  PluginInfoCommandResponse(std::int32_t requestId, std::int64_t pcid, std::int64_t appInstId,
                            PluginCommandResult::type resultCode);
  PluginInfoCommandResponse(const std::uint8_t*& pos, const std::uint8_t* end) { read(pos, end); }

 private:
  void describe(FieldVisitor& field) override;
};

// Whether a contact has an application.
struct PluginState final : Structure<"PluginState"> {
  struct State {  // bits
    enum type : std::int32_t { Notinstalled = 0, Installed = 1 };
  };

  // Null if the field was absent. As the owner is unique, a PluginState cannot be copied.
  std::unique_ptr<PluginInfo> pluginInfo;
  // A plain number to the printer; cast it to State::type to get names.
  std::int64_t state;  // State

  PluginState(std::int64_t state, std::unique_ptr<PluginInfo> pluginInfo);
  PluginState(const std::uint8_t*& pos, const std::uint8_t* end) { read(pos, end); }

 private:
  void describe(FieldVisitor& field) override;
};

std::ostream& operator<<(std::ostream& out, PluginState::State::type state);

}  // namespace yul::yul_im
