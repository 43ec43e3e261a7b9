#pragma once

#include <optional>
#include <string>

#include "store/profile/server_requests_state.h"

namespace kmx::data {
class Profile;
}
namespace kmx::kmxds {
class MessageSender;
}

namespace kmx::core {

class BusClient;
class HvxMessenger;
class UserManager;

// The PIN of the user's own choice, by which others can find him.
class VanityPinManager {
 public:
  struct Neighbours {
    db::MasterDb& db;
    data::Profile& profile;
    data::ServerRequestsState& dueRequests;
    kmxds::MessageSender& ui;
    BusClient& bus;
    UserManager& users;
    HvxMessenger& hvxMessenger;
  };

  explicit VanityPinManager(Neighbours neighbours);
  VanityPinManager(const VanityPinManager&) = delete;
  VanityPinManager& operator=(const VanityPinManager&) = delete;

  // Requests of the user interface.
  void setVanityPin(const std::string& vanityPin, const std::string& source);
  void resolveVanityPin(const std::string& vanityPin, const std::string& source);

  void refreshVanityPin();         // fetches it when that is due
  void requestVanityPinRefresh();  // it is due

 private:
  bool prv_assign(const std::string& vanityPin);
  void prv_restore(const std::optional<std::string>& vanityPin,
                   data::ServerRequestsState::Flag::Copy due);

  const Neighbours core_;
  std::optional<std::string> underWay_;  // the one that the service is asked for
};

}  // namespace kmx::core
