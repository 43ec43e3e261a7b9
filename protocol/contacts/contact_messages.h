/*
 * Declares the messages with which clients add, verify and remove contacts and exchange keys,
 * together with a contact's image from the server. Coded types are bound to a Message code, and
 * CodedServer types also name their own class. CloudImage is a Structure without a code and
 * travels inside UserProfile and NotificationDataBlob. The five messages own their plugin data
 * through a unique_ptr, so they can't be copied; pass them by reference.
 */
#pragma once

#include "protocol/contacts/plugin_info.h"
#include "protocol/enumerations.h"
#include "protocol/tle.h"

namespace yul::yul_im {

// Completes an accepted invitation: what the other side needs to add the sender as a contact.
struct InviteAcceptedDataBlob final : Coded<Message::InviteAcceptedDataBlob> {
  // May be null, so test it before use. PluginInfo has to be a complete type here, because the
  // implicit destructor deletes it; a forward declaration would not do.
  std::unique_ptr<PluginInfo> pluginInfo;
  // Text here, while ContactVerification::cookie is an integer, so comparing the two needs a
  // conversion.
  std::string cookie;  // a number
  std::optional<std::string> displayName;
  std::string pin;
  std::string registrationPassword;
  std::optional<ClientVersion::type> clientVersion;
  std::string originalContactInfo;

  // The first four arguments are all strings. A swapped pair would compile and could put the
  // password into a field that describe() does not mark as Secret.
  InviteAcceptedDataBlob(std::string cookie, std::string pin, std::string registrationPassword,
                         std::string originalContactInfo, std::optional<std::string> displayName,
                         std::optional<ClientVersion::type> clientVersion,
                         std::unique_ptr<PluginInfo> pluginInfo);
  // Each member is already in its empty state before read(), as none of them is a plain number.
  InviteAcceptedDataBlob(const std::uint8_t*& pos, const std::uint8_t* end) { read(pos, end); }

 private:
  void describe(FieldVisitor& field) override;
};

// The sender has removed the recipient from the contacts.
struct DeleteContactBlob final : Coded<Message::DeleteContactBlob> {
  std::unique_ptr<PluginInfo> pluginInfo;
  std::optional<std::string> encryptedDevicePIN;

  DeleteContactBlob(std::optional<std::string> encryptedDevicePIN,
                    std::unique_ptr<PluginInfo> pluginInfo);
  DeleteContactBlob(const std::uint8_t*& pos, const std::uint8_t* end) { read(pos, end); }

 private:
  void describe(FieldVisitor& field) override;
};

// A question to another client, its answer, or the notice that the sender is no contact.
struct ContactVerification final : Coded<Message::ContactVerification> {
  struct State {
    // Has no value for success, so a state that is present can only name a failure.
    YUL_IM_VALUES(std::int32_t, Failed = 1);
  };

  std::unique_ptr<PluginInfo> pluginInfo;
  // Question and answer use the same class, so a handler has to look here before it interprets the
  // other fields.
  std::int32_t isRequest;  // 1 or 0
  std::optional<std::string> message;
  std::optional<std::string> hash;
  std::optional<std::string> displayName;
  std::optional<std::int32_t> cookie;
  std::optional<State::type> state;
  std::optional<std::int32_t> messageId;
  std::optional<ClientVersion::type> clientVersion;
  std::optional<std::string> oldPin;

  // message, hash and displayName share one type and stand together; only their order tells them
  // apart.
  ContactVerification(std::int32_t isRequest, std::optional<std::string> message,
                      std::optional<std::string> hash, std::optional<std::string> displayName,
                      std::optional<std::int32_t> cookie, std::optional<State::type> state,
                      std::optional<std::int32_t> messageId,
                      std::optional<ClientVersion::type> clientVersion,
                      std::optional<std::string> oldPin, std::unique_ptr<PluginInfo> pluginInfo);
  ContactVerification(const std::uint8_t*& pos, const std::uint8_t* end) { read(pos, end); }

 private:
  void describe(FieldVisitor& field) override;
};

// Public keys, from which both sides derive the key that they share.
struct ContactKeyExchange final : CodedServer<ContactKeyExchange, Message::ContactKeyExchange> {
  std::unique_ptr<PluginInfo> pluginInfo;
  std::int32_t isRequest;  // 1 or 0
  // Required in both directions, since each side needs the other's public key to derive the shared
  // one.
  std::string publicKey;
  std::int32_t requestId;

  ContactKeyExchange(std::int32_t isRequest, std::string publicKey, std::int32_t requestId,
                     std::unique_ptr<PluginInfo> pluginInfo);
  ContactKeyExchange(const std::uint8_t*& pos, const std::uint8_t* end) { read(pos, end); }

 private:
  void describe(FieldVisitor& field) override;
};

// A contact's image, from the server.
struct DisplayImageUpdate final : CodedServer<DisplayImageUpdate, Message::DisplayImageUpdate> {
  std::unique_ptr<PluginInfo> pluginInfo;
  std::optional<std::string> displayImageContentType;
  // A std::string keeps its own length, so it can hold image bytes that include zeros. Use size();
  // a C string function would stop at the first zero.
  std::optional<std::string> displayImageContent;
  std::optional<std::string> displayImageHash;
  std::int64_t contactRegId;
  // Look at this before the image: the image fields are optional, so a message can bring a result
  // without one.
  ResultCode::type resultCode;
  std::int32_t requestId;
  // A total only; no field of this message gives the place of its own packet.
  std::int32_t totalPackets;

  DisplayImageUpdate(std::int64_t contactRegId, ResultCode::type resultCode, std::int32_t requestId,
                     std::int32_t totalPackets, std::optional<std::string> displayImageContentType,
                     std::optional<std::string> displayImageContent,
                     std::optional<std::string> displayImageHash,
                     std::unique_ptr<PluginInfo> pluginInfo);
  DisplayImageUpdate(const std::uint8_t*& pos, const std::uint8_t* end) { read(pos, end); }

 private:
  void describe(FieldVisitor& field) override;
};

// An image in the cloud store.
struct CloudImage final : Structure<"CloudImage"> {
  std::string url;
  std::string res;
  std::string type;
  // Signed, unlike std::string::size(). In a direct comparison of the two, a negative value would
  // turn into a very large one.
  std::int32_t size;
  std::string hash;

  CloudImage(std::string url, std::string res, std::string type, std::int32_t size,
             std::string hash);
  CloudImage(const std::uint8_t*& pos, const std::uint8_t* end) { read(pos, end); }

 private:
  void describe(FieldVisitor& field) override;
};

}  // namespace yul::yul_im
