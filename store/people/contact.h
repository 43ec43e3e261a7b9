#pragma once

#include <set>

#include "store/people/user.h"
#include "store/profile/states.h"

namespace kmx::data {

struct Invitation;

// A user in the contact list, with what the user tells about himself.
struct Contact {
  struct Changes {
    explicit Changes(const ContactWithPin& contact);
    explicit Changes(const Contact& contact);

    std::int64_t contactId, userId;
    std::optional<std::string> personalMessage;
    std::optional<std::int64_t> personalMessagePcid;  // written with each personal message
    std::optional<std::int64_t> personalMessageTimestamp;
    std::optional<std::string> nowPlayingMessage;
    std::optional<std::int64_t> nowPlayingMessageStartupCount;
    std::optional<std::string> currentStatus;
    std::optional<bool> isStatusBusy;
    std::optional<std::uint32_t> platformVersion;
    std::optional<bool> isPlatformEnabled;
    std::optional<std::int64_t> categoryId;  // also moves the contact on the server
    std::optional<bool> isBlockedByUser;
    std::optional<bool> isUserBlocked;
    std::optional<std::optional<std::int64_t>> mediaUpdatesBlockedExpiry;
    std::optional<std::optional<std::int64_t>> sentMediaUpdatesBlockedExpiry;
    bool setsLocationAndTimezone = false;  // then both are written, null included
    std::optional<std::string> location;
    std::optional<std::string> timezone;
  };

  explicit Contact(MasterDb& db, const User& user);
  Contact(MasterDb& db, const UserUri& uri);
  static Contact byId(MasterDb& db, std::int64_t contactId);
  static Contact byRegistrationId(MasterDb& db, std::int64_t registrationId);
  static Contact byPin(MasterDb& db, const Pin& pin);

  // A contact that the server's list names, with the text that it has for his PIN: it finds who has
  // no registration id only by that, and a new one says that he has another device. The server
  // needn't hear of it.
  static Contact addOrUpdate(MasterDb& db, const User::Fields& fields, const std::string& serverPin,
                             const std::optional<std::string>& nickname,
                             const std::string& encryptedEncryptionKey,
                             const std::string& registrationPassword, std::int64_t categoryId);
  // The contact that an accepted invitation makes; queues it for the server.
  static Contact addOrUpdate(MasterDb& db, const Invitation& invitation, const Pin& pin,
                             const std::string& displayName,
                             std::optional<std::uint32_t> clientVersion,
                             std::optional<std::int64_t> regId,
                             const std::string& encryptedEncryptionKey,
                             const std::string& registrationPassword);

  struct RemoveOptions {
    bool ignore = false;            // refuse further invitations and messages
    bool queueRemove = false;       // on the server too
    bool recordCollateral = false;  // for the interface; else an unreferenced user goes at once
  };
  // Removes the contact with all that hangs on it, and answers its user.
  static User remove(MasterDb& db, Contact&& contact, const RemoveOptions& options);

  static bool update(MasterDb& db, const Changes& changes);
  static bool updatePersonalMessage(MasterDb& db, const Changes& changes) {
    return update(db, changes);
  }

  static bool setAvatar(MasterDb& db, std::int64_t contactId, const std::string& type,
                        const std::string& hash, const std::optional<std::string>& largeUrl);
  static bool markAvatarDirty(MasterDb& db, std::int64_t contactId, bool fromUser,
                              const std::optional<std::string>& smallUrl,
                              const std::optional<std::string>& largeUrl);

  // The contact's part of an exchange for the contact key.
  static bool setKeyExchangeRequest(MasterDb& db, std::int64_t contactId, std::uint32_t requestId,
                                    const std::string& privateKey);
  static bool loadKeyExchangeRequest(MasterDb& db, std::int64_t contactId,
                                     std::optional<std::uint32_t>& requestId,
                                     std::optional<std::string>& privateKey);
  static bool clearKeyExchangeRequest(MasterDb& db, std::int64_t contactId);

  // Both queue an update for the server.
  static bool setEncryptedEncryptionKey(MasterDb& db, std::int64_t contactId,
                                        const std::string& key);
  static bool setRegistrationPassword(MasterDb& db, std::int64_t contactId,
                                      const std::string& password);

  static bool hasNoPendingAdd(MasterDb& db, std::int64_t contactId);
  static bool isBlockedByUser(MasterDb& db, std::int64_t userId);
  static bool existsWithRegistrationId(MasterDb& db, std::int64_t registrationId);
  static bool existsWithEcoId(MasterDb& db, const std::string& ecoId);

  static bool loadAll(MasterDb& db, std::vector<Contact>& contacts);
  static bool loadAllUsers(MasterDb& db, std::vector<User>& users);
  static bool loadAllIds(MasterDb& db, std::set<std::int64_t>& contactIds);
  // Whose avatar has to be fetched, but for some registration ids.
  static bool loadDirtyAvatars(MasterDb& db, std::vector<Contact>& contacts, std::size_t limit,
                               const std::set<std::int64_t>& except);

  // Addresses of the contacts that have a PIN.
  static bool loadAddresses(MasterDb& db, std::vector<yul::yul_im::RecipientAddress>& addresses,
                            bool onlyNotMediaBlocked = false);
  static bool loadAddressesByClientVersion(MasterDb& db,
                                           std::vector<yul::yul_im::RecipientAddress>& addresses,
                                           std::uint32_t minimum,
                                           std::optional<std::uint32_t> maximum = std::nullopt);

  std::int64_t id = 0;
  User user;  // with what is shown of a contact, in its details
  std::optional<std::string> serverPin;
  std::string registrationPassword;
  std::string encryptedEncryptionKey;  // empty when there is none
  std::int64_t nowPlayingMessageStartupCount = 0;
  std::optional<std::uint32_t> platformVersion;
  bool isPlatformEnabled = true;
  bool blockedByUser = false;
  bool userBlocked = false;
  std::optional<std::int64_t> mediaUpdatesBlockedExpiry;
  std::optional<std::int64_t> sentMediaUpdatesBlockedExpiry;
  std::string avatarType;
  ContactAvatarState::type avatarState = {};
  std::optional<std::string> smallAvatarUrl;
  std::optional<std::string> largeAvatarUrl;
  bool isNew = false;

 private:
  struct Fields;

  explicit Contact(User&& user) : user(std::move(user)) {}
  void prv_load(MasterDb& db);
  static Contact prv_store(MasterDb& db, User&& user, const Fields& fields);
};

std::ostream& operator<<(std::ostream& out, const Contact& contact);

// Lists of contacts that are asked for by contact id and answered with the user's URI.
struct ContactUri {
  explicit ContactUri(UserUri uri) : uri(std::move(uri)) {}
  ContactUri(const ListRequest& request, const JsonReader& element);
  static bool loadAll(const ListRequest& request, std::vector<ContactUri>& contacts);
  void toJson(JsonWriter& element) const;

  UserUri uri;
};
struct PlatfromDisabledUser : ContactUri {  // contacts whose platform is off
  using ContactUri::ContactUri;
  PlatfromDisabledUser(const ListRequest& request, const JsonReader& element);
  static bool loadAll(const ListRequest& request, std::vector<PlatfromDisabledUser>& contacts);
};
struct SdkIgnoredUser : ContactUri {  // contacts that the user ignores in applications
  using ContactUri::ContactUri;
  SdkIgnoredUser(MasterDb& db, std::int64_t userId);  // ignores the user from now on
  SdkIgnoredUser(const ListRequest& request, const JsonReader& element);
  static bool loadAll(const ListRequest& request, std::vector<SdkIgnoredUser>& contacts);
};

}  // namespace kmx::data
