// Texts that are about something: a sticker, a quote, a contact's news, a place.

#include <sstream>

#include "messaging/conversations/common.h"
#include "messaging/conversations/texts/sending.h"
#include "store/messages/news/recent_update.h"
#include "store/messages/stickers/sticker.h"
#include "store/messages/texts/text_message_context.h"
#include "store/stats.h"

namespace kmx::core {

using namespace chat;
using data::TextMessageContext;
using ContextType = TextMessageContext::Type;

namespace {

TextMessageContext stickerContext(const data::Sticker& sticker) {
  std::string json;
  // The temporary Object is destroyed at the end of this statement, so the string is no longer
  // being written to when it is moved below.
  yul::json::Object(json)
      .add("stickerId", sticker.externalId)
      .add("packId", sticker.externalStickerPackId);
  return TextMessageContext(ContextType::Sticker, std::move(json));
}

// Only these kinds of news can be referred to. For the rest the caller gets nothing, logs it and
// sends no message.
std::optional<ContextType::type> contextTypeOf(data::RecentUpdate::Type::type type) {
  using Update = data::RecentUpdate::Type;
  switch (type) {
    case Update::DisplayName:
      return ContextType::DisplayName;
    case Update::PersonalMessage:
      return ContextType::PersonalMessage;
    case Update::NowPlayingMessage:
      return ContextType::NowPlayingMessage;
    case Update::Avatar:
      return ContextType::Avatar;
    default:
      return std::nullopt;
  }
}

}  // namespace

void Sending::textMessageWithContext(const data::JsonReader& body) {
  // Read before the try block so that the handler can name it. Malformed JSON isn't caught here
  // and goes on to the caller.
  const auto to = body.get("to").as<protocol::ChatUri>();
  try {
    prv_sendWithContext(to, body);
  } catch (const db_error& e) {
    YUL_LOG(2) << owner_ << ": Error sending text message with context to URI=" << to << ": "
               << e.what();
  }
}

// A context is stored in the transaction of its message, so that none is left without one.
void Sending::prv_sendWithContext(const protocol::ChatUri& to, const data::JsonReader& body) {
  const auto name = body.get("type").asString();
  // The callback receives the draft while the message is being prepared. It may still change the
  // type and the foreign id, and it returns the context that travels with the text.
  const auto send = [&](const AddContext& addContext) {
    prv_sendToConversation(to, Draft(body, MessageType::TextWithContext), addContext);
  };
  const auto sendStored = [&](ContextType::type type, const auto& content) {
    send([&](Draft& draft) {
      // This constructor stores the context and so gives it an id. The draft takes that id over,
      // which is how contextOf can find the row again later.
      TextMessageContext context(core_.db, type, content);
      draft.foreignId = context.id;
      return context;
    });
  };

  // Filled by the stream extraction in the last condition below. The two names with handling of
  // their own are compared first, and a name that can't be read as a type ends in the log.
  ContextType::type type{};
  if (name == "Sticker") {
    const auto id = data::idMember(body.get("sticker").asObject());
    const data::Sticker sticker(core_.db, id);
    send([&](Draft& draft) {
      const auto& pack = sticker.externalStickerPackId;
      // Counted inside the callback, so a sticker that can't be loaded never gets into the
      // statistics.
      core_.stats.count("Stickers Sent Pack IDs", pack);
      core_.stats.count("Stickers Sent Sticker IDs", pack + "/" + sticker.externalId);
      draft.type = MessageType::Sticker;
      // Here the foreign id is that of the sticker, not of a context: no context row is written
      // for stickers.
      draft.foreignId = id;
      return stickerContext(sticker);
    });
  } else if (name == "ReferencedKmxRecentUpdate") {
    const auto update = data::RecentUpdate::loadById(core_.db, data::idMember(body));
    if (const auto ofUpdate = contextTypeOf(update.type)) {
      // The news is passed on by its content, so the receiver doesn't need the update itself.
      return sendStored(*ofUpdate, update.newData);
    }
    YUL_LOG(4) << owner_ << ": Ignoring unknown update type=" << update.type
               << " for text message with context type=\"" << name << '"';
  } else if (std::istringstream(name) >> type) {
    // The content sits in a member named after the type: with "type":"Quote" it is read from
    // "Quote".
    sendStored(type, body.get(name).asObject());
  } else {
    YUL_LOG(4) << owner_ << ": Ignoring unknown context type=\"" << name
               << "\" for text message with context";
  }
}

std::optional<TextMessageContext> Sending::contextOf(const data::TextMessage& message) const {
  // A sticker's context is made anew from the sticker, by the same function as at the first
  // sending, so both give the same JSON. Other contexts are read from their row, and a plain text
  // has none.
  if (message.stickerId) return stickerContext(data::Sticker(core_.db, *message.stickerId));
  if (!message.textMessageContextId) return std::nullopt;
  return TextMessageContext(core_.db, *message.textMessageContextId);
}

// A request for the others' location replaces the user's former ones; his location answers theirs.
std::vector<data::TextMessage> Sending::prv_requestsEndedBy(const TextMessageContext& context,
                                                            const Conversation& conversation) {
  constexpr auto request = ContextType::RealtimeLocationRequest;
  // Also serves as the direction for the query below. An answer looks for incoming requests, while
  // a new request looks for the user's own outgoing ones. A context of any other type skips the
  // query and ends nothing.
  const bool isAnswer = context.type == ContextType::RealtimeLocation;
  std::vector<data::TextMessage> requests;
  if ((isAnswer || context.type == request) &&
      !data::TextMessage::loadByContextType(core_.db, conversation.id, isAnswer, request,
                                            requests)) {
    // Failing to find the old requests must not hold up the new message, so it goes out and they
    // stay.
    YUL_LOG(4) << owner_ << ": Failed to load and delete any "
               << (isAnswer ? "incoming" : "previous outgoing")
               << " context messages of type=" << request << "; continuing anyway";
  }
  return requests;
}

}  // namespace kmx::core
