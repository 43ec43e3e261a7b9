/*
 * Keeps the stored blocks in step with the profile service. A change is stored first and then
 * marked in the blockUser flag; processBlockedUserRequests sends the oldest stored request, and
 * the result handler deletes it and calls the method again until none is left. The flags blockUser
 * and blockedUsersList carry the outstanding work between these calls. Fetched lists are applied
 * by BlockListSync in one transaction and shown to the user only after the commit.
 */
#include <set>

#include "messaging/users/user_manager.h"
#include "ports/ui/list_message.h"
#include "ports/ui/list_types.h"
#include "runtime/json/reader.h"
#include "runtime/log/log.h"
#include "services/profile_service/bus_client.h"
#include "store/master_db.h"
#include "store/people/collateral_changes.h"
#include "store/profile/server_requests_state.h"
#include "store/query.h"

// Blocks go to the profile service one at a time. Only when none waits are its lists fetched, which
// then hold over what is stored here.
namespace kmx::core {

using data::UserBlockedItem;
using yul::json::parser::Array;
using Type = UserBlockedItem::Type;

namespace {

// Makes the stored items equal to the service's lists, and remembers what the user must be shown.
class BlockListSync {
 public:
  BlockListSync(const UserManager& users, db::MasterDb& db) : users_(users), db_(db) {}

  // Called once for each type with sets of its own, so somebody may be in both lists. The set
  // blocked starts with what is stored and grows by additions, while named collects whom the
  // service lists. If users 1 and 2 are stored and 2 and 3 are listed, 3 is added, and 1 is
  // removed if he has a registration id.
  void apply(Type::type type, const Array& listed) {
    std::vector<UserBlockedItem> stored;
    if (!UserBlockedItem::loadAllOfType(db_, type, stored)) {
      // Thrown, not just logged, so that the caller doesn't reach its commit.
      throw yul::db::db_error("Failed to load blocked items");
    }
    YUL_LOG(5) << users_ << ": Syncing blocked user: " << stored.size() << " local, "
               << listed.size() << " new";
    std::set<data::UserUri> blocked, named;
    for (const auto& item : stored) blocked.insert(item.user);

    for (const auto& element : listed) {
      // The try stands inside the loop so that one malformed element doesn't cost the rest of the
      // list.
      try {
        named.insert(prv_take(type, element.asObject(), blocked));
      } catch (const yul::json::parser::exception& error) {
        YUL_LOG(4) << users_ << ": Ignoring invalid blocked item " << element.path() << "; "
                   << error.what();
      }
    }

    for (auto& item : stored) {
      // The service can't know of somebody without a registration id.
      if (named.contains(item.user) || !data::User(db_, item.user.value()).regId) continue;
      std::optional<data::RemovedUser> removedUser;
      UserBlockedItem::remove(db_, item.user, type, std::nullopt, &removedUser);
      if (removedUser) removedUsers_.push_back(*removedUser);
      removedItems_.push_back(std::move(item));
    }
  }

  // Reports what both calls of apply gathered, removals first. New blocks travel in the collateral
  // changes of each changed user.
  void show(kmxds::MessageSender& ui) {
    users_.publishRemoved(removedUsers_);
    sendList(ui, kmxds::ListMessage::listRemove, kmxds::list::userBlockedItem, removedItems_);
    for (auto& user : changedUsers_) users_.process(user);
  }

 private:
  data::UserUri prv_take(Type::type type, const data::JsonReader& element,
                         std::set<data::UserUri>& blocked) {
    const auto name = element.getOptionalString("name");
    auto user = data::User::findOrCreate(db_, {.regId = element.get("regId").asInt64()});
    const auto uri = user.uri();
    auto& added = user.collateral().addedBlockedItems;
    // False for somebody who is stored already or listed twice, so add is tried at most once for
    // each person and type.
    if (blocked.insert(uri).second) {
      // A contact can't be blocked, and stays what he is.
      data::succeeds([&] { added.push_back(UserBlockedItem::add(db_, uri, type)); });
    }
    if (user.displayName.empty()) user.update(db_, {.displayName = name});
    // The uri was taken above because user is moved from here. Somebody merely confirmed as
    // blocked, without any change, isn't shown again.
    if (user.isNew || user.changes || !added.empty()) changedUsers_.push_back(std::move(user));
    return uri;
  }

  const UserManager& users_;
  db::MasterDb& db_;
  std::vector<data::User> changedUsers_;
  std::vector<data::RemovedUser> removedUsers_;
  std::vector<UserBlockedItem> removedItems_;
};

}  // namespace

UserBlockedItem UserManager::addBlockedItem(const data::JsonReader& element) {
  YUL_LOG(6) << *this << ": Adding new blocked item via JSON";
  auto item = UserBlockedItem::add(core_.db, element);
  markBlockUserRequestNeeded();
  return item;
}

UserBlockedItem UserManager::addBlockedItem(const data::UserUri& user, Type::type type,
                                            const std::optional<data::AppUri>& app) {
  auto item = UserBlockedItem::add(core_.db, user, type, app);
  markBlockUserRequestNeeded();
  return item;
}

// False means that nothing was removed, and then no request is marked.
bool UserManager::removeBlockedItem(const data::UserUri& user, Type::type type,
                                    const std::optional<data::AppUri>& app,
                                    std::optional<data::RemovedUser>* removedUser) {
  if (!UserBlockedItem::remove(core_.db, user, type, app, removedUser)) return false;
  markBlockUserRequestNeeded();
  return true;
}

void UserManager::addBlockedUserRequests(const data::UserUri& user,
                                         std::vector<UserBlockedItem>& removed) {
  UserBlockedItem::removeBlocks(core_.db, user, removed);
  if (!removed.empty()) markBlockUserRequestNeeded();
}

// The flag must be set before processing, which passes over stored requests while blockUser isn't
// dirty. A db_error from setDirty reaches the caller, unlike in markBlockedUsersListNeeded.
void UserManager::markBlockUserRequestNeeded() {
  core_.dueRequests.blockUser.setDirty(true);
  processBlockedUserRequests();
}

void UserManager::markBlockedUsersListNeeded() {
  try {
    core_.dueRequests.blockedUsersList.setDirty(true);
  } catch (const yul::db::db_error& error) {
    YUL_LOG(2) << *this << ": Failed to set BlockedUsersListNeeded flag dirty: " << error.what();
    return;
  }
  processBlockedUserRequests();
}

// Either sends one block request and leaves the rest to its result handler, or, with none stored,
// clears the flag and goes on to the lists.
void UserManager::processBlockedUserRequests() try {
  if (auto& due = core_.dueRequests.blockUser; due.dirty()) {
    if (const auto request = data::BlockedUserRequest::loadOldest(core_.db)) {
      core_.bus.blockUser(*request, [this](std::int64_t id) { prv_onBlockUserResult(id); });
      return;
    }
    due.setDirty(false);
  }
  prv_requestBlockedUsers();
} catch (const yul::db::db_error& error) {
  YUL_LOG(2) << *this << ": Error when processing blocked user requests: " << error.what();
}

void UserManager::prv_onBlockUserResult(std::int64_t requestId) {
  try {
    data::BlockedUserRequest::remove(core_.db, requestId);
  } catch (const yul::db::db_error& error) {
    // The same request would go out again at once, and for as long as the database fails.
    YUL_LOG(2) << *this << ": Failed to record successful block result: " << error.what();
    return;
  }
  processBlockedUserRequests();
}

void UserManager::prv_requestBlockedUsers() {
  auto& due = core_.dueRequests.blockedUsersList;
  if (!due.dirty()) return;
  // The copy is made when the request goes out, not when the answer comes. The lambda is mutable
  // because clear() is called on its own copy.
  core_.bus.requestBlockedUsers([this, asked = data::ServerRequestsState::Flag::Copy(due)](
                                    const Array& blocked, const Array& blockedBy,
                                    std::uint64_t latestTimestamp) mutable {
    // The lists may lack the user's newest blocks, and applying them would undo these.
    // blockedUsersList isn't cleared on this path, so the lists are asked for again once the
    // stored requests are through.
    if (core_.dueRequests.blockUser.dirty()) {
      YUL_LOG(5) << *this
                 << ": Stopping blocked user sync because changes were made while waiting for a "
                    "response; Will retry later";
      return processBlockedUserRequests();
    }
    try {
      BlockListSync sync(*this, core_.db);
      db::Transaction transaction(core_.db);
      sync.apply(Type::IncomingMessage, blocked);
      sync.apply(Type::OutgoingMessage, blockedBy);
      data::BlockedUserRequest::removeAll(core_.db);  // the service needn't hear its own news
      asked.clear();
      transaction.commit();

      // After the commit, so that lists which couldn't be stored are neither shown nor
      // acknowledged.
      sync.show(core_.ui);
      core_.bus.ackBlockList(latestTimestamp);
      processBlockedUserRequests();
    } catch (const yul::db::db_error& error) {
      YUL_LOG(4) << *this << ": Failed to update blocked users: " << error.what();
    }
  });
}

}  // namespace kmx::core
