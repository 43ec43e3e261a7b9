/*
 * Builds the records about partner applications and lists their fields. The constructors only
 * store their arguments. Each describe() ties a tag and a name to a member once, and the visitor
 * passed in decides whether that list is written, read, printed or checked. The tag alone
 * identifies a field in the bytes, so changing one breaks the exchange with peers that use the old
 * number.
 */
#include "protocol/contacts/plugin_info.h"

#include <utility>

#include "protocol/fields.h"
#include "runtime/log/names.h"

namespace yul::yul_im {

PluginInfo::PluginInfo(std::int64_t pcid, std::int64_t appInstId,
                       std::optional<std::string> vendmereId, std::optional<std::string> appVersion,
                       std::optional<std::string> appName, std::optional<std::string> appVendor,
                       std::optional<std::string> ppid, std::optional<std::string> packageId,
                       std::optional<bool> blocked, std::optional<std::int32_t> platformVersion)
    : pcid(pcid),
      appInstId(appInstId),
      vendmereId(std::move(vendmereId)),
      appVersion(std::move(appVersion)),
      appName(std::move(appName)),
      appVendor(std::move(appVendor)),
      ppid(std::move(ppid)),
      packageId(std::move(packageId)),
      blocked(blocked),
      platformVersion(platformVersion) {}

// Reordering these lines changes the written and printed order, while reading goes by tag.
void PluginInfo::describe(FieldVisitor& field) {
  field(1, "pcid", pcid);
  field(2, "appInstId", appInstId);
  field(3, "vendmereId", vendmereId);
  field(4, "appVersion", appVersion);
  field(5, "appName", appName);
  field(6, "appVendor", appVendor);
  // Bytes writes ppid as it is, without the leading NUL and the text flag of the other strings. A
  // field of length zero is read back as no value.
  field(7, "ppid", ppid, Bytes);
  field(8, "packageId", packageId);
  field(9, "blocked", blocked);
  field(10, "platformVersion", platformVersion);
}

PluginInfoCommand::PluginInfoCommand(std::int32_t requestId, std::int64_t pcid,
                                     std::int64_t appInstId,
                                     std::optional<BlockCommand::type> blockCommand)
    : requestId(requestId), pcid(pcid), appInstId(appInstId), blockCommand(blockCommand) {}

void PluginInfoCommand::describe(FieldVisitor& field) {
  field(1, "requestId", requestId);
  field(2, "pcid", pcid);
  field(3, "appInstId", appInstId);
  // An empty blockCommand writes no field, and reading accepts its absence.
  field(4, "blockCommand", blockCommand);
}

PluginInfoCommandResponse::PluginInfoCommandResponse(std::int32_t requestId, std::int64_t pcid,
                                                     std::int64_t appInstId,
                                                     PluginCommandResult::type resultCode)
    : requestId(requestId), pcid(pcid), appInstId(appInstId), resultCode(resultCode) {}

void PluginInfoCommandResponse::describe(FieldVisitor& field) {
  field(1, "requestId", requestId);
  field(2, "pcid", pcid);
  field(3, "appInstId", appInstId);
  // Written for Ok = 0 too: a plain member is required, and reading fails without it.
  field(4, "resultCode", resultCode);
}

// Takes ownership of pluginInfo, which may be null.
PluginState::PluginState(std::int64_t state, std::unique_ptr<PluginInfo> pluginInfo)
    : pluginInfo(std::move(pluginInfo)), state(state) {}

void PluginState::describe(FieldVisitor& field) {
  // The nested record has tags of its own, so its tag 1, pcid, does not clash with this one.
  field(1, "pluginInfo", pluginInfo);
  field(2, "state", state);
}

std::ostream& operator<<(std::ostream& out, PluginState::State::type state) {
  using State = PluginState::State;
  // Notinstalled is 0 and has no bit to test, so it stands apart from the list of flags.
  return log::printFlags(out, state, {{State::Installed, "Installed"}}, "Notinstalled");
}

}  // namespace yul::yul_im
