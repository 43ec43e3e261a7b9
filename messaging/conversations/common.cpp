/*
 * Looks up users, participants and chats, works out where the relay reaches a user, and reads
 * members that several requests share. The functions keep no state between calls and get the
 * database from the caller. Lookups that go through ifFound turn a missing record into an empty
 * optional, while other database errors still reach the caller.
 */
#include "messaging/conversations/common.h"

namespace kmx::core::chat {

// The result refers into the user, so it must not outlive him; a temporary user would leave it
// dangling.
const std::optional<data::Pin>& relayPinOf(const data::User& user) {
  return user.channelOwnerPin ? user.channelOwnerPin : user.pin;
}

RecipientAddress addressOf(const data::User& user) {
  return user.channelOwnerPin ? RecipientAddress(user.channelOwnerPin->text()) : user.address();
}

// The result can be shorter than the list of participants, or empty, so positions in the two don't
// correspond.
std::vector<RecipientAddress> addressesOf(const std::vector<Participant>& participants) {
  std::vector<RecipientAddress> addresses;
  for (const auto& participant : participants) {
    if (relayPinOf(participant.user)) addresses.push_back(addressOf(participant.user));
  }
  return addresses;
}

data::User knownUser(db::MasterDb& db, const data::Pin& pin) {
  return data::User::find(db, {.pin = pin});
}

std::optional<Participant> findParticipant(db::MasterDb& db, const Conversation& conversation,
                                           const data::User& user) {
  return ifFound([&] { return Participant::loadByConversationAndUser(db, conversation, user); });
}

// Nobody else leaves such a chat, but others may have spoken in it.
std::vector<Participant> formerEntries(db::MasterDb& db, const Conversation& chat,
                                       const data::User& peer) {
  std::vector<Participant> active, entries;
  // Gives entries only if the peer is the one active participant of a contact chat; a second
  // active one, or another user, yields an empty list.
  if (chat.type() != Conversation::Type::ContactChat ||
      !Participant::loadAllActive(db, chat.id, active) || active.size() != 1 ||
      active.front().user.id != peer.id || !Participant::loadByConversation(db, chat.id, entries)) {
    return {};
  }
  // Drops the peer's active entry too, leaving only those in state Left.
  std::erase_if(entries,
                [](const Participant& entry) { return entry.state != Participant::State::Left; });
  return entries;
}

std::optional<Conversation> findPrivateChat(db::MasterDb& db) {
  return ifFound([&] { return Conversation::loadPrivateContactChat(db); });
}

void requireOpenToMembers(const Conversation& conversation) {
  if (conversation.has(Conversation::Private) || conversation.channelId) {
    throw db_error(printed(conversation) + " can't be a conference");
  }
}

// The constructor hands the participant back through entry, which is then moved to the end of
// party; what the list held before stays.
Conversation chatWith(db::MasterDb& db, data::User& user, std::vector<Participant>& party) {
  std::unique_ptr<Participant> entry;
  Conversation chat(db, user, {}, nullptr, &entry);
  party.push_back(std::move(*entry));
  return chat;
}

void logDuplicate(const ConversationManager& manager, std::int32_t messageId,
                  const Conversation& conversation, const Participant& author) {
  YUL_LOG(4) << manager << ": Discarding duplicate incoming message with id=" << messageId
             << " for conversation " << conversation << " from " << author;
}

data::ConversationUri conversationUriFromJson(const data::JsonReader& body) {
  return body.get("conversationUri").as<data::ConversationUri>();
}

// Takes both 12 and "12" as 12.
std::uint64_t ordinalFromJson(const data::JsonReader& body) {
  const auto id = body.get("id").asValue();
  return id.kind() == yul::json::parser::Kind::String ? id.asFromString<std::uint64_t>()
                                                      : id.as<std::uint64_t>();
}

}  // namespace kmx::core::chat
