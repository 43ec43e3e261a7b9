#pragma once

#include <optional>
#include <string>

#include "groups/analytics/group_emitter.h"
#include "groups/core/ui/response_manager.h"
#include "groups/media/pictures/picture_manager.h"
#include "groups/storage/records/group_picture.h"
#include "runtime/concern.h"

namespace kgx::core {

// Puts pictures together from their records and files; their captions and favourite marks.
class Gallery : public yul::Concern<PictureManager> {
 public:
  using Concern::Concern;
  using Picture = data::GroupPicture;

  // A picture exists once its caption has come. Neither looks at its files.
  std::optional<Picture> getGroupPicture(const std::string& uri);
  std::optional<Picture> getGroupPicture(data::PictureId id, bool allowMissingCaption = false);
  // Completes what the database knows of one, and brings back its files. False: it can't be shown.
  bool getGroupPictureRestoringFiles(Picture& picture);

  void sendPicture(ListKind kind, const Picture& picture, const protocol::Request& request = {});
  void sendPictureListAll(std::uint32_t groupId);
  // To the analytics; the event is about the comment, if there is one.
  void report(metrics::Emitter::Event event, const Pin& author, const data::Group& group,
              const Picture& picture, const data::GroupPictureComment* comment = nullptr);

  // Of the user's own picture.
  std::optional<Picture> changePictureCaption(const data::Group& group, data::PictureId id,
                                              const std::string& caption);

  // Favourite marks stay on this device.
  bool addGroupPictureFavoriteTag(const std::string& uri);
  bool handleDeletePictureFavoriteTagRequest(const std::string& uri,
                                             const protocol::Request& request);

  // The system's message application has deleted its item of this picture; the picture stays.
  void handleClearPictureRequest(const std::string& uri);
  // The group has news again for the system's message application.
  void clearDeletePictureFromMessageAppInvokedFlag(const data::Group& group);

 private:
  std::optional<Picture> prv_deleteGroupPictureFavoriteTag(data::PictureId id);
};

}  // namespace kgx::core
