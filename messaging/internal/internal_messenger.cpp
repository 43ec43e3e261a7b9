#include "messaging/internal/internal_messenger.h"

#include "host/platform_publisher.h"
#include "runtime/unbuilt.h"

namespace kmx::core {

InternalMessenger::InternalMessenger(marlow::PlatformPublisher& publisher,
                                     ConversationManager& conversations,
                                     ProtectionManager& protection)
    : sender_("internal",
              [&publisher](const std::string& json, const std::string& component) {
                using Message = marlow::PlatformPublisher::Message;
                publisher.write(std::make_unique<Message>(publisher, component, "internal", json));
              }),
      conversations_(conversations),
      protection_(protection) {}

void InternalMessenger::receive(const std::string&, const std::string&) {
  yul::unbuilt("kmx::core::InternalMessenger::receive", conversations_, protection_);
}

void InternalMessenger::sendPolicies(const std::string&, const std::string&) {
  yul::unbuilt("kmx::core::InternalMessenger::sendPolicies");
}

}  // namespace kmx::core
