#pragma once

#include <cstdint>
#include <string>

#include "groups/core/ui/request.h"
#include "groups/media/pictures/picture_manager.h"
#include "groups/storage/records/group_picture.h"
#include "runtime/concern.h"

namespace kgx::core {

// Takes pictures away: on request, with their chat messages, and when a gallery is full.
class PictureDeletion : public yul::Concern<PictureManager> {
 public:
  using Concern::Concern;
  static constexpr std::uint32_t pictureLimit = 80;  // of a gallery

  bool handleDeletePictureRequest(const std::string& uri, bool localOnly,
                                  const protocol::Request& request = {});
  // After its message was deleted from this device, or recalled from all.
  bool cleanupPicturePostMessageRecall(const std::string& uri, bool isRecalled,
                                       const protocol::Request& request);
  void handleIncomingDeletion(data::PictureId id);
  // Leaves so many, the newest.
  void deleteOldPicturesIfAtLimit(const data::Group& group, bool localOnly, std::uint32_t limit);

 private:
  bool prv_handleDeletePictureRequest(const data::GroupPicture& picture, bool localOnly,
                                      const protocol::Request& request, bool forced);
  void prv_deletePicture(const data::Group& group, const data::GroupPicture& picture,
                         const Pin& author, bool localOnly, const protocol::Request& request);
  bool prv_deletePictureRecords(const data::Group& group, const data::GroupPicture& picture,
                                bool localOnly);
};

}  // namespace kgx::core
