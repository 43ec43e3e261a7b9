/*
 * Writes reduced copies of picture files for three uses. The public methods just choose the rules
 * for their use, and prv_resize does the work for all three: it opens and checks the source, opens
 * the destination, lets the image processor fill it, and copies the source if the picture needs no
 * change. Failures leave as img_ exceptions, with system errors translated by their code.
 */
#include "groups/media/transfers/image_helper.h"

#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include "runtime/log/log.h"
#include "runtime/os/file.h"
#include "runtime/os/unlinker.h"
#include "transfer/images/image_processor.h"

namespace kgx::corvina {

namespace {

using kmx::img::ImageProcessor;
using std::filesystem::path;
using yul::os::File;

constexpr char logName[] = "KGX::corvina::ImageHelper";
constexpr char resizing[] = "KGX::corvina::ImageHelper::prv_resize: ";

void checkSize(const File& source, std::uint32_t limit) {
  struct stat status;
  // Asks the open descriptor, so the answer is about the file that was opened even if the path is
  // replaced meanwhile. Whatever isn't a regular file, such as a directory or a pipe, counts as
  // EINVAL.
  const int error = ::fstat(source.descriptor(), &status) ? errno
                    : S_ISREG(status.st_mode)             ? 0
                                                          : EINVAL;
  if (error) {
    YUL_LOG(2) << resizing << "could not confirm size of file: " << yul::os::errorText(error);
    throw img_resize_error("could not confirm size of file");
  }
  if (static_cast<std::uint64_t>(status.st_size) <= limit) return;
  YUL_LOG(2) << resizing << "file too big size=" << status.st_size;
  throw img_excess_size("file too big file");
}

bool copyFromStart(const File& source, const File& destination) {
  // lseek returns the new offset, so 0 is success and anything else, -1 included, is failure.
  if (::lseek(source.descriptor(), 0, SEEK_SET) || ::lseek(destination.descriptor(), 0, SEEK_SET)) {
    YUL_LOG(2) << resizing << "failed to copy file";
    return false;
  }
  yul::os::copy(destination, source);
  return true;
}

}  // namespace

ImageHelper::ImageHelper(Neighbours neighbours, Options options)
    : options(std::move(options)), core_(neighbours) {}

void ImageHelper::makeCorvinaPicture(const path& source, const path& destination) const {
  YUL_LOG(5) << logName << "::makeCorvinaPicture";
  prv_resize(source, destination, {1280, 1280, options.maxCorvinaSize, {80, 65, 50, 35, 10, 5}});
}

// A few bytes can hold a picture that takes all memory; the user's own are no such trap. What
// members' programs send has a tenth of these pixels.
void ImageHelper::makeThumbnailPicture(const path& source, const path& destination,
                                       bool isFromMember) const {
  YUL_LOG(5) << logName << "::makeThumbnailPicture";
  kmx::img::PictureRules rules{640, 640, options.maxThumbnailSize, {80, 60, 40, 20, 10, 5}};
  // 16,777,216 pixels, such as 4096 x 4096.
  if (isFromMember) rules.maxSourcePixels = 1 << 24;
  prv_resize(source, destination, rules);
}

void ImageHelper::makeAvatarPicture(const path& source, const path& destination,
                                    bool isFromMember) const {
  YUL_LOG(5) << logName << "::makeAvatarPicture";
  kmx::img::PictureRules rules{341, 341, options.maxAvatarSize, {80, 65, 50, 35, 10, 5}};
  // 1,048,576 pixels, such as 1024 x 1024.
  if (isFromMember) rules.maxSourcePixels = 1 << 20;
  prv_resize(source, destination, rules);
}

void ImageHelper::prv_resize(const path& source, const path& destination,
                             const kmx::img::PictureRules& rules) const try {
  YUL_LOG(6) << resizing << " src=" << source << " dest=" << destination;
  const File input(source, O_RDONLY | O_NONBLOCK);  // a pipe would wait for its writer
  checkSize(input, options.maxSourceSize);

  // Comes after the checks, so that a missing or too big source leaves an existing destination
  // alone, and before output, so that the file is closed before it is removed.
  yul::os::Unlinker remover(destination);
  const File output(destination, O_WRONLY | O_CREAT | O_TRUNC, options.fileMode.mode);
  // open() narrows the mode by the umask and ignores it for an existing file, so it is applied
  // again.
  options.fileMode.apply(output);

  ImageProcessor::Picture picture;
  const bool processed = core_.images.process(source, input, rules, output, picture) ==
                         ImageProcessor::Result::Success;
  // An unchanged picture is copied as it is, but just if its type is supported; otherwise it fails
  // like one that couldn't be processed.
  if (!processed || (!picture.isChanged && !(ImageProcessor::isSupported(picture.mimeType) &&
                                             copyFromStart(input, output)))) {
    YUL_LOG(2) << resizing << "could not resize file";
    throw img_resize_error("could not resize file");
  }
  YUL_LOG(5) << resizing << (picture.isChanged ? "resized file" : "copied file");
  remover.release();
} catch (const yul::os::system_error& error) {
  // The locals are gone by now, the remover included. The img_ exceptions thrown above aren't
  // system errors and pass by this handler.
  const std::string text = yul::os::errorText(error.code());
  YUL_LOG(2) << resizing << "could not resize file: " << text;
  if (error.code() == EPERM || error.code() == EACCES) throw img_file_permission(text);
  if (error.code() == ENOENT) throw img_doesnt_exist(text);
  throw img_resize_error(text);
}

}  // namespace kgx::corvina
