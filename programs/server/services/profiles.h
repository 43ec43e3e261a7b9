#pragma once

#include <set>

#include "programs/server/service.h"

namespace server {

// The profile service: what an account has beside its contacts, and who has which PIN.
class Profiles : public Service {
 public:
  struct Profile {
    std::optional<std::int64_t> dateOfBirth;  // milliseconds
    std::string vanityPin;
    std::set<std::int64_t> blocked;  // registration ids
    std::vector<std::string> stickerPacks;
  };

  explicit Profiles(Server& server);

  std::map<std::int64_t, Profile> profiles;  // by registration id

 private:
  Profile& prv_own(const Call& call);
  Reply prv_pins(const Call& call);
  Reply prv_blockList(const Call& call);
  Reply prv_block(const Call& call, const char* action);
  Reply prv_setVanityPin(const Call& call);
  Reply prv_resolveVanityPin(const Call& call);
  const Account* prv_holderOf(const std::string& vanityPin);

  std::uint64_t blockListVersion_ = 1;
};

}  // namespace server
