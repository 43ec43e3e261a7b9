#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <vector>

#include "groups/common/constants.h"
#include "groups/common/pin_set.h"

namespace kgx::database {

// A message that is kept until it has arrived, has expired, or was tried too often. Times are
// milliseconds since 1970.
struct UnsentMessage {
  std::uint32_t messageId = 0;   // unique within its type
  std::string messageType = {};  // of the connection that sends it
  std::optional<std::string> subtype = {};
  std::int64_t rowId = 0;
  std::optional<utils::PinSet> destinations = {};
  std::string data = {};  // read on demand
  std::string state = unsent::initial;
  std::uint64_t nextSendTime = 0;
  std::optional<std::uint32_t> groupId = {};
  std::optional<std::string> groupServerId = {};
  std::uint32_t sendRetries = 0;
  std::optional<std::uint32_t> ackRetries = {};
  bool noDeliveryConfirmation = false;
  std::uint32_t appType = 0;
  std::uint32_t appSubType = 0;
  std::optional<std::string> foreignKeyData = {};  // by which the sender finds it
  std::optional<std::uint64_t> expiry = {};
};

// Where senders keep their messages. Failures are logged, and count as nothing stored or found.
class PersistedInterface {
 public:
  using Messages = std::vector<UnsentMessage>;

  virtual void addUnsentMessage(UnsentMessage& message) = 0;  // sets its row id
  // Writes what changes on the way: id, destinations, state, times sent and sub-type, and the data.
  virtual void updateUnsentMessage(const UnsentMessage& message, bool withData) = 0;
  // Makes due what a sender couldn't hand over, and what waits for a time after the latest, which a
  // wrong clock set.
  virtual void bringForward(const std::string& type, std::uint64_t latest) = 0;
  // After a start, makes due what was under way: the transport may have forgotten it.
  virtual void bringBack(const std::string& type) = 0;
  // Adds up to five messages that are due; answers whether there are more.
  virtual bool getRetryMessages(const std::string& type, Messages& due) = 0;
  virtual void getUnsentMessages(const std::string& type, Messages& messages,
                                 const std::optional<std::string>& subtype,
                                 const std::optional<std::string>& groupServerId) = 0;
  virtual std::optional<UnsentMessage> getUnsentMessage(const std::string& type,
                                                        std::uint32_t messageId) = 0;
  virtual bool getUnsentMessageData(UnsentMessage& message) = 0;
  virtual void deleteUnsentMessage(const std::string& type, std::uint32_t messageId) = 0;
  // The earliest time that a message of the type is due, and its id; both 0 when there is none.
  virtual std::uint64_t getNextSendTime(const std::string& type, std::uint32_t& messageId) = 0;

 protected:
  ~PersistedInterface() = default;
};

}  // namespace kgx::database
