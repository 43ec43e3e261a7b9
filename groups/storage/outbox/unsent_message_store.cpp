/*
 * Keeps the outbox in two tables: UnsentMessages has the state of each message and
 * UnsentMessagesData its content, tied together by row id. Lists and look-ups read the first table
 * alone, and getUnsentMessageData() fetches the content when it is needed. Statements run inside
 * succeeds() or orElse(), which turn a failure into a log entry and a plain answer, so that
 * senders go on as if nothing had been found.
 */
#include "groups/storage/outbox/unsent_message_store.h"

#include "groups/common/text.h"
#include "groups/storage/connection.h"
#include "runtime/db/transaction.h"

namespace kgx::database {

namespace {

using yul::db::Query;
using yul::db::Sql;

constexpr std::size_t maxDue = 5;  // in one answer

// readMessage() takes the columns in this order, so both must change together. Queries append
// their own conditions to the end, and have to bind @type.
constexpr Sql selectMessages =
    "select UnsentMessagesRowId, MessageId, DestinationPin, MessageType, MessageSubtype, State, "
    "NextSendTime, GroupId, GroupServerId, SendRetryCounter, AckRetryCounter, MessageExpiry, "
    "NoDeliveryConfirmation, ForeignKeyData, AppType, AppSubType from UnsentMessages "
    "where MessageType = @type";

// No set gives null and an empty set gives an empty text, so that split() can tell the two apart
// again.
std::optional<std::string> join(const std::optional<utils::PinSet>& pins) {
  if (!pins) return {};
  std::string text;
  for (const auto& pin : pins->pins()) text.append(text.empty() ? "" : ",").append(pin.text());
  return text;
}

std::optional<utils::PinSet> split(const std::optional<std::string>& text) {
  if (!text) return {};
  utils::PinSet pins;
  for (std::size_t begin = 0; begin < text->size();) {
    // After the last comma find() answers npos, which the minimum turns into the end of the text.
    // For ab,cd the pieces run from 0 to 2 and from 3 to 5; then begin is 6 and the loop ends.
    const auto end = std::min(text->find(',', begin), text->size());
    pins.add(text->substr(begin, end - begin));
    begin = end + 1;
  }
  return pins;
}

// Leaves data empty, since the content is in the other table.
UnsentMessage readMessage(Query& row) {
  UnsentMessage message;
  std::optional<std::string> pins;
  row >> message.rowId >> message.messageId >> pins >> message.messageType >> message.subtype >>
      message.state >> message.nextSendTime >> message.groupId >> message.groupServerId >>
      message.sendRetries >> message.ackRetries >> message.expiry >>
      message.noDeliveryConfirmation >> message.foreignKeyData >> message.appType >>
      message.appSubType;
  message.destinations = split(pins);
  return message;
}

}  // namespace

void UnsentMessageStore::addUnsentMessage(UnsentMessage& message) {
  succeeds(Failure(2, "::addUnsentMessage: error for message id ", message.messageId, " : "), [&] {
    // Both rows or neither: an error in the second insert skips the commit, and the first is
    // rolled back.
    yul::db::Transaction transaction(db_.database(), true);
    message.rowId = yul::db::Insert(db_, "UnsentMessages")
                        .put("MessageId", message.messageId)
                        .put("DestinationPin", join(message.destinations))
                        .put("MessageType", message.messageType)
                        .put("MessageSubtype", message.subtype)
                        .put("State", message.state)
                        .put("NextSendTime", message.nextSendTime)
                        .put("GroupId", message.groupId)
                        .put("GroupServerId", message.groupServerId)
                        .put("SendRetryCounter", message.sendRetries)
                        .put("AckRetryCounter", message.ackRetries)
                        .put("MessageExpiry", message.expiry)
                        .put("NoDeliveryConfirmation", message.noDeliveryConfirmation)
                        .put("ForeignKeyData", message.foreignKeyData)
                        .put("AppType", message.appType)
                        .put("AppSubType", message.appSubType)
                        .run();
    Query(db_, "insert into UnsentMessagesData (UnsentMessagesRowId, Message) values (@id, @data)")
        .bind("@id", message.rowId)
        .bind("@data", yul::db::Bytes{message.data})
        .run();
    transaction.commit();
  });
}

void UnsentMessageStore::updateUnsentMessage(const UnsentMessage& message, bool withData) {
  succeeds(Failure(2, "::updateUnsentMessage: error for message id ", message.messageId, " : "),
           [&] {
             yul::db::Transaction transaction(db_.database(), true);
             // Goes by row id because the message id itself may change here. The type,
             // MessageSubtype, group, key and expiry stay as first stored, so the age that is
             // reckoned from the expiry goes on growing over the tries.
             Query(db_,
                   "update UnsentMessages set MessageId = @id, DestinationPin = @pins, "
                   "State = @state, NextSendTime = @nextSendTime, SendRetryCounter = @sendRetries, "
                   "AckRetryCounter = @ackRetries, AppSubType = @appSubType "
                   "where UnsentMessagesRowId = @rowId")
                 .bind("@id", message.messageId)
                 .bind("@pins", join(message.destinations))
                 .bind("@state", message.state)
                 .bind("@nextSendTime", message.nextSendTime)
                 .bind("@sendRetries", message.sendRetries)
                 .bind("@ackRetries", message.ackRetries)
                 .bind("@appSubType", message.appSubType)
                 .bind("@rowId", message.rowId)
                 .run();
             // Ask for this only with the content in hand: a message fresh from readMessage() has
             // empty data, which would replace what is stored.
             if (withData) {
               Query(db_,
                     "update UnsentMessagesData set Message = @data "
                     "where UnsentMessagesRowId = @rowId")
                   .bind("@data", yul::db::Bytes{message.data})
                   .bind("@rowId", message.rowId)
                   .run();
             }
             transaction.commit();
           });
}

void UnsentMessageStore::bringForward(const std::string& type, std::uint64_t latest) {
  succeeds(Failure(2, "::bringForward: "), [&] {
    // Only the time changes. The state and the retry counters stay, so earlier tries still count.
    Query(db_,
          "update UnsentMessages set NextSendTime = @now where MessageType = @type and "
          "(State = @localFail or NextSendTime > @latest)")
        .bind("@now", utils::nowMs())
        .bind("@type", type)
        .bind("@localFail", unsent::localFail)
        .bind("@latest", latest)
        .run();
  });
}

// Members take the same data twice, and a picture is only moved again; but a second request to join
// would have the joiner removed. What the end of the process has cut off was no try.
void UnsentMessageStore::bringBack(const std::string& type) {
  succeeds(Failure(2, "::bringBack: "), [&] {
    // The comparison State = @sent yields 1 or 0, so only a sent message gets its last try back: a
    // counter of 3 becomes 2 for sent but stays 3 for queued, and 0 stays 0. Rows already due are
    // left out, so one brought back but not tried since doesn't lose another count at the next
    // start.
    Query(db_,
          "update UnsentMessages set NextSendTime = @now, "
          "SendRetryCounter = max(SendRetryCounter - (State = @sent), 0) "
          "where MessageType = @type and NextSendTime > @now and "
          "(State in (@initial, @queued) or (State = @sent and MessageType in (@kgxd, @curl)))")
        .bind("@now", utils::nowMs())
        .bind("@type", type)
        .bind("@initial", unsent::initial)
        .bind("@queued", unsent::queued)
        .bind("@sent", unsent::sent)
        .bind("@kgxd", unsent::kgxd)
        .bind("@curl", unsent::curl)
        .run();
  });
}

bool UnsentMessageStore::getRetryMessages(const std::string& type, Messages& due) {
  return orElse(false, Failure(2, "::getRetryMessages: "), [&] {
    // Goes by row id, so messages stored earlier come first even if a later one was due before
    // them. The plus keeps SQLite from using the row id for the order, which would mean walking
    // the table instead of searching by the conditions.
    Query rows(db_, selectMessages + " and NextSendTime <= @now order by +UnsentMessagesRowId");
    rows.bind("@type", type).bind("@now", utils::nowMs());
    for (const std::size_t before = due.size(); rows.next();) {
      // A sixth readable row isn't added but proves that there are more. With seven due, five are
      // added and the answer is true; with exactly five, the rows run out and it is false.
      if (due.size() - before == maxDue) return true;
      // Has its own wrapper so that a row that can't be read is skipped and doesn't hold back
      // those after it.
      succeeds(Failure(2, "::getRetryMessages: "), [&] { due.push_back(readMessage(rows)); });
    }
    return false;
  });
}

void UnsentMessageStore::getUnsentMessages(const std::string& type, Messages& messages,
                                           const std::optional<std::string>& subtype,
                                           const std::optional<std::string>& groupServerId) {
  succeeds(Failure(2, "::getUnsentMessages: "), [&] {
    // A filter left out is bound as null, which makes its condition true for every row. A given
    // filter passes over rows whose column is null.
    Query rows(db_, selectMessages +
                        " and (@subtype is null or MessageSubtype = @subtype)"
                        " and (@groupServerId is null or GroupServerId = @groupServerId)"
                        " order by UnsentMessagesRowId");
    rows.bind("@type", type).bind("@subtype", subtype).bind("@groupServerId", groupServerId);
    forEachRow(rows, Failure(2, "::getUnsentMessages: "),
               [&] { messages.push_back(readMessage(rows)); });
  });
}

std::optional<UnsentMessage> UnsentMessageStore::getUnsentMessage(const std::string& type,
                                                                  std::uint32_t messageId) {
  return orElse(std::optional<UnsentMessage>(),
                Failure(6, "::getUnsentMessage: cannot get id=", messageId, ": "), [&] {
                  Query row(db_, selectMessages + " and MessageId = @id");
                  if (!row.bind("@type", type).bind("@id", messageId).next()) {
                    // Finding nothing goes the same way as an error, and ends in the empty
                    // fallback.
                    throw yul::db::db_error("UnsentMessage not found");
                  }
                  return std::optional(readMessage(row));
                });
}

bool UnsentMessageStore::getUnsentMessageData(UnsentMessage& message) {
  return succeeds(Failure(2, "::getUnsentMessageData: cannot get message data for message id=",
                          message.messageId, " and row id=", message.rowId, ": "),
                  [&] {
                    // Needs the row id that addUnsentMessage() or an earlier read has set; the
                    // other fields of the message stay as they are.
                    Query row(db_,
                              "select Message from UnsentMessagesData "
                              "where UnsentMessagesRowId = @rowId");
                    if (!row.bind("@rowId", message.rowId).next()) {
                      throw yul::db::db_error("UnsentMessage not found");
                    }
                    row >> yul::db::blob(message.data);
                  });
}

void UnsentMessageStore::deleteUnsentMessage(const std::string& type, std::uint32_t messageId) {
  succeeds(Failure(2, "::deleteUnsentMessage: cannot delete id=", messageId, ": "), [&] {
    // Message ids are unique only within a type, hence both conditions. An id that isn't there is
    // no error.
    Query(db_, "delete from UnsentMessages where MessageType = @type and MessageId = @id")
        .bind("@type", type)
        .bind("@id", messageId)
        .run();
  });
}

std::uint64_t UnsentMessageStore::getNextSendTime(const std::string& type,
                                                  std::uint32_t& messageId) {
  // Cleared first, so that the id is 0 as well when no row is found or the query fails.
  messageId = 0;
  return orElse(
      std::uint64_t{0}, Failure(2, "::getNextSendTime: cannot find next send time: "), [&] {
        // The plus keeps SQLite from searching by type, so that an index on the time can serve the
        // condition and the order, and the search can stop at the first row of the type. The lower
        // bound also leaves out rows whose time is null, which would sort first.
        Query row(db_,
                  "select MessageId, NextSendTime from UnsentMessages where +MessageType = @type "
                  "and NextSendTime >= 0 order by NextSendTime limit 1");
        std::uint64_t time = 0;
        if (row.bind("@type", type).next()) row >> messageId >> time;
        return time;
      });
}

}  // namespace kgx::database
