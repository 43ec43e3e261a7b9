// What happens to stored messages.

#include <sstream>

#include "runtime/json/writer.h"
#include "runtime/log/log.h"
#include "store/messages/conversations/conversation.h"
#include "store/messages/texts/text_message.h"
#include "store/query.h"
#include "store/stats.h"

namespace kmx::data {

using db::Query;
using db::Sql;

namespace {

constexpr std::string_view className = "kmx::data::TextMessage";
constexpr const char* blank = " ";  // in place of a content that is gone

void writeKey(JsonWriter& element, std::uint64_t ordinal, const std::string& conversationUriId) {
  element.addQuoted("id", ordinal);
  if (!conversationUriId.empty()) element.add("conv", conversationUriId);
}

}  // namespace

TextMessage::StateUpdate::StateUpdate(MasterDb& db, std::int64_t messageId, State::type state,
                                      bool partial)
    : messageId(messageId), state(state), partial(partial) {
  if (!prv_loadMessage(db)) {
    YUL_LOG(4) << className
               << "::StateUpdate: Can't stage update for unknown messageId=" << messageId;
    throw not_found("Unknown messageId");
  }
}

bool TextMessage::StateUpdate::prv_loadMessage(MasterDb& db) {
  Query row(db,
            "select C.UriId, TM.Ordinal, TM.State, TM.Flags & 4 != 0,"
            " coalesce(TM.StateTransitionTime, TM.Timestamp * 1000) from TextMessages TM"
            " join Conversations C on C.ConversationId = TM.ConversationId"
            " where TM.TextMessageId = @id");
  if (!row.bind("@id", messageId).next()) return false;
  std::optional<std::string> uriId;
  row >> uriId >> ordinal >> previousState_ >> previousPartial_ >> transitionTime_;
  if (uriId) conversationUri = ConversationUri(*uriId);
  return true;
}

void TextMessage::StateUpdate::apply(MasterDb& db, stats::Stats& stats) const {
  if (state == previousState_ && partial == previousPartial_) {
    YUL_LOG(6) << *this << ": State already " << state << (partial ? " (partial)" : "")
               << "; ignoring apply";
    return;
  }
  const auto now = nowInMilliseconds();
  try {
    Query(db,
          "update TextMessages set State = @state, Flags = (Flags & ~4) | @partialBit,"
          " StateTransitionTime = @transitionTime where TextMessageId = @id")
        .bind("@state", state)
        .bind("@partialBit", partial ? StateIsPartial : Flag{})
        .bind("@transitionTime", now)
        .bind("@id", messageId)
        .run();
    if (state != previousState_) {
      const auto elapsed = now - transitionTime_;
      if (state == State::Sent || (state == State::Delivered && previousState_ != State::Sent)) {
        stats.countTime("timeTo.ack", elapsed);
      }
      if (state == State::Delivered) stats.countTime("timeTo.deliver", elapsed);
    }
  } catch (const yul::db::db_error& e) {
    YUL_LOG(4) << *this << ": Failed to apply: " << e.what();
    throw;
  }
}

void TextMessage::StateUpdate::toJson(JsonWriter& element) const {
  writeKey(element, ordinal, conversationUri.value());
  element.add("status", nameOf(uiState(state))).add("statusIsPartial", partial);
}

std::ostream& operator<<(std::ostream& out, const TextMessage::StateUpdate& update) {
  return out << className << "::StateUpdate[id=" << update.messageId << " state=" << update.state
             << (update.partial ? " partial]" : " full]");
}

std::vector<TextMessage> TextMessage::markInboundRead(MasterDb& db, const ConversationUri& uri,
                                                      std::uint64_t ordinal) {
  YUL_LOG(6) << className << ": Marking inbound messages as Read starting with ordinal=" << ordinal
             << " in conversation URI=" << uri;
  std::vector<TextMessage> messages;
  if (uri.value().empty()) return messages;

  db::Transaction transaction(db);
  {
    // The index of unread messages; SQLite may prefer that of all.
    Query rows(db, baseSelect +
                       " where TM.TextMessageId in (select TextMessageId from TextMessages"
                       " indexed by TextMessages_IX3 where ConversationId ="
                       " (select ConversationId from Conversations where UriId = @uriId)"
                       " and Ordinal <= @ordinal and Flags & 1 and State != 5 and State != 1)"
                       " and exists (select 1 from TextMessages CHK"
                       " where CHK.Ordinal = @ordinal and CHK.ConversationId = C.ConversationId)"
                       " order by TM.TextMessageId");
    prv_load(rows.bind("@uriId", uri.value()).bind("@ordinal", ordinal), messages);
  }
  for (auto& message : messages) {
    Query(db, "update TextMessages set State = @state where TextMessageId = @id")
        .bind("@state", State::Read)
        .bind("@id", message.id)
        .run();
    message.state = State::Read;
    message.stateChanged = true;
  }
  transaction.commit();
  return messages;
}

std::optional<TextMessage::Replies> TextMessage::getReplyCount(
    MasterDb& db, const Conversation& conversation) const {
  if (isInbound()) {
    YUL_LOG(4) << className << "::getReplyCount(): Message is not outbound.";
    return std::nullopt;
  }
  std::uint64_t previous = 0;
  try {
    Query row(db,
              "select Ordinal from TextMessages where ConversationId = @conversationId"
              " and not (Flags & 1) and Type <= 2 and Ordinal < @ordinal"
              " order by Ordinal desc limit 1");
    if (row.bind("@conversationId", conversation.id).bind("@ordinal", ordinal).next()) {
      row >> previous;
    }
  } catch (const yul::db::db_error& e) {
    YUL_LOG(5) << className
               << "::getReplyCount(): While getting ordinal of previous reply, for "
                  "conversation uri="
               << conversation.uri << " to ordinal=" << ordinal << ": " << e.what();
    return std::nullopt;
  }
  YUL_LOG(7) << className
             << "::getReplyCount(): Retrieving reply count and latest inbound "
                "timestamp for conversation uri="
             << conversation.uri << " from previous=" << previous << " to ordinal=" << ordinal;

  Replies replies{};
  const bool done = succeeds(className, ": While getting count of inbound messages: ", [&] {
    Query row(db,
              "select count(*), max(Timestamp) from TextMessages"
              " where ConversationId = @conversationId and Flags & 1 and Type <= 2"
              " and Ordinal > @previous and Ordinal < @ordinal");
    row.bind("@conversationId", conversation.id)
        .bind("@previous", previous)
        .bind("@ordinal", ordinal);
    std::optional<std::int64_t> latest;
    if (row.next()) row >> replies.count >> latest;
    replies.timestamp = latest.value_or(0);
  });
  if (!done) return std::nullopt;
  if (!replies.count) {
    YUL_LOG(7) << className << "::getReplyCount(): No inbound textual messages.";
    return std::nullopt;
  }
  YUL_LOG(7) << className << "::getReplyCount(): Got timestamp=" << replies.timestamp
             << ", count=" << replies.count;
  return replies;
}

bool TextMessage::updateRecallState(MasterDb& db, RecallState::type newState) {
  if (recallState == RecallState::Recalled) {
    YUL_LOG(4) << *this << ": Refusing to update recall state to " << newState
               << "; message already recalled";
    return false;
  }
  if (recallState == newState) {
    YUL_LOG(5) << *this << ": No change required to update recall state to " << newState;
    return false;
  }
  const auto newContent = newState == RecallState::Recalled ? std::optional(blank) : std::nullopt;
  if (!db::Update(db, "TextMessages")
           .put("RecallState", newState)
           .set("Content", newContent)
           .where("TextMessageId", id)
           .run()) {
    throw yul::db::db_error("Can't update recall state for Text message (id=" + std::to_string(id) +
                            ") that no longer exists");
  }
  recallState = newState;
  if (newContent) content = *newContent;
  return true;
}

void TextMessage::RecallUpdate::toJson(JsonWriter& element) const {
  writeKey(element, ordinal, conversationUri.value());
  element.add("recallStatus", nameOf(state));
}

bool TextMessage::deleteContents(MasterDb& db) {
  std::ostringstream printed;
  printed << *this;
  return succeeds(printed.str(), ": Unable to delete the message contents: ", [&] {
    const bool hasText = type == Type::Text || type == Type::Broadcast ||
                         type == Type::ChannelInvitation || type == Type::TextWithContext ||
                         type == Type::Sticker || type == Type::SharedAd;
    if (!Query(db,
               "update TextMessages set Content = coalesce(@content, Content),"
               " FileTransferId = null, PictureTransferId = null, ConfInviteRequestId = null,"
               " LocationId = null, StickerId = null, ChannelInvitationId = null,"
               " SharedAdId = null, TextMessageContextId = null, UserKeyExchangeId = null"
               " where TextMessageId = @id")
             .bind("@content", hasText ? std::optional(blank) : std::nullopt)
             .bind("@id", id)
             .run()) {
      throw yul::db::db_error("Text message (id=" + std::to_string(id) + ") no longer exists");
    }
    if (hasText) content = blank;
    for (auto* reference :
         {&fileTransferId, &pictureTransferId, &confInviteRequestId, &locationId, &stickerId,
          &channelInvitationId, &textMessageContextId, &userKeyExchangeId}) {
      reference->reset();
    }
    sharedAdId.reset();
  });
}

void TextMessage::markDeleted(MasterDb& db) {
  Query(db, "update TextMessages set Flags = Flags | 2 where TextMessageId = @id")
      .bind("@id", id)
      .run();
  flags |= Deleted;
}

void TextMessage::markExpired(MasterDb& db) {
  Query(db,
        "update TextMessages set ExpiryTimestamp = null, Type = @type where TextMessageId = @id")
      .bind("@type", Type::Expired)
      .bind("@id", id)
      .run();
  expiryTimestamp.reset();
  type = Type::Expired;
}

void TextMessage::setExpiryTimestamp(MasterDb& db, std::int64_t id, std::int64_t time) {
  Query(db, "update TextMessages set ExpiryTimestamp = @time where TextMessageId = @id")
      .bind("@time", time)
      .bind("@id", id)
      .run();
}

void TextMessage::correctExpiryTimestamps(MasterDb& db) {
  succeeds([&] {
    Query(db,
          "update TextMessages set ExpiryTimestamp = @now + ExpiryTimestamp - Timestamp"
          " where ExpiryTimestamp > @now + coalesce((select MessageExpiry from Profile), 0)"
          " and ExpiryTimestamp > Timestamp and Timestamp > @now + 2592000")
        .bind("@now", certainNow())
        .run();
  });
}

void TextMessage::setEphemeralMetaDataId(MasterDb& db, std::int64_t metaDataId) {
  Query(db, "update TextMessages set EphemeralMetaDataId = @emdId where TextMessageId = @id")
      .bind("@emdId", metaDataId)
      .bind("@id", id)
      .run();
  ephemeralMetaDataId = metaDataId;
}

bool TextMessage::UpdateForeignId::apply(MasterDb& db) {
  if (!stickerId) return false;
  bool found = false;
  const auto text = ": Can't update StickerId for TextMessage id=" + std::to_string(textMessageId);
  succeeds("kmx::data::TextMessage::UpdateForeignId", text + ": ", [&] {
    db::Transaction transaction(db);
    Query(db, "update TextMessages set StickerId = @stickerId where TextMessageId = @id")
        .bind("@stickerId", *stickerId)
        .bind("@id", textMessageId)
        .run();
    std::optional<std::string> uriId;
    {
      Query row(db,
                "select C.UriId, TM.Ordinal from TextMessages TM"
                " join Conversations C on C.ConversationId = TM.ConversationId"
                " where TM.TextMessageId = @id");
      if (!row.bind("@id", textMessageId).next()) return;
      row >> uriId >> ordinal;
    }
    transaction.commit();
    conversationUriId = uriId.value_or("");
    found = true;
  });
  return found;
}

void TextMessage::UpdateForeignId::toJson(JsonWriter& element) const {
  writeKey(element, ordinal, conversationUriId);
  element.addOptional("stickerId", stickerId);
}

std::vector<TextMessage::AdReference> TextMessage::clearSharedAd(MasterDb& db,
                                                                 const std::string& adId) {
  std::vector<AdReference> references;
  db::Transaction transaction(db);
  {
    Query rows(db,
               "select C.UriId, TM.Ordinal from TextMessages TM"
               " join Conversations C on C.ConversationId = TM.ConversationId"
               " where TM.SharedAdId = @id order by TM.TextMessageId");
    rows.bind("@id", adId);
    while (rows.next()) {
      std::optional<std::string> uriId;
      auto& reference = references.emplace_back();
      rows >> uriId >> reference.ordinal;
      if (uriId) reference.conversationUri = ConversationUri(*uriId);
    }
  }
  Query(db, "update TextMessages set SharedAdId = null where SharedAdId = @id")
      .bind("@id", adId)
      .run();
  transaction.commit();
  return references;
}

void TextMessage::AdReference::toJson(JsonWriter& element) const {
  writeKey(element, ordinal, conversationUri.value());
  element.add("adId", "");
}

std::vector<TextMessage> TextMessage::deleteFromParticipant(MasterDb& db,
                                                            std::int64_t conversationId,
                                                            std::int64_t participantId) {
  db::Transaction transaction(db);
  std::vector<TextMessage> messages;
  {
    Query rows(db, baseSelect +
                       " where TM.ConversationId = @conversationId"
                       " and TM.ParticipantId = @participantId order by TM.TextMessageId");
    rows.bind("@conversationId", conversationId).bind("@participantId", participantId);
    prv_load(rows, messages);
  }
  std::erase_if(messages, [](const TextMessage& message) {
    return message.flags & Deleted && !message.hasReference();
  });
  Query(db,
        "update TextMessages set Flags = Flags | 2,"
        " Content = case when Content = '' then '' else ' ' end"
        " where ConversationId = @conversationId and ParticipantId = @participantId")
      .bind("@conversationId", conversationId)
      .bind("@participantId", participantId)
      .run();
  transaction.commit();
  for (auto& message : messages) {
    message.flags |= Deleted;
    if (!message.content.empty()) message.content = blank;
  }
  return messages;
}

bool TextMessage::hasReference() const {
  return fileTransferId || pictureTransferId || confInviteRequestId || locationId || stickerId ||
         channelInvitationId || sharedAdId || textMessageContextId || userKeyExchangeId;
}

}  // namespace kmx::data
