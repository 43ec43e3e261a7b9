#pragma once

#include <string>

namespace kmx::data {
class Profile;
class ServerRequestsState;
}  // namespace kmx::data
namespace kmx::db {
class MasterDb;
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
  const Neighbours core_;
};

}  // namespace kmx::core
