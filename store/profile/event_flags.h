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

  // The same, by name.
  static bool setHasNewInvite(MasterDb& db, bool value) { return set(db, Invite, value); }
  static bool clearHasNewInvite(MasterDb& db) { return clearIfNone(db, Invite); }
  static std::uint64_t newInviteCount(MasterDb& db) { return count(db, Invite); }
  static bool setHasNewMessage(MasterDb& db, bool value) { return set(db, Message, value); }
  static bool clearNewMessage(MasterDb& db) { return clearIfNone(db, Message); }
  static bool setHasNewSystemMessage(MasterDb& db, bool value) {
    return set(db, SystemMessage, value);
  }
  static bool clearHasNewSystemMessageIfNone(MasterDb& db) {
    return clearIfNone(db, SystemMessage);
  }
  static bool setHasNewUpdate(MasterDb& db, bool value) { return set(db, Update, value); }
  static bool clearHasNewUpdate(MasterDb& db) { return clearIfNone(db, Update); }
  static bool setHasNewShopFront(MasterDb& db, bool value) { return set(db, ShopFront, value); }
  static bool setHasNewFeedNotification(MasterDb& db, bool value) {
    return set(db, FeedNotification, value);
  }
  static bool setHasNewChannelNotification(MasterDb& db, bool value) {
    return set(db, ChannelNotification, value);
  }
  static bool clearHasNewChannelNotification(MasterDb& db) {
    return clearIfNone(db, ChannelNotification);
  }
  static bool setHasNewChannelUpdate(MasterDb& db, bool value) {
    return set(db, ChannelUpdate, value);
  }
  static bool clearHasNewChannelUpdate(MasterDb& db) { return clearIfNone(db, ChannelUpdate); }
};

}  // namespace kmx::data
