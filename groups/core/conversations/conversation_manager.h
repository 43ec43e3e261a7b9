#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "groups/common/log_prefix.h"
#include "groups/core/conversations/group_conversation.h"
#include "groups/core/ui/request.h"
#include "groups/forward.h"
#include "groups/storage/records/group.h"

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

  bool handleDeleteConversationRequest(const std::string& uri);  // for all members
  bool handleIncomingDeleteConversationMessage(const sync::ReceivedRecord& in);

  // An admin's choice is that of all members; anybody else's is for this device.
  bool handleEditConversationOptionsRequest(const std::string& uri,
                                            Conversation::KeepMessagesFor keepMessagesFor);
  void handleIncomingEditConversationOptionsMessage(const sync::ReceivedRecord& in);

  // The count and the latest message, as the stored messages have them; in memory only.
  void loadLatestMsg(Conversation& conversation);
  void saveConversationData(const Conversation& conversation);
  // After the user's own message was stored: the summary, the count and the next expiry follow.
  void noteSentMessage(Conversation& conversation, const data::GroupMessage& message);
  // Shows what has changed; the URIs are filled in here.
  void sendConversationChange(const Conversation& conversation, Conversation::Update update);
  void sendConversation(const Conversation& conversation);  // the whole, as changed
  void sendCanDelete(std::uint32_t groupId, bool isAdmin);  // of all, as that has changed

  // Logs when there is none.
  std::optional<data::Group> getGroup(const Conversation& conversation, const utils::LogPrefix& at);
  bool listAllConversations(std::vector<Conversation>& conversations);  // false: some are missing

  static constexpr char logName[] = "KGX::core::ConversationManager";

 private:
  friend class ConversationUpgrades;

  Conversation prv_load(const data::Group& group, database::ConversationData row, bool canDelete);
  std::optional<Conversation> prv_find(const data::Group& group, const std::string& name);
  std::optional<Conversation> prv_addConversation(const data::Group& group, const std::string& name,
                                                  std::uint32_t most);
  void prv_announceConversation(const data::Group& group, const Conversation& conversation,
                                const Request& request);
  void prv_report(const data::Group& group, const Conversation& conversation, const Pin& member);
  bool prv_deleteConversation(const data::Group& group, const Conversation& conversation);
  bool prv_updateTtl(const database::ConversationData& row, std::uint64_t ttl, bool tellMembers);
  static std::optional<std::uint64_t> prv_parseTtl(const database::Record& record);

  const Neighbours core_;

 public:
  const std::unique_ptr<MessageExpiry> expiry;
  const std::unique_ptr<ConversationUpgrades> upgrades;  // of what old versions left
};

}  // namespace kgx::core
