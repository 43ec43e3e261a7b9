#pragma once

#include <functional>
#include <memory>

#include "runtime/version/version.h"
#include "store/people/user.h"
#include "store/profile/states.h"

namespace kmx::data {

class ServerRequestsState;
class StickerState;
struct EmittableUser;

// What is stored of the local user: as values, and as a change set of optional members.
template <template <class> class Member>
struct ProfileColumns {
  // Identities and name, which stand in the row of user 0.
  Member<std::optional<Pin>> storedPin{};  // the PIN that is registered
  Member<std::optional<std::int64_t>> registrationId{};
  Member<std::optional<std::string>> ecoId{};
  Member<std::optional<std::string>> email{};
  Member<std::optional<std::string>> vanityPin{};
  Member<std::string> displayName{};

  // Account and set-up.
  Member<std::string> guid{};  // the relay service's address
  Member<std::string> suid{};  // the server's, empty while there is none
  Member<bool> isRegistered{};
  Member<bool> isProfileSetup{};
  Member<bool> userInitiatedSetup{};
  Member<bool> isDisabled{};
  Member<bool> isBlocked{};  // by the administrator
  Member<bool> qaidAuthorized{};
  Member<std::string> encryptedRegistrationKey{};
  Member<std::string> keyNegoEncryptionKey{};
  Member<std::string> registrationPassword{};
  Member<std::uint32_t> contactListVersion{};
  Member<std::int64_t> clientStatusTimestamp{};
  Member<std::int64_t> appInstanceId{};
  Member<std::uint32_t> clientCapabilities{};
  Member<std::string> osVersion{};
  Member<std::string> clientBundle{};

  // What the server knows.
  Member<ServerValueState::type> isDisplayNameSynced{};
  Member<ServerValueState::type> isPersonalMessageSynced{};
  Member<ServerValueState::type> isRegistrationPasswordSynced{};
  Member<ServerValueState::type> isOsVersionSynced{};
  Member<ServerValueState::type> isClientBundleSynced{};
  Member<bool> isClientCapabilitiesSynced{};

  // What contacts see.
  Member<std::string> personalMessage{};
  Member<std::optional<std::int64_t>> personalMessageAppId{};  // a pcid
  Member<std::int64_t> personalMessageTimestamp{};
  Member<std::optional<std::int64_t>> statusId{};
  Member<bool> showLocationTimezone{};
  Member<std::string> location{};  // a country code
  Member<std::string> timezone{};
  Member<std::string> locale{};
  Member<std::optional<std::uint32_t>> messageExpiry{};  // seconds

  Member<std::string> avatarHash{};
  Member<std::string> avatarType{};
  Member<AvatarState::type> avatarState{};
  Member<std::string> avatarData{};
  Member<std::string> avatarUrl{};
  Member<std::optional<std::string>> avatarUploadUrl{};
  Member<std::optional<std::string>> avatarUploadMethod{};
  Member<std::optional<std::string>> avatarUploadHeaders{};
  Member<std::optional<std::string>> avatarDeleteUrl{};
  Member<std::optional<std::string>> avatarDeleteMethod{};
  Member<std::optional<std::string>> avatarDeleteHeaders{};

  Member<ChannelsState::type> channelsState{};
  Member<BusProfileState::type> busProfileState{};
  Member<std::optional<std::int64_t>> dateOfBirth{};  // seconds; only the day is kept
  Member<bool> isLocationReportingEnabled{};

  // While an account moves here.
  Member<std::optional<std::int64_t>> migrationRegistrationId{};
  Member<std::string> migrationEncryptedRegistrationKey{};
  Member<std::optional<std::string>> migrationPin{};
  Member<std::string> migrationEmailAddress{};
  Member<std::string> migrationEmailSubject{};
  Member<std::string> migrationEmailBody{};
  Member<std::string> migrationEmailAuthToken{};
  Member<std::string> migrationPersonalMessage{};
  Member<std::string> restoreFile{};

  // Never stored.
  Member<std::string> nowPlayingMessage{};
};

namespace detail {
template <class T>
using Plain = T;
}

// The local user's profile. Read what is stored as profile->displayName; write it with update().
class Profile {
 public:
  using Values = ProfileColumns<detail::Plain>;

  struct Changes : ProfileColumns<std::optional> {
    void setDisplayName(const std::string& name, const Pin& fallback);  // cleaned
    void setPersonalMessage(const std::string& text, std::optional<std::int64_t> pcid,
                            std::int64_t time);  // its first 160 characters
    void addCapabilities(std::uint32_t bits);
    void removeCapabilities(std::uint32_t bits);

    std::uint32_t addedCapabilities = 0;
    std::uint32_t removedCapabilities = 0;
    // An account's registration: one with another password than the stored wipes the data.
    bool isRegistrationResult = false;
  };

  // What the host knows and does for the profile.
  struct Host {
    std::string pin;                 // stored at the last start
    std::vector<std::string> guids;  // of relay services, at least one
    std::string deviceModel = {};
    std::string osVersion = {};
    yul::version::Version appVersion = {};
    std::function<bool()> mayWipe = {};
    std::function<void()> stop = {};
    std::function<void()> onWiped = {};
    std::vector<std::string> directories = {};  // a wipe deletes them
    std::function<void(const Profile&)> onChange = {};
    std::uint32_t clientCapabilities = 0;
    std::string whitelabelId = {};
  };

  Profile(MasterDb& db, ServerRequestsState& requests, std::uint32_t ratingDelay, Host host);
  ~Profile();
  Profile(const Profile&) = delete;
  Profile& operator=(const Profile&) = delete;

  const Values* operator->() const { return &values_; }

  // Stores what the change set holds, then takes it over and calls the host's onChange. False when
  // it couldn't be stored: nothing has changed then.
  bool update(const Changes& changes);

  SyncState::type setupState() const;
  QaidState::type qaidState() const;
  bool isContactListSetUp() const;
  bool areChannelsAllowed() const;
  bool isWhitelabel() const { return !host_.whitelabelId.empty(); }

  const Pin& pin() const { return pin_; }  // the device's; yul::pin::nullPin while there is none
  // False when it couldn't be stored, or when another PIN was there: that wipes all data.
  bool setLocalPin(const Pin& pin);
  bool setBlocked(bool blocked);  // takes effect even when it can't be stored
  bool reset();                   // starts the set-up anew
  bool resetServer();             // forgets the server's address and registers again
  void wipeData();                // keys, database and files; the core restarts empty

  // The changed local user; none when it couldn't be stored.
  std::optional<User> assignVanityPin(const std::string& vanityPin);
  std::optional<User> clearVanityPin();

  const std::string& currentStatus() const { return currentStatus_; }
  bool isBusy() const { return isBusy_; }
  void refreshStatus();  // reads them again

  const std::string& relayServiceAddress() const;
  const std::string& serverAddress() const { return values_.suid; }
  yul::yul_im::RecipientAddress localAddress() const;
  const std::string& countryCode() const { return values_.location; }
  const std::string& deviceName() const { return host_.deviceModel; }
  const std::string& osVersion() const { return host_.osVersion; }
  const yul::version::Version& appVersion() const { return host_.appVersion; }
  const std::string& whitelabelId() const { return host_.whitelabelId; }
  const std::string& userAgent() const { return userAgent_; }
  std::uint32_t clientVersion() const { return 2560; }  // of the protocol
  std::int64_t platformVersion() const { return 0; }
  std::uint32_t ratingDelay() const { return ratingDelay_; }
  // Encrypts the keys of contacts; empty without an eco id.
  std::string contactEncryptionKey() const;

  StickerState& stickerState();

  // Global elements of the user interface, and the profile's part of the local user's.
  void writeSetupStateJson(JsonWriter& element) const;
  void writeQaidStateJson(JsonWriter& element) const;
  void writeChannelsStateJson(JsonWriter& element) const;
  void emitProfileApps(EmittableUser& user) const;

 private:
  void prv_load();
  void prv_noticeHost();
  void prv_store(Changes changes);

  MasterDb& db_;
  ServerRequestsState& requests_;
  const std::uint32_t ratingDelay_;
  const Host host_;
  Pin pin_;
  Values values_;
  std::string currentStatus_;
  bool isBusy_ = false;
  std::string userAgent_;
  std::unique_ptr<StickerState> stickerState_;
};

}  // namespace kmx::data
