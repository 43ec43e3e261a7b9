#pragma once

#include <cstdint>
#include <optional>
#include <string>

#include "groups/common/uri.h"
#include "groups/forward.h"

namespace kgx::data {

// A picture in a group's gallery. Its time, in milliseconds since 1970, names it within the group.
struct GroupPicture {
  static constexpr char listType[] = "groupPicture";
  void toJson(JsonWriter& element) const;

  std::uint32_t groupId = 0;
  std::uint64_t timestamp = 0;
  utils::Uri groupContactUri = {};  // who posted it
  std::string caption = {};
  std::string fileId = {};                       // in the file store
  std::optional<std::string> conversation = {};  // where it was posted
  bool favorite = false;
  std::string picturePathThumbnail = {};
  std::optional<std::string> picturePathFullsize = {};
  std::string contentType = {};

  std::string getUri() const { return utils::makeGroupPictureUri(groupId, timestamp); }
};

}  // namespace kgx::data
