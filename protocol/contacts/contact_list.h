/*
 * Models the messages that keep a contact list and a user profile in step with the server.
 * Contacts sit in categories, and a list of categories travels inside ContactListUpdate;
 * UserProfile travels in the same way inside its request and its response. The nested parts derive
 * from Structure with a name, while whole messages derive from CodedServer with their own class
 * and a Message code. Each type is made either from field values or from a byte range through
 * read(), and lists its fields in a private describe().
 */
#pragma once

#include "protocol/contacts/contact_messages.h"
#include "protocol/contacts/plugin_info.h"
#include "protocol/enumerations.h"
#include "protocol/tle.h"

namespace yul::yul_im {

// A contact in the list that the server keeps.
struct Contact final : Structure<"Contact"> {
  std::optional<std::string> displayName;
  std::optional<std::string> nickName;
  // One string despite the plural name, unlike ChangeInfoBlob::pins, which is a vector. It is the
  // one field of a contact that has no absent state.
  std::string pins;
  std::optional<std::string> registrationPassword;
  std::optional<std::int64_t> registrationId;
  std::optional<ClientVersion::type> clientVersion;
  std::optional<std::int64_t> oldRegistrationId;
  std::optional<std::string> encryptedEncryptionKey;

  // pins, the required value, comes before the optional ones, so the argument order is not the
  // field order. displayName and nickName have the same type and stand side by side: swapping them
  // still compiles.
  Contact(std::string pins, std::optional<std::string> displayName,
          std::optional<std::string> nickName, std::optional<std::string> registrationPassword,
          std::optional<std::int64_t> registrationId,
          std::optional<ClientVersion::type> clientVersion,
          std::optional<std::int64_t> oldRegistrationId,
          std::optional<std::string> encryptedEncryptionKey);
  // Calls read() in this class's own constructor body, where the members exist and a virtual call
  // reaches this class's describe(); in a base constructor neither would hold. pos is a reference,
  // so read() can move the caller's cursor past this contact.
  Contact(const std::uint8_t*& pos, const std::uint8_t* end) { read(pos, end); }

 private:
  // Private here, yet still reachable through the base class, because access is checked against
  // the type through which a virtual call is made.
  void describe(FieldVisitor& field) override;
};

// A named group with its own contacts, the middle level between ContactListUpdate and Contact.
struct Category final : Structure<"Category"> {
  struct Type {
    // The values start at 1, so a zero is none of the three.
    YUL_IM_VALUES(std::int32_t, Default = 1, Personal = 2, Work = 3);
  };

  std::int32_t id;
  std::string name;
  Type::type type;
  List<Contact> contacts;

  Category(std::int32_t id, std::string name, Type::type type, List<Contact> contacts);
  // Before read() runs, name is empty but id and type hold no defined value, so nothing may look
  // at them earlier.
  Category(const std::uint8_t*& pos, const std::uint8_t* end) { read(pos, end); }

 private:
  void describe(FieldVisitor& field) override;
};

// Changes of the contact list, both ways; a long list comes as a series.
struct ContactListUpdate final : CodedServer<ContactListUpdate, Message::ContactListUpdate> {
  std::optional<std::int64_t> registrationId;
  std::optional<std::string> encryptedRegistrationKey;
  List<Category> categories;
  // serialId, serialTotal and serialTag serve the series of a long list. Each is optional by
  // itself, so code that joins the parts has to test the ones it uses.
  std::optional<std::int32_t> serialId;
  // Has three states. "if (delta)" asks only whether a value is present and is true even for a
  // stored false; "delta && *delta" tests both.
  std::optional<bool> delta;
  std::optional<std::int32_t> lastModifiedVersion;
  std::optional<UpdateAction::type> action;
  std::optional<ContactListOperation::type> requestType;
  std::optional<std::int32_t> serialTotal;
  std::optional<std::int32_t> serialTag;
  std::int32_t requestId;
  std::optional<ResultCode::type> resultCode;
  std::optional<InviteMethod::type> inviteMethod;

  // requestId leads as the required value. Take care with the order of the rest: a plain integer
  // converts to optional<bool> and a bool to optional<int32_t>, so even serialId and delta can
  // change places unnoticed.
  ContactListUpdate(std::int32_t requestId, std::optional<std::int64_t> registrationId,
                    std::optional<std::string> encryptedRegistrationKey, List<Category> categories,
                    std::optional<std::int32_t> serialId, std::optional<bool> delta,
                    std::optional<std::int32_t> lastModifiedVersion,
                    std::optional<UpdateAction::type> action,
                    std::optional<ContactListOperation::type> requestType,
                    std::optional<std::int32_t> serialTotal, std::optional<std::int32_t> serialTag,
                    std::optional<ResultCode::type> resultCode,
                    std::optional<InviteMethod::type> inviteMethod);
  ContactListUpdate(const std::uint8_t*& pos, const std::uint8_t* end) { read(pos, end); }

 private:
  void describe(FieldVisitor& field) override;
};

// Names its operation in requestType, which is required here although ContactListUpdate may leave
// it out.
struct ContactListUpdateRequest final
    : CodedServer<ContactListUpdateRequest, Message::ContactListUpdateRequest> {
  ContactListOperation::type requestType;
  std::optional<std::int64_t> registrationId;
  std::optional<std::string> encryptedRegistrationKey;
  std::optional<std::int32_t> lastModifiedVersion;
  std::int32_t requestId;

  ContactListUpdateRequest(ContactListOperation::type requestType, std::int32_t requestId,
                           std::optional<std::int64_t> registrationId,
                           std::optional<std::string> encryptedRegistrationKey,
                           std::optional<std::int32_t> lastModifiedVersion);
  ContactListUpdateRequest(const std::uint8_t*& pos, const std::uint8_t* end) { read(pos, end); }

 private:
  void describe(FieldVisitor& field) override;
};

// Answers with a result and a version only; the contacts themselves travel in ContactListUpdate.
struct ContactListUpdateResponse final
    : CodedServer<ContactListUpdateResponse, Message::ContactListUpdateResponse> {
  ResultCode::type resultCode;
  std::int32_t contactListVersion;
  std::int32_t requestId;

  // contactListVersion and requestId are neighbours of the same integer type, so the compiler
  // can't notice a swap.
  ContactListUpdateResponse(ResultCode::type resultCode, std::int32_t contactListVersion,
                            std::int32_t requestId);
  ContactListUpdateResponse(const std::uint8_t*& pos, const std::uint8_t* end) { read(pos, end); }

 private:
  void describe(FieldVisitor& field) override;
};

// Holds the profile values for both profile messages. The single values are all optional, so a
// profile can hold just some of them, such as personalMessage alone.
struct UserProfile final : Structure<"UserProfile"> {
  std::optional<std::string> displayName;
  std::optional<std::string> personalMessage;
  std::optional<std::string> registrationPassword;
  std::optional<std::string> displayImageContentType;
  std::optional<std::string> displayImageContent;
  std::optional<DisplayImageFlag::type> displayImageFlag;
  std::optional<std::string> osVersion;
  std::optional<std::string> clientBundle;
  std::optional<std::string> cloudAvatarDeleteUrl;
  // Can be empty but has no separate absent state, unlike the optional fields.
  List<CloudImage> cloudAvatarList;

  // Follows the field order. The first five arguments share one type, so only their position tells
  // them apart.
  UserProfile(std::optional<std::string> displayName, std::optional<std::string> personalMessage,
              std::optional<std::string> registrationPassword,
              std::optional<std::string> displayImageContentType,
              std::optional<std::string> displayImageContent,
              std::optional<DisplayImageFlag::type> displayImageFlag,
              std::optional<std::string> osVersion, std::optional<std::string> clientBundle,
              std::optional<std::string> cloudAvatarDeleteUrl, List<CloudImage> cloudAvatarList);
  UserProfile(const std::uint8_t*& pos, const std::uint8_t* end) { read(pos, end); }

 private:
  void describe(FieldVisitor& field) override;
};

// Gets or changes the profile that the server keeps. Shares its type code with the response.
struct UserProfileRequest final : CodedServer<UserProfileRequest, Message::UserProfileRequest> {
  struct Fields {
    // Each value is a single bit, so several fit in one integer: DisplayName with Avatar is 1 | 8
    // = 9, and 34 splits into PersonalMessage (2) and OsVersion (32). Bit 16 has no name here, and
    // all six together give 111.
    YUL_IM_VALUES(std::int32_t, DisplayName = 1, PersonalMessage = 2, RegistrationPassword = 4,
                  Avatar = 8, OsVersion = 32, ClientBundle = 64);
  };

  std::unique_ptr<PluginInfo> pluginInfo;
  std::int64_t registrationId;
  std::string encryptedRegistrationKey;
  // A plain integer and not Fields::type, because a combination such as 9 is none of the named
  // values.
  std::int32_t fields;  // Fields bits
  UpdateAction::type action;
  // Owned by the request and possibly null, so test it before use. The unique ownership also means
  // that a request can't be copied.
  std::unique_ptr<UserProfile> profile;
  std::int32_t requestId;
  std::int32_t clientCapabilities;  // Capabilities bits

  // fields and action are followed by two more integers, requestId and clientCapabilities;
  // swapping those two would turn an id into capability bits without an error.
  UserProfileRequest(std::int64_t registrationId, std::string encryptedRegistrationKey,
                     std::int32_t fields, UpdateAction::type action, std::int32_t requestId,
                     std::int32_t clientCapabilities, std::unique_ptr<UserProfile> profile,
                     std::unique_ptr<PluginInfo> pluginInfo);
  UserProfileRequest(const std::uint8_t*& pos, const std::uint8_t* end) { read(pos, end); }

  // Gives the class name directly, since the shared type code can't tell the request from the
  // response. The view points to a string literal, so it stays valid after the message is gone.
  std::string_view name() const override { return "UserProfileRequest"; }

 private:
  void describe(FieldVisitor& field) override;
};

// Has the mask, action and requestId of a request and adds a result, but no registration data or
// capabilities. It keeps the inherited name(), while the request overrides it.
struct UserProfileResponse final : CodedServer<UserProfileResponse, Message::UserProfileResponse> {
  std::unique_ptr<PluginInfo> pluginInfo;
  ResultCode::type resultCode;
  std::int32_t fields;  // UserProfileRequest::Fields bits
  UpdateAction::type action;
  std::unique_ptr<UserProfile> profile;
  std::int32_t requestId;

  UserProfileResponse(ResultCode::type resultCode, std::int32_t fields, UpdateAction::type action,
                      std::int32_t requestId, std::unique_ptr<UserProfile> profile,
                      std::unique_ptr<PluginInfo> pluginInfo);
  UserProfileResponse(const std::uint8_t*& pos, const std::uint8_t* end) { read(pos, end); }

 private:
  void describe(FieldVisitor& field) override;
};

}  // namespace yul::yul_im
