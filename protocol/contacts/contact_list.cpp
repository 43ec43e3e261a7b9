#include "protocol/contacts/contact_list.h"

#include <utility>

#include "protocol/fields.h"

namespace yul::yul_im {

Contact::Contact(std::string pins, std::optional<std::string> displayName,
                 std::optional<std::string> nickName,
                 std::optional<std::string> registrationPassword,
                 std::optional<std::int64_t> registrationId,
                 std::optional<ClientVersion::type> clientVersion,
                 std::optional<std::int64_t> oldRegistrationId,
                 std::optional<std::string> encryptedEncryptionKey)
    : displayName(std::move(displayName)),
      nickName(std::move(nickName)),
      pins(std::move(pins)),
      registrationPassword(std::move(registrationPassword)),
      registrationId(registrationId),
      clientVersion(clientVersion),
      oldRegistrationId(oldRegistrationId),
      encryptedEncryptionKey(std::move(encryptedEncryptionKey)) {}

void Contact::describe(FieldVisitor& field) {
  field(1, "displayName", displayName);
  field(2, "nickName", nickName);
  field(3, "pins", pins);
  field(4, "registrationPassword", registrationPassword, Secret);
  field(5, "registrationId", registrationId);
  field(8, "clientVersion", clientVersion);
  field(12, "oldRegistrationId", oldRegistrationId);
  field(13, "encryptedEncryptionKey", encryptedEncryptionKey);
}

Category::Category(std::int32_t id, std::string name, Type::type type, List<Contact> contacts)
    : id(id), name(std::move(name)), type(type), contacts(std::move(contacts)) {
  checkArguments();
}

void Category::describe(FieldVisitor& field) {
  field(1, "id", id);
  field(2, "name", name);
  field(3, "type", type);
  field(4, "contacts", contacts);
}

ContactListUpdate::ContactListUpdate(
    std::int32_t requestId, std::optional<std::int64_t> registrationId,
    std::optional<std::string> encryptedRegistrationKey, List<Category> categories,
    std::optional<std::int32_t> serialId, std::optional<bool> delta,
    std::optional<std::int32_t> lastModifiedVersion, std::optional<UpdateAction::type> action,
    std::optional<ContactListOperation::type> requestType, std::optional<std::int32_t> serialTotal,
    std::optional<std::int32_t> serialTag, std::optional<ResultCode::type> resultCode,
    std::optional<InviteMethod::type> inviteMethod)
    : registrationId(registrationId),
      encryptedRegistrationKey(std::move(encryptedRegistrationKey)),
      categories(std::move(categories)),
      serialId(serialId),
      delta(delta),
      lastModifiedVersion(lastModifiedVersion),
      action(action),
      requestType(requestType),
      serialTotal(serialTotal),
      serialTag(serialTag),
      requestId(requestId),
      resultCode(resultCode),
      inviteMethod(inviteMethod) {
  checkArguments();
}

void ContactListUpdate::describe(FieldVisitor& field) {
  field(1, "registrationId", registrationId);
  field(2, "encryptedRegistrationKey", encryptedRegistrationKey, Secret);
  field(3, "categories", categories);
  field(4, "serialId", serialId);
  field(5, "delta", delta);
  field(6, "lastModifiedVersion", lastModifiedVersion);
  field(7, "action", action);
  field(8, "requestType", requestType);
  field(9, "serialTotal", serialTotal);
  field(10, "serialTag", serialTag);
  field(11, "requestId", requestId);
  field(12, "resultCode", resultCode);
  field(13, "inviteMethod", inviteMethod);
}

ContactListUpdateRequest::ContactListUpdateRequest(
    ContactListOperation::type requestType, std::int32_t requestId,
    std::optional<std::int64_t> registrationId, std::optional<std::string> encryptedRegistrationKey,
    std::optional<std::int32_t> lastModifiedVersion)
    : requestType(requestType),
      registrationId(registrationId),
      encryptedRegistrationKey(std::move(encryptedRegistrationKey)),
      lastModifiedVersion(lastModifiedVersion),
      requestId(requestId) {}

void ContactListUpdateRequest::describe(FieldVisitor& field) {
  field(1, "requestType", requestType);
  field(2, "registrationId", registrationId);
  field(3, "encryptedRegistrationKey", encryptedRegistrationKey, Secret);
  field(4, "lastModifiedVersion", lastModifiedVersion);
  field(5, "requestId", requestId);
}

ContactListUpdateResponse::ContactListUpdateResponse(ResultCode::type resultCode,
                                                     std::int32_t contactListVersion,
                                                     std::int32_t requestId)
    : resultCode(resultCode), contactListVersion(contactListVersion), requestId(requestId) {}

void ContactListUpdateResponse::describe(FieldVisitor& field) {
  field(1, "resultCode", resultCode);
  field(2, "contactListVersion", contactListVersion);
  field(4, "requestId", requestId);
}

UserProfile::UserProfile(std::optional<std::string> displayName,
                         std::optional<std::string> personalMessage,
                         std::optional<std::string> registrationPassword,
                         std::optional<std::string> displayImageContentType,
                         std::optional<std::string> displayImageContent,
                         std::optional<DisplayImageFlag::type> displayImageFlag,
                         std::optional<std::string> osVersion,
                         std::optional<std::string> clientBundle,
                         std::optional<std::string> cloudAvatarDeleteUrl,
                         List<CloudImage> cloudAvatarList)
    : displayName(std::move(displayName)),
      personalMessage(std::move(personalMessage)),
      registrationPassword(std::move(registrationPassword)),
      displayImageContentType(std::move(displayImageContentType)),
      displayImageContent(std::move(displayImageContent)),
      displayImageFlag(displayImageFlag),
      osVersion(std::move(osVersion)),
      clientBundle(std::move(clientBundle)),
      cloudAvatarDeleteUrl(std::move(cloudAvatarDeleteUrl)),
      cloudAvatarList(std::move(cloudAvatarList)) {
  checkArguments();
}

void UserProfile::describe(FieldVisitor& field) {
  field(1, "displayName", displayName);
  field(2, "personalMessage", personalMessage);
  field(3, "registrationPassword", registrationPassword, Secret);
  field(4, "displayImageContentType", displayImageContentType);
  field(5, "displayImageContent", displayImageContent, Bytes);
  field(8, "displayImageFlag", displayImageFlag);
  field(9, "osVersion", osVersion);
  field(10, "clientBundle", clientBundle);
  field(11, "cloudAvatarDeleteUrl", cloudAvatarDeleteUrl);
  field(12, "cloudAvatarList", cloudAvatarList);
}

UserProfileRequest::UserProfileRequest(std::int64_t registrationId,
                                       std::string encryptedRegistrationKey, std::int32_t fields,
                                       UpdateAction::type action, std::int32_t requestId,
                                       std::int32_t clientCapabilities,
                                       std::unique_ptr<UserProfile> profile,
                                       std::unique_ptr<PluginInfo> pluginInfo)
    : pluginInfo(std::move(pluginInfo)),
      registrationId(registrationId),
      encryptedRegistrationKey(std::move(encryptedRegistrationKey)),
      fields(fields),
      action(action),
      profile(std::move(profile)),
      requestId(requestId),
      clientCapabilities(clientCapabilities) {}

void UserProfileRequest::describe(FieldVisitor& field) {
  field(127, "pluginInfo", pluginInfo);
  field(1, "registrationId", registrationId);
  field(2, "encryptedRegistrationKey", encryptedRegistrationKey, Secret);
  field(3, "fields", fields);
  field(4, "action", action);
  field(5, "profile", profile);
  field(6, "requestId", requestId);
  field(7, "clientCapabilities", clientCapabilities);
}

UserProfileResponse::UserProfileResponse(ResultCode::type resultCode, std::int32_t fields,
                                         UpdateAction::type action, std::int32_t requestId,
                                         std::unique_ptr<UserProfile> profile,
                                         std::unique_ptr<PluginInfo> pluginInfo)
    : pluginInfo(std::move(pluginInfo)),
      resultCode(resultCode),
      fields(fields),
      action(action),
      profile(std::move(profile)),
      requestId(requestId) {}

void UserProfileResponse::describe(FieldVisitor& field) {
  field(127, "pluginInfo", pluginInfo);
  field(1, "resultCode", resultCode);
  field(2, "fields", fields);
  field(3, "action", action);
  field(4, "profile", profile);
  field(5, "requestId", requestId);
}

}  // namespace yul::yul_im
