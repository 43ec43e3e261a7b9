#pragma once

#include "ports/analytics/emitter.h"

namespace ZTL {
class ZTL;
}
namespace kmx::kmxds {
class MessageSender;
}

namespace kmx::ztl {

// Reports to the platform's analytics library.
class KmxZtlEmitter : public metrics::Emitter {
 public:
  explicit KmxZtlEmitter(ZTL::ZTL& library) : library_(library) {}

  void addPBoxItem(std::int64_t pcid, std::int32_t icon) override;
  void removePBoxItems(std::int64_t pcid, std::uint32_t count, const char* eventPath) override;
  void tpaRegister(std::int64_t pcid, const std::optional<std::string>& appId,
                   const std::string& appVersion, const std::string& appName,
                   const std::string& appVendor) override;
  void txInviteDownload(std::int64_t pcid, std::uint32_t count) override;
  void togglePBoxEnabled(std::int64_t pcid, bool enabled) override;
  void setImage(std::int64_t pcid, bool allowed) override;
  void setMessage(std::int64_t pcid, bool allowed) override;
  void setStatus(std::int64_t pcid, bool busy, bool allowed) override;
  void clickPBox(std::int64_t pcid, bool installed, const std::string& hashedId,
                 IdType::type idType) override;
  void clickPBoxItem(std::int64_t pcid, bool installed, const std::string& hashedId,
                     IdType::type idType, std::int32_t icon) override;
  void clickTpaTag(std::int64_t pcid, bool installed) override;
  void tpaApi(std::int64_t pcid, const std::string& apiType) override;
  void wipe(WipeReason::type reason) override;
  void contactAdded(const yul::pin::Pin& pin, const std::string& name,
                    const std::string& statusMessage,
                    const std::string& statusDescription) override;
  void message(MessageType::type type, const yul::pin::Pin& sender, const std::string& receiver,
               const std::string& text, const std::optional<std::string>& description,
               std::time_t time) override;
  void pictureSent(std::uint64_t rawSize, const std::string& sizeCategory, std::uint64_t sizeSent,
                   const std::string& fileExtension, bool multiPerson,
                   const char* eventPath) override;
  void messageRead(std::int32_t elapsedTime) override;
  void messageReplied(std::int32_t elapsedTime, std::uint32_t stack) override;
  void deliveryFailed(const std::string& messageId, const std::string& reason) override;
  void setUserName(const std::string& first, const std::string& last) override;

 private:
  ZTL::ZTL& library_;
};

// The core's emitter: it tells the user interface of failed deliveries, not the library.
class ZtlEmitter : public KmxZtlEmitter {
 public:
  ZtlEmitter(ZTL::ZTL& library, kmxds::MessageSender& sender)
      : KmxZtlEmitter(library), sender_(sender) {}

  void deliveryFailed(const std::string& messageId, const std::string& reason) override;

 private:
  kmxds::MessageSender& sender_;
};

}  // namespace kmx::ztl
