/*
 * Reads, changes and shows the pictures of a group. A picture isn't stored as one object:
 * getGroupPicture puts it together from records that share a key across several tables. Changes go
 * through the sync sender, captions to all members, favorite tags and the group's flag to nobody,
 * and the user interface or the metrics hear of a change only after that has succeeded.
 */
#include "groups/media/pictures/gallery.h"

#include "groups/common/files.h"
#include "groups/common/profile.h"
#include "groups/core/contacts/contact_manager.h"
#include "groups/media/pictures/group_picture_comment.h"
#include "groups/media/pictures/picture_files.h"
#include "groups/media/transfers/persisted_picture_transfer_manager.h"
#include "groups/storage/database_manager.h"
#include "groups/sync/sending/group_sync_sender.h"
#include "runtime/log/log.h"

namespace kgx::core {

namespace {

using data::GroupPicture;
using data::PictureId;
using database::Record;
using sync::OpType;
using To = sync::GroupSyncSender::To;

// Log lines carry the name of PictureManager, not of this class.
constexpr auto& logName = PictureManager::logName;

}  // namespace

std::optional<GroupPicture> Gallery::getGroupPicture(const std::string& uri) {
  const auto id = GroupPicture::parseUri(uri);
  return id ? getGroupPicture(*id) : std::nullopt;
}

std::optional<GroupPicture> Gallery::getGroupPicture(PictureId id, bool allowMissingCaption) {
  const auto caption = core_.db.getRecord(id.groupId, tables::pictureCaptions, id.key());
  // The caption's record also names the author, so a picture without one normally counts as not
  // found. With allowMissingCaption it is still built, with an empty caption and a member URI made
  // from an empty Pin.
  if (!caption && !allowMissingCaption) {
    YUL_LOG(3) << logName << "::prv_getGroupPicture: Cannot find caption in database.";
    return {};
  }
  if (!id.timestamp) {
    YUL_LOG(2) << logName << "::prv_getGroupPicture: Bad timestamp=0";
    return {};
  }
  const auto paths = owner_.files->getPicturePaths(id);
  // The paths are filled in without checking here that the files exist;
  // getGroupPictureRestoringFiles deals with absent ones.
  GroupPicture picture{.db = &core_.db,
                       .groupId = id.groupId,
                       .timestamp = id.timestamp,
                       .groupContactUri = caption
                                              ? core_.contacts.getContactURI(id.groupId, *caption)
                                              : utils::Uri::member(Pin(), id.groupId),
                       .caption = caption && caption->text() ? *caption->text() : "",
                       .favorite = core_.db.hasRecord(id.groupId, tables::favorites, id.key()),
                       .picturePathThumbnail = paths.thumbnail,
                       .picturePathFullsize = paths.picture};
  const auto link = core_.db.getRecord(id.groupId, tables::pictureConversations, id.key());
  if (link && link->text()) picture.conversation = *link->text();
  return picture;
}

// Asks for a download if the picture has a file id but no full-size file. restoreFiles runs in
// either case, and its answer is the result.
bool Gallery::getGroupPictureRestoringFiles(GroupPicture& picture) {
  const auto file = owner_.files->getPicturePaths(picture.id()).picture;
  if (!picture.fileId.empty() && !utils::file::exists(file))
    core_.transfers.downloadGroupPicture(picture.id(), file, picture.fileId);
  return owner_.files->restoreFiles(picture,
                                    "::prv_getGroupPicture: Can't save picture data to file");
}

void Gallery::sendPicture(ListKind kind, const GroupPicture& picture,
                          const protocol::Request& request) {
  core_.ui.sendList(kind, picture, data::Group::makeUri(picture.groupId), request);
}

void Gallery::sendPictureListAll(std::uint32_t groupId) {
  YUL_LOG(7) << logName << "::prv_sendPictureListAll: find pictures for groupId=" << groupId;
  std::vector<GroupPicture> pictures;
  // A failed query and a group without pictures end alike: nothing is sent, and there is just a
  // log line.
  if (core_.db.getAllPictures(groupId, pictures) && !pictures.empty())
    return core_.ui.sendList(ListKind::listAll, pictures, data::Group::makeUri(groupId));
  YUL_LOG(6) << logName << "::prv_sendPictureListAll: find pictures failed for groupId=" << groupId;
}

void Gallery::report(metrics::Emitter::Event event, const Pin& author, const data::Group& group,
                     const GroupPicture& picture, const data::GroupPictureComment* comment) {
  // With a comment the event carries the comment's id and text; without one, the picture's key
  // takes the place of the id and there is no text.
  core_.emitter.pictureEvent(event, author.text(), group.id(), group.isProtected(),
                             group.displayName(), picture.caption, picture.picturePathThumbnail,
                             comment ? comment->id : picture.id().key(),
                             comment ? std::optional(comment->text) : std::nullopt);
}

// Returns the picture with its new caption, or nothing if the caption is the same, the record
// couldn't be processed or the user isn't the author. The creator of the stored caption counts as
// the author, so a picture without a caption record can't be changed either.
std::optional<GroupPicture> Gallery::changePictureCaption(const data::Group& group, PictureId id,
                                                          const std::string& caption) {
  constexpr char refused[] = "::changePictureCaption: Failed to change picture caption. ";
  const auto stored = core_.db.getRecord(id.groupId, tables::pictureCaptions, id.key());
  if (!stored || stored->pinCreator != core_.profile.pin) {
    YUL_LOG(2) << logName << refused << "Only picture owner can change picture caption.";
    return {};
  }
  if (stored->text() && *stored->text() == caption) {
    YUL_LOG(2) << logName << refused << "Cannot change the caption to its current value ";
    return {};
  }

  // The new record takes the place of the old one, so an expiry that wasn't copied would be lost,
  // and editing a caption would alter how long the picture lives.
  Record record(id.key(), caption);
  record.expiry = stored->expiry;  // by which the picture expires
  if (!core_.syncSender.processRecord(id.groupId, tables::pictureCaptions, record, OpType::Update,
                                      To::AllMembers)) {
    return {};
  }
  // Read again after the write, so that the event reports the new caption.
  auto picture = getGroupPicture(id);
  if (picture) report(metrics::Emitter::Event::PictureShare, core_.profile.pin, group, *picture);
  return picture;
}

// The tag is a record without text whose presence alone counts, as getGroupPicture just asks
// hasRecord. Tagging a picture twice gives false, like a bad URI or group 0.
bool Gallery::addGroupPictureFavoriteTag(const std::string& uri) {
  constexpr char here[] = "::prv_addGroupPictureFavoriteTag: ";
  const auto id = GroupPicture::parseUri(uri);
  if (!id) {
    YUL_LOG(2) << logName << here << "Unable to find group id and timestamp from Uri";
  } else if (!id->groupId) {
    YUL_LOG(2) << logName << here << "Error - Invalid groupId in pictureUri.  groupId=" << 0
               << " pictureUri=" << uri;
  } else if (core_.db.hasRecord(id->groupId, tables::favorites, id->key())) {
    YUL_LOG(2) << logName << here << "Error - Picture already tagged as favorite.";
  } else if (!core_.syncSender.processRecord(id->groupId, tables::favorites, Record(id->key(), ""),
                                             OpType::Update, To::Nobody)) {
    YUL_LOG(2) << logName << here << "Error - Failed to persist picture favorite tag in database.";
  } else {
    return true;
  }
  return false;
}

// Returns the picture as read after the delete, so no longer a favorite. A tag that was already
// gone gives nothing, just as a failed delete does, and the caller can't tell them apart.
std::optional<GroupPicture> Gallery::prv_deleteGroupPictureFavoriteTag(PictureId id) {
  constexpr char here[] = "::prv_deleteGroupPictureFavoriteTag: ";
  if (!id.groupId) {
    YUL_LOG(2) << logName << here << "Error - Invalid groupId in pictureUri.  groupId=" << 0
               << " pictureUri=" << id.uri();
    return {};
  }
  if (!core_.db.hasRecord(id.groupId, tables::favorites, id.key())) {
    YUL_LOG(2) << logName << here << "Favorite tag already deleted for picture " << id.uri();
    return {};
  }
  if (!core_.syncSender.processRecord(id.groupId, tables::favorites, Record(id.key()),
                                      OpType::Delete, To::Nobody)) {
    YUL_LOG(2) << logName << here << "Failed to delete picture favorite tag from database.";
    return {};
  }
  return getGroupPicture(id);
}

bool Gallery::handleDeletePictureFavoriteTagRequest(const std::string& uri,
                                                    const protocol::Request& request) {
  constexpr char here[] = "::handleDeletePictureFavoriteTagRequest: ";
  const auto id = GroupPicture::parseUri(uri);
  if (!id) {
    YUL_LOG(2) << logName << here << "Unable to find group id and timestamp from Uri: " << uri;
    return false;
  }
  const auto picture = prv_deleteGroupPictureFavoriteTag(*id);
  if (!picture) {
    YUL_LOG(2) << logName << here << "Unable to remove picture favorite tag from picture: " << uri;
    return false;
  }
  // Reached only when a tag was really removed; on the paths that return false, nothing goes to
  // the user interface.
  sendPicture(ListKind::listChange, *picture, request);
  return true;
}

// The picture itself is neither looked up nor deleted: its URI just names the group whose setting
// is marked.
void Gallery::handleClearPictureRequest(const std::string& uri) {
  constexpr char here[] = "::handleClearPictureRequest: ";
  YUL_LOG(5) << logName << here << "uri=" << uri;
  const auto id = GroupPicture::parseUri(uri);
  // A URI that can't be parsed asks for group 0, which the favorite methods treat as invalid too,
  // so it is handled like an unknown group.
  const auto group = core_.db.readGroup(id ? id->groupId : 0);
  if (!group) {
    YUL_LOG(2) << logName << here << "no such group for picture uri=" << uri;
  } else if (core_.syncSender.processRecord(group->id(), tables::settings,
                                            Record(keys::deletePictureInvoked, ""), OpType::Update,
                                            To::Nobody)) {
    core_.ui.sendList(ListKind::listChange, *group);
  } else {
    YUL_LOG(2) << logName << here << "error handling UIB delete picture uri=" << uri;
  }
}

// Takes back what handleClearPictureRequest has set. If the flag isn't set, it neither writes nor
// sends, so repeated calls cause no further list changes.
void Gallery::clearDeletePictureFromMessageAppInvokedFlag(const data::Group& group) {
  constexpr char here[] = "::clearDeletePictureFromMessageAppInvokedFlag";
  if (!group.isDeletePictureFromMessageAppInvoked()) {
    YUL_LOG(6) << logName << here << "Record not set for " << group.id();
  } else if (core_.syncSender.processRecord(group.id(), tables::settings,
                                            Record(keys::deletePictureInvoked), OpType::Delete,
                                            To::Nobody)) {
    core_.ui.sendList(ListKind::listChange, group);
  } else {
    YUL_LOG(2) << logName << here << "Error deleting record for " << group.id();
  }
}

}  // namespace kgx::core
