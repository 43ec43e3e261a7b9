#include "store/messages/texts/text_message.h"

#include <sstream>

#include "runtime/json/reader.h"
#include "runtime/json/writer.h"
#include "runtime/log/log.h"
#include "store/query.h"

namespace kmx::data {

using db::Query;
using db::Sql;

namespace {

constexpr std::string_view className = "kmx::data::TextMessage";

// Of the chat with one user that isn't private.
constexpr Sql isContactChat =
    " and not (C.Flags & 4) and not (C.Flags & 16) and C.ChannelId is null";

std::string textOf(const User& user) {
  std::ostringstream text;
  text << user;
  return text.str();
}

}  // namespace

const Sql TextMessage::baseSelect =
    "select TM.TextMessageId, TM.Ordinal, TM.ConversationId, TM.ParticipantId, TM.Type, TM.State,"
    " TM.RecallState, TM.Timestamp, TM.Priority, TM.ExpiryTimestamp, TM.Content, TM.ExternalId,"
    " TM.FileTransferId, TM.PictureTransferId, TM.ConfInviteRequestId, TM.LocationId,"
    " TM.CallEventId, TM.StickerId, TM.ChannelInvitationId, TM.SharedAdId,"
    " TM.TextMessageContextId, TM.UserKeyExchangeId, TM.StateTransitionTime,"
    " TM.ConfUserLeftReason, TM.EphemeralMetaDataId, TM.Flags, U.UserId, U.DisplayName, C.UriId,"
    " C.ExternalId, C.ChannelId from TextMessages TM"
    " join Participants P on P.ParticipantId = TM.ParticipantId"
    " join Users U on U.UserId = P.UserId"
    " join Conversations C on C.ConversationId = TM.ConversationId";

void TextMessage::prv_read(Query& row) {
  std::optional<std::string> uriId, conversationExternal;
  std::optional<std::int64_t> channelId;
  row >> id >> ordinal >> conversationId >> participantId >> type >> state >> recallState >>
      timestamp >> priority >> expiryTimestamp >> content >> externalId >> fileTransferId >>
      pictureTransferId >> confInviteRequestId >> locationId >> callEventId >> stickerId >>
      channelInvitationId >> sharedAdId >> textMessageContextId >> userKeyExchangeId >>
      stateTransitionTime >> confUserLeftReason >> ephemeralMetaDataId >> flags >> senderUserId >>
      senderDisplayName >> uriId >> conversationExternal >> channelId;
  senderUri = UserUri(senderUserId);
  if (uriId && conversationExternal) {
    conversationUri = ConversationUri(*uriId);
    conversationExternalId = *conversationExternal;
  }
  channelChat = channelId.has_value();
}

TextMessage TextMessage::prv_loadOne(Query& query, const std::string& notFound) {
  if (!query.next()) throw not_found(notFound);
  TextMessage message;
  message.prv_read(query);
  return message;
}

TextMessage TextMessage::loadById(MasterDb& db, std::int64_t id) {
  YUL_LOG(6) << className << ": Looking up message (id=" << id << ")";
  Query row(db, baseSelect + " where TM.TextMessageId = @id");
  return prv_loadOne(row.bind("@id", id), "Text message not found by id=" + std::to_string(id));
}

TextMessage TextMessage::loadByConversationUriAndOrdinal(MasterDb& db, const ConversationUri& uri,
                                                         std::uint64_t ordinal) {
  YUL_LOG(6) << className << ": Looking up existing message by conversation URI=" << uri
             << " and ordinal=" << ordinal;
  Query row(db, baseSelect + " where C.UriId = @convUriId and TM.Ordinal = @ordinal");
  auto message = prv_loadOne(row.bind("@convUriId", uri.value()).bind("@ordinal", ordinal),
                             "No existing message found for conversation URI id=" + uri.value() +
                                 " ordinal=" + std::to_string(ordinal));
  YUL_LOG(6) << message << ": Found existing message with conversation URI=" << uri
             << " and ordinal=" << ordinal;
  return message;
}

TextMessage TextMessage::loadByPacketId(MasterDb& db, std::uint32_t packetId) {
  YUL_LOG(6) << className << ": Looking up message for packetId=" << packetId;
  Query row(db, baseSelect +
                    " where TM.TextMessageId = (select TextMessageId from RecipientStates"
                    " where PacketId = @packetId and PacketId != 0 limit 1)");
  return prv_loadOne(row.bind("@packetId", packetId),
                     "Text message not found by packetId=" + std::to_string(packetId));
}

TextMessage TextMessage::loadByUserKeyExchangeId(MasterDb& db, std::int64_t exchangeId) {
  Query row(db, baseSelect + " where TM.UserKeyExchangeId = @userKeyExchangeId");
  return prv_loadOne(row.bind("@userKeyExchangeId", exchangeId),
                     "Text message not found by userKeyExchangeId=" + std::to_string(exchangeId));
}

TextMessage TextMessage::loadOutboundByExternalId(
    MasterDb& db, std::int32_t externalId, const User* user,
    const std::optional<std::string>& conversationExternalId) {
  constexpr Sql isOutbound = " where TM.ExternalId = @msgExternalId and not (TM.Flags & 1)";
  constexpr Sql withUser =
      " and TM.ConversationId in (select ConversationId from Participants where UserId = @userId)";
  constexpr Sql inConversation = " and C.ExternalId = @convExternalId";
  const auto conversation = conversationExternalId.value_or("<none>");
  const auto notFound =
      "Outbound text message not found by msgExternalId=" + std::to_string(externalId) +
      " convExternalId=" + conversation;

  if (!user) {
    YUL_LOG(6) << className << ": Looking up outbound message externalId=" << externalId
               << " in conv externalId=" << conversation;
    Query row(db, conversationExternalId ? baseSelect + isOutbound + inConversation
                                         : baseSelect + isOutbound);
    if (conversationExternalId) row.bind("@convExternalId", *conversationExternalId);
    return prv_loadOne(row.bind("@msgExternalId", externalId), notFound);
  }
  if (conversationExternalId) {
    YUL_LOG(6) << className << ": Looking up outbound message externalId=" << externalId
               << " in conv externalId=" << conversation << " with " << *user;
    Query row(db, baseSelect + isOutbound + withUser + inConversation);
    row.bind("@msgExternalId", externalId)
        .bind("@userId", user->id)
        .bind("@convExternalId", *conversationExternalId);
    if (row.next()) {
      TextMessage message;
      message.prv_read(row);
      return message;
    }
  }
  YUL_LOG(6) << className << ": Looking up outbound message externalId=" << externalId
             << " in contact chat with " << *user;
  Query row(db, baseSelect + isOutbound + withUser + isContactChat);
  return prv_loadOne(row.bind("@msgExternalId", externalId).bind("@userId", user->id),
                     notFound + " with " + textOf(*user));
}

TextMessage TextMessage::loadInboundByExternalId(MasterDb& db, std::int32_t externalId,
                                                 const std::string& conversationExternalId,
                                                 const User& sender) {
  constexpr Sql isFromSender =
      " where TM.ExternalId = @msgExternalId and TM.Flags & 1 and P.UserId = @senderId"
      " and TM.ConversationId in"
      " (select ConversationId from Participants where UserId = @senderId)";
  YUL_LOG(6) << className << ": Looking up inbound message externalId=" << externalId
             << " in conv externalId=" << conversationExternalId << " sent by " << sender;
  {
    Query row(db, baseSelect + isFromSender + " and C.ExternalId = @convExternalId");
    row.bind("@msgExternalId", externalId)
        .bind("@senderId", sender.id)
        .bind("@convExternalId", conversationExternalId);
    if (row.next()) {
      TextMessage message;
      message.prv_read(row);
      return message;
    }
  }
  YUL_LOG(6) << className << ": Looking up inbound message externalId=" << externalId
             << " in contact chat with " << sender;
  Query row(db, baseSelect + isFromSender + isContactChat);
  return prv_loadOne(
      row.bind("@msgExternalId", externalId).bind("@senderId", sender.id),
      "Inbound text message not found by msgExternalId=" + std::to_string(externalId) +
          " convExternalId=" + conversationExternalId + " sent by " + textOf(sender));
}

namespace {

ConversationUri conversationOf(const ListRequest& request, const JsonReader& element) {
  YUL_LOG(6) << className << ": Looking up existing message by JSON object.";
  const auto member = element.getOptionalString("conv");
  const auto& text = member ? member : request.id;
  if (!text) {
    throw yul::json::parser::exception(
        "No listId found in context; cannot load message by JSON object");
  }
  try {
    return ConversationUri::parse(*text);
  } catch (const protocol::invalid_uri& e) {
    throw yul::json::parser::exception("Invalid listId field; " + std::string(e.what()));
  }
}

}  // namespace

TextMessage::TextMessage(const ListRequest& request, const JsonReader& element) {
  const auto conversation = conversationOf(request, element).value();
  const auto ordinal = element.get("id").asValue().asFromString<std::uint64_t>();
  const auto key = "conversation=" + conversation + " ordinal=" + std::to_string(ordinal);
  Query row(request.db, baseSelect + " where C.UriId = @convUriId and TM.Ordinal = @ordinal");
  *this = prv_loadOne(row.bind("@convUriId", conversation).bind("@ordinal", ordinal),
                      "No existing message found for " + key);
  YUL_LOG(6) << *this << ": Found existing message with " << key;
}

bool TextMessage::isTextual(Type::type type) {
  switch (type) {
    case Type::Text:
    case Type::Ping:
    case Type::Location:
    case Type::TextWithContext:
    case Type::Sticker:
    case Type::SharedAd:
      return true;
    default:
      return false;
  }
}

bool TextMessage::supportsReadReceipt(Type::type type) {
  switch (type) {
    case Type::Text:
    case Type::Ping:
    case Type::FileTransfer:
    case Type::PictureTransfer:
    case Type::ChannelInvitation:
    case Type::TextWithContext:
    case Type::Sticker:
    case Type::SharedAd:
    case Type::KeyExchange:
      return true;
    default:
      return false;
  }
}

TextMessage::State::type TextMessage::uiState(State::type state) {
  return state == State::PendingAddress || state == State::PendingKeyExchange ? State::Pending
                                                                              : state;
}

void TextMessage::toJson(JsonWriter& element) const {
  element.addQuoted("id", ordinal);
  if (!conversationUri.empty()) element.add("conv", conversationUri.value());
  element.add("status", nameOf(uiState(state)));
  if (flags & StateIsPartial) element.add("statusIsPartial", true);
  if (stateChanged) return;

  if (recallState) element.add("recallStatus", nameOf(*recallState));
  if (flags & Deleted) element.add("deleted", true);
  element.add("timestamp", timestamp);
  if (priority) element.add("priority", nameOf(*priority));
  element.add("senderUri", senderUri.text()).add("incoming", isInbound()).add("type", nameOf(type));

  if (!ephemeralMetaDataId) {
    prv_writeSubject(element, element);
    return;
  }
  // What the user may see for some seconds only stands apart.
  std::string json;
  {
    JsonWriter ephemeral(json);
    ephemeral.add("ephemeralMetaDataId", *ephemeralMetaDataId);
    prv_writeSubject(element, ephemeral);
  }
  element.addRaw("ephemeral", json);
}

// The members of the message's type; `secret` is another object than `element` when the message is
// ephemeral.
void TextMessage::prv_writeSubject(JsonWriter& element, JsonWriter& secret) const {
  const bool isEphemeral = &element != &secret;
  const bool isRecalled = recallState == RecallState::Recalled;
  const auto addId = [&](JsonWriter& object, const char* key,
                         const std::optional<std::int64_t>& id) {
    if (!isRecalled) object.addOptional(key, id);
  };
  const auto addMessage = [&] {
    element.add("message", isEphemeral ? " " : std::string_view(content));
    if (isEphemeral) secret.add("message", content);
  };

  switch (type) {
    case Type::Text:
    case Type::Broadcast:
      return addMessage();
    case Type::FileTransfer:
      secret.add("fileTransferId",
                 fileTransferId && !isRecalled ? std::to_string(*fileTransferId) : "");
      return;
    case Type::PictureTransfer:
    case Type::HighQualityPictureReq:
      if (isEphemeral) element.add("pictureTransferId", "0");
      secret.add("pictureTransferId", pictureTransferId && !isRecalled
                                          ? std::to_string(*pictureTransferId)
                                      : isRecalled && !isEphemeral ? "0"
                                                                   : "");
      return;
    case Type::ConfUserLeft:
      element.add("confUserLeftReason",
                  nameOf(confUserLeftReason.value_or(yul::yul_im::ConfLeaveReason::None)));
      return;
    case Type::ConfIncomingInviteReq:
      return addId(element, "confInviteRequestId", confInviteRequestId);
    case Type::Location:
      return addId(secret, "locationId", locationId);
    case Type::CallEvent:
      if (!isRecalled) {
        callEventId ? element.add("callEventId", *callEventId)
                    : element.addRaw("callEventId", "null");
      }
      element.add("message", content);
      return;
    case Type::ChannelInvitation:
      addId(secret, "channelInvitationId", channelInvitationId);
      return addMessage();
    case Type::TextWithContext:
      addId(secret, "textMessageContextId", textMessageContextId);
      return addMessage();
    case Type::Sticker:
      addId(secret, "stickerId", stickerId);
      return addMessage();
    case Type::SharedAd:
      secret.add("adId", isRecalled ? "" : sharedAdId.value_or(""));
      return addMessage();
    case Type::KeyExchange:
      return addId(element, "userKeyExchangeId", userKeyExchangeId);
    default:
      return;
  }
}

std::ostream& operator<<(std::ostream& out, const TextMessage& message) {
  out << className << "[id=" << message.id << " ord=" << message.ordinal << " type=" << message.type
      << " dir=" << (message.isInbound() ? "in" : "out") << " state=" << message.state
      << " from=" << message.senderUri;
  if (message.externalId) out << " extId=" << *message.externalId;
  return out << ']';
}

}  // namespace kmx::data
