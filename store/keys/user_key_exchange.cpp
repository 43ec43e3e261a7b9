/*
 * Keeps key exchanges with peers in a table and moves them from state to state. addOutbound and
 * addInbound fill an object and hand it to prv_insert, which retires the peer's active exchanges
 * in the same transaction. Later the authentication methods and fail choose the next state, and
 * update writes it to the row first and then to the object. Operations on many rows collect their
 * changes and pass them to the caller only after the commit. Key names are made from the row's id,
 * so removing an exchange covers both its row and its entries in the key store.
 */
#include "store/keys/user_key_exchange.h"

#include <algorithm>
#include <sstream>

#include "protocol/message_type.h"
#include "runtime/json/reader.h"
#include "runtime/json/writer.h"
#include "runtime/log/log.h"
#include "runtime/text/hex.h"
#include "security/crypto_error.h"
#include "security/key_store/key_store_manager.h"
#include "store/messages/conversations/conversation.h"
#include "store/query.h"

namespace kmx::data {

using db::Bytes;
using db::Insert;
using db::optionalBytes;
using db::Query;
using db::Sql;
using db::SqlText;
using yul::db::blob;

namespace {

constexpr std::string_view className = "kmx::data::UserKeyExchange";

// prv_read takes these columns by position, so a change here needs the same change there.
constexpr Sql baseSelect =
    "select UserKeyExchangeId, UserId, ExternalId, IsInbound, IsAutoPassphrase, Password, Address,"
    " State, ExpectedMessage, IsObsolete, AttemptsMax, AttemptsRemaining, Timestamp, Version,"
    " CryptoPrefix, CryptoEncKey, CryptoHmacKey, CryptoNonce, CryptoProofKey from UserKeyExchanges";

using State = UserKeyExchange::State;
// The SQL spells out the numbers of the states, and the asserts stop the build when the checked
// ones move. The number 3 is in neither list.
constexpr Sql isActive = " and State in (0, 1, 2)";
static_assert(State::Initiated == 0 && State::Authenticate == 1 && State::Progressing == 2);
constexpr Sql isFinished = " and State in (4, 5, 6, 7, 8, 9)";
static_assert(State::Success == 4 && State::FailedCancelledRemote == 9);

// One whose first message was lost must not keep both from ever starting another. A passphrase that
// was typed can still be asked for after days.
constexpr Sql isAwaited = " and (IsAutoPassphrase = 0 or abs(@now - Timestamp) <= 600)";

// removeWhere deletes the keys of exactly these kinds. A new key name method needs its kind here
// too, or its keys outlive the exchange.
constexpr const char* keyKinds[] = {"public",  "private",    "remote",
                                    "signing", "encryption", "shared"};

// For the kind "public" and id 7 this gives kmx::data::UserKeyExchange::public::7. Stored keys are
// found by this text, so another format would lose them.
std::string keyName(const char* kind, std::int64_t id) {
  return "kmx::data::UserKeyExchange::" + std::string(kind) + "::" + std::to_string(id);
}

template <class T>
std::string textOf(const T& value) {
  std::ostringstream text;
  text << value;
  return text.str();
}

}  // namespace

// The runtime_error is a virtual base, so this class has to construct it itself. The id is that of
// our own exchange, which stands.
UserKeyExchange::superior_exists::superior_exists(std::int64_t id)
    : std::runtime_error("kmx::data::UserKeyExchange::superior_exists"), id(id) {}

std::string UserKeyExchange::prv_keyName(const char* kind) const { return keyName(kind, id); }

void UserKeyExchange::prv_read(Query& row) {
  // The row holds a bare number, from which the user's URI is made once the whole row is read.
  std::int64_t userId;
  row >> id >> userId >> blob(externalId) >> isInbound >> isAutoPassphrase >> password >> address >>
      state >> expectedMessage >> isObsolete >> attemptsMax >> attemptsRemaining >> timestamp >>
      version >> blob(crypto.prefix) >> blob(crypto.encKey) >> blob(crypto.hmacKey) >>
      blob(crypto.nonce) >> blob(crypto.proofKey);
  user = UserUri(userId);
}

UserKeyExchange UserKeyExchange::addOutbound(MasterDb& db, const User& peer,
                                             const std::string& externalId,
                                             const std::string& password,
                                             const std::string& address, std::uint8_t attempts,
                                             bool isAutoPassphrase, std::vector<Update>& updates,
                                             std::vector<std::string>& superseded) {
  YUL_LOG(7) << className << ": Adding new key exchange to " << peer;
  UserKeyExchange exchange(db);
  exchange.user = peer.uri();
  exchange.externalId = externalId;
  exchange.isAutoPassphrase = isAutoPassphrase;
  exchange.password = password;
  exchange.address = address;
  exchange.state = State::Initiated;
  exchange.expectedMessage = yul::yul_im::Message::ProtectionKeyExchange2;
  // An automatic passphrase gets a single attempt, whatever the caller asks for. Both counters
  // start equal, and only the remaining one goes down.
  exchange.attemptsMax = exchange.attemptsRemaining = isAutoPassphrase ? 1 : attempts;
  exchange.prv_insert(updates, superseded);
  YUL_LOG(5) << exchange << ": Added new key exchange to " << peer;
  return exchange;
}

UserKeyExchange UserKeyExchange::addInbound(MasterDb& db, const User& peer,
                                            const std::string& externalId,
                                            const std::string& address, std::uint8_t attempts,
                                            yul::yul_im::ProtectionVersion::type version,
                                            const std::string& prefix, bool isAutoPassphrase,
                                            std::vector<Update>& updates) {
  YUL_LOG(7) << className << ": Adding new key exchange from " << peer;
  UserKeyExchange exchange(db);
  exchange.user = peer.uri();
  exchange.externalId = externalId;
  exchange.isInbound = true;
  exchange.isAutoPassphrase = isAutoPassphrase;
  exchange.address = address;
  // The password stays empty for now: the exchange waits in this state until authenticationFailed
  // brings one.
  exchange.state = State::Authenticate;
  exchange.expectedMessage = yul::yul_im::Message::ProtectionKeyExchange3;
  exchange.attemptsMax = exchange.attemptsRemaining = attempts;
  exchange.version = version;
  exchange.crypto.prefix = prefix;
  // This must come before prv_insert, which would retire our own exchange before the two could be
  // compared. When it throws, nothing has been written.
  exchange.prv_checkSuperior(peer);
  // The external ids of the retired exchanges are not passed on here, unlike in addOutbound.
  std::vector<std::string> superseded;
  exchange.prv_insert(updates, superseded);
  YUL_LOG(5) << exchange << ": Added new key exchange from " << peer;
  return exchange;
}

// Of two exchanges that both parties started at once, that of the lower PIN stands. One that the
// peer has answered already doesn't: what he starts after that shows that its end was lost.
void UserKeyExchange::prv_checkSuperior(const User& peer) const {
  if (!peer.pin) {
    throw yul::db::db_error("Cannot check for superior exchange when remote user has no PIN");
  }
  Query row(*db_, Sql("select (select Pin from Profile), UserKeyExchangeId from UserKeyExchanges"
                      " where UserId = @userId and IsInbound = 0 and State = @initiated") +
                      isAwaited);
  row.bind("@userId", peer.id).bind("@initiated", State::Initiated).bind("@now", now());
  // Without an outbound exchange that is still unanswered and awaited there is nothing to compare,
  // and the peer's may be added.
  if (!row.next()) return;
  Pin local;
  std::int64_t other;
  row >> local >> other;
  // With the lower PIN on our side the peer's exchange is refused. Otherwise this returns, and
  // prv_insert then cancels ours.
  if (local < *peer.pin) throw superior_exists(other);
}

void UserKeyExchange::prv_insert(std::vector<Update>& updates,
                                 std::vector<std::string>& superseded) {
  // Changes gather in local lists, so that an exception on the way leaves the caller's lists
  // untouched.
  std::vector<Update> changes;
  std::vector<std::string> retired;
  db::Transaction transaction(*db_);
  // This logs its own errors instead of throwing, so a failure to hide old exchanges doesn't by
  // itself prevent the new one.
  markFinishedObsolete(*db_, changes, user.value());
  std::vector<UserKeyExchange> active;
  {
    // The rows are read to the end and the query is closed before the loop below changes the same
    // table.
    Query rows(*db_, baseSelect + " where UserId = @userId" + isActive);
    rows.bind("@userId", user.value());
    while (rows.next()) active.emplace_back(UserKeyExchange(*db_)).prv_read(rows);
  }
  for (auto& exchange : active) {
    // Both calls below fill this one entry, so the caller gets the new state and the obsolete mark
    // of an exchange together.
    auto& change = changes.emplace_back(Update{.id = exchange.id});
    exchange.fail(State::FailedCancelledLocal, &change);
    exchange.markObsolete(&change);
    retired.push_back(exchange.externalId);
  }
  timestamp = now();
  // The id comes from the insert, so key names are valid only from here on. Of the key fields only
  // the prefix is written; updateCrypto adds the others later.
  id = Insert(*db_, "UserKeyExchanges")
           .put("UserId", user.value())
           .put("ExternalId", Bytes{externalId})
           .put("IsInbound", isInbound)
           .put("IsAutoPassphrase", isAutoPassphrase)
           .put("Password", password)
           .put("Address", address)
           .put("State", state)
           .put("ExpectedMessage", expectedMessage)
           .put("IsObsolete", 0)
           .put("AttemptsMax", attemptsMax)
           .put("AttemptsRemaining", attemptsRemaining)
           .put("Timestamp", timestamp)
           .put("Version", version)
           .put("CryptoPrefix", optionalBytes(crypto.prefix))
           .run();
  transaction.commit();
  // The updates are appended to what the caller has, while the list of superseded ids is replaced.
  std::ranges::move(changes, std::back_inserter(updates));
  superseded = std::move(retired);
}

// The row of a query. The key and what was sought are for the log and the error.
UserKeyExchange UserKeyExchange::prv_load(MasterDb& db, Query& row, const char* key,
                                          const std::string& sought) {
  YUL_LOG(7) << className << ": Loading existing key exchange by " << key;
  // The caller must have bound all parameters, since the first step of the query happens here.
  if (!row.next()) throw not_found("UserKeyExchange with " + sought + " not found");
  UserKeyExchange exchange(db);
  exchange.prv_read(row);
  YUL_LOG(5) << exchange << ": Loaded existing key exchange by " << key;
  return exchange;
}

UserKeyExchange UserKeyExchange::prv_loadById(MasterDb& db, std::int64_t id, const char* key) {
  Query row(db, baseSelect + " where UserKeyExchangeId = @id");
  return prv_load(db, row.bind("@id", id), key, "id=" + std::to_string(id));
}

UserKeyExchange UserKeyExchange::loadById(MasterDb& db, std::int64_t id) {
  return prv_loadById(db, id, "id");
}

// Only the id is taken from the JSON element; everything else comes from the database, and an
// unknown id throws not_found.
UserKeyExchange::UserKeyExchange(const ListRequest& request, const JsonReader& element)
    : UserKeyExchange(prv_loadById(request.db, idMember(element), "JSON")) {}

// The external id is sought together with the user, so the same bytes from another peer find
// nothing. They are not text, which is why they are bound as bytes and printed as hex.
UserKeyExchange UserKeyExchange::loadByExternalId(MasterDb& db, const User& peer,
                                                  const std::string& externalId) {
  const yul::string::Hex printedId{externalId.data(), externalId.size()};
  Query row(db, baseSelect + " where UserId = @userId and ExternalId = @externalId");
  row.bind("@userId", peer.id).bind("@externalId", Bytes{externalId});
  return prv_load(db, row, "external id",
                  "userId=" + std::to_string(peer.id) + " and externalId=0x" + textOf(printedId));
}

// Rows are appended as they are read, so after a false result the list may hold a part of them.
bool UserKeyExchange::loadAll(const ListRequest& request, std::vector<UserKeyExchange>& exchanges) {
  return succeeds([&] {
    Query rows(request.db, baseSelect);
    while (rows.next()) exchanges.emplace_back(UserKeyExchange(request.db)).prv_read(rows);
  });
}

bool UserKeyExchange::loadMatching(const ListRequest& request,
                                   std::vector<UserKeyExchange>& exchanges) {
  constexpr const char* failure = ": Failed to load matching elements: ";
  try {
    // Reading the criteria can throw a parser error, which is caught below apart from the database
    // errors that succeeds handles.
    const auto uri = request.criteria->getOptional<UserUri>("userUri");
    const auto state = request.criteria->getOptional<State::type>("state");
    return succeeds(className, failure, [&] {
      // A state that wasn't given is bound as null, which makes the condition true for all rows.
      // The user's condition is added only when needed, and its parameter must then be bound as
      // well.
      SqlText sql = baseSelect + " where (@state is null or State = @state)";
      if (uri) sql += " and UserId = @userId";
      Query rows(request.db, sql);
      rows.bind("@state", state);
      if (uri) rows.bind("@userId", uri->value());
      while (rows.next()) exchanges.emplace_back(UserKeyExchange(request.db)).prv_read(rows);
    });
  } catch (const yul::json::parser::exception& e) {
    YUL_LOG(2) << className << failure << e.what();
    return false;
  }
}

bool UserKeyExchange::hasActiveOutbound(MasterDb& db, const User& peer) {
  // Older automatic exchanges don't count although their state is still active, so a lost first
  // message blocks new ones only for a while. That condition is what needs @now.
  return Query(db, Sql("select 1 from UserKeyExchanges where UserId = @userId and IsInbound = 0") +
                       isActive + isAwaited)
      .bind("@userId", peer.id)
      .bind("@now", now())
      .next();
}

namespace {

// Writes the update to all exchanges that the statement finds. A new state is a final one.
void changeAll(MasterDb& db, const char* failure, const SqlText& ids,
               std::optional<std::int64_t> userId, const UserKeyExchange::Update& update,
               std::vector<UserKeyExchange::Update>& updates) {
  std::vector<UserKeyExchange::Update> changes;
  if (succeeds(className, failure, [&] {
        db::Transaction transaction(db);
        {
          // The user's condition is appended with "and", so each statement passed in must already
          // have a where clause.
          Query rows(db, userId ? ids + " and UserId = @userId" : ids);
          if (userId) rows.bind("@userId", *userId);
          while (rows.next()) rows >> changes.emplace_back(update).id;
        }
        for (const auto& each : changes) {
          db::Update change(db, "UserKeyExchanges");
          change.set("State", each.state).set("IsObsolete", each.isObsolete);
          // A finished exchange waits for no message, so the expected one is cleared along with
          // the new state.
          if (each.state) change.put("ExpectedMessage", std::nullopt);
          change.where("UserKeyExchangeId", each.id).run();
        }
        transaction.commit();
      })) {
    // Reached only after the commit; on failure the caller's list stays as it was.
    std::ranges::move(changes, std::back_inserter(updates));
  }
}

}  // namespace

void UserKeyExchange::markFinishedObsolete(MasterDb& db, std::vector<Update>& updates,
                                           std::optional<std::int64_t> userId) {
  // Finished means states 4 to 9, so failed exchanges are marked as well as successful ones.
  changeAll(db, ": Failed to mark Successful key exchanges as obsolete: ",
            Sql("select UserKeyExchangeId from UserKeyExchanges where IsObsolete = 0") + isFinished,
            userId, {.isObsolete = true}, updates);
}

void UserKeyExchange::cancelAllActive(MasterDb& db, std::vector<Update>& updates,
                                      std::optional<std::int64_t> userId) {
  // The "where 1" is true for every row and is there so that changeAll can append its condition on
  // the user. Unlike prv_insert, this doesn't mark the exchanges obsolete.
  changeAll(db, ": Failed to cancel all active key exchanges: ",
            Sql("select UserKeyExchangeId from UserKeyExchanges where 1") + isActive, userId,
            {.state = State::FailedCancelledLocal}, updates);
}

namespace {

// Removes the exchanges that the condition on @id selects, and their keys when that is committed.
bool removeWhere(MasterDb& db, const std::string& what, const SqlText& condition,
                 std::optional<std::int64_t> id, std::vector<UserKeyExchange::Removed>& removed) {
  // What is found here is read before the rows go, since the caller needs the external id, state
  // and user of exchanges that no longer exist.
  std::vector<UserKeyExchange::Removed> found;
  if (!succeeds(className, ": Failed to remove " + what + ": ", [&] {
        db::Transaction transaction(db);
        {
          Query rows(db, Sql("select UserKeyExchangeId, ExternalId, State, UserId"
                             " from UserKeyExchanges") +
                             condition + " order by UserKeyExchangeId");
          if (id) rows.bind("@id", *id);
          while (rows.next()) {
            UserKeyExchange::State::type state;
            std::int64_t exchange, userId;
            std::string externalId;
            rows >> exchange >> blob(externalId) >> state >> userId;
            found.push_back({exchange, externalId, state, User(db, userId)});
          }
        }
        for (const auto& exchange : found) {
          Query(db, "delete from UserKeyExchanges where UserKeyExchangeId = @id")
              .bind("@id", exchange.id)
              .run();
        }
        for (const auto& exchange : found) {
          for (const auto* kind : keyKinds) {
            const auto name = keyName(kind, exchange.id);
            YUL_LOG(7) << className << ": Deleting key \"" << name << '"';
            // A key that can't be deleted is logged and passed over, so it stops neither the other
            // keys nor the removal of the rows.
            try {
              db.keyStore().remove(name);
            } catch (const yul::crypto::crypto_error& e) {
              YUL_LOG(3) << className << ": Failed to delete key \"" << name << "\": " << e.what()
                         << "; key will remain in keystore";
            }
          }
        }
        transaction.commit();
      })) {
    return false;
  }
  // Only removals that were committed are reported.
  std::ranges::move(found, std::back_inserter(removed));
  return true;
}

}  // namespace

std::optional<UserKeyExchange::Removed> UserKeyExchange::remove(MasterDb& db, std::int64_t id) {
  std::vector<Removed> removed;
  removeWhere(db, "id=" + std::to_string(id), Sql(" where UserKeyExchangeId = @id"), id, removed);
  // Empty both when no such exchange exists and when the removal failed; only the log tells the
  // two apart.
  if (removed.empty()) return std::nullopt;
  return std::move(removed.front());
}

void UserKeyExchange::removeAll(MasterDb& db, std::vector<Removed>& removed) {
  removeWhere(db, "all records", Sql(""), std::nullopt, removed);
}

void UserKeyExchange::removeForConversation(MasterDb& db, const Conversation& conversation,
                                            std::vector<Removed>& removed) {
  // Exchanges are found through the conversation's messages, so one that no matching message
  // refers to stays, even if it is with the same user.
  removeWhere(db, "all records for " + textOf(conversation),
              Sql(" where UserKeyExchangeId in (select UserKeyExchangeId from TextMessages"
                  " where ConversationId = @id and Type != 0)"),
              conversation.id, removed);
}

bool UserKeyExchange::removeForUser(MasterDb& db, const User& user, std::vector<Removed>& removed) {
  // True also when the user had no exchanges; false only after an error.
  return removeWhere(db, "all records for " + textOf(user), Sql(" where UserId = @id"), user.id,
                     removed);
}

void UserKeyExchange::update(const std::optional<std::string>& newPassword, State::type newState,
                             bool useAttempt, Update* changes) {
  // The row is written first: if that throws, the object still shows the old values. A null
  // password keeps the stored one, and a used attempt counts as 1, with 0 as the floor.
  Query(*db_,
        "update UserKeyExchanges set Password = coalesce(@password, Password), State = @state,"
        " ExpectedMessage = case when @isFinished then null else ExpectedMessage end,"
        " AttemptsRemaining = max(AttemptsRemaining - @dec, 0)"
        " where UserKeyExchangeId = @id")
      .bind("@password", newPassword)
      .bind("@state", newState)
      .bind("@isFinished", isFinishedState(newState))
      .bind("@dec", useAttempt)
      .bind("@id", id)
      .run();
  // Stands in when the caller wants no changes, so that the lines below need no checks.
  Update ignored;
  auto& told = changes ? *changes : ignored;
  told.id = id;
  if (newPassword) told.password = password = *newPassword;
  // A state that stays the same is not reported, though it was written.
  if (newState != state) told.state = state = newState;
  if (isFinishedState(newState)) expectedMessage.reset();
  if (useAttempt) {
    if (attemptsRemaining) --attemptsRemaining;
    told.attemptsRemaining = attemptsRemaining;
  }
}

bool UserKeyExchange::fail(State::type newState, Update* changes) {
  if (!isFailureState(newState)) {
    throw yul::db::db_error("Refusing to fail with non-failure state=" + textOf(newState));
  }
  // An exchange that has failed keeps its first reason. One that succeeded can still be made to
  // fail.
  if (isFailureState(state)) return false;
  update(std::nullopt, newState, false, changes);
  return true;
}

bool UserKeyExchange::authenticationFailed(const std::string& newPassword, Update* changes) {
  if (state != State::Authenticate) return false;
  // With no attempt left the new passphrase is dropped and the exchange fails. That still returns
  // true, as a change was written.
  if (!attemptsRemaining) return fail(State::FailedAuthError, changes);
  // The attempt is used up here, when the passphrase is entered, and not when it proves wrong: 3
  // becomes 2.
  update(newPassword, State::Progressing, true, changes);
  return true;
}

bool UserKeyExchange::authenticationInvalid(Update* changes) {
  switch (state) {
    case State::Initiated:
      // The last attempt isn't counted down but ends the exchange. With 3 attempts, two wrong
      // answers leave 2 and then 1, and the third fails; an automatic passphrase fails at the
      // first.
      if (attemptsRemaining <= 1) return fail(State::FailedAuthError, changes);
      update(std::nullopt, State::Initiated, true, changes);
      return true;
    case State::Progressing:
      // authenticationFailed has already taken the attempt, so 0 means that this was the last one.
      // With 3 attempts the third wrong passphrase ends the exchange, just as on the outbound
      // side.
      if (!attemptsRemaining) return fail(State::FailedAuthError, changes);
      // Back to waiting for another passphrase, without using an attempt a second time.
      update(std::nullopt, State::Authenticate, false, changes);
      return true;
    default:
      // A wrong passphrase isn't expected in the other states, so the exchange is cancelled; if it
      // had failed already, this returns false.
      return fail(State::FailedCancelledLocal, changes);
  }
}

void UserKeyExchange::updateCrypto(const Update& changes) {
  // The optional is double: without the outer value the expected message stays, while an outer
  // value that holds nothing clears it.
  const auto expected = changes.expectedMessage.value_or(expectedMessage);
  db::Update(*db_, "UserKeyExchanges")
      .set("Version", changes.version)
      .put("ExpectedMessage", expected)
      .setBytes("CryptoPrefix", changes.crypto.prefix)
      .setBytes("CryptoEncKey", changes.crypto.encKey)
      .setBytes("CryptoHmacKey", changes.crypto.hmacKey)
      .setBytes("CryptoNonce", changes.crypto.nonce)
      .setBytes("CryptoProofKey", changes.crypto.proofKey)
      .where("UserKeyExchangeId", id)
      .run();
  version = changes.version.value_or(version);
  expectedMessage = expected;
  for (const auto key :
       {&Crypto::prefix, &Crypto::encKey, &Crypto::hmacKey, &Crypto::nonce, &Crypto::proofKey}) {
    // Keys that are missing from the changes keep their present value, so they can arrive over
    // several calls.
    if (changes.crypto.*key) crypto.*key = changes.crypto.*key;
  }
}

void UserKeyExchange::markObsolete(Update* changes) {
  // An error is logged and not thrown. The object and the caller's update are marked only after
  // the row was written.
  succeeds(textOf(*this), ": Failed to mark key exchanges as obsolete: ", [&] {
    Query(*db_, "update UserKeyExchanges set IsObsolete = 1 where UserKeyExchangeId = @id")
        .bind("@id", id)
        .run();
    isObsolete = true;
    if (changes) {
      changes->id = id;
      changes->isObsolete = true;
    }
  });
}

void UserKeyExchange::toJson(JsonWriter& element) const {
  // The password is included, but the external id, expected message, version and key fields are
  // not.
  element.add("id", id)
      .add("userUri", user.text())
      .add("password", password)
      .add("address", address)
      .add("state", nameOf(state))
      .add("isObsolete", isObsolete)
      .addNumber("attemptsMax", attemptsMax)
      .addNumber("attemptsRemaining", attemptsRemaining)
      .add("isInbound", isInbound)
      .add("isAutoPassphrase", isAutoPassphrase)
      .add("timestamp", timestamp);
}

void UserKeyExchange::Update::toJson(JsonWriter& element) const {
  // Beside the id only fields that have a value are written, so an absent one means unchanged.
  // Changes of version, expected message and keys don't appear.
  element.add("id", id).addOptional("password", password);
  if (state) element.add("state", nameOf(*state));
  element.addOptional("isObsolete", isObsolete)
      .addOptionalNumber("attemptsRemaining", attemptsRemaining);
}

std::ostream& operator<<(std::ostream& out, const UserKeyExchange& exchange) {
  // This text goes into the log, so the password and the keys are left out.
  return out << className << "[id=" << exchange.id << " userId=" << exchange.user.value()
             << " state=" << exchange.state << (exchange.isAutoPassphrase ? " auto]" : " manual]");
}

}  // namespace kmx::data
