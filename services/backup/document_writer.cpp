/*
 * Turns the database into the JSON text of a backup and hands it on in pieces. Writer goes through
 * the users, the chats with their participants and messages, and the system messages, and collects
 * the text in one string that is passed on and emptied when it has grown long. Columns moves the
 * fields of a query's row into a JSON object one after another, so its calls have to follow the
 * order of the select. The reader works in one pass, which is why users come before chats, and
 * what describes a chat before its messages.
 */
#include "runtime/json/writer.h"
#include "runtime/log/log.h"
#include "runtime/text/printed.h"
#include "services/backup/document.h"
#include "services/backup/kept_messages.h"
#include "store/messages/conversations/conversation.h"
#include "store/messages/news/system_message.h"
#include "store/messages/texts/call_event.h"
#include "store/query.h"

namespace kmx::core::backup {
namespace {

using data::Conversation;
using data::TextMessage;
using db::Query;
using yul::json::Array;
using yul::json::Object;
using Type = TextMessage::Type;

// A threshold rather than a limit: it is tested after a whole message, so a text of 999,900 bytes
// that grows by 300 goes out as one piece of 1,000,200.
constexpr std::size_t pieceSize = 1000000;

// Passes the columns of a row on to the members of an object; null gives no member.
class Columns {
 public:
  Columns(Query& row, Object& object) : row_(row), object_(object) {}

  // Reads the next column even when it is null and no member results; otherwise the calls after it
  // would get the wrong columns.
  Columns& text(const char* key) {
    object_.addOptional(key, prv_next<std::string>());
    return *this;
  }
  Columns& number(const char* key) {
    object_.addOptionalNumber(key, prv_next<std::int64_t>());
    return *this;
  }
  Columns& flag(const char* key) {  // only when it is set
    // Null and false both leave the member out, and the restoring side asks only whether "secure"
    // is there, not for its value.
    if (prv_next<bool>() == true) object_.add(key, true);
    return *this;
  }
  template <class Enumeration>
  Columns& name(const char* key) {
    const auto value = prv_next<typename Enumeration::type>();
    if (!value) return *this;
    const std::string_view name = data::nameOf(*value);
    // A value without a name is written as its number, so it isn't lost.
    name.empty() ? object_.add(key, yul::string::printed(*value)) : object_.add(key, name);
    return *this;
  }

 private:
  template <class T>
  std::optional<T> prv_next() {
    std::optional<T> value;
    row_ >> value;
    return value;
  }

  Query& row_;
  Object& object_;
};

// A message with whichever record it refers to; the columns of the other three are null.
constexpr db::Sql messagesOfConversation =
    "select T.Type, coalesce(L.LocationId, E.CallEventId, I.ChannelInvitationId,"
    " C.TextMessageContextId) is not null,"
    " P.UserId, T.State, T.Timestamp, T.ExternalId, T.Content, T.ConfUserLeftReason,"
    " T.ExpiryTimestamp,"
    " L.Latitude, L.Longitude, L.Altitude, L.Accuracy, L.Name, L.Street, L.City, L.State,"
    " L.Country, L.PostalCode,"
    " E.EventType, E.CallType, E.Message, E.Duration, E.Secure,"
    " I.ChannelExternalId, I.ExternalId, I.Caption,"
    " C.Type, C.Message"
    " from TextMessages T cross join Participants P on P.ParticipantId = T.ParticipantId"
    " left join Locations L on L.LocationId = T.LocationId"
    " left join CallEvents E on E.CallEventId = T.CallEventId"
    " left join ChannelInvitations I on I.ChannelInvitationId = T.ChannelInvitationId"
    " left join TextMessageContext C on C.TextMessageContextId = T.TextMessageContextId"
    " where T.ConversationId = @convId and T.EphemeralMetaDataId is null"
    " and T.RecallState is null and not (T.Flags & @deletedBit) order by T.Ordinal";

// Takes the columns of all four records, whichever the message has, because they follow each other
// in the row. The key "message" comes twice, for the call and for the context; since one record at
// most is there, the other column is null and adds nothing.
void writeDetails(Columns& columns) {
  for (const char* const key : {"latitude", "longitude", "altitude", "accuracy", "name", "street",
                                "city", "geostate", "country", "postalCode"}) {
    columns.text(key);
  }
  columns.name<data::CallEvent::EventType>("eventType")
      .name<data::CallEvent::CallType>("callType")
      .text("message")
      .number("duration")
      .flag("secure");
  columns.text("channelExternalId").number("inviteExternalId").text("caption");
  columns.name<TextMessage::ContextType>("contextType").text("message");
}

void writeMessage(Array& messages, Query& row, std::optional<std::int64_t> onlyPeer) {
  Type::type type;
  bool hasDetails;
  std::int64_t user;
  // These are the first three columns; Columns goes on in the same row at T.State.
  row >> type >> hasDetails >> user;
  // In a chat with one peer, a message that isn't from user 0 is put down to that peer, even if
  // its row names an entry that wasn't written as a participant. With 7 as the only peer, a
  // message from 5 is written as from 7, and the restoring side, which drops messages of unknown
  // senders, keeps it.
  if (user != 0) user = onlyPeer.value_or(user);
  if (!isKept(type)) {
    YUL_LOG(6) << logName << ": Skipping backup of unexpected type=" << type;
    return;
  }
  const bool needsDetails = type == Type::Location || type == Type::CallEvent ||
                            type == Type::ChannelInvitation || type == Type::TextWithContext;
  // Tested before the object is opened, so a skipped message leaves nothing in the array.
  if (needsDetails && !hasDetails) {  // as when the user has removed the place
    YUL_LOG(4) << logName << ": Cannot find a row to match a TextMessageId; skipping a " << type;
    return;
  }
  YUL_LOG(7) << logName << ": Backing up a message of type " << type;
  Object message = messages.addObject();
  message.addNumber("user", user).add("type", data::nameOf(type));
  Columns columns(row, message);
  columns.name<TextMessage::State>("state")
      .number("timestamp")
      .number("externalId")
      .text("content")
      .name<yul::yul_im::ConfLeaveReason>("userLeftReason")
      .number("expiryTime");
  if (needsDetails) writeDetails(columns);
}

class Writer {
 public:
  Writer(db::MasterDb& db, const std::function<void(std::string_view)>& write)
      : db_(db), write_(write) {}

  void run() {
    {
      // The braces end the document's object before the last write, so whatever its destructor
      // adds is still in that piece.
      Object document(text_);
      prv_writeUsers(document.addArray("users"));
      prv_writeConversations(document.addArray("conversations"));
      prv_writeSystemMessages(document);
    }
    write_(text_);
  }

 private:
  void prv_writeUsers(Array&& users) {
    // User 0, the owner, is left out here and among the participants; the restoring side adds him
    // itself to a chat it takes up.
    Query rows(db_,
               "select UserId, RegIdIdent, Pin, DisplayName, QaidEcoIdIdent, EmailIdent,"
               " NfcCookieIdent from Users where UserId != 0");
    while (rows.next()) {
      Object user = users.addObject();
      Columns columns(rows, user);
      columns.number("id").number("regId").text("pin").text("displayName");
      columns.text("qaidEcoId").text("email").number("cookie");
    }
  }

  void prv_writeConversations(Array&& conversations) {
    std::vector<Conversation::BackupEntry> entries;
    if (!Conversation::loadForBackup(db_, entries)) {
      throw yul::db::db_error("Can't load the conversations");
    }
    for (const auto& entry : entries) {
      Object conversation = conversations.addObject();
      conversation.add("conference", entry.isConference);
      if (!entry.externalId.empty()) conversation.add("externalId", entry.externalId);
      conversation.addOptionalNumber("ownerId", entry.ownerUserId)
          .addOptionalNumber("invitorId", entry.invitorUserId);
      const auto stored = Conversation::loadById(db_, entry.id, true);
      if (!stored.subject.empty()) conversation.add("subject", stored.subject);
      if (stored.has(Conversation::TeamChat)) conversation.add("team", true);
      // The restoring side sets up the conversation on reaching "users" and ignores members other
      // than "messages" from then on, so all that describes the chat is written before this.
      const auto peers = prv_writeParticipants(conversation.addArray("users"), entry.id);
      const bool hasOnePeer = !entry.isConference && peers.size() == 1;
      prv_writeMessages(conversation.addArray("messages"), entry.id,
                        hasOnePeer ? std::optional(peers.front()) : std::nullopt);
    }
  }

  // Without those who have lost every identity to another entry: nobody could restore them.
  std::vector<std::int64_t> prv_writeParticipants(Array&& users, std::int64_t conversationId) {
    std::vector<std::int64_t> ids;
    Query rows(db_,
               "select P.UserId, P.State from Participants P join Users U on U.UserId = P.UserId"
               " where P.ConversationId = @convId and P.UserId != 0 and coalesce(U.RegIdIdent,"
               " U.Pin, U.QaidEcoIdIdent, U.EmailIdent, U.NfcCookieIdent) is not null");
    rows.bind("@convId", conversationId);
    while (rows.next()) {
      auto& id = ids.emplace_back();
      data::Participant::State::type state;
      rows >> id >> state;
      users.addObject().addNumber("id", id).add("active",
                                                state == data::Participant::State::Active);
    }
    return ids;
  }

  void prv_writeMessages(Array&& messages, std::int64_t conversationId,
                         std::optional<std::int64_t> onlyPeer) {
    // The rows come in the order of their ordinals, and the restoring side stores them as they
    // come, so the order within the chat survives.
    Query rows(db_, messagesOfConversation);
    rows.bind("@convId", conversationId).bind("@deletedBit", TextMessage::Deleted);
    while (rows.next()) {
      writeMessage(messages, rows, onlyPeer);
      prv_passOnIfLong();
    }
  }

  void prv_writeSystemMessages(Object& document) {
    std::vector<data::SystemMessage> stored;
    data::SystemMessage::loadAll(db_, stored);  // the chats are worth saving without them
    if (stored.empty()) return;
    Array messages = document.addArray("systemMessages");
    for (const auto& message : stored) {
      messages.addObject()
          .add("id", message.id)
          .add("source", message.sourceId)
          .addOptional("title", message.title)
          .add("body", message.body);
      prv_passOnIfLong();
    }
  }

  // Called after an element is finished, while the arrays around it are still open: the pieces are
  // no documents by themselves and have to be joined in order.
  void prv_passOnIfLong() {
    if (text_.size() <= pieceSize) return;
    write_(text_);
    text_.clear();
  }

  db::MasterDb& db_;
  const std::function<void(std::string_view)>& write_;
  std::string text_;
};

}  // namespace

void writeDocument(db::MasterDb& db, const std::function<void(std::string_view)>& write) {
  Writer(db, write).run();
}

}  // namespace kmx::core::backup
