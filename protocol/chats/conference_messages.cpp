/*
 * Builds and describes the conference messages. Each takes over an optional PluginInfo, the last
 * constructor parameter but the first member, and describes it first under number 127, away from
 * the low numbers of the message's own fields. After it come convId and whatever the message adds.
 */
#include "protocol/chats/conference_messages.h"

#include <utility>

#include "protocol/fields.h"

namespace yul::yul_im {

// Several neighbouring parameters share a type, as ownerPin, senderDisplayName and protectionKey
// do, or isTeamChat and suppressAck. The compiler will not notice if a caller swaps them.
ConfInvite::ConfInvite(std::string convId, std::string participants,
                       std::optional<std::string> ownerPin,
                       std::optional<std::string> senderDisplayName,
                       std::optional<std::string> protectionKey,
                       List<ProtectedParticipant> protectedParticipants,
                       std::optional<std::string> subject, std::optional<bool> isTeamChat,
                       std::optional<bool> suppressAck, std::unique_ptr<PluginInfo> pluginInfo)
    : pluginInfo(std::move(pluginInfo)),
      convId(std::move(convId)),
      participants(std::move(participants)),
      ownerPin(std::move(ownerPin)),
      senderDisplayName(std::move(senderDisplayName)),
      protectionKey(std::move(protectionKey)),
      protectedParticipants(std::move(protectedParticipants)),
      subject(std::move(subject)),
      isTeamChat(isTeamChat),
      suppressAck(suppressAck) {
  // Only this constructor of the conference messages checks its arguments, and it does so once all
  // members have their values.
  checkArguments();
}

void ConfInvite::describe(FieldVisitor& field) {
  field(127, "pluginInfo", pluginInfo);
  field(1, "convId", convId);
  field(2, "participants", participants);
  field(3, "ownerPin", ownerPin);
  field(4, "senderDisplayName", senderDisplayName);
  // Two flags are combined here: the key is raw bytes and not text, and it is the only field in
  // these messages that is marked Secret.
  field(5, "protectionKey", protectionKey, Bytes | Secret);
  field(6, "protectedParticipants", protectedParticipants);
  field(7, "subject", subject);
  field(8, "isTeamChat", isTeamChat);
  field(9, "suppressAck", suppressAck);
}

ConfAck::ConfAck(std::string convId, std::unique_ptr<PluginInfo> pluginInfo)
    : pluginInfo(std::move(pluginInfo)), convId(std::move(convId)) {}

void ConfAck::describe(FieldVisitor& field) {
  field(127, "pluginInfo", pluginInfo);
  field(1, "convId", convId);
}

// The unique_ptr is taken by value, so the caller gives up the PluginInfo and has to pass it with
// std::move.
ConfJoin::ConfJoin(std::string convId, std::string pin, std::optional<std::string> displayName,
                   std::optional<ClientVersion::type> clientVersion,
                   std::optional<std::string> protectionSigningKey,
                   std::optional<std::int32_t> clientCapabilities,
                   std::unique_ptr<PluginInfo> pluginInfo)
    : pluginInfo(std::move(pluginInfo)),
      convId(std::move(convId)),
      pin(std::move(pin)),
      displayName(std::move(displayName)),
      clientVersion(clientVersion),
      protectionSigningKey(std::move(protectionSigningKey)),
      clientCapabilities(clientCapabilities) {}

void ConfJoin::describe(FieldVisitor& field) {
  field(127, "pluginInfo", pluginInfo);
  field(1, "convId", convId);
  field(2, "pin", pin);
  field(3, "displayName", displayName);
  field(4, "clientVersion", clientVersion);
  // Raw bytes like the protectionKey of ConfInvite, but without the Secret mark.
  field(5, "protectionSigningKey", protectionSigningKey, Bytes);
  field(6, "clientCapabilities", clientCapabilities);
}

ConfLeave::ConfLeave(std::string convId, std::optional<ConfLeaveReason::type> reason,
                     std::unique_ptr<PluginInfo> pluginInfo)
    : pluginInfo(std::move(pluginInfo)), convId(std::move(convId)), reason(reason) {}

// reason is field 4; 2 and 3 are not used in this message.
void ConfLeave::describe(FieldVisitor& field) {
  field(127, "pluginInfo", pluginInfo);
  field(1, "convId", convId);
  field(4, "reason", reason);
}

// displayName goes with pin, while senderDisplayName names whoever asks. Both are optional
// strings, so their order matters to callers.
ConfAllowInvite::ConfAllowInvite(std::string convId, std::string pin,
                                 std::optional<std::string> displayName,
                                 std::optional<std::string> senderDisplayName,
                                 std::unique_ptr<PluginInfo> pluginInfo)
    : pluginInfo(std::move(pluginInfo)),
      convId(std::move(convId)),
      pin(std::move(pin)),
      displayName(std::move(displayName)),
      senderDisplayName(std::move(senderDisplayName)) {}

void ConfAllowInvite::describe(FieldVisitor& field) {
  field(127, "pluginInfo", pluginInfo);
  field(1, "convId", convId);
  field(2, "pin", pin);
  field(3, "displayName", displayName);
  field(4, "senderDisplayName", senderDisplayName);
}

ConfAllowInviteResponse::ConfAllowInviteResponse(std::string convId, std::string pin, bool allow,
                                                 std::unique_ptr<PluginInfo> pluginInfo)
    : pluginInfo(std::move(pluginInfo)),
      convId(std::move(convId)),
      pin(std::move(pin)),
      allow(allow) {}

// A number has a meaning only within its own message: 4 is the yes or no here, but
// senderDisplayName in ConfAllowInvite. Number 3 is left out.
void ConfAllowInviteResponse::describe(FieldVisitor& field) {
  field(127, "pluginInfo", pluginInfo);
  field(1, "convId", convId);
  field(2, "pin", pin);
  field(4, "allow", allow);
}

}  // namespace yul::yul_im
