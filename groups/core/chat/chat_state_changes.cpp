/*
 * Deletes or recalls single messages and clears whole conversations. Rows aren't removed: they are
 * overwritten with a new state or hidden. A deletion touches only this device, while a recall is
 * sent to the members first and stored here afterwards. In each case the database has to be
 * changed before the summary is reloaded from it and the UI is told. Pictures go last, found
 * through the row as it was before.
 */
#include "groups/core/chat/chat_state_changes.h"

#include "groups/common/profile.h"
#include "groups/common/record_names.h"
#include "groups/core/chat/chat_ordering.h"
#include "groups/core/conversations/conversation_manager.h"
#include "groups/core/messages/message_kinds.h"
#include "groups/core/news/notification_manager.h"
#include "groups/core/ui/response_manager.h"
#include "groups/media/pictures/picture_deletion.h"
#include "groups/storage/database_manager.h"
#include "groups/sync/sending/group_sync_sender.h"
#include "runtime/log/log.h"

namespace kgx::core {

namespace {

using data::MessageKind;
using database::Record;

constexpr auto& logName = ChatManager::logName;
// Its fail() yields the false that the handlers return, so an error can be logged and answered in
// one statement.
constexpr utils::LogPrefix changing{logName, "::handleStateChangeRequest: "};

}  // namespace

bool ChatStateChanges::handleStateChangeRequest(const std::string& conversationUri,
                                                const std::string& key, const std::string& text,
                                                Record::State::type state,
                                                const protocol::Request& request) {
  YUL_LOG(6) << changing << "conversationUri: " << conversationUri << ", messageKey: " << key
             << ", message: " << text.size() << " bytes";
  auto conversation = core_.conversations.getConversation(conversationUri);
  if (!conversation) return changing.fail("error: Unable to find group conversation table");
  const auto row = core_.db.getChatRecord(conversation->id(), key);
  if (!row) return changing.fail("error: Unable to load record ", key);
  // Any state but Recalled is handled as a deletion. That is allowed for everyone's messages,
  // whereas a recall needs the user's own.
  const bool isRecall = state == Record::State::Recalled;
  if (isRecall && !owner_.isOwn(*row))
    return changing.fail("error: Unable to recall other member's records");
  auto message = owner_.parseChatMessage(*conversation, *row);
  if (!message) return changing.fail("error: Unable to parse Chat Message");

  // Nothing stays of what it was. Only the notice of expired messages does: else another would
  // come.
  if (row->type != MessageKind::System)
    message = std::make_unique<data::GroupMessage>(message->common);
  message->common.text = text;
  message->common.state = state;
  if (isRecall) message->common.timestamp += 2;  // so that it wins at every member
  // Just one of the two runs. If it fails, the UI isn't told, and picture and summary stay as they
  // were.
  if (isRecall ? !prv_recall(*conversation, *row, message->common) : !prv_delete(*row))
    return false;

  // Sent at once without a place, then again with the place that sorting gave it. The second call
  // moves the message, so the steps after it rely on the old row.
  core_.ui.sendList(ListKind::listChange, *message, conversationUri, request);
  core_.db.sortUnsortedChatMessages(conversation->id());  // until then a new one has no place
  message->common.orderId = core_.db.getChatOrderId(conversation->id(), key);
  core_.ui.sendList(ListKind::listChange, data::GroupChat{std::move(message), conversation->tag()},
                    conversationUri, request);
  prv_refreshSummary(*conversation);
  owner_.deleteChatPicture(conversation->groupId(), *row);
  // The gallery picture is found by the old row's time; the recalled message's own time is already
  // 2 later.
  if (row->type == MessageKind::GalleryPhoto) {
    core_.pictures.deletion->cleanupPicturePostMessageRecall(
        utils::makeGroupPictureUri(conversation->groupId(), row->time), isRecall, request);
  }
  return true;
}

// For this device only.
bool ChatStateChanges::prv_delete(database::ChatRecord row) {
  // The row is a copy, so the caller still has the old type and content by which to find the
  // picture. As the stored row stays, a text that is passed on again finds it and is dropped for
  // not being newer.
  row.state = Record::State::Deleted;
  if (row.type != MessageKind::System) {
    row.type = MessageKind::Text;
    row.message.clear();
    row.contextData.reset();
  }
  return core_.db.writeChatRecord(row, true);
}

// The changed rows must be written by now, since the latest message is read back from the
// database. Saving and sending follow, so that both get the new summary.
void ChatStateChanges::prv_refreshSummary(data::GroupConversation& conversation) {
  core_.conversations.loadLatestMsg(conversation);
  core_.conversations.saveConversationData(conversation);
  core_.conversations.sendConversation(conversation);
}

bool ChatStateChanges::prv_recall(const data::GroupConversation& conversation,
                                  const database::ChatRecord& row,
                                  const data::GroupMessage::Common& recalled) try {
  const data::GroupStateChangeMessage change(recalled);
  const std::string contexts = tables::contextsOf(conversation.name());
  auto queue = core_.syncSender.createSyncQueue(conversation.groupId());
  if (row.type != MessageKind::Text) {
    Record blank(row.key, "");
    // Lies between the two: content at 1000, blank at 1001, recall at 1002. Each is newer than the
    // one before, so the blank can replace the content and the recall the blank.
    blank.time = row.time + 1;
    blank.pinAuthor = blank.pinCreator = core_.profile.pin;
    queue.add(contexts, std::move(blank), sync::OpType::Send);
  }
  if (row.type == MessageKind::GalleryPhoto) {
    YUL_LOG(6) << changing << "delete picture Record key=" << row.time;
    queue.addKey(tables::pictures, std::to_string(row.time));
  }
  // The recall goes into both tables, so that it reaches the text as well as the content.
  queue.add(tables::messagesOf(conversation.name()), change.toTextRecord(), sync::OpType::Send);
  queue.add(contexts, change.toRecord(), sync::OpType::Send);
  queue.addAllMembers();
  // Sent before the own row is changed: if this throws, the message is still as it was and can be
  // recalled again.
  queue.process();

  // The change knows neither who created the row nor whether it is hidden, so both are taken over
  // from the old one.
  auto changed = change.toChatRecord(conversation.id(), row.creatorRegistrationId);
  changed.hidden = row.hidden;
  core_.db.writeChatRecord(changed, true);  // the members have it, whatever comes of this
  return true;
} catch (const sync::exception& error) {
  return changing.fail(error.what());
}

bool ChatStateChanges::handleClearConversationRequest(const std::string& conversationUri,
                                                      std::uint64_t before) {
  constexpr utils::LogPrefix at{logName, "::handleClearConversationRequest: "};
  auto conversation = core_.conversations.getConversation(conversationUri);
  if (!conversation) return at.fail(" Cannot find conversation");
  const auto group = core_.conversations.getGroup(*conversation, at);
  // Only what has a place can be hidden.
  if (!group || !core_.db.sortUnsortedChatMessages(conversation->id()) ||
      !core_.db.hideChatRecords(conversation->id(), before)) {
    return false;
  }
  // Follows the hiding, so that the summary and the list sent next no longer contain what was
  // cleared.
  core_.notifications.removeConversationSplat(*group, *conversation);
  prv_refreshSummary(*conversation);
  owner_.ordering->sendGroupMessageListAll(*conversation);
  return true;
}

}  // namespace kgx::core
