/*
 * Takes a chat record that came in, decides whether it may be stored, and writes it with its
 * picture, conversation summary and unread mark in one transaction. Only after the commit is
 * anything sent to the UI: Arrival carries what was found out inside the transaction to the part
 * that shows the message. A message in order is shown at once. One that is out of order marks its
 * conversation for resorting, and a timer later sends the whole list anew. The two paths share
 * staleConversations_, which the timer must leave empty, since only an empty list starts the next
 * timer.
 */
#include "groups/core/chat/chat_receiving.h"

#include <algorithm>

#include "groups/analytics/group_emitter.h"
#include "groups/common/profile.h"
#include "groups/common/text.h"
#include "groups/core/chat/chat_ordering.h"
#include "groups/core/contacts/contact_manager.h"
#include "groups/core/conversations/conversation_manager.h"
#include "groups/core/conversations/message_expiry.h"
#include "groups/core/conversations/typing_manager.h"
#include "groups/core/messages/message_kinds.h"
#include "groups/core/news/notification_manager.h"
#include "groups/core/ui/group_uri_manager.h"
#include "groups/core/ui/response_manager.h"
#include "groups/media/pictures/picture_files.h"
#include "groups/storage/database_manager.h"
#include "groups/sync/receiving/received_record.h"
#include "runtime/db/transaction.h"
#include "runtime/guarded.h"
#include "runtime/io/async_loop.h"

namespace kgx::core {

namespace {

using data::GroupContextMessage;
using data::GroupMessage;
using data::MessageKind;
using database::ChatRecord;

constexpr auto& logName = ChatManager::logName;
constexpr char receiving[] = "::handleIncomingChatMessage: ";
constexpr char placing[] = "::prv_handleIncomingMessage: ";

constexpr std::chrono::seconds sortDelay{10};  // for the rest of a history to come

}  // namespace

// True means that the record is dealt with, even when it was ignored: deletions and refused
// changes end so. A missing group or conversation, a record that can't be parsed and a failed
// write give false.
bool ChatReceiving::handleIncomingChatMessage(const sync::ReceivedRecord& in) {
  YUL_LOG(6) << logName << receiving;
  const auto& record = in.record;
  if (in.isDeletion()) {
    YUL_LOG(3) << logName << receiving
               << "Not processing delete message for groupId: " << in.groupId;
    return true;
  }
  const auto group = core_.db.readGroup(in.groupId);
  if (!group) {
    YUL_LOG(2) << logName << receiving << "Unable to find group with groupId: " << in.groupId;
    return false;
  }
  auto conversation =
      core_.conversations.getOrCreateConversation(record.pinAuthor, in.table, in.groupId);
  if (!conversation) {
    YUL_LOG(2) << logName << receiving << "Unable to find conversation for groupId=" << in.groupId;
    return false;
  }
  // The old row is needed three times: to judge whether the record may replace it, to carry over
  // its hidden mark, and to find the picture that must go afterwards.
  const auto stored = core_.db.getChatRecord(conversation->id(), record.key);
  if (stored && !prv_replaces(in, *stored)) return true;

  auto message = owner_.parseRecord(*conversation, record, in.table.starts_with(tables::contexts),
                                    core_.contacts.getContactURI(in.groupId, record), receiving);
  if (!message) return false;
  ChatRecord row = ChatManager::makeRow(*conversation, record, *message);
  // Whether a message is hidden is known only from the stored row. Without this line, a change by
  // its author would bring a cleared message back.
  row.hidden = stored && stored->hidden;
  Arrival arrival{.isUpdate = stored.has_value()};
  {
    // Once the message is stored, nothing would make good what is missing of the rest.
    yul::db::Transaction transaction(core_.db.database(), true);
    if (!core_.db.writeChatRecord(row, arrival.isUpdate)) {
      YUL_LOG(2) << logName << receiving << "Error saving chatMessage";
      return false;
    }
    prv_takePicture(*conversation, *message);
    // Hidden rows skip all of this: they neither change the summary nor raise an unread mark.
    // prv_noteMessage runs only for a message in order and updates the conversation in place, so
    // the one sent to the UI below already has the new summary.
    arrival.inOrder = !row.hidden && prv_isInOrder(*conversation, *message);
    arrival.isUnread =
        arrival.inOrder && prv_noteMessage(*group, *conversation, row, arrival.isUpdate);
    transaction.commit();
  }
  // Waits for the commit: had the write failed, the old row would still stand and need its
  // picture.
  if (stored) owner_.deleteChatPicture(in.groupId, *stored);
  prv_handleIncomingMessage(in, *group, *conversation, row, std::move(message), arrival);
  return true;
}

// The content of a message replaces the text that stood in for it, whoever passes it on. Otherwise
// only the author changes a message.
bool ChatReceiving::prv_replaces(const sync::ReceivedRecord& in, const ChatRecord& stored) {
  // Content and the text that stands in for it are separate records and may come in either order.
  // Text first: the content replaces it, whatever the times. Content first: the text is dropped.
  // The pointer is null for a record that holds no text.
  const std::string* text = in.record.text();
  if (stored.type != MessageKind::Text) {
    if (text && GroupContextMessage::isAlternateText(*text)) {
      YUL_LOG(6) << logName << receiving << "Context message alternate found";
      return false;
    }
    // Before a recall, old programs are told to drop the content.
    if (text && text->empty()) return false;
  } else if (!text && GroupContextMessage::isAlternateText(stored.message)) {
    return true;
  }
  // An equal time is refused too, so a record that is passed on twice is stored once. With a row
  // stored at 1000, a copy at 1000 is ignored, while a recall at 1002 goes on to the check of its
  // sender.
  if (in.record.time <= stored.time) return false;
  // The author may write under another PIN, which the registration id shows. An unset id is ruled
  // out first, as it could otherwise equal the answer for a sender whose id isn't known.
  if (in.sender == stored.authorPin ||
      (stored.creatorRegistrationId &&
       stored.creatorRegistrationId == core_.db.getRegistrationIdFromPin(in.groupId, in.sender))) {
    return true;
  }
  YUL_LOG(3) << logName << receiving << "Ignoring the change of another's message by " << in.sender;
  return false;
}

// A gallery photo arrives on its own and is only linked here, while a picture message brings its
// bytes along. Failures are logged and not returned, so the message is stored even without its
// picture.
void ChatReceiving::prv_takePicture(const Conversation& conversation, const GroupMessage& message) {
  const std::uint64_t time = message.common.timestamp;
  if (message.getKind() == MessageKind::GalleryPhoto &&
      !prv_handleIncomingPhotoMessage(conversation, time)) {
    YUL_LOG(5) << logName << receiving
               << "Picture for this message hasn't been processed yet, key=" << time;
  }
  const auto* picture = dynamic_cast<const data::GroupPictureMessage*>(&message);
  if (picture && !picture->pictureData.empty() &&
      !core_.pictures.files->writePicture(picture->picturePath, picture->pictureData)) {
    YUL_LOG(2) << logName << receiving << "failed to write picture to file. key="
               << utils::escape(message.common.recordKey);
  }
}

// Ties the gallery's picture of that time to the conversation. False also when it isn't here yet.
bool ChatReceiving::prv_handleIncomingPhotoMessage(const Conversation& conversation,
                                                   std::uint64_t time) {
  constexpr char operation[] = "::prv_handleIncomingPhotoMessage: ";
  constexpr auto& table = tables::pictureConversations;
  const std::uint32_t groupId = conversation.groupId();
  auto& db = core_.db;
  if (!db.tableExists(groupId, table) && !db.createTable(groupId, table)) {
    YUL_LOG(2) << logName << operation << "Failed to create Photos_M table for groupId=" << groupId;
    return false;
  }
  // The photo's time is the key, the conversation's name the value. The link is written before the
  // picture is looked for and stays when there is none yet, so the tie already stands when the
  // picture comes.
  database::Record link(std::to_string(time), conversation.name());
  // A photo message that is stored again finds its link, which is then updated rather than created
  // twice.
  if (!(db.hasRecord(groupId, table, link.key) ? db.updateRecord(groupId, table, link)
                                               : db.createRecord(groupId, table, link))) {
    YUL_LOG(2) << logName << operation
               << "Failed to insert photo message record for group=" << groupId
               << " timestamp=" << time;
    return false;
  }
  database::DatabaseManager::Pictures pictures;
  db.getPictures(groupId, {time}, pictures);
  if (pictures.empty()) {
    YUL_LOG(6) << logName << operation << "Picture not yet received for group=" << groupId
               << " timestamp=" << time;
    return false;
  }
  YUL_LOG(6) << logName << operation << "Picture with groupId=" << groupId << " timestamp=" << time
             << " associated with conversation=" << utils::escape(conversation.name());
  core_.ui.sendList(ListKind::listChange, pictures.front());
  return true;
}

void ChatReceiving::prv_handleIncomingMessage(const sync::ReceivedRecord& in,
                                              const data::Group& group,
                                              const Conversation& conversation,
                                              const ChatRecord& row, ChatManager::Message message,
                                              const Arrival& arrival) {
  YUL_LOG(6) << logName << placing;
  if (row.authorPin != Pin())
    core_.typing.cleanupImtList(conversation.uri(), row.authorPin, !arrival.inOrder);
  core_.emitter.conversationEvent(metrics::Emitter::Event::ChatMessage, row.authorPin.text(),
                                  group.id(), group.isProtected(), group.displayName(),
                                  conversation.name(), row.key, row.message);
  // A hidden row takes neither branch: nothing is shown, and no resort is asked for.
  if (arrival.inOrder) {
    core_.uris.add({in.messageId, "conversationUri", conversation.uri()});
    // The message is given away here; what follows may use only the row and the conversation.
    prv_showMessage(conversation, std::move(message), arrival.isUpdate);
    if (arrival.isUnread) core_.ui.sendList(ListKind::listChange, group);
    core_.conversations.sendConversation(conversation);
  } else if (!row.hidden) {
    prv_showLater(conversation, row.time);
  }
}

// A state change is in order whatever its time, so it is shown without waiting for the timer.
// Others must be no older than the user's joining and the latest chat: with that at 1000, a
// message at 1000 is in order and one at 999 is not. As equal times pass, a row that is itself the
// latest doesn't stand in its own way.
bool ChatReceiving::prv_isInOrder(const Conversation& conversation, const GroupMessage& message) {
  const std::uint64_t time = message.common.timestamp;
  return message.getKind() == MessageKind::StateChange ||
         (time >= core_.db.getSelfJoinTimeForGroup(conversation.groupId()) &&
          time >= core_.db.getLatestChatTime(conversation.id(), core_.profile.pin));
}

void ChatReceiving::prv_showMessage(const Conversation& conversation, ChatManager::Message message,
                                    bool isUpdate) {
  core_.ui.sendList(isUpdate ? ListKind::listChange : ListKind::listAdd, *message,
                    conversation.uri());
  if (!isUpdate) return;
  // A changed message is sent a second time with its place, if it has one. This must come last,
  // since it moves the message.
  if (const auto orderId = core_.db.getChatOrderId(conversation.id(), message->common.recordKey)) {
    message->common.orderId = orderId;
    core_.ui.sendList(ListKind::listChange,
                      data::GroupChat{std::move(message), conversation.tag()});
  }
}

// The summary, the next expiry and the unread mark follow it. Answers whether that was raised.
bool ChatReceiving::prv_noteMessage(const data::Group& group, Conversation& conversation,
                                    const ChatRecord& row, bool isUpdate) {
  if (isUpdate) {  // of any message, not only the latest
    core_.conversations.loadLatestMsg(conversation);
  } else {
    conversation.setLatestMessage(row.message, row.time + 1000, row.key);
    conversation.refreshMessageCount();
  }
  // The first message sets the next expiry in any case. Later ones do so only if they expire
  // sooner: with the next at 5000, an expiry of 4000 updates it and 6000 doesn't. A message
  // without an expiry counts as forever.
  const bool isFirst = conversation.row().availableMessageCount == 1 &&
                       core_.db.getChatRecordCount(conversation.id()) == 1;
  if (isFirst || row.expiry.value_or(forever) < conversation.getNextExpiry())
    core_.conversations.expiry->updateNextExpiry(conversation);
  core_.conversations.saveConversationData(conversation);
  return core_.notifications.addConversationSplat(group, conversation, row.time);
}

void ChatReceiving::prv_showLater(const Conversation& conversation, std::uint64_t time) {
  // Marked each time, even if the conversation is already waiting, as this message may lie further
  // back than the one before.
  owner_.ordering->markForResort(conversation, time);
  std::string uri = conversation.uri();
  if (std::ranges::count(staleConversations_, uri)) return;
  YUL_LOG(7) << logName << placing << uri << " needs to be resorted";
  // The delay runs from the first stale conversation, and later ones join it: messages out of
  // order after 0, 3 and 9 seconds lead to one refresh at about 10.
  if (staleConversations_.empty()) {
    YUL_LOG(7) << logName << placing << "schedule next listAll to reorder chats";
    core_.loop.schedule([this] { prv_refreshStaleConversations(); }, "ChatManager_sortChats",
                        sortDelay);
  }
  staleConversations_.push_back(std::move(uri));
}

void ChatReceiving::prv_refreshStaleConversations() {
  constexpr char operation[] = "::prv_refreshStaleConversations: ";
  for (; !staleConversations_.empty(); staleConversations_.pop_back()) {
    const std::string& uri = staleConversations_.back();
    YUL_LOG(7) << logName << operation << " refresh conversation " << uri;
    // Each conversation is guarded by itself, so that a failure in one doesn't keep the list from
    // being emptied. Entries left behind would stop any new timer from being scheduled.
    yul::guarded(logName, [&] {
      // Loaded afresh by its URI, since it may have changed or gone during the delay.
      if (const auto conversation = core_.conversations.getConversation(uri))
        return owner_.ordering->sendGroupMessageListAll(*conversation);
      YUL_LOG(2) << logName << operation << "can't load conversation";
    });
  }
}

}  // namespace kgx::core
