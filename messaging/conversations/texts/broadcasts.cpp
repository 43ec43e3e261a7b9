// One text for many contacts.

#include <set>

#include "messaging/conversations/common.h"
#include "messaging/conversations/removal/message_removal.h"
#include "messaging/conversations/texts/ephemeral_messages.h"
#include "messaging/conversations/texts/sending.h"
#include "messaging/conversations/texts/wire_texts.h"
#include "protocol/chats/chat_messages.h"

namespace kmx::core {

using namespace chat;

namespace {

// Each once, in the order of the request.
std::vector<data::User> contactsOf(const ConversationManager& manager, db::MasterDb& db,
                                   const yul::json::parser::Array& uris) {
  // A recipient that is malformed, unknown or no contact costs only itself. For example, [ann,
  // bob, ann, "x"] gives ann and bob, with one log line for each of the other two.
  std::vector<data::User> contacts;
  std::set<std::int64_t> seen;
  for (const auto& element : uris) {
    // Declared outside the try block so that the handler for database errors can still name it.
    data::UserUri uri;
    try {
      uri = element.as<data::UserUri>();
      // The URI is noted before the user is loaded, so a repeated one is skipped without a second
      // query, also when the first look-up failed.
      if (!seen.insert(uri.value()).second) {
        YUL_LOG(5) << manager << ": Ignoring duplicate User URI=" << uri
                   << " while sending broadcast message.";
      } else if (data::User user(db, uri.value()); user.isContact()) {
        contacts.push_back(std::move(user));
      } else {
        YUL_LOG(4) << manager << ": Skipping non-contact user URI=" << uri;
      }
    } catch (const JsonError& e) {
      YUL_LOG(4) << manager << ": Invalid recipient URI=" << element << ": " << e.what()
                 << "; ignoring";
    } catch (const db_error& e) {
      YUL_LOG(4) << manager << ": Error resolving URI=" << uri << " to a user: " << e.what()
                 << "; ignoring";
    }
  }
  return contacts;
}

// Both passes of prv_sendBroadcast ask this about the same contact. The answer must be the same
// each time, or somebody would get the text twice or not at all.
bool needsOwnMessage(const data::User& contact) {
  // Adding 0u turns the enumerator into an unsigned number for the comparison.
  return contact.clientVersion < yul::yul_im::ClientVersion::Version2_5 + 0u ||
         contact.protectionEnabled;
}

}  // namespace

void Sending::prv_sendBroadcast(const data::JsonReader& body) {
  const Draft draft(body, MessageType::Broadcast);
  auto contacts = contactsOf(owner_, core_.db, body.get("to").asArray());
  // Old or protected contacts are served first, each with a message in a chat. The others share
  // packets, and their chats only get a history entry, written before the first batch goes out.
  for (auto& contact : contacts) {
    if (needsOwnMessage(contact)) prv_sendIndividually(contact, draft);
  }
  std::vector<RecipientAddress> addresses;
  for (const auto& contact : contacts) {
    if (needsOwnMessage(contact)) continue;
    // A text without a view time suits everybody. A timed one may not go to a client that would
    // simply leave it on display.
    const bool canTakeIt =
        !draft.viewTime || contact.capabilities & Capabilities::EphemeralMessaging;
    if (!canTakeIt) {
      YUL_LOG(5) << owner_ << ": Refusing to send ephemeral broadcast message to " << contact
                 << " who does not support ephemeral messaging";
    }
    // A contact without a pin can't be addressed. Like one who can't take a timed text, he still
    // gets an entry, stored as Failed, so that the user can see whom the text didn't reach.
    const bool isSent = canTakeIt && contact.pin;
    prv_addHistoryEntry(contact, draft, isSent);
    if (isSent) addresses.push_back(contact.address());
  }
  if (!addresses.empty()) prv_sendInBatches(addresses, draft);
}

// A chat that is made or shown for this alone goes again.
void Sending::prv_sendIndividually(data::User& contact, const Draft& draft) try {
  // Chat, message and timing are stored together or not at all. The commit comes before anything
  // is shown or sent, so neither can refer to a row that is later rolled back.
  Transaction transaction(core_.db);
  std::vector<Participant> party;
  auto chat = chatWith(core_.db, contact, party);
  auto message = store(chat, draft.type, {.content = draft.text, .priority = draft.priority});
  const auto metaData = owner_.ephemeral->makeTimed(message, draft.viewTime);
  transaction.commit();

  if (metaData && !chat.isAdded)
    owner_.ephemeral->emitEphemeralMetaData(ListMessage::listAdd, *metaData);
  YUL_LOG(6) << owner_ << ": Sending individual broadcast message to pre-2.5 " << contact;
  sendTextMessage(chat, party, message);
  // This has to follow the sending, which still uses the chat. One that was hidden before is
  // hidden again and one that was made for this is removed, while a chat that was already visible
  // stays as it is.
  if (chat.isShownAgain) {
    owner_.removal->releaseDroppedMessages(message.removedMessages);
    Conversation::hide(core_.db, chat.id);
  } else if (chat.isNew) {
    std::vector<data::RemovedUser> none;  // a contact stays
    Conversation::remove(core_.db, chat.id, none);
  }
} catch (const db_error& e) {
  YUL_LOG(4) << owner_ << ": Error sending individual broadcast message to pre-2.5 " << contact
             << ": " << e.what() << "; ignoring";
}

// No report is about this entry: it keeps its first state.
void Sending::prv_addHistoryEntry(const data::User& contact, const Draft& draft, bool isSent) try {
  Transaction transaction(core_.db);
  // The flag lets hidden chats be found too. Without any chat the function returns before the
  // commit and nothing is stored, since a broadcast is no reason to open a chat with everybody.
  auto chat = ifFound([&] { return Conversation::loadOneToOneChat(core_.db, contact, true); });
  if (!chat) {
    YUL_LOG(6) << owner_ << ": No existing 1:1 chat (visible or hidden) for " << contact
               << "; not injecting broadcast message history entry";
    return;
  }
  auto message = store(
      *chat, draft.type,
      {.content = draft.text, .state = isSent ? MessageState::Sending : MessageState::Failed});
  const auto metaData = owner_.ephemeral->makeTimed(message, draft.viewTime);
  transaction.commit();

  // The entry is in the database by now, but the user interface doesn't show this chat, so it is
  // told nothing.
  if (chat->isHidden()) return owner_.removal->releaseDroppedMessages(message.removedMessages);
  if (metaData) owner_.ephemeral->emitEphemeralMetaData(ListMessage::listAdd, *metaData);
  owner_.publisher->publishMessage(*chat, message);
} catch (const db_error& e) {
  YUL_LOG(4) << owner_ << ": Error injecting broadcast message history entry for " << contact
             << ": " << e.what() << "; ignoring";
}

void Sending::prv_sendInBatches(const std::vector<RecipientAddress>& to, const Draft& draft) {
  YUL_LOG(6) << owner_ << ": Sending broadcast message to " << to.size() << " remote parties";
  constexpr auto chatType = Conversation::Type::ContactChat;
  // Built once, so all batches carry the same message id and the same words.
  auto text = wireText(static_cast<std::int32_t>(core_.ids.next()), draft.text,
                       core_.profile->displayName, chatType);
  text.isBroadcast = true;
  const auto timed = draft.viewTime ? owner_.ephemeral->wrap(text, *draft.viewTime) : nullptr;
  // Both branches of the choice in the loop need a common type, hence the reference to the base.
  const yul::yul_im::MessageTle& plain = text;

  // The lower limit of 1 keeps the loop below moving: with a setting of 0, next would never
  // advance. The type is signed to match the iterator difference in std::min.
  const std::ptrdiff_t batchSize = std::max(owner_.options.maxBroadcastContacts, 1u);
  for (auto next = to.begin(); next != to.end();) {
    const auto remaining = to.end() - next;
    // Moves next forward and keeps its old place as first. Five addresses in batches of 2 go out
    // as 2, 2 and 1.
    const auto first = std::exchange(next, next + std::min(batchSize, remaining));
    YUL_LOG(6) << owner_ << ": Sending broadcasts to " << next - first << " of " << remaining
               << " remaining contacts. ";
    const auto sent =
        core_.sender.send(timed ? *timed : plain, std::vector(first, next), {.detail = chatType});
    // A batch that fails is only logged, and the next ones are still tried. The history entries
    // keep their state.
    if (sent) {
      core_.counter.messageSent();
    } else {
      YUL_LOG(3) << owner_ << ": Unable to send broadcast text message; result=" << sent.result;
    }
  }
}

}  // namespace kmx::core
