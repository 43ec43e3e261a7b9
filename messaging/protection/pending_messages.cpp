/*
 * Keeps outbound messages that a peer refused in the state PendingKeyExchange until an exchange of
 * keys ends, then sends them again or marks them failed. A rejection first changes the stored
 * states, and a Remedy carries out of that step whether to start an exchange and whether to note
 * the refusal in the chat. The end of an exchange comes in through the resend or the fail method,
 * which find the waiting messages by that same state. Nothing is held in memory between the two:
 * the database is the queue.
 */
#include "messaging/protection/pending_messages.h"

#include <array>

#include "messaging/conversations/publisher.h"
#include "messaging/conversations/texts/message_resending.h"
#include "messaging/protection/chat_protection.h"
#include "messaging/protection/key_exchanges.h"
#include "ports/ui/list_message.h"
#include "ports/ui/list_types.h"
#include "protocol/protection/protected_message.h"
#include "runtime/log/log.h"
#include "store/master_db.h"
#include "store/messages/texts/recipient_state.h"
#include "store/query.h"

namespace kmx::core {

using data::Conversation;
using data::Participant;
using data::TextMessage;
using yul::db::db_error;
using yul::yul_im::ProtectedMessageRejected;
using State = TextMessage::State;

void PendingMessages::receiveProtectedMessageRejected(const EnvelopeIn&,
                                                      const ProtectedMessageRejected& message,
                                                      const data::UserWithPin& sender) {
  const auto& from = sender.user;
  YUL_LOG(4) << owner_ << ": ProtectedMessage was rejected by " << from << " due to "
             << message.reason;
  // Both flags start as true, so a rejection whose message, chat or participant can't be found
  // still leads to an exchange: the peer lacks usable keys whether or not the message is known
  // here.
  Remedy remedy;
  try {
    prv_holdBack(message, from, remedy);
  } catch (const data::not_found& error) {
    YUL_LOG(5) << owner_ << ": No message, conversation, or participant found for " << message
               << " and " << from << ": " << error.what();
  } catch (const db_error& error) {
    YUL_LOG(3) << owner_ << ": Failed to update outbound message for " << message << ": "
               << error.what();
  }
  // Runs after the states are stored, so that messages are already waiting when the exchange
  // begins. The entry is added only when no exchange was started, and never for a conference,
  // where addsEntry is false.
  if (remedy.startsExchange &&
      owner_.keyExchanges->initiateAutoPassphrase(from, remedy.addsEntry)) {
    YUL_LOG(5) << owner_ << ": Initiated auto passphrase with " << from
               << " in response to ProtectedMessage being rejected";
  } else if (remedy.addsEntry) {
    addRejectedEntry(from);
  }
}

// Lets the rejected message wait for new keys, and in a conference its recipient too.
void PendingMessages::prv_holdBack(const ProtectedMessageRejected& rejection,
                                   const data::User& from, Remedy& remedy) {
  auto& db = core_.db;
  const auto message = TextMessage::loadOutboundByExternalId(db, rejection.messageId, &from,
                                                             rejection.conversationId);
  const auto conversation = Conversation::loadById(db, message.conversationId, true);
  auto participant = Participant::loadByConversationAndUser(db, conversation, from);
  // Taken before the state is changed below, because the later steps need to know what the
  // participant was when the rejection came.
  const bool isActive = participant.state == Participant::State::Active;
  // A participant already in KeyExchange may wait too: with two texts refused in a row, the first
  // moves him to that state and the second must still be held, not failed. Anything that isn't
  // textual, or is for a participant in another state, fails at once.
  const bool mayWait = TextMessage::isTextual(message.type) &&
                       (isActive || participant.state == Participant::State::KeyExchange);
  const bool isConference = conversation.has(Conversation::Conference);

  // The participant and the recipient change inside the one callback, so resending sees both
  // changes as a single step for this message.
  core_.conversations.resending->changeStates(message.id, [&] {
    if (isConference) {
      if (isActive) participant.setState(db, Participant::State::KeyExchange);
      // Only the first rejection finds the participant Active and starts an exchange; those that
      // follow find him in KeyExchange and start no second one. In a chat of two the remedy keeps
      // its defaults.
      remedy = {.startsExchange = isActive, .addsEntry = false};
    }
    data::RecipientState::updateForPin(db, *from.pin, message.id,
                                       mayWait ? State::PendingKeyExchange : State::Failed);
  });
  // The list is told after the states have changed, and only if the participant did. He is moved
  // away here, so he can't be used below.
  if (isConference && isActive) {
    sendList(core_.ui, kmxds::ListMessage::listChange, kmxds::list::participant,
             std::array{std::move(participant)});
  }
}

// The try covers the whole body, so a database error costs the entry but doesn't reach the caller,
// who is in the middle of handling a refused message.
void PendingMessages::addRejectedEntry(const data::User& peer) try {
  constexpr auto type = TextMessage::Type::ProtectedMessageRejected;
  auto& db = core_.db;
  data::User user(db, peer.id);
  db::Transaction transaction(db);
  std::unique_ptr<Participant> party;
  auto chat = Conversation::getOrCreateContactChat(db, user, {}, party, true);
  // Only the newest message is compared: two refusals in a row give one entry, but refusal, text,
  // refusal gives two. An empty chat has no newest message to load, hence the test of the count
  // first.
  if (chat.messageCount &&
      TextMessage::loadByConversationUriAndOrdinal(db, chat.uri, chat.messageOrdinal).type ==
          type) {
    YUL_LOG(5) << owner_ << ": Not adding a ProtectedMessageRejected message to " << chat
               << "; newest message is already ProtectedMessageRejected";
    return;
  }
  TextMessage entry(db, chat, *party, type, {});
  transaction.commit();
  // Published after the commit, so that no entry is announced that the database might still drop.
  core_.conversations.publisher->publishMessage(chat, entry);
} catch (const db_error& error) {
  YUL_LOG(2) << owner_ << ": Unable to add a ProtectedMessageRejected message to conversation with "
             << peer << ": " << error.what();
}

void PendingMessages::resendPendingMessages(const data::User& user) {
  // In a chat of two there is nobody else to leave out, so no recipient is named. In a conference
  // the user is passed along, because other members may still be waiting for keys of their own.
  prv_forChatsWith(user, [&](auto& chat) { prv_resendPendingKeyExchange(chat, nullptr); });
  std::vector<Conversation> conferences;
  Conversation::loadProtectedConferences(core_.db, user, conferences);
  for (auto& conference : conferences) prv_resendPendingKeyExchange(conference, &user);
}

// Messages that wait in conferences aren't visited and keep their state.
void PendingMessages::failPendingMessages(const data::User& user) {
  prv_forChatsWith(user, [&](auto& chat) { prv_failPendingKeyExchange(chat); });
}

void PendingMessages::prv_forChatsWith(const data::User& user,
                                       const std::function<void(Conversation&)>& visit) const {
  // Each kind of chat has its own try, so an error in the first doesn't keep the second from being
  // visited. The try also spans the visits: a db_error from one chat skips the remaining chats of
  // that kind. That a chat isn't found is normal and goes unlogged.
  const auto with = [&](const char* kind, const auto& visitAll) {
    try {
      visitAll();
    } catch (const data::not_found&) {
    } catch (const db_error& error) {
      YUL_LOG(2) << owner_ << ": Unable to load PendingKeyExchange message(s) for " << kind
                 << " chat with " << user << ": " << error.what();
    }
  };
  with("1:1", [&] {
    for (auto& chat : Conversation::loadOneToOneChats(core_.db, user)) {
      if (!chat.isHidden()) visit(chat);
    }
  });
  with("private", [&] {
    auto chat = owner_.chats->privateChatWith(user);
    visit(chat);
  });
}

bool PendingMessages::prv_loadWaiting(const Conversation& conversation,
                                      std::vector<TextMessage>& messages) const {
  // True with an empty list means that nothing waits; false means that the list can't be relied
  // on, and callers then leave the conversation as it is.
  if (TextMessage::loadForResend(core_.db, State::PendingKeyExchange, messages, conversation.id)) {
    return true;
  }
  YUL_LOG(2) << owner_ << ": Unable to load PendingKeyExchange message(s) for " << conversation;
  return false;
}

void PendingMessages::prv_resendPendingKeyExchange(Conversation& conversation,
                                                   const data::User* to) {
  std::vector<TextMessage> messages;
  if (!prv_loadWaiting(conversation, messages)) return;
  for (auto& message : messages) {
    core_.conversations.resending->resendMessage(message, conversation, State::PendingKeyExchange,
                                                 to);
  }
}

void PendingMessages::prv_failPendingKeyExchange(const Conversation& conversation) {
  std::vector<TextMessage> messages;
  if (!prv_loadWaiting(conversation, messages)) return;
  YUL_LOG(5) << owner_ << ": Failing " << messages.size() << " PendingKeyExchange TextMessages";
  for (const auto& message : messages) {
    std::vector<Participant> recipients;
    // Only recipients still in PendingKeyExchange are loaded, so one whose state has moved on
    // isn't turned to Failed. A message whose recipients can't be loaded is passed over and the
    // next is tried.
    if (Participant::loadResendable(core_.db, message.id, State::PendingKeyExchange, recipients)) {
      core_.conversations.resending->updateRecipientStates(message.id, recipients, State::Failed);
    } else {
      YUL_LOG(3) << owner_ << ": Can't load recipients to fail " << message << "; ignoring";
    }
  }
}

}  // namespace kmx::core
