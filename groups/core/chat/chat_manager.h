#pragma once

#include <cstdint>
#include <filesystem>
#include <memory>
#include <string>

#include "groups/core/messages/group_message.h"
#include "groups/forward.h"

namespace kgx::core {

class ChatOrdering;
class ChatReceiving;
class ChatSending;
class ChatStateChanges;
class ChatsTableUpgrade;
class PendingStickerManager;

// The messages in the chats of groups.
class ChatManager {
 public:
  struct Neighbours {
    yul::io::AsyncLoop& loop;
    const Outside& outside;
    const Profile& profile;
    database::DatabaseManager& db;
    ResponseManager& ui;
    metrics::Emitter& emitter;
    GroupUriManager& uris;
    ContactManager& contacts;
    NotificationManager& notifications;
    ConversationManager& conversations;
    TypingManager& typing;
    PictureManager& pictures;
    sync::GroupSyncSender& syncSender;
  };
  struct Options {
    std::filesystem::path photosDirectory;
    std::string updateNotice;  // ends the text for members who don't know a kind
  };

  ChatManager(Neighbours neighbours, Options options);
  ~ChatManager();
  ChatManager(const ChatManager&) = delete;
  ChatManager& operator=(const ChatManager&) = delete;

  using Conversation = data::GroupConversation;
  using Message = std::unique_ptr<data::GroupMessage>;
  static constexpr char logName[] = "KGX::core::ChatManager";

  // Null, with a line in the log, for what can't be read.
  Message parseChatMessage(const Conversation& conversation, const database::ChatRecord& row,
                           bool withOrderId = false);
  Message parseRecord(const Conversation& conversation, const database::Record& record,
                      bool hasContext, const utils::Uri& sender, const char* operation);
  bool isOwn(const database::ChatRecord& row) const;
  static database::ChatRecord makeRow(const Conversation& conversation,
                                      const database::Record& record,
                                      const data::GroupMessage& message);

  // Delete the files of pictures that came inside messages: up to a time, or that of one.
  void cleanupContextMessages(const Conversation& conversation, std::uint64_t upTo);
  void deleteChatPicture(std::uint32_t groupId, const database::ChatRecord& row);

  // The user interface has asked for the list "groupMessage", so it wants to hear of that list.
  bool showChatMessage = false;

 private:
  data::GroupMessage::Context prv_context(const Conversation& conversation, bool incoming,
                                          utils::Uri sender);

  const Neighbours core_;

 public:
  const Options options;

  const std::unique_ptr<ChatSending> sending;
  const std::unique_ptr<ChatReceiving> receiving;
  const std::unique_ptr<ChatOrdering> ordering;          // and listing
  const std::unique_ptr<ChatStateChanges> stateChanges;  // deleting, recalling, clearing
  const std::unique_ptr<PendingStickerManager> stickers;
  const std::unique_ptr<ChatsTableUpgrade> upgrade;  // of what old versions left
};

}  // namespace kgx::core
