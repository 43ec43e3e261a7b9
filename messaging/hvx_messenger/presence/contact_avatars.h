#pragma once

#include <optional>
#include <string>

#include "messaging/hvx_messenger/hvx_messenger.h"

namespace yul::yul_im {
struct DisplayImageUpdate;
struct NotificationDataBlob;
}  // namespace yul::yul_im
namespace kmx::data {
class User;
}

namespace kmx::core {

// Learns of contacts' new avatars. Mostly there is only the news: then the avatar is marked, and
// the profile service's client fetches it.
class ContactAvatars : public yul::Concern<HvxMessenger> {
 public:
  using Concern::Concern;

  // Avatar or AvatarInCloud.
  void receive(const yul::yul_im::NotificationDataBlob& message, const data::User& from);
  // The image itself, from the server.
  void receiveDisplayImageUpdate(const EnvelopeIn& envelope,
                                 const yul::yul_im::DisplayImageUpdate& message,
                                 const yul::hvx::Endpoint& from);

 private:
  using Text = std::optional<std::string>;

  void prv_updateContactAvatar(const data::User& user, bool isFromUser, const Text& hash,
                               const Text& smallUrl = {}, const Text& largeUrl = {});
};

}  // namespace kmx::core
