#pragma once

#include <cstdint>
#include <optional>

#include "store/profile/states.h"

namespace kmx::data {
class Profile;
}
namespace kmx::db {
class MasterDb;
}
namespace kmx::kmxds {
class MessageSender;
}
namespace kmx::core {
class BusClient;
}

namespace kmx::channels {

class ChannelMessenger;
class ChannelsClient;

// Channels are for users who have told their date of birth and are old enough.
class AgeManager {
 public:
  struct Neighbours {
    db::MasterDb& db;
    kmx::data::Profile& profile;
    kmxds::MessageSender& ui;
    core::BusClient& bus;
    ChannelsClient& client;
    ChannelMessenger& channels;
  };

  explicit AgeManager(Neighbours neighbours);
  AgeManager(const AgeManager&) = delete;
  AgeManager& operator=(const AgeManager&) = delete;

  void setDateOfBirth(std::int64_t seconds);  // as the user has entered it
  void evaluateChannelsState();               // the profile has changed
  // What the profile service has of it.
  void onProfileSync(std::optional<std::int64_t> dateOfBirth,
                     kmx::data::BusProfileState::type state);

 private:
  struct Error {
    YUL_IM_VALUES(std::int32_t, GeneralFailure, AgeVerificationFailure);
  };
  using Validation = kmx::data::DateOfBirthValidationState;
  struct States {
    Validation::type validation;
    kmx::data::ChannelsState::type channels;
  };

  void prv_accept(std::int64_t dateOfBirth);
  void prv_refuse(std::uint32_t ageLimit);
  States prv_statesOfProfile(States current) const;
  void prv_sendValidationState(Validation::type state) const;
  void prv_sendError(Error::type error, std::optional<std::uint32_t> ageLimit = {}) const;

  const Neighbours core_;
};

}  // namespace kmx::channels
