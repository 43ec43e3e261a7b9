#pragma once

#include <string>

#include "ui_service/sending/message_sender.h"

namespace kmx::marlow {
class PlatformPublisher;
}

namespace kmx::core {

class ConversationManager;
class ProtectionManager;

// Talks with the other components of the device: a dialler reports its calls and gets keys, the
// transport gets policies.
class InternalMessenger {
 public:
  InternalMessenger(marlow::PlatformPublisher& publisher, ConversationManager& conversations,
                    ProtectionManager& protection);

  void receive(const std::string& json, const std::string& component);
  void sendPolicies(const std::string& policies, const std::string& component);

 private:
  kmxds::MessageSender sender_;  // delivers to components, by name
  ConversationManager& conversations_;
  ProtectionManager& protection_;
};

}  // namespace kmx::core
