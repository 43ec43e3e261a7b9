#include "ports/analytics/ztl_emitter.h"

#include "ports/analytics/event.h"
#include "ports/ui/message_sender.h"
#include "runtime/json/writer.h"
#include "runtime/log/names.h"
#include "runtime/pin/pin.h"

namespace kmx::metrics {

std::ostream& operator<<(std::ostream& out, Emitter::IdType::type type) {
  using IdType = Emitter::IdType;
  return yul::log::printName(out, type, {{IdType::EcoId, "EcoId"}, {IdType::Pin, "Pin"}});
}

std::ostream& operator<<(std::ostream& out, Emitter::WipeReason::type reason) {
  return yul::log::printName(out, reason, {{Emitter::WipeReason::SetupFailed, "SetupFailed"}});
}

std::ostream& operator<<(std::ostream& out, Emitter::MessageType::type type) {
  using MessageType = Emitter::MessageType;
  return yul::log::printName(out, type,
                             {{MessageType::Text, "Text"},
                              {MessageType::ProtectedText, "ProtectedText"},
                              {MessageType::File, "File"},
                              {MessageType::ProtectedFile, "ProtectedFile"}});
}

}  // namespace kmx::metrics

namespace kmx::ztl {
namespace {

constexpr char logName[] = "kmx::ztl::KmxZtlEmitter";

// Fills and sends an event, if anybody wants to know of the use.
template <class Fill>
void sendUsage(ZTL::ZTL& library, const char* name, Fill fill) {
  if (!library.IsEnabled()) return;
  Event event(name);
  fill(event);
  if (!library.SendEvent(event.get())) {
    YUL_LOG(3) << logName << ": Can't emit ZTL event: " << event;
  }
}

// The same with a record that an organisation has to keep.
template <class Fill>
void sendRecord(ZTL::ZTL& library, const char* name, const char* appName, Fill fill) {
  if (!library.IsCorpLiableEnabled()) return;
  Event event(name, appName);
  event.Insert("Name.ID", "");
  fill(event);
  event.Insert("Server Log Date", "").Insert("Command", "").Insert("UID", "");
  event.Insert("Log Version", "1.0");
  if (!library.SendCorpLiable(event.get())) {
    YUL_LOG(3) << logName << ": Can't emit CorpLiable ZTL event: " << event;
  }
}

Event::Pii piiOf(metrics::Emitter::IdType::type type) {
  return type == metrics::Emitter::IdType::Pin ? Event::Pii::Pin : Event::Pii::EcoId;
}

}  // namespace

void KmxZtlEmitter::addPBoxItem(std::int64_t pcid, std::int32_t icon) {
  sendUsage(library_, "addPBoxItem",
            [&](Event& event) { event.Insert("pcid", pcid).Insert("icon", icon); });
}

void KmxZtlEmitter::removePBoxItems(std::int64_t pcid, std::uint32_t count, const char* eventPath) {
  sendUsage(library_, "removePBoxItems", [&](Event& event) {
    event.Insert("eventPath", eventPath).Insert("pcid", pcid).Insert("count", count);
  });
}

void KmxZtlEmitter::tpaRegister(std::int64_t pcid, const std::optional<std::string>& appId,
                                const std::string& appVersion, const std::string& appName,
                                const std::string& appVendor) {
  sendUsage(library_, "tpaRegister", [&](Event& event) {
    event.Insert("pcid", pcid);
    if (appId) event.Insert("appID", *appId);
    event.Insert("appVersion", appVersion).Insert("appName", appName);
    event.Insert("appVendor", appVendor);
  });
}

void KmxZtlEmitter::txInviteDownload(std::int64_t pcid, std::uint32_t count) {
  sendUsage(library_, "txInviteDownload",
            [&](Event& event) { event.Insert("pcid", pcid).Insert("count", count); });
}

void KmxZtlEmitter::togglePBoxEnabled(std::int64_t pcid, bool enabled) {
  sendUsage(library_, "togglePBoxEnabled",
            [&](Event& event) { event.Insert("pcid", pcid).Insert("enabled", enabled); });
}

void KmxZtlEmitter::setImage(std::int64_t pcid, bool allowed) {
  sendUsage(library_, "setImage",
            [&](Event& event) { event.Insert("pcid", pcid).Insert("allowed", allowed); });
}

void KmxZtlEmitter::setMessage(std::int64_t pcid, bool allowed) {
  sendUsage(library_, "setMessage",
            [&](Event& event) { event.Insert("pcid", pcid).Insert("allowed", allowed); });
}

void KmxZtlEmitter::setStatus(std::int64_t pcid, bool busy, bool allowed) {
  sendUsage(library_, "setStatus", [&](Event& event) {
    event.Insert("pcid", pcid).Insert("busy", busy).Insert("allowed", allowed);
  });
}

void KmxZtlEmitter::clickPBox(std::int64_t pcid, bool installed, const std::string& hashedId,
                              IdType::type idType) {
  sendUsage(library_, "clickPBox", [&](Event& event) {
    event.Insert("pcid", pcid).Insert("isInstalled", installed);
    event.Insert("hashedId", hashedId, piiOf(idType)).Insert("idType", idType);
  });
}

void KmxZtlEmitter::clickPBoxItem(std::int64_t pcid, bool installed, const std::string& hashedId,
                                  IdType::type idType, std::int32_t icon) {
  sendUsage(library_, "clickPBoxItem", [&](Event& event) {
    event.Insert("pcid", pcid).Insert("isInstalled", installed);
    event.Insert("hashedId", hashedId, piiOf(idType)).Insert("idType", idType);
    event.Insert("icon", icon);
  });
}

void KmxZtlEmitter::clickTpaTag(std::int64_t pcid, bool installed) {
  sendUsage(library_, "clickTpaTag",
            [&](Event& event) { event.Insert("pcid", pcid).Insert("isInstalled", installed); });
}

void KmxZtlEmitter::tpaApi(std::int64_t pcid, const std::string& apiType) {
  sendUsage(library_, "tpaApi",
            [&](Event& event) { event.Insert("pcid", pcid).Insert("apiType", apiType); });
}

void KmxZtlEmitter::wipe(WipeReason::type reason) {
  sendUsage(library_, "wipe", [&](Event& event) { event.Insert("reason", reason); });
}

void KmxZtlEmitter::contactAdded(const yul::pin::Pin& pin, const std::string& name,
                                 const std::string& statusMessage,
                                 const std::string& statusDescription) {
  sendRecord(library_, "contactAdded", "kmxcontact", [&](Event& event) {
    event.Insert("Id", pin).Insert("Name", name).Insert("Status Message", statusMessage);
    event.Insert("Status Description", statusDescription);
  });
}

void KmxZtlEmitter::message(MessageType::type type, const yul::pin::Pin& sender,
                            const std::string& receiver, const std::string& text,
                            const std::optional<std::string>& description, std::time_t time) {
  sendRecord(library_, "message", "kmxmessage", [&](Event& event) {
    event.Insert("Type", type).Insert("Sender", sender).Insert("Receiver", receiver);
    event.InsertTime("Time", time).Insert("Text", text);
    event.Insert("Description", description.value_or(""));
  });
}

void KmxZtlEmitter::pictureSent(std::uint64_t rawSize, const std::string& sizeCategory,
                                std::uint64_t sizeSent, const std::string& fileExtension,
                                bool multiPerson, const char* eventPath) {
  sendUsage(library_, "pictureSent", [&](Event& event) {
    event.Insert("eventPath", eventPath).Insert("rawSize", rawSize);
    event.Insert("sizeCategory", sizeCategory).Insert("sizeSent", sizeSent);
    event.Insert("type", multiPerson ? "multiPerson" : "1:1");
    event.Insert("fileExtension", fileExtension);
  });
}

void KmxZtlEmitter::messageRead(std::int32_t elapsedTime) {
  sendUsage(library_, "messageRead",
            [&](Event& event) { event.Insert("elapsedTime", elapsedTime); });
}

void KmxZtlEmitter::messageReplied(std::int32_t elapsedTime, std::uint32_t stack) {
  sendUsage(library_, "messageReplied",
            [&](Event& event) { event.Insert("elapsedTime", elapsedTime).Insert("stack", stack); });
}

void KmxZtlEmitter::deliveryFailed(const std::string& messageId, const std::string& reason) {
  sendUsage(library_, "deliveryFailed",
            [&](Event& event) { event.Insert("messageId", messageId).Insert("reason", reason); });
}

void KmxZtlEmitter::setUserName(const std::string& first, const std::string& last) {
  library_.SetUserName(first, last);
}

void ZtlEmitter::deliveryFailed(const std::string& messageId, const std::string& reason) {
  std::string json;
  yul::json::Object(json)
      .addObject("eventReport")
      .add("eventType", "deliveryFailure")
      .add("deliveryFailureMessageId", messageId)
      .add("deliveryFailureErrorMessage", reason);
  sender_.sendMessage(json, "Delivery failure", "");
}

}  // namespace kmx::ztl
