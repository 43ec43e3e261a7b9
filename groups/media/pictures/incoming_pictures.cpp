/*
 * Takes received records of pictures, captions, file ids and comments and turns them into list
 * entries, notifications, news and analytics events. A picture is shown once its thumbnail and
 * caption records are both here; its full-size file comes by a separate download that ends in
 * downloadSucceeded. What dates from before the user joined goes into resendList_ instead, and a
 * single timer later sends it as whole lists. The records must be in the database before the
 * handlers run, because each looks there for what belongs to its own record.
 */
#include "groups/media/pictures/incoming_pictures.h"

#include <algorithm>
#include <set>

#include "groups/common/files.h"
#include "groups/common/record_names.h"
#include "groups/common/text.h"
#include "groups/core/contacts/contact_manager.h"
#include "groups/core/conversations/conversation_manager.h"
#include "groups/core/news/group_update_manager.h"
#include "groups/core/news/notification_manager.h"
#include "groups/core/ui/group_uri_manager.h"
#include "groups/core/ui/removed_element.h"
#include "groups/media/pictures/gallery.h"
#include "groups/media/pictures/picture_comments.h"
#include "groups/media/pictures/picture_deletion.h"
#include "groups/media/pictures/picture_files.h"
#include "groups/media/transfers/persisted_picture_transfer_manager.h"
#include "groups/storage/database_manager.h"
#include "groups/sync/receiving/received_record.h"
#include "runtime/io/async_loop.h"
#include "runtime/log/log.h"

namespace kgx::core {

namespace {

using data::GroupPicture;
using data::GroupUpdateType;
using data::PictureId;
using sync::ReceivedRecord;
using sync::RecordOperation;
using Event = metrics::Emitter::Event;

constexpr auto& logName = PictureManager::logName;
constexpr char onPicture[] = "::handleIncomingPicture: ";
constexpr char onComment[] = "::handleIncomingPictureComment ";

// A time of 0 stands for a key that names no picture, so callers need to test only the optional.
std::optional<PictureId> pictureNamed(std::uint32_t groupId, std::string_view key) {
  const PictureId id{groupId, PictureId::timeOf(key)};
  return id.timestamp ? std::optional(id) : std::nullopt;
}

// Time and pin come from the record, the contact URI from whoever posted the picture. For a
// comment these are two different people, so prv_handleComment puts the commenter's URI in
// afterwards.
data::GroupUpdateItem updateOf(GroupUpdateType::type type, const ReceivedRecord& in,
                               const GroupPicture& picture) {
  return {.groupId = in.groupId,
          .timestamp = in.record.time,
          .updateType = type,
          .contactUri = picture.groupContactUri.text(),
          .contactPin = in.record.pinCreator,
          .pictureUri = picture.getUri(),
          .name = picture.caption};
}

}  // namespace

// The scheduled task holds a bare pointer to this object and must not run after it is gone.
IncomingPictures::~IncomingPictures() {
  if (refreshTimer_) refreshTimer_->cancel();
}

void IncomingPictures::handleIncomingPicture(const ReceivedRecord& in) {
  const auto group = core_.db.readGroup(in.groupId);
  if (!group) {
    YUL_LOG(3) << logName << onPicture << "cannot get group with id=" << in.groupId;
    return;
  }
  const auto id = pictureNamed(in.groupId, in.record.key);
  // A record whose key names no picture can never become part of one, so it is removed from the
  // database. With a good key but another table the record stays.
  if (!id || (in.table != tables::pictures && in.table != tables::pictureCaptions)) {
    YUL_LOG(2) << logName << onPicture << "bad table name or key";
    if (!id) core_.db.deleteRecord(in.groupId, in.table, in.record.key);
    return;
  }
  YUL_LOG(6) << logName << onPicture << "Received photo record for group=" << in.groupId
             << " table=" << in.table << " timestamp=" << id->timestamp
             << " op=" << static_cast<int>(in.operation);
  // Deleting a picture removes records from several tables. Only the thumbnail's counts here, so
  // that one deletion is carried out once; a deleted caption alone does nothing.
  if (in.operation == RecordOperation::Deleted) {
    if (in.table == tables::pictures) owner_.deletion->handleIncomingDeletion(*id);
    return;
  }
  // Old pictures make room on this device only. This runs for a new caption as well as a new
  // thumbnail, before it is known whether the picture is complete.
  const bool isNew = in.operation == RecordOperation::Created;
  if (isNew)
    owner_.deletion->deleteOldPicturesIfAtLimit(*group, true, PictureDeletion::pictureLimit);

  const auto picture = prv_joinHalves(in, *id);
  // The file id may have come before the thumbnail, and handleIncomingPhotosORecordMessage fetched
  // nothing then. It is picked up here, ahead of the return below, so that the download doesn't
  // wait for the caption.
  if (isNew && in.table == tables::pictures) {
    if (const auto file = core_.db.getRecord(in.groupId, tables::pictureFiles, id->key()))
      prv_download(*id, *file);
  }
  if (!picture) return;
  owner_.gallery->report(Event::PictureShare, in.record.pinCreator, *group, *picture);
  // The picture's own time is compared, not the record's: with a join at 5000, a picture of 3000
  // is put off even if its caption was changed at 6000.
  if (id->timestamp < core_.db.getSelfJoinTimeForGroup(in.groupId)) {
    prv_remember({*id, true});
  } else {
    prv_announcePicture(in, *group, *picture);
  }
  if (isNew) owner_.gallery->clearDeletePictureFromMessageAppInvokedFlag(*group);
  YUL_LOG(6) << logName << onPicture << "Processed photo record for group=" << in.groupId
             << " table=" << in.table << " timestamp=" << id->timestamp;
}

// The picture, if both records are here now. The thumbnail's brings the files.
std::optional<GroupPicture> IncomingPictures::prv_joinHalves(const ReceivedRecord& in,
                                                             PictureId id) {
  constexpr char noData[] = "::handleIncomingPicture: Picture record has no image data";
  const bool isImage = in.table == tables::pictures;
  // The caption may be missing here, so that a thumbnail that comes first still gets its files
  // restored. For a caption record the files are left alone.
  auto picture = owner_.gallery->getGroupPicture(id, true);
  if (!picture || (isImage && !owner_.files->restoreFiles(*picture, noData))) return {};
  // The lookup above accepts a picture without a caption, so both tables are asked. The first half
  // to arrive ends here with nothing; the second finds both and gets the picture.
  for (const char* half : {tables::pictures, tables::pictureCaptions}) {
    if (core_.db.hasRecord(id.groupId, half, id.key())) continue;
    YUL_LOG(6) << logName << onPicture << half << " record not yet received";
    return {};
  }
  return picture;
}

void IncomingPictures::prv_announcePicture(const ReceivedRecord& in, const data::Group& group,
                                           const GroupPicture& picture) {
  // Called for a complete picture from the user's time in the group. A new one is added to the
  // list; a later change replaces its entry and makes news of the caption.
  core_.uris.add({in.messageId, "pictureUri", picture.getUri()});
  // One that is in a chat is unread there.
  const bool inChat = picture.conversation &&
                      core_.conversations.getConversation(group.id(), *picture.conversation);
  if (!inChat) core_.notifications.addPictureSplat(group, picture, picture.timestamp);

  const bool isNew = in.operation == RecordOperation::Created;
  owner_.gallery->sendPicture(isNew ? ListKind::listAdd : ListKind::listChange, picture);
  // Comments that came before the picture was complete were stored but not shown, as
  // prv_handleComment needs the picture. This list brings them.
  if (isNew) owner_.comments->sendPictureCommentListAll(picture.id());
  // A new picture in a chat makes no news of its own. A change goes on, in a chat or not.
  if (isNew && inChat) return;

  auto update = updateOf(
      isNew ? GroupUpdateType::PicturePost : GroupUpdateType::PictureCaptionChange, in, picture);
  // The news bears the time of the half it is about, whichever half came last. If a new picture's
  // thumbnail record has time 100 and its caption, arriving second, has 120, the news says 100.
  const char* half = isNew ? tables::pictures : tables::pictureCaptions;
  if (const auto record = core_.db.getRecord(group.id(), half, in.record.key))
    update.timestamp = record->time;
  if (!isNew) update.messageId = in.record.key;
  core_.updates.sendUpdate(std::move(update));
}

// False means that the record is unusable. True says only that it was understood, also when there
// was no thumbnail record and so no download.
bool IncomingPictures::handleIncomingPhotosORecordMessage(const ReceivedRecord& in) {
  constexpr char here[] = "::handleIncomingPhotosORecordMessage: ";
  const auto id = pictureNamed(in.groupId, in.record.key);
  if (!id || !in.record.text() || in.table != tables::pictureFiles) {
    YUL_LOG(2) << logName << here << "Failed to retrieve fileId for groupId=" << in.groupId;
    return false;
  }
  // One that was deleted from this device isn't fetched. One that is still to come brings its file.
  if (core_.db.hasRecord(in.groupId, tables::pictures, id->key())) prv_download(*id, in.record);
  return true;
}

void IncomingPictures::prv_download(PictureId id, const database::Record& file) {
  YUL_LOG(7) << logName << "::handleIncomingPhotosORecordMessage: "
             << "starting download for " << id.timestamp;
  // The record's text is the id that the file store knows the file by; without text nothing is
  // fetched.
  if (file.text())
    core_.transfers.downloadGroupPicture(id, owner_.files->getPicturePaths(id).picture,
                                         *file.text());
}

// The picture needs its caption by now, or nothing is shown. If it is still due for a resend, it
// waits for that instead of being sent twice.
void IncomingPictures::downloadSucceeded(PictureId id) {
  constexpr char here[] = "::downloadSucceeded: ";
  auto picture = owner_.gallery->getGroupPicture(id);
  if (!picture) {
    YUL_LOG(2) << logName << here << "unable to find picture record";
    return;
  }
  const auto paths = owner_.files->getPicturePaths(id);
  // A thumbnail that is already there is kept. Failing to make one is only logged, since the
  // full-size file can be shown all the same.
  if (!utils::file::exists(paths.thumbnail) &&
      owner_.files->createThumbnailOfMember(paths) != data::PictureStatus::Succeeded) {
    YUL_LOG(2) << logName << here << "could not make thumbnail picture";
  }
  // Raising the flag widens the entry from comments alone to the whole picture list of the group,
  // which will then include this picture.
  if (ResendEntry* waiting = prv_findResendEntry(id)) {
    waiting->resendPictures = true;
    YUL_LOG(6) << logName << here << "picture scheduled for resend groupId=" << id.groupId
               << " key=" << id.timestamp;
    return;
  }
  picture->refreshed = true;
  owner_.gallery->sendPicture(ListKind::listChange, *picture);
}

void IncomingPictures::handleIncomingPictureComment(const ReceivedRecord& in) {
  YUL_LOG(6) << logName << onComment << "groupId=" << in.groupId
             << " tableName=" << utils::escape(in.table) << " record=" << in.record
             << " opType=" << static_cast<int>(in.operation);
  // The table's name says which picture is meant: what follows the prefix is read as the picture's
  // key. The record's own key names the comment.
  constexpr std::string_view prefix = tables::pictureComments;
  const auto id = in.table.starts_with(prefix)
                      ? pictureNamed(in.groupId, in.table.substr(prefix.size()))
                      : std::nullopt;
  if (!id) {
    YUL_LOG(2) << logName << onComment << "bad PHOTOS:K table name";
    return;
  }
  const auto group = core_.db.readGroup(in.groupId);
  if (!group) {
    YUL_LOG(2) << logName << onComment << "cannot get group " << in.groupId;
    return;
  }
  // Only a comment that stays needs its picture and author. For a deleted one, the record's key
  // and the picture's URI are enough to take it off the screen.
  if (in.operation != RecordOperation::Deleted) return prv_handleComment(in, *group, *id);

  core_.notifications.removePictureCommentSplat(*group, id->uri());
  core_.ui.sendList(ListKind::listRemove,
                    data::RemovedElement<data::GroupPictureComment>{"messageId", in.record.key},
                    id->uri());
}

void IncomingPictures::prv_handleComment(const ReceivedRecord& in, const data::Group& group,
                                         PictureId id) {
  // The comment must parse, its picture must have a caption and its creator's pin must not be the
  // empty one. If several fail, the log names the first in that order.
  const auto comment = data::GroupPictureComment::fromRecord(
      core_.contacts.getContactURI(in.groupId, in.record), in.record);
  const auto picture = owner_.gallery->getGroupPicture(id);
  if (!comment || !picture || in.record.pinCreator == Pin()) {
    YUL_LOG(2) << logName << onComment
               << (!comment   ? "cannot get GroupPictureComment"
                   : !picture ? "cannot get picture " + id.uri()
                              : "invalid pin");
    return;
  }

  // Here the time of the comment counts, not the picture's. With a join at 5000, a comment of 6000
  // on a picture of 3000 is shown at once.
  if (in.record.time < core_.db.getSelfJoinTimeForGroup(in.groupId)) {
    YUL_LOG(7) << logName << onComment
               << "require resend picture comment for groupId=" << in.groupId
               << ", with key=" << in.record.time;
    // False asks for this picture and its comments alone, not for the group's whole list.
    prv_remember({id, false});
  } else {
    core_.uris.add({in.messageId, "pictureUri", id.uri()});
    core_.notifications.addPictureCommentSplat(group, *picture, comment->timestamp);
    core_.ui.sendList(ListKind::listAdd, *comment, id.uri());
    // The picture's own entry is sent again too, as well as the new comment.
    owner_.gallery->sendPicture(ListKind::listChange, *picture);
    auto update = updateOf(GroupUpdateType::PictureCommentPost, in, *picture);
    update.contactUri = comment->senderUri.text();
    update.messageId = comment->id;
    core_.updates.sendUpdate(std::move(update));
  }
  // Analytics hear of it at once, also when showing it is put off.
  owner_.gallery->report(Event::PictureComment, in.record.pinCreator, group, *picture, &*comment);
  owner_.gallery->clearDeletePictureFromMessageAppInvokedFlag(group);
}

// The list holds at most one entry for a picture, because prv_remember looks here first. The
// pointer is good only until the list next changes, so use it at once.
IncomingPictures::ResendEntry* IncomingPictures::prv_findResendEntry(PictureId id) {
  const auto found = std::ranges::find(resendList_, id, &ResendEntry::id);
  return found == resendList_.end() ? nullptr : &*found;
}

// The first entry decides how long all wait.
void IncomingPictures::prv_remember(const ResendEntry& entry) {
  const bool pictures = entry.resendPictures;
  const char* here = pictures ? onPicture : onComment;
  const std::uint32_t groupId = entry.id.groupId;
  if (ResendEntry* found = prv_findResendEntry(entry.id)) {
    // The flag is only ever raised: a comment that follows does not take back the wish for the
    // whole list.
    if (!pictures) return;
    found->resendPictures = true;
    YUL_LOG(6) << logName << here
               << "set resend picture flag in existing schedule for groupId=" << groupId
               << ", with key=" << found->id.timestamp;
    return;
  }
  YUL_LOG(pictures ? 7 : 6) << logName << here << "schedule resend picture"
                            << (pictures ? "" : " comments") << " for groupId=" << groupId
                            << ", with key=" << entry.id.timestamp;
  resendList_.push_back(entry);
  // A running timer is not restarted. If a comment starts it, all is shown after 5 seconds, even a
  // picture remembered at second 3; if a picture does, after 30.
  if (refreshTimer_) return;
  YUL_LOG(6) << logName << here << "initialize resend picture" << (pictures ? "" : " comment")
             << " scheduler for groupId=" << groupId;
  refreshTimer_ = core_.loop.schedule(
      [this] { yul::guarded(logName, [this] { prv_refreshStalePictures(); }); },
      pictures ? "PictureManager_resendPictures" : "PictureManager_resendPictureComments",
      std::chrono::seconds(pictures ? 30 : 5));
}

void IncomingPictures::prv_refreshStalePictures() {
  constexpr char here[] = "::prv_refreshStalePictures: ";
  // Timer and list are cleared before anything is sent, so that an entry remembered from now on
  // starts a timer of its own.
  refreshTimer_.reset();
  auto entries = std::exchange(resendList_, {});

  // Each group's list goes out once, however many of its pictures wait: insert reports false for a
  // group already in the set. This loop must finish before the next, which relies on the set being
  // complete.
  std::set<std::uint32_t> listed;
  for (const auto& [id, resendPictures] : entries) {
    if (!resendPictures || !listed.insert(id.groupId).second) continue;
    YUL_LOG(7) << logName << here << "resend pictures for groupId=" << id.groupId;
    owner_.gallery->sendPictureListAll(id.groupId);
  }
  // The step of the loop drops the last entry, also after a continue, so the loop comes to its
  // end. The id is copied because its entry goes.
  for (; !entries.empty(); entries.pop_back()) {
    const PictureId id = entries.back().id;
    YUL_LOG(7) << logName << here << "resend picture comments for groupId=" << id.groupId
               << ", and key " << id.timestamp;
    if (core_.db.getTableSize(id.groupId, tables::commentsOf(id.timestamp)))
      owner_.comments->sendPictureCommentListAll(id);
    // A group whose whole list was just sent has this picture in it. For the others the single
    // entry is refreshed.
    if (listed.contains(id.groupId)) continue;
    if (const auto picture = owner_.gallery->getGroupPicture(id))
      owner_.gallery->sendPicture(ListKind::listChange, *picture);
  }
}

}  // namespace kgx::core
