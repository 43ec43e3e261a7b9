/*
 * Builds a message from the user's request, stores it, sends it to the members and then shows it.
 * The part that all kinds share is made first and moved into the one maker that fits; a null
 * message ends the request before anything is stored. The row is written before the sync queue is
 * filled, so a failed sync leaves a stored message behind. The summary, the unread mark and the UI
 * follow only when both steps went well.
 */
#include "groups/core/chat/chat_sending.h"

#include "groups/analytics/group_emitter.h"
#include "groups/common/profile.h"
#include "groups/common/record_names.h"
#include "groups/core/conversations/conversation_manager.h"
#include "groups/core/host/outside.h"
#include "groups/core/messages/message_kinds.h"
#include "groups/core/news/notification_manager.h"
#include "groups/core/ui/response_manager.h"
#include "groups/media/pictures/picture_files.h"
#include "groups/storage/database_manager.h"
#include "groups/sync/sending/group_sync_sender.h"
#include "runtime/json/reader.h"
#include "runtime/log/log.h"
#include "runtime/text/utf.h"

namespace kgx::core {

namespace {

using namespace data;

constexpr char logPrefix[] = "KGX::core::ChatManager::handleAddChatMessageRequest: ";
// 2,592,000,000 ms is more than a 32-bit int holds, hence the suffix, which makes the product 64
// bits wide.
constexpr std::uint64_t longestAbsence = 30 * 86400000ull;  // ms

// The clock by which the user's own texts are dated may be ahead by years. After days without the
// relay it is right, and the certain time behind.
std::uint64_t lifeBegins(std::uint64_t time) {
  const std::uint64_t certain = utils::certainNowMs();
  // A clock that is 10 days ahead of the certain time is kept; at 40 days ahead the certain time
  // is taken instead. The span is added rather than the times subtracted, because they are
  // unsigned and the difference would wrap if the clock were behind.
  return time > certain + longestAbsence ? certain : time;
}

// Only the quoted text is asked for as required; source and timestamp may be missing. The
// timestamp comes as a string in seconds and is kept in milliseconds.
ChatManager::Message makeQuote(GroupMessage::Common common, const JsonObject& quote) {
  auto message = std::make_unique<GroupQuoteMessage>(std::move(common));
  message->quotedTimestamp =
      utils::secondsStringToMs(quote.getOptionalString("timestamp").value_or(""));
  message->source = quote.getOptionalString("source").value_or("");
  message->quotedText = quote.get("text").asString();
  // Goes through pointers so that the message's own strings are cut; copies would leave them long.
  for (auto* text : {&message->source, &message->quotedText})
    yul::string::utf8::truncate(*text, longestText);
  return message;
}

// A system type that isn't known gives null, so the request fails with nothing stored or sent.
ChatManager::Message makeNotice(GroupMessage::Common common, const JsonObject& system) {
  auto message = std::make_unique<GroupSharedSystemMessage>(std::move(common));
  message->systemType = GroupSharedSystemMessage::toSystemType(system.get("systemType").asString());
  if (message->systemType) return message;
  YUL_LOG(3) << logPrefix << "Could not determine message systemType=" << 0;
  return nullptr;
}

// The url is the only required field of a link, but each thumbnail that is listed needs its url
// and both sizes. Of the texts, only the caption is cut to the limit.
ChatManager::Message makeLink(GroupMessage::Common common, const JsonObject& link) {
  auto message = std::make_unique<GroupSharedUrlMessage>(std::move(common));
  message->url = link.get("url").asString();
  message->caption = link.getOptionalString("caption");
  if (message->caption) yul::string::utf8::truncate(*message->caption, longestText);
  message->contentType = link.getOptionalString("contentType");
  message->filename = link.getOptionalString("filename");
  message->size = link.getOptionalUint64("size");
  if (const auto thumbnails = link.find("thumbnails")) {
    for (const auto element : thumbnails->asArray()) {
      const auto each = element.asObject();
      message->thumbnails.push_back(
          {each.get("url").asString(), each.get("x").asUint64(), each.get("y").asUint64()});
    }
  }
  return message;
}

}  // namespace

bool ChatSending::handleAddChatMessageRequest(const std::string& conversationUri,
                                              const std::string& text, std::int64_t stickerId,
                                              const protocol::Request& request,
                                              const JsonObject* body) {
  auto conversation = core_.conversations.getConversation(conversationUri);
  if (!conversation) {
    YUL_LOG(2) << logPrefix << "error: Unable to find group conversation table";
    return false;
  }
  const auto group = core_.db.readGroup(conversation->groupId());
  if (!group) {
    YUL_LOG(2) << logPrefix << "error: Unable to load group " << conversation->groupId();
    return false;
  }

  // Made before the kind is known, since all kinds need it. Only one of the branches below runs,
  // so it is moved from just once.
  Common common = prv_makeCommon(*group, *conversation, text);
  const auto type = body ? body->getOptionalString("type") : std::nullopt;
  Message message;
  // The order decides: a sticker id other than 0 wins over the type in the body, and a type other
  // than "Text" wins over the plain text. A quote with an empty text is thus still sent, as
  // emptiness counts only when no other kind was named. A type can only come from a body, so the
  // body may be dereferenced there.
  if (stickerId) {
    message = prv_makeSticker(std::move(common), stickerId);
  } else if (type && type != "Text") {
    message = prv_makeMessage(*type, group->id(), std::move(common), *body);
  } else if (!text.empty()) {
    message = std::make_unique<GroupMessage>(std::move(common));
  } else {
    YUL_LOG(5) << logPrefix << "Received empty message for groupMessageSend. Skipping";
    return true;
  }
  // The null check must stand first, as the message is dereferenced right after it.
  if (!message || !prv_storeAndSend(*group, *conversation, *message)) return false;

  // Updates the conversation in place, so it has to precede sendConversation, which shows the new
  // summary.
  core_.conversations.noteSentMessage(*conversation, *message);
  core_.notifications.removeConversationSplat(*group, *conversation);
  core_.conversations.sendConversation(*conversation);
  core_.emitter.conversationEvent(metrics::Emitter::Event::ChatMessage, core_.profile.pin.text(),
                                  group->id(), group->isProtected(), group->displayName(),
                                  conversation->name(), message->common.recordKey,
                                  message->common.text);
  core_.ui.sendList(ListKind::listAdd, *message, conversation->uri(), request);
  return true;
}

ChatSending::Common ChatSending::prv_makeCommon(const Group& group,
                                                const Conversation& conversation,
                                                const std::string& text) {
  const Profile& user = core_.profile;
  // The key consists of the time and the PIN, so two messages of the same millisecond would
  // collide. The time moves on until its key is free: with 1000 and 1001 taken, the message gets
  // 1002, which then serves as its timestamp too.
  std::uint64_t time = utils::nowMs();
  while (core_.db.getChatRecord(conversation.id(), keys::message(time, user.pin))) ++time;
  // Messages expire only in protected groups. The setting is in seconds: 60 gives an expiry 60000
  // ms after the start of the message's life, while 0 or no setting leaves it at 0.
  const std::uint64_t seconds = group.isProtected() ? user.protectedMessageExpiry.value_or(0) : 0;
  return {.recordKey = keys::message(time, user.pin),
          .timestamp = time,
          .text = text,
          .incoming = false,
          .authorPin = user.pin,
          .senderUri = user.uri,
          .expiry = seconds ? lifeBegins(time) + seconds * 1000 : 0};
}

ChatSending::Message ChatSending::prv_makeMessage(const std::string& type, std::uint32_t groupId,
                                                  Common common, const JsonObject& body) {
  // Called only in the branch that matches, so a body needs just the object that belongs to its
  // type.
  const auto part = [&](const char* key) { return body.get(key).asObject(); };
  if (type == "Sticker") {
    return prv_makeSticker(std::move(common),
                           part("sticker").get("stickerId").asValue().asFromString<std::int64_t>());
  }
  if (type == "Picture") return prv_makePicture(groupId, std::move(common), part("picture"));
  if (type == "Quote") return makeQuote(std::move(common), part("quote"));
  if (type == "System") return makeNotice(std::move(common), part("system"));
  if (type == "SharedUrl") return makeLink(std::move(common), part("sharedUrl"));
  YUL_LOG(3) << logPrefix << "Could not determine message type=" << type;
  return nullptr;
}

ChatSending::Message ChatSending::prv_makeSticker(Common common, std::int64_t id) {
  // The text also goes out as a record of its own beside the sticker, and the notice travels with
  // it.
  common.text += owner_.options.updateNotice;
  auto message = std::make_unique<GroupStickerMessage>(std::move(common));
  message->stickerId = id;
  // Fills in the pack and the name. If they can't be found, the sticker is refused before it is
  // stored.
  if (!core_.outside.externalStickerIds(id, message->stickerPackName, message->stickerName)) {
    YUL_LOG(2) << logPrefix << "error: Unable to get external sticker Ids for " << id;
    return nullptr;
  }
  YUL_LOG(5) << logPrefix << "GroupContextMessage: stickerPackName=" << message->stickerPackName
             << ", stickerName=" << message->stickerName;
  return message;
}

ChatSending::Message ChatSending::prv_makePicture(std::uint32_t groupId, Common common,
                                                  const JsonObject& picture) {
  common.text += owner_.options.updateNotice;
  auto message = std::make_unique<GroupPictureMessage>(std::move(common));
  message->caption = picture.getOptionalString("caption").value_or("");
  if (message->caption.size() > longestText) {
    YUL_LOG(3) << logPrefix
               << "Found caption that is too big, truncating. Size=" << message->caption.size();
    yul::string::utf8::truncate(message->caption, longestText);
  }
  // The shared part was moved into the message above, so the time must be read from there. On
  // success a file exists, which prv_storeAndSend has to remove if the row can't be written.
  auto thumbnail = core_.pictures.files->createThumbnailPicture(
      groupId, message->common.timestamp, picture.get("picturePath").asString());
  if (!thumbnail) {
    YUL_LOG(2) << logPrefix << "Unable to create thumbnail";
    return nullptr;
  }
  // The path goes into the message for this device's own file, the bytes for the members, who
  // write them to a file of their own.
  message->picturePath = std::move(thumbnail->file);
  message->pictureData = std::move(thumbnail->bytes);
  return message;
}

// What couldn't be sent stays stored.
bool ChatSending::prv_storeAndSend(const Group& group, const Conversation& conversation,
                                   const GroupMessage& message) try {
  const auto row = message.toChatRecord(conversation.id(), core_.profile.registrationId);
  if (!core_.db.writeChatRecord(row, false)) {
    YUL_LOG(row.contextData ? 6 : 2)
        << logPrefix
        << (row.contextData ? "Error saving context message" : "Error saving text message");
    // The picture's file was made before the row; without a row nothing would refer to it.
    owner_.deleteChatPicture(group.id(), row);
    return false;
  }
  auto queue = core_.syncSender.createSyncQueue(group);
  // A message with content goes out twice, as content and as text, in two tables. A plain text
  // needs only the second record.
  if (row.contextData)
    queue.add(tables::contextsOf(conversation.name()), message.toRecord(), sync::OpType::Send);
  queue.add(tables::messagesOf(conversation.name()), message.toTextRecord(), sync::OpType::Send);
  // The members are added once the records are in the queue, and process() comes last, as it does
  // the sending.
  queue.addAllMembers();
  queue.process();
  return true;
} catch (const sync::exception& error) {
  // The caller gets false and shows nothing, though the row is already there. Only sync errors are
  // caught here; others pass on to the caller.
  YUL_LOG(2) << logPrefix << error.what();
  return false;
}

}  // namespace kgx::core
