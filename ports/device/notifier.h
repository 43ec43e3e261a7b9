#pragma once

#include <cstdint>
#include <string>

namespace kmx::system {

// Notifications that a platform shows while the application's own screens are closed. The base
// shows none: on Android the application sees to that itself.
class Notifier {
 public:
  virtual ~Notifier() = default;
  virtual void addInvitation(std::int64_t /*id*/, const std::string& /*text*/) {}
  virtual void removeInvitation(std::int64_t /*id*/) {}
  virtual void pingReceived() {}
  virtual void systemMessageReceived() {}
  virtual void privateChatRequested() {}
  virtual void privateChatAnswered() {}
  virtual void setupStateChanged() {}
  virtual void clearSystemNotifications() {}
};

}  // namespace kmx::system
