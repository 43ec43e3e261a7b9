#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "groups/core/conversations/group_conversation.h"
#include "groups/core/ui/request.h"
#include "groups/forward.h"

namespace kgx::core {

class ConversationUpgrades;
class MessageExpiry;

// The chats of groups as wholes: finds, creates and deletes them, and keeps their summaries.
class ConversationManager {
 public:
  using Conversation = data::GroupConversation;
  using Request = protocol::Request;
  struct Neighbours {
    yul::io::AsyncLoop& loop;
    const Profile& profile;
    database::DatabaseManager& db;
    ResponseManager& ui;
    metrics::Emitter& emitter;
    NotificationManager& notifications;
    ChatManager& chats;
    TypingManager& typing;
    sync::GroupSyncSender& syncSender;
  };

  explicit ConversationManager(Neighbours neighbours);
  ~ConversationManager();
  ConversationManager(const ConversationManager&) = delete;
  ConversationManager& operator=(const ConversationManager&) = delete;

  std::optional<Conversation> getConversation(std::uint32_t groupId, const std::string& name);
  std::optional<Conversation> getConversation(const std::string& uri);
  // Those with these labels, or all. With expireFirst, what is due in them is deleted before.
  bool listConversations(std::uint32_t groupId, std::vector<Conversation>& conversations,
                         bool expireFirst = false, const std::vector<std::string>& labels = {});

  // The user's own; with addAllMembers, the others are told.
  std::optional<Conversation> createConversation(const data::Group& group, const std::string& name,
                                                 const Request& request, bool addAllMembers);
  // That of a table which a member has named.
  std::optional<Conversation> getOrCreateConversation(const Pin& creator, const std::string& table,
                                                      std::uint32_t groupId);

  bool handleIncomingDeleteConversationMessage(const sync::ReceivedRecord& in);
  void handleIncomingEditConversationOptionsMessage(const sync::ReceivedRecord& in);

  // After the user's own message was stored: the summary, the count and the next expiry follow.
  void noteSentMessage(const data::Group& group, Conversation& conversation,
                       const data::GroupMessage& message);
  // Shows what has changed; the URIs are filled in here.
  void sendConversationChange(const Conversation& conversation, Conversation::Update update);

 private:
  const Neighbours core_;

 public:
  const std::unique_ptr<MessageExpiry> expiry;
  const std::unique_ptr<ConversationUpgrades> upgrades;  // of what old versions left
};

}  // namespace kgx::core
