/*
 * Deletes pictures on request, on a member's word, after a recalled message or when a group holds
 * too many. Most ways lead through prv_handleDeletePictureRequest, which decides whether the
 * deletion is allowed; the recall goes straight to prv_deletePicture. That one takes away
 * comments, records, transfers and files in turn, then tells the analytics and the user interface.
 * The flag localOnly goes along all the way and keeps the deletion from the other members.
 */
#include "groups/media/pictures/picture_deletion.h"

#include "groups/common/profile.h"
#include "groups/core/contacts/contact_manager.h"
#include "groups/core/news/notification_manager.h"
#include "groups/core/ui/removed_element.h"
#include "groups/media/pictures/gallery.h"
#include "groups/media/pictures/picture_comments.h"
#include "groups/media/pictures/picture_files.h"
#include "groups/media/transfers/persisted_picture_transfer_manager.h"
#include "groups/storage/database_manager.h"
#include "groups/sync/sending/group_sync_sender.h"
#include "runtime/log/log.h"

namespace kgx::core {

namespace {

using data::GroupPicture;
using protocol::Request;

constexpr auto& logName = PictureManager::logName;

}  // namespace

// This is not forced, so for all members the rights are checked; the result is false if they don't
// suffice.
bool PictureDeletion::handleDeletePictureRequest(const std::string& uri, bool localOnly,
                                                 const Request& request) {
  if (const auto picture = owner_.gallery->getGroupPicture(uri))
    return prv_handleDeletePictureRequest(*picture, localOnly, request, false);
  YUL_LOG(2) << logName << "::handleDeletePictureRequest: unable to find pictureUri=" << uri;
  return false;
}

bool PictureDeletion::cleanupPicturePostMessageRecall(const std::string& uri, bool isRecalled,
                                                      const Request& request) {
  constexpr char here[] = "::cleanupPicturePostMessageRecall: ";
  const auto picture = owner_.gallery->getGroupPicture(uri);
  if (!picture) {
    YUL_LOG(2) << logName << here << "unable to find pictureUri=" << uri;
    return false;
  }
  const auto group = core_.db.readGroup(picture->groupId);
  if (!group) {
    YUL_LOG(2) << logName << here << "Failed to find the group to download the picture to.";
    return false;
  }
  // The deletion below is local, and a local one leaves uploads running. For a recalled message
  // they must be stopped here.
  if (isRecalled) core_.transfers.cancelTransfers(picture->id());
  // The user counts as the author in the report, and no rights are checked, as the deletion stays
  // on this device.
  prv_deletePicture(*group, *picture, core_.profile.pin, true, request);
  return true;
}

// The deletion of its caption has come before.
void PictureDeletion::handleIncomingDeletion(data::PictureId id) {
  // This comes before the lookup, so transfers end even if the picture is already gone. The local
  // deletion below would not stop them all.
  core_.transfers.cancelTransfers(id);
  if (const auto picture = owner_.gallery->getGroupPicture(id, true))
    prv_handleDeletePictureRequest(*picture, true, {}, false);
}

void PictureDeletion::deleteOldPicturesIfAtLimit(const data::Group& group, bool localOnly,
                                                 std::uint32_t limit) {
  constexpr char here[] = "::prv_deleteOldPicturesIfAtLimit: ";
  std::vector<std::uint64_t> oldest;
  // False means that the check itself failed; an empty list means that there is room enough.
  if (!core_.db.getOldPicturesIfAtLimit(group.id(), oldest, limit)) {
    YUL_LOG(2) << logName << here << "Error - Failed to check for picture limit id=" << group.id();
    return;
  }
  for (const std::uint64_t time : oldest) {
    // Pictures that never got their caption are deleted too. Being forced, the deletion needs no
    // rights, and a favourite mark doesn't prevent it.
    if (const auto picture = owner_.gallery->getGroupPicture({group.id(), time}, true))
      prv_handleDeletePictureRequest(*picture, localOnly, {}, true);
  }
  YUL_LOG(6) << logName << here << "Deleted " << oldest.size() << " old pictures from group "
             << group.id();
}

// For all members, only its author or an admin may.
bool PictureDeletion::prv_handleDeletePictureRequest(const GroupPicture& picture, bool localOnly,
                                                     const Request& request, bool forced) {
  constexpr char here[] = "::prv_handleDeletePictureRequest: ";
  const auto group = core_.db.readGroup(picture.groupId);
  if (!group) {
    YUL_LOG(2) << logName << here << "unable to find groupId=" << picture.groupId;
    return false;
  }
  const auto contact = core_.contacts.getContact(picture.groupContactUri);
  // An unknown author becomes an empty contact, so the comparisons below need no special case.
  const auto author = contact.value_or(data::Contact());
  // The registration id decides if the author has one, and then the pin isn't looked at: the same
  // id with another pin is still the user's own picture. Without an id the pins are compared.
  const bool isOwn = author.registrationId ? author.registrationId == core_.profile.registrationId
                                           : author.pin == core_.profile.pin;
  // One reason is enough. A member who is no admin can thus delete another's picture from this
  // device, but not for everybody.
  const bool deleting = isOwn || localOnly || forced || group->isAdmin();
  // An unknown author matters only if nothing else permits the deletion.
  if (!contact && !deleting) {
    YUL_LOG(2) << logName << here << "Unable to delete picture.  Unable to find contact from uri.";
    return false;
  }
  YUL_LOG(deleting ? 6 : 2) << logName << here
                            << "received delete request for pictureUri=" << picture.getUri()
                            << (deleting ? " deleting" : " notDeleting")
                            << (forced ? " forced" : " notForced")
                            << (localOnly ? " localOnly" : " notLocalOnly")
                            << (isOwn ? " localCreator" : " notLocalCreator")
                            << (group->isAdmin() ? " isAdmin" : " notAdmin")
                            << (picture.favorite ? " isFavorite" : " notFavorite");
  if (deleting) prv_deletePicture(*group, picture, author.pin, localOnly, request);
  return deleting;
}

// No step here stops the next: if comments or records can't be deleted, that is logged and the
// rest goes on. Rights must have been settled by the caller.
void PictureDeletion::prv_deletePicture(const data::Group& group, const GroupPicture& picture,
                                        const Pin& author, bool localOnly, const Request& request) {
  const std::string uri = picture.getUri();
  if (owner_.comments->deletePictureComments(group, picture, localOnly)) {
    // The request is handed on here and again with the removal of the picture below, so both lists
    // can be matched to it.
    core_.ui.sendEmptyList(data::GroupPictureComment::listType, uri, request);
  } else {
    YUL_LOG(2) << logName
               << "::prv_deletePicture: unable to delete picture comments for pictureUri=" << uri;
  }
  if (!prv_deletePictureRecords(group, picture, localOnly)) {
    YUL_LOG(2) << logName
               << "::prv_deletePicture: unable to delete picture record for pictureUri=" << uri;
  }
  // Those who keep the picture still wait for its full size; the file goes after the upload.
  if (!localOnly) core_.transfers.cancelTransfers(picture.id());
  // If this answers true, only the thumbnail goes now and the full-size file is left for the
  // transfer that needs it. Otherwise all files of the picture go at once.
  if (core_.transfers.cancelDownloads(picture.id())) {
    owner_.files->deletePictureFile(owner_.files->getPicturePaths(picture.id()).thumbnail);
  } else {
    owner_.files->deletePictureFiles(picture.id());
  }
  owner_.gallery->report(metrics::Emitter::Event::PictureDeleted, author, group, picture);
  core_.ui.sendList(ListKind::listRemove, data::RemovedElement<GroupPicture>{"uri", uri},
                    group.uri(), request);
}

// False stands for a failure in syncing; other exceptions pass through to the caller.
bool PictureDeletion::prv_deletePictureRecords(const data::Group& group,
                                               const GroupPicture& picture, bool localOnly) try {
  core_.notifications.removePictureSplat(group, picture);
  core_.notifications.removePictureCommentSplat(group, picture);

  auto queue = core_.syncSender.createSyncQueue(group);
  // All the tables use the same key for a picture, so one queue can clear every trace of it
  // together. Members are added before the queue is processed, or they would not hear of it.
  for (const char* table : {tables::pictureCaptions, tables::pictureFiles, tables::pictures,
                            tables::favorites, tables::pictureConversations}) {
    queue.addKey(table, picture.id().key());
  }
  if (!localOnly) queue.addAllMembers();
  queue.process();
  return true;
} catch (const sync::exception&) {
  return false;
}

}  // namespace kgx::core
