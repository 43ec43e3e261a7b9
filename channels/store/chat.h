#pragma once

#include "channels/store/record.h"
#include "store/messages/conversations/conversation.h"

namespace kmx::channels::data {

// The chat between a channel's owner and one who reads it. For the reader the other party is the
// user that stands for the channel; the owner has such a chat with each reader.
class Chat : public kmx::data::Conversation {
 public:
  // The reader's, with an external id only if it has that. `participant` and `owner` get the
  // channel's user.
  Chat(MasterDb& db, const std::string& channelExternalId,
       const std::optional<std::string>& externalId = std::nullopt,
       std::unique_ptr<kmx::data::Participant>* participant = nullptr,
       std::unique_ptr<kmx::data::User>* owner = nullptr);
  // The reader wants to write: finds or creates it under the requested URI; `previous` gets the one
  // that it had.
  Chat(MasterDb& db, kmx::data::User& owner, const kmx::data::ConversationUri& requested,
       std::optional<kmx::data::ConversationUri>& previous,
       std::unique_ptr<kmx::data::Participant>* participant = nullptr);
  // A reader has written: finds or creates it for the owner. `participant` gets the sender.
  Chat(MasterDb& db, kmx::data::User& sender, const std::string& externalId,
       const std::string& channelExternalId, std::unique_ptr<kmx::data::Participant>& participant);

  static bool isChannelChat(MasterDb& db,
                            const std::string& externalId);  // not if it can't be told
  // Those of one channel, with the users that nothing refers to any more.
  static void removeAll(MasterDb& db, std::int64_t channelId,
                        std::vector<kmx::data::ConversationUri>& removed,
                        std::vector<kmx::data::RemovedUser>& removedUsers);
  // Adds to a conversation's element what only channel chats have; true when "isEnabled" was
  // written. As kmx::db::MasterDb::ChannelFields.
  static bool writeChannelFields(MasterDb& db, std::int64_t channelId, std::int64_t conversationId,
                                 JsonWriter& element);

 private:
  void prv_findOrCreate(kmx::data::User& sender, const std::string& externalId,
                        const std::string& channelExternalId);
  void prv_takeExternalId(const std::string& given);
};

std::ostream& operator<<(std::ostream& out, const Chat& chat);

}  // namespace kmx::channels::data
