/*
 * Stores the invitations sent or received, a row each in the table Invitations. Rows become
 * objects in prv_read alone, which loads the User as well, so the constructors, single loads and
 * list loads all end there. Creation finds or makes the user, inserts the row and reads it back in
 * one transaction, and remove may take the user away again. Methods that change an invitation
 * write the row first and the object's members after that, so both agree when a write fails.
 * Cached invitations are left out of the lists and of the contact limit.
 */
#include "store/people/invitation.h"

#include <sstream>

#include "runtime/json/reader.h"
#include "runtime/json/writer.h"
#include "runtime/log/log.h"
#include "runtime/text/utf.h"
#include "store/query.h"
#include "store/rows.h"

namespace kmx::data {

using db::Bytes;
using db::Query;
using db::Sql;

namespace {

constexpr std::string_view className = "kmx::data::Invitation";

// prv_read takes the columns in this order, so a new one goes to the same place in both. The
// conditions appended to this need the alias I.
constexpr Sql baseSelect =
    "select I.UserId, I.InvitationId, I.Pin, I.RemoteEmailAddress, I.LocalAccountId,"
    " I.LocalEmailAddress, I.QaidEcoId, I.Cookie, I.Direction, I.Status, I.InviteMethod,"
    " I.MsgState, I.IsRead, I.Subject, I.Greeting, I.Timestamp, I.Nickname, I.DisplayName,"
    " I.SecurityQuestion, I.RegistrationId, I.ClientVersion, I.LocalPublicKey, I.LocalPrivateKey,"
    " I.RemotePublicKey, I.EncryptionKey, I.Confirm, I.CategoryId, I.AutoAcceptToken,"
    " I.IsTokenAccepted, I.PersonalMessage, I.PersonalMessagePcid, I.StatusMessage,"
    " I.IsStatusBusy, I.VanityPin from Invitations I";

std::string cut(std::string text, std::size_t characters) {
  yul::string::utf8::truncate(text, characters);
  return text;
}

// Contacts there are, or may be once what the user has sent or accepted is answered.
std::int64_t contactCount(MasterDb& db, bool withInvited) {
  // An invitation whose user is a contact already isn't added, as he is in the first count. With
  // 10 contacts, 3 outbound invitations, one of them to a contact, and an inbound one still New,
  // the result is 12, or 10 without withInvited.
  return Query(db,
               "select (select count(*) from Contacts)"
               " + case when @withInvited then (select count(*) from Invitations I"
               " left join Contacts C on C.UserId = I.UserId"
               " where I.Status != @cached and C.ContactId is null"
               " and (I.Direction = @outbound or I.Status = @accepted)) else 0 end")
      .bind("@withInvited", withInvited)
      .bind("@cached", Invitation::Status::Cached)
      .bind("@outbound", Invitation::Direction::Outbound)
      .bind("@accepted", Invitation::Status::Accepted)
      .value<std::int64_t>();
}

// The user is looked up by one identifier, the first at hand of PIN, ecoId, email address and
// cookie. With a PIN given, the email address isn't used to find him.
User findOrMakeUser(MasterDb& db, const Invitation::New& fields) {
  User::Fields identity;
  if (fields.pin) {
    identity.pin = fields.pin;
  } else if (fields.ecoId) {
    identity.ecoId = fields.ecoId;
  } else if (fields.remoteEmail) {
    identity.email = fields.remoteEmail;
  } else {
    // The cookie is the one identifier that isn't optional, so it stands for a user of whom
    // nothing else is known.
    identity.cookie = fields.cookie;
  }
  identity.displayName = fields.displayName;
  auto user = User::findOrCreate(db, identity);
  // Id 0 is the local user. The throw comes before the caller commits.
  if (user.id == 0) throw yul::db::db_error("Not allowed to invite the local user");
  // The interface knows who is behind an invitation only from his user.
  if (!user.isContact() && !fields.displayName.empty()) user.update(db, identity);
  return user;
}

}  // namespace

Invitation Invitation::prv_read(MasterDb& db, Query& row) {
  // The query must stand on a row. UserId comes first because an Invitation is built around its
  // User, which is loaded here by a query of its own.
  std::int64_t userId;
  row >> userId;
  Invitation invitation{User(db, userId)};
  // The insert doesn't set EncryptionKey and Confirm, so nulls have to be readable; the members
  // hold an empty string instead.
  std::optional<std::string> localPublic, localPrivate, remotePublic, encryption, confirmation;
  row >> invitation.id >> invitation.pin >> invitation.remoteEmail >> invitation.accountId >>
      invitation.localEmail >> invitation.ecoId >> invitation.cookie >> invitation.direction >>
      invitation.status >> invitation.method >> invitation.isSent >> invitation.isRead >>
      invitation.subject >> invitation.greeting >> invitation.timestamp >> invitation.nickname >>
      invitation.displayName >> invitation.securityQuestion >> invitation.regId >>
      invitation.clientVersion >> yul::db::blob(localPublic) >> yul::db::blob(localPrivate) >>
      yul::db::blob(remotePublic) >> yul::db::blob(encryption) >> yul::db::blob(confirmation) >>
      invitation.categoryId >> yul::db::blob(invitation.token) >> invitation.isTokenAccepted >>
      invitation.personalMessage >> invitation.personalMessagePcid >> invitation.statusMessage >>
      invitation.isStatusBusy >> invitation.vanityPin;
  invitation.localPublicKey = localPublic.value_or("");
  invitation.localPrivateKey = localPrivate.value_or("");
  invitation.remotePublicKey = remotePublic.value_or("");
  invitation.encryptionKey = encryption.value_or("");
  invitation.confirm = confirmation.value_or("");
  return invitation;
}

namespace {
// The row that a query stands on when it has one.
Query& expect(Query& row, const std::string& text) {
  // A query has to be moved to its first row before it is read. Handing it back lets the call
  // stand inside that of prv_read.
  if (!row.next()) throw not_found(text);
  return row;
}
}  // namespace

Invitation Invitation::prv_loadById(MasterDb& db, std::int64_t id, const std::string& error) {
  Query row(db, baseSelect + " where I.InvitationId = @id");
  return prv_read(db, expect(row.bind("@id", id), error));
}

Invitation::Invitation(MasterDb& db, std::int64_t id)
    : Invitation(prv_loadById(
          db, id,
          "Error retrieving invitation for id=" + std::to_string(id) + ": no rows returned")) {}

Invitation::Invitation(const ListRequest& request, const JsonReader& element)
    : Invitation(prv_loadById(request.db, idMember(element),
                              "No Invitation found with id=" + std::to_string(idMember(element)))) {
}

Invitation Invitation::prv_insert(MasterDb& db, const New& fields, Direction::type direction,
                                  User user) {
  const bool outbound = direction == Direction::Outbound;
  // Cached wins over the rest. The user has agreed to an outbound invitation by sending it, so it
  // starts as Accepted; an inbound one waits as New unless it was accepted beforehand.
  const auto status = fields.cached                 ? Status::Cached
                      : outbound || fields.accepted ? Status::Accepted
                                                    : Status::New;
  // MsgState, EncryptionKey and Confirm aren't named and start with the defaults of the table.
  // Long texts are shortened: a greeting of 2500 characters is stored with 2000.
  Query(db,
        "insert into Invitations (UserId, Pin, RemoteEmailAddress, LocalAccountId,"
        " LocalEmailAddress, QaidEcoId, Cookie, Direction, Status, InviteMethod, IsRead, Subject,"
        " Greeting, Timestamp, Nickname, DisplayName, SecurityQuestion, RegistrationId,"
        " ClientVersion, LocalPublicKey, LocalPrivateKey, RemotePublicKey, CategoryId,"
        " AutoAcceptToken, VanityPin) values (@userId, @pin, @remoteEmail, @accountId, @localEmail,"
        " @ecoId, @cookie, @direction, @status, @method, @isRead, @subject, @greeting, @timestamp,"
        " @nickname, @displayName, @question, @regId, @clientVersion, @localPublic, @localPrivate,"
        " @remotePublic, @categoryId, @token, @vanityPin)")
      .bind("@userId", user.id)
      .bind("@pin", fields.pin)
      .bind("@remoteEmail", fields.remoteEmail)
      .bind("@accountId", fields.accountId)
      .bind("@localEmail", fields.localEmail)
      .bind("@ecoId", fields.ecoId)
      .bind("@cookie", fields.cookie)
      .bind("@direction", direction)
      .bind("@status", status)
      .bind("@method", fields.method)
      .bind("@isRead", outbound || fields.accepted)
      .bind("@subject", fields.subject)
      .bind("@greeting", cut(fields.greeting, 2000))
      .bind("@timestamp", now())
      .bind("@nickname", fields.nickname)
      .bind("@displayName", fields.displayName)
      .bind("@question", cut(fields.securityQuestion, 63))
      .bind("@regId", fields.regId)
      .bind("@clientVersion", fields.clientVersion)
      .bind("@localPublic", Bytes{fields.localPublicKey})
      .bind("@localPrivate", Bytes{fields.localPrivateKey})
      .bind("@remotePublic", Bytes{fields.remotePublicKey})
      .bind("@categoryId", fields.categoryId)
      .bind("@token", Bytes{fields.token})
      .bind("@vanityPin", fields.vanityPin)
      .run();
  // Reading the row back gives the object the texts as shortened and the timestamp as stored.
  // lastInsertRowid has to be asked before anything else is inserted on this connection.
  Invitation invitation(db, db.database().lastInsertRowid());
  invitation.user = std::move(user);  // knows whether it is new
  return invitation;
}

// One transaction covers user and invitation, so a failed insert leaves no new user behind. The
// contact limit isn't tested as in createOutbound; setStatus does that when the user accepts
// later.
Invitation Invitation::createInbound(MasterDb& db, const New& fields) {
  db::Transaction transaction(db);
  auto invitation = prv_insert(db, fields, Direction::Inbound, findOrMakeUser(db, fields));
  transaction.commit();
  return invitation;
}

Invitation Invitation::createOutbound(MasterDb& db, const New& fields) {
  // A cached invitation needs no recipient yet, but is limited to Nfc and Email. Otherwise Email
  // needs an address or a PIN, and the other methods a PIN or an ecoId: Email with nothing but an
  // ecoId is refused.
  const bool isSupported = fields.cached
                               ? fields.method == Method::Nfc || fields.method == Method::Email
                           : fields.method == Method::Email ? fields.remoteEmail || fields.pin
                                                            : fields.pin || fields.ecoId;
  // A method without a name is refused too, since toJson writes methods by name.
  if (!isSupported || nameOf(fields.method).empty()) {
    std::ostringstream text;
    text << "InviteMethod " << fields.method << " not supported";
    throw yul::db::db_error(std::move(text).str());
  }
  // loadOutboundEmailByToken searches for the token, so without one the invitation couldn't be
  // told from others there.
  if (fields.method == Method::Email && fields.token.empty()) {
    throw yul::db::db_error("The AutoAcceptToken can't be empty");
  }
  db::Transaction transaction(db);
  // loadOutboundByCookie has nothing but the cookie to go by, so it may be used once among
  // outbound invitations. An inbound one may have the same.
  if (Query(db, "select 1 from Invitations where Cookie = @cookie and Direction = @outbound")
          .bind("@cookie", fields.cookie)
          .bind("@outbound", Direction::Outbound)
          .next()) {
    throw yul::db::db_error("Cookie value=" + std::to_string(fields.cookie) +
                            " is already in use; cannot create outbound invitation");
  }
  User user = findOrMakeUser(db, fields);
  // Tested before the insert, hence >=: with a maximum of 100, a count of 99 leaves room for this
  // one and 100 doesn't. The throw skips the commit, so a user just made by findOrMakeUser isn't
  // kept.
  if (!fields.cached && contactCount(db, true) >= db.config().maxContacts) {
    throw yul::db::db_error("Max pending contacts exceeded. Invitation cannot be created");
  }
  auto invitation = prv_insert(db, fields, Direction::Outbound, std::move(user));
  transaction.commit();
  return invitation;
}

Invitation Invitation::loadByPinAndCookie(MasterDb& db, const data::Pin& pin, std::int32_t cookie) {
  // Neither direction nor status is tested, so an outbound or a cached invitation is found as
  // well.
  Query row(db, baseSelect + " where I.Pin = @pin and I.Cookie = @cookie");
  row.bind("@pin", pin).bind("@cookie", cookie);
  return prv_read(db, expect(row, "Error retrieving invitation for pin=" + pin.text() +
                                      ", cookie=" + std::to_string(cookie) + ": no rows returned"));
}

Invitation Invitation::loadOutboundByCookie(MasterDb& db, std::int32_t cookie) {
  Query row(db, baseSelect + " where I.Cookie = @cookie and I.Direction = @outbound");
  row.bind("@cookie", cookie).bind("@outbound", Direction::Outbound);
  return prv_read(db, expect(row, "Error retrieving outbound invitation for cookie=" +
                                      std::to_string(cookie) + ": no rows returned"));
}

Invitation Invitation::loadByEmailAndCookie(MasterDb& db, const std::string& email,
                                            std::int32_t cookie) {
  Query row(db, baseSelect + " where I.RemoteEmailAddress = @email and I.Cookie = @cookie");
  row.bind("@email", email).bind("@cookie", cookie);
  return prv_read(db, expect(row, "Error retrieving invitation for email address, cookie=" +
                                      std::to_string(cookie) + ": no rows returned"));
}

Invitation Invitation::loadOutboundEmailByToken(MasterDb& db, const std::string& token) {
  // Should several rows share a token, the oldest is taken.
  Query row(db, baseSelect +
                    " where I.AutoAcceptToken = @token and I.InviteMethod = @email"
                    " and I.Direction = @outbound and I.Status != @cached"
                    " and I.Pin is null"  // else it is the answer to somebody else's mail
                    " order by I.InvitationId limit 1");
  // Bound as Bytes, as in prv_insert: in SQLite a blob never equals a text, even with the same
  // content.
  row.bind("@token", Bytes{token})
      .bind("@email", Method::Email)
      .bind("@outbound", Direction::Outbound)
      .bind("@cached", Status::Cached);
  return prv_read(
      db, expect(row, "Error retrieving email invitation with AutoAcceptToken; no rows returned"));
}

// The list is cleared first, so after a failure no entries of an earlier call are left. The caller
// must have bound the parameters, and prv_read loads the user of each row with a further query.
bool Invitation::prv_loadAll(Query& rows, MasterDb& db, std::vector<Invitation>& invitations) {
  invitations.clear();
  return succeeds(className, ": Error retrieving invitations: ", [&] {
    db::forEachRow(className, rows, invitations,
                   [&] { invitations.push_back(prv_read(db, rows)); });
  });
}

bool Invitation::loadAll(const ListRequest& request, std::vector<Invitation>& invitations) {
  Query rows(request.db, baseSelect + " where I.Status != @cached");
  return prv_loadAll(rows.bind("@cached", Status::Cached), request.db, invitations);
}

bool Invitation::loadByPin(MasterDb& db, const data::Pin& pin, Direction::type direction,
                           std::vector<Invitation>& invitations) {
  Query rows(db, baseSelect +
                     " where I.Pin = @pin and I.Direction = @direction"
                     " and I.Status != @cached");
  rows.bind("@pin", pin).bind("@direction", direction).bind("@cached", Status::Cached);
  return prv_loadAll(rows, db, invitations);
}

bool Invitation::loadPendingResend(MasterDb& db, std::vector<Invitation>& invitations) {
  // MsgState 0 means not sent. Direction isn't tested, so inbound invitations that the user
  // accepted come too. The order is that of creation.
  Query rows(db, baseSelect +
                     " where I.MsgState = 0 and I.Status = @accepted"
                     " and I.Pin is not null order by I.InvitationId");
  return prv_loadAll(rows.bind("@accepted", Status::Accepted), db, invitations);
}

bool Invitation::loadUsedEmailTokens(MasterDb& db, std::vector<Invitation>& invitations) {
  // These are the conditions under which markTokenAccepted sets the flag.
  Query rows(db, baseSelect +
                     " where I.IsTokenAccepted = 1 and I.InviteMethod = @email"
                     " and I.Status = @accepted and I.Direction = @outbound");
  rows.bind("@email", Method::Email)
      .bind("@accepted", Status::Accepted)
      .bind("@outbound", Direction::Outbound);
  return prv_loadAll(rows, db, invitations);
}

bool Invitation::existsAcceptedNfcFrom(MasterDb& db, const data::Pin& pin) {
  return Query(db,
               "select 1 from Invitations where Pin = @pin and Direction = @inbound"
               " and InviteMethod = @nfc and Status = @accepted")
      .bind("@pin", pin)
      .bind("@inbound", Direction::Inbound)
      .bind("@nfc", Method::Nfc)
      .bind("@accepted", Status::Accepted)
      .next();
}

bool Invitation::setStatus(MasterDb& db, Status::type value) {
  // Counts contacts alone, unlike createOutbound, so pending invitations don't keep the user from
  // accepting one. Other statuses aren't held up by the limit.
  if (value == Status::Accepted && contactCount(db, false) >= db.config().maxContacts) {
    YUL_LOG(4) << className << ": Max contacts exceeded. Invitation can not be accepted";
    return false;
  }
  // Whatever the new status, the invitation counts as read. If the row is gone, the object stays
  // as it was and false is returned.
  if (Query(db, "update Invitations set Status = @status, IsRead = 1 where InvitationId = @id")
          .bind("@status", value)
          .bind("@id", id)
          .run() != 1) {
    return false;
  }
  status = value;
  isRead = true;
  return true;
}

bool Invitation::markSent(MasterDb& db, bool value) {
  YUL_LOG(6) << className << ": Setting MsgState to " << (value ? "Sent" : "Unsent")
             << " for id=" << id;
  // A missing row raises no error here, so it is noted apart from the result of succeeds. The
  // member follows only when the row was changed.
  bool found = false;
  succeeds(className, ": Error setting MsgState for id=" + std::to_string(id) + ": ", [&] {
    found = Query(db, "update Invitations set MsgState = @value where InvitationId = @id")
                .bind("@value", value)
                .bind("@id", id)
                .run() == 1;
    if (!found) {
      YUL_LOG(2) << className << ": Error setting MsgState for id=" << id
                 << "; invitation not found";
    }
  });
  if (found) isSent = value;
  return found;
}

bool Invitation::recordKeys(MasterDb& db, const std::string& newPublicKey,
                            const std::string& newEncryptionKey, const std::string& newConfirm,
                            std::optional<std::int64_t> newCategoryId) {
  return succeeds(className, ": Error recording encryption key within invitation: ", [&] {
    // MsgState goes back to 0 with the new keys, so that loadPendingResend picks the invitation up
    // again if it is accepted and has a PIN. The category is overwritten even when none is given.
    if (Query(db,
              "update Invitations set LocalPublicKey = @public, EncryptionKey = @encryption,"
              " Confirm = @confirm, CategoryId = @categoryId, MsgState = 0"
              " where InvitationId = @id")
            .bind("@public", Bytes{newPublicKey})
            .bind("@encryption", Bytes{newEncryptionKey})
            .bind("@confirm", Bytes{newConfirm})
            .bind("@categoryId", newCategoryId)
            .bind("@id", id)
            .run() != 1) {
      throw not_found("invitation not found");
    }
    localPublicKey = newPublicKey;
    encryptionKey = newEncryptionKey;
    confirm = newConfirm;
    categoryId = newCategoryId;
    isSent = false;
  });
}

void Invitation::markTokenAccepted(MasterDb& db) {
  // The member shows whether the row matched: for an inbound invitation, or one not made by Email,
  // it ends up false.
  isTokenAccepted =
      Query(db,
            "update Invitations set IsTokenAccepted = 1 where InvitationId = @id"
            " and InviteMethod = @email and Direction = @outbound and Status = @accepted")
          .bind("@id", id)
          .bind("@email", Method::Email)
          .bind("@outbound", Direction::Outbound)
          .bind("@accepted", Status::Accepted)
          .run() == 1;
}

bool Invitation::applyChange(const ListRequest& request, const JsonReader& element) {
  const auto read = element.getOptionalBool("read");
  // Without "read" nothing is done. The test IsRead != @read makes the result true for a real
  // change, so marking an unread invitation as read twice gives true and then false.
  return read &&
         Query(request.db,
               "update Invitations set IsRead = @read where InvitationId = @id and IsRead != @read")
             .bind("@read", *read)
             .bind("@id", idMember(element))
             .run();
}

void Invitation::recordProfileFields(MasterDb& db, std::int64_t userId,
                                     const std::optional<std::string>& personalMessage,
                                     std::optional<std::int64_t> pcid,
                                     const std::optional<std::string>& status,
                                     std::optional<bool> busy,
                                     const std::optional<std::string>& vanityPin) {
  // The rows are chosen by UserId, so all invitations of the user are changed.
  db::Update update(db, "Invitations");
  update.set("PersonalMessage", personalMessage)
      .set("StatusMessage", status)
      .set("IsStatusBusy", busy)
      .set("VanityPin", vanityPin);
  // The pcid belongs to the message, so it is touched only along with one.
  if (personalMessage) update.put("PersonalMessagePcid", pcid);
  if (!update.where("UserId", userId).run()) {
    YUL_LOG(4) << className << ": Error recording user profile fields for user, id=" << userId
               << "; no invitation found for this user";
  }
}

bool Invitation::remove(MasterDb& db, std::int64_t id, std::optional<RemovedUser>* removedUser) {
  return succeeds(className, ": Error removing invitation, id=" + std::to_string(id) + ": ", [&] {
    db::Transaction transaction(db);
    std::optional<std::int64_t> userId;
    {
      // Read before the delete, for afterwards nothing tells whose invitation it was. The block
      // ends this query before the row is deleted.
      Query row(db, "select UserId from Invitations where InvitationId = @id");
      if (row.bind("@id", id).next()) row >> userId;
    }
    // An unknown id is no error: nothing is deleted and removedUser stays as the caller set it.
    if (!userId) return;
    Query(db, "delete from Invitations where InvitationId = @id").bind("@id", id).run();
    // Has to follow the delete, or the row itself would still refer to the user.
    const auto unreferenced = User::removeIfUnreferenced(db, *userId);
    if (removedUser) *removedUser = unreferenced;
    transaction.commit();
  });
}

std::vector<std::int64_t> Invitation::removeAllOfUser(MasterDb& db, const UserUri& user) {
  db::Transaction transaction(db);
  // Collected before the delete and in the same transaction, so the ids returned are those of the
  // deleted rows. The user himself isn't removed here, unlike in remove.
  const auto ids = Query(db, "select InvitationId from Invitations where UserId = @id")
                       .bind("@id", user.value())
                       .column<std::int64_t>();
  Query(db, "delete from Invitations where UserId = @id").bind("@id", user.value()).run();
  transaction.commit();
  return ids;
}

void Invitation::deleteCached(MasterDb& db, std::optional<Method::type> method) {
  // A null method stands for all methods. Users are not checked for removal as they are in remove.
  Query(db,
        "delete from Invitations where Status = @cached"
        " and (@method is null or InviteMethod = @method)")
      .bind("@cached", Status::Cached)
      .bind("@method", method)
      .run();
}

void Invitation::toJson(JsonWriter& element) const {
  // A full element starts with the members of a change, so both give these in the same form.
  changeToJson(element);
  element.add("greeting", greeting)
      .add("securityQuestion", securityQuestion)
      .add("timestamp", timestamp)
      .add("incoming", direction == Direction::Inbound)
      .add("inviteMethod", nameOf(method));
  if (remoteEmail) element.add("isMailSent", isSent);  // not every platform can send one
}

void Invitation::changeToJson(JsonWriter& element) const {
  // setStatus and applyChange alter status and read; id and URI tell which invitation is meant.
  element.add("id", id)
      .add("userUri", user.uri().text())
      .add("status", nameOf(status))
      .add("read", isRead);
}

std::ostream& operator<<(std::ostream& out, const Invitation& invitation) {
  out << className << "[userId=" << invitation.user.id << " cookie=" << invitation.cookie;
  if (invitation.pin) out << " pin=" << *invitation.pin;
  if (invitation.ecoId) out << " ecoId size=" << invitation.ecoId->size();
  return out << " method=" << invitation.method << " direction=" << invitation.direction << ']';
}

}  // namespace kmx::data
