#include "messaging/conversations/texts/typing.h"

#include "messaging/conversations/chats/private_chats.h"
#include "messaging/conversations/common.h"
#include "protocol/contacts/notifications.h"
#include "runtime/io/clock.h"

namespace kmx::core {

using namespace chat;
using yul::yul_im::NotificationDataBlob;

namespace {
constexpr std::int64_t typingRecentMessageThreshold = 300;  // seconds
}

Typing::Typing(ConversationManager& owner, const ConversationManager::Neighbours& core)
    : Concern(owner, core),
      users(core.loop, core.ui,
            std::chrono::duration_cast<std::chrono::seconds>(owner.options.typingExpiry)) {}

// That he has stopped is never said: the others' indication runs out.
void Typing::typingNotification(const data::JsonReader& body) {
  const auto uri = conversationUriFromJson(body);
  if (!body.get("typing").asBool()) {
    YUL_LOG(6) << owner_ << ": Ignoring request to send typing=false";
    return;
  }
  try {
    const auto conversation = Conversation::loadByUri(core_.db, uri);
    owner_.privateChats->restartPrivateInactivityTimer(conversation.id);
    if (conversation.has(Conversation::Private) || prv_isLively(conversation)) {
      prv_send(conversation);
    }
  } catch (const db_error& e) {
    YUL_LOG(2) << owner_ << ": Error retrieving Contacts for conversationUri=" << uri
               << "; typing notification cannot be sent: " << e.what();
  }
}

// What the others write has the relay's time.
bool Typing::prv_isLively(const Conversation& conversation) const {
  using yul::io::WallClock;
  const auto now = WallClock::network().value_or(WallClock::now()) / std::chrono::seconds(1);
  YUL_LOG(6) << owner_ << ": Checking if last message timestamp=" << conversation.messageTimestamp
             << " is older than now=" << now << " less threshold=" << typingRecentMessageThreshold
             << " seconds";
  if (conversation.messageTimestamp >= now - typingRecentMessageThreshold) return true;
  YUL_LOG(6) << owner_
             << ": Ignoring request to send typing notification because there is no recent message";
  return false;
}

void Typing::prv_send(const Conversation& conversation) {
  std::vector<RecipientAddress> to;
  if (!Participant::loadAddresses(core_.db, conversation.id, to)) {
    YUL_LOG(4) << owner_
               << ": Error retrieving participants for conversation id=" << conversation.id
               << " to send typing notification on";
    return;
  }
  if (conversation.channelId) {
    try {
      const auto channel = ifFound(
          [&] { return data::User::find(core_.db, {.channelId = conversation.channelId}); });
      if (channel && !relayPinOf(*channel)) return;
      if (channel) to = {addressOf(*channel)};
    } catch (const db_error& e) {
      YUL_LOG(3) << owner_ << ": Error handling typingNotification for " << conversation << ": "
                 << e.what();
      return;
    }
  }
  if (to.empty()) {
    YUL_LOG(5) << owner_ << ": Ignoring. Need at least one active participant for conversation id="
               << conversation.id << " to send typing notification on";
    return;
  }
  constexpr auto type = NotificationDataBlob::Type::Typing;
  const NotificationDataBlob blob(type, {}, core_.profile.pin().text(), conversation.externalId,
                                  nullptr, {}, {}, {}, {}, {}, {}, {}, {}, {}, {}, {}, {}, {}, {},
                                  nullptr);
  const auto sent = core_.sender.send(
      blob, to,
      {.detail = type, .reliable = false, .kindFlag = conversation.has(Conversation::Private)});
  if (sent && !conversation.channelId) core_.counter.typingNotificationSent();
}

bool Typing::receiveTypingNotification(const NotificationDataBlob& message,
                                       const data::User& from) {
  const bool isTyping = message.type == NotificationDataBlob::Type::Typing;
  YUL_LOG(5) << owner_ << ": Received " << (isTyping ? "" : "not-") << "typing notification from "
             << from << " for convId=" << message.convId.value_or("<null>");
  try {
    const auto conversation = message.convId
                                  ? Conversation::loadByExternalId(core_.db, *message.convId)
                                  : Conversation::loadOneToOneChat(core_.db, from);
    if (conversation.channelId) return false;
    if (Participant::loadByConversationAndUser(core_.db, conversation, from).state ==
        Participant::State::Active) {
      users.update({conversation.uri, from.uri()}, isTyping);
      owner_.privateChats->restartPrivateInactivityTimer(conversation.id);
    }
  } catch (const db_error& e) {
    YUL_LOG(levelOf(e, 5, 3)) << owner_ << ": Ignoring typing notification from " << from << ": "
                              << e.what();
  }
  core_.counter.typingNotificationReceived();
  return true;
}

}  // namespace kmx::core
