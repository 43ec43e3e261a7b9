#include "messaging/internal/internal_messenger.h"

#include <unordered_map>

#include "messaging/conversations/chats/chat_details.h"
#include "messaging/conversations/conversation_manager.h"
#include "messaging/conversations/texts/sending.h"
#include "messaging/protection/protection_manager.h"
#include "messaging/protection/secondary_keys.h"
#include "ports/device/platform_publisher.h"
#include "runtime/guarded.h"
#include "runtime/json/reader.h"
#include "runtime/json/writer.h"
#include "runtime/text/base64.h"

namespace kmx::core {

namespace base64 = yul::string::base64;
using base64::decode, base64::encode;

constexpr auto name = "kmx::core::InternalMessenger";

// Every request of a component, and what is done.
const std::unordered_map<std::string_view, InternalMessenger::Handler> InternalMessenger::table = {
    {"callEvent", &InternalMessenger::prv_callEvent},
    {"textMessage", &InternalMessenger::prv_textMessage},
    {"generateKeyRequest", &InternalMessenger::prv_generateKey},
    {"decryptKeyRequest", &InternalMessenger::prv_decryptKey},
};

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

void InternalMessenger::receive(const std::string& json, const std::string& component) {
  try {
    const data::JsonReader message(json);
    if (!message.size()) {
      YUL_LOG(2) << name << ": Received empty JSON message: " << json;
      return;
    }
    const auto& [request, value] = *message.begin();
    const auto body = value.asObject();
    YUL_LOG(5) << name << ": Received from=" << component << ": \"" << request << '"';
    const auto entry = table.find(request);
    if (entry == table.end()) {
      YUL_LOG(2) << name << ": Ignoring unknown \"" << request << "\" message";
    } else {
      (this->*entry->second)(body, component);
    }
  } catch (const yul::fatal_error&) {
    throw;
  } catch (const yul::json::parser::exception& error) {
    YUL_LOG(2) << name << ": Error parsing JSON message: " << error.what()
               << "\nsize=" << json.size();
  } catch (const std::exception& error) {
    YUL_LOG(2) << name << ": " << error.what();
  }
}

void InternalMessenger::sendPolicies(const std::string& policies, const std::string& component) {
  std::string message;
  yul::json::Object(message).addRaw("setPolicies", policies);
  sender_.sendMessage(message, "setPolicies", component);
}

void InternalMessenger::prv_callEvent(const data::JsonReader& body, const std::string&) {
  using data::CallEvent;
  conversations_.details->addCallEvent(
      {.event = body.get("eventType").as<CallEvent::EventType::type>(),
       .type = body.get("callType").as<CallEvent::CallType::type>(),
       .isIncoming = body.get("incoming").asBool(),
       .isSecure = body.getOptionalBool("secure").value_or(false),
       .pin = body.get("pin").as<data::Pin>(),
       .message = body.get("message").asString(),
       .duration = body.getOptional<std::int32_t>("duration")});
}

void InternalMessenger::prv_textMessage(const data::JsonReader& body, const std::string&) {
  conversations_.sending->sendToPin(body.get("pin").as<data::Pin>(), body.get("text").asString());
}

// Encrypted keys begin with a byte that names their format.
void InternalMessenger::prv_generateKey(const data::JsonReader& body,
                                        const std::string& component) {
  const auto pin = body.get("pin").as<data::Pin>();
  const auto size = body.get("keySize").asUint32();
  YUL_LOG(5) << name << ": Asked to generate key of size=" << size << " for remotePin=" << pin
             << " cookie=" << body.getOptionalString("cookie").value_or("");
  std::string encrypted, key;
  const auto result = protection_.secondaryKeys->generateSecondaryKey(pin, size, encrypted, key);
  prv_answer("generateKeyResponse", body, component, result, key, '\0' + encrypted);
}

void InternalMessenger::prv_decryptKey(const data::JsonReader& body, const std::string& component) {
  const auto pin = body.get("pin").as<data::Pin>();
  YUL_LOG(5) << name << ": Asked to decrypt key for remotePin=" << pin
             << " cookie=" << body.getOptionalString("cookie").value_or("");
  std::string encrypted, key;
  auto result = SecondaryKeyResult::InvalidKey;
  if (!decode(base64::standard, encrypted, body.get("encryptedKey").asString())) {
    YUL_LOG(4) << name << ": Could not base64 decode encryptedKey";
  } else if (!encrypted.starts_with('\0')) {
    YUL_LOG(4) << name << ": Unknown encryptedKey format";
  } else {
    const auto bytes = std::string_view(encrypted).substr(1);
    result = protection_.secondaryKeys->decryptSecondaryKey(pin, bytes, key);
  }
  prv_answer("decryptKeyResponse", body, component, result, key, {});
}

void InternalMessenger::prv_answer(const char* answer, const data::JsonReader& request,
                                   const std::string& component, SecondaryKeyResult::type result,
                                   std::string_view key, std::string_view encryptedKey) {
  std::string message;
  {
    yul::json::Object outer(message);
    auto body = outer.addObject(answer);
    body.addOptional("cookie", request.getOptionalString("cookie"));
    body.add("result", data::nameOf(result));
    const auto addBytes = [&](const char* member, std::string_view bytes) {
      std::string text;
      encode(base64::standard, text, bytes);
      body.add(member, text);
    };
    if (result == SecondaryKeyResult::Success) {
      addBytes("key", key);
      if (!encryptedKey.empty()) addBytes("encryptedKey", encryptedKey);
    }
  }
  std::string logName = answer;
  if (result != SecondaryKeyResult::Success) (logName += '[').append(data::nameOf(result)) += ']';
  sender_.sendMessage(message, logName, component);
}

}  // namespace kmx::core
