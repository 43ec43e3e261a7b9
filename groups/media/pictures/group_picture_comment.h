#pragma once

#include <cstdint>
#include <iosfwd>
#include <optional>
#include <string>

#include "groups/common/uri.h"
#include "groups/forward.h"

namespace kgx::data {

// What a member says to a picture.
struct GroupPictureComment {
  static constexpr char listType[] = "groupPictureComment";
  void toJson(JsonWriter& element) const;

  // Nothing, and a line in the log, for a record that is none.
  static std::optional<GroupPictureComment> fromRecord(utils::Uri senderUri,
                                                       const database::Record& record);

  std::string id;           // the key of its record
  std::uint64_t timestamp;  // milliseconds since 1970
  utils::Uri senderUri;
  std::string text;  // that of a like ends in zeroWidthSpace
};
std::ostream& operator<<(std::ostream& out, const GroupPictureComment& comment);

}  // namespace kgx::data
