/*
 * Keeps a group's own picture as a file in the group's folder under the photos directory, and that
 * file's name as a record in its settings table. A change made here goes through
 * replaceCustomIcon, which queues the picture for the members if the user is an admin; one that
 * arrives goes through processCustomAvatarChange and is passed on to nobody. Both take a fresh
 * name from the same generator and record it once the file has been written. Members are sent the
 * picture's bytes or a one-byte stock index under the same key, not the file name.
 */
#include "groups/core/group/group_icons.h"

#include "groups/analytics/group_emitter.h"
#include "groups/common/files.h"
#include "groups/common/profile.h"
#include "groups/common/record_names.h"
#include "groups/core/ui/response_manager.h"
#include "groups/media/transfers/image_helper.h"
#include "groups/storage/database_manager.h"
#include "groups/sync/errors.h"
#include "groups/sync/sending/group_sync_sender.h"
#include "groups/sync/sending/sync_queue.h"
#include "runtime/log/log.h"
#include "runtime/os/system_error.h"
#include "runtime/text/files.h"
#include "security/kp_crypto.h"

namespace kgx::core {
namespace {

using database::Record;
using Event = metrics::Emitter::Event;
constexpr auto& logName = GroupManager::logName;

constexpr char avatarPrefix[] = "group_avatar_";

}  // namespace

Record GroupIcons::stockIconRecord(std::uint16_t index) {
  // The index has to fit in one byte, as maxIconIndex, 14, does. Index 0 gives a string of one
  // zero byte, not an empty one.
  return Record::ofBytes(keys::icon, std::string(1, static_cast<char>(index)));
}

// Another name each time, so that the user interface shows no cached picture.
GroupIcons::Path GroupIcons::prv_generateGroupCustomAvatarFilePath(std::uint32_t groupId) const {
  const auto& options = owner_.options;
  const Path folder = utils::paths::createAndReturnPhotosDir(absolute(options.photosDirectory),
                                                             options.directoryMode, groupId);
  if (folder.empty()) return {};
  const Path present = core_.db.getCustomGroupIconPath(groupId);
  Path file;
  do {
    // The number is from 1 to 999: a random 2000 leaves 2, so the file is group_avatar_3.jpg. Only
    // the recorded name is avoided; without one, the loop runs once.
    file = folder / (avatarPrefix + std::to_string(core_.crypto.randomUint32() % 999 + 1) + ".jpg");
  } while (file.filename() == present.filename());
  YUL_LOG(6) << logName
             << "::prv_generateGroupCustomAvatarFilePath: new custom group avatar path: " << file;
  return file;
}

void GroupIcons::prv_storeFileName(std::uint32_t groupId, const Path& file) {
  // The name is of use on this device alone, so it goes to nobody. An empty path has an empty
  // filename, which records that there is no custom icon.
  core_.syncSender.processRecord(groupId, tables::settings,
                                 Record(keys::customGroupIconPath, file.filename()),
                                 sync::OpType::Update, sync::GroupSyncSender::To::Nobody);
}

GroupIcons::Path GroupIcons::makeCustomAvatar(const Path& source, std::uint32_t groupId,
                                              const std::string& name, bool isProtected) try {
  const Path file = prv_generateGroupCustomAvatarFilePath(groupId);
  // Comes before the name is recorded, so that an img_error leaves the record on the former file.
  core_.imageHelper.makeAvatarPicture(source, file);
  core_.emitter.groupEvent(Event::GroupIconUpdate, core_.profile.pin.text(), name, isProtected, "",
                           file);
  prv_storeFileName(groupId, file);
  return file;
} catch (const corvina::img_error&) {
  return {};
}

bool GroupIcons::replaceCustomIcon(const data::Group& group, sync::SyncQueue& queue,
                                   const Path& source, bool deleteSource) {
  constexpr char operation[] = "::prv_changeGroupCustomIcon: ";
  if (source.empty()) return false;
  const Path former = group.getCustomIcon();
  const Path file = makeCustomAvatar(source, group.id(), group.displayName(), group.isProtected());
  if (file.empty()) {
    YUL_LOG(2) << logName << operation
               << "Could not process the custom avatar for the group. Skipping change...";
  } else {
    // Removed only now that its successor exists: if the source can't be processed, the group
    // keeps its picture.
    if (!former.empty()) utils::file::remove(former);
    // Without admin rights the change stays on this device. The others get the scaled file, not
    // the source.
    if (group.isAdmin()) {
      std::string bytes;
      utils::file::readFromFile(file, bytes);
      queue.add(tables::admin, Record::ofBytes(keys::icon, bytes));
    }
  }
  if (deleteSource && !utils::file::remove(source)) {
    YUL_LOG(3) << logName << operation << "Could not delete original custom avatar file ";
  }
  return !file.empty();
}

// Returns whether there was something to send, not whether the icon changed: for a user who isn't
// an admin it is false even after a new picture.
bool GroupIcons::changeGroupCustomIcon(std::uint32_t groupId, const std::string& source,
                                       bool deleteSource) {
  YUL_LOG(5) << logName << "::changeGroupCustomIcon: Starting change.";
  const auto group = core_.db.readGroup(groupId);
  if (!group) {
    YUL_LOG(3) << logName << "::changeGroupCustomIcon: invalid group id=" << groupId;
    return false;
  }
  auto queue = core_.syncSender.createSyncQueue(*group);
  // Returns at once for an empty source; the removal is then handled below.
  replaceCustomIcon(*group, queue, source, deleteSource);
  if (source.empty() && !group->getCustomIcon().empty()) {
    if (group->isAdmin()) queue.add(tables::admin, stockIconRecord(group->getGroupIconIndex()));
    deleteCustomAvatars(groupId, false);
  }
  const bool isForAll = !queue.isEmpty();
  if (isForAll) {
    queue.addAllMembers();
    queue.process();
  }
  core_.ui.sendList(ListKind::listChange, *group);
  return isForAll;
}

void GroupIcons::processCustomAvatarChange(const data::Group& group, const std::string& bytes,
                                           const Pin& author) {
  YUL_LOG(5) << logName << "::processCustomAvatarChange for groupId=" << group.id();
  // The name is chosen before the old files go, because deleteCustomAvatars clears the recorded
  // name that the generator has to avoid.
  const Path file = bytes.empty() ? Path() : prv_generateGroupCustomAvatarFilePath(group.id());
  deleteCustomAvatars(group.id(), false);
  if (!bytes.empty()) {
    if (!yul::string::writeFile(file, bytes, 0600)) {
      // Saved first, since logging may change errno.
      const int error = errno;
      YUL_LOG(2) << logName << "::processCustomAvatarChange failed to writeavatar data for groupId="
                 << group.id() << ": " << yul::os::errorText(error);
      // The recorded name has been cleared by now, so the group is left without a custom icon, and
      // no event is emitted.
      return;
    }
    prv_storeFileName(group.id(), file);
    utils::file::change_permissions(file, core_.imageHelper.options.fileMode);
  }
  core_.emitter.groupEvent(Event::GroupIconUpdate, author.text(), group.displayName(),
                           group.isProtected(), "", file);
}

void GroupIcons::deleteCustomAvatars(std::uint32_t groupId, bool withFolder) {
  constexpr char operation[] = "::prv_deleteCustomAvatars: ";
  const Path folder = owner_.options.photosDirectory / std::to_string(groupId);
  // A missing folder is no error: the recorded name is still cleared at the end.
  if (!utils::file::exists(folder)) {
    YUL_LOG(6) << logName << operation << "avatar directory does not exist: " << folder;
  } else if (withFolder) {
    if (!utils::file::deleteAllFiles(folder)) {
      YUL_LOG(3) << logName << operation
                 << "could not delete custom avatar files for group=" << groupId;
    }
  } else {
    std::error_code error;
    for (const auto& entry : std::filesystem::directory_iterator(folder, error)) {
      // Files without the prefix are left alone; the warning is for an avatar that could not be
      // removed.
      if (entry.path().filename().string().starts_with(avatarPrefix) &&
          !utils::file::remove(entry)) {
        YUL_LOG(3) << logName << operation << "could not delete custom avatar file";
      }
    }
    // Set only if the folder could not be opened. The loop then had no entries, and the recorded
    // name stays.
    if (error) {
      YUL_LOG(2) << logName << operation << "Error trying to create directory_iterator";
      return;
    }
  }
  if (!withFolder) prv_storeFileName(groupId, {});  // else the group has gone
}

void GroupIcons::deleteAllGroupAvatars() {
  std::error_code error;
  for (const auto& entry :
       std::filesystem::directory_iterator(owner_.options.photosDirectory, error)) {
    // Loose files and the GroupsIcons folder stay. If the photos directory can't be opened, the
    // loop has no entries and nothing is deleted.
    if (!entry.is_directory(error) || entry.path().filename() == "GroupsIcons") continue;
    if (!utils::file::deleteAllFiles(entry)) {
      YUL_LOG(3) << logName << "::deleteAllGroupAvatars: could not delete custom avatar files";
    }
  }
}

}  // namespace kgx::core
