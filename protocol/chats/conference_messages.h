/*
 * Declares the messages with which a conference is set up, joined, left and extended, tied
 * together by convId. Each is made either from values or from received bytes through the inherited
 * read(), and lists its fields in a private describe(). Each owns its PluginInfo through a
 * unique_ptr, so none of them can be copied.
 */
#pragma once

#include "protocol/contacts/plugin_info.h"
#include "protocol/enumerations.h"
#include "protocol/protection/key_exchange.h"
#include "protocol/tle.h"

namespace yul::yul_im {

// Invites contacts into a conference. Only a protected one has a key and protected participants.
struct ConfInvite final : Coded<Message::ConfInvite> {
  // May be null, so check it before use. It is destroyed with the message unless it is moved out.
  std::unique_ptr<PluginInfo> pluginInfo;
  std::string convId;
  std::string participants;  // PIN:name, for each
  std::optional<std::string> ownerPin;
  std::optional<std::string> senderDisplayName;
  std::optional<std::string> protectionKey;
  // Not optional, unlike the key: without protection the list is simply empty.
  List<ProtectedParticipant> protectedParticipants;
  std::optional<std::string> subject;
  // This and suppressAck have three states. An unset value is not the same as false, so test for a
  // value before reading it.
  std::optional<bool> isTeamChat;
  std::optional<bool> suppressAck;

  ConfInvite(std::string convId, std::string participants, std::optional<std::string> ownerPin,
             std::optional<std::string> senderDisplayName, std::optional<std::string> protectionKey,
             List<ProtectedParticipant> protectedParticipants, std::optional<std::string> subject,
             std::optional<bool> isTeamChat, std::optional<bool> suppressAck,
             std::unique_ptr<PluginInfo> pluginInfo);
  // The members are filled by read(), which gets the caller's own pointer and can move it on for
  // the next message.
  ConfInvite(const std::uint8_t*& pos, const std::uint8_t* end) { read(pos, end); }

 private:
  void describe(FieldVisitor& field) override;
};

// Acknowledges a ConfInvite.
struct ConfAck final : Coded<Message::ConfAck> {
  std::unique_ptr<PluginInfo> pluginInfo;
  std::string convId;

  ConfAck(std::string convId, std::unique_ptr<PluginInfo> pluginInfo);
  ConfAck(const std::uint8_t*& pos, const std::uint8_t* end) { read(pos, end); }

 private:
  void describe(FieldVisitor& field) override;
};

// Someone joins a conference; not always the sender.
struct ConfJoin final : Coded<Message::ConfJoin> {
  std::unique_ptr<PluginInfo> pluginInfo;
  std::string convId;
  // Says who joins. Since that need not be the sender, take the participant from here.
  std::string pin;
  std::optional<std::string> displayName;
  // This and the two members below may be absent, so code that handles a join must cope with a
  // participant whose version, signing key or capabilities are unknown.
  std::optional<ClientVersion::type> clientVersion;
  std::optional<std::string> protectionSigningKey;
  std::optional<std::int32_t> clientCapabilities;  // Capabilities bits

  ConfJoin(std::string convId, std::string pin, std::optional<std::string> displayName,
           std::optional<ClientVersion::type> clientVersion,
           std::optional<std::string> protectionSigningKey,
           std::optional<std::int32_t> clientCapabilities, std::unique_ptr<PluginInfo> pluginInfo);
  ConfJoin(const std::uint8_t*& pos, const std::uint8_t* end) { read(pos, end); }

 private:
  void describe(FieldVisitor& field) override;
};

// The sender leaves the conference.
struct ConfLeave final : Coded<Message::ConfLeave> {
  std::unique_ptr<PluginInfo> pluginInfo;
  std::string convId;
  // Absent when the sender gave no reason; handle that case apart from the known reasons.
  std::optional<ConfLeaveReason::type> reason;

  ConfLeave(std::string convId, std::optional<ConfLeaveReason::type> reason,
            std::unique_ptr<PluginInfo> pluginInfo);
  ConfLeave(const std::uint8_t*& pos, const std::uint8_t* end) { read(pos, end); }

 private:
  void describe(FieldVisitor& field) override;
};

// Asks whether a contact may be invited into the conference.
struct ConfAllowInvite final : Coded<Message::ConfAllowInvite> {
  std::unique_ptr<PluginInfo> pluginInfo;
  std::string convId;
  // The contact in question, not the one who asks.
  std::string pin;
  std::optional<std::string> displayName;
  std::optional<std::string> senderDisplayName;

  ConfAllowInvite(std::string convId, std::string pin, std::optional<std::string> displayName,
                  std::optional<std::string> senderDisplayName,
                  std::unique_ptr<PluginInfo> pluginInfo);
  ConfAllowInvite(const std::uint8_t*& pos, const std::uint8_t* end) { read(pos, end); }

 private:
  void describe(FieldVisitor& field) override;
};

// The answer to ConfAllowInvite. It repeats convId and pin because several such questions may be
// open at once, for one conference or for different ones.
struct ConfAllowInviteResponse final : Coded<Message::ConfAllowInviteResponse> {
  std::unique_ptr<PluginInfo> pluginInfo;
  std::string convId;
  std::string pin;
  // A plain bool and not an optional one: an answer without a decision cannot be expressed.
  bool allow;

  ConfAllowInviteResponse(std::string convId, std::string pin, bool allow,
                          std::unique_ptr<PluginInfo> pluginInfo);
  ConfAllowInviteResponse(const std::uint8_t*& pos, const std::uint8_t* end) { read(pos, end); }

 private:
  void describe(FieldVisitor& field) override;
};

}  // namespace yul::yul_im
