/*
 * Stores chats as rows of Conversations and keeps loaded objects in step with them. Loaders such
 * as loadById() add their conditions to one shared select and fill the object through read();
 * setters change the object, write it with save() and leave marks such as isChanged for the
 * caller. insert() has to come before any work with keys, because key names are built from the row
 * id. The keys themselves live in the key store. Message figures, the protected counter, the mute
 * and the private state have update statements of their own, outside save().
 */
#include "store/messages/conversations/conversation.h"

#include "runtime/json/reader.h"
#include "runtime/json/writer.h"
#include "runtime/log/log.h"
#include "runtime/text/utf.h"
#include "security/crypto_error.h"
#include "security/key_store/key_store_manager.h"
#include "store/query.h"
#include "store/rows.h"

namespace kmx::data {

using db::Query;
using db::Sql;
using db::Update;

namespace {
constexpr std::string_view className = "kmx::data::Conversation";
}  // namespace

Conversation::blocked::blocked()
    : std::runtime_error("kmx::data::Conversation::blocked: ExternalId is currently blocked") {}
Conversation::private_chat_unknown::private_chat_unknown()
    : std::runtime_error("kmx::data::Conversation::private_chat_unknown: Unknown private chat") {}
Conversation::not_a_contact::not_a_contact()
    : std::runtime_error("kmx::data::Conversation::not_a_contact: User is not a contact") {}

// read() takes these columns by position, so both must change together. The last one tells whether
// the owner is user 0, the local user; without an owner the subquery yields null, which is neither
// yes nor no. The text ends after the table name so that joins and conditions can be appended.
const Sql Conversation::baseSelect =
    "select C.ConversationId, C.UriId, C.ExternalId, C.OwnerId, C.InvitorId, C.ChannelId,"
    " C.Subject, C.DraftMessage, C.DraftViewTime, C.MuteExpiryTime, C.ProtectedCounter, C.Flags,"
    " C.MessageCount, C.MessageOrdinal, C.MessageTimestamp, C.Timestamp, C.PrivateState,"
    " C.PrivateStopReason, (select UserId = 0 from Participants where ParticipantId = C.OwnerId)"
    " from Conversations C";

// Starts with a join, so it has to follow baseSelect directly. The literals 4 and 16 are the
// Conference and Private flags and must keep agreeing with them. User 0 is ruled out, so asking
// for the local user finds nothing.
const Sql Conversation::contactChatOfUser =
    " join Participants P on P.ConversationId = C.ConversationId where P.UserId = @userId"
    " and P.UserId != 0 and C.ChannelId is null and not (C.Flags & 4) and not (C.Flags & 16)";

// The current time serves a conversation that is about to be inserted; for a loaded one read()
// replaces it.
Conversation::Conversation(MasterDb& db) : timestamp(now()), db_(&db) {}

Conversation::~Conversation() = default;

void Conversation::read(Query& row) {
  std::optional<std::string> uriId, external;
  row >> id >> uriId >> external >> ownerId >> invitorId >> channelId >> subject >> draftMessage >>
      draftViewTime >> muteExpiryTime >> protectedCounter >> flags >> messageCount >>
      messageOrdinal >> messageTimestamp >> timestamp >> privateState >> privateStopReason >>
      isOwnedByLocalUser;
  // Null and empty are the same to the object: null columns become an empty URI and an empty text
  // here, and nullIfEmpty() turns them back on writing.
  uri = uriId ? ConversationUri(*uriId) : ConversationUri();
  externalId = external.value_or("");
}

bool Conversation::load(Query& query) {
  if (!query.next()) return false;
  read(query);
  return true;
}

namespace {
// Queries tell hidden or unnamed conversations by "not null", so an empty text must never reach
// those columns as it is.
std::optional<std::string> nullIfEmpty(const std::string& text) {
  return text.empty() ? std::nullopt : std::optional(text);
}

// Only a missing key becomes an empty result. Other key store errors are thrown on, so a key that
// can't be read isn't mistaken for one that was never stored.
std::optional<std::string> findKey(MasterDb& db, const std::string& name) try {
  std::string key;
  db.keyStore().load(name, key);
  return key;
} catch (const yul::crypto::crypto_error& e) {
  if (e.code() != db.keyStore().keyNotFoundCode()) throw;
  return std::nullopt;
}
}  // namespace

void Conversation::insert() {
  Query(*db_,
        "insert into Conversations (UriId, ExternalId, OwnerId, InvitorId, ChannelId, Subject,"
        " Flags, Timestamp, PrivateState, PrivateStopReason) values (@uriId, @externalId, @ownerId,"
        " @invitorId, @channelId, @subject, @flags, @timestamp, @privateState, @stopReason)")
      .bind("@uriId", nullIfEmpty(uri.value()))
      .bind("@externalId", nullIfEmpty(externalId))
      .bind("@ownerId", ownerId)
      .bind("@invitorId", invitorId)
      .bind("@channelId", channelId)
      .bind("@subject", subject)
      .bind("@flags", flags)
      .bind("@timestamp", timestamp)
      .bind("@privateState", privateState)
      .bind("@stopReason", privateStopReason)
      .run();
  // From here on keyName() gives this conversation's own name. The draft, the mute, the counter
  // and the message figures aren't in the insert, so the table's defaults apply to them.
  id = db_->database().lastInsertRowid();
  isNew = isAdded = true;
  YUL_LOG(5) << *this << ": Created new conversation";
}

// Not the counter and the mute, which others change while this record is held.
void Conversation::save() {
  // The message figures and the private state are left out too, since MessageCountChange and
  // updatePrivate() write them; an object loaded earlier therefore can't put old values back. A
  // row count other than 1 means that the row has gone or was never inserted.
  if (Query(*db_,
            "update Conversations set UriId = @uriId, ExternalId = @externalId,"
            " OwnerId = @ownerId, InvitorId = @invitorId, ChannelId = @channelId,"
            " Subject = @subject, DraftMessage = @draft, DraftViewTime = @viewTime,"
            " Flags = @flags where ConversationId = @id")
          .bind("@uriId", nullIfEmpty(uri.value()))
          .bind("@externalId", nullIfEmpty(externalId))
          .bind("@ownerId", ownerId)
          .bind("@invitorId", invitorId)
          .bind("@channelId", channelId)
          .bind("@subject", subject)
          .bind("@draft", draftMessage)
          .bind("@viewTime", draftViewTime)
          .bind("@flags", flags)
          .bind("@id", id)
          .run() != 1) {
    throw yul::db::db_error("Conversation doesn't exist while saving");
  }
}

Conversation::Conversation(const ListRequest& request, const JsonReader& element)
    : Conversation(loadByUri(request.db, element.get("conversationUri").as<ConversationUri>())) {}

Conversation Conversation::loadByUri(MasterDb& db, const protocol::ChatUri& uri) {
  // The URI holds either a user or a conversation. For a user the one-to-one chat is looked up,
  // and both an unknown user and a missing chat end in the same not_found message.
  if (const auto* user = uri.second()) {
    try {
      return loadOneToOneChat(db, User(db, user->value()));
    } catch (const not_found&) {
      throw not_found("No existing 1:1 chat found for User URI=" + user->text());
    }
  }
  Conversation conversation(db);
  Query row(db, baseSelect + " where C.UriId = @uriId");
  if (!conversation.load(row.bind("@uriId", uri.first()->value()))) {
    throw not_found("Conversation not found by Conversation URI=" + uri.text());
  }
  return conversation;
}

Conversation Conversation::loadById(MasterDb& db, std::int64_t id, bool allowHidden) {
  Conversation conversation(db);
  // A conversation without a UriId is hidden: it is found only if the caller allows it. With
  // @allowHidden true the first half of the condition holds and the UriId doesn't matter.
  Query row(db,
            baseSelect + " where C.ConversationId = @id and (@allowHidden or C.UriId not null)");
  if (!conversation.load(row.bind("@id", id).bind("@allowHidden", allowHidden))) {
    throw not_found("Conversation not found by id=" + std::to_string(id));
  }
  return conversation;
}

Conversation Conversation::loadByExternalId(MasterDb& db, const std::string& externalId,
                                            const User* participant) {
  // Checked before the search, so a blocked id throws blocked() whether or not a conversation with
  // it exists.
  if (isBlocked(db, externalId)) throw blocked();
  Conversation conversation(db);
  // A null @userId switches the participant test off. With a user given, he must be in the
  // conversation and active; a participant in another state leads to not_found.
  Query row(db, baseSelect +
                    " where C.ExternalId = @externalId and (@userId is null or exists"
                    " (select 1 from Participants P where P.UserId = @userId"
                    " and P.ConversationId = C.ConversationId and P.State = @active))");
  row.bind("@externalId", externalId)
      .bind("@userId", participant ? std::optional(participant->id) : std::nullopt)
      .bind("@active", Participant::State::Active);
  // An empty id is stored as null and could match no row, so the query isn't even run for it.
  if (externalId.empty() || !conversation.load(row)) {
    throw not_found("Conversation not found by externalId=" + externalId);
  }
  return conversation;
}

Conversation Conversation::loadOneToOneChat(MasterDb& db, const User& user, bool allowHidden) {
  Conversation conversation(db);
  Query row(db, baseSelect + contactChatOfUser + " and (@allowHidden or C.UriId not null)");
  if (!conversation.load(row.bind("@userId", user.id).bind("@allowHidden", allowHidden))) {
    throw not_found("No existing 1:1 chat found for User URI=" + user.uri().text());
  }
  return conversation;
}

std::vector<Conversation> Conversation::loadOneToOneChats(MasterDb& db, const User& user) {
  std::vector<Conversation> chats;
  // Unlike loadOneToOneChat(), this returns hidden chats as well, and a user without chats gives
  // an empty list instead of an exception.
  Query rows(db, baseSelect + contactChatOfUser);
  rows.bind("@userId", user.id);
  while (rows.next()) chats.emplace_back(db).read(rows);
  return chats;
}

Conversation Conversation::loadPrivateContactChat(MasterDb& db) {
  Conversation conversation(db);
  // If there are several, the one with the lowest id is taken, which makes the choice repeatable.
  Query row(db, baseSelect + " where C.Flags & 16 order by C.ConversationId limit 1");
  if (!conversation.load(row)) throw not_found("No private contact chat exists");
  return conversation;
}

bool Conversation::loadAll(const ListRequest& request, std::vector<Conversation>& conversations) {
  conversations.clear();
  return succeeds(className, ": Error retrieving conversations: ", [&] {
    Query rows(request.db, baseSelect + " where C.UriId not null and C.ExternalId not null");
    db::forEachRow(className, rows, conversations,
                   [&] { conversations.emplace_back(request.db).read(rows); });
  });
}

bool Conversation::loadProtectedConferences(MasterDb& db, const User& user,
                                            std::vector<Conversation>& conversations) {
  conversations.clear();
  const auto text =
      ": Error retrieving protected conferences for userId=" + std::to_string(user.id) + ": ";
  return succeeds(className, text, [&] {
    // Flags 4 and 8, Conference and Protected, must both be set. The join limits the result to
    // conferences in which the user has a participant row, whatever his state there.
    Query rows(db, baseSelect +
                       " join Participants P on P.ConversationId = C.ConversationId"
                       " where P.UserId = @userId and C.Flags & 4 and C.Flags & 8");
    rows.bind("@userId", user.id);
    db::forEachRow(className, rows, conversations,
                   [&] { conversations.emplace_back(db).read(rows); });
  });
}

bool Conversation::loadForBackup(MasterDb& db, std::vector<BackupEntry>& entries) {
  entries.clear();
  return succeeds(className, ": Error retrieving conversations to back up: ", [&] {
    // Left joins keep conversations without an owner or invitor, such as one that makeConference()
    // has stripped of its owner; their user ids are then null. Channel chats and those that are
    // protected or private are left out.
    Query rows(db,
               "select C.ConversationId, C.ExternalId, C.Flags & 4 != 0, P1.UserId, P2.UserId"
               " from Conversations C left join Participants P1 on C.OwnerId = P1.ParticipantId"
               " left join Participants P2 on C.InvitorId = P2.ParticipantId"
               " where C.ChannelId is null and not (C.Flags & @secret) order by C.ConversationId");
    rows.bind("@secret", Protected | Private);
    while (rows.next()) {
      auto& entry = entries.emplace_back();
      std::optional<std::string> externalId;
      rows >> entry.id >> externalId >> entry.isConference >> entry.ownerUserId >>
          entry.invitorUserId;
      entry.externalId = externalId.value_or("");
    }
  });
}

bool Conversation::exists(MasterDb& db) {
  // Stays false when the query fails, so false can also mean that the table couldn't be read.
  bool found = false;
  succeeds(className, ": Error looking for conversations: ", [&] {
    found = Query(db, "select 1 from Conversations limit 1").next();
  });
  return found;
}

std::int64_t Conversation::idByUri(MasterDb& db, const ConversationUri& uri) {
  Query row(db, "select ConversationId from Conversations where UriId = @uriId");
  if (!row.bind("@uriId", uri.value()).next()) {
    throw not_found("Conversation not found by Conversation URI=" + uri.text());
  }
  std::int64_t id;
  row >> id;
  return id;
}

// Counts conferences, not messages. One counts if this user is its invitor, it has a message with
// flag 1 in a state other than 5, and it has none with that flag in state 5. Three messages in
// state 4 thus add one, and a single message in state 5 takes the conference out.
std::int64_t Conversation::countUnseen(MasterDb& db, const User& invitor) {
  // Without the ordinals, SQLite may read all messages.
  return Query(db,
               "select count(*) from Participants P join Conversations C"
               " on C.InvitorId = P.ParticipantId and C.Flags & 4 where P.UserId = @userId"
               " and exists (select 1 from TextMessages T where T.ConversationId ="
               " C.ConversationId and T.Ordinal >= 0 and T.Flags & 1 and T.State != 5)"
               " and not exists (select 1 from TextMessages T where T.ConversationId ="
               " C.ConversationId and T.Ordinal >= 0 and T.Flags & 1 and T.State = 5)")
      .bind("@userId", invitor.id)
      .value<std::int64_t>();
}

bool Conversation::isPrivate(MasterDb& db, std::int64_t id) {
  // Starts as true so that a failed query treats the conversation as private. A query that
  // succeeds without a row gives false, also for an unknown id.
  bool result = true;
  succeeds(className, ": Error determining if conversation is private; assuming it is: ", [&] {
    result = Query(db, "select 1 from Conversations where ConversationId = @id and Flags & 16")
                 .bind("@id", id)
                 .next();
  });
  return result;
}

bool Conversation::isBlocked(MasterDb& db, const std::string& externalId) {
  return Query(db, "select 1 from BlockedConversations where ExternalId = @externalId")
      .bind("@externalId", externalId)
      .next();
}

bool Conversation::isProtectedByExternalId(MasterDb& db, const std::string& externalId,
                                           bool& found) {
  found = false;
  bool isProtected = false;
  if (externalId.empty()) return false;
  const auto text = ": Failed to lookup conversation by externalId=" + externalId +
                    " to determine protection state: ";
  succeeds(className, text, [&] {
    // SQLite binds & more tightly than !=, unlike C++, so this tests bit 8 without parentheses.
    // When no row matches, found stays false and tells the caller that the result says nothing
    // about protection.
    Query row(db, "select Flags & 8 != 0 from Conversations where ExternalId = @externalId");
    if (!row.bind("@externalId", externalId).next()) return;
    row >> isProtected;
    found = true;
  });
  return isProtected;
}

Conversation::ParticipantRef Conversation::addParticipant(
    const User& user, std::optional<Participant::State::type> state) {
  // Without an explicit state the conversation decides: a newcomer to a restricted one starts as
  // restricted, otherwise as active.
  return prv_keepChange(
      Participant::addOrUpdate(*db_, *this, user,
                               state.value_or(has(Restricted) ? Participant::State::Restricted
                                                              : Participant::State::Active)));
}

Participant Conversation::addActive(const User& user) {
  auto participant = Participant::addOrUpdate(*db_, *this, user, Participant::State::Active);
  // prv_keepChange() moves the participant away only when it keeps him. If it returns nothing, the
  // local object is still whole and can be returned; otherwise he has to be loaded again.
  if (!prv_keepChange(std::move(participant))) return participant;
  return Participant::loadByConversationAndUser(*db_, *this, user);
}

// Takes the participant only when he was added or his state changed.
Conversation::ParticipantRef Conversation::prv_keepChange(Participant&& participant) {
  if (!participant.isNew && !participant.stateChanged) return {};
  // A new participant goes to the added list even if his state counts as changed, so he is never
  // in both. The reference holds the list and an index, for example 2 after the third entry, which
  // stays right when the list grows.
  auto& list = participant.isNew ? added : changed;
  list->push_back(std::move(participant));
  return {list, static_cast<int>(list->size()) - 1};
}

void Conversation::reloadMessageCount() {
  // Refreshes only the count and the ordinal; the message timestamp and unsaved changes in the
  // object stay as they are.
  Query row(*db_,
            "select MessageCount, MessageOrdinal from Conversations where ConversationId = @id");
  if (!row.bind("@id", id).next()) {
    throw not_found("Conversation not found by id=" + std::to_string(id));
  }
  row >> messageCount >> messageOrdinal;
}

void Conversation::changeExternalId() {
  assignFreshExternalId();
  externalIdChanged = isChanged = true;
  save();
}

void Conversation::makeConference() {
  // Private and channel chats can't become conferences, and a second call does nothing, so
  // becameConference marks a real transition only.
  if (has(Conference) || has(Private) || channelId) return;
  flags |= Conference;
  becameConference = true;
  // A conference has no owner. The local-user mark is derived from the owner, so it is reset too
  // and matches what baseSelect would yield.
  ownerId.reset();
  isOwnedByLocalUser.reset();
  save();
}

void Conversation::setSubject(const std::string& text, bool dirty) {
  std::string value = text;
  // Cut before the comparison: a 200-letter ASCII subject is stored as its first 128 letters, and
  // setting the same text again is then recognised as no change.
  yul::string::utf8::truncate(value, 128);
  if (value == subject) return;
  subject = std::move(value);
  // The mark follows the latest change: a dirty one sets it, another clears it. An equal subject
  // returned above and leaves the mark alone.
  flags = dirty ? flags | SubjectDirty : flags & ~SubjectDirty;
  // A conversation that was just inserted is already reported as new, so its first subject doesn't
  // also count as a change.
  isChanged |= !isNew;
  save();
}

void Conversation::clearSubjectDirty() {
  flags &= ~SubjectDirty;
  save();
}

void Conversation::clearRestricted() {
  flags &= ~Restricted;
  save();
  isChanged = true;
}

void Conversation::setTeamChat() {
  flags |= TeamChat;
  save();
  isChanged = true;
}

void Conversation::setProtected(bool isProtected, const std::optional<std::string>& key) {
  // The key is dealt with before the flag, so a key store error leaves the flag untouched.
  // Switching off removes the key; switching on stores the given one or, for a conference,
  // generates one. A one-to-one chat without a given key only gets the flag.
  try {
    auto& keys = db_->keyStore();
    if (!isProtected) {
      keys.remove(keyName());
    } else if (key) {
      keys.store(keyName(), *key);
    } else if (has(Conference)) {
      keys.generateSymmetricKey(keyName());
    }
  } catch (const yul::crypto::crypto_error& e) {
    throw yul::db::db_error(e.what());
  }
  flags = isProtected ? flags | Protected : flags & ~Protected;
  save();
  isChanged = true;
}

// Protects the chat with the key already shared with this party; a party without protection leaves
// it as it is. If the shared key can't be loaded, db_error is thrown before anything changes.
void Conversation::protectFor(const User& party) {
  if (!party.protectionEnabled) return;
  std::string secret;
  try {
    db_->keyStore().load(party.sharedKeyName(), secret);
  } catch (const yul::crypto::crypto_error& e) {
    throw yul::db::db_error(e.what());
  }
  // setProtected() marks the conversation as changed, so the earlier mark is put back and
  // protection set this way isn't reported by itself.
  const bool wasChanged = isChanged;
  setProtected(true, secret);
  isChanged = wasChanged;
}

std::uint32_t Conversation::incrementProtectedCounter() {
  // This step counts only if the database fails before the stored value is read. Normally that
  // value wins: with 5 in the object and 7 in the table, the object goes to 6 and then to 8, and 8
  // is written and returned.
  ++protectedCounter;
  succeeds(className, ": Could not save NextProtectedCounter: ", [&] {
    Query stored(*db_, "select ProtectedCounter from Conversations where ConversationId = @id");
    protectedCounter = stored.bind("@id", id).value<std::uint32_t>() + 1;
    Query(*db_, "update Conversations set ProtectedCounter = @counter where ConversationId = @id")
        .bind("@counter", protectedCounter)
        .bind("@id", id)
        .run();
  });
  return protectedCounter;
}

bool Conversation::updatePrivate(MasterDb& db, PrivateUpdate& update) {
  const auto text = ": Error updating private conversation id=" + std::to_string(update.id) + ": ";
  return succeeds(className, text, [&] {
    // The URI is read after the update to complete the caller's structure for toJson(). An unknown
    // id shows up only there, as not_found.
    Update(db, "Conversations")
        .set("ExternalId", update.externalId)
        .set("PrivateState", update.state)
        .set("PrivateStopReason", update.stopReason)
        .where("ConversationId", update.id)
        .run();
    Query row(db, "select UriId from Conversations where ConversationId = @id");
    if (!row.bind("@id", update.id).next()) throw not_found("conversation not found");
    std::optional<std::string> uriId;
    row >> uriId;
    update.uri = uriId ? ConversationUri(*uriId) : ConversationUri();
  });
}

bool Conversation::setMuteExpiryTime(MasterDb& db, const ConversationUri& uri,
                                     std::optional<std::int64_t> time) {
  return succeeds(className, ": Error muting Conversation uri=" + uri.text() + ": ", [&] {
    Query query(db,
                "update Conversations set MuteExpiryTime = @muteExpiryTime where UriId = @uriId");
    // run() gives the number of rows changed, so 0 means that no conversation has this URI. A null
    // time clears the mute.
    if (!query.bind("@muteExpiryTime", time).bind("@uriId", uri.value()).run()) {
      throw not_found("No such conversation");
    }
  });
}

bool Conversation::applyChange(const ListRequest& request, const JsonReader& element) {
  // The element is parsed outside succeeds(), so errors in the request itself aren't covered by
  // its handling, unlike those from the database.
  const auto uri = element.get("conversationUri").as<ConversationUri>();
  const auto subject = element.getOptionalString("subject");
  std::optional<std::string> draft;
  std::optional<std::int64_t> viewTime;
  if (const auto node = element.find("draft")) {
    draft = node->asObject().get("message").asString();
    viewTime = node->asObject().getOptionalInt64("viewTime");
  }
  return succeeds(className, ": Error changing Conversation uri=" + uri.text() + ": ", [&] {
    auto conversation = loadByUri(request.db, uri);
    if (subject) conversation.setSubject(*subject, true);
    if (draft) {
      // An empty message clears the draft by storing null. The view time is replaced along with
      // it, so a draft sent without one loses the earlier time.
      conversation.draftMessage = nullIfEmpty(*draft);
      conversation.draftViewTime = viewTime;
      conversation.save();
    }
  });
}

bool Conversation::block(MasterDb& db, const std::string& externalId) {
  return succeeds(className, ": Failed to block externalId=" + externalId + ": ", [&] {
    db::Transaction transaction(db);
    // An id that is blocked already keeps its row and with it its age; blocking it again doesn't
    // make it newer.
    Query(db, "insert or ignore into BlockedConversations (ExternalId) values (@externalId)")
        .bind("@externalId", externalId)
        .run();
    // Keeps the newest @max rows. With a limit of 3 and ids 1 to 5, the subquery skips 5, 4 and 3
    // and yields 2, so 1 and 2 go. With three rows or fewer it yields null, the comparison is
    // never true and nothing is deleted.
    Query(db,
          "delete from BlockedConversations where BlockedConversationId <= (select"
          " BlockedConversationId from BlockedConversations order by BlockedConversationId desc"
          " limit 1 offset @max)")
        .bind("@max", db.config().maxBlockedConversations)
        .run();
    transaction.commit();
  });
}

Conversation::Type::type Conversation::type() const {
  // The channel is tested first, so a conversation with a channel is a channel chat whatever its
  // flags say.
  return channelId ? Type::ChannelChat : has(Conference) ? Type::Conference : Type::ContactChat;
}

std::string Conversation::keyName() const {
  // Keys are found again only by this text, for example "kmx::data::Conversation::12" for id 12.
  // Another format would cut existing conversations off from their stored keys.
  return "kmx::data::Conversation::" + std::to_string(id);
}

std::string Conversation::prv_memberKeyName(std::int64_t userId) const {
  return keyName() + "::signingKey::" + std::to_string(userId);
}

// Who has exchanged keys with the user has proven his; for others their invitor vouches.
std::string Conversation::signingKeyName(const User& member) const {
  auto here = prv_memberKeyName(member.id);
  // The key kept for this conversation is used only while the member has no protection and such a
  // key exists. Once he is protected, his general key applies even if the other is still stored.
  return !member.protectionEnabled && findKey(*db_, here) ? here : member.signingKeyName();
}

void Conversation::passSigningKey(const User& from, const User& to) const {
  const auto key = findKey(*db_, signingKeyName(from));
  // Stored under the name for this conversation, so the key doesn't affect what is known of the
  // user elsewhere. If no key is known for the first user, nothing is stored.
  if (key) db_->keyStore().store(prv_memberKeyName(to.id), *key);
}

void Conversation::storeSigningKey(const User& member, const std::string& key) const {
  // A key that arrives this way may not replace that of a protected member, nor one of the local
  // user, whose id is 0.
  if (member.protectionEnabled || member.id == 0) return;
  auto& keys = db_->keyStore();
  const auto known = findKey(*db_, member.signingKeyName());
  // The first key seen becomes the member's general one. If A is known and B arrives in
  // conversation 7, A stays and B is stored for conversation 7 alone, where signingKeyName() then
  // prefers it.
  if (!known) {
    keys.store(member.signingKeyName(), key);
  } else if (key != *known) {
    keys.store(prv_memberKeyName(member.id), key);
  }
}

void Conversation::toJson(JsonWriter& element) const {
  // The name of the URI field tells private chats from the others. Further down, the
  // conversation's own timestamp stands in until there is a message timestamp, and an unknown
  // owner is written as not being the local user.
  element.add(has(Private) ? "privateUri" : "conversationUri", uri.text())
      .add("externalId", externalId)
      .add("isConference", has(Conference))
      .add("isProtected", has(Protected))
      .add("isRestricted", has(Restricted))
      .add("isTeamChat", has(TeamChat))
      .add("isOwner", isOwnedByLocalUser.value_or(false))
      .addQuoted("messageCount", messageCount)
      .addQuoted("lastMessageId", messageOrdinal)
      .add("timestamp", messageTimestamp ? messageTimestamp : timestamp);
  if (has(Private) && privateState) {
    auto data = element.addObject("privateData");
    data.add("state", nameOf(*privateState));
    if (privateStopReason) data.add("stopReason", nameOf(*privateStopReason));
  }
  element.add("subject", subject);
  if (draftMessage) {
    element.addObject("draft")
        .add("message", *draftMessage)
        .addOptionalNumber("viewTime", draftViewTime);
  }
  element.addOptionalNumber("muteExpiryTime", muteExpiryTime);
  if (channelId) {
    const auto& addFields = db_->channelFields();
    // The callback may be unset or may return false; in both cases the channel chat is written as
    // enabled.
    if (!addFields || !addFields(*channelId, id, element)) element.add("isEnabled", true);
  }
}

void Conversation::PrivateUpdate::toJson(JsonWriter& element) const {
  element.add("privateUri", uri.text()).addOptional("externalId", externalId);
  if (state) {
    auto data = element.addObject("privateData");
    data.add("state", nameOf(*state));
    // A stop reason is written only with the Stopped state, so one left in the update beside
    // another state doesn't get out.
    if (*state == PrivateState::Stopped && stopReason) {
      data.add("stopReason", nameOf(*stopReason));
    }
  }
}

std::ostream& operator<<(std::ostream& out, const Conversation& conversation) {
  return out << className << "[id=" << conversation.id << " uri=" << conversation.uri
             << " externalId=" << conversation.externalId << " flags=" << conversation.flags << ']';
}

Conversation::MessageCountChange Conversation::MessageCountChange::add(Conversation& conversation,
                                                                       std::uint64_t ordinal,
                                                                       std::int64_t timestamp,
                                                                       std::uint64_t removed) {
  MessageCountChange change(conversation);
  const auto stored = conversation.messageCount;
  // Removed messages are taken off first, never below zero, and then the new one is counted: 10
  // stored and 3 removed give 8, while 2 stored and 5 removed give 1.
  change.count_ = (stored > removed ? stored - removed : 0) + 1;
  change.ordinal_ = ordinal;
  change.timestamp_ = timestamp;
  // The row changes at once, but the object keeps its old figures until apply(), so a caller whose
  // transaction fails can simply drop the change. MessageTimestamp takes the given value even if
  // it is older, whereas max() keeps MaxMessageTimestamp from going back.
  Query(conversation.db(),
        "update Conversations set MessageCount = @count, MessageOrdinal = @ordinal,"
        " MessageTimestamp = @timestamp, MaxMessageTimestamp = max(MaxMessageTimestamp, @timestamp)"
        " where ConversationId = @id")
      .bind("@count", change.count_)
      .bind("@ordinal", ordinal)
      .bind("@timestamp", timestamp)
      .bind("@id", conversation.id)
      .run();
  return change;
}

Conversation::MessageCountChange Conversation::MessageCountChange::remove(
    Conversation& conversation, std::uint64_t removed) {
  MessageCountChange change(conversation);
  const auto stored = conversation.messageCount;
  // Without the test, removing more than is stored would go below zero; 5 stored and 2 removed
  // give 3, and 2 stored and 5 removed give 0.
  change.count_ = stored > removed ? stored - removed : 0;
  // Removal changes the count alone. The other two are copied from the object so that apply(),
  // which sets all three, leaves them as they were at this point.
  change.ordinal_ = conversation.messageOrdinal;
  change.timestamp_ = conversation.messageTimestamp;
  Query(conversation.db(),
        "update Conversations set MessageCount = @count where ConversationId = @id")
      .bind("@count", change.count_)
      .bind("@id", conversation.id)
      .run();
  return change;
}

void Conversation::MessageCountChange::apply() {
  // Writes nothing to the database, since add() or remove() has done that. The conversation is
  // reached through a pointer, so it has to outlive the change and stay at its address.
  conversation_->messageCount = count_;
  conversation_->messageOrdinal = ordinal_;
  conversation_->messageTimestamp = timestamp_;
  conversation_->isChanged = true;
  conversation_->summaryChanged = true;
}

}  // namespace kmx::data
