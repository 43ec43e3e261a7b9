/*
 * Stores, finds, shows and deletes the comments of pictures, each picture's in a table named after
 * its time. A new comment goes through the sync sender, which has to accept it before the
 * analytics and the user interface hear of it. Both ways of reading end in
 * prv_parsePictureComments, which turns records into comments. A like is an ordinary comment whose
 * text ends in a zero-width space, and it comes along with a favourite mark.
 */
#include "groups/media/pictures/picture_comments.h"

#include "groups/common/profile.h"
#include "groups/common/record_names.h"
#include "groups/core/contacts/contact_manager.h"
#include "groups/core/news/notification_manager.h"
#include "groups/media/pictures/gallery.h"
#include "groups/storage/database_manager.h"
#include "groups/sync/sending/group_sync_sender.h"
#include "runtime/db/transaction.h"
#include "runtime/guarded.h"
#include "runtime/log/log.h"

namespace kgx::core {

namespace {

using data::GroupPictureComment;
using data::PictureId;

constexpr auto& logName = PictureManager::logName;

// Takes the caller's name for the log, so that a bad URI can be traced to the request that brought
// it.
std::optional<PictureId> parse(const std::string& uri, const char* operation) {
  const auto id = data::GroupPicture::parseUri(uri);
  if (!id) {
    YUL_LOG(2) << logName << "::" << operation
               << ": Cannot find group id and timestamp from uri: " << uri;
  }
  return id;
}

}  // namespace

// False means that nothing was stored: the URI is bad, the group unknown or the sender refused the
// record.
bool PictureComments::addPictureComment(const std::string& pictureUri, std::string text,
                                        bool isLike, const protocol::Request& request) {
  const auto id = data::GroupPicture::parseUri(pictureUri);
  if (!id) {
    YUL_LOG(2) << logName << "::addPictureComment: "
               << "unable to find group id and timestamp from Uri: " << pictureUri;
    return false;
  }
  const auto group = core_.db.readGroup(id->groupId);
  if (!group) {
    YUL_LOG(3) << logName << "::addPictureComment: cannot get group with id=" << id->groupId;
    return false;
  }

  const Pin& user = core_.profile.pin;
  const std::string table = tables::commentsOf(id->timestamp);
  // The key is made of time and author, so two comments by the user in the same millisecond would
  // share one. The time moves on until the key is free: if 1000 is taken, the comment gets 1001.
  std::uint64_t time = utils::nowMs();
  while (core_.db.hasRecord(id->groupId, table, keys::message(time, user))) ++time;
  // Two copies are kept: this one, with the text as given, is for the analytics; the other may get
  // the mark of a like, and is stored and shown.
  const GroupPictureComment given{keys::message(time, user), time, core_.profile.uri,
                                  std::move(text)};
  GroupPictureComment comment = given;
  // A text that has the mark already doesn't get a second one.
  if (isLike && !comment.text.ends_with(zeroWidthSpace)) comment.text += zeroWidthSpace;
  if (!core_.syncSender.processRecord(id->groupId, table, {comment.id, comment.text},
                                      sync::OpType::Update,
                                      sync::GroupSyncSender::To::AllMembers)) {
    return false;
  }

  // The comment is stored by now, so a picture that can't be found costs only the report and the
  // refreshed entry. The result stays true.
  if (const auto picture = owner_.gallery->getGroupPicture(*id)) {
    owner_.gallery->report(metrics::Emitter::Event::PictureComment, user, *group, *picture, &given);
    owner_.gallery->sendPicture(ListKind::listChange, *picture);
  } else {
    YUL_LOG(2) << logName << "::addPictureComment:: Unable to find picture record.";
  }
  core_.ui.sendList(ListKind::listAdd, comment, pictureUri, request);
  return true;
}

// The mark comes first, and without it no comment is sent. If only the comment fails, the
// favourite still stands and the answer is true.
bool PictureComments::handleAddPictureFavoriteTagRequest(const std::string& pictureUri,
                                                         const std::optional<std::string>& text,
                                                         const protocol::Request& request) {
  constexpr char here[] = "::handleAddPictureFavoriteTagRequest: ";
  if (!owner_.gallery->addGroupPictureFavoriteTag(pictureUri)) {
    YUL_LOG(2) << logName << here << "Cannot add picture favorite tag";
    return false;
  }
  if (!addPictureComment(pictureUri, text.value_or("Likes this picture."), true, request))
    YUL_LOG(2) << logName << here << "Cannot add picture comment";
  return true;
}

bool PictureComments::findAllPictureComments(const std::string& pictureUri, Comments& comments) {
  const auto id = parse(pictureUri, __func__);
  // The result tells of the URI alone; a failed read leaves the comments as far as they came.
  if (id) prv_findAllPictureComments(*id, comments);
  return id.has_value();
}

bool PictureComments::prv_findAllPictureComments(PictureId id, Comments& comments) {
  // A table id of 0 means that nobody has commented yet. That counts as a good read of no
  // comments, not as a failure.
  const std::uint32_t table = core_.db.getTableId(id.groupId, tables::commentsOf(id.timestamp));
  std::vector<database::Record> records;
  const bool read =
      !table || core_.db.getRecordsInRange(id.groupId, table, {.oldestFirst = true}, records);
  prv_parsePictureComments(id.groupId, records, comments);
  return read;
}

bool PictureComments::findPictureComments(const std::string& pictureUri,
                                          const std::vector<std::string>& ids, Comments& comments) {
  const auto id = parse(pictureUri, __func__);
  if (!id) return false;
  std::vector<database::Record> records;
  // Whether records were found doesn't show in the result, so callers must look at the comments
  // themselves.
  core_.db.getRecords(id->groupId, tables::commentsOf(id->timestamp), ids, records);
  prv_parsePictureComments(id->groupId, records, comments);
  return true;
}

void PictureComments::prv_parsePictureComments(std::uint32_t groupId,
                                               const std::vector<database::Record>& records,
                                               Comments& comments) {
  // Each record is guarded by itself, and one that is no comment is left out, so the others still
  // get through. Comments are added behind what the caller's list already holds.
  for (const auto& record : records) {
    yul::guarded("KGX::core::PictureManager::prv_parsePictureComments", [&] {
      const auto author = core_.contacts.getContactURI(groupId, record);
      if (auto comment = GroupPictureComment::fromRecord(author, record))
        comments.push_back(std::move(*comment));
    });
  }
  YUL_LOG(6) << logName << "::prv_parsePictureComments: Found " << comments.size()
             << " picture comments";
}

void PictureComments::sendPictureCommentListAll(PictureId id) {
  constexpr char here[] = "::prv_sendPictureCommentListAll: ";
  YUL_LOG(7) << logName << here << "get picture comments for groupId=" << id.groupId
             << " and picture key=" << id.timestamp;
  Comments comments;
  // A picture without comments sends an empty list, which clears old entries from view. After a
  // failed read nothing is sent.
  if (prv_findAllPictureComments(id, comments))
    return core_.ui.sendList(ListKind::listAll, comments, id.uri());
  YUL_LOG(6) << logName << here << "couldn't load comments for groupId=" << id.groupId
             << " and picture key=" << id.timestamp;
}

// Removes the whole table of one picture. Without localOnly the deletions also go to the other
// members.
bool PictureComments::deletePictureComments(const data::Group& group,
                                            const data::GroupPicture& picture, bool localOnly) {
  constexpr char failed[] = "::prv_deletePictureComments: unable to delete for groupId=";
  const auto table = core_.db.getTable(group.id(), tables::commentsOf(picture.timestamp));
  // No table means no comments, so there is nothing to do and the deletion has succeeded.
  if (!table) {
    YUL_LOG(6) << logName << "::prv_deletePictureComments: Unable to find comments table "
               << "for picture " << picture.getUri() << ". No comments to delete.";
    return true;
  }
  try {
    yul::db::Transaction transaction(core_.db.database(), true);
    auto queue = core_.syncSender.createSyncQueue(group);
    // The keys have to be read and queued while the table is there, since it is dropped a few
    // lines below.
    for (auto& key : table->getKeys()) queue.addKey(table->name(), std::move(key));
    if (!localOnly) queue.addAllMembers();
    if (!queue.isEmpty()) queue.process();
    // Both ways out on failure skip the commit, so the queued deletions and the dropped table are
    // not committed one without the other.
    if (!core_.db.deleteGroupTable(group.id(), table->tableId())) {
      YUL_LOG(2) << logName << failed << group.id();
      return false;
    }
    transaction.commit();
  } catch (const sync::exception&) {
    return false;
  } catch (const yul::db::db_error& error) {
    YUL_LOG(2) << logName << failed << group.id() << ": " << error.what();
    return false;
  }
  // The notification goes only after the commit; if the deletion fails, it stays along with the
  // comments.
  core_.notifications.removePictureCommentSplat(group, picture);
  return true;
}

}  // namespace kgx::core
