#pragma once

#include <chrono>
#include <cstdint>
#include <string>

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

  const Options options;

 private:
  const Neighbours core_;
};

}  // namespace kgx::core
