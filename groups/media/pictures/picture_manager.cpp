/*
 * Builds the parts that do the work on pictures and hands each the manager itself and the shared
 * neighbours.
 */
#include "groups/media/pictures/picture_manager.h"

#include "groups/media/pictures/gallery.h"
#include "groups/media/pictures/incoming_pictures.h"
#include "groups/media/pictures/picture_comments.h"
#include "groups/media/pictures/picture_deletion.h"
#include "groups/media/pictures/picture_files.h"
#include "groups/media/pictures/picture_sharing.h"

namespace kgx::core {

// Members are initialised in the order of their declaration, so core_ and options are ready before
// the parts are built.
PictureManager::PictureManager(Neighbours neighbours, Options options)
    : core_(neighbours),
      options(std::move(options)),
      files(std::make_unique<PictureFiles>(*this, core_)),
      gallery(std::make_unique<Gallery>(*this, core_)),
      sharing(std::make_unique<PictureSharing>(*this, core_)),
      incoming(std::make_unique<IncomingPictures>(*this, core_)),
      comments(std::make_unique<PictureComments>(*this, core_)),
      deletion(std::make_unique<PictureDeletion>(*this, core_)) {}

// Defined here because unique_ptr needs the complete types to delete the parts, and the header
// only declares them.
PictureManager::~PictureManager() = default;

// Takes the height first but writes the width first: 1920 and 1080 give "1080x1920,640".
std::string PictureManager::makeResolutionValue(std::uint32_t height, std::uint32_t width) {
  return std::to_string(width) + 'x' + std::to_string(height) + ",640";
}

}  // namespace kgx::core
