/*
 * Shares a picture in stages: files first, then database records and the sync to members, then the
 * user interface, and last the upload of the full size. One PictureId, made at the start, ties
 * these together, as its key names the records and its timestamp the files and the comment table.
 * A picture can also become a chat message, which is built beforehand and stored in the same
 * transaction as the comment table. The upload's progress comes back later through
 * corvinaImageCreated and uploadSucceeded, which have just the id to go by.
 */
#include "groups/media/pictures/picture_sharing.h"

#include "groups/common/files.h"
#include "groups/common/profile.h"
#include "groups/common/record_names.h"
#include "groups/common/text.h"
#include "groups/core/chat/chat_manager.h"
#include "groups/core/conversations/conversation_manager.h"
#include "groups/core/messages/message_kinds.h"
#include "groups/media/pictures/gallery.h"
#include "groups/media/pictures/picture_deletion.h"
#include "groups/media/pictures/picture_files.h"
#include "groups/media/transfers/image_helper.h"
#include "groups/media/transfers/persisted_picture_transfer_manager.h"
#include "groups/storage/database_manager.h"
#include "groups/sync/sending/group_sync_sender.h"
#include "runtime/db/transaction.h"
#include "runtime/log/log.h"

namespace kgx::core {

namespace {

namespace file = utils::file;
using data::GroupPicture;
using data::PictureId;
using data::PictureStatus;
using database::Record;

constexpr auto& logName = PictureManager::logName;
constexpr char sharing[] = "::sharePicture: ";
constexpr char storing[] = "::prv_addPictureToDatabase: ";
constexpr std::size_t longestCaption = 256;  // bytes, in its record

}  // namespace

// The picture as a message.
struct PictureSharing::Chat {
  data::GroupConversation conversation;
  // Owned here until prv_showChat moves it out, so a Chat can be shown only once.
  std::unique_ptr<data::GroupMessage> message;
};

// A failure is reported through the returned status alone; the answer to the request is sent
// inside prv_savePictureUpdateUi once the records are stored.
PictureStatus PictureSharing::sharePicture(const data::Group& group, const Share& share,
                                           const protocol::Request& request) {
  const std::uint64_t begun = utils::nowMs();
  // The id starts as the current time in milliseconds and moves on until its key is free in the
  // group's picture table. If 5000 and 5001 are taken, the picture gets 5002.
  PictureId id{group.id(), begun};
  while (core_.db.hasRecord(id.groupId, tables::pictures, id.key())) ++id.timestamp;
  // The files come before the clearing of old pictures, so a source that can't be scaled costs the
  // gallery nothing.
  if (const auto status = prv_makeFiles(id, share); status != PictureStatus::Succeeded)
    return status;

  // One less than the limit makes room for the new picture: 79 may stay, and this one makes 80.
  owner_.deletion->deleteOldPicturesIfAtLimit(group, false, PictureDeletion::pictureLimit - 1);
  auto picture = prv_savePictureUpdateUi(group, id, share, request);
  if (!picture) {
    // Without records nothing would refer to these files, so they go again.
    owner_.files->deletePictureFiles(id);
    YUL_LOG(2) << logName << sharing << "could save pictures or update UI";
    return PictureStatus::FailedFileAccessError;
  }
  // The saved picture holds the shortened caption, so the whole one is put back, after the records
  // and the list have used theirs.
  picture->caption = share.caption;  // the analytics get all of it
  owner_.gallery->report(metrics::Emitter::Event::PictureShare, core_.profile.pin, group, *picture);
  // The path is set in prv_savePictureUpdateUi for every picture it returns, so it can be
  // dereferenced here.
  core_.transfers.uploadGroupPicture(id, *picture->picturePathFullsize, share.source);
  YUL_LOG(6) << logName << sharing << "duration=" << utils::nowMs() - begun;
  return PictureStatus::Succeeded;
}

// Until the upload begins, the picture's file is a copy of its thumbnail.
PictureStatus PictureSharing::prv_makeFiles(PictureId id, const Share& share) {
  // Both files go into this folder, so it has to be ready before the thumbnail is made.
  if (!core_.transfers.preparePictureDirectory(id.groupId)) {
    YUL_LOG(2) << logName << sharing << "could not create picture names";
    return PictureStatus::FailedResizeError;
  }
  const auto [full, thumbnail] = owner_.files->getPicturePaths(id);
  const auto status =
      owner_.files->createThumbnailPicture(share.source, share.smallerCopy, thumbnail);
  if (status != PictureStatus::Succeeded) {
    YUL_LOG(2) << logName << sharing << "could not create thumbnail";
    return status;
  }
  // This gives the picture a full-size file from the start, so the path that the list is about to
  // receive leads to an image.
  const bool copied = file::copy_file(thumbnail, full);
  if (copied && file::change_permissions(full, core_.imageHelper.options.fileMode)) return status;
  // Reached when the copy or its permissions failed. Removing both files leaves no half-made
  // picture behind.
  owner_.files->deletePictureFiles(id);
  YUL_LOG(2) << logName << sharing
             << (copied ? "could not fix file permissions" : "could not copy thumbnail");
  return PictureStatus::FailedFileAccessError;
}

// Nothing reaches the user interface until the database part has succeeded; an empty result means
// the request is still unanswered. After that the order is the answer, the gallery's list, and
// then the chat if there is one.
std::optional<GroupPicture> PictureSharing::prv_savePictureUpdateUi(
    const data::Group& group, PictureId id, const Share& share, const protocol::Request& request) {
  const auto paths = owner_.files->getPicturePaths(id);
  GroupPicture picture{.db = &core_.db,
                       .groupId = id.groupId,
                       .timestamp = id.timestamp,
                       .groupContactUri = core_.profile.uri,
                       .caption = share.caption,
                       .conversation = share.conversation,
                       .picturePathThumbnail = paths.thumbnail,
                       .picturePathFullsize = paths.picture};
  // Only the picture's own caption is cut, to 256 bytes. The chat message made next is handed
  // share.caption whole.
  utils::truncateUtf8(picture.caption, longestCaption);
  const auto chat = prv_makeChat(group, id, share);
  if (!prv_addPictureToDatabase(group, picture, chat.get())) {
    YUL_LOG(2) << logName << "::prv_savePictureUpdateUi: Failed to add a picture to the database";
    return {};
  }
  core_.ui.sendCustom(data::GroupPictureShareResponse{PictureStatus::Succeeded}, request);
  owner_.gallery->sendPicture(ListKind::listAdd, picture, request);
  if (chat) prv_showChat(*chat);
  return picture;
}

// Empty when no expiry is set in the profile or the group is not protected. Timestamps are in
// milliseconds and the setting in seconds: a picture of 1000000 with 60 seconds expires at
// 1060000. Widening before the multiplication keeps the product in 64 bits.
std::optional<std::uint64_t> PictureSharing::prv_expiry(const data::Group& group,
                                                        PictureId id) const {
  const auto& seconds = core_.profile.protectedMessageExpiry;
  if (!seconds || !group.isProtected()) return {};
  return id.timestamp + std::uint64_t{*seconds} * 1000;
}

// Null is no error for the caller: the picture is then shared without a chat message. That happens
// if the conversation or the alternate text is absent, and also if the conversation can't be
// found.
std::unique_ptr<PictureSharing::Chat> PictureSharing::prv_makeChat(const data::Group& group,
                                                                   PictureId id,
                                                                   const Share& share) {
  if (!share.conversation || !share.alternateText) return nullptr;
  auto conversation = core_.conversations.getConversation(id.groupId, *share.conversation);
  if (!conversation) {
    YUL_LOG(2) << logName << "::prv_savePictureUpdateUi: Couldn't find conversation for groupId="
               << id.groupId;
    return nullptr;
  }
  // The message shares the picture's timestamp, and its key adds the user's pin. Here 0 stands for
  // no expiry, whereas the picture's records leave theirs empty.
  auto message = std::make_unique<data::GroupGalleryPhotoMessage>(
      data::GroupMessage::Common{.recordKey = keys::message(id.timestamp, core_.profile.pin),
                                 .timestamp = id.timestamp,
                                 .text = *share.alternateText + owner_.options.updateNotice,
                                 .incoming = false,
                                 .authorPin = core_.profile.pin,
                                 .senderUri = core_.profile.uri,
                                 .expiry = prv_expiry(group, id).value_or(0)},
      id.groupId, share.caption);
  return std::make_unique<Chat>(Chat{std::move(*conversation), std::move(message)});
}

// The caption goes last: with it the members show the picture, and know by then where it belongs.
bool PictureSharing::prv_addPictureToDatabase(const data::Group& group, const GroupPicture& picture,
                                              Chat* chat) try {
  const PictureId id = picture.id();
  std::string bytes;
  // Read before the transaction opens, so an unreadable thumbnail ends the call with the database
  // untouched.
  if (!file::readFromFile(picture.picturePathThumbnail, bytes)) return false;
  // Image and caption are two records in different tables under one key, and they expire together.
  Record image = Record::ofBytes(id.key(), std::move(bytes)), caption(id.key(), picture.caption);
  image.expiry = caption.expiry = prv_expiry(group, id);

  // Covers the comment table and the chat's records. The early returns below leave it uncommitted.
  yul::db::Transaction transaction(core_.db.database());
  // Each picture has a comment table of its own, named after its timestamp.
  if (!core_.db.createTable(id.groupId, tables::commentsOf(id.timestamp))) {
    YUL_LOG(2) << logName << storing
               << "Failed to create picture comment table for groupId=" << id.groupId;
    return false;
  }
  if (chat && !prv_addChatToDatabase(id, *chat)) return false;
  // Committed before the queue is made, so syncing to the members lies outside this transaction.
  transaction.commit();

  auto queue = core_.syncSender.createSyncQueue(group);
  queue.add(tables::pictures, std::move(image));
  if (chat) {
    queue.add(tables::contextsOf(chat->conversation.name()), chat->message->toRecord(),
              sync::OpType::Send);
  }
  queue.add(tables::pictureCaptions, std::move(caption));
  queue.addAllMembers();
  queue.process();

  // Comes after the queue was processed: if that throws, the conversation is not told of a sent
  // message.
  if (chat) core_.conversations.noteSentMessage(chat->conversation, *chat->message);
  YUL_LOG(6) << logName << storing << "Added picture for " << group
             << ", timeStamp=" << id.timestamp << " and caption=" << picture.caption.size()
             << " bytes";
  // Exceptions end in the handlers below as false, which makes sharePicture remove the files. A
  // sync exception is not logged here.
  return true;
} catch (const sync::exception&) {
  return false;
} catch (const yul::db::db_error& error) {
  YUL_LOG(2) << logName << storing
             << "Failed to create picture tables or records for groupId=" << group.id() << ": "
             << error.what();
  return false;
}

// Runs inside the transaction of prv_addPictureToDatabase and does not commit by itself; on false
// the caller returns without committing.
bool PictureSharing::prv_addChatToDatabase(PictureId id, const Chat& chat) {
  YUL_LOG(6) << logName << storing << "Adding context record for groupId=" << id.groupId;
  auto& db = core_.db;
  const std::uint32_t conversation = chat.conversation.id();
  db.sortUnsortedChatMessages(conversation);
  if (!db.writeChatRecord(chat.message->toChatRecord(conversation, core_.profile.registrationId),
                          false))
    return false;
  db.sortUnsortedChatMessages(conversation);

  // The table is made when a group's first chat picture needs it; later ones find it there.
  if (!db.tableExists(id.groupId, tables::pictureConversations) &&
      !db.createTable(id.groupId, tables::pictureConversations)) {
    YUL_LOG(2) << logName << storing
               << "Failed to create Photos_M table for groupId=" << id.groupId;
    return false;
  }
  // Maps the picture's key to the conversation's name, which links the gallery entry to its chat.
  if (db.createRecord(id.groupId, tables::pictureConversations,
                      Record(id.key(), chat.conversation.name()))) {
    return true;
  }
  YUL_LOG(2) << logName << storing << "Failed to create message record for groupId=" << id.groupId;
  return false;
}

void PictureSharing::prv_showChat(Chat& chat) {
  const auto& conversation = chat.conversation;
  // Has to precede the second list, which moves the message away.
  if (core_.chats.showChatMessage)
    core_.ui.sendList(ListKind::listAdd, *chat.message, conversation.uri());
  // The order id comes from the stored chat record, so this works only after
  // prv_addChatToDatabase, and it must be set before the message is moved.
  chat.message->common.orderId = core_.db.getLatestChatRecordId(conversation.id(), false, false);
  core_.ui.sendList(ListKind::listAdd, data::GroupChat{std::move(chat.message), conversation.tag()},
                    conversation.uri());
}

// The picture is read afresh, since only its id is known by now. If its record is gone, this is
// logged and the user interface hears nothing.
void PictureSharing::corvinaImageCreated(PictureId id) {
  auto picture = owner_.gallery->getGroupPicture(id);
  if (!picture) {
    YUL_LOG(2) << logName << "::corvinaImageCreated: unable to find picture record";
    return;
  }
  // Set on this loaded copy, which goes out as a change to an entry already in the list.
  picture->refreshed = true;
  owner_.gallery->sendPicture(ListKind::listChange, *picture);
}

// Stores the file id under the picture's key and sends it to all members, which connects the
// thumbnail they have with the uploaded file.
bool PictureSharing::uploadSucceeded(PictureId id, const std::string& fileId) {
  YUL_LOG(7) << logName << "::uploadSucceeded: share Corvina record with group fileId=" << fileId;
  if (!core_.syncSender.processRecord(id.groupId, tables::pictureFiles, {id.key(), fileId},
                                      sync::OpType::Update,
                                      sync::GroupSyncSender::To::AllMembers)) {
    YUL_LOG(2) << logName << "::uploadSucceeded: Failed to add saved group picture cloudId "
               << fileId;
    return false;
  }
  return true;
}

}  // namespace kgx::core
