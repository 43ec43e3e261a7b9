#pragma once

#include <cstdint>
#include <ctime>
#include <iosfwd>
#include <optional>
#include <string>

namespace yul::pin {
class Pin;
}

namespace kmx::metrics {

// What the core reports of its use: events for statistics and, where an organisation must keep
// them, records of contacts and messages. Each goes out only while somebody wants its kind.
// pcid is the catalogue id of a partner application.
class Emitter {
 public:
  struct IdType {
    enum type : std::uint32_t { EcoId, Pin };
  };
  struct WipeReason {
    enum type : std::uint32_t { SetupFailed };
  };
  struct MessageType {
    enum type : std::uint32_t { Text, ProtectedText, File, ProtectedFile };
  };

  Emitter() = default;
  Emitter(const Emitter&) = delete;
  Emitter& operator=(const Emitter&) = delete;
  virtual ~Emitter() = default;

  virtual void addPBoxItem(std::int64_t pcid, std::int32_t icon) = 0;
  virtual void removePBoxItems(std::int64_t pcid, std::uint32_t count, const char* eventPath) = 0;
  virtual void tpaRegister(std::int64_t pcid, const std::optional<std::string>& appId,
                           const std::string& appVersion, const std::string& appName,
                           const std::string& appVendor) = 0;
  virtual void txInviteDownload(std::int64_t pcid, std::uint32_t count) = 0;
  virtual void togglePBoxEnabled(std::int64_t pcid, bool enabled) = 0;
  virtual void setImage(std::int64_t pcid, bool allowed) = 0;
  virtual void setMessage(std::int64_t pcid, bool allowed) = 0;
  virtual void setStatus(std::int64_t pcid, bool busy, bool allowed) = 0;
  virtual void clickPBox(std::int64_t pcid, bool installed, const std::string& hashedId,
                         IdType::type idType) = 0;
  virtual void clickPBoxItem(std::int64_t pcid, bool installed, const std::string& hashedId,
                             IdType::type idType, std::int32_t icon) = 0;
  virtual void clickTpaTag(std::int64_t pcid, bool installed) = 0;
  virtual void tpaApi(std::int64_t pcid, const std::string& apiType) = 0;
  virtual void wipe(WipeReason::type reason) = 0;
  virtual void contactAdded(const yul::pin::Pin& pin, const std::string& name,
                            const std::string& statusMessage,
                            const std::string& statusDescription) = 0;
  virtual void message(MessageType::type type, const yul::pin::Pin& sender,
                       const std::string& receiver, const std::string& text,
                       const std::optional<std::string>& description, std::time_t time) = 0;
  virtual void pictureSent(std::uint64_t rawSize, const std::string& sizeCategory,
                           std::uint64_t sizeSent, const std::string& fileExtension,
                           bool multiPerson, const char* eventPath) = 0;
  virtual void messageRead(std::int32_t elapsedTime) = 0;
  virtual void messageReplied(std::int32_t elapsedTime, std::uint32_t stack) = 0;
  virtual void deliveryFailed(const std::string& messageId, const std::string& reason) = 0;
  virtual void setUserName(const std::string& first, const std::string& last) = 0;
};

std::ostream& operator<<(std::ostream& out, Emitter::IdType::type type);
std::ostream& operator<<(std::ostream& out, Emitter::WipeReason::type reason);
std::ostream& operator<<(std::ostream& out, Emitter::MessageType::type type);

}  // namespace kmx::metrics
