/*
 * Loads users from the database and changes them, and moves an identity such as a PIN or
 * registration id from one user to another. Reading goes through baseSelect and prv_read, which
 * add the contact's fields where there is a contact. Changes are written to the row and to the
 * object, and set bits in changes that tell what to report. What an assignment does to the former
 * holder is noted in collateral() of the user who gained. User 0 is the local user, who takes no
 * part in such moves, and a remote user is deleted once nothing refers to him.
 */
#include "store/people/user.h"

#include <filesystem>
#include <sstream>

#include "protocol/packet.h"
#include "runtime/json/reader.h"
#include "runtime/json/writer.h"
#include "runtime/log/log.h"
#include "runtime/text/utf.h"
#include "security/crypto_error.h"
#include "security/key_store/key_store_manager.h"
#include "store/files.h"
#include "store/people/blocking.h"
#include "store/people/collateral_changes.h"
#include "store/people/contact_list_request.h"
#include "store/people/emittable_user.h"
#include "store/people/text_limits.h"
#include "store/profile/profile.h"
#include "store/query.h"

namespace kmx::data {

using db::Query;
using db::Sql;
using db::Update;

namespace {

// The columns have to stay in the order in which prv_read takes them. The left join keeps users
// without a contact, whose C columns are then null. There is no where clause, so that each caller
// can add its own.
constexpr Sql baseSelect =
    "select U.UserId, U.RegIdIdent, U.Pin, U.QaidEcoIdIdent, U.EmailIdent, U.NfcCookieIdent,"
    " U.ChannelIdIdent, U.ChannelOwnerPin, U.VanityPin, U.DisplayName, U.ClientVersion,"
    " U.ClientCapabilities, U.ProtectionEnabled, U.OrgId, U.SystemNotifications,"
    " U.LastConnectedTime, C.ContactId, C.Nickname, C.CategoryId, C.AvatarHash, C.PersonalMessage,"
    " C.PersonalMessageTimestamp, C.PersonalMessagePcid, C.NowPlayingMessage, C.CurrentStatus,"
    " C.IsStatusBusy, C.Location, C.Timezone"
    " from Users U left join Contacts C on C.UserId = U.UserId";

// A condition on the table Users, which must not have an alias where this is used. The local user
// and channels are exempt. Each table whose rows keep a user alive has its line here; one that is
// left out would lose its user while still pointing to him.
constexpr Sql unreferenced =
    "UserId != 0 and ChannelIdIdent is null"
    " and not exists (select 1 from Contacts X where X.UserId = Users.UserId)"
    " and not exists (select 1 from UserBlockedItems X where X.UserId = Users.UserId)"
    " and not exists (select 1 from Invitations X where X.UserId = Users.UserId)"
    " and not exists (select 1 from DownloadInvitations X where X.UserId = Users.UserId)"
    " and not exists (select 1 from Participants X where X.UserId = Users.UserId)"
    " and not exists (select 1 from FileTransfers X where X.UserId = Users.UserId)"
    " and not exists (select 1 from ConfInviteRequests X where X.InvitedUserId = Users.UserId)"
    " and not exists (select 1 from UserKeyExchanges X where X.UserId = Users.UserId)";

// Of a user, or of the fields by which one is looked up.
void printIdentities(std::ostream& out, const auto& fields) {
  // Works for both User and Fields because their members have the same names. For eco id, e-mail
  // address and cookie only the name is printed, since the text ends up in logs and exceptions.
  if (fields.regId) out << " regId=" << *fields.regId;
  if (fields.pin) out << " pin=" << *fields.pin;
  if (fields.ecoId) out << " ecoId";
  if (fields.email) out << " email";
  if (fields.cookie) out << " cookie";
  if (fields.channelId) out << " channelId=" << *fields.channelId;
}

}  // namespace

// These are defaulted here, where CollateralChanges is complete, because destroying what
// collateral_ holds needs the full type.
User::User() = default;
User::User(User&&) noexcept = default;
User& User::operator=(User&&) noexcept = default;
User::~User() = default;

// Takes the 28 columns of baseSelect in their order. Those of the contact are null for a user
// without one, so they are read into optionals first and then become empty texts and zeros. Only
// contactId tells a missing contact from one with an empty nickname.
void User::prv_read(Query& row) {
  std::optional<std::string> nickname, avatarHash, message, nowPlaying, status;
  std::optional<std::int64_t> categoryId, time;
  std::optional<bool> busy;
  row >> id >> regId >> pin >> ecoId >> email >> cookie >> channelId >> channelOwnerPin >>
      vanityPin >> displayName >> clientVersion >> capabilities >> protectionEnabled >> orgId >>
      systemNotifications >> lastConnectedTime >> contactId >> nickname >> categoryId >>
      avatarHash >> message >> time >> details.personalMessagePcid >> nowPlaying >> status >>
      busy >> details.location >> details.timezone;
  // The local variable hides the member, hence this->.
  this->nickname = nickname.value_or("");
  details.categoryId = categoryId.value_or(0);
  details.avatarHash = avatarHash.value_or("");
  details.personalMessage = message.value_or("");
  details.personalMessageTimestamp = time.value_or(0);
  details.nowPlayingMessage = nowPlaying.value_or("");
  details.currentStatus = status.value_or("");
  details.isBusy = busy.value_or(false);
}

// Id 0 is valid and gives the local user. An id without a row throws not_found.
User::User(MasterDb& db, std::int64_t userId) {
  Query row(db, baseSelect + " where U.UserId = @id");
  if (!row.bind("@id", userId).next()) {
    throw not_found("User not found by id=" + std::to_string(userId));
  }
  prv_read(row);
}

// Tries the given identities one after the other and stops at the first that fits. After a result
// of false the object may still hold the fields of a user who was turned down, so a caller has to
// throw or overwrite it.
bool User::prv_find(MasterDb& db, const Fields& fields) {
  const auto find = [&](Sql column, const auto& identity) {
    if (!identity) return false;
    Query row(db, baseSelect + " where U." + column + " = @identity");
    if (!row.bind("@identity", *identity).next()) return false;
    prv_read(row);
    // A weaker identity mustn't lead to another account. With regId 5 and a PIN whose holder has
    // regId 7, the PIN's match is turned down and the search goes on; a holder without any regId
    // is accepted.
    return !fields.regId || !regId || regId == fields.regId;
  };
  // The registration id comes first, so it outweighs a PIN that has meanwhile moved on to somebody
  // else.
  return find("RegIdIdent", fields.regId) || find("Pin", fields.pin) ||
         find("QaidEcoIdIdent", fields.ecoId) || find("EmailIdent", fields.email) ||
         find("NfcCookieIdent", fields.cookie) || find("ChannelIdIdent", fields.channelId);
}

User User::find(MasterDb& db, const Fields& fields) {
  User user;
  if (user.prv_find(db, fields)) return user;
  std::ostringstream text;
  text << "User not found for";
  printIdentities(text, fields);
  throw not_found(std::move(text).str());
}

User User::findOrCreate(MasterDb& db, const Fields& fields) {
  User user;
  if (user.prv_find(db, fields)) return user;
  // Without an identity no later lookup could find the new row, and each call would add another.
  if (!fields.regId && !fields.pin && !fields.ecoId && !fields.email && !fields.cookie &&
      !fields.channelId) {
    throw yul::db::db_error("Refusing to create a user without an identity");
  }
  // Covers the insertion and the assignment of the PIN, so that no user without his PIN is left
  // behind when the second fails.
  db::Transaction transaction(db);
  // In orgId the outer optional says whether a value was given and the inner one whether there is
  // an organization; both cases without one are stored as null.
  Query(db,
        "insert into Users (RegIdIdent, Pin, QaidEcoIdIdent, EmailIdent, NfcCookieIdent,"
        " ChannelIdIdent, DisplayName, ClientVersion, OrgId) values (@regId, @pin, @ecoId, @email,"
        " @cookie, @channelId, @displayName, @clientVersion, @orgId)")
      .bind("@regId", fields.regId)
      .bind("@pin", fields.regId ? std::nullopt : fields.pin)  // which somebody else may have
      .bind("@ecoId", fields.ecoId)
      .bind("@email", fields.email)
      .bind("@cookie", fields.cookie)
      .bind("@channelId", fields.channelId)
      .bind("@displayName", stripDisplayName(fields.displayName))
      .bind("@clientVersion", fields.clientVersion.value_or(0))
      .bind("@orgId", fields.orgId.value_or(std::nullopt))
      .run();
  // Read back from the row, so that columns the insertion doesn't name have their stored values in
  // the object too.
  user = User(db, db.database().lastInsertRowid());
  user.isNew = true;
  // The PIN was left out above when a registration id was given. With regId 1002 and a PIN held by
  // the user with regId 1001, the new user is inserted without it, and assignPin then takes it
  // from the holder and records that.
  if (fields.pin && !user.pin) user.assignPin(db, *fields.pin);
  transaction.commit();
  YUL_LOG(5) << user << ": Created new user";
  return user;
}

// The element only says who is meant; everything else comes from the database. An unknown user
// throws not_found.
User::User(const ListRequest& request, const JsonReader& element)
    : User(request.db, element.get("uri").as<UserUri>().value()) {}

// SQL's "is not" compares nulls too, so a user with this registration id and no PIN counts as
// elsewhere. With != the comparison would give null and miss him.
bool User::isElsewhere(MasterDb& db, std::int64_t regId, const Pin& pin) {
  return Query(db, "select 1 from Users where RegIdIdent = @id and Pin is not @pin")
      .bind("@id", regId)
      .bind("@pin", pin)
      .next();
}

// Without a regId among the criteria all users are loaded, the local one included, unlike in
// loadAll. After an error the result is false, and the list may hold the rows read until then.
bool User::loadMatching(const ListRequest& request, std::vector<User>& users) {
  users.clear();
  const auto regId =
      request.criteria ? request.criteria->getOptionalInt64FromString("regId") : std::nullopt;
  return succeeds("kmx::data::User", ": Error retrieving users: ", [&] {
    Query rows(request.db, regId ? baseSelect + " where U.RegIdIdent = @regId" : baseSelect);
    if (regId) rows.bind("@regId", *regId);
    while (rows.next()) users.emplace_back(User()).prv_read(rows);
  });
}

// Leaves the local user out, and lets a database error through to the caller instead of returning
// false.
void User::loadAll(MasterDb& db, std::vector<User>& users) {
  users.clear();
  Query rows(db, baseSelect + " where U.UserId != 0");
  while (rows.next()) users.emplace_back(User()).prv_read(rows);
}

void User::loadContacts(MasterDb& db, std::vector<User>& users) {
  users.clear();
  Query rows(db, baseSelect + " where C.ContactId is not null");
  while (rows.next()) users.emplace_back(User()).prv_read(rows);
}

// Writes only the columns that are given and differ, in one statement, and nothing at all when
// there are none. The members follow after the row was written, so a failure leaves the object as
// it was.
void User::update(MasterDb& db, const Fields& fields) {
  Update update(db, "Users");
  std::uint32_t bits = 0;
  // A field that isn't given stays as it is. For orgId a given null is a value like others and
  // clears the column.
  const auto compare = [&](Sql column, const auto& given, const auto& stored, Change bit) {
    if (!given || *given == stored) return;
    update.set(column, given);
    bits |= bit;
  };
  std::optional name = stripDisplayName(fields.displayName);
  if (name->empty()) name.reset();  // an account without a name says so in every message
  compare("DisplayName", name, displayName, DisplayNameChanged);
  compare("ClientVersion", fields.clientVersion, clientVersion, ClientVersionChanged);
  compare("OrgId", fields.orgId, orgId, OrgIdChanged);
  if (!bits) return;
  if (update.where("UserId", id).run() != 1) {
    throw yul::db::db_error("Failed to update user; user does not exist");
  }

  if (bits & DisplayNameChanged) {
    // Keeps the name from before the first change. If one object goes from A to B and then to C,
    // previousDisplayName remains A.
    if (!(changes & DisplayNameChanged)) previousDisplayName = displayName;
    displayName = *name;
  }
  if (bits & ClientVersionChanged) clientVersion = *fields.clientVersion;
  if (bits & OrgIdChanged) {
    orgId = *fields.orgId;
    // A value that went away asks for the whole element, as with the vanity PIN and the last
    // connected time below.
    if (!orgId) bits |= WholeElement;
  }
  changes |= bits;
}

// The argument completes the message and so has to read well in it, as in "Refusing to assign a
// PIN to the local user".
void User::prv_requireRemote(const char* identity) const {
  if (id == 0) {
    throw yul::db::db_error("Refusing to assign " + std::string(identity) + " to the local user");
  }
}

// Gives the user an identity that one user can have, and takes it from the one who has it.
template <class T>
bool User::prv_assign(MasterDb& db, Sql column, std::optional<T> User::*member, const T& value,
                      Change bit) {
  // He has it already, so nothing is written and no bit set. The false also tells assignPin and
  // assignRegId to leave out what would follow from a change.
  if (this->*member == value) return false;
  db::Transaction transaction(db);

  // The braces end the query before the same table is written below.
  std::optional<std::int64_t> holderId;
  {
    Query row(db, Sql("select UserId from Users where ") + column + " = @value");
    if (row.bind("@value", value).next()) row >> holderId.emplace();
  }
  // An empty optional doesn't equal 0, so this is true only when the local user was found.
  if (holderId == 0) {
    throw yul::db::db_error("Refusing to take " + std::string(column.text()) +
                            " from the local user");
  }
  if (holderId) {
    // Loaded in full so that he can be reported. His column is emptied before the value is written
    // to this user, so at no point do two rows have it.
    User holder(db, *holderId);
    Update(db, "Users").put(column, std::nullopt).where("UserId", holder.id).run();
    holder.*member = std::nullopt;
    holder.changes |= bit | WholeElement;
    // The lost identity may leave a holder whom nothing refers to. If he goes, only his URI and
    // PIN are reported, and after the loss of a PIN that one is already empty; otherwise the whole
    // object is handed over. Both are noted with this user, not with the holder.
    if (holder.removeIfUnreferenced(db)) {
      collateral().removedUsers.push_back({holder.uri(), holder.pin});
    } else {
      collateral().affectedUsers.push_back(std::move(holder));
    }
  }
  // When this user's row is gone, the exception also rolls back what was taken from the holder.
  if (Update(db, "Users").put(column, value).where("UserId", id).run() != 1) {
    throw yul::db::db_error("Failed to assign " + std::string(column.text()) +
                            "; user does not exist");
  }
  transaction.commit();
  this->*member = value;
  changes |= bit;
  return true;
}

// Instantiated by name so that the linker finds them from other source files too. The variant for
// the 32-bit cookie comes about through assignCookie below.
template bool User::prv_assign(MasterDb&, Sql, std::optional<Pin> User::*, const Pin&, Change);
template bool User::prv_assign(MasterDb&, Sql, std::optional<std::string> User::*,
                               const std::string&, Change);
template bool User::prv_assign(MasterDb&, Sql, std::optional<std::int64_t> User::*,
                               const std::int64_t&, Change);

void User::assignPin(MasterDb& db, const Pin& value) {
  prv_requireRemote("a PIN");
  const auto old = pin;
  // Asked before the assignment, since afterwards the PIN leads to this user in either case.
  const bool wasMapped =
      Query(db, "select 1 from Users where Pin = @pin").bind("@pin", value).next();
  db::Transaction transaction(db);
  // The server goes on listing a former holder under it.
  Query(db,
        "update Contacts set ServerPin = @pin"
        " where UserId = (select UserId from Users where Pin = @pin)")
      .bind("@pin", value)
      .run();
  // Returning without commit() undoes the ServerPin written above. That matters when the user has
  // this PIN already, as the statement then hit his own contact.
  if (!prv_assign(db, "Pin", &User::pin, value, PinChanged)) return;
  transaction.commit();
  // Reported only after the commit. Going from b to a, the entry for b is removed; a is an updated
  // entry if somebody held it before, and an added one if not.
  auto& others = collateral();
  if (old) {
    others.pinsAffected.insert(*old);
    others.removedPinToUsers.push_back(*old);
  }
  (wasMapped ? others.updatedPinToUsers : others.addedPinToUsers).emplace_back(value, uri());
}

// The new id and the requests that follow from it are stored in one transaction, so the queue
// can't miss a change that was kept.
void User::assignRegId(MasterDb& db, std::int64_t value) {
  prv_requireRemote("a registration id");
  const auto old = regId;
  db::Transaction transaction(db);
  if (!prv_assign(db, "RegIdIdent", &User::regId, value, RegIdChanged)) return;
  // After prv_assign the member holds the new id, so the previous one is passed along.
  if (contactId) ContactListRequest::addUpdate(db, *contactId, old);
  // Comes after the assignment because it takes the registration id from this object.
  UserBlockedItem::queueBlock(db, *this);
  transaction.commit();
}

// Takes nothing from anybody, so it needs no prv_assign. The whole element is reported because a
// value went away.
void User::clearRegId(MasterDb& db) {
  prv_requireRemote("no registration id");
  db::Transaction transaction(db);
  Query(db, "update Users set RegIdIdent = null where UserId = @id").bind("@id", id).run();
  const auto old = std::exchange(regId, std::nullopt);
  if (contactId) ContactListRequest::addUpdate(db, *contactId, old);
  transaction.commit();
  changes |= RegIdChanged | WholeElement;
}

void User::assignQaidEcoId(MasterDb& db, const std::string& value) {
  prv_requireRemote("an eco id");
  prv_assign(db, "QaidEcoIdIdent", &User::ecoId, value, EcoIdChanged);
}

void User::assignEmail(MasterDb& db, const std::string& value) {
  prv_requireRemote("an e-mail address");
  prv_assign(db, "EmailIdent", &User::email, value, EmailChanged);
}

// The empty Change sets no bit, so a new cookie isn't reported for this user. A former holder is
// still marked with WholeElement.
void User::assignCookie(MasterDb& db, std::int32_t value) {
  prv_requireRemote("a cookie");
  prv_assign(db, "NfcCookieIdent", &User::cookie, value, Change{});
}

// Has no check for the local user, who can have a vanity PIN as well. Taking one away from him is
// still refused by prv_assign.
void User::setVanityPin(MasterDb& db, const std::string& value) {
  YUL_LOG(5) << *this << ": Assigning vanity pin=*sensitive*";
  prv_assign(db, "VanityPin", &User::vanityPin, value, VanityPinChanged);
}

void User::clearVanityPin(MasterDb& db) {
  if (!vanityPin) return;
  Query(db, "update Users set VanityPin = null where UserId = @id").bind("@id", id).run();
  vanityPin.reset();
  changes |= VanityPinChanged | WholeElement;
}

// Written directly and not through prv_assign: this PIN isn't an identity of the user, so several
// channels can have the same owner and nobody loses it. No bit in changes is set either.
void User::setChannelOwnerPin(MasterDb& db, const Pin& value) {
  if (!channelId) {
    throw yul::db::db_error("Cannot assign a channel owner PIN; user is not a channel owner");
  }
  if (Query(db, "update Users set ChannelOwnerPin = @pin where UserId = @id")
          .bind("@pin", value)
          .bind("@id", id)
          .run() != 1) {
    throw yul::db::db_error("Failed to assign channel owner pin; user does not exist");
  }
  channelOwnerPin = value;
}

void User::clearChannelOwnerPin(MasterDb& db) {
  if (!channelId) {
    throw yul::db::db_error("Cannot clear a channel owner PIN; user is not a channel owner");
  }
  if (!channelOwnerPin) {
    YUL_LOG(6) << *this << ": Ignoring clearing channel owner PIN; already not set";
    return;
  }
  YUL_LOG(6) << *this << ": Clearing channel owner pin=" << *channelOwnerPin;
  if (Query(db, "update Users set ChannelOwnerPin = null where UserId = @id")
          .bind("@id", id)
          .run() != 1) {
    throw yul::db::db_error("Failed to clear channel owner pin; user does not exist");
  }
  channelOwnerPin.reset();
}

void User::setFlags(MasterDb& db, std::uint32_t value, const Profile& profile) {
  if (value != capabilities) {
    // Has to be worked out before capabilities is overwritten, as both calls read it from this
    // object.
    const bool wasSupported = isProtectionSupported(*this, profile);
    Query(db, "update Users set ClientCapabilities = @flags where UserId = @id")
        .bind("@flags", value)
        .bind("@id", id)
        .run();
    capabilities = value;
    changes |= CapabilitiesChanged;
    if (isProtectionSupported(*this, profile) != wasSupported) changes |= ProtectionSupportChanged;
  }
  // Runs for unchanged flags too, because the keys in the key store can come and go without them.
  checkProtectionKeys(db, profile);
}

void User::setProtectionEnabled(MasterDb& db, bool enabled) {
  // Unlike the other bits this one doesn't add up over several calls; it tells whether the latest
  // call changed the setting.
  changes &= ~ProtectionChanged;
  if (enabled == protectionEnabled) {
    YUL_LOG(7) << *this << ": Not changing protection enabled flag; existing value=" << enabled;
    return;
  }
  Query(db, "update Users set ProtectionEnabled = @protectionEnabled where UserId = @id")
      .bind("@protectionEnabled", enabled)
      .bind("@id", id)
      .run();
  protectionEnabled = enabled;
  changes |= ProtectionChanged;
  YUL_LOG(5) << *this << (enabled ? ": Enabled" : ": Disabled") << " protection";
}

void User::checkProtectionKeys(MasterDb& db, const Profile& profile) {
  // All three keys have to be there: the first that can't be loaded throws and ends the loop with
  // false. What is loaded isn't used, so one string serves for all.
  const auto hasKeys = [&] {
    try {
      std::string key;
      for (const auto& name : {signingKeyName(), encryptionKeyName(), sharedKeyName()}) {
        db.keyStore().load(name, key);
      }
      return true;
    } catch (const yul::crypto::crypto_error& e) {
      YUL_LOG(7) << *this << ": Failed to lookup protection key: " << e.what();
      return false;
    }
  };
  // The key store is asked only when both sides' flags permit protection. Losing a key thus
  // switches protection off with the next check.
  setProtectionEnabled(db, isProtectionSupported(*this, profile) && hasKeys());
}

bool User::setLastConnectedTime(MasterDb& db, std::optional<std::int64_t> seconds) {
  if (seconds == lastConnectedTime) return false;
  Query(db, "update Users set LastConnectedTime = @time where UserId = @id")
      .bind("@time", seconds)
      .bind("@id", id)
      .run();
  lastConnectedTime = seconds;
  // The | binds before the ?:, so clearing the time sets both bits and a new time just the first.
  changes |= seconds ? LastConnectedTimeChanged : LastConnectedTimeChanged | WholeElement;
  return true;
}

// Refreshes what comes from the contact and leaves the user's own fields, and the bits collected
// so far, as they are. If the contact has gone since this object was read, the whole element has
// to be reported.
void User::loadContactFields(MasterDb& db) {
  const User stored(db, id);
  if (contactId && !stored.contactId) changes |= WholeElement;
  contactId = stored.contactId;
  nickname = stored.nickname;
  details = stored.details;
  changes |= ContactLoaded;
}

// True means that something differs from before. A nickname for a user who isn't a contact turns
// the whole element down, a systemNotifications beside it included.
bool User::applyChange(const ListRequest& request, const JsonReader& element) {
  db::Transaction transaction(request.db);
  const User user(request, element);
  bool changed = false;
  if (auto nickname = element.getOptionalString("nickname")) {
    if (!user.contactId) {
      YUL_LOG(2) << "kmx::data::User: Cannot change contact-based fields for " << user
                 << " who has no associated contact";
      return false;
    }
    // Cut before the comparison: a name of 70 characters whose first 64 are the stored nickname is
    // no change and queues nothing.
    yul::string::utf8::truncate(*nickname, maxNickname);
    if (*nickname != user.nickname) {
      Query(request.db, "update Contacts set Nickname = @nickname where ContactId = @id")
          .bind("@nickname", *nickname)
          .bind("@id", *user.contactId)
          .run();
      ContactListRequest::addUpdate(request.db, *user.contactId);
      changed = true;
    }
  }
  // Kept with the user and not with the contact, so it works without one and queues no request.
  if (const auto notifications = element.getOptionalBool("systemNotifications")) {
    Query(request.db, "update Users set SystemNotifications = @value where UserId = @id")
        .bind("@value", *notifications)
        .bind("@id", user.id)
        .run();
    changed |= *notifications != user.systemNotifications;
  }
  transaction.commit();
  return changed;
}

bool User::removeIfUnreferenced(MasterDb& db) {
  isRemoved = removeIfUnreferenced(db, id).has_value();
  return isRemoved;
}

// Returns nullopt when something still refers to the user or there is no such row. The condition
// and the PIN come from one query, because the PIN can't be read after the deletion.
std::optional<RemovedUser> User::removeIfUnreferenced(MasterDb& db, std::int64_t userId) {
  RemovedUser removed{UserUri(userId), {}};
  {
    Query row(db, Sql("select Pin from Users where UserId = @id and ") + unreferenced);
    if (!row.bind("@id", userId).next()) return std::nullopt;
    row >> removed.pin;
  }
  Query(db, "delete from Users where UserId = @id").bind("@id", userId).run();
  const auto avatars = std::filesystem::path(db.config().avatarDirectory) / std::to_string(userId);
  // The folder mustn't go before the deletion of the row is final, as an outer transaction may
  // still be rolled back; removeWithRecord therefore gets the database and not just the path.
  files::removeWithRecord(db, avatars, "kmx::data::User: Can't remove avatars " + avatars.string());
  YUL_LOG(5) << "kmx::data::User: Removed user id=" << userId
             << " because it was no longer referenced";
  return removed;
}

void User::removeAllUnreferenced(MasterDb& db) {
  succeeds("kmx::data::User", ": Error removing unreferenced users: ", [&] {
    db::Transaction transaction(db);
    // The ids are collected first so that no row is deleted while the query is still reading. Each
    // user is checked once more as he is removed.
    const auto ids =
        Query(db, Sql("select UserId from Users where ") + unreferenced).column<std::int64_t>();
    for (const auto id : ids) removeIfUnreferenced(db, id);
    transaction.commit();
    YUL_LOG(5) << "kmx::data::User: Removed " << ids.size() << " unreferenced user records";
  });
}

namespace {
constexpr std::uint32_t allowed = 0x20, supported = 0x1000, preferred = 0x2000, automatic = 0x4000;

// Asks for all the given bits, not just one of them: 0x3020 has allowed | preferred, which is
// 0x2020, while 0x0020 doesn't.
constexpr bool has(std::uint32_t flags, std::uint32_t all) { return (flags & all) == all; }
}  // namespace

bool User::isProtectionSupported(const User& user, const Profile& profile) {
  return isProtectionSupported(user, profile->clientCapabilities);
}

// Two sides that allow protection suffice. A side that only supports it needs another that both
// allows and prefers it: 0x2020 with 0x1000 gives true in either direction, 0x0020 with 0x1000
// gives false.
bool User::isProtectionSupported(const User& user, std::uint32_t local) {
  const auto remote = user.capabilities;
  return (has(local, allowed | preferred) && has(remote, supported)) ||
         (has(local, supported) && has(remote, allowed | preferred)) ||
         (has(local, allowed) && has(remote, allowed));
}

// Follows the same pattern with the automatic bit added. Both sides having 0x4020 is enough.
// Facing a side with just 0x1000, the other needs preferred as well: 0x6020 gives true and 0x4020
// false, whichever side is the local one.
bool User::isAutoPassphraseSupported(const User& user, const Profile& profile) {
  const auto local = profile->clientCapabilities, remote = user.capabilities;
  const auto onlySupported = [](std::uint32_t flags) {
    return has(flags, supported) && !has(flags, allowed);
  };
  return (has(local, automatic | allowed) &&
          (has(remote, automatic | allowed) || (has(local, preferred) && onlySupported(remote)))) ||
         (has(remote, automatic | preferred | allowed) && onlySupported(local));
}

// The names are built from the row id, so keys stay findable when the user's PIN changes. Changing
// one of the texts would cut stored keys off, and checkProtectionKeys would then disable
// protection.
std::string User::signingKeyName() const {
  return "kmx::data::User::public::signing::" + std::to_string(id);
}
std::string User::encryptionKeyName() const {
  return "kmx::data::User::public::encryption::" + std::to_string(id);
}
std::string User::sharedKeyName() const {
  return "kmx::data::User::sharedSecret::" + std::to_string(id);
}

// A user without a PIN gets an empty text there, and the registration id, if there is one, has to
// do.
yul::yul_im::RecipientAddress User::address() const {
  return yul::yul_im::RecipientAddress(pin ? pin->text() : std::string(), regId);
}

void User::toJson(JsonWriter& element) const { EmittableUser(*this).toJson(element); }

// Created at the first use, as many users are loaded and few of them affect others.
CollateralChanges& User::collateral() {
  if (!collateral_) collateral_ = std::make_unique<CollateralChanges>();
  return *collateral_;
}

const CollateralChanges& User::collateral() const {
  // Shared by all users without collateral changes, so that reading needs neither an allocation
  // nor a check by the caller.
  static const CollateralChanges none;
  return collateral_ ? *collateral_ : none;
}

std::ostream& operator<<(std::ostream& out, const User& user) {
  out << "kmx::data::User[id=" << user.id;
  printIdentities(out, user);
  if (user.contactId) out << " contactId=" << *user.contactId;
  return out << ']';
}

namespace {
// The message is the printed user followed by lack, which therefore starts with a space. It is put
// together only on failure.
void require(bool condition, const User& user, const char* lack) {
  if (condition) return;
  std::ostringstream text;
  text << user << lack;
  throw yul::db::db_error(std::move(text).str());
}
}  // namespace

// Makes the PIN a condition of the type: who receives one needn't check again. It refers to the
// given user, who has to outlive it, and says nothing about a PIN that is taken away later.
UserWithPin::UserWithPin(User& user) : user(user) {
  require(user.pin.has_value(), user, " does not have a PIN");
}

ContactWithPin::ContactWithPin(User& user) : user(user) {
  require(user.pin && user.contactId, user, " does not have a contact id and PIN");
}

PinToUser::PinToUser(const ListRequest& request, const JsonReader& element) {
  const auto text = element.get("pin").asString();
  // A malformed PIN is reported as a parser error, like other faults in the element. A well-formed
  // one that nobody has gives not_found from the lookup below.
  try {
    pin = Pin(text);
  } catch (const yul::pin::invalid_pin& e) {
    throw yul::json::parser::exception("Error retrieving User URI by PIN: " +
                                       std::string(e.what()));
  }
  user = User::find(request.db, {.pin = pin}).uri();
}

bool PinToUser::loadAll(const ListRequest& request, std::vector<PinToUser>& entries) {
  entries.clear();
  return succeeds("kmx::data::PinToUser", ": Error retrieving users by PIN: ", [&] {
    // Leaves out the local user and those known by another identity only, such as an e-mail
    // address.
    Query rows(request.db, "select Pin, UserId from Users where UserId != 0 and Pin is not null");
    while (rows.next()) {
      Pin pin;
      std::int64_t userId;
      rows >> pin >> userId;
      entries.emplace_back(std::move(pin), UserUri(userId));
    }
  });
}

void PinToUser::toJson(JsonWriter& element) const {
  element.add("pin", pin.text()).add("userUri", user.text());
}

// A missing name gives an empty text. The removal goes by bytes, which is fine in UTF-8, where
// neither character occurs inside a longer sequence; the cut comes last and counts characters.
std::string stripDisplayName(const std::optional<std::string>& name) {
  std::string stripped = name.value_or("");
  std::erase_if(stripped, [](char c) { return c == ':' || c == ','; });
  yul::string::utf8::truncate(stripped, 64);
  return stripped;
}

// The fallback is used when nothing is left after stripping, so a name made only of separators
// counts as none.
std::string cleanDisplayName(const std::string& name, const Pin& fallback) {
  auto stripped = stripDisplayName(name);
  return stripped.empty() ? fallback.text() : stripped;
}

}  // namespace kmx::data
