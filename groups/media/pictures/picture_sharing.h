#pragma once

#include <filesystem>
#include <memory>
#include <optional>
#include <string>

#include "groups/media/pictures/picture_manager.h"
#include "groups/media/pictures/picture_responses.h"
#include "groups/storage/records/group_picture.h"
#include "runtime/concern.h"

namespace kgx::core {

// Puts a picture of the user's into a gallery, and follows its upload.
class PictureSharing : public yul::Concern<PictureManager> {
 public:
  using Concern::Concern;

  struct Share {
    std::filesystem::path source;
    std::optional<std::filesystem::path> smallerCopy;  // is used up
    std::string caption;
    // With both, it is also a message in that chat.
    std::optional<std::string> conversation;
    std::optional<std::string> alternateText;
  };
  // Answers the request only when it succeeds. The members get the thumbnail at once.
  data::PictureStatus sharePicture(const data::Group& group, const Share& share,
                                   const protocol::Request& request);

  void corvinaImageCreated(data::PictureId id);                         // it has its full size
  bool uploadSucceeded(data::PictureId id, const std::string& fileId);  // false: nobody was told

 private:
  struct Chat;

  data::PictureStatus prv_makeFiles(data::PictureId id, const Share& share);
  std::optional<data::GroupPicture> prv_savePictureUpdateUi(const data::Group& group,
                                                            data::PictureId id, const Share& share,
                                                            const protocol::Request& request);
  std::optional<std::uint64_t> prv_expiry(const data::Group& group, data::PictureId id) const;
  std::unique_ptr<Chat> prv_makeChat(const data::Group& group, data::PictureId id,
                                     const Share& share);
  bool prv_addPictureToDatabase(const data::Group& group, const data::GroupPicture& picture,
                                Chat* chat);
  bool prv_addChatToDatabase(data::PictureId id, const Chat& chat);
  void prv_showChat(Chat& chat);
};

}  // namespace kgx::core
