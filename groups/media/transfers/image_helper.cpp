#include "groups/media/transfers/image_helper.h"

#include "runtime/unbuilt.h"

namespace kgx::corvina {

ImageHelper::ImageHelper(Neighbours neighbours, Options options)
    : options(std::move(options)), core_(neighbours) {}

void ImageHelper::makeCorvinaPicture(const std::filesystem::path& source,
                                     const std::filesystem::path& destination) const {
  yul::unbuilt("kgx::corvina::ImageHelper::makeCorvinaPicture", source, destination, core_);
}

void ImageHelper::makeThumbnailPicture(const std::filesystem::path& source,
                                       const std::filesystem::path& destination) const {
  yul::unbuilt("kgx::corvina::ImageHelper::makeThumbnailPicture", source, destination);
}

void ImageHelper::makeAvatarPicture(const std::filesystem::path& source,
                                    const std::filesystem::path& destination) const {
  yul::unbuilt("kgx::corvina::ImageHelper::makeAvatarPicture", source, destination);
}

}  // namespace kgx::corvina
