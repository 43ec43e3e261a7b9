// From a request of the user interface to the protocol's text message.

#include "messaging/conversations/texts/sending.h"

#include "channels/messenger/chats/channel_chats.h"
#include "messaging/conversations/chats/chat_details.h"
#include "messaging/conversations/chats/participants.h"
#include "messaging/conversations/common.h"
#include "messaging/conversations/removal/message_removal.h"
#include "messaging/conversations/texts/ephemeral_messages.h"
#include "messaging/conversations/texts/message_resending.h"
#include "messaging/conversations/texts/wire_texts.h"
#include "ports/analytics/emitter.h"
#include "store/messages/texts/text_message_context.h"
#include "store/people/blocking.h"

namespace kmx::core {

using namespace chat;
using yul::yul_im::MessagePriority;

Sending::Draft::Draft(const data::JsonReader& body, MessageType::type type)
    : type(type),
      text(type == MessageType::Ping ? "" : body.get("text").asString()),
      priority(body.getOptional<MessagePriority::type>("priority")) {
  if (const auto ephemeral = body.find("ephemeral")) {
    viewTime = ephemeral->asObject().get("viewTime").as<std::int32_t>();
  }
}

void Sending::textMessage(const data::JsonReader& body, TextType::type type) {
  if (body.getOptionalBool("broadcast").value_or(false)) return prv_sendBroadcast(body);
  const Draft draft(body, type == TextType::Ping ? MessageType::Ping : MessageType::Text);
  for (const auto& element : body.get("to").asArray()) {
    try {
      prv_sendToConversation(element.as<protocol::ChatUri>(), draft);
    } catch (const JsonError& e) {
      YUL_LOG(4) << owner_ << ": Invalid recipient URI=" << element << ": " << e.what()
                 << "; ignoring";
    }
  }
}

void Sending::prv_sendToConversation(const protocol::ChatUri& to, Draft draft,
                                     const AddContext& addContext) try {
  Transaction transaction(core_.db);
  auto conversation = Conversation::loadByUri(core_.db, to);
  std::vector<Participant> participants;
  if (!Participant::loadAllActive(core_.db, conversation.id, participants)) {
    YUL_LOG(3) << owner_ << ": Error loading participants for conversation URI=" << to
               << " while processing textMessage; cannot send";
    return;
  }
  std::optional<data::TextMessageContext> context;
  std::vector<data::TextMessage> ended;
  if (addContext) {
    context = addContext(draft);
    ended = prv_requestsEndedBy(*context, conversation);
  }
  auto message = store(conversation, draft.type,
                       {.content = draft.text,
                        .foreignId = draft.foreignId,
                        .ttl = lifetimeIn(conversation),
                        .priority = draft.priority});
  const auto metaData = owner_.ephemeral->makeTimed(message, draft.viewTime);
  transaction.commit();

  if (metaData) owner_.ephemeral->emitEphemeralMetaData(ListMessage::listAdd, *metaData);
  sendTextMessage(conversation, participants, message, context ? &*context : nullptr);
  owner_.removal->markMessagesDeleted(ended);
} catch (const db_error& e) {
  YUL_LOG(2) << owner_ << ": Error sending text message to URI=" << to << ": " << e.what();
}

void Sending::sendToPin(const data::Pin& pin, const std::string& text) try {
  auto user = knownUser(core_.db, pin);
  if (!user.isContact()) {
    YUL_LOG(4) << owner_ << ": Attempt to send a textMessage to pin=" << pin
               << " that is not a contact; ignoring";
    return;
  }
  Transaction transaction(core_.db);
  std::vector<Participant> party;
  auto chat = chatWith(core_.db, user, party);
  auto message = store(chat, MessageType::Text, {.content = text, .ttl = lifetimeIn(chat)});
  transaction.commit();
  sendTextMessage(chat, party, message);
} catch (const db_error& e) {
  YUL_LOG(4) << owner_ << ": Error sending textMessage: " << e.what() << "; ignoring";
}

data::TextMessage Sending::store(Conversation& conversation, MessageType::type type,
                                 data::TextMessage::NewFields fields) {
  fields.externalId = static_cast<std::int32_t>(core_.ids.next());
  return data::TextMessage(core_.db, conversation,
                           Participant::addOrUpdateLocalUser(core_.db, conversation), type, fields);
}

std::optional<std::int32_t> Sending::lifetimeIn(const Conversation& conversation) const {
  return conversation.has(Conversation::Protected) ? asLifetime(core_.profile->messageExpiry)
                                                   : std::nullopt;
}

void Sending::sendTextMessage(Conversation& conversation,
                              const std::vector<Participant>& participants,
                              data::TextMessage& message, const data::TextMessageContext* context) {
  // The chat of a broadcast that wasn't there before goes again.
  const bool isPassing = message.type == MessageType::Broadcast && conversation.isAdded;
  if (message.isNew && !isPassing) owner_.publisher->publishMessage(conversation, message);
  if (conversation.channelId) {
    core_.channels.chats->sendTextMessage(conversation, participants, message);
    return;
  }
  YUL_LOG(6) << owner_ << ": Sending " << (message.ephemeralMetaDataId ? "ephemeral " : "")
             << message << " in " << conversation << " to " << participants.size() << " recipients";

  const auto fail = [&] {
    owner_.resending->updateRecipientStates(message.id, participants, MessageState::Failed);
  };
  if (!message.externalId) {
    YUL_LOG(3) << owner_ << ": Can't send " << message << " without externalId";
    return fail();
  }
  const bool isOuterCircle = conversation.type() == Conversation::Type::ContactChat &&
                             participants.size() == 1 && !participants[0].user.isContact();
  if (isOuterCircle && !prv_mayWriteToStranger(participants[0].user, conversation)) return fail();

  // A new message goes to all; one that goes again to some still names all.
  std::vector<Participant> all;
  if (!message.isNew && !Participant::loadAllActive(core_.db, conversation.id, all)) {
    YUL_LOG(3) << owner_ << ": Failed to load all active participants for " << conversation
               << "; cannot send " << message;
    return;
  }
  auto text = wireText(*message.externalId,
                       message.type == MessageType::Ping ? std::string(pingText) : message.content,
                       message.senderDisplayName, conversation.type());
  text.convId = conversation.externalId;
  owner_.participants->appendParticipantList(message.isNew ? participants : all,
                                             text.participants.emplace());
  if (message.type == MessageType::Broadcast) text.isBroadcast = true;
  if (conversation.has(Conversation::SubjectDirty)) {
    text.subject = conversation.subject.empty() ? std::string(emptySubject) : conversation.subject;
  }
  if (context) {
    text.context =
        std::make_unique<yul::yul_im::TextMessageContext>(context->type, context->content);
  }
  if (isOuterCircle) text.isOuterCircle = true;

  if (!sendMessage(text, participants, conversation, message, conversation.type())) return;
  prv_emitMetrics(conversation, participants, message);
  if (text.subject) conversation.clearSubjectDirty();
}

bool Sending::prv_mayWriteToStranger(const data::User& user, const Conversation& conversation) {
  using data::UserBlockedItem;
  if (UserBlockedItem::exists(core_.db, user.uri(), UserBlockedItem::Type::OutgoingMessage)) {
    YUL_LOG(4) << owner_ << ": Ignoring attempt to send to blocked " << user;
    return false;
  }
  owner_.details->checkPin(user, conversation);
  return true;
}

void Sending::prv_emitMetrics(const Conversation& conversation,
                              const std::vector<Participant>& participants,
                              const data::TextMessage& message) {
  YUL_LOG(7) << owner_ << ": Emitting metrics for outgoing text message";
  std::string pins;
  for (const auto& participant : participants) {
    if (participant.user.pin) pins += (pins.empty() ? "" : ";") + participant.user.pin->text();
  }
  const auto now = data::now();
  core_.emitter.message(metricsTypeOf(conversation), core_.profile.pin(), pins, message.content, {},
                        now);

  const auto replies = message.getReplyCount(core_.db, conversation);
  if (!replies) return;
  if (now < replies->timestamp) {
    YUL_LOG(7) << owner_ << ": now=" << now << " < timestamp=" << replies->timestamp
               << "; skipping emitMessageReplied()";
    return;
  }
  core_.emitter.messageReplied(static_cast<std::int32_t>(now - replies->timestamp), replies->count);
}

}  // namespace kmx::core
