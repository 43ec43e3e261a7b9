#pragma once

#include "store/record.h"

namespace kmx::data {

class User;

// What of a user the local user doesn't want to see or hear.
struct UserBlockedItem {
  struct Type {
    YUL_IM_VALUES(std::int32_t, All = 0, ContactInvitation = 1, NowPlaying = 2,
                  RecentUpdateDisplayName = 3, RecentUpdatePersonalMessage = 4,
                  RecentUpdateAvatar = 5, RecentUpdateApp = 6, IncomingMessage = 7,
                  OutgoingMessage = 8);
  };

  UserBlockedItem(UserUri user, Type::type type, std::optional<AppUri> app = std::nullopt)
      : user(std::move(user)), type(type), app(std::move(app)) {}
  UserBlockedItem(const ListRequest& request, const JsonReader& element);  // must be stored

  // Stores the item, or answers the one that exists. Adding and lifting a block of All or
  // IncomingMessage also queues a BlockedUserRequest.
  static UserBlockedItem add(MasterDb& db, const UserUri& user, Type::type type,
                             const std::optional<AppUri>& app = std::nullopt);
  static UserBlockedItem add(MasterDb& db, const JsonReader& element);
  // Whether anything was removed; a user that nothing refers to any more goes too.
  static bool remove(MasterDb& db, const UserUri& user, Type::type type,
                     const std::optional<AppUri>& app,
                     std::optional<RemovedUser>* removedUser = nullptr);
  // Lifts what keeps a user from being a contact, and appends the items.
  static void removeBlocks(MasterDb& db, const UserUri& user,
                           std::vector<UserBlockedItem>& removed);
  // Queues the block of somebody whose registration id has only now become known.
  static void queueBlock(MasterDb& db, const User& user);

  // A stored All matches every type.
  static bool exists(MasterDb& db, const UserUri& user, Type::type type,
                     std::optional<std::int64_t> pcid = std::nullopt);
  // Whether what this device sends is refused: its user is blocked, and no contact.
  static bool isRefused(MasterDb& db, const Pin& sender);
  // Whether his messages or invitations are refused. A block of either outlasts a new phone.
  static bool isBlocked(MasterDb& db, const UserUri& user) {
    return exists(db, user, Type::IncomingMessage) || exists(db, user, Type::ContactInvitation);
  }

  static std::vector<UserBlockedItem> loadOfUser(MasterDb& db, const UserUri& user);
  static bool loadAllOfType(MasterDb& db, Type::type type, std::vector<UserBlockedItem>& items);
  static bool loadAll(const ListRequest& request, std::vector<UserBlockedItem>& items);
  static bool loadMatching(const ListRequest& request, std::vector<UserBlockedItem>& items);

  void toJson(JsonWriter& element) const;

  UserUri user;
  Type::type type;
  std::optional<AppUri> app;
};

// The queue of blocks and unblocks that the profile service has yet to hear.
struct BlockedUserRequest {
  static std::optional<BlockedUserRequest> loadOldest(MasterDb& db);
  static void remove(MasterDb& db, std::int64_t id);
  static void removeAll(MasterDb& db);

  std::int64_t id = 0;
  std::int64_t registrationId = 0;
  std::optional<Pin> pin;
  std::optional<std::string> displayName;
  bool unblock = false;
};

}  // namespace kmx::data
