#pragma once

#include <cstdint>
#include <iosfwd>
#include <optional>
#include <string>
#include <string_view>

#include "groups/common/uri.h"
#include "groups/forward.h"

namespace kgx::data {

// Names a picture: by its group, and the time when it was shared, in milliseconds since 1970.
struct PictureId {
  std::string key() const { return std::to_string(timestamp); }  // of all its records
  static std::uint64_t timeOf(std::string_view key);  // 0 unless the text is just such a key
  std::string uri() const { return utils::makeGroupPictureUri(groupId, timestamp); }
  bool operator==(const PictureId&) const = default;

  std::uint32_t groupId;
  std::uint64_t timestamp;
};

// A picture in a group's gallery. Its unread marks and last comment are read when it is written.
struct GroupPicture {
  static constexpr char listType[] = "groupPicture";
  void toJson(JsonWriter& element) const;

  database::DatabaseManager* db = nullptr;
  std::uint32_t groupId = 0;
  std::uint64_t timestamp = 0;
  utils::Uri groupContactUri = {};  // who posted it
  std::string caption = {};
  std::string fileId = {};                       // in the file store
  std::optional<std::string> conversation = {};  // where it was posted
  bool favorite = false;
  std::string picturePathThumbnail = {};
  std::optional<std::string> picturePathFullsize = {};
  bool refreshed = false;  // its file has changed: a later time makes the screen load it again

  PictureId id() const { return {groupId, timestamp}; }
  std::string getUri() const { return id().uri(); }
  static std::optional<PictureId> parseUri(const std::string& text);  // 0 for what is no number

  bool isPictureUpdated() const;
  bool isPictureCommentsUpdated() const;
};
std::ostream& operator<<(std::ostream& out, const GroupPicture& picture);

}  // namespace kgx::data
