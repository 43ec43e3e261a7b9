// How messages come into being.

#include "runtime/log/log.h"
#include "runtime/text/utf.h"
#include "store/messages/conversations/conversation.h"
#include "store/messages/texts/recipient_state.h"
#include "store/query.h"

namespace kmx::data {

using db::Query;

namespace {

constexpr std::int64_t latestTime = 253402300799;  // the end of the year 9999
// Counts characters, not bytes: prv_takeFields() cuts 3000 two-byte letters to the first 4000
// bytes.
constexpr std::size_t maxCharacters = 2000;

using Type = TextMessage::Type;

// Ignored has to stay the zero value, since prv_takeFields() copies a field when its Use tests
// true. Kept copies what is there, Required also refuses the message when it is missing.
enum Use { Ignored, Kept, Required };

// What a type of message keeps of a new message's fields.
struct Rule {
  Use externalId = Ignored;
  Use foreignId = Ignored;
  std::optional<std::int64_t> TextMessage::*reference = nullptr;  // takes the foreign id
  bool needsContent = false;
};

// Names the fields that a message of this type takes over; an id that is Ignored is dropped
// without an error even if given. The values without names follow the order of Rule. Wherever
// foreignId isn't Ignored a reference must be named too, as it is followed without a check for
// null. ConfUserLeft, SharedAd and ChannelParticipantLeft have conditions of their own in
// prv_takeFields().
Rule ruleOf(Type::type type, bool inbound) {
  switch (type) {
    case Type::Text:
    case Type::Broadcast:
      return {.externalId = Required, .needsContent = true};
    case Type::Ping:
      return {Required};
    case Type::FileTransfer:
      return {Kept, Required, &TextMessage::fileTransferId};
    case Type::PictureTransfer:
    case Type::HighQualityPictureReq:
      return {Kept, Required, &TextMessage::pictureTransferId};
    case Type::ConfUserJoined:
      return {inbound ? Ignored : Required};
    case Type::ConfIncomingInviteReq:
      return {Ignored, Required, &TextMessage::confInviteRequestId};
    case Type::Location:
      return {Ignored, Required, &TextMessage::locationId};
    case Type::CallEvent:
      return {Ignored, Required, &TextMessage::callEventId, true};
    case Type::ChannelInvitation:
      return {Kept, Required, &TextMessage::channelInvitationId, true};
    case Type::TextWithContext:
      return {Required, Required, &TextMessage::textMessageContextId, true};
    case Type::Sticker:
      return {Required, Kept, &TextMessage::stickerId};
    case Type::SharedAd:
      return {Kept};
    case Type::KeyExchange:
      return {inbound ? Kept : Required, Required, &TextMessage::userKeyExchangeId};
    default:
      return {};
  }
}

// The clock by which the user's own texts are dated may be ahead by years. After days without the
// relay it is right, and the certain time behind.
std::int64_t expiryOf(const TextMessage::NewFields& fields, std::int64_t timestamp) {
  constexpr std::int64_t longestAbsence = 30 * 86400;  // as in correctExpiryTimestamps
  // A text dated 29 days ahead of the certain time lives from its own date, one dated 31 days
  // ahead from the certain time.
  if (const auto certain = certainNow(); timestamp > certain + longestAbsence) timestamp = certain;
  // The lifetime is subtracted from the limit before anything is added, so the sum stays below
  // latestTime. The caller must have checked that there is a ttl.
  return timestamp < latestTime - *fields.ttl ? timestamp + *fields.ttl : latestTime;
}

}  // namespace

// Fills the members, refuses what doesn't fit, and then writes the message, its recipients and the
// chat's counts in one transaction. The default state asks isInbound(), which needs the flags, and
// those need senderUserId, so these members must be declared in this order. User 0 is the local
// user, whose messages are outbound.
TextMessage::TextMessage(MasterDb& db, Conversation& conversation, const Participant& sender,
                         Type::type type, const NewFields& fields)
    : conversationId(conversation.id),
      conversationUri(conversation.uri),
      conversationExternalId(conversation.externalId),
      channelChat(conversation.channelId.has_value()),
      participantId(sender.id),
      senderUserId(sender.user.id),
      senderUri(sender.user.uri()),
      senderDisplayName(sender.user.displayName),
      type(type),
      flags(senderUserId != 0 && !fields.forceOutbound ? Inbound : Flag{}),
      state(fields.state.value_or(isInbound() ? State::Delivered : State::Sending)),
      recallState(fields.recallState),
      timestamp(fields.timestamp.value_or(now())),
      expiryTimestamp(fields.expiryTimestamp),
      isNew(true) {
  if (fields.priority != yul::yul_im::MessagePriority::None) priority = fields.priority;
  // An expiry given outright wins over a ttl.
  if (!expiryTimestamp && fields.ttl) expiryTimestamp = expiryOf(fields, timestamp);
  if (!isInbound()) stateTransitionTime = nowInMilliseconds();
  YUL_LOG(6) << "kmx::data::TextMessage: Constructing new "
             << (isInbound() ? "inbound" : "outbound") << " message and saving to the database.";
  // This refusal and those of prv_takeFields() come before the transaction, so a message that
  // doesn't fit has pushed out no older one.
  if (sender.conversationId != conversation.id) {
    throw yul::db::db_error(
        "Participant id=" + std::to_string(sender.id) +
        " is not a member of conversation id=" + std::to_string(conversation.id));
  }
  prv_takeFields(fields);

  db::Transaction transaction(db);
  // Another object for the same chat may have added messages since this one was loaded. Without
  // the fresh count both would give out the same ordinal.
  conversation.reloadMessageCount();
  ordinal = conversation.messageOrdinal + 1;
  const auto limit = db.config().maxMessages;
  if (conversation.messageCount >= limit) {
    // Makes room for the new message as well: with a limit of 3 and 3 messages there, 3 + 1 - 3 =
    // 1 goes.
    prv_removeOldest(db, conversation.messageCount + 1 - limit);
  }
  prv_insert(db);
  if (!isInbound()) RecipientState::insertForMessage(db, id, fields.packetId);
  auto count = Conversation::MessageCountChange::add(conversation, ordinal, timestamp,
                                                     removedMessages.size());
  transaction.commit();
  // The counts in the Conversation object follow after the commit, so a failed transaction leaves
  // them without this message.
  count.apply();
}

void TextMessage::prv_takeFields(const NewFields& fields) {
  const auto refuse = [this](const char* reason) {
    throw yul::db::db_error("Refusing to construct for type=" + std::string(nameOf(type)) + reason);
  };
  const auto rule = ruleOf(type, isInbound());
  if (rule.externalId) externalId = fields.externalId;
  if (rule.externalId == Required && !externalId) refuse(" without externalId");
  // Writes through the pointer to member: for a Location into locationId, for a Ping nowhere.
  if (rule.foreignId) this->*rule.reference = fields.foreignId;
  if (rule.foreignId == Required && !fields.foreignId) refuse(" without foreignId");
  if (type == Type::SharedAd) sharedAdId = fields.sharedAdId;
  if (type == Type::ChannelParticipantLeft && !channelChat) {
    throw yul::db::db_error("Expecting channel chat for type=" + std::string(nameOf(type)));
  }
  if (type == Type::ConfUserLeft) {
    confUserLeftReason = fields.confUserLeftReason;
    if (!confUserLeftReason) refuse(" without confUserLeftReason");
  }
  // Content is stored for types that don't need it too, and an empty string counts as given.
  if (fields.content) {
    yul::string::utf8::assignPrefix(content, *fields.content, maxCharacters);
  } else if (rule.needsContent) {
    refuse(" without content");
  }
}

void TextMessage::prv_insert(MasterDb& db) {
  Query(db,
        "insert into TextMessages (Ordinal, ConversationId, ParticipantId, Type, State,"
        " RecallState, Timestamp, ExpiryTimestamp, Content, ExternalId, FileTransferId,"
        " PictureTransferId, ConfInviteRequestId, LocationId, CallEventId, StickerId,"
        " ChannelInvitationId, SharedAdId, TextMessageContextId, UserKeyExchangeId,"
        " StateTransitionTime, ConfUserLeftReason, Flags, Priority) values (@ordinal,"
        " @conversationId, @participantId, @type, @state, @recallState, @timestamp,"
        " @expiryTimestamp, @content, @externalId, @fileTransferId, @pictureTransferId,"
        " @confInviteRequestId, @locationId, @callEventId, @stickerId, @channelInvitationId,"
        " @sharedAdId, @textMessageContextId, @userKeyExchangeId, @stateTransitionTime,"
        " @confUserLeftReason, @flags, @priority)")
      .bind("@ordinal", ordinal)
      .bind("@conversationId", conversationId)
      .bind("@participantId", participantId)
      .bind("@type", type)
      .bind("@state", state)
      .bind("@recallState", recallState)
      .bind("@timestamp", timestamp)
      .bind("@expiryTimestamp", expiryTimestamp)
      .bind("@content", content)
      .bind("@externalId", externalId)
      .bind("@fileTransferId", fileTransferId)
      .bind("@pictureTransferId", pictureTransferId)
      .bind("@confInviteRequestId", confInviteRequestId)
      .bind("@locationId", locationId)
      .bind("@callEventId", callEventId)
      .bind("@stickerId", stickerId)
      .bind("@channelInvitationId", channelInvitationId)
      .bind("@sharedAdId", sharedAdId)
      .bind("@textMessageContextId", textMessageContextId)
      .bind("@userKeyExchangeId", userKeyExchangeId)
      .bind("@stateTransitionTime", stateTransitionTime)
      .bind("@confUserLeftReason", confUserLeftReason)
      .bind("@flags", flags)
      .bind("@priority", priority)
      .run();
  // Must be read before another insert on this connection. RecipientState::insertForMessage() then
  // needs the id.
  id = db.database().lastInsertRowid();
}

// Removes the oldest messages before this one, and answers how many.
std::size_t TextMessage::prv_removeOldest(MasterDb& db, std::uint64_t limit) {
  // The loaded messages are appended to removedMessages, where the caller finds them later, so the
  // answer is what has been added since.
  const auto before = removedMessages.size();
  {
    Query rows(db, baseSelect +
                       " where TM.ConversationId = @id and TM.Ordinal < @ordinal"
                       " order by TM.Ordinal limit @limit");
    prv_load(rows.bind("@id", conversationId).bind("@ordinal", ordinal).bind("@limit", limit),
             removedMessages);
  }
  const auto count = removedMessages.size() - before;
  if (count) {
    // What was loaded are the lowest ordinals of the chat, so deleting up to the last of them
    // takes the same ones.
    Query(db, "delete from TextMessages where ConversationId = @convId and Ordinal <= @ordinal")
        .bind("@convId", conversationId)
        .bind("@ordinal", removedMessages.back().ordinal)
        .run();
  }
  return count;
}

// Removes expired messages from the oldest on and stops at the first that still has time, so one
// that is over stays as long as an older one isn't. In a chat of messages 3, 4 and 5 with 4
// expired, a call on 5 removes nothing.
void TextMessage::removeOlderMessages(MasterDb& db, Conversation& conversation,
                                      std::uint32_t limit) {
  if (conversation.id != conversationId) {
    throw yul::db::db_error(
        "cannot remove older messages from conversation that the current message doesn't belong "
        "to");
  }
  db::Transaction transaction(db);
  conversation.reloadMessageCount();
  std::uint32_t countOver = 0;  // up to the first that isn't: ids have no gaps
  {
    // Comparing with a missing ExpiryTimestamp gives null, which coalesce turns into 0, not over.
    // In a protected chat the age of the message counts as well, by the profile's MessageExpiry.
    Query rows(db,
               "select coalesce(Type = @expired or ExpiryTimestamp <= @now"
               " or (@isProtected and Timestamp + (select MessageExpiry from Profile) <= @now), 0)"
               " from TextMessages where ConversationId = @id and Ordinal < @ordinal"
               " order by Ordinal limit @limit");
    rows.bind("@expired", Type::Expired).bind("@now", certainNow()).bind("@id", conversationId);
    rows.bind("@isProtected", conversation.has(Conversation::Protected));
    rows.bind("@ordinal", ordinal).bind("@limit", limit);
    // The comma reads the value first and then tests it.
    for (bool isOver; rows.next() && (rows >> isOver, isOver);) ++countOver;
  }
  const auto removed = prv_removeOldest(db, countOver);
  if (!removed) return transaction.commit();
  auto count = Conversation::MessageCountChange::remove(conversation, removed);
  transaction.commit();
  count.apply();
}

}  // namespace kmx::data
