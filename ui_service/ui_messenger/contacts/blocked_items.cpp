/*
 * Adds and lifts blocks on users and clears away what a new block would have kept out. A block can
 * come as a list element, by naming a user who may not be stored yet, or through the deletion of
 * an invitation. Wherever blocks are added, the database work runs in a transaction, and what
 * can't be rolled back follows its commit: chats are removed, and invitations are withdrawn or
 * rejected. Elements of a list are handled one by one, so that an invalid one is logged and
 * skipped.
 */
#include "ui_service/ui_messenger/contacts/blocked_items.h"

#include <array>

#include "messaging/conversations/removal/message_removal.h"
#include "messaging/hvx_messenger/presence/profile_broadcast.h"
#include "messaging/invitations/invitation_manager.h"
#include "messaging/users/user_manager.h"
#include "ports/ui/transaction.h"
#include "protocol/packet.h"
#include "store/apps/app.h"
#include "store/messages/news/recent_update.h"
#include "store/people/contact.h"
#include "store/people/invitation.h"
#include "ui_service/ui_messenger/elements.h"

namespace kmx::core {

using data::Invitation;
using data::User;
using data::UserBlockedItem;
using data::UserUri;
using Type = UserBlockedItem::Type;

namespace {

using Core = UiMessenger::Neighbours;

constexpr std::uint32_t platformUnignored = 8;  // a state in a PlatformNotification

// These two are nested: whatever ends chats ends invitations as well, but ContactInvitation leaves
// the chats alone. A type such as NowPlaying does neither.
bool endsChats(Type::type type) { return type == Type::All || type == Type::IncomingMessage; }
bool endsInvitations(Type::type type) { return endsChats(type) || type == Type::ContactInvitation; }

void removeBlockedRecentUpdates(const Core& core, const UserBlockedItem& item) {
  using Update = data::RecentUpdate::Type;
  // Left empty, it doesn't narrow the removal to one kind of update. That is meant for All, and
  // for RecentUpdateApp, where the item's app does the narrowing.
  std::optional<Update::type> hidden;
  switch (item.type) {
    case Type::All:
    case Type::RecentUpdateApp:
      break;
    case Type::NowPlaying:
      hidden = Update::NowPlayingMessage;
      break;
    case Type::RecentUpdateDisplayName:
      hidden = Update::DisplayName;
      break;
    case Type::RecentUpdatePersonalMessage:
      hidden = Update::PersonalMessage;
      break;
    case Type::RecentUpdateAvatar:
      hidden = Update::Avatar;
      break;
    // Types that concern no updates, such as IncomingMessage, must leave here: going on with
    // hidden empty would remove updates of every kind.
    default:
      return;
  }
  std::vector<std::int64_t> removed;
  data::RecentUpdate::removeMatching(core.db, item.user, hidden, true,
                                     item.app ? std::optional(item.app->value()) : std::nullopt,
                                     removed);
  sendKeys(core.ui, ListMessage::listRemove, list::recentUpdate, "id", removed);
}

// Deletes the user's invitations. Those that were sent to him are appended, to be withdrawn once
// the block is stored.
void removeInvitationsOfBlockedUser(const UiMessenger& self, const Core& core, const User& user,
                                    std::vector<Invitation>& pending) {
  std::vector<Invitation> sent;
  // Loaded before the removal below, since the stored invitations are needed later to withdraw
  // them. They are found by PIN, so a user without one yields none. A failed load is only logged
  // and doesn't stop the block.
  if (user.pin &&
      !Invitation::loadByPin(core.db, *user.pin, Invitation::Direction::Outbound, sent)) {
    YUL_LOG(3) << self
               << ": Failed to load any pending contact invitation sent to blocked user pin="
               << *user.pin << "; unable to revoke any that may be pending; ignoring";
  }
  const auto removed = Invitation::removeAllOfUser(core.db, user.uri());
  if (!removed.empty()) core.invitations.publishRemoved(removed);
  std::ranges::move(sent, std::back_inserter(pending));
}

void withdraw(const Core& core, const std::vector<Invitation>& invitations) {
  for (const auto& invitation : invitations) core.invitations.withdrawInvitation(invitation);
}

void removeContactChats(const UiMessenger& self, const Core& core, const UserUri& uri) try {
  // The callers come here after their commit, when the block already stands; so an error is logged
  // and not passed on, and a user who no longer exists simply has no chats to remove.
  core.conversations.removal->removeContactChats(User(core.db, uri.value()));
} catch (const data::not_found&) {
} catch (const DbError& error) {
  YUL_LOG(3) << self << ": Failed to remove contact chats for user URI=" << uri << ": "
             << error.what() << "; ignoring";
}

// The user of "addUserBlockedItem", whom the core may not have met yet.
User findOrCreate(db::MasterDb& db, const data::JsonReader& body) {
  const User::Fields fields{.regId = body.getOptionalInt64("regId"),
                            .pin = body.getOptional<data::Pin>("pin"),
                            .displayName = body.getOptionalString("displayName")};
  // A display name alone can't identify anybody.
  if (!fields.regId && !fields.pin) throw JsonError("regId or pin must be provided");
  auto user = User::findOrCreate(db, fields);
  // A user who was found by his PIN may lack the registration ID; it is filled in, but one that is
  // already set isn't replaced.
  if (fields.regId && !user.regId) user.assignRegId(db, *fields.regId);
  return user;
}

}  // namespace

void BlockedItems::add(const data::ListRequest& request, const JsonArray& elements) {
  std::vector<UserBlockedItem> added;
  std::vector<Invitation> pending;
  forEachElement(
      elements,
      [&](const JsonNode& element) {
        // Each element has its own transaction, so a failure undoes that element alone and the
        // blocks before it stay.
        UiTransaction transaction(core_.db, core_.ui);
        auto item = core_.users.addBlockedItem(element.asObject());
        removeBlockedRecentUpdates(core_, item);
        // Collected apart from pending and moved there only after the commit. Otherwise an element
        // that fails halfway would have its invitations withdrawn although its block was rolled
        // back.
        std::vector<Invitation> sent;
        if (endsInvitations(item.type)) {
          removeInvitationsOfBlockedUser(owner_, core_, User(core_.db, item.user.value()), sent);
        }
        transaction.commit();
        added.push_back(std::move(item));
        std::ranges::move(sent, std::back_inserter(pending));
      },
      [&](const JsonNode&, const char* error) {
        YUL_LOG(3) << owner_ << ": Ignoring error adding userBlockedItem: " << error;
      });

  for (const auto& item : added) {
    if (endsChats(item.type)) removeContactChats(owner_, core_, item.user);
  }
  // One message reports all the stored blocks and answers the request; the withdrawals come after
  // it.
  sendList(core_.ui, ListMessage::listAdd, list::userBlockedItem, added, answerTo(request));
  withdraw(core_, pending);
}

void BlockedItems::remove(const data::ListRequest&, const JsonArray& elements) {
  std::vector<JsonNode> removed;
  std::vector<data::RemovedUser> removedUsers;
  for (const auto& node : elements) {
    try {
      const auto element = node.asObject();
      std::optional<data::AppUri> app;
      // A missing and an empty "typeUri" both mean a block that isn't tied to an app, so an empty
      // text is never parsed as a URI.
      if (!element.getOptionalString("typeUri").value_or("").empty()) {
        app = element.get("typeUri").as<data::AppUri>();
      }
      std::optional<data::RemovedUser> removedUser;
      core_.users.removeBlockedItem(element.get("userUri").as<UserUri>(),
                                    element.get("type").as<Type::type>(), app, &removedUser);
      if (removedUser) removedUsers.push_back(*removedUser);
      // Reached only if nothing was thrown, so the interface is told of just those blocks that
      // were lifted. It gets its own elements back as they came.
      removed.push_back(node);
    } catch (const JsonError& error) {
      YUL_LOG(3) << owner_ << ": Ignoring remove of invalid blocked item: " << error.what();
    } catch (const DbError& error) {
      YUL_LOG(2) << owner_ << ": Ignoring error removing blocked item: " << error.what();
    }
  }
  sendList(core_.ui, ListMessage::listRemove, list::userBlockedItem, removed);
  // Lifting a block can take the user's record with it. Such users are published after the list
  // above, which still refers to them.
  core_.users.publishRemoved(removedUsers);
}

void BlockedItems::removePlatformIgnoredUsers(const data::ListRequest&, const JsonArray& elements) {
  std::vector<JsonNode> removed;
  ProfileBroadcast::Addresses unignored;
  // Whether the user isn't ignored any more.
  const auto unignore = [&](const UserUri& uri) {
    try {
      data::Contact contact(core_.db, uri);
      if (!contact.blockedByUser) return true;
      data::Contact::Changes changes{data::ContactWithPin(contact.user)};
      changes.isBlockedByUser = false;
      if (!data::Contact::update(core_.db, changes)) {
        YUL_LOG(3) << owner_ << ": Error removing " << list::platformIgnoredUsers
                   << " list element; failed to unset the IsBlockedByUser flag for "
                   << contact.user;
        // The flag is still set, so the element has to stay in the interface's list.
        return false;
      }
      unignored.push_back(contact.user.address());
    } catch (const data::not_found&) {
    }
    return true;
  };
  forEachElement(
      elements,
      [&](const JsonNode& element) {
        if (unignore(element.asObject().get("uri").as<UserUri>())) removed.push_back(element);
      },
      [&](const JsonNode&, const char* error) {
        YUL_LOG(3) << owner_ << ": Ignoring error removing " << list::platformIgnoredUsers
                   << " list element: " << error;
      });

  sendList(core_.ui, ListMessage::listRemove, list::platformIgnoredUsers, removed);
  // Without a changed flag there is nobody to notify.
  if (unignored.empty()) return;
  core_.hvxMessenger.profileBroadcast->sendPlatformNotification({}, unignored, platformUnignored,
                                                                std::nullopt, false);
}

void BlockedItems::addUserBlockedItem(const UiRequest& request) try {
  const auto types = request.body.get("types").asArray();
  // One transaction spans all the types, unlike in add(), because they share a user who may have
  // been created in it.
  UiTransaction transaction(core_.db, core_.ui);
  auto user = findOrCreate(core_.db, request.body);
  std::vector<UserBlockedItem> added;
  std::vector<Invitation> pending;
  forEachElement(
      types,
      [&](const JsonNode& name) {
        const auto type = name.as<Type::type>();
        // Only All, IncomingMessage and ContactInvitation are accepted here; types that merely
        // hide updates are skipped.
        if (!endsInvitations(type)) {
          YUL_LOG(3) << owner_ << ": Ignoring invalid blocked item type: " << type;
          return;
        }
        auto item = core_.users.addBlockedItem(user.uri(), type);
        // Runs for each accepted type, but the first run has deleted the invitations, so a second
        // finds none and pending gets no duplicates.
        removeInvitationsOfBlockedUser(owner_, core_, user, pending);
        added.push_back(std::move(item));
      },
      [&](const JsonNode&, const char* error) {
        YUL_LOG(3) << owner_ << ": Ignoring error adding UserBlockedItem: " << error;
      });
  if (added.empty()) return;  // and a user that was made for it goes again
  transaction.commit();

  // Follows the commit, and precedes the list whose items refer to this user.
  core_.users.process(user);
  // One type that ends chats is enough, and the chats are removed once however many there are.
  if (std::ranges::any_of(added, endsChats, &UserBlockedItem::type)) {
    removeContactChats(owner_, core_, user.uri());
  }
  sendList(core_.ui, ListMessage::listAdd, list::userBlockedItem, added);
  withdraw(core_, pending);
} catch (const DbError& error) {
  YUL_LOG(3) << owner_ << ": Failed to process addUserBlockedItem: " << error.what();
}

void BlockedItems::contactInvitationDelete(const UiRequest& request) {
  const auto id = data::idMember(request.body);
  const bool ignore = request.body.get("ignore").asBool();
  const bool sendResponse = request.body.get("sendResponse").asBool();

  // Both answer whether the invitation is gone.
  const auto justRemove = [&] {
    std::optional<data::RemovedUser> removedUser;
    if (!Invitation::remove(core_.db, id, &removedUser)) return false;
    // Pointer and count pass the single value as a range, without a container.
    if (removedUser) core_.users.publishRemoved({&*removedUser, 1});
    core_.invitations.publishRemoved({id});
    return true;
  };
  std::vector<Invitation> pending;
  // Stores two blocks, against invitations and against messages, and deletes the invitations in
  // between. On a DbError it returns false, and the caller then leaves without a commit, so
  // neither block remains.
  const auto block = [&](const User& user) {
    const auto add = [&](Type::type type) {
      sendList(core_.ui, ListMessage::listAdd, list::userBlockedItem,
               std::array{core_.users.addBlockedItem(user.uri(), type)});
    };
    try {
      add(Type::ContactInvitation);
      removeInvitationsOfBlockedUser(owner_, core_, user, pending);
      add(Type::IncomingMessage);
      return true;
    } catch (const DbError& error) {
      YUL_LOG(2) << owner_
                 << ": Unable to mark invitations and messages as blocked for user, id=" << user.id
                 << ": " << error.what();
      return false;
    }
  };

  try {
    // Loaded before anything is deleted, because its user and direction are still needed after the
    // commit.
    const Invitation invitation(core_.db, id);
    UiTransaction transaction(core_.db, core_.ui);
    if (!(ignore ? block(invitation.user) : justRemove())) return;
    transaction.commit();

    if (ignore) removeContactChats(owner_, core_, invitation.user.uri());
    // An invitation that was received is rejected only on request; with "sendResponse" false it
    // goes without a word to its sender. One that was sent is withdrawn here if it was just
    // removed; with "ignore" set, block() has collected the user's sent invitations in pending,
    // and a second withdrawal here would repeat that.
    if (invitation.direction == Invitation::Direction::Inbound) {
      if (sendResponse) core_.invitations.rejectInvitation(invitation);
    } else if (!ignore) {
      core_.invitations.withdrawInvitation(invitation);
    }
    withdraw(core_, pending);
  } catch (const DbError& error) {
    YUL_LOG(2) << owner_ << ": Unable to delete invitation, id=" << id << ": " << error.what();
  }
}

}  // namespace kmx::core
