#include "store/people/account_move.h"

#include <utility>

#include "store/people/collateral_changes.h"
#include "store/people/contact.h"
#include "store/query.h"

namespace kmx::data {

using db::Query;
using db::Sql;

namespace {

constexpr auto active = Participant::State::Active, left = Participant::State::Left;

std::optional<User> findByPinAlone(MasterDb& db, const Pin& pin) try {
  auto user = User::find(db, {.pin = pin});
  return user.regId || user.id == 0 ? std::nullopt : std::optional(std::move(user));
} catch (const not_found&) {
  return std::nullopt;
}

// What the former has said stays under his name, but what he was told has yet to reach the user.
void takePlaces(MasterDb& db, User& user, const User& former) {
  std::vector<std::int64_t> chats;
  {
    Query rows(db,
               "select P.ConversationId from Participants P join Conversations C"
               " on C.ConversationId = P.ConversationId"
               " where P.UserId = @id and P.State = @active and C.ChannelId is null");
    rows.bind("@id", former.id).bind("@active", active);
    while (rows.next()) rows >> chats.emplace_back();
  }
  for (const auto id : chats) {
    auto chat = Conversation::loadById(db, id, true);
    if (!succeeds([&] { chat.addParticipant(user, active); })) continue;  // it is full
    chat.addParticipant(former, left);
    const auto from = Participant::loadByConversationAndUser(db, chat, former).id,
               to = Participant::loadByConversationAndUser(db, chat, user).id;
    for (const Sql change : {Sql("update Conversations set OwnerId = @to where OwnerId = @from"),
                             Sql("update or ignore RecipientStates set ParticipantId = @to"
                                 " where ParticipantId = @from")}) {
      Query(db, change).bind("@to", to).bind("@from", from).run();
    }
    if (!chat.isHidden()) user.collateral().changedChats.push_back(std::move(chat));
  }
}

// Keeps the keys of the later acquaintance.
void joinContacts(MasterDb& db, User& user, const User& former) {
  auto contact = Contact::byId(db, *former.contactId);
  Contact::setEncryptedEncryptionKey(db, *user.contactId, contact.encryptedEncryptionKey);
  Contact::setRegistrationPassword(db, *user.contactId, contact.registrationPassword);
  auto gone = Contact::remove(db, std::move(contact), {.recordCollateral = true});
  gone.changes |= User::WholeElement;
  gone.removeIfUnreferenced(db);
  auto& affected = user.collateral().affectedUsers;
  std::erase_if(affected, [&](const User& other) { return other.id == gone.id; });
  affected.push_back(std::move(gone));
}

}  // namespace

User moveAccount(MasterDb& db, std::int64_t registrationId, const Pin& pin) {
  auto user = User::find(db, {.regId = registrationId});
  if (user.pin == pin) return user;
  db::Transaction transaction(db);
  auto former = findByPinAlone(db, pin);
  if (former && former->isContact() && !user.isContact()) {
    std::swap(user, *former);
    user.assignRegId(db, registrationId);
  } else {
    user.assignPin(db, pin);
  }
  if (former) takePlaces(db, user, *former);
  if (former && former->isContact()) joinContacts(db, user, *former);
  transaction.commit();
  return user;
}

}  // namespace kmx::data
