#include "channels/messenger/chats/channel_chats.h"

#include "channels/store/chat.h"
#include "runtime/unbuilt.h"

namespace kmx::channels {

void ChannelChats::startChannelChat(const core::UiRequest&) {
  yul::unbuilt("kmx::channels::ChannelChats::startChannelChat");
}

bool ChannelChats::sendTextMessage(kmx::data::Conversation&,
                                   const std::vector<kmx::data::Participant>&,
                                   kmx::data::TextMessage&) {
  yul::unbuilt("kmx::channels::ChannelChats::sendTextMessage");
}

void ChannelChats::sendConversationStatus(kmx::data::Conversation&) {
  yul::unbuilt("kmx::channels::ChannelChats::sendConversationStatus");
}

bool ChannelChats::isChannelChat(const std::string& externalId) const {
  return data::Chat::isChannelChat(core_.db, externalId);
}

bool ChannelChats::isChatEnabled(std::int64_t channelId, std::int64_t conversationId,
                                 yul::json::Object& element) const {
  return data::Chat::writeChannelFields(core_.db, channelId, conversationId, element);
}

void ChannelChats::receiveTextMessage(const core::EnvelopeIn&, const yul::yul_im::TextMessage&,
                                      const yul::pin::Pin&) {
  yul::unbuilt("kmx::channels::ChannelChats::receiveTextMessage");
}

void ChannelChats::receiveNotificationDataBlob(const core::EnvelopeIn&,
                                               const yul::yul_im::NotificationDataBlob&,
                                               const yul::pin::Pin&) {
  yul::unbuilt("kmx::channels::ChannelChats::receiveNotificationDataBlob");
}

void ChannelChats::receiveConversationStatus(const core::EnvelopeIn&,
                                             const yul::yul_im::ConversationStatus&,
                                             const yul::pin::Pin&) {
  yul::unbuilt("kmx::channels::ChannelChats::receiveConversationStatus");
}

void ChannelChats::receiveChannelAddressUpdate(const core::EnvelopeIn&,
                                               const yul::yul_im::ChannelAddressUpdate&,
                                               const yul::hvx::Endpoint&) {
  yul::unbuilt("kmx::channels::ChannelChats::receiveChannelAddressUpdate");
}

}  // namespace kmx::channels
