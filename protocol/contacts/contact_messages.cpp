/*
 * Fills contact messages from values and lists their fields for a visitor. The constructors take
 * their arguments by value and move strings and owned pointers into the members, while numbers and
 * enum values are copied. Each describe() then hands the members to the visitor, each with a
 * number and a name. As describe() is not const and passes the members themselves, the same list
 * can serve a visitor that reads them and one that fills them. A member left out of the list would
 * be invisible to both.
 */
#include "protocol/contacts/contact_messages.h"

#include <utility>

#include "protocol/fields.h"

namespace yul::yul_im {

// Inside the parentheses a name means the parameter, before them the member. Members are
// initialised in declaration order, which this list follows, and not in argument order; each
// initialiser reads only its own parameter, so the difference changes no value.
InviteAcceptedDataBlob::InviteAcceptedDataBlob(std::string cookie, std::string pin,
                                               std::string registrationPassword,
                                               std::string originalContactInfo,
                                               std::optional<std::string> displayName,
                                               std::optional<ClientVersion::type> clientVersion,
                                               std::unique_ptr<PluginInfo> pluginInfo)
    : pluginInfo(std::move(pluginInfo)),
      cookie(std::move(cookie)),
      displayName(std::move(displayName)),
      pin(std::move(pin)),
      registrationPassword(std::move(registrationPassword)),
      clientVersion(clientVersion),
      originalContactInfo(std::move(originalContactInfo)) {}

void InviteAcceptedDataBlob::describe(FieldVisitor& field) {
  // Comes first although its number is the highest: the number identifies the field, not its
  // position. The other messages here that hold plugin data use 127 for it too.
  field(127, "pluginInfo", pluginInfo);
  field(1, "cookie", cookie);
  field(2, "displayName", displayName);
  field(3, "pin", pin);
  // Secret sets the password apart from the plain strings around it, so the mark has to stay with
  // this field if the line moves.
  field(4, "registrationPassword", registrationPassword, Secret);
  field(5, "clientVersion", clientVersion);
  field(6, "originalContactInfo", originalContactInfo);
}

// Neither argument is tested, so both may be empty (std::nullopt and a null pointer); the message
// type alone then tells of the removal.
DeleteContactBlob::DeleteContactBlob(std::optional<std::string> encryptedDevicePIN,
                                     std::unique_ptr<PluginInfo> pluginInfo)
    : pluginInfo(std::move(pluginInfo)), encryptedDevicePIN(std::move(encryptedDevicePIN)) {}

void DeleteContactBlob::describe(FieldVisitor& field) {
  field(127, "pluginInfo", pluginInfo);
  field(1, "encryptedDevicePIN", encryptedDevicePIN);
}

// cookie, state, messageId and clientVersion are optionals of small values, for which a move would
// do the same as a copy.
ContactVerification::ContactVerification(
    std::int32_t isRequest, std::optional<std::string> message, std::optional<std::string> hash,
    std::optional<std::string> displayName, std::optional<std::int32_t> cookie,
    std::optional<State::type> state, std::optional<std::int32_t> messageId,
    std::optional<ClientVersion::type> clientVersion, std::optional<std::string> oldPin,
    std::unique_ptr<PluginInfo> pluginInfo)
    : pluginInfo(std::move(pluginInfo)),
      isRequest(isRequest),
      message(std::move(message)),
      hash(std::move(hash)),
      displayName(std::move(displayName)),
      cookie(cookie),
      state(state),
      messageId(messageId),
      clientVersion(clientVersion),
      oldPin(std::move(oldPin)) {}

// Only isRequest has no empty state. The other nine can be absent, which lets a question, an
// answer and a notice share this one list.
void ContactVerification::describe(FieldVisitor& field) {
  field(127, "pluginInfo", pluginInfo);
  field(1, "isRequest", isRequest);
  field(2, "message", message);
  field(3, "hash", hash);
  field(4, "displayName", displayName);
  field(5, "cookie", cookie);
  field(6, "state", state);
  field(7, "messageId", messageId);
  field(8, "clientVersion", clientVersion);
  field(9, "oldPin", oldPin);
}

ContactKeyExchange::ContactKeyExchange(std::int32_t isRequest, std::string publicKey,
                                       std::int32_t requestId,
                                       std::unique_ptr<PluginInfo> pluginInfo)
    : pluginInfo(std::move(pluginInfo)),
      isRequest(isRequest),
      publicKey(std::move(publicKey)),
      requestId(requestId) {}

void ContactKeyExchange::describe(FieldVisitor& field) {
  field(127, "pluginInfo", pluginInfo);
  field(1, "isRequest", isRequest);
  field(2, "publicKey", publicKey);
  field(3, "requestId", requestId);
}

// Takes the four required values before the image, whereas the members put the image before them.
DisplayImageUpdate::DisplayImageUpdate(std::int64_t contactRegId, ResultCode::type resultCode,
                                       std::int32_t requestId, std::int32_t totalPackets,
                                       std::optional<std::string> displayImageContentType,
                                       std::optional<std::string> displayImageContent,
                                       std::optional<std::string> displayImageHash,
                                       std::unique_ptr<PluginInfo> pluginInfo)
    : pluginInfo(std::move(pluginInfo)),
      displayImageContentType(std::move(displayImageContentType)),
      displayImageContent(std::move(displayImageContent)),
      displayImageHash(std::move(displayImageHash)),
      contactRegId(contactRegId),
      resultCode(resultCode),
      requestId(requestId),
      totalPackets(totalPackets) {}

void DisplayImageUpdate::describe(FieldVisitor& field) {
  field(127, "pluginInfo", pluginInfo);
  // The numbers go on from 2 here; no field of this message has 1.
  field(2, "displayImageContentType", displayImageContentType);
  // Bytes sets the image data apart from text. Both are std::string in C++, so the type alone
  // couldn't tell the visitor which one it gets.
  field(3, "displayImageContent", displayImageContent, Bytes);
  field(4, "displayImageHash", displayImageHash);
  field(5, "contactRegId", contactRegId);
  field(6, "resultCode", resultCode);
  field(7, "requestId", requestId);
  field(8, "totalPackets", totalPackets);
}

CloudImage::CloudImage(std::string url, std::string res, std::string type, std::int32_t size,
                       std::string hash)
    : url(std::move(url)),
      res(std::move(res)),
      type(std::move(type)),
      size(size),
      hash(std::move(hash)) {}

// These numbers count only within a CloudImage. The message around it uses the same ones for other
// fields: 1 is url here but type in NotificationDataBlob.
void CloudImage::describe(FieldVisitor& field) {
  field(1, "url", url);
  field(2, "res", res);
  field(3, "type", type);
  field(4, "size", size);
  field(5, "hash", hash);
}

}  // namespace yul::yul_im
