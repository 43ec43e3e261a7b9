#pragma once

#include <string>
#include <string_view>
#include <unordered_map>

#include "messaging/protection/secondary_keys.h"
#include "ports/ui/message_sender.h"
#include "store/record.h"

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
  using Handler = void (InternalMessenger::*)(const data::JsonReader& body,
                                              const std::string& component);
  static const std::unordered_map<std::string_view, Handler> table;

  void prv_callEvent(const data::JsonReader& body, const std::string& component);
  void prv_textMessage(const data::JsonReader& body, const std::string& component);
  void prv_generateKey(const data::JsonReader& body, const std::string& component);
  void prv_decryptKey(const data::JsonReader& body, const std::string& component);
  void prv_answer(const char* answer, const data::JsonReader& request, const std::string& component,
                  SecondaryKeyResult::type result, std::string_view key,
                  std::string_view encryptedKey);

  kmxds::MessageSender sender_;  // delivers to components, by name
  ConversationManager& conversations_;
  ProtectionManager& protection_;
};

}  // namespace kmx::core
