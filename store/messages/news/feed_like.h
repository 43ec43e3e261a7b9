#pragma once

#include "store/record.h"

namespace kmx::data {

// One of the likes of a recent update.
struct FeedLike {
  // The likes of "recentUpdateId", or the "newest".
  static bool loadMatching(const ListRequest& request, std::vector<FeedLike>& likes);
  void toJson(JsonWriter& element) const;

  std::int64_t recentUpdateId = 0;
  UserUri user;
  std::int64_t timestamp = 0;
};

}  // namespace kmx::data
