#pragma once

#include <cstdint>
#include <string>

#include "groups/common/uri.h"
#include "groups/forward.h"

namespace kgx::data {

struct GroupPictureComment {
  static constexpr char listType[] = "groupPictureComment";
  void toJson(JsonWriter& element) const;

  std::string id;
  std::uint64_t timestamp;  // milliseconds since 1970
  utils::Uri senderUri;
  std::string text;  // that of a like ends in zeroWidthSpace
};

}  // namespace kgx::data
