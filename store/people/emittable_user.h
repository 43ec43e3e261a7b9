#pragma once

#include "store/people/contact.h"
#include "store/profile/profile.h"

namespace kmx::kmxds {
class MessageSender;
}

namespace kmx::data {

// A user as the user interface sees him: the element "user", with the members that are set.
struct EmittableUser {
  struct App {
    AppUri uri;
    std::string name;
  };
  struct Org {
    std::string orgId, firstName, lastName, email, department, title;
    bool readOnly = false;
  };

  explicit EmittableUser(UserUri uri) : uri(std::move(uri)) {}
  explicit EmittableUser(const User& user);  // whole
  EmittableUser(UserUri uri, const Contact::Changes& changes);
  explicit EmittableUser(const Profile::Changes& changes);

  // Tells the user interface of a change to a contact, or to the local user; nothing when no
  // visible member changed.
  static void emitContactChange(kmxds::MessageSender& sender, const UserUri& uri,
                                const Contact::Changes& changes,
                                const std::optional<std::string>& vanityPin = std::nullopt);
  static void emitProfileChange(kmxds::MessageSender& sender, const Profile& profile,
                                const Profile::Changes& changes);

  bool empty() const;  // nothing but the URI
  void toJson(JsonWriter& element) const;

  UserUri uri;
  std::optional<std::string> displayName;
  std::optional<std::string> nickname;
  std::optional<std::string> pin;
  std::optional<std::int64_t> regId;
  std::optional<std::string> ecoId;
  std::optional<std::string> vanityPin;
  std::optional<std::string> emailAddress;
  std::optional<std::int64_t> contactId;
  std::optional<std::int64_t> categoryId;
  std::optional<std::string> avatarHash;
  std::optional<std::string> personalMessage;
  std::optional<std::int64_t> personalMessageTimestamp;
  std::optional<AppUri> app;  // that set the personal message
  std::optional<std::string> nowPlayingMessage;
  std::optional<std::string> currentStatus;
  std::optional<bool> isBusy;
  std::optional<bool> showLocationTimezone;
  std::optional<std::string> location;
  std::optional<std::string> timezone;
  std::optional<bool> isProtected;
  std::optional<bool> isProtectionSupported;
  std::optional<bool> systemNotifications;
  std::optional<std::int64_t> lastConnectedTime;
  std::optional<protocol::ChannelInternalUri> channel;
  std::optional<Org> org;
  std::optional<std::vector<App>> apps;
};

}  // namespace kmx::data
