#pragma once

#include <cstdint>

#include "messaging/hvx_messenger/account/setup_error.h"
#include "messaging/hvx_messenger/hvx_messenger.h"
#include "store/profile/profile.h"

namespace yul::yul_im {
struct UserProfile;
struct UserProfileResponse;
}  // namespace yul::yul_im

namespace kmx::core {

// The copy of the user's profile that the server keeps for his next device.
class ServerProfile : public yul::Concern<HvxMessenger> {
 public:
  using Concern::Concern;

  SetupFailure sendUserProfileGetRequest();
  void sendUserProfileUpdateRequest();  // with what the server hasn't confirmed, if anything

  void receiveUserProfileResponse(const EnvelopeIn& envelope,
                                  const yul::yul_im::UserProfileResponse& message,
                                  const yul::hvx::Endpoint& from);

 private:
  void prv_restore(const yul::yul_im::UserProfile* stored);
  bool prv_restoreAvatar(const yul::yul_im::UserProfile* stored, data::Profile::Changes& changes);
  void prv_confirm(std::int32_t fields);
  bool prv_store(const data::Profile::Changes& changes);

  std::uint32_t sentCapabilities_ = 0;  // in the update that is on its way
};

}  // namespace kmx::core
