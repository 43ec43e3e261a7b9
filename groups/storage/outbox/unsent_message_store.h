#pragma once

#include "groups/storage/outbox/persisted_interface.h"

namespace kgx::database {

class Connection;

class UnsentMessageStore : public PersistedInterface {
 public:
  explicit UnsentMessageStore(Connection& db) : db_(db) {}

  void addUnsentMessage(UnsentMessage& message) override;
  void updateUnsentMessage(const UnsentMessage& message, bool withData) override;
  void bringForward(const std::string& type, std::uint64_t latest) override;
  void bringBack(const std::string& type) override;
  bool getRetryMessages(const std::string& type, Messages& due) override;
  void getUnsentMessages(const std::string& type, Messages& messages,
                         const std::optional<std::string>& subtype = {},
                         const std::optional<std::string>& groupServerId = {}) override;
  std::optional<UnsentMessage> getUnsentMessage(const std::string& type,
                                                std::uint32_t messageId) override;
  bool getUnsentMessageData(UnsentMessage& message) override;
  void deleteUnsentMessage(const std::string& type, std::uint32_t messageId) override;
  std::uint64_t getNextSendTime(const std::string& type, std::uint32_t& messageId) override;

 protected:
  ~UnsentMessageStore() = default;

 private:
  Connection& db_;
};

}  // namespace kgx::database
