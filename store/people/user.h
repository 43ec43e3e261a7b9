#pragma once

#include <iosfwd>
#include <memory>

#include "store/record.h"
#include "store/sql.h"

namespace kmx::data {

class Profile;
struct CollateralChanges;
struct EmittableUser;

// Somebody the core knows: the local user, with id 0, or a peer, a contact or not. An identity
// (PIN, registration id, eco id, e-mail address, NFC cookie, channel) belongs to one user at a
// time; who gets it takes it from its holder.
class User {
 public:
  struct Fields {
    // Identities, looked up in this order.
    std::optional<std::int64_t> regId = {};
    std::optional<Pin> pin = {};
    std::optional<std::string> ecoId = {};
    std::optional<std::string> email = {};
    std::optional<std::int32_t> cookie = {};
    std::optional<std::int64_t> channelId = {};
    // Values.
    std::optional<std::string> displayName = {};
    std::optional<std::uint32_t> clientVersion = {};
    std::optional<std::optional<std::string>> orgId = {};
  };

  // What changed since the record was loaded.
  enum Change : std::uint32_t {
    PinChanged = 0x1,
    VanityPinChanged = 0x2,
    EcoIdChanged = 0x4,
    RegIdChanged = 0x8,
    ClientVersionChanged = 0x10,
    CapabilitiesChanged = 0x20,
    DisplayNameChanged = 0x40,
    NicknameChanged = 0x80,
    EmailChanged = 0x100,
    SystemNotificationsChanged = 0x200,
    OrgIdChanged = 0x400,
    ProtectionChanged = 0x800,
    ContactLoaded = 0x1000,
    LastConnectedTimeChanged = 0x2000,
    ProtectionSupportChanged = 0x4000,
    WholeElement = 0x8000,  // something was cleared: the interface needs the whole element
  };

  // What a contact tells about himself.
  struct Details {
    std::int64_t categoryId = 0;
    std::string avatarHash;
    std::string personalMessage;
    std::int64_t personalMessageTimestamp = 0;
    std::optional<std::int64_t> personalMessagePcid;
    std::string nowPlayingMessage;
    std::string currentStatus;
    bool isBusy = false;
    std::optional<std::string> location;
    std::optional<std::string> timezone;
  };

  User(MasterDb& db, std::int64_t userId);
  User(const ListRequest& request, const JsonReader& element);  // "uri"
  User(User&&) noexcept;
  User& operator=(User&&) noexcept;
  ~User();

  // The first identity that matches a user decides, but with a registration id nobody matches who
  // has another. Where none does, find throws not_found, and a new user gets them all.
  static User find(MasterDb& db, const Fields& fields);
  static User findOrCreate(MasterDb& db, const Fields& fields);
  // Whether the registration id belongs to somebody who isn't known by that PIN.
  static bool isElsewhere(MasterDb& db, std::int64_t regId, const Pin& pin);

  static bool loadMatching(const ListRequest& request, std::vector<User>& users);  // "regId"
  static void loadAll(MasterDb& db, std::vector<User>& users);  // without the local user
  static void loadContacts(MasterDb& db, std::vector<User>& users);

  void update(MasterDb& db, const Fields& fields);  // the values only, never an identity

  // These refuse the local user, whose identities the profile keeps.
  void assignPin(MasterDb& db, const Pin& pin);
  void assignRegId(MasterDb& db, std::int64_t regId);  // tells the server of a contact's new one
  void assignQaidEcoId(MasterDb& db, const std::string& ecoId);
  void assignEmail(MasterDb& db, const std::string& email);
  void assignCookie(MasterDb& db, std::int32_t cookie);
  void clearRegId(MasterDb& db);  // tells the server of a contact's

  void setVanityPin(MasterDb& db, const std::string& vanityPin);
  void clearVanityPin(MasterDb& db);
  void setChannelOwnerPin(MasterDb& db, const Pin& pin);  // for users with a channel identity
  void clearChannelOwnerPin(MasterDb& db);
  void setFlags(MasterDb& db, std::uint32_t capabilities, const Profile& profile);
  void setProtectionEnabled(MasterDb& db, bool enabled);
  void checkProtectionKeys(MasterDb& db, const Profile& profile);
  bool setLastConnectedTime(MasterDb& db, std::optional<std::int64_t> seconds);  // true: changed
  void loadContactFields(MasterDb& db);
  static bool applyChange(const ListRequest& request, const JsonReader& element);

  // Removes the user and the avatar files unless something refers to the user.
  bool removeIfUnreferenced(MasterDb& db);
  static std::optional<RemovedUser> removeIfUnreferenced(MasterDb& db, std::int64_t userId);
  static void removeAllUnreferenced(MasterDb& db);  // logs errors

  // Whether chats between the two can be protected, and without a passphrase of the user's.
  static bool isProtectionSupported(const User& user, const Profile& profile);
  static bool isProtectionSupported(const User& user, std::uint32_t ownCapabilities);
  static bool isAutoPassphraseSupported(const User& user, const Profile& profile);

  // Names of this user's keys in the key store.
  std::string signingKeyName() const;
  std::string encryptionKeyName() const;
  std::string sharedKeyName() const;

  yul::yul_im::RecipientAddress address() const;
  UserUri uri() const { return UserUri(id); }
  bool isContact() const { return contactId.has_value(); }
  void toJson(JsonWriter& element) const;

  // What else changed with this user.
  CollateralChanges& collateral();
  const CollateralChanges& collateral() const;

  std::int64_t id = 0;
  std::optional<std::int64_t> regId;
  std::optional<Pin> pin;
  std::optional<std::string> ecoId;
  std::optional<std::string> email;
  std::optional<std::int32_t> cookie;
  std::optional<std::int64_t> channelId;
  std::optional<Pin> channelOwnerPin;
  std::optional<std::string> vanityPin;
  std::string displayName;
  std::string previousDisplayName;  // with DisplayNameChanged
  std::uint32_t clientVersion = 0;  // 0: unknown
  std::uint32_t capabilities = 0;
  bool protectionEnabled = false;
  std::optional<std::string> orgId;
  bool systemNotifications = true;
  std::optional<std::int64_t> lastConnectedTime;

  // Of a contact.
  std::optional<std::int64_t> contactId;
  std::string nickname;
  Details details;

  std::uint32_t changes = 0;  // bits of Change
  bool isNew = false;         // created by this lookup
  bool isRemoved = false;

 private:
  friend class Profile;

  User();
  void prv_read(db::Query& row);
  bool prv_find(MasterDb& db, const Fields& fields);
  template <class T>
  bool prv_assign(MasterDb& db, db::Sql column, std::optional<T> User::*member, const T& value,
                  Change bit);
  void prv_requireRemote(const char* identity) const;

  std::unique_ptr<CollateralChanges> collateral_;
};

std::ostream& operator<<(std::ostream& out, const User& user);

// Users that are known to have what the name says; making one of another throws db_error.
struct UserWithPin {
  explicit UserWithPin(User& user);
  User& user;
};
struct ContactWithPin {
  explicit ContactWithPin(User& user);
  User& user;
};

// The element that names a user by PIN.
struct PinToUser {
  PinToUser(Pin pin, UserUri user) : pin(std::move(pin)), user(std::move(user)) {}
  PinToUser(const ListRequest& request, const JsonReader& element);  // "pin"
  static bool loadAll(const ListRequest& request, std::vector<PinToUser>& entries);
  void toJson(JsonWriter& element) const;

  Pin pin;
  UserUri user;
};

// A display name as it is kept: without ':' and ',', at most 64 characters.
std::string stripDisplayName(const std::optional<std::string>& name);
std::string cleanDisplayName(const std::string& name, const Pin& fallback);  // the PIN, if empty

}  // namespace kmx::data
