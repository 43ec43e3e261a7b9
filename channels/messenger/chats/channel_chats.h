#pragma once

#include <cstdint>
#include <vector>

#include "channels/messenger/channel_messenger.h"
#include "ports/relay/envelope.h"
#include "ports/relay/message.h"

namespace yul::json {
class Object;
}
namespace yul::pin {
class Pin;
}
namespace yul::yul_im {
struct ChannelAddressUpdate;
struct ConversationStatus;
struct NotificationDataBlob;
struct TextMessage;
}  // namespace yul::yul_im
namespace kmx::data {
class Conversation;
class TextMessage;
class User;
struct Participant;
}  // namespace kmx::data

namespace kmx::channels {

// Chats with a channel's owner. They travel like others, but the owner's address comes from the
// service, and messages wait for it. Messages that name a channel come here (dispatch.cpp).
class ChannelChats : public yul::Concern<ChannelMessenger> {
 public:
  using Concern::Concern;

  void startChannelChat(const core::UiRequest& request);  // conversationUri, invitee

  // Whether the message was handed on, or waits for the owner's address.
  bool sendTextMessage(kmx::data::Conversation& conversation,
                       const std::vector<kmx::data::Participant>& participants,
                       kmx::data::TextMessage& message);
  void sendConversationStatus(kmx::data::Conversation& conversation);  // the user has left
  void onTextFailed(std::int64_t conversationId);  // the relay couldn't deliver it

  bool isChannelChat(const std::string& externalId) const;
  // As kmx::db::MasterDb::ChannelFields.
  bool isChatEnabled(std::int64_t channelId, std::int64_t conversationId,
                     yul::json::Object& element) const;

  void receiveTextMessage(const core::EnvelopeIn& envelope, const yul::yul_im::TextMessage& message,
                          const yul::pin::Pin& from);
  void receiveNotificationDataBlob(const core::EnvelopeIn& envelope,
                                   const yul::yul_im::NotificationDataBlob& message,
                                   const yul::pin::Pin& from);
  void receiveConversationStatus(const core::EnvelopeIn& envelope,
                                 const yul::yul_im::ConversationStatus& message,
                                 const yul::pin::Pin& from);
  void receiveChannelAddressUpdate(const core::EnvelopeIn& envelope,
                                   const yul::yul_im::ChannelAddressUpdate& message,
                                   const yul::hvx::Endpoint& from);

  // Stores and shows that a party has left a chat; false when he had already.
  bool recordLeaving(kmx::data::Conversation& chat, const kmx::data::User& party,
                     std::optional<std::int64_t> time);
  // The channel has blocked the user, or does so no longer: shows his chat with it again.
  void onBlockedChanged(const std::string& channelId);

 private:
  bool prv_requestAddress(const std::string& channelId);
  kmx::data::User prv_ownerOf(std::int64_t channelId) const;
  bool prv_isOwnersPin(const kmx::data::User& owner, const yul::pin::Pin& from);
  bool prv_storeText(kmx::data::Conversation& chat, const kmx::data::Participant& sender,
                     const core::EnvelopeIn& envelope, const yul::yul_im::TextMessage& message);
  void prv_sendPendingAddressMessages(kmx::data::Conversation& chat, const std::string& channelId);
  void prv_failPendingAddressMessages(const kmx::data::Conversation& chat);
};

}  // namespace kmx::channels
