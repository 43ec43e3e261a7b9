/*
 * Keeps one row per message and recipient in RecipientStates and derives the state of the whole
 * message from these rows. insertForMessage creates them, and packet ids tie them to delivery
 * reports. The three updateFor functions select rows and pass them to prv_transition, which asks
 * mayBecome before writeState changes a row. They leave the message's own state alone, so
 * summarize has to follow them. The functions that mark as read go through prv_markRead instead,
 * which writes Read and summarizes within one transaction. An object of the type is a copy of one
 * row and doesn't follow later changes.
 */
#include "store/messages/texts/recipient_state.h"

#include <array>

#include "runtime/json/writer.h"
#include "runtime/log/log.h"
#include "store/query.h"

namespace kmx::data {

using db::Query;
using db::Sql;

namespace {

constexpr std::string_view className = "kmx::data::RecipientState";

// prv_read takes these four columns by position, so a column added or moved here must be added or
// moved there too.
constexpr Sql baseSelect =
    "select P.UserId, RS.State, RS.Timestamp, RS.PacketId from RecipientStates RS"
    " join Participants P on P.ParticipantId = RS.ParticipantId";

// Rows for prv_transition and prv_markRead.
constexpr Sql rowSelect =
    "select RS.TextMessageId, RS.ParticipantId, RS.State from RecipientStates RS";

// The participants behind a PIN: the user may own a channel under another one.
constexpr Sql isOfPin =
    " ParticipantId in (select P.ParticipantId from Participants P"
    " join Users U on U.UserId = P.UserId where U.Pin = @pin or U.ChannelOwnerPin = @pin)";

// Keeps a packet id with one message. If a row of this message has the id already, an earlier call
// has done the work. Otherwise the id is set to 0 wherever another message holds it. Say message
// 10 holds packet 7 and message 12 takes it: the rows of 10 go to 0 before the first recipient of
// 12 gets 7, and for the second recipient of 12 the first query finds a row and nothing is
// updated. 0 stands for no packet, so both queries exclude it.
void releasePacketId(MasterDb& db, std::int64_t messageId, std::uint32_t packetId) {
  // A packet to hundreds of recipients is released for the first.
  if (Query(db,
            "select 1 from RecipientStates where PacketId = @packetId and PacketId != 0"
            " and TextMessageId = @messageId")
          .bind("@packetId", packetId)
          .bind("@messageId", messageId)
          .next()) {
    return;
  }
  Query(db,
        "update RecipientStates set PacketId = 0"
        " where PacketId = @packetId and PacketId != 0 and TextMessageId != @messageId")
      .bind("@packetId", packetId)
      .bind("@messageId", messageId)
      .run();
}

}  // namespace

RecipientState::RecipientState(MasterDb& db, std::int64_t messageId, std::int64_t userId) {
  // The user is matched through Participants, since a recipient row knows just the participant.
  Query row(db, baseSelect + " where RS.TextMessageId = @messageId and P.UserId = @userId");
  if (!row.bind("@messageId", messageId).bind("@userId", userId).next()) {
    throw not_found("No such RecipientState record");
  }
  prv_read(row);
}

// Expects a row of baseSelect on which next() has succeeded. The user id takes a detour through a
// local because the member is a UserUri.
void RecipientState::prv_read(Query& row) {
  std::int64_t userId;
  row >> userId >> state >> timestamp >> packetId;
  user = UserUri(userId);
}

bool RecipientState::loadAll(MasterDb& db, const ConversationUri& uri, std::uint64_t ordinal,
                             std::vector<RecipientState>& states) {
  const auto text = ": Failed to load all recipient states for Conversation URI=" + uri.text() +
                    " message ordinal=" + std::to_string(ordinal) + ": ";
  return succeeds(className, text, [&] {
    // The message is named by its conversation's URI and its ordinal there, and the subquery turns
    // the two into the TextMessageId. If there is no such message the comparison is with null, no
    // row matches and nothing is appended.
    Query rows(db, baseSelect +
                       " where RS.TextMessageId = (select TM.TextMessageId from TextMessages TM"
                       " join Conversations C on C.ConversationId = TM.ConversationId"
                       " where C.UriId = @uriId and TM.Ordinal = @ordinal)");
    rows.bind("@uriId", uri.value()).bind("@ordinal", ordinal);
    while (rows.next()) states.emplace_back(RecipientState()).prv_read(rows);
  });
}

bool RecipientState::existsForPin(MasterDb& db, const Pin& pin, std::int64_t messageId) {
  // isOfPin names ParticipantId without a table alias, so that it fits selects with the alias RS
  // as well as a plain update. Behind baseSelect, which joins Participants, the name would be
  // ambiguous.
  Query row(db, rowSelect + " where RS.TextMessageId = @messageId and" + isOfPin);
  return row.bind("@messageId", messageId).bind("@pin", pin).next();
}

// Takes the recipients from the participants of the message's conversation that are active and
// have a user id other than 0. Each row starts in the state the message has at that moment, so
// TextMessages must hold the message before this is called; otherwise the select yields nothing
// and no recipients are made. Without a packet, 0 is stored.
void RecipientState::insertForMessage(MasterDb& db, std::int64_t messageId,
                                      std::uint32_t packetId) {
  db::Transaction transaction(db);
  // Must come before the insert. Once rows of this message carry the packet id, releasePacketId
  // takes it as settled and returns without clearing it from other messages.
  if (packetId) releasePacketId(db, messageId, packetId);
  Query(db,
        "insert into RecipientStates (TextMessageId, ParticipantId, State, Timestamp, PacketId)"
        " select TM.TextMessageId, P.ParticipantId, TM.State, @now, @packetId from TextMessages TM"
        " join Participants P on P.ConversationId = TM.ConversationId"
        " where TM.TextMessageId = @messageId and P.State = @partState and P.UserId != 0")
      .bind("@now", now())
      .bind("@packetId", packetId)
      .bind("@messageId", messageId)
      .bind("@partState", Participant::State::Active)
      .run();
  transaction.commit();
}

void RecipientState::setPacketId(MasterDb& db, const Pin& pin, std::int64_t messageId,
                                 std::uint32_t packetId) {
  // 0 means no packet, so there is nothing to assign. A packet id that is already stored isn't
  // cleared this way; writeState does that.
  if (!packetId) return;
  const auto subject = "packetId=" + std::to_string(packetId) + " for pin=" + pin.text() +
                       " messageId=" + std::to_string(messageId);
  succeeds(className, ": Failed to set " + subject + ": ", [&] {
    db::Transaction transaction(db);
    releasePacketId(db, messageId, packetId);
    // Only a message without flag 1 gets the packet id. That condition is part of the update
    // itself, so an unknown recipient and a message that isn't outbound look the same here: no row
    // is changed.
    if (Query(db, Sql("update RecipientStates set PacketId = @packetId"
                      " where TextMessageId = @messageId and exists (select 1 from TextMessages"
                      " where TextMessageId = @messageId and not (Flags & 1)) and") +
                      isOfPin)
            .bind("@packetId", packetId)
            .bind("@messageId", messageId)
            .bind("@pin", pin)
            .run()) {
      // The commit depends on a changed row. When no recipient took the packet id, the release
      // made above isn't committed either, and the id stays with the message that had it.
      transaction.commit();
      YUL_LOG(6) << className << ": Set " << subject;
    } else {
      YUL_LOG(4) << className << ": Can't set " << subject
                 << "; recipient record doesn't exist or message isn't outbound";
    }
  });
}

// Judges a single step and touches no data. The pending states lead to Sending or Failed, and a
// failed message can only be sent again. From Sent the way back to Sending is open, but from
// Delivered it is closed, so a late Sending can't undo a delivery. Staying in the same state is no
// step: prv_transition sorts that case out before it asks.
bool RecipientState::mayBecome(State::type from, State::type to) {
  switch (from) {
    case State::Pending:
    case State::PendingAddress:
    case State::PendingKeyExchange:
      return to == State::Failed || to == State::Sending;
    case State::Failed:
      return to == State::Sending;
    case State::Sending:
      // While sending, every other state is accepted, the pending ones and Read included, so a
      // report that skips Sent or Delivered still counts.
      return to != State::Sending;
    case State::Sent:
      return to == State::Failed || to == State::Sending || to == State::Delivered ||
             to == State::Read || to == State::PendingKeyExchange;
    case State::Delivered:
      return to == State::Failed || to == State::Read || to == State::PendingKeyExchange;
    case State::Read:
      return false;
  }
  return true;  // from what nobody knows, anywhere
}

namespace {

// The packet stays known while a delivery report may still name it.
void writeState(MasterDb& db, std::int64_t messageId, std::int64_t participantId,
                TextMessage::State::type state) {
  using State = TextMessage::State;
  // In the other states the packet id is dropped, so updateForPacketId no longer finds the row. A
  // row that goes from Sent to Delivered keeps packet 7, and one that goes on to Read gets 0.
  // Messages with flag 1 keep theirs in any state, which the SQL below decides.
  const bool keepsPacket =
      state == State::Sending || state == State::Sent || state == State::Delivered;
  Query(db,
        "update RecipientStates set State = @state, Timestamp = @now, PacketId ="
        " case when @keepsPacket or exists (select 1 from TextMessages"
        " where TextMessageId = @msgId and Flags & 1) then PacketId else 0 end"
        " where TextMessageId = @msgId and ParticipantId = @partId")
      .bind("@state", state)
      .bind("@now", now())
      .bind("@keepsPacket", keepsPacket)
      .bind("@msgId", messageId)
      .bind("@partId", participantId)
      .run();
  YUL_LOG(5) << className << ": Updated msgId=" << messageId
             << " for participantId=" << participantId << " to state=" << state;
}

// One row of rowSelect, in its column order. The state is the one before the change.
struct Row {
  std::int64_t messageId, participantId;
  TextMessage::State::type state;
};

// Reads the query to its end before the caller writes. The updates change State, which some of
// these queries filter by, so writing while stepping through them could disturb the rows still to
// come.
std::vector<Row> readAll(Query& rows) {
  std::vector<Row> result;
  while (rows.next()) {
    auto& row = result.emplace_back();
    rows >> row.messageId >> row.participantId >> row.state;
  }
  return result;
}

}  // namespace

// Decides for each recipient on its own: one may be skipped while the next is written. A refused
// step is logged and is no error, since reports may come late or twice. Nothing tells the caller
// whether a row has changed.
void RecipientState::prv_transition(MasterDb& db, Query& rows, State::type state) {
  for (const auto& row : readAll(rows)) {
    if (row.state == state) {
      YUL_LOG(7) << className << ": Ignoring state update from=" << row.state << " to=" << state
                 << " for participantId=" << row.participantId;
    } else if (row.state == State::Read) {
      // mayBecome refuses to leave Read as well; this branch exists for its own log text.
      YUL_LOG(7) << className << ": Cannot transition from terminal state " << row.state << " to "
                 << state;
    } else if (!mayBecome(row.state, state)) {
      YUL_LOG(7) << className << ": Cannot transition from " << row.state << " to " << state;
    } else {
      writeState(db, row.messageId, row.participantId, state);
    }
  }
}

void RecipientState::updateForPin(MasterDb& db, const Pin& pin, std::int64_t messageId,
                                  State::type state) {
  // A PIN can match several participants of the conversation, for instance a user's own and one
  // under his channel's PIN. Each is checked and moved separately.
  Query rows(db, rowSelect + " where RS.TextMessageId = @messageId and" + isOfPin);
  prv_transition(db, rows.bind("@messageId", messageId).bind("@pin", pin), state);
}

void RecipientState::updateForParticipant(MasterDb& db, std::int64_t participantId,
                                          std::int64_t messageId, State::type state) {
  Query rows(db, rowSelect + " where RS.TextMessageId = @messageId and RS.ParticipantId = @partId");
  prv_transition(db, rows.bind("@messageId", messageId).bind("@partId", participantId), state);
}

void RecipientState::updateForPacketId(MasterDb& db, std::int64_t messageId, std::uint32_t packetId,
                                       State::type state) {
  // Recipients can share a packet, so one report may move many rows. The message id is part of the
  // condition too. A packetId of 0 would select the recipients that have no packet.
  Query rows(db, rowSelect + " where RS.TextMessageId = @messageId and RS.PacketId = @packetId");
  prv_transition(db, rows.bind("@messageId", messageId).bind("@packetId", packetId), state);
}

// Takes the first state in the order below that at least one recipient has, and marks it partial
// if not all have it. With five recipients, two Delivered and three Sent, the message becomes
// Delivered and partial; once all five are Delivered it is no longer partial. The result is empty
// if the message is unknown, has no counted recipients, or has that state and partial mark
// already.
std::optional<TextMessage::StateUpdate> RecipientState::summarize(MasterDb& db, stats::Stats& stats,
                                                                  std::int64_t messageId) {
  TextMessage::StateUpdate update(messageId);
  if (!update.prv_loadMessage(db)) {
    YUL_LOG(4) << className << ": Can't summarize when msgId=" << messageId << " doesn't exist";
    return std::nullopt;
  }

  // Indexed by the state's number, so PendingKeyExchange has to stay the highest one. A higher
  // state would be left out of the summary by the range check below, until this size and the order
  // are extended.
  std::array<std::uint32_t, State::PendingKeyExchange + 1> counts{};
  std::uint32_t total = 0;
  {
    // The block ends this query before update.apply is reached further down.
    Query rows(db,
               "select State, count(*) from RecipientStates where TextMessageId = @id"
               " group by State");
    rows.bind("@id", messageId);
    while (rows.next()) {
      std::int32_t state;
      std::uint32_t count;
      rows >> state >> count;
      // The state comes from the database and is used as an index, so it is checked first. Skipped
      // rows don't count towards the total either and so can't make a state look partial.
      if (state < 0 || state >= static_cast<int>(counts.size())) {
        YUL_LOG(3) << className << ": Ignoring unexpected state=" << state
                   << " during summary for msgId=" << messageId;
        continue;
      }
      counts[state] = count;
      total += count;
    }
  }
  YUL_LOG(7) << className << ": Summarize found: total recipients=" << total;
  for (std::size_t i = 0; i < counts.size(); ++i) {
    YUL_LOG(7) << className << ": Summarize found: " << static_cast<State::type>(i) << '='
               << counts[i];
  }
  if (!total) return std::nullopt;

  // From best to worst, which isn't the order of the numbers. Sending stands before Failed: with
  // one recipient failed and another still sending, the message shows Sending.
  constexpr State::type order[] = {
      State::Read,   State::Delivered, State::Sent,           State::Sending,
      State::Failed, State::Pending,   State::PendingAddress, State::PendingKeyExchange};
  for (const auto state : order) {
    YUL_LOG(7) << className << ": Summarize candidate state=" << state;
    if (!counts[state]) continue;
    const bool partial = counts[state] < total;
    YUL_LOG(7) << className << ": Summarize for candidate state=" << state
               << " has count=" << counts[state] << " isPartial=" << (partial ? "true" : "false");
    // The message shows this already. Breaking off, rather than going on, keeps a lesser state
    // further down the list from being chosen.
    if (state == update.previousState_ && partial == update.previousPartial_) break;

    YUL_LOG(7) << className << ": Summarize using state=" << state
               << " isPartial=" << (partial ? "true" : "false") << " to update msgId=" << messageId;
    update.state = state;
    update.partial = partial;
    update.apply(db, stats);
    return update;
  }
  return std::nullopt;
}

// Writes Read without asking mayBecome, so the choice of rows is up to the caller's query. If a
// message comes up for two participants it is summarized after each, and the second summary adds
// an update only if it changes the state or the partial mark.
void RecipientState::prv_markRead(MasterDb& db, stats::Stats& stats, Query& rows,
                                  std::vector<TextMessage::StateUpdate>& updates) {
  const auto unread = readAll(rows);
  if (unread.empty()) return;
  // Kept as a count, not an iterator, because push_back may move the vector's contents. After an
  // error the caller's list is cut back to this length, so it reports no changes from a
  // transaction that wasn't committed.
  const auto before = updates.size();
  try {
    db::Transaction transaction(db);
    for (const auto& row : unread) {
      writeState(db, row.messageId, row.participantId, State::Read);
      if (const auto update = summarize(db, stats, row.messageId)) updates.push_back(*update);
    }
    transaction.commit();
  } catch (...) {
    updates.erase(updates.begin() + before, updates.end());
    throw;
  }
}

namespace {

// The message itself, and what was delivered before it in its conversation. The latter has an
// index, under the condition that the state isn't Read.
db::SqlText readWith(Sql isRecipient) {
  // Limits both halves of the query to messages in the conversation of @messageId that lack flag 1
  // and have no ephemeral data. Ephemeral messages are marked by markEphemeralReadForPin instead.
  constexpr Sql isOwnNote =
      " and exists (select 1 from TextMessages TM where TM.TextMessageId = RS.TextMessageId"
      " and not (TM.Flags & 1) and TM.EphemeralMetaDataId is null and TM.ConversationId ="
      " (select ConversationId from TextMessages where TextMessageId = @messageId))";
  // The halves can't yield the same row, as one takes the id itself and the other smaller ids, so
  // union all is enough. The order by id lets prv_markRead handle older messages first. The
  // caller's condition goes into both halves and must begin with a space.
  return rowSelect + " where RS.TextMessageId = @messageId and RS.State != 5 and" + isRecipient +
         isOwnNote + " union all " + rowSelect +
         " where RS.State = 4 and RS.State != 5 and RS.TextMessageId < @messageId and" +
         isRecipient + isOwnNote + " order by 1";
}

}  // namespace

void RecipientState::markReadForPin(MasterDb& db, stats::Stats& stats, const Pin& pin,
                                    std::int64_t messageId,
                                    std::vector<TextMessage::StateUpdate>& updates) {
  YUL_LOG(6) << className << ": Marking msgId=" << messageId << " for recipient pin=" << pin
             << " as Read";
  Query rows(db, readWith(isOfPin));
  prv_markRead(db, stats, rows.bind("@messageId", messageId).bind("@pin", pin), updates);
}

// By writing. A text that was on its way for long was written before what has reached the writer
// since: their times tell.
void RecipientState::markReadForParticipant(MasterDb& db, stats::Stats& stats,
                                            std::int64_t participantId, std::int64_t messageId,
                                            std::vector<TextMessage::StateUpdate>& updates) {
  YUL_LOG(6) << className << ": Marking msgId=" << messageId
             << " for participantId=" << participantId << " as Read";
  // Adds a limit of time to the condition, with 60 units of tolerance. If the written message has
  // Timestamp 1000, an earlier one with 1060 is marked and one with 1061 is not. The message
  // itself always passes this test.
  Query rows(db, readWith(" ParticipantId = @partId and"
                          " (select Timestamp from TextMessages where TextMessageId ="
                          " RS.TextMessageId) <= (select Timestamp + 60 from TextMessages"
                          " where TextMessageId = @messageId)"));
  prv_markRead(db, stats, rows.bind("@messageId", messageId).bind("@partId", participantId),
               updates);
}

void RecipientState::markEphemeralReadForPin(MasterDb& db, stats::Stats& stats, const Pin& pin,
                                             std::int64_t ephemeralMetaDataId,
                                             std::vector<TextMessage::StateUpdate>& updates) {
  YUL_LOG(6) << className << ": Marking ephemeral meta data id=" << ephemeralMetaDataId
             << " for pin=" << pin << " as Read";
  // Goes by the ephemeral data alone and doesn't extend to earlier messages, unlike readWith.
  Query rows(db, rowSelect +
                     " where RS.TextMessageId in (select TextMessageId from TextMessages"
                     " where EphemeralMetaDataId = @emdId and not (Flags & 1)) and" +
                     isOfPin);
  prv_markRead(db, stats, rows.bind("@emdId", ephemeralMetaDataId).bind("@pin", pin), updates);
}

void RecipientState::toJson(JsonWriter& element) const { element.add("uri", user.text()); }

std::ostream& operator<<(std::ostream& out, const RecipientState& state) {
  return out << className << "[userId=" << state.user.value() << " state=" << state.state << ']';
}

}  // namespace kmx::data
