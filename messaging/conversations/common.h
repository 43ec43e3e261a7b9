#pragma once

#include <optional>
#include <vector>

#include "messaging/conversations/conversation_manager.h"
#include "messaging/conversations/publisher.h"
#include "ports/analytics/counter.h"
#include "ports/relay/yul_im_sender.h"
#include "ports/ui/list_message.h"
#include "ports/ui/list_types.h"
#include "runtime/json/reader.h"
#include "runtime/log/log.h"
#include "runtime/text/printed.h"
#include "store/id_generator.h"
#include "store/master_db.h"
#include "store/messages/conversations/conversation.h"
#include "store/messages/texts/text_message.h"
#include "store/profile/profile.h"
#include "store/query.h"

// What the sources of this folder share; nobody else includes it.
namespace kmx::core::chat {

using data::Conversation;
using data::Participant;
using db::Transaction;
using kmxds::ListMessage;
using yul::db::db_error;
using yul::string::printed;
using yul::yul_im::Capabilities;
using yul::yul_im::RecipientAddress;
using JsonError = yul::json::parser::exception;
using MessageState = data::TextMessage::State;
using MessageType = data::TextMessage::Type;

// Where a user is reached: one who stands for a channel at its owner's PIN.
const std::optional<data::Pin>& relayPinOf(const data::User& user);
RecipientAddress addressOf(const data::User& user);
// Without those who have no PIN.
std::vector<RecipientAddress> addressesOf(const std::vector<Participant>& participants);

// The user who has a PIN; throws data::not_found.
data::User knownUser(db::MasterDb& db, const data::Pin& pin);

// What loading gives, unless it throws data::not_found.
template <class Load>
auto ifFound(Load load) -> std::optional<decltype(load())> {
  try {
    return load();
  } catch (const data::not_found&) {
    return std::nullopt;
  }
}

std::optional<Participant> findParticipant(db::MasterDb& db, const Conversation& conversation,
                                           const data::User& user);

// As whom the peer of a chat of two was known before it turned out who he is.
std::vector<Participant> formerEntries(db::MasterDb& db, const Conversation& chat,
                                       const data::User& peer);
std::optional<Conversation> findPrivateChat(db::MasterDb& db);
inline bool isOwn(const Conversation& conversation) {
  return conversation.isOwnedByLocalUser.value_or(false);
}

// Throws db_error for a private chat and for a channel's: nobody joins or leaves those.
void requireOpenToMembers(const Conversation& conversation);

// Finds, shows or makes the chat with a user, and appends his entry in it.
Conversation chatWith(db::MasterDb& db, data::User& user, std::vector<Participant>& party);

// For the log: a record that isn't there is less of an error than any other of the database.
inline int levelOf(const db_error& error, int ifNotFound, int otherwise = 2) {
  return dynamic_cast<const data::not_found*>(&error) ? ifNotFound : otherwise;
}

// A peer's message that has come to nothing.
void logUnhandled(const ConversationManager& manager, const auto& message, const db_error& error) {
  const int level = levelOf(error, 5);
  YUL_LOG(level) << manager << (level == 5 ? ": Ignoring " : ": Database error handling ")
                 << message << ": " << error.what();
}

// A message that its sender has sent again.
void logDuplicate(const ConversationManager& manager, std::int32_t messageId,
                  const Conversation& conversation, const Participant& author);

// Members of requests.
data::ConversationUri conversationUriFromJson(const data::JsonReader& body);
std::uint64_t ordinalFromJson(const data::JsonReader& body);  // "id": a number, or its digits

// Counts an event when the scope ends, unless it was decided not to. The first decision holds.
class CountOnExit {
 public:
  using Operation = void (metrics::Counter::*)() const;

  CountOnExit(const metrics::Counter& counter, Operation operation, bool byDefault)
      : counter_(counter), operation_(operation), byDefault_(byDefault) {}
  ~CountOnExit() {
    if (decision_.value_or(byDefault_)) (counter_.*operation_)();
  }
  CountOnExit(const CountOnExit&) = delete;
  CountOnExit& operator=(const CountOnExit&) = delete;

  void decide(bool count) { decision_ = decision_.value_or(count); }

 private:
  const metrics::Counter& counter_;
  const Operation operation_;
  const bool byDefault_;
  std::optional<bool> decision_;
};

}  // namespace kmx::core::chat
