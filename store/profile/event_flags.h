#pragma once

#include "store/record.h"

namespace kmx::data {

// What the user hasn't looked at yet: flags that the core sets and clears, and counts that the
// database keeps itself.
struct ProfileEventFlags {
  enum Flag {
    Invite,
    Message,
    SystemMessage,
    Update,
    ShopFront,         // no count
    FeedNotification,  // no count
    ChannelNotification,
    ChannelUpdate,
  };

  static bool get(MasterDb& db, Flag flag);
  static std::uint64_t count(MasterDb& db, Flag flag);
  // Both answer whether the flag changed, and log errors.
  static bool set(MasterDb& db, Flag flag, bool value);
  static bool clearIfNone(MasterDb& db, Flag flag);  // while its count is 0
};

}  // namespace kmx::data
