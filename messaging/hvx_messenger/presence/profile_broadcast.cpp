#include "messaging/hvx_messenger/presence/profile_broadcast.h"

#include "runtime/unbuilt.h"

namespace kmx::core {

void ProfileBroadcast::broadcastProfileUpdate(Source) const {
  yul::unbuilt("kmx::core::ProfileBroadcast::broadcastProfileUpdate");
}

void ProfileBroadcast::broadcastCapabilities() const {
  yul::unbuilt("kmx::core::ProfileBroadcast::broadcastCapabilities");
}

void ProfileBroadcast::sendMediaUpdate(const std::optional<Media>&) {
  yul::unbuilt("kmx::core::ProfileBroadcast::sendMediaUpdate");
}

void ProfileBroadcast::sendProfile(const Addresses&, Source, const Profile&) const {
  yul::unbuilt("kmx::core::ProfileBroadcast::sendProfile");
}

void ProfileBroadcast::sendDisplayName(const Addresses&, const std::optional<std::string>&) const {
  yul::unbuilt("kmx::core::ProfileBroadcast::sendDisplayName");
}

void ProfileBroadcast::sendAvatarNotification(const Addresses&) const {
  yul::unbuilt("kmx::core::ProfileBroadcast::sendAvatarNotification");
}

void ProfileBroadcast::sendNewContactNotifications(const std::vector<data::Contact>&) const {
  yul::unbuilt("kmx::core::ProfileBroadcast::sendNewContactNotifications");
}

void ProfileBroadcast::sendPlatformNotification(const std::vector<data::ProfileApp>&,
                                                const Addresses&, std::uint32_t,
                                                const std::optional<std::string>&, bool) const {
  yul::unbuilt("kmx::core::ProfileBroadcast::sendPlatformNotification");
}

void ProfileBroadcast::sendProfileApps(const yul::yul_im::RecipientAddress&, std::uint32_t) const {
  yul::unbuilt("kmx::core::ProfileBroadcast::sendProfileApps");
}

void ProfileBroadcast::receiveServiceRequest(const EnvelopeIn&, const yul::yul_im::ServiceRequest&,
                                             const yul::pin::Pin&) {
  yul::unbuilt("kmx::core::ProfileBroadcast::receiveServiceRequest");
}

ProfileBroadcast::Profile ProfileBroadcast::ownProfile() const {
  yul::unbuilt("kmx::core::ProfileBroadcast::ownProfile");
}

}  // namespace kmx::core
