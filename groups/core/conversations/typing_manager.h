#pragma once

#include <chrono>
#include <cstdint>
#include <map>
#include <memory>
#include <string>
#include <vector>

#include "groups/forward.h"

namespace kgx::core {

// Who is typing in which conversation, in memory only.
class TypingManager {
 public:
  struct Neighbours {
    yul::io::AsyncLoop& loop;
    const Profile& profile;
    database::DatabaseManager& db;
    ContactManager& contacts;
    ConversationManager& conversations;
    sync::GroupSyncSender& syncSender;
  };
  struct Options {
    std::chrono::milliseconds expiry{60000};
  };

  TypingManager(Neighbours neighbours, Options options);
  TypingManager(const TypingManager&) = delete;
  TypingManager& operator=(const TypingManager&) = delete;

  bool handleTypingStartedRequest(const utils::Uri& conversation);
  // The table is that of the conversation's messages.
  void handleImtListUpdate(std::uint32_t groupId, const Pin& member, const std::string& table);
  std::vector<std::string> getImtList(std::uint32_t groupId, const std::string& conversationUri);
  // The member types no more; with notify, the user interface is told.
  void cleanupImtList(const std::string& conversationUri, const Pin& member, bool notify);

  const Options options;

 private:
  using Typists = std::map<Pin, std::shared_ptr<yul::io::TimerTask>>;  // with what ends each

  void prv_sendChange(const data::GroupConversation& conversation);
  std::string prv_describe() const;  // all who are typing, for the log

  const Neighbours core_;
  std::map<std::string, Typists> typing_;  // by conversation URI
};

}  // namespace kgx::core
