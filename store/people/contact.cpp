/*
 * Loads, stores and removes contacts, each a row in Contacts that belongs to a user. Both forms of
 * addOrUpdate, for an entry with account fields and for an accepted invitation, first settle which
 * user is meant and then share prv_store, which inserts or updates the row and loads it again.
 * Side effects collect in the user's CollateralChanges, which travel with the returned user. Most
 * changes that the server's list must learn of queue a ContactListRequest inside the same
 * transaction. The small list types at the end expose contacts by URI, filtered by a flag.
 */
#include "store/people/contact.h"

#include "protocol/packet.h"
#include "runtime/json/reader.h"
#include "runtime/json/writer.h"
#include "runtime/log/log.h"
#include "runtime/text/utf.h"
#include "store/keys/user_key_exchange.h"
#include "store/people/account_move.h"
#include "store/people/blocking.h"
#include "store/people/category.h"
#include "store/people/collateral_changes.h"
#include "store/people/contact_list_request.h"
#include "store/people/invitation.h"
#include "store/people/text_limits.h"
#include "store/query.h"

namespace kmx::data {

using db::Bytes;
using db::Query;
using db::Sql;
using db::Update;

namespace {

constexpr std::string_view className = "kmx::data::Contact";

// Builds the text that goes before an error: withId(": Error, id=", 7) gives ": Error, id=7: ".
std::string withId(const char* text, std::int64_t id) { return text + std::to_string(id) + ": "; }

// The category, or the default one when it isn't known.
std::int64_t knownCategory(MasterDb& db, std::optional<std::int64_t> id) {
  // Falls back in steps. If 9 is asked for and isn't stored, the default category is taken; if
  // there is no default either, 9 is kept as it is, and without an id the answer is 0.
  if (id && Query(db, "select 1 from Categories where CategoryId = @id").bind("@id", *id).next()) {
    return *id;
  }
  return Category::hasDefault(db) ? Category::loadDefault(db).id : id.value_or(0);
}

std::vector<std::int64_t> idsOf(MasterDb& db, Sql sql, std::int64_t owner) {
  // The statement must select one integer column and have @id as its parameter.
  return Query(db, sql).bind("@id", owner).column<std::int64_t>();
}

}  // namespace

Contact::Changes::Changes(const ContactWithPin& contact)
    : contactId(*contact.user.contactId), userId(contact.user.id) {}

Contact::Changes::Changes(const Contact& contact)
    : contactId(contact.id), userId(contact.user.id) {}

void Contact::prv_load(MasterDb& db) {
  // Looks up by user.id, so the user must be loaded first. The columns are read by position: a
  // change to the select needs the same change in the chain below. The encryption key is stored as
  // bytes and read as a blob.
  Query row(db,
            "select ContactId, ServerPin, RegistrationPassword, EncryptedEncryptionKey,"
            " NowPlayingMessageStartupCount, PlatformVersion, IsPlatformEnabled, IsBlockedByUser,"
            " IsUserBlocked, MediaUpdatesBlockedExpiry, SentMediaUpdatesBlockedExpiry, AvatarType,"
            " AvatarState, SmallAvatarUrl, LargeAvatarUrl from Contacts where UserId = @id");
  if (!row.bind("@id", user.id).next()) {
    throw not_found("No contact found with UserId=" + std::to_string(user.id));
  }
  row >> id >> serverPin >> registrationPassword >> yul::db::blob(encryptedEncryptionKey) >>
      nowPlayingMessageStartupCount >> platformVersion >> isPlatformEnabled >> blockedByUser >>
      userBlocked >> mediaUpdatesBlockedExpiry >> sentMediaUpdatesBlockedExpiry >> avatarType >>
      avatarState >> smallAvatarUrl >> largeAvatarUrl;
}

// The user is read again by id instead of copied, so the contact starts from what is stored now.
Contact::Contact(MasterDb& db, const User& user) : user(db, user.id) { prv_load(db); }

Contact::Contact(MasterDb& db, const UserUri& uri)
    : user(uri.empty() ? throw not_found("Empty URI") : User(db, uri.value())) {
  prv_load(db);
}

Contact Contact::byId(MasterDb& db, std::int64_t contactId) {
  Query row(db, "select UserId from Contacts where ContactId = @id");
  if (!row.bind("@id", contactId).next()) {
    throw not_found("Contact not found by id=" + std::to_string(contactId));
  }
  std::int64_t userId;
  row >> userId;
  // Goes through the user's id, since both the user and the contact's row are loaded by it.
  return Contact(db, UserUri(userId));
}

Contact Contact::byRegistrationId(MasterDb& db, std::int64_t registrationId) {
  // A user who is found but is no contact makes prv_load throw not_found.
  return Contact(db, User::find(db, {.regId = registrationId}));
}

Contact Contact::byPin(MasterDb& db, const Pin& pin) {
  return Contact(db, User::find(db, {.pin = pin}));
}

// What a new contact is made of; what isn't given stays as it is in an existing one.
struct Contact::Fields {
  std::optional<std::string> serverPin = {};
  std::optional<std::string> nickname = {};
  // This and the password are references, so the caller's strings must live until prv_store
  // returns. Both are written in any case, even when empty.
  const std::string& encryptedEncryptionKey;
  const std::string& registrationPassword;
  // Without a value the default category is taken, for an existing contact too. To keep his
  // category, the caller must pass the present one.
  std::optional<std::int64_t> categoryId;
};

// Takes over the user, writes the contact's row and answers it as stored. It opens no transaction
// of its own, so the callers wrap it in theirs.
Contact Contact::prv_store(MasterDb& db, User&& user, const Fields& fields) {
  if (user.id == 0) throw yul::db::db_error("Refusing to construct with UserId=0");
  Contact contact(std::move(user));
  // Must be settled before the row is inserted and the fields are loaded again, as contactId is
  // set from then on. The caller later chooses by it between an add and an update for the server.
  contact.isNew = !contact.user.contactId;
  YUL_LOG(5) << className
             << (contact.isNew ? ": Adding new contact " : ": Updating existing contact ")
             << contact.user;
  const auto category = knownCategory(db, fields.categoryId);
  if (contact.isNew) {
    // Inserts the bare row; the Update below fills in the rest for new and existing contacts
    // alike.
    Query(db, "insert into Contacts (UserId, CategoryId) values (@userId, @categoryId)")
        .bind("@userId", contact.user.id)
        .bind("@categoryId", category)
        .run();
    // A new contact can't stay blocked from writing to or inviting the user. What is lifted is
    // noted, so that the interface can be told.
    UserBlockedItem::removeBlocks(db, contact.user.uri(),
                                  contact.user.collateral().removedBlockedItems);
  } else if (category != contact.user.details.categoryId) {
    // The old category is still in details, as the fields are loaded again only later. A contact
    // in category 3 who goes to 5 is noted with 3 and 5.
    contact.user.collateral().movedContacts.push_back(
        {contact.user.uri(), contact.user.details.categoryId, category});
  }
  auto nickname = fields.nickname;
  // Cut before it is compared; otherwise a name that is too long would count as a change each
  // time, though the stored text is the same.
  if (nickname) yul::string::utf8::truncate(*nickname, maxNickname);
  if (nickname && *nickname != contact.user.nickname) {
    contact.user.changes |= User::NicknameChanged;
  }
  // put writes its value in any case, while set leaves the column alone when the optional is
  // empty. So a missing server PIN or nickname doesn't wipe out a stored one.
  Update(db, "Contacts")
      .put("CategoryId", category)
      .set("ServerPin", fields.serverPin)
      .set("Nickname", nickname)
      .put("EncryptedEncryptionKey", Bytes{fields.encryptedEncryptionKey})
      .put("RegistrationPassword", fields.registrationPassword)
      .where("UserId", contact.user.id)
      .run();
  // Brings the user up to date with the row just written, including the contactId that Changes
  // needs later.
  contact.user.loadContactFields(db);
  contact.prv_load(db);
  return contact;
}

Contact Contact::addOrUpdate(MasterDb& db, const User::Fields& fields, const std::string& serverPin,
                             const std::optional<std::string>& nickname,
                             const std::string& encryptedEncryptionKey,
                             const std::string& registrationPassword, std::int64_t categoryId) try {
  db::Transaction transaction(db);
  // With both a registration id and a PIN, listedAccount decides whether the account may take the
  // device. With one of them alone, the user is found or created by it.
  auto user = fields.regId && fields.pin ? listedAccount(db, *fields.regId, *fields.pin)
                                         : User::findOrCreate(db, fields);
  // Runs before prv_store, so that the contact is built from a user that has the new fields.
  user.update(db, fields);
  Contact contact = prv_store(db, std::move(user),
                              {.serverPin = serverPin,
                               .nickname = nickname,
                               .encryptedEncryptionKey = encryptedEncryptionKey,
                               .registrationPassword = registrationPassword,
                               .categoryId = categoryId});
  // Nothing is queued for the server on this path, unlike the one for invitations.
  transaction.commit();
  return contact;
} catch (const yul::db::db_critical_error&) {
  // Handlers of a function try block run after the locals are destroyed, so the transaction has
  // already ended without a commit. A critical error goes on unchanged; other database errors are
  // logged and replaced by a general one.
  throw;
} catch (const yul::db::db_error& e) {
  YUL_LOG(2) << className << ": Failed to add or update contact: " << e.what();
  throw yul::db::db_error("Failed to add or update contact");
}

namespace {

// Who answers a tag or a mail may be known already, or not be the first to answer it, and who was
// invited may have given his phone away: then the invitation passes to the user of the PIN.
User userBehind(MasterDb& db, const Invitation& invitation, const Pin& pin) {
  const auto invitedId = invitation.user.id;
  try {
    // An invited user with a PIN or id is a certain person, so an answer from an unknown PIN gets
    // a user of its own. Without either he stands in for whoever answers, and find throws
    // not_found if the PIN is new.
    const bool isSomebody = invitation.user.pin || invitation.user.regId;
    const User::Fields fields{.pin = pin};
    User user = isSomebody ? User::findOrCreate(db, fields) : User::find(db, fields);
    if (user.id == invitedId) return user;
    // Say user 4 was invited and the PIN belongs to user 9: the invitation now names 9. That must
    // come before removeIfUnreferenced, as the invitation would otherwise still refer to 4.
    Update(db, "Invitations").put("UserId", user.id).where("InvitationId", invitation.id).run();
    auto& others = user.collateral();
    // Loaded again from the database, so that the interface gets the invitation with its new user;
    // the caller's object still holds the old one.
    others.updatedInvitations.emplace_back(db, invitation.id);
    if (const auto removed = User::removeIfUnreferenced(db, invitedId)) {
      others.removedUsers.push_back(*removed);
    }
    return user;
  } catch (const not_found&) {
    User user(db, invitedId);
    user.assignPin(db, pin);
    return user;
  }
}

}  // namespace

Contact Contact::addOrUpdate(MasterDb& db, const Invitation& invitation, const Pin& pin,
                             const std::string& displayName,
                             std::optional<std::uint32_t> clientVersion,
                             std::optional<std::int64_t> regId,
                             const std::string& encryptedEncryptionKey,
                             const std::string& registrationPassword) {
  db::Transaction transaction(db);
  User user = userBehind(db, invitation, pin);
  // The server's list needs the id at once, before anybody can vouch for it.
  if (regId && !user.isContact() && !User::isElsewhere(db, *regId, pin) &&
      (!user.regId || UserBlockedItem::isBlocked(db, user.uri()))) {
    // A contact keeps the id that he has, and so does a user with an id, unless he is blocked. An
    // id that isElsewhere reports for another device isn't taken on the word of this one.
    user.assignRegId(db, *regId);
  }
  user.update(db, {.displayName = displayName, .clientVersion = clientVersion});
  // Who is a contact already may have been moved and renamed since he was invited.
  const auto categoryId =
      user.isContact() ? std::optional(user.details.categoryId) : invitation.categoryId;
  std::optional<std::string> nickname;
  // An existing nickname wins over the one typed for the invitation. With no value, prv_store
  // leaves the column alone.
  if (user.nickname.empty() && !invitation.nickname.empty()) nickname = invitation.nickname;
  if (invitation.vanityPin) user.setVanityPin(db, *invitation.vanityPin);
  Contact contact = prv_store(db, std::move(user),
                              {.nickname = nickname,
                               .encryptedEncryptionKey = encryptedEncryptionKey,
                               .registrationPassword = registrationPassword,
                               .categoryId = categoryId});

  // What the user told while he was being invited.
  Changes changes{ContactWithPin(contact.user)};
  // These go through update, since prv_store doesn't write them. categoryId stays unset, so update
  // queues no move.
  changes.personalMessage = invitation.personalMessage;
  changes.personalMessagePcid = invitation.personalMessagePcid;
  changes.currentStatus = invitation.statusMessage;
  changes.isStatusBusy = invitation.isStatusBusy;
  // update answers false instead of throwing, so the failure is turned into an exception here;
  // otherwise the commit below would keep half of the work.
  if (!update(db, changes)) throw yul::db::db_error("Failed to add or update contact");
  // Loaded again because update has written the message and status after prv_store read the
  // fields.
  contact.user.loadContactFields(db);

  // A new contact is announced with the method of his invitation; for one who was there already,
  // the server gets an update.
  if (contact.isNew) {
    ContactListRequest::addAdd(db, contact.id, invitation.method);
  } else {
    ContactListRequest::addUpdate(db, contact.id);
  }
  transaction.commit();
  return contact;
}

namespace {

// What goes with a contact, so that the interface can be told.
void noteDependents(MasterDb& db, std::int64_t contactId, std::int64_t userId,
                    CollateralChanges& others) {
  // The ids are collected from rows that are about to be deleted, so this must run before the
  // deletions in remove.
  others.removedUpdates =
      idsOf(db, "select RecentUpdateId from RecentUpdates where ContactId = @id", contactId);
  // Updates of others that he has liked lose his like and so change, while his own are already
  // among the removed. "is not" also holds for null: if contact 7 likes updates whose ContactId is
  // null, 7 and 8, the first and the last are listed.
  others.changedUpdates =
      idsOf(db,
            "select L.RecentUpdateId from FeedsLikes L join RecentUpdates R"
            " on R.RecentUpdateId = L.RecentUpdateId join Contacts C on C.UserId = L.UserId"
            " where C.ContactId = @id and R.ContactId is not C.ContactId",
            contactId);
  // The condition matches the delete in remove, so that just the invitations deleted there are
  // reported.
  for (const auto id : idsOf(db,
                             "select DownloadInvitationId from DownloadInvitations"
                             " where UserId = @id and Incoming = 1",
                             userId)) {
    others.removedDownloadInvitations.emplace_back(id);
  }
  // A box counts as one to remove only where it has a version.
  for (const auto id : idsOf(db,
                             "select ContactAppId from ContactApps where ContactId = @id"
                             " and AppBoxVersion is not null",
                             contactId)) {
    others.removedAppBoxes.emplace_back(protocol::ContactAppBoxUri(id));
  }
  for (const auto id : idsOf(db,
                             "select I.ContactAppBoxItemId from ContactAppBoxItems I"
                             " join ContactApps A on A.ContactAppId = I.ContactAppId"
                             " where A.ContactId = @id",
                             contactId)) {
    others.removedAppBoxItems.emplace_back(protocol::ContactAppBoxItemUri(id));
  }
}

}  // namespace

User Contact::remove(MasterDb& db, Contact&& contact, const RemoveOptions& options) {
  db::Transaction transaction(db);
  // Only the user is moved out of the contact; its id, key and flags are still read below.
  User user = std::move(contact.user);
  auto& others = user.collateral();
  YUL_LOG(5) << className << ": Removing contact id=" << contact.id << " of " << user;

  // Queued while the contact is still stored, and in the same transaction as its removal.
  if (options.queueRemove) ContactListRequest::addRemove(db, contact.id);
  noteDependents(db, contact.id, user.id, others);
  // The ignore flag goes with the row, so the interface must drop him from that list too.
  if (contact.blockedByUser) others.removedSdkIgnoredUsers.push_back(user.uri());

  // These rows hang on the user, who may outlive his contact, so they are deleted by user id.
  Query(db, "delete from FeedsLikes where UserId = @id").bind("@id", user.id).run();
  Query(db, "delete from DownloadInvitations where UserId = @id and Incoming = 1")
      .bind("@id", user.id)
      .run();
  others.removedInvitations = Invitation::removeAllOfUser(db, user.uri());
  // Thrown so that the transaction isn't committed with keys left behind for somebody who is no
  // contact any more.
  if (!UserKeyExchange::removeForUser(db, user, others.removedKeyExchanges)) {
    throw yul::db::db_error("Failed to remove the contact's key exchanges");
  }
  Query(db, "delete from Contacts where ContactId = @id").bind("@id", contact.id).run();

  if (options.ignore) {
    // Must follow the delete above: UserBlockedItem::add reads the user afresh and refuses an
    // IncomingMessage block for a contact. That type also queues a request to the profile service,
    // if his registration id is known.
    for (const auto type :
         {UserBlockedItem::Type::ContactInvitation, UserBlockedItem::Type::IncomingMessage}) {
      others.addedBlockedItems.push_back(UserBlockedItem::add(db, user.uri(), type));
    }
  }
  if (user.pin) others.pinsAffected.insert(*user.pin);
  // With recordCollateral the contact is noted and the user stays stored, even if nothing refers
  // to him. Otherwise he goes when nothing does, and his PIN is reported.
  if (options.recordCollateral) {
    // The category is still the one that he was in, as the user's fields haven't been loaded
    // again.
    others.removedContacts.push_back({user.details.categoryId, user.uri(), user.pin,
                                      contact.encryptedEncryptionKey.empty()
                                          ? std::nullopt
                                          : std::optional(contact.encryptedEncryptionKey)});
  } else if (user.removeIfUnreferenced(db)) {
    if (user.pin) others.removedPinToUsers.push_back(*user.pin);
  }
  // Lets the returned user show that he is no contact any more. A user who was removed has nothing
  // left to load.
  if (!user.isRemoved) user.loadContactFields(db);
  transaction.commit();
  return user;
}

// Writes the values that are set in Changes and leaves the others. The answer is true only if the
// contact exists and everything was committed.
bool Contact::update(MasterDb& db, const Changes& changes) {
  const std::string text = ": Error updating Contact with userId=" + std::to_string(changes.userId);
  bool found = false;
  return succeeds(className, text + ": ",
                  [&] {
                    db::Transaction transaction(db);
                    Update update(db, "Contacts");
                    update.set("PersonalMessage", changes.personalMessage)
                        .set("PersonalMessageTimestamp", changes.personalMessageTimestamp)
                        .set("NowPlayingMessage", changes.nowPlayingMessage)
                        .set("NowPlayingMessageStartupCount", changes.nowPlayingMessageStartupCount)
                        .set("CurrentStatus", changes.currentStatus)
                        .set("IsStatusBusy", changes.isStatusBusy)
                        .set("PlatformVersion", changes.platformVersion)
                        .set("IsPlatformEnabled", changes.isPlatformEnabled)
                        .set("CategoryId", changes.categoryId)
                        .set("IsBlockedByUser", changes.isBlockedByUser)
                        .set("IsUserBlocked", changes.isUserBlocked)
                        .set("MediaUpdatesBlockedExpiry", changes.mediaUpdatesBlockedExpiry)
                        .set("SentMediaUpdatesBlockedExpiry",
                             changes.sentMediaUpdatesBlockedExpiry);
                    // The Pcid belongs to the message, so it is written whenever the message is,
                    // even as null; the one of an earlier message mustn't stay.
                    if (changes.personalMessage) {
                      update.put("PersonalMessagePcid", changes.personalMessagePcid);
                    }
                    // Here null is a value: the flag says that both are to be written, so a
                    // location can be cleared as well as set.
                    if (changes.setsLocationAndTimezone) {
                      update.put("Location", changes.location).put("Timezone", changes.timezone);
                    }
                    // The row is chosen by userId, while the request below uses contactId, so both
                    // must name the same contact, as the constructors of Changes see to.
                    found = update.where("UserId", changes.userId).run() == 1;
                    if (!found) {
                      YUL_LOG(2) << className << text << "; contact not found";
                      return;
                    }
                    // Queued whenever a category is given, without comparing it to the old one;
                    // callers should leave it empty if nothing moves.
                    if (changes.categoryId) ContactListRequest::addMove(db, changes.contactId);
                    transaction.commit();
                  }) &&
         found;
}

bool Contact::setAvatar(MasterDb& db, std::int64_t contactId, const std::string& type,
                        const std::string& hash, const std::optional<std::string>& largeUrl) {
  return succeeds(className, withId(": Error setting avatar for contact, id=", contactId), [&] {
    // State 0 takes the contact out of what loadDirtyAvatars finds. The small URL and the stored
    // image belonged to the former avatar, so they are cleared with it.
    if (Query(db,
              "update Contacts set AvatarType = @type, AvatarHash = @hash,"
              " AvatarState = 0, LargeAvatarUrl = @large, SmallAvatarUrl = null,"
              " AvatarImage = x'' where ContactId = @id")
            .bind("@type", type)
            .bind("@hash", hash)
            .bind("@large", largeUrl)
            .bind("@id", contactId)
            .run() != 1) {
      throw not_found("contact not found");
    }
  });
}

bool Contact::markAvatarDirty(MasterDb& db, std::int64_t contactId, bool fromUser,
                              const std::optional<std::string>& smallUrl,
                              const std::optional<std::string>& largeUrl) {
  bool changed = false;
  succeeds(className, withId(": Error marking avatar as dirty for contact, id=", contactId), [&] {
    // The large URL counts only together with a small one; without that, both become null. A
    // contact that doesn't exist answers false here, whereas setAvatar treats it as an error.
    changed = Query(db,
                    "update Contacts set SmallAvatarUrl = @small, LargeAvatarUrl = @large,"
                    " AvatarState = @state where ContactId = @id")
                  .bind("@small", smallUrl)
                  .bind("@large", smallUrl ? largeUrl : std::nullopt)
                  .bind("@state", fromUser ? ContactAvatarState::ChangedByUser
                                           : ContactAvatarState::DownloadNeeded)
                  .bind("@id", contactId)
                  .run() == 1;
  });
  return changed;
}

// A contact has room for one request, so a new one replaces the id and private key of the last.
bool Contact::setKeyExchangeRequest(MasterDb& db, std::int64_t contactId, std::uint32_t requestId,
                                    const std::string& privateKey) {
  return succeeds(
      className, withId(": Error setting KeyExchangeRequest for contact, id=", contactId), [&] {
        if (Query(db,
                  "update Contacts set KeyExchangeRequestId = @requestId,"
                  " KeyExchangeRequestPrivateKey = @privateKey where ContactId = @contactId")
                .bind("@requestId", requestId)
                .bind("@privateKey", Bytes{privateKey})
                .bind("@contactId", contactId)
                .run() != 1) {
          throw not_found("contact not found");
        }
      });
}

bool Contact::loadKeyExchangeRequest(MasterDb& db, std::int64_t contactId,
                                     std::optional<std::uint32_t>& requestId,
                                     std::optional<std::string>& privateKey) {
  return succeeds(
      className, withId(": Error retrieving KeyExchangeRequest for contact, id=", contactId), [&] {
        Query row(db,
                  "select KeyExchangeRequestId, KeyExchangeRequestPrivateKey from Contacts"
                  " where ContactId = @contactId");
        // A contact without a pending request isn't an error: the answer is true and both values
        // are empty.
        if (!row.bind("@contactId", contactId).next()) throw not_found("contact not found");
        row >> requestId >> yul::db::blob(privateKey);
      });
}

bool Contact::clearKeyExchangeRequest(MasterDb& db, std::int64_t contactId) {
  return succeeds(className,
                  withId(": Error clearing KeyExchangeRequest for contact, id=", contactId), [&] {
                    // SQLite counts the rows that match, changed or not, so clearing when nothing
                    // is pending also succeeds. Only a missing contact fails.
                    if (Query(db,
                              "update Contacts set KeyExchangeRequestId = null,"
                              " KeyExchangeRequestPrivateKey = null where ContactId = @contactId")
                            .bind("@contactId", contactId)
                            .run() != 1) {
                      throw not_found("contact not found");
                    }
                  });
}

namespace {
// Writes one column and queues an update for the server in the same transaction. When the contact
// is missing it throws before anything is queued, and the answer is false.
template <class T>
bool setAndTell(MasterDb& db, std::int64_t contactId, Sql column, const T& value,
                const char* error) {
  return succeeds(className, withId(error, contactId), [&] {
    db::Transaction transaction(db);
    if (Update(db, "Contacts").put(column, value).where("ContactId", contactId).run() != 1) {
      throw not_found("contact not found");
    }
    ContactListRequest::addUpdate(db, contactId);
    transaction.commit();
  });
}
}  // namespace

bool Contact::setEncryptedEncryptionKey(MasterDb& db, std::int64_t contactId,
                                        const std::string& key) {
  // Stored as bytes, as prv_load reads it as a blob; the password below is plain text.
  return setAndTell(db, contactId, "EncryptedEncryptionKey", Bytes{key},
                    ": Error updating encryption key for contact, contactId=");
}

bool Contact::setRegistrationPassword(MasterDb& db, std::int64_t contactId,
                                      const std::string& password) {
  return setAndTell(db, contactId, "RegistrationPassword", password,
                    ": Error updating registration password for contact, contactId=");
}

bool Contact::hasNoPendingAdd(MasterDb& db, std::int64_t contactId) {
  // Looks at the queue alone, so the answer is also true for an id that no contact has.
  return !Query(db, "select 1 from ContactListRequests where ContactId = @id and Type = @add")
              .bind("@id", contactId)
              .bind("@add", ContactListRequest::Type::Add)
              .next();
}

bool Contact::isBlockedByUser(MasterDb& db, std::int64_t userId) {
  Query row(db, "select IsBlockedByUser from Contacts where UserId = @id");
  // Somebody who is no contact makes this throw rather than answer false.
  if (!row.bind("@id", userId).next()) {
    throw not_found("No contact found with UserId=" + std::to_string(userId));
  }
  bool blocked;
  row >> blocked;
  return blocked;
}

bool Contact::existsWithRegistrationId(MasterDb& db, std::int64_t registrationId) {
  // The join matters: a user who is known by this id but is no contact doesn't count.
  return Query(db,
               "select 1 from Users U join Contacts C on C.UserId = U.UserId"
               " where U.RegIdIdent = @id")
      .bind("@id", registrationId)
      .next();
}

bool Contact::existsWithEcoId(MasterDb& db, const std::string& ecoId) {
  return Query(db,
               "select 1 from Users U join Contacts C on C.UserId = U.UserId"
               " where U.QaidEcoIdIdent = @id")
      .bind("@id", ecoId)
      .next();
}

bool Contact::loadAll(MasterDb& db, std::vector<Contact>& contacts) {
  contacts.clear();
  return succeeds(className, ": Error retrieving contacts: ", [&] {
    Query rows(db, "select UserId from Contacts");
    // The ids are collected first, then each contact is loaded with queries of its own. If one
    // fails, the answer is false and the list holds those loaded before it.
    for (const auto id : rows.column<std::int64_t>()) contacts.push_back(Contact(db, UserUri(id)));
  });
}

bool Contact::loadDirtyAvatars(MasterDb& db, std::vector<Contact>& contacts, std::size_t limit,
                               const std::set<std::int64_t>& except) {
  contacts.clear();
  return succeeds(className, ": Error retrieving contacts: ", [&] {
    // The id must be known, as it is read into a plain integer and compared with the exceptions.
    Query rows(db,
               "select U.UserId, U.RegIdIdent from Contacts C join Users U on U.UserId = C.UserId"
               " where C.AvatarState != 0 and U.RegIdIdent is not null");
    // The limit is applied here and not in the statement, so that exceptions don't use it up: with
    // limit 2, dirty ids 10, 11 and 12 and 10 excepted, 11 and 12 are loaded.
    while (contacts.size() < limit && rows.next()) {
      std::int64_t userId, registrationId;
      rows >> userId >> registrationId;
      if (!except.contains(registrationId)) contacts.push_back(Contact(db, UserUri(userId)));
    }
  });
}

bool Contact::loadAllUsers(MasterDb& db, std::vector<User>& users) {
  return succeeds(className,
                  ": Error retrieving all contact users: ", [&] { User::loadContacts(db, users); });
}

bool Contact::loadAllIds(MasterDb& db, std::set<std::int64_t>& contactIds) {
  contactIds.clear();
  return succeeds(className, "::loadAllIds: Error retrieving contacts ids: ", [&] {
    contactIds = Query(db, "select ContactId from Contacts").column<std::int64_t, std::set>();
  });
}

namespace {
// The query must select the PIN and the registration id in this order and leave out null PINs, as
// the PIN is read without an optional.
void readAddresses(Query& rows, std::vector<yul::yul_im::RecipientAddress>& addresses) {
  while (rows.next()) {
    Pin pin;
    std::optional<std::int64_t> regId;
    rows >> pin >> regId;
    addresses.emplace_back(pin.text(), regId);
  }
}
}  // namespace

bool Contact::loadAddresses(MasterDb& db, std::vector<yul::yul_im::RecipientAddress>& addresses,
                            bool onlyNotMediaBlocked) {
  addresses.clear();
  return succeeds(className, ": Error retrieving contact addresses: ", [&] {
    // With the flag, contacts whose block is still running are left out. One that expires at 500
    // is back from 501 on, and a null expiry means no block.
    Query rows(db,
               "select U.Pin, U.RegIdIdent from Users U join Contacts C on C.UserId = U.UserId"
               " where U.Pin is not null and (not @onlyNotMediaBlocked"
               " or C.MediaUpdatesBlockedExpiry is null or C.MediaUpdatesBlockedExpiry < @now)");
    readAddresses(rows.bind("@onlyNotMediaBlocked", onlyNotMediaBlocked).bind("@now", now()),
                  addresses);
  });
}

bool Contact::loadAddressesByClientVersion(MasterDb& db,
                                           std::vector<yul::yul_im::RecipientAddress>& addresses,
                                           std::uint32_t minimum,
                                           std::optional<std::uint32_t> maximum) {
  addresses.clear();
  return succeeds(className, ": Error retrieving contact addresses by client version: ", [&] {
    // Both bounds are included, and without a maximum there is no upper one. A contact whose
    // client version is null fails the comparison and is left out.
    Query rows(db,
               "select U.Pin, U.RegIdIdent from Users U join Contacts C on C.UserId = U.UserId"
               " where U.Pin is not null and U.ClientVersion >= @minimum"
               " and (@maximum is null or U.ClientVersion <= @maximum)");
    readAddresses(rows.bind("@minimum", minimum).bind("@maximum", maximum), addresses);
  });
}

std::ostream& operator<<(std::ostream& out, const Contact& contact) {
  // Gives for example [id=3 userId=8 address=1234/ and the PIN]; without a registration id the
  // slash is missing too.
  out << "[id=" << contact.id << " userId=" << contact.user.id << " address=";
  if (contact.user.regId) out << *contact.user.regId << '/';
  if (contact.user.pin) out << *contact.user.pin;
  return out << ']';
}

namespace {

// The user URI of the contact that an element names, among those that a list holds.
UserUri contactUri(const ListRequest& request, const JsonReader& element, Sql condition,
                   const char* missing) {
  const auto id = idMember(element);
  // The condition is appended to a where clause, so it is empty or begins with " and". A contact
  // outside the filtered list is reported as not found, even if he exists.
  Query row(request.db, Sql("select UserId from Contacts where ContactId = @id") + condition);
  if (!row.bind("@id", id).next()) throw not_found(missing + std::to_string(id));
  std::int64_t userId;
  row >> userId;
  return UserUri(userId);
}

template <class T>
bool loadUris(const ListRequest& request, Sql condition, std::vector<T>& contacts) {
  contacts.clear();
  return succeeds(className, ": Error retrieving contacts: ", [&] {
    // Here the condition brings its own " where", unlike the one for contactUri. The element type
    // must be constructible from a UserUri.
    Query rows(request.db, Sql("select UserId from Contacts") + condition);
    for (const auto id : rows.column<std::int64_t>()) contacts.emplace_back(UserUri(id));
  });
}

}  // namespace

ContactUri::ContactUri(const ListRequest& request, const JsonReader& element)
    : uri(contactUri(request, element, "", "No Contact found with id=")) {}

bool ContactUri::loadAll(const ListRequest& request, std::vector<ContactUri>& contacts) {
  return loadUris(request, "", contacts);
}

void ContactUri::toJson(JsonWriter& element) const { element.add("uri", uri.text()); }

PlatfromDisabledUser::PlatfromDisabledUser(const ListRequest& request, const JsonReader& element)
    : ContactUri(contactUri(request, element, " and IsPlatformEnabled = 0",
                            "No Disabled User found with id=")) {}

bool PlatfromDisabledUser::loadAll(const ListRequest& request,
                                   std::vector<PlatfromDisabledUser>& contacts) {
  return loadUris(request, " where IsPlatformEnabled = 0", contacts);
}

// This constructor writes: it marks the contact as ignored by setting the flag that
// Contact::isBlockedByUser reads, and throws if the user is no contact. The one below only looks
// up a contact that is marked already.
SdkIgnoredUser::SdkIgnoredUser(MasterDb& db, std::int64_t userId) : ContactUri(UserUri(userId)) {
  if (Query(db, "update Contacts set IsBlockedByUser = 1 where UserId = @id")
          .bind("@id", userId)
          .run() != 1) {
    throw not_found("No contact found with UserId=" + std::to_string(userId));
  }
}

SdkIgnoredUser::SdkIgnoredUser(const ListRequest& request, const JsonReader& element)
    : ContactUri(contactUri(request, element, " and IsBlockedByUser = 1",
                            "No Ignored User found with id=")) {}

bool SdkIgnoredUser::loadAll(const ListRequest& request, std::vector<SdkIgnoredUser>& contacts) {
  return loadUris(request, " where IsBlockedByUser = 1", contacts);
}

}  // namespace kmx::data
