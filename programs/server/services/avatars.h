#pragma once

#include "programs/server/json.h"
#include "programs/server/service.h"

namespace server {

// The store of avatars, and the profile service's part in it: that one tells a user's contacts.
class Avatars : public Service {
 public:
  explicit Avatars(Server& server);

  std::map<std::string, std::string> pictures;  // by registration id

 private:
  std::string prv_urlOf(const std::string& registrationId) const;
  void prv_notify(const Json& notice, bool hasAvatar);

  std::uint32_t lastPacketId_ = 0x7a000000;  // far from those of the sender's own core
};

}  // namespace server
