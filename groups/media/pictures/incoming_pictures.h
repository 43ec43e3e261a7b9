#pragma once

#include <memory>
#include <optional>
#include <vector>

#include "groups/forward.h"
#include "groups/media/pictures/picture_manager.h"
#include "groups/storage/records/group_picture.h"
#include "runtime/concern.h"

namespace kgx::core {

// Shows the pictures and comments of other members; their records are stored already. Those from
// before the user joined come in a flood, and are shown together a little later.
class IncomingPictures : public yul::Concern<PictureManager> {
 public:
  using Concern::Concern;
  ~IncomingPictures();

  // Its thumbnail or its caption: whichever comes second shows it.
  void handleIncomingPicture(const sync::ReceivedRecord& in);
  void handleIncomingPictureComment(const sync::ReceivedRecord& in);
  // Its id in the file store.
  bool handleIncomingPhotosORecordMessage(const sync::ReceivedRecord& in);
  void downloadSucceeded(data::PictureId id);

 private:
  // A picture whose comments are to be shown again.
  struct ResendEntry {
    data::PictureId id;
    bool resendPictures;  // and all of its group
  };

  std::optional<data::GroupPicture> prv_joinHalves(const sync::ReceivedRecord& in,
                                                   data::PictureId id);
  void prv_download(data::PictureId id, const database::Record& file);
  void prv_announcePicture(const sync::ReceivedRecord& in, const data::Group& group,
                           const data::GroupPicture& picture);
  void prv_handleComment(const sync::ReceivedRecord& in, const data::Group& group,
                         data::PictureId id);

  ResendEntry* prv_findResendEntry(data::PictureId id);
  void prv_remember(const ResendEntry& entry);
  void prv_refreshStalePictures();

  std::vector<ResendEntry> resendList_;
  std::shared_ptr<yul::io::TimerTask> refreshTimer_;
};

}  // namespace kgx::core
