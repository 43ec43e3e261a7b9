/*
 * Keeps a full-size file and a thumbnail for each picture, at paths computed from group id and
 * timestamp. Thumbnails come from the image helper, whose img_error exceptions end here as a
 * PictureStatus. A file that has gone missing can be refilled with the thumbnail bytes in the
 * picture's database record. The group's folder has to exist before a file is made in it: the
 * createThumbnailPicture that takes a group id prepares it, the other makers of files do not.
 */
#include "groups/media/pictures/picture_files.h"

#include <algorithm>

#include "groups/common/files.h"
#include "groups/core/ui/response_manager.h"
#include "groups/media/transfers/image_helper.h"
#include "groups/media/transfers/persisted_picture_transfer_manager.h"
#include "groups/storage/database_manager.h"
#include "runtime/log/log.h"
#include "runtime/os/random.h"
#include "runtime/os/system_error.h"
#include "runtime/text/files.h"

namespace kgx::core {

namespace {

namespace file = utils::file;
using data::PictureStatus;

constexpr auto& logName = PictureManager::logName;

// The casts test the error's dynamic type. An img_error that matches none of the three counts as a
// resize error, so a new subclass lands there until it gets a test of its own.
PictureStatus statusOf(const corvina::img_error& error) {
  if (dynamic_cast<const corvina::img_doesnt_exist*>(&error))
    return PictureStatus::FailedFileDoesNotExist;
  if (dynamic_cast<const corvina::img_file_permission*>(&error))
    return PictureStatus::FailedFileAccessError;
  if (dynamic_cast<const corvina::img_excess_size*>(&error))
    return PictureStatus::FailedPictureTooBig;
  return PictureStatus::FailedResizeError;
}

// One of 26 names, at random; a free one while there is one.
file::Path temporaryThumbnailIn(const file::Path& directory) {
  // Shuffling gives a random order without repeats, so at most 26 names are tried. When all are
  // taken the loop runs out, and path holds the last one tried, whose file exists already.
  std::string letters = "ABCDEFGHIJKLMNOPQRSTUVWXYZ";
  std::ranges::shuffle(letters, yul::random::generator());
  file::Path path;
  for (const char letter : letters) {
    path = directory / (letter + std::string("-thumb.jpg"));
    if (!file::exists(path)) break;
  }
  return path;
}

}  // namespace

// Only works the paths out; neither file need exist. Callers unpack the result by position, so the
// full-size path has to stay first.
PictureFiles::Paths PictureFiles::getPicturePaths(data::PictureId id) const {
  const auto path = [&](bool thumbnail) {
    return utils::paths::getPicturePath(owner_.options.photosDirectory, id.groupId, id.timestamp,
                                        thumbnail);
  };
  return {path(false), path(true)};
}

// The try block around the whole body turns an img_error into a status; exceptions of other types
// pass through to the caller. The caller argument is just log text, placed between the class name
// and the error.
PictureStatus PictureFiles::prv_makeThumbnail(const Path& source, const Path& destination,
                                              const char* caller, bool isFromMember) try {
  core_.imageHelper.makeThumbnailPicture(source, destination, isFromMember);
  return PictureStatus::Succeeded;
} catch (const corvina::img_error& error) {
  YUL_LOG(2) << logName << caller << error.what();
  return statusOf(error);
}

PictureStatus PictureFiles::createThumbnailPicture(const Path& source,
                                                   const std::optional<Path>& smallerCopy,
                                                   const Path& destination) {
  constexpr char here[] = "::createThumbnailPicture: ";
  // A smaller copy that is the source itself is skipped, because success here deletes the copy and
  // would take the source with it. If scaling the copy fails, it stays on disk and the source is
  // tried instead.
  if (smallerCopy && *smallerCopy != source &&
      prv_makeThumbnail(*smallerCopy, destination, here) == PictureStatus::Succeeded) {
    file::remove(*smallerCopy);
    return PictureStatus::Succeeded;
  }
  return prv_makeThumbnail(source, destination, here);
}

PictureStatus PictureFiles::createThumbnailOfMember(const Paths& paths) {
  return prv_makeThumbnail(paths.picture, paths.thumbnail, "::createThumbnailOfMember: ", true);
}

void PictureFiles::makeTemporaryThumbnailPicture(const Path& source, const Path& directory) {
  const Path copy = temporaryThumbnailIn(directory);
  YUL_LOG(6) << logName << "::makeTemporaryThumbnailPicture "
             << "Resizing image " << source << " and saving it in temp image " << copy;
  const auto status = prv_makeThumbnail(source, copy, "::makeTemporaryThumbnailPicture error=");
  // Sent after a failure too, so the user interface learns the reason from the status.
  core_.ui.sendCustom(data::GroupPictureResizeForUploadResponse{
      status, source, status == PictureStatus::Succeeded ? copy : Path()});
}

std::optional<PictureFiles::Thumbnail> PictureFiles::createThumbnailPicture(std::uint32_t groupId,
                                                                            std::uint64_t time,
                                                                            const Path& source) {
  // The thumbnail is stored under the full-size name of this id; the id's thumbnail path stays
  // unused. The message's time serves as the picture's timestamp.
  Thumbnail made{getPicturePaths({groupId, time}).picture, {}};
  const char* failure = nullptr;
  // Each step needs the one before it: the folder, then the file in it, then its bytes. The first
  // to fail picks the log text, and the result is empty.
  if (!core_.transfers.preparePictureDirectory(groupId)) {
    failure = "could not create picture names";
  } else if (createThumbnailPicture(source, {}, made.file) != PictureStatus::Succeeded) {
    failure = "could not create picture";
  } else if (!file::readFromFile(made.file, made.bytes)) {
    failure = "could not load picture from file";
  } else {
    return made;
  }
  YUL_LOG(2) << logName << "::createThumbnailPicture(groupId): " << failure;
  return {};
}

bool PictureFiles::prv_write(const Path& path, const std::string& bytes, const char* failure) {
  // The file is written with access for its owner alone and gets the configured mode afterwards.
  // Both steps must succeed for a true result.
  if (yul::string::writeFile(path, bytes, 0600) &&
      file::change_permissions(path, core_.imageHelper.options.fileMode)) {
    return true;
  }
  YUL_LOG(2) << logName << "::prv_writePictures: " << failure << yul::os::errorText(errno);
  return false;
}

bool PictureFiles::writePicture(const Path& path, const std::string& bytes) {
  return prv_write(path, bytes, "Can't write big picture file: ");
}

bool PictureFiles::restoreFiles(data::GroupPicture& picture, const char* noData) {
  // These are local copies, so clearing one below only decides what is entered in the picture at
  // the end.
  auto [full, thumbnail] = getPicturePaths(picture.id());
  const bool hasFull = file::exists(full), hasThumbnail = file::exists(thumbnail);
  // With both files present the database is not read at all.
  if (!hasFull || !hasThumbnail) {
    std::string bytes;
    if (!core_.db.getPictureContent(picture.groupId, picture.timestamp, bytes)) {
      YUL_LOG(2) << logName << noData;
      return false;
    }
    // Failing to write the full-size file is final only if the thumbnail is missing too. If the
    // thumbnail exists, the picture gets an empty full-size path and the result is still true.
    if (!hasFull && !writePicture(full, bytes)) {
      if (!hasThumbnail) return false;
      full.clear();
    }
    // Reached with a full-size file or an existing thumbnail, so a failed write here costs one
    // path and not the result.
    if (!hasThumbnail && !prv_write(thumbnail, bytes, "Can't write thumbnail file: "))
      thumbnail.clear();
  }
  picture.picturePathFullsize = full;
  picture.picturePathThumbnail = thumbnail;
  return true;
}

void PictureFiles::deletePictureFile(const Path& path) {
  YUL_LOG(6) << logName << "::prv_deletePictureFile: Deleting picture " << path;
  file::remove(path);
}

void PictureFiles::deletePictureFiles(data::PictureId id) {
  YUL_LOG(6) << logName << "::prv_deletePictureFiles: Deleting all pictures files "
             << "for picture " << id.uri();
  const auto [full, thumbnail] = getPicturePaths(id);
  deletePictureFile(full);
  deletePictureFile(thumbnail);
}

bool PictureFiles::deleteGroupPictureFiles(std::uint32_t groupId) {
  // A group's folder is named by its id in decimal: group 12 has the folder 12 under
  // photosDirectory.
  return file::deleteAllFiles(owner_.options.photosDirectory / std::to_string(groupId));
}

bool PictureFiles::deleteAllPictureFiles() {
  return file::deleteAllFiles(owner_.options.photosDirectory);
}

void PictureFiles::relocatePhotos(const Path& oldDirectory,
                                  const yul::os::Permissions& permissions) {
  constexpr char here[] = "::relocatePhotos: ";
  const Path& directory = owner_.options.photosDirectory;
  // An existing new directory ends the matter, so calling this again after a move changes nothing
  // and old files are never merged into it. Failures are only logged.
  if (file::exists(directory)) {
    YUL_LOG(5) << logName << here << "already in new location";
  } else if (!file::exists(oldDirectory)) {
    YUL_LOG(5) << logName << here << "oldPhotosDir doesn't exist";
  } else if (!utils::paths::createPhotosDir(directory.parent_path(), permissions)) {
    // The parent has to be there first, as a rename does not create missing folders above its
    // target.
    YUL_LOG(2) << logName << here << " Can't create photos directory";
  } else if (!file::rename(oldDirectory, directory)) {
    YUL_LOG(2) << logName << here << "old photos to new directory";
  }
}

}  // namespace kgx::core
