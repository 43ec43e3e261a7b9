// What is asked of many messages.

#include <sstream>

#include "runtime/db/sqlite3.h"
#include "runtime/json/reader.h"
#include "runtime/log/log.h"
#include "store/messages/texts/text_message.h"
#include "store/rows.h"

namespace kmx::data {

using db::Query;
using db::Sql;

namespace {

constexpr std::string_view className = "kmx::data::TextMessage";

// Begins with "and", so it goes behind a condition, in a query that calls the messages TM. The
// assertion below ties the numbers to the enum: without it, a renumbered type would make the
// queries pick the wrong messages in silence.
constexpr Sql isSentAgain = " and TM.Type in (0, 1, 13, 17, 19, 20)";
using Type = TextMessage::Type;
static_assert(Type::Text == 0 && Type::Ping == 1 && Type::Location == 13 &&
              Type::TextWithContext == 17 && Type::Sticker == 19 && Type::SharedAd == 20);

}  // namespace

// Appends the rows to what the list holds. If reading fails half way, the new ones are taken off
// again and the caller's own stay, so a failed query leaves no part of its result behind.
void TextMessage::prv_load(Query& rows, std::vector<TextMessage>& messages) {
  const auto before = messages.size();
  try {
    db::forEachRow(className, rows, messages,
                   [&] { messages.emplace_back(TextMessage()).prv_read(rows); });
  } catch (...) {
    messages.erase(messages.begin() + before, messages.end());
    throw;
  }
}

// The id must be a full conversation URI: a bare "c" is logged and answered with false, while a
// chat without messages gives true and an empty list.
bool TextMessage::loadAll(const ListRequest& request, std::vector<TextMessage>& messages) {
  messages.clear();
  if (!request.id) {
    YUL_LOG(4) << className << "::loadAll(): No listId found in context; cannot load all messages.";
    return false;
  }
  ConversationUri uri;
  try {
    uri = ConversationUri::parse(*request.id);
  } catch (const protocol::invalid_uri&) {
    YUL_LOG(4) << className << "::loadAll(): listId not a valid Conversation URI=" << *request.id;
    return false;
  }
  YUL_LOG(6) << className << "::loadAll(): Loading all messages for uri id=" << uri.value();
  return succeeds([&] {
    const yul::db::LargeCache cache;
    Query rows(request.db, baseSelect + " where C.UriId = @uriId order by TM.TextMessageId");
    prv_load(rows.bind("@uriId", uri.value()), messages);
  });
}

bool TextMessage::loadMatching(const ListRequest& request, std::vector<TextMessage>& messages) {
  // Read outside of succeeds(), so an unknown type reaches the caller as an exception and not as
  // false. Here "conv" is the bare id that UriId holds, and the messages found are added to the
  // list without clearing it.
  const auto uriId = request.criteria->get("conv").asString();
  const auto type = request.criteria->getOptional<Type::type>("type");
  // Without a type the first branch is taken, where a null @type lets everything through. In the
  // second, the condition Type != 0 is spelled out because SQLite uses an index limited to some
  // rows only if the query itself implies that limit, and a bound @type doesn't show it.
  return succeeds([&] {
    const yul::db::LargeCache cache;
    // Those that aren't texts have an index.
    Query rows(request.db, baseSelect + " where C.UriId = @uriId" +
                               (type.value_or(Type::Text) == Type::Text
                                    ? Sql(" and (@type is null or TM.Type = @type)")
                                    : Sql(" and TM.Type = @type and TM.Type != 0")) +
                               " order by TM.TextMessageId");
    prv_load(rows.bind("@uriId", uriId).bind("@type", type), messages);
  });
}

bool TextMessage::loadForResend(MasterDb& db, State::type state, std::vector<TextMessage>& messages,
                                std::optional<std::int64_t> conversationId) {
  std::ostringstream text;
  text << ": Failed to load messages for resend; state=" << state;
  if (conversationId) text << " convId=" << *conversationId;
  // A message comes once however many recipients are in the state. With Read, which is 5, nothing
  // is found. The flag of value 1 marks an inbound message; one with the flag of value 2 is left
  // out as well.
  return succeeds(className, text.str() + ": ", [&] {
    // Unread is the condition of an index, which spares reading all that was ever sent.
    Query rows(db, baseSelect +
                       " where TM.TextMessageId in (select RS.TextMessageId from RecipientStates RS"
                       " where RS.State = @state and RS.State != 5)"
                       " and not (TM.Flags & 3)" +
                       isSentAgain +
                       " and TM.RecallState is null"
                       " and (@convId is null or TM.ConversationId = @convId)"
                       " order by TM.TextMessageId");
    prv_load(rows.bind("@state", state).bind("@convId", conversationId), messages);
  });
}

// Looks across chats for what one user hasn't got: the states 0, 2 and 3 are Pending, Sending and
// Sent.
bool TextMessage::loadUndelivered(MasterDb& db, std::int64_t userId,
                                  std::vector<TextMessage>& messages) {
  constexpr std::int64_t fourWeeks = 28 * 24 * 3600;
  // SQLite doesn't reorder a cross join, so the search goes from the user's memberships to the
  // recipients' rows and from there to the messages. The inner order picks the 500 newest and the
  // outer one puts them back from old to new, so of 700 waiting the oldest 200 are left out.
  // Places, type 13, are let in by isSentAgain and taken out again here.
  return succeeds(className, ": Failed to load undelivered messages: ", [&] {
    // Of each conference there may be thousands, so these aren't the first to be looked through.
    Query rows(db, baseSelect +
                       " where TM.TextMessageId in (select TM.TextMessageId from Participants P"
                       " cross join RecipientStates RS on RS.ParticipantId = P.ParticipantId"
                       " cross join TextMessages TM on TM.TextMessageId = RS.TextMessageId"
                       " where P.UserId = @userId and RS.State in (0, 2, 3) and RS.State != 5"
                       " and TM.Timestamp >= @since and not (TM.Flags & 3)" +
                       isSentAgain +
                       " and TM.Type != 13 and TM.RecallState is null"
                       " order by TM.TextMessageId desc limit 500) order by TM.TextMessageId");
    prv_load(rows.bind("@userId", userId).bind("@since", now() - fourWeeks), messages);
  });
}

bool TextMessage::loadByPictureTransfer(MasterDb& db, std::vector<TextMessage>& messages,
                                        std::int64_t pictureTransferId,
                                        std::optional<std::int64_t> exceptedMessage) {
  // The first half of the union is for a picture without a group, whose null GroupId joins with
  // nothing. With pictures 1 and 2 in group 1, asking for 2 gives the messages of both.
  return succeeds([&] {
    // The '+' keeps SQLite from going through all messages to have them in this order.
    Query rows(db, baseSelect +
                       " where TM.PictureTransferId in (select PictureTransferId"
                       " from PictureTransfers where PictureTransferId = @id union"
                       " select B.PictureTransferId from PictureTransfers A"
                       " join PictureTransfers B on B.GroupId = A.GroupId"
                       " where A.PictureTransferId = @id)"
                       " and (@excepted is null or TM.TextMessageId != @excepted)"
                       " order by +TM.TextMessageId");
    prv_load(rows.bind("@id", pictureTransferId).bind("@excepted", exceptedMessage), messages);
  });
}

bool TextMessage::loadByFileTransfer(MasterDb& db, std::vector<TextMessage>& messages,
                                     std::int64_t fileTransferId) {
  return succeeds([&] {
    // A message refers to a group by the group's id: with transfer 2 in group 1, the search is for
    // 1. An unknown transfer gives null, which equals nothing.
    Query rows(db, baseSelect +
                       " where TM.FileTransferId = (select coalesce(GroupId, FileTransferId)"
                       " from FileTransfers where FileTransferId = @id) order by TM.TextMessageId");
    prv_load(rows.bind("@id", fileTransferId), messages);
  });
}

bool TextMessage::loadByContextType(MasterDb& db, std::int64_t conversationId, bool inbound,
                                    ContextType::type type, std::vector<TextMessage>& messages) {
  return succeeds([&] {
    // In SQLite, unlike in C, & binds tighter than =, so this compares (Flags & 1) with @inbound.
    Query rows(db, baseSelect +
                       " join TextMessageContext TMC"
                       " on TMC.TextMessageContextId = TM.TextMessageContextId"
                       " where TM.ConversationId = @conversationId and TM.Type != 0"
                       " and TM.Flags & 1 = @inbound and TMC.Type = @type"
                       " order by TM.TextMessageId");
    rows.bind("@conversationId", conversationId).bind("@inbound", inbound).bind("@type", type);
    prv_load(rows, messages);
  });
}

bool TextMessage::loadNewestByContextType(MasterDb& db, const ConversationUri& uri,
                                          ContextType::type type,
                                          std::vector<TextMessage>& messages) {
  messages.clear();
  if (uri.value().empty()) return true;
  return succeeds([&] {
    // Takes the highest message id of each active participant: if Ann sent 5 and 6 and Bob 7, the
    // result is 6 and 7.
    Query rows(db, baseSelect +
                       " where TM.TextMessageId in (select max(ITM.TextMessageId)"
                       " from TextMessages ITM"
                       " join TextMessageContext TMC"
                       " on TMC.TextMessageContextId = ITM.TextMessageContextId"
                       " join Participants IP on IP.ParticipantId = ITM.ParticipantId"
                       " join Conversations IC on IC.ConversationId = ITM.ConversationId"
                       " where IC.UriId = @convUriId and ITM.Type != 0 and TMC.Type = @contextType"
                       " and IP.State = @state group by ITM.ParticipantId)"
                       " order by TM.TextMessageId");
    rows.bind("@convUriId", uri.value())
        .bind("@contextType", type)
        .bind("@state", Participant::State::Active);
    prv_load(rows, messages);
  });
}

bool TextMessage::exists(MasterDb& db, std::int32_t externalId, std::int64_t conversationId,
                         std::int64_t participantId) {
  // No succeeds() here: a database error goes to the caller instead of passing for a message that
  // doesn't exist.
  return Query(db,
               "select 1 from TextMessages where ExternalId = @externalId"
               " and ConversationId = @conversationId and ParticipantId = @participantId")
      .bind("@externalId", externalId)
      .bind("@conversationId", conversationId)
      .bind("@participantId", participantId)
      .next();
}

namespace {

// The statement must name its parameter @id. A database error is logged and gives the same answer
// as no reference.
bool isReferenced(MasterDb& db, Sql sql, const char* record, std::int64_t id) {
  try {
    return Query(db, sql).bind("@id", id).next();
  } catch (const yul::db::db_error& e) {
    YUL_LOG(5) << className << ": Error checking if " << record << " id=" << id
               << " is referenced: " << e.what();
    return false;
  }
}

}  // namespace

// Transfers of a group count as referenced through the group's id: a message with transfer 1 holds
// transfer 2 of group 1 as well.
bool TextMessage::isFileTransferReferenced(MasterDb& db, std::int64_t id) {
  return isReferenced(db,
                      "select 1 from TextMessages where FileTransferId = @id or FileTransferId ="
                      " (select GroupId from FileTransfers where FileTransferId = @id)",
                      "FileTransfer", id);
}

bool TextMessage::isPictureTransferReferenced(MasterDb& db, std::int64_t id) {
  return isReferenced(db,
                      "select 1 from TextMessages where PictureTransferId = @id"
                      " or PictureTransferId ="
                      " (select GroupId from PictureTransfers where PictureTransferId = @id)",
                      "PictureTransfer", id);
}

// Takes the message that is due soonest. If its time has come, the newest due message of the same
// chat takes its place, so that one removal covers those before. With expiries of 10 and 20, both
// past, the second is returned; one that lies ahead is returned as it is.
std::optional<TextMessage::Expiry> TextMessage::nextExpiring(MasterDb& db) {
  const std::int64_t now = certainNow();
  Expiry expiry;
  std::int64_t conversationId;
  {
    Query row(db,
              "select TextMessageId, ExpiryTimestamp, ConversationId from TextMessages"
              " where ExpiryTimestamp is not null"
              " order by ExpiryTimestamp limit 1");
    if (!row.next()) return std::nullopt;
    row >> expiry.messageId >> expiry.time >> conversationId;
  }
  // Older ones go with it: after a long absence one by one would take minutes.
  Query newest(db,
               "select TextMessageId, ExpiryTimestamp from TextMessages"
               " where ConversationId = @conversationId and +ExpiryTimestamp <= @now"
               " order by Ordinal desc limit 1");
  // The + in the query keeps an index on ExpiryTimestamp out of it, so rows can be tried from the
  // highest ordinal down until one is due.
  if (expiry.time <= now &&
      newest.bind("@conversationId", conversationId).bind("@now", now).next()) {
    newest >> expiry.messageId >> expiry.time;
  }
  return expiry;
}

std::uint64_t TextMessage::newMessageCount(MasterDb& db) {
  return Query(db, "select NewMessageCount from ProfileEventFlags").value<std::uint64_t>();
}

TextMessage::State::type TextMessage::loadState(MasterDb& db, std::int64_t id) {
  Query row(db, "select State from TextMessages where TextMessageId = @id");
  if (!row.bind("@id", id).next()) throw not_found("no such text message");
  State::type state;
  row >> state;
  return state;
}

// A participant without an inbound message gives null, which max() passes over. If there is none
// in the chat, or no such chat, the answer is 0.
std::uint64_t TextMessage::maxInboundOrdinal(MasterDb& db, const ConversationUri& uri) {
  // By sender: thousands of the user's own messages may follow the last one.
  return Query(db,
               "select max((select Ordinal from TextMessages TM"
               " where TM.ParticipantId = P.ParticipantId and TM.Flags & 1"
               " order by Ordinal desc limit 1)) from Participants P where P.UserId != 0"
               " and P.ConversationId ="
               " (select ConversationId from Conversations where UriId = @uriId)")
      .bind("@uriId", uri.value())
      .value<std::optional<std::uint64_t>>()
      .value_or(0);
}

}  // namespace kmx::data
