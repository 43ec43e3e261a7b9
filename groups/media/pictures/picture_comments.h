#pragma once

#include <optional>
#include <string>
#include <vector>

#include "groups/media/pictures/group_picture_comment.h"
#include "groups/media/pictures/picture_manager.h"
#include "groups/storage/records/group_picture.h"
#include "runtime/concern.h"

namespace kgx::core {

// The comments and likes of pictures, in a table for each picture.
class PictureComments : public yul::Concern<PictureManager> {
 public:
  using Concern::Concern;
  using Comments = std::vector<data::GroupPictureComment>;

  // Stores, sends and shows it.
  bool addPictureComment(const std::string& pictureUri, std::string text, bool isLike,
                         const protocol::Request& request);
  // Marks the picture as a favourite, and tells the others in a comment.
  bool handleAddPictureFavoriteTagRequest(const std::string& pictureUri,
                                          const std::optional<std::string>& text,
                                          const protocol::Request& request);

  // False: the URI names no picture.
  bool findAllPictureComments(const std::string& pictureUri, Comments& comments);
  bool findPictureComments(const std::string& pictureUri, const std::vector<std::string>& ids,
                           Comments& comments);
  void sendPictureCommentListAll(data::PictureId id);

  bool deletePictureComments(const data::Group& group, const data::GroupPicture& picture,
                             bool localOnly);

 private:
  bool prv_findAllPictureComments(data::PictureId id, Comments& comments);
  void prv_parsePictureComments(std::uint32_t groupId, const std::vector<database::Record>& records,
                                Comments& comments);
};

}  // namespace kgx::core
