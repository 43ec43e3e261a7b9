/*
 * Settles which user record stands for an account, known by its registration id, when it turns up
 * on a device, known by its pin. examineClaim sorts such a claim into cases, and listedAccount
 * skips the move when the pin is no news. moveAccount does the work in one transaction: it finds
 * the record of the account and that of the device, picks the one to live on as user, and moves
 * keys, blocks, chats and contact data over from the other, former. What this changes for others
 * is gathered in user.collateral().
 */
#include "store/people/account_move.h"

#include <utility>

#include "runtime/log/log.h"
#include "security/crypto_error.h"
#include "security/key_store/key_store_manager.h"
#include "store/master_db.h"
#include "store/people/blocking.h"
#include "store/people/collateral_changes.h"
#include "store/people/contact.h"
#include "store/query.h"

namespace kmx::data {

using db::Query;
using db::Sql;

namespace {

// Turns only not_found into an empty result. Other errors go on to the caller.
std::optional<User> findUser(MasterDb& db, const User::Fields& identity) try {
  return User::find(db, identity);
} catch (const not_found&) {
  return std::nullopt;
}

constexpr auto active = Participant::State::Active, left = Participant::State::Left;

// What somebody has vouched for belongs to the device, too.
void takeSigningKey(const Conversation& chat, const User& user, const User& former) try {
  // The pins are equal when former was the record of the device that user is now on. After the
  // swap in moveAccount they differ, and the key isn't passed on.
  if (chat.has(Conversation::Protected) && user.pin == former.pin) {
    chat.passSigningKey(former, user);
  }
} catch (const yul::crypto::crypto_error& error) {
  YUL_LOG(3) << "kmx::data::moveAccount: " << user << " can't be read in " << chat << ": "
             << error.what();
}

// What the former has said stays under his name, but what he was told has yet to reach the user. If
// both were told, that counts which went to the device.
void takePlaces(MasterDb& db, User& user, const User& former) {
  // The ids are read in full first, because the loop changes the Participants that this query
  // selects by.
  const auto chats = Query(db,
                           "select P.ConversationId from Participants P join Conversations C"
                           " on C.ConversationId = P.ConversationId"
                           " where P.UserId = @id and P.State = @active and C.ChannelId is null")
                         .bind("@id", former.id)
                         .bind("@active", active)
                         .column<std::int64_t>();
  for (const auto id : chats) {
    auto chat = Conversation::loadById(db, id, true);
    // The user is let in before the former leaves, so in a full chat the former keeps his place.
    if (!succeeds([&] { chat.addParticipant(user, active); })) continue;  // it is full
    chat.addParticipant(former, left);
    const auto from = Participant::loadByConversationAndUser(db, chat, former).id,
               to = Participant::loadByConversationAndUser(db, chat, user).id;
    for (const Sql change :
         {Sql("update Conversations set OwnerId = @to where OwnerId = @from"),
          user.pin == former.pin ? Sql("update or replace RecipientStates set ParticipantId = @to"
                                       " where ParticipantId = @from")
                                 : Sql("update or ignore RecipientStates set ParticipantId = @to"
                                       " where ParticipantId = @from")}) {
      Query(db, change).bind("@to", to).bind("@from", from).run();
    }
    // Clears what "or ignore" has left behind.
    Query(db, "delete from RecipientStates where ParticipantId = @from").bind("@from", from).run();
    takeSigningKey(chat, user, former);
    if (!chat.isHidden()) user.collateral().changedChats.push_back(std::move(chat));
  }
}

// Whoever is blocked stays so under his number.
void takeBlocks(MasterDb& db, User& user, const User& former) {
  auto& others = user.collateral();
  for (auto& item : UserBlockedItem::loadOfUser(db, former.uri())) {
    others.addedBlockedItems.push_back(UserBlockedItem::add(db, user.uri(), item.type, item.app));
    std::optional<RemovedUser> removedUser;
    // Taking away the block may remove the last reference to the blocked record, which is then
    // reported as a removed user.
    UserBlockedItem::remove(db, item.user, item.type, item.app, &removedUser);
    if (removedUser) others.removedUsers.push_back(*removedUser);
    others.removedBlockedItems.push_back(std::move(item));
  }
}

// Keys belong to a device: the former's are the user's now.
void takeKeys(MasterDb& db, User& user, const User& former) try {
  auto& keys = db.keyStore();
  const std::pair<std::string, std::string> names[] = {
      {former.signingKeyName(), user.signingKeyName()},
      {former.encryptionKeyName(), user.encryptionKeyName()},
      {former.sharedKeyName(), user.sharedKeyName()}};
  // All three are copied before any is removed, so an error while copying leaves the former's keys
  // complete. Protection is switched on only when everything has worked.
  for (const auto& [from, to] : names) {
    std::string key;
    keys.load(from, key);
    keys.store(to, key);
  }
  for (const auto& [from, to] : names) keys.remove(from);
  user.setProtectionEnabled(db, true);
  user.collateral().hasKeysOfDevice = true;
} catch (const yul::crypto::crypto_error& error) {
  YUL_LOG(3) << "kmx::data::moveAccount: " << user << " needs new keys: " << error.what();
}

// Whoever comes from the device that the account has left is somebody else.
void leaveDevice(MasterDb& db, User& user, const User& former) {
  auto& others = user.collateral();
  for (auto& other : others.affectedUsers) {
    if (other.id != former.id || !other.pin) continue;
    Query(db, "update Users set Pin = null where UserId = @id").bind("@id", other.id).run();
    // Has to come before the exchange, which empties other.pin.
    others.pinsAffected.insert(*other.pin);
    others.removedPinToUsers.push_back(*std::exchange(other.pin, std::nullopt));
  }
}

// Keeps the keys of the later acquaintance, and the exchange of new ones that is under way.
void joinContacts(MasterDb& db, User& user, const User& former) {
  // Called only when both are contacts: if just the former was one, moveAccount has swapped the
  // two. So both contactIds can be dereferenced.
  auto contact = Contact::byId(db, *former.contactId);
  // An empty value of the former must not wipe out what the user has.
  if (!contact.encryptedEncryptionKey.empty()) {
    Contact::setEncryptedEncryptionKey(db, *user.contactId, contact.encryptedEncryptionKey);
  }
  if (!contact.registrationPassword.empty()) {
    Contact::setRegistrationPassword(db, *user.contactId, contact.registrationPassword);
  }
  std::optional<std::uint32_t> requestId;
  std::optional<std::string> privateKey;
  if (Contact::loadKeyExchangeRequest(db, contact.id, requestId, privateKey) && requestId) {
    Contact::setKeyExchangeRequest(db, *user.contactId, *requestId, privateKey.value_or(""));
  }
  // Moves contact away, so all that is to be kept has been copied above.
  auto gone = Contact::remove(db, std::move(contact), {.recordCollateral = true});
  gone.changes |= User::WholeElement;
  gone.removeIfUnreferenced(db);
  auto& affected = user.collateral().affectedUsers;
  // Drops earlier entries for the same user, leaving the one with the latest state.
  std::erase_if(affected, [&](const User& other) { return other.id == gone.id; });
  affected.push_back(std::move(gone));
}

}  // namespace

// Who is blocked stays who he is on his device, whatever he names.
Claim examineClaim(MasterDb& db, std::int64_t registrationId, const Pin& pin) try {
  const auto named = findUser(db, {.regId = registrationId}), there = findUser(db, {.pin = pin});
  // The user with id 0 is the local one, and no claim may touch that record.
  const bool isLocal = (named && named->id == 0) || (there && there->id == 0);
  if (isLocal || (named && named->pin == pin)) return Claim::Settled;
  const bool hasOther = there && there->regId;
  if (hasOther && UserBlockedItem::isBlocked(db, there->uri())) return Claim::Settled;
  // If account 7 is known with pin A and now names pin B, that is Moved. If 7 is unknown, it is
  // Second when the user at B has another registration id, and New when there is none.
  return named ? Claim::Moved : hasOther ? Claim::Second : Claim::New;
} catch (const yul::db::db_error&) {
  // When the store can't be read, the claim is treated as settled, so that it sets off no move.
  return Claim::Settled;
}

bool isOfBlocked(MasterDb& db, std::int64_t registrationId, const Pin& pin) {
  const auto named = findUser(db, {.regId = registrationId}), there = findUser(db, {.pin = pin});
  // True only if the account is named from a pin other than its known one, its user is blocked,
  // and neither that user nor the one at the pin is a contact.
  return named && named->pin != pin && !named->isContact() && !(there && there->isContact()) &&
         UserBlockedItem::isBlocked(db, named->uri());
}

User listedAccount(MasterDb& db, std::int64_t registrationId, const Pin& pin) {
  // No news is the pin of the local user, or one that equals the contact's ServerPin. The latter
  // holds even if the user's current Pin differs, so a list that repeats an old pin doesn't move
  // the account back.
  const bool isNoNews = Query(db,
                              "select 1 from Users where UserId = 0 and Pin = @pin union all"
                              " select 1 from Users join Contacts using (UserId)"
                              " where RegIdIdent = @id and ServerPin = @pin")
                            .bind("@id", registrationId)
                            .bind("@pin", pin)
                            .next();
  return isNoNews ? User::findOrCreate(db, {.regId = registrationId})
                  : moveAccount(db, registrationId, pin);
}

User moveAccount(MasterDb& db, std::int64_t registrationId, const Pin& pin) {
  db::Transaction transaction(db);
  auto user = User::findOrCreate(db, {.regId = registrationId, .pin = pin});
  // The record was found by its pin and had no registration id so far.
  if (!user.regId) user.assignRegId(db, registrationId);
  if (user.pin == pin) {
    transaction.commit();
    return user;
  }
  auto former = findUser(db, {.pin = pin});
  // A record with a registration id of its own is another account, so its chats and blocks aren't
  // taken over.
  if (former && former->regId) former.reset();
  // The contact's record is the one to live on. If the account is record 5, no contact, and the
  // device is record 9, a contact, then user becomes 9 and former becomes 5.
  if (former && former->isContact() && !user.isContact()) {
    std::swap(user, *former);
    UserBlockedItem::removeBlocks(db, former->uri(), user.collateral().removedBlockedItems);
    user.assignRegId(db, registrationId);
    leaveDevice(db, user, *former);
    user.collateral().hasKeysOfDevice = true;  // or none: the chats that he takes over had others
  } else {
    // Must precede takePlaces, which compares the pins of the two. The copy in former still has
    // the device's pin.
    user.assignPin(db, pin);
    if (former && former->protectionEnabled) takeKeys(db, user, *former);
    if (former && user.isContact()) {
      // A contact doesn't inherit the former's blocks. They are dropped instead.
      UserBlockedItem::removeBlocks(db, former->uri(), user.collateral().removedBlockedItems);
    } else if (former) {
      takeBlocks(db, user, *former);
    }
  }
  // Before joinContacts, which may remove the former's record once nothing refers to it any more.
  if (former) takePlaces(db, user, *former);
  if (former && former->isContact()) joinContacts(db, user, *former);
  transaction.commit();
  return user;
}

}  // namespace kmx::data
