/*
 * Turns stored chat rows and received records into message objects, and messages into rows, for
 * the chats of groups. ChatManager owns the helpers that send, receive, order and change messages,
 * and passes each of them itself and its neighbours, so that they can share these conversions.
 * Both ways of parsing get their surroundings from prv_context and answer a database error with a
 * null message, which callers have to check. Picture files are deleted here too, as their paths
 * follow from a row.
 */
#include "groups/core/chat/chat_manager.h"

#include "groups/common/files.h"
#include "groups/common/profile.h"
#include "groups/core/chat/chat_ordering.h"
#include "groups/core/chat/chat_receiving.h"
#include "groups/core/chat/chat_sending.h"
#include "groups/core/chat/chat_state_changes.h"
#include "groups/core/chat/chats_table_upgrade.h"
#include "groups/core/chat/pending_sticker_manager.h"
#include "groups/core/contacts/contact_manager.h"
#include "groups/core/conversations/group_conversation.h"
#include "groups/media/pictures/picture_files.h"
#include "groups/storage/database_manager.h"
#include "runtime/log/log.h"

namespace kgx::core {

using data::GroupMessage;
using data::MessageKind;
using database::ChatRecord;

// Members are initialised in the order of the class, so core_ and options are ready before the
// helpers. A helper's constructor may keep *this but must not use a helper declared after its own:
// while sending is built, stickers doesn't exist yet.
ChatManager::ChatManager(Neighbours neighbours, Options options)
    : core_(neighbours),
      options(std::move(options)),
      sending(std::make_unique<ChatSending>(*this, core_)),
      receiving(std::make_unique<ChatReceiving>(*this, core_)),
      ordering(std::make_unique<ChatOrdering>(*this, core_)),
      stateChanges(std::make_unique<ChatStateChanges>(*this, core_)),
      stickers(std::make_unique<PendingStickerManager>(*this, core_)),
      upgrade(std::make_unique<ChatsTableUpgrade>(*this, core_)) {}

// Stands here because unique_ptr needs the complete helper types to delete them, and the header
// only declares those.
ChatManager::~ChatManager() = default;

// The sticker callback holds the manager and a reference to the conversation, so a context must
// not be used once either is gone. Both parse methods make it as a local for a single call.
GroupMessage::Context ChatManager::prv_context(const Conversation& conversation, bool incoming,
                                               utils::Uri sender) {
  return {.groupId = conversation.groupId(),
          .incoming = incoming,
          .senderUri = std::move(sender),
          .photosDirectory = options.photosDirectory,
          .onSticker = [this, &conversation](data::GroupStickerMessage& sticker) {
            stickers->setInternalStickerId(conversation.id(), conversation.uri(), sticker);
          }};
}

// The direction follows from the row's creator; the sender comes from the registration id or, when
// that is 0, from the group and the author's PIN. Only db_error becomes null, other exceptions
// reach the caller.
ChatManager::Message ChatManager::parseChatMessage(const Conversation& conversation,
                                                   const ChatRecord& row, bool withOrderId) try {
  auto context =
      prv_context(conversation, !isOwn(row),
                  row.creatorRegistrationId
                      ? core_.contacts.getContactURI(row.creatorRegistrationId)
                      : core_.contacts.getContactURI(conversation.groupId(), row.authorPin));
  if (withOrderId) context.orderId = row.orderId;
  return GroupMessage::fromChatRecord(row, context);
} catch (const yul::db::db_error& error) {
  YUL_LOG(2) << logName << "::parseChatMessage: Couldn't parse chat record " << row << ": "
             << error.what();
  return nullptr;
}

// Takes the record as incoming without asking isOwn, and the sender as given. In the log,
// operation follows the class name directly, so it must bring its own separators, as in "::name:
// ".
ChatManager::Message ChatManager::parseRecord(const Conversation& conversation,
                                              const database::Record& record, bool hasContext,
                                              const utils::Uri& sender, const char* operation) try {
  const auto context = prv_context(conversation, true, sender);
  return hasContext ? data::GroupContextMessage::fromRecord(record, context)
                    : GroupMessage::fromRecord(record, context);
} catch (const yul::db::db_error& error) {
  YUL_LOG(3) << logName << operation << "Unable to get GroupMessage from Record: " << error.what();
  return nullptr;
}

// A registration id other than 0 decides alone: a row with id 5 isn't own for a profile with id 6,
// even if the PINs agree. The PIN counts for rows with id 0.
bool ChatManager::isOwn(const ChatRecord& row) const {
  return row.creatorRegistrationId ? row.creatorRegistrationId == core_.profile.registrationId
                                   : row.creatorPin == core_.profile.pin;
}

ChatRecord ChatManager::makeRow(const Conversation& conversation, const database::Record& record,
                                const GroupMessage& message) {
  // Kinds other than text keep the record's bytes beside the text, if it has any. The row's
  // orderId isn't set below and so keeps its default.
  const bool hasData = message.getKind() != MessageKind::Text && record.bytes();
  return {.convId = conversation.id(),
          .key = record.key,
          .type = message.getKind(),
          .message = message.common.text,
          .contextData = hasData ? std::optional(*record.bytes()) : std::nullopt,
          .time = record.time,
          .timeReceived = record.timeReceived,
          .authorPin = record.pinAuthor,
          .creatorPin = record.pinCreator,
          .creatorRegistrationId = record.creatorRegistrationId,
          .state = record.state,
          .expiry = record.expiry};
}

// Deletes files and leaves the rows. Those must still be stored when this is called, because the
// paths are made from their times.
void ChatManager::cleanupContextMessages(const Conversation& conversation, std::uint64_t upTo) {
  database::ChatStore::Chats rows;
  core_.db.getChatRecordsByType(rows, conversation.id(), {MessageKind::Picture}, upTo);
  for (const auto& row : rows) deleteChatPicture(conversation.groupId(), row);
}

void ChatManager::deleteChatPicture(std::uint32_t groupId, const ChatRecord& row) {
  // Lets callers pass a row of any kind; without it the time of a text message would be made into
  // the path of a picture.
  if (row.type != MessageKind::Picture) return;
  core_.pictures.files->deletePictureFile(
      utils::paths::getPicturePath(options.photosDirectory, groupId, row.time, false));
}

}  // namespace kgx::core
