#pragma once

#include <set>

#include "store/keys/user_key_exchange.h"
#include "store/messages/conversations/conversation.h"
#include "store/people/blocking.h"
#include "store/people/invitation.h"
#include "store/people/user.h"

namespace kmx::data {

// What else changed when a user or contact did: the user interface is told once the transaction is
// committed.
struct CollateralChanges {
  struct MovedContact {
    UserUri user;
    std::int64_t oldCategory, newCategory;
  };
  struct RemovedContact {
    std::int64_t categoryId;
    UserUri user;
    std::optional<Pin> pin;
    std::optional<std::string> encryptedEncryptionKey;
  };

  std::vector<User> affectedUsers;
  std::vector<RemovedUser> removedUsers;
  std::vector<UserBlockedItem> addedBlockedItems;
  std::vector<UserBlockedItem> removedBlockedItems;
  std::vector<MovedContact> movedContacts;
  std::vector<RemovedContact> removedContacts;
  std::vector<Invitation> updatedInvitations;
  std::vector<std::int64_t> removedInvitations;
  std::vector<ConversationUri> removedChats;
  std::vector<Conversation> changedChats;
  std::vector<std::int64_t> removedUpdates;
  std::vector<std::int64_t> changedUpdates;
  std::set<Pin> pinsAffected;  // their file transfers end
  std::vector<protocol::AppBoxUri> removedAppBoxes;
  std::vector<protocol::AppBoxItemUri> removedAppBoxItems;
  std::vector<protocol::DownloadInvitationUri> removedDownloadInvitations;
  std::vector<UserUri> removedSdkIgnoredUsers;
  std::vector<Pin> removedPinToUsers;
  std::vector<PinToUser> addedPinToUsers;
  std::vector<PinToUser> updatedPinToUsers;
  std::vector<UserKeyExchange::Removed> removedKeyExchanges;
  std::vector<std::int64_t> platform;
  bool hasKeysOfDevice = false;  // the user, who has moved there

  bool empty() const;  // whatever the removed key exchanges
};

std::ostream& operator<<(std::ostream& out, const CollateralChanges& changes);

}  // namespace kmx::data
