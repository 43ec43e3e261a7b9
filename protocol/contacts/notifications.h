/*
 * Declares the messages that tell contacts of a change in presence or identity, report partner
 * applications and share an advertisement. All four derive from Coded with their own Message code
 * and can be built from values or decoded from a byte range by read(). Data that is not given
 * shows as an empty optional, a null pointer or an empty list, so a reader has to test before use.
 * In NotificationDataBlob the type says what happened and the other fields add the details.
 */
#pragma once

#include "protocol/chats/location.h"
#include "protocol/contacts/contact_messages.h"
#include "protocol/contacts/plugin_info.h"
#include "protocol/enumerations.h"
#include "protocol/tle.h"

namespace yul::yul_im {

// Tells a contact of a change in presence or profile. Any field may go with any type.
struct NotificationDataBlob final : Coded<Message::NotificationDataBlob> {
  struct Type {
    // The values have gaps, so they suit a switch but not a loop or a table index. Zero is a real
    // state, Unavailable, and can't stand for "not set". Counterparts need not be neighbours:
    // NowPlaying is 14 and NowNotPlaying 18.
    YUL_IM_VALUES(std::int32_t, Unavailable = 0, Available = 1, Busy = 2, Typing = 4, NotTyping = 5,
                  NowPlaying = 14, LocationUpdate = 15, Avatar = 16, NowNotPlaying = 18,
                  CustomizedAvailable = 21, NowSharingAppBox = 22, SwiltOff = 23,
                  AvatarInCloud = 24);
  };

  std::unique_ptr<PluginInfo> pluginInfo;
  // Has no initialiser, so a message under decoding does not start as Unavailable; the value is
  // undefined until read() sets it.
  Type::type type;
  std::optional<std::string> personalMessage;
  std::optional<std::string> fromPin;
  std::optional<std::string> convId;
  // Owned and possibly null. The header for Location is included because the implicit destructor
  // needs the complete type.
  std::unique_ptr<Location> sharedLocation;
  std::optional<std::string> displayImageHash;
  std::optional<DisplayImageFlag::type> displayImageFlag;
  std::optional<std::string> statusDescription;
  std::optional<std::string> timezone;
  std::optional<std::string> qsosLocation;
  std::optional<NotificationSource::type> source;
  std::optional<std::int64_t> soundTrackDuration;
  std::optional<std::int64_t> pcid;
  std::optional<std::string> countryCode;
  std::optional<std::int32_t> swiltOffExpiry;
  // Held as a list of its own, so no image is simply an empty list.
  List<CloudImage> cloudAvatarList;
  std::optional<std::string> senderDisplayName;
  std::optional<std::string> vanityPin;
  std::optional<std::string> feedId;

  // Several neighbours share a type, such as statusDescription, timezone and qsosLocation, or
  // soundTrackDuration and pcid. Check the position of each argument, as the compiler won't.
  NotificationDataBlob(Type::type type, std::optional<std::string> personalMessage,
                       std::optional<std::string> fromPin, std::optional<std::string> convId,
                       std::unique_ptr<Location> sharedLocation,
                       std::optional<std::string> displayImageHash,
                       std::optional<DisplayImageFlag::type> displayImageFlag,
                       std::optional<std::string> statusDescription,
                       std::optional<std::string> timezone, std::optional<std::string> qsosLocation,
                       std::optional<NotificationSource::type> source,
                       std::optional<std::int64_t> soundTrackDuration,
                       std::optional<std::int64_t> pcid, std::optional<std::string> countryCode,
                       std::optional<std::int32_t> swiltOffExpiry, List<CloudImage> cloudAvatarList,
                       std::optional<std::string> senderDisplayName,
                       std::optional<std::string> vanityPin, std::optional<std::string> feedId,
                       std::unique_ptr<PluginInfo> pluginInfo);
  NotificationDataBlob(const std::uint8_t*& pos, const std::uint8_t* end) { read(pos, end); }

 private:
  // Needs one line for each new member; without it the member would exist in memory but the
  // visitor would never meet it.
  void describe(FieldVisitor& field) override;
};

// Tells a contact of new identity data. One without a change carries a packet's PacketInfo.
struct ChangeInfoBlob final : Coded<Message::ChangeInfoBlob> {
  std::unique_ptr<PluginInfo> pluginInfo;
  // Not optional, so it is given whatever has changed. oldPin is optional, so a change of
  // displayName alone can go without it.
  std::string pin;
  std::optional<std::string> displayName;
  std::optional<std::string> oldPin;
  std::optional<ClientVersion::type> clientVersion;
  std::optional<std::int64_t> registrationId;
  std::optional<std::int64_t> timestamp;
  // An empty vector is the only way to say that there are no pins; it can't be told apart from a
  // list that was left out.
  std::vector<std::string> pins;
  std::optional<std::string> feedId;

  ChangeInfoBlob(std::string pin, std::optional<std::string> displayName,
                 std::optional<std::string> oldPin,
                 std::optional<ClientVersion::type> clientVersion,
                 std::optional<std::int64_t> registrationId, std::optional<std::int64_t> timestamp,
                 std::vector<std::string> pins, std::optional<std::string> feedId,
                 std::unique_ptr<PluginInfo> pluginInfo);
  ChangeInfoBlob(const std::uint8_t*& pos, const std::uint8_t* end) { read(pos, end); }

 private:
  void describe(FieldVisitor& field) override;
};

// The client's partner applications.
struct ClientStatus final : Coded<Message::ClientStatus> {
  // Held directly and not through a unique_ptr, as a client can have several partner applications
  // and this list is the content of the message.
  List<PluginInfo> pluginInfo;
  // This and the key below are optional separately, so one may be present without the other; test
  // both before using them as a pair.
  std::optional<std::int64_t> registrationId;
  std::optional<std::string> encryptedRegistrationKey;

  ClientStatus(List<PluginInfo> pluginInfo, std::optional<std::int64_t> registrationId,
               std::optional<std::string> encryptedRegistrationKey);
  ClientStatus(const std::uint8_t*& pos, const std::uint8_t* end) { read(pos, end); }

 private:
  void describe(FieldVisitor& field) override;
};

// An advertisement that a user shares into a conversation.
struct SharedAdBlob final : Coded<Message::SharedAdBlob> {
  std::string conversationId;
  // May be absent, which differs from an empty comment: has_value() is true for an empty string.
  std::optional<std::string> comment;
  AdType::type adType;
  std::string placementId;
  std::string orderId;
  std::int32_t level;
  std::string uid;
  std::optional<std::int32_t> messageId;

  // placementId and orderId stand side by side as plain strings, so a swap would go unnoticed.
  SharedAdBlob(std::string conversationId, AdType::type adType, std::string placementId,
               std::string orderId, std::int32_t level, std::string uid,
               std::optional<std::string> comment, std::optional<std::int32_t> messageId);
  // The strings start out empty, but adType and level have no defined value until read() sets
  // them.
  SharedAdBlob(const std::uint8_t*& pos, const std::uint8_t* end) { read(pos, end); }

 private:
  void describe(FieldVisitor& field) override;
};

}  // namespace yul::yul_im
