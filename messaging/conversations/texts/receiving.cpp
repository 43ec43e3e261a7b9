/*
 * Takes a text that has come in from the relay into its chat. receiveTextMessage refuses what
 * belongs to a channel and gives every other text to an Arrival of its own, whose take() finds the
 * conversation, finds the sender, asks whether he may write, stores the text and publishes it.
 * Each step fills members that later ones dereference unchecked, so their order is fixed. Storing
 * happens in one transaction; notes, replaced messages and a missing sticker wait in members until
 * it is committed. A text ends up stored, dropped by a step that answers false, or refused with
 * not_delivered.
 */
#include "messaging/conversations/texts/receiving.h"

#include <algorithm>
#include <list>

#include "messaging/conversations/chats/conferences.h"
#include "messaging/conversations/chats/early_messages.h"
#include "messaging/conversations/chats/private_chats.h"
#include "messaging/conversations/common.h"
#include "messaging/conversations/removal/message_removal.h"
#include "messaging/conversations/texts/ephemeral_messages.h"
#include "messaging/conversations/texts/wire_texts.h"
#include "messaging/hvx_messenger/contacts/contact_keys.h"
#include "messaging/protection/protected_messages.h"
#include "messaging/users/user_manager.h"
#include "ports/ui/transaction.h"
#include "services/goods/virtual_goods_manager.h"
#include "store/messages/stickers/sticker.h"
#include "store/messages/stickers/sticker_pack.h"
#include "store/messages/texts/text_message_context.h"
#include "store/stats.h"

namespace kmx::core {

using namespace chat;

namespace {

using ContextType = data::TextMessageContext::Type;
using WireText = yul::yul_im::TextMessage;

// 604800 seconds, held against the age of the conversation in prv_admitMembers.
constexpr std::int64_t newcomerSeconds = 7 * 24 * 3600;
constexpr std::size_t maxNewcomers = 10;  // by one text; the next one brings more

// A received text for the log: without what anybody has written.
struct LoggedTextMessage {
  // Only a reference, so the text must outlive this.
  const WireText& text;
};

// Message, subject, display name, context and participants are left out on purpose; a field added
// here must not bring in anything that a user has written.
std::ostream& operator<<(std::ostream& out, const LoggedTextMessage& logged) {
  const auto& text = logged.text;
  // Prints a line only for a field that has a value.
  const auto line = [&](const char* name, const auto& value, const char* quote = "") {
    if (value) out << "  " << name << ": " << quote << *value << quote << '\n';
  };
  out << "TextMessage {\n";
  line("pluginInfo", text.pluginInfo);
  out << "  messageId: " << text.messageId << '\n';
  line("convId", text.convId, "\"");
  if (text.isBroadcast) out << "  isBroadcast: " << (*text.isBroadcast ? "true" : "false") << '\n';
  line("sequence", text.sequence);
  line("appName", text.appName, "\"");
  line("externalChannelId", text.externalChannelId, "\"");
  line("conversationType", text.conversationType);
  line("isOuterCircle", text.isOuterCircle);
  return out << '}';
}

// One text on its way into its chat. A step that answers false has dropped it, and told the sender
// what he must know; one that throws not_delivered refuses it.
class Arrival : public yul::Concern<ConversationManager> {
 public:
  // Envelope, text and pin are kept by reference and must live as long as the Arrival. processed_
  // starts as true and stays so for most dropped texts; it turns false for a refusal, for a text
  // kept for later and for a sender who is no contact.
  Arrival(ConversationManager& owner, const ConversationManager::Neighbours& core,
          const EnvelopeIn& envelope, const WireText& text, const data::Pin& from)
      : Concern(owner, core),
        envelope_(envelope),
        text_(text),
        from_(from),
        logged_{text},
        processed_(core.counter, &metrics::Counter::messageProcessed, true) {}

  // The first step that answers false ends the chain. A refusal is noted in processed_ and thrown
  // on, since the caller has to learn of it. Publishing stands outside the try, because by then
  // the text is stored.
  void take() {
    try {
      if (!prv_findConversation() || !prv_findSender() || !prv_mayWrite() || !prv_store()) return;
    } catch (const hvx::not_delivered&) {
      processed_.decide(false);
      throw;
    }
    prv_publish();
  }

 private:
  bool prv_findConversation();
  bool prv_leaveUnknownConference(const char* kind);
  bool prv_findSender();
  bool prv_mayWrite();
  bool prv_isInConferenceOfOthers() const;
  void prv_unblockContact();

  bool prv_store();
  bool prv_enterConversation();
  bool prv_enterContactChat();
  void prv_admitMembers();
  bool prv_storeMessage();
  std::optional<std::int64_t> prv_findSticker();
  std::int64_t prv_storeContext();
  void prv_publish();

  MessageType::type prv_kind() const;
  bool prv_isInPrivateChat() const {
    return conversation_ && conversation_->has(Conversation::Private);
  }
  bool prv_answerExpired();
  bool prv_answerNoContact(const char* what, const char* who);

  const EnvelopeIn& envelope_;
  const WireText& text_;
  const data::Pin& from_;
  const LoggedTextMessage logged_;
  CountOnExit processed_;

  // Who the text says takes part, by pin. prv_admitMembers strikes out of it whoever needs no
  // admission.
  ParticipantMap members_;
  bool isConference_ = false;
  // Still empty after prv_findConversation when the text belongs to a contact chat, which
  // prv_enterContactChat then finds or creates.
  std::optional<Conversation> conversation_;
  std::optional<ScopedUser> sender_;
  // The sender's entry in this conversation, set before anything of his is stored.
  std::unique_ptr<Participant> author_;
  // A list, as its elements stay where they are while it grows.
  std::list<ScopedUser> newcomers_;
  std::vector<data::TextMessage> notes_;  // of them
  std::optional<data::TextMessage> message_;
  // Older context messages that this one supersedes; marked as deleted only once it is stored.
  std::vector<data::TextMessage> replaced_;
  struct StickerName {
    std::string packId, stickerId;
  };
  // Set while storing, but requested in prv_publish, because the request needs the id of the
  // stored message.
  std::optional<StickerName> missingSticker_;
};

// True with conversation_ empty means a contact chat, to be entered later. A conference is never
// created here: without an id its text is dropped, and with an unknown one it is kept for later or
// answered with a leave.
bool Arrival::prv_findConversation() {
  if (text_.participants &&
      !owner_.participants->parseParticipantList(*text_.participants, members_, from_)) {
    YUL_LOG(4) << owner_ << ": Invalid participants field in " << logged_ << "; ignoring.";
    throw hvx::not_delivered("Invalid participants");
  }
  isConference_ = !members_.empty();
  // In one that all others have left, it names nobody.
  const bool isFromConference =
      isConference_ || text_.conversationType == WireText::ConversationType::Conference;
  if (!text_.convId) {
    if (!isFromConference) return true;
    YUL_LOG(4) << owner_ << ": Received a conference message without an id, ignoring";
    return false;
  }
  try {
    conversation_ = Conversation::loadByExternalId(core_.db, *text_.convId);
  } catch (const Conversation::blocked& e) {
    // In a chat of two the sender is refused; a conference is told instead that we aren't in it.
    if (!isFromConference) throw hvx::not_delivered(e.what());
    return prv_leaveUnknownConference("blocked");
  } catch (const data::not_found&) {
    if (!isFromConference) return true;
    // A text may overtake the message that sets up its conference. When it can be kept it isn't
    // processed yet, hence the false; when it can't, the others hear that the conference is
    // unknown here.
    if (!owner_.early->keep(envelope_, *text_.convId)) return prv_leaveUnknownConference("unknown");
    processed_.decide(false);
    return false;
  } catch (const db_error& e) {
    YUL_LOG(3) << owner_ << ": Failed to lookup conversation by externalId=" << *text_.convId
               << " for " << logged_ << ": " << e.what();
    throw hvx::not_delivered(e.what());
  }
  if (conversation_->channelId) {
    YUL_LOG(3) << owner_ << ": Found existing Channel " << *conversation_ << " while processing "
               << logged_ << "; refusing to process Channel messages in kmx_core";
    throw hvx::not_delivered("Refusing channel message");
  }
  // A private chat has only its two sides, so a text that names others can't belong to it.
  if (prv_isInPrivateChat() && isConference_) {
    YUL_LOG(4) << owner_ << ": Received " << logged_
               << " for private chat that contained participants other than sender and receiver; "
                  "responding with private chat expired";
    return prv_answerExpired();
  }
  // What is stored counts as well as what the text says. A text that only has the type Conference
  // and names nobody leaves isConference_ false, and so doesn't turn a stored chat of two into a
  // conference.
  isConference_ |= conversation_->has(Conversation::Conference);
  return true;
}

// Needs a convId, which both callers have checked. It answers false, so they can return it
// directly and the text is dropped.
bool Arrival::prv_leaveUnknownConference(const char* kind) {
  YUL_LOG(4) << owner_ << ": Received " << logged_ << " for " << kind
             << " conference externalId=" << *text_.convId << "; ignoring";
  owner_.conferences->sendConfLeave(*text_.convId, from_, members_,
                                    yul::yul_im::ConfLeaveReason::UnknownConference);
  return false;
}

bool Arrival::prv_answerExpired() {
  owner_.privateChats->sendPrivateStopped(RecipientAddress(from_.text()), *text_.convId,
                                          PrivateChats::WireReason::Expired);
  return false;
}

// Tells the sender that he isn't a contact here, so that he doesn't take his text for delivered.
bool Arrival::prv_answerNoContact(const char* what, const char* who) {
  YUL_LOG(4) << owner_ << ": Received " << what << text_.name() << " from " << who << ' ' << from_
             << "; sending Failed ContactVerification";
  processed_.decide(false);
  core_.hvxMessenger.contactKeys->sendFailedContactVerification(from_);
  return false;
}

bool Arrival::prv_findSender() try {
  GetUserOptions options(&envelope_);
  // An unknown sender becomes a User only in a known conference, or without a known conversation
  // if the text is marked isOuterCircle. Otherwise the lookup throws not_found, and the handler
  // below answers according to the kind of chat.
  options.create = conversation_ ? isConference_ : text_.isOuterCircle.value_or(false);
  options.displayName = text_.displayName;
  options.clearLastConnectedTime = true;
  sender_.emplace(core_.users, core_.users.getUser(from_, options));
  return true;
} catch (const data::not_found&) {
  if (!prv_isInPrivateChat()) return prv_answerNoContact("chat ", "unknown");
  YUL_LOG(4) << owner_ << ": Received private chat " << text_.name() << " from unknown " << from_
             << "; responding with private chat expired";
  return prv_answerExpired();
} catch (const db_error& e) {
  YUL_LOG(3) << owner_ << ": Failed to lookup user for " << from_ << " for " << logged_ << ": "
             << e.what();
  throw hvx::not_delivered(e.what());
}

bool Arrival::prv_mayWrite() try {
  const auto& user = **sender_;
  // Asked before the block list, so an unprotected text that should have been protected is dropped
  // even when it comes from a contact.
  if (core_.protection.messages->rejectUnprotected(envelope_, &user,
                                                   {.messageType = text_.type(),
                                                    .externalId = text_.convId,
                                                    .messageId = text_.messageId,
                                                    .refuseAtOnce = isConference_})) {
    YUL_LOG(4) << owner_ << ": Ignoring unprotected " << logged_ << " from " << user
               << " that should have been protected";
    return false;
  }
  using data::UserBlockedItem;
  // A block doesn't count in a conference that somebody else has invited to. The query comes last,
  // as a new user or such a conference makes it needless.
  if (user.isNew || prv_isInConferenceOfOthers() ||
      !UserBlockedItem::exists(core_.db, user.uri(), UserBlockedItem::Type::IncomingMessage)) {
    return true;
  }
  // Being a contact outweighs the block: the block is lifted and the text taken. From anybody else
  // the text is refused.
  if (!user.isContact()) {
    YUL_LOG(5) << owner_ << ": Refusing to process message; currently blocking messages from "
               << user;
    throw hvx::not_delivered("Message from blocked user");
  }
  prv_unblockContact();
  return true;
} catch (const db_error& e) {
  YUL_LOG(3) << owner_ << ": Failed to process " << logged_ << ": " << e.what();
  throw hvx::not_delivered(e.what());
}

// There everybody may speak.
bool Arrival::prv_isInConferenceOfOthers() const {
  if (!conversation_ || !conversation_->has(Conversation::Conference)) return false;
  const auto entry = findParticipant(core_.db, *conversation_, **sender_);
  // A sender without an entry can't be the invitor, so he counts as one of the others. If the
  // blocked user himself has invited to the conference, the block holds there too.
  return !entry || entry->id != conversation_->invitorId;
}

// A failure is only logged and not thrown on, so the text is taken even if the block remains.
void Arrival::prv_unblockContact() try {
  YUL_LOG(4) << owner_ << ": Message received from " << **sender_
             << " who is blocked, but also a contact. Removing block";
  std::vector<data::UserBlockedItem> removed;
  core_.users.addBlockedUserRequests((*sender_)->uri(), removed);
  sendList(core_.ui, ListMessage::listRemove, kmxds::list::userBlockedItem, removed);
} catch (const db_error& e) {
  YUL_LOG(2) << owner_
             << ": Failed to unblock a blocked contact upon receiving a message: " << e.what();
}

// Every way out before commit(), be it false or an exception, leaves the transaction uncommitted,
// and with it the new participants, subject and notes. The transaction is destroyed before a
// handler below runs.
bool Arrival::prv_store() try {
  UiTransaction transaction(core_.db, core_.ui);
  if (!(conversation_ ? prv_enterConversation() : prv_enterContactChat())) return false;
  auto& conversation = *conversation_;
  // No subject in the text leaves the stored one as it is; emptySubject is how a sender clears it.
  if (text_.subject) {
    conversation.setSubject(*text_.subject == emptySubject ? "" : *text_.subject, false);
  }
  if (isConference_ && !conversation.has(Conversation::Conference)) {
    // A protected chat of two is not opened to others by a mere text. Any other becomes a
    // conference here.
    if (conversation.has(Conversation::Protected)) {
      throw hvx::not_delivered("Received conference TextMessage for protected 1:1 " +
                               printed(conversation));
    }
    conversation.makeConference();
  }
  // Admitted before the text is stored, so that the notes about newcomers precede it. If the text
  // proves to be a duplicate, they aren't committed either.
  prv_admitMembers();
  if (!prv_storeMessage()) return false;
  // Needs the id that the message got when it was stored.
  if (const auto metaData = owner_.receiving->addEphemeralMetaData(*message_, envelope_)) {
    owner_.ephemeral->emitEphemeralMetaData(ListMessage::listAdd, *metaData);
  }
  transaction.commit();
  // The users are kept only after the commit, when the conversation that refers to them is there
  // to stay.
  sender_->keep();
  for (auto& user : newcomers_) user.keep();
  return true;
} catch (const JsonError& e) {
  YUL_LOG(2) << owner_ << ": Failed to process " << logged_ << ": " << e.what();
  throw hvx::not_delivered(e.what());
} catch (const db_error& e) {
  YUL_LOG(3) << owner_ << ": Failed to process " << logged_ << ": " << e.what();
  throw hvx::not_delivered(e.what());
}

// Whoever knows a conversation's id may speak in it, unless it is private.
bool Arrival::prv_enterConversation() {
  auto author = findParticipant(core_.db, *conversation_, **sender_);
  // Whoever has left a conference comes back by writing in it. A private chat admits nobody that
  // way and is reported as expired.
  if (!author || author->state != Participant::State::Active) {
    if (prv_isInPrivateChat()) return prv_answerExpired();
    conversation_->addParticipant(**sender_, Participant::State::Active);
    // Loaded again after adding, as the text is stored under the entry's id.
    author = Participant::loadByConversationAndUser(core_.db, *conversation_, **sender_);
  }
  author_ = std::make_unique<Participant>(std::move(*author));
  return true;
}

bool Arrival::prv_enterContactChat() try {
  // Fills author_ too, so both ways of entering leave conversation_ and author_ set for the steps
  // after them.
  conversation_ = Conversation::getOrCreateContactChat(core_.db, **sender_, text_.convId, author_,
                                                       text_.isOuterCircle.value_or(false));
  return true;
} catch (const Conversation::private_chat_unknown&) {
  return prv_answerExpired();
} catch (const Conversation::not_a_contact&) {
  return prv_answerNoContact("", "non-contact");
}

// When two members invite somebody at the same moment, neither newcomer hears of the other, except
// by the texts of all others. Who has left has an entry. Somebody with the name of another, or who
// is named later, may rather be a device that its owner has replaced. A protected conference needs
// their keys too, which no text brings.
void Arrival::prv_admitMembers() {
  std::vector<RecipientAddress> active;
  // In a conversation eight days old, 691200 seconds, nobody is admitted by a text any more. A
  // failure to load the addresses also means that nobody is, but the text itself is still stored.
  if (members_.empty() || conversation_->has(Conversation::Protected) ||
      data::now() - conversation_->timestamp > newcomerSeconds ||
      !Participant::loadAddresses(core_.db, conversation_->id, active)) {
    return;
  }
  // In most texts this leaves nobody, which spares loading all the entries.
  for (const auto& address : active) members_.erase(address.pin);
  std::vector<Participant> entries;
  if (members_.empty() || !Participant::loadByConversation(core_.db, conversation_->id, entries)) {
    return;
  }
  // The entries include those who have left, so a member who still names them doesn't bring them
  // back.
  std::erase_if(members_, [&](const auto& named) {
    const auto& name = named.second.displayName;
    return name == core_.profile->displayName ||
           std::ranges::any_of(entries, [&](const Participant& entry) {
             const auto& user = entry.user;
             return user.displayName == name || (user.pin && *user.pin == named.first);
           });
  });
  const auto taken = entries.size() + 1;  // one is the local user's
  // Taking the larger number first keeps the unsigned difference from wrapping. With
  // maxParticipants at 30 and 24 entries, taken is 25 and most is 5; with 34 entries both sides
  // are 35 and most is 0.
  const auto most = std::max<std::size_t>(core_.db.config().maxParticipants, taken) - taken;
  for (const auto& [pin, said] : members_) {
    // Counts the notes and not the passes, so a member for whom addParticipant returns no entry
    // doesn't use up a place.
    if (notes_.size() == std::min(most, maxNewcomers)) break;
    const auto& user =
        newcomers_.emplace_back(core_.users, owner_.participants->introduced(data::Pin(pin), said));
    const auto entry = conversation_->addParticipant(*user, Participant::State::Active);
    if (!entry) continue;
    notes_.emplace_back(core_.db, *conversation_, entry.get(), MessageType::ConfUserJoined,
                        data::TextMessage::NewFields{.timestamp = envelope_.timestamp});
  }
}

MessageType::type Arrival::prv_kind() const {
  // Asked first, so a broadcast stays one even if its text is that of a ping.
  if (text_.isBroadcast.value_or(false)) return MessageType::Broadcast;
  const bool isPing = text_.message == pingText || text_.message == olderPingText;
  return isPing ? MessageType::Ping : MessageType::Text;
}

bool Arrival::prv_storeMessage() {
  // Asked first: after a failure to store it, the transaction may hold a part of this very text.
  if (data::TextMessage::exists(core_.db, text_.messageId, conversation_->id, author_->id)) {
    logDuplicate(owner_, text_.messageId, *conversation_, *author_);
    return false;
  }
  auto type = prv_kind();
  data::TextMessage::NewFields fields{.content = text_.message,
                                      .externalId = text_.messageId,
                                      .timestamp = envelope_.timestamp,
                                      .ttl = asLifetime(envelope_.expiry)};
  constexpr auto high = yul::yul_im::MessagePriority::High;
  // Only High is passed on; any other priority leaves the field at its default.
  if (envelope_.packetInfo && envelope_.packetInfo->priority == high) fields.priority = high;
  // What foreignId refers to depends on the type: the id of a sticker, which may be missing, or
  // that of a stored context. Either type replaces the one from prv_kind.
  if (text_.context && text_.context->type == ContextType::Sticker) {
    type = MessageType::Sticker;
    fields.foreignId = prv_findSticker();
  } else if (text_.context) {
    type = MessageType::TextWithContext;
    fields.foreignId = prv_storeContext();
  }
  message_.emplace(core_.db, *conversation_, *author_, type, fields);
  return true;
}

// None while its pack isn't here. What a stranger names isn't fetched: its text stands for it.
std::optional<std::int64_t> Arrival::prv_findSticker() {
  const data::JsonReader content(text_.context->content.value_or(""));
  StickerName name{content.get("packId").asString(), content.get("stickerId").asString()};
  YUL_LOG(5) << owner_ << ": Received sticker message from " << **sender_
             << " with packId=" << name.packId << " and stickerId=" << name.stickerId;
  core_.stats.count("Stickers Received Count");
  // A missing pack and a missing sticker are treated differently. Without the pack the message is
  // stored without a sticker, and for a contact the pack is requested later; if the pack is here
  // but lacks the sticker, the text is refused.
  if (!data::StickerPack::exists(core_.db, name.packId)) {
    if ((**sender_).isContact()) missingSticker_ = std::move(name);
    return std::nullopt;
  }
  std::int64_t id = 0;
  if (!data::Sticker::loadByExternalIds(core_.db, name.packId, name.stickerId, id)) {
    throw hvx::not_delivered("Can't find existing sticker to display");
  }
  return id;
}

std::int64_t Arrival::prv_storeContext() {
  const auto type = text_.context->type;
  const auto& content = text_.context->content;
  if (type == ContextType::RealtimeLocationRequest &&
      !data::TextMessage::loadByContextType(core_.db, conversation_->id, true, type, replaced_)) {
    YUL_LOG(4) << owner_
               << ": Failed to load and delete any previous context messages of type=" << type
               << "; continuing anyway";
  }
  // Only the author's own earlier requests are replaced; those of another member stay.
  std::erase_if(replaced_, [&](const auto& old) { return old.participantId != author_->id; });
  // Depends on the order of the enum: types up to DisplayName keep their content as it came, those
  // after it must hold JSON. A new type has to be placed accordingly.
  if (type <= ContextType::DisplayName) return data::TextMessageContext(core_.db, type, content).id;
  try {
    return data::TextMessageContext(core_.db, type, data::JsonReader(content.value_or(""))).id;
  } catch (const JsonError& e) {
    // Unreadable JSON costs only the context, which becomes an empty object; the text itself is
    // kept.
    YUL_LOG(4) << owner_ << ": Ignoring invalid JSON content for text message context type=" << type
               << " included with message from " << *author_ << ": " << e.what();
    return data::TextMessageContext(core_.db, type, data::JsonReader("{}")).id;
  }
}

// The text is stored: whatever fails from here on, it was delivered.
void Arrival::prv_publish() {
  // Old requests go first, then the notes about newcomers appear, and last the text, so that its
  // readers already know who has joined.
  owner_.removal->markMessagesDeleted(replaced_);
  for (auto& note : notes_) owner_.publisher->publishMessage(*conversation_, note, false);
  owner_.publisher->publishMessage(*conversation_, *message_);
  // A ping carries nothing written, so it stays out of the message metrics.
  if (prv_kind() != MessageType::Ping) {
    YUL_LOG(6) << owner_ << ": Emitting metrics for incoming text message for remote pin=" << from_;
    core_.emitter.message(metricsTypeOf(*conversation_), from_, core_.profile.pin().text(),
                          text_.message, {}, data::now());
  }
  if (missingSticker_) {
    core_.goods.stickerPackNeeded(missingSticker_->packId, missingSticker_->stickerId,
                                  message_->id);
  }
}

}  // namespace

void Receiving::receiveTextMessage(const EnvelopeIn& envelope, const WireText& message,
                                   const data::Pin& from) {
  if (message.externalChannelId) {
    YUL_LOG(3) << owner_ << ": Refusing to process Channel " << LoggedTextMessage{message}
               << " in kmx_core";
    throw hvx::not_delivered("Refusing channel message");
  }
  // Counted before any step runs, so texts that are later dropped or refused are included, while
  // those of channels are not.
  core_.counter.messageReceived();
  Arrival(owner_, core_, envelope, message, from).take();
}

// The message must be stored already, since the two refer to each other: the metadata is created
// with the message's id, and its own id is then written back. It opens no transaction itself;
// prv_store calls it within its own. Null means that the envelope wasn't ephemeral.
std::unique_ptr<data::EphemeralMetaData> Receiving::addEphemeralMetaData(
    data::TextMessage& message, const EnvelopeIn& envelope) {
  if (!envelope.ephemeral) return nullptr;
  auto metaData = std::make_unique<data::EphemeralMetaData>(
      core_.db, message.id, envelope.ephemeral->token, envelope.ephemeral->viewTime);
  message.setEphemeralMetaDataId(core_.db, metaData->id);
  return metaData;
}

}  // namespace kmx::core
