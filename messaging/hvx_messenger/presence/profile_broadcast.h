#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <string>
#include <variant>
#include <vector>

#include "messaging/hvx_messenger/hvx_messenger.h"
#include "ports/relay/untaken.h"
#include "protocol/enumerations.h"

namespace yul::pin {
class Pin;
}
namespace yul::yul_im {
struct PluginInfo;
struct RecipientAddress;
struct ServiceRequest;
}  // namespace yul::yul_im
namespace kmx::data {
struct Contact;
struct ProfileApp;
}  // namespace kmx::data

namespace kmx::core {

struct Media;

// Tells contacts what the local user shows of himself.
class ProfileBroadcast : public yul::Concern<HvxMessenger> {
 public:
  using Addresses = std::vector<yul::yul_im::RecipientAddress>;
  using Source = yul::yul_im::NotificationSource::type;

  // A profile as it is sent. Absent members are cleared at the receivers.
  struct Profile {
    std::string personalMessage = {};
    std::optional<std::int64_t> pcid = {};
    std::string status = {};
    bool isBusy = false;
    std::optional<std::string> countryCode = {};
    std::optional<std::string> timezone = {};
    std::optional<std::string> vanityPin = {};
    std::optional<std::string> feedId = {};
  };

  using Concern::Concern;

  Profile ownProfile() const;  // as it is now

  // To all contacts.
  void broadcastProfileUpdate(Source source) const;
  void broadcastCapabilities() const;
  void sendMediaUpdate(const std::optional<Media>& media);  // none: playing has stopped

  // To some.
  void makeProfileNotification(const Addresses& to, Source source, const Profile& profile) const;
  void sendChangeInfo(const Addresses& to, const std::optional<std::string>& feedId = {}) const;
  void sendAvatarNotification(const Addresses& to) const;
  // Asks those who have a PIN what they show of themselves.
  void sendNewContactNotifications(const std::vector<data::Contact>& contacts) const;
  void sendPlatformNotification(const std::vector<data::ProfileApp>& apps, const Addresses& to,
                                std::uint32_t state, const std::optional<std::string>& ecoId,
                                bool removed) const;
  void sendProfileApps(const yul::yul_im::RecipientAddress& to, std::uint32_t flags) const;

  void onDeliveryInfo(const yul::hvx::DeliveryInfo& info) { changes_.onDeliveryInfo(info); }
  void repeatChanges() const;  // as the profile is now

  void receiveServiceRequest(const EnvelopeIn& envelope, const yul::yul_im::ServiceRequest& message,
                             const yul::pin::Pin& from);

 private:
  void prv_sendPresence(const Addresses& to, Source source) const;

  mutable yul::hvx::Untaken<std::monostate> changes_;  // by the user
};

// How messages name an application of the local user's. They differ in the form of its ppid.
std::unique_ptr<yul::yul_im::PluginInfo> pluginInfoOf(const data::ProfileApp& app,
                                                      std::optional<std::string> ppid,
                                                      std::optional<std::int32_t> platformVersion);

}  // namespace kmx::core
