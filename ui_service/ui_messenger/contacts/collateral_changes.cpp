/*
 * Passes on what a change to the stored people brought with it, to the interface and to other
 * parts of the core. One set of changes is worked through in a fixed order: contacts, invitations,
 * chats and recent updates come before the removed users, then follow transfers, blocks, PINs and
 * key exchanges. Besides list messages this has lasting effects: transfers and key exchanges are
 * cancelled, and the deletion of contact blobs is sent. Records that may have changed or vanished
 * meanwhile are loaded again before they are shown.
 */
#include "store/people/collateral_changes.h"

#include "messaging/conversations/publisher.h"
#include "messaging/hvx_messenger/contacts/contact_keys.h"
#include "messaging/invitations/invitation_manager.h"
#include "messaging/protection/key_exchanges.h"
#include "messaging/users/user_manager.h"
#include "ports/device/sdk_receiver.h"
#include "protocol/packet.h"
#include "transfer/transfer_records.h"
#include "ui_service/ui_messenger/contacts/contact_requests.h"
#include "ui_service/ui_messenger/contacts/recent_updates.h"
#include "ui_service/ui_messenger/elements.h"

namespace kmx::core {
namespace {

// Lets sendList write an invitation in its form for changes. It holds only a reference, so it
// mustn't outlive the changes it was made from.
struct InvitationChange {
  void toJson(data::JsonWriter& element) const { invitation.changeToJson(element); }

  const data::Invitation& invitation;
};

}  // namespace

// What refers to a user goes before he does, so that the interface never holds a loose reference.
void RecentUpdates::sendCollateralChanges(const data::CollateralChanges& changes) {
  if (changes.empty()) return;
  auto& ui = core_.ui;
  const auto sendRemoved = [&](const char* type, const char* key, const auto& keys) {
    sendKeys(ui, ListMessage::listRemove, type, key, keys);
  };

  // Moving is a removal from the old category followed by an addition to the new one.
  for (const auto& [user, oldCategory, newCategory] : changes.movedContacts) {
    owner_.contacts->sendCategoryContents(ListMessage::listRemove, oldCategory, user);
    owner_.contacts->sendCategoryContents(ListMessage::listAdd, newCategory, user);
  }
  std::vector<InvitationChange> invitations;
  for (const auto& invitation : changes.updatedInvitations) invitations.push_back({invitation});
  sendList(ui, ListMessage::listChange, list::pendingContact, invitations);
  if (!changes.removedInvitations.empty()) {
    core_.invitations.publishRemoved(changes.removedInvitations);
  }
  sendRemoved(list::conversation, "conversationUri", changes.removedChats);
  sendRemoved(list::recentUpdate, "id", changes.removedUpdates);
  prv_sendChangedUpdates(changes.changedUpdates);
  sendRemoved(list::profileBoxItem, "itemId", changes.removedAppBoxItems);
  sendRemoved(list::profileBox, "boxId", changes.removedAppBoxes);
  sendRemoved(list::tpaDownloadInvitation, "id", changes.removedDownloadInvitations);
  sendRemoved(list::platformIgnoredUsers, "uri", changes.removedSdkIgnoredUsers);
  prv_sendRemovedContacts(changes);
  if (!changes.platform.empty()) core_.sdk.platformChanged(changes.platform);

  for (const auto& user : changes.affectedUsers) core_.users.emitUser(user);
  for (const auto& chat : changes.changedChats) {
    data::succeeds([&] {  // protection may have ended since
      // The chat is read afresh, so that its current state is published. The marks of what was
      // added and changed are copied from the set of changes, which knows what happened to this
      // chat.
      auto stored = data::Conversation::loadById(core_.db, chat.id);
      stored.added = chat.added;
      stored.changed = chat.changed;
      core_.conversations.publisher->publishChanges(stored);
    });
  }
  core_.users.publishRemoved(changes.removedUsers);
  for (const auto& pin : changes.pinsAffected) {
    core_.transfers.records->cancelAndRemoveUnreferenced(
        data::FileTransfer::AbortReason::RemoteIdentityChanged, {.pin = pin});
  }
  sendList(ui, ListMessage::listRemove, list::userBlockedItem, changes.removedBlockedItems);
  sendList(ui, ListMessage::listAdd, list::userBlockedItem, changes.addedBlockedItems);
  // Removals go before additions. They name only the PIN, so if a PIN passes from one user to
  // another and is in both lists, the opposite order would delete the new entry.
  sendRemoved(list::pinToUser, "pin", changes.removedPinToUsers);
  sendList(ui, ListMessage::listAdd, list::pinToUser, changes.addedPinToUsers);
  sendList(ui, ListMessage::listChange, list::pinToUser, changes.updatedPinToUsers);

  std::vector<std::int64_t> exchangeIds;
  for (const auto& exchange : changes.removedKeyExchanges) exchangeIds.push_back(exchange.id);
  sendRemoved(list::userKeyExchange, "id", exchangeIds);
  // The exchanges are cancelled only after the interface was told to drop them.
  for (const auto& exchange : changes.removedKeyExchanges) {
    core_.protection.keyExchanges->cancelKeyExchange(exchange);
  }

  // Both are cleared last, after the chats and updates above have been published.
  core_.conversations.publisher->clearHasNewMessage();
  clearHasNewUpdate();
}

void RecentUpdates::prv_sendChangedUpdates(const std::vector<std::int64_t>& ids) {
  std::vector<data::RecentUpdate> updates;
  for (const auto id : ids) {
    // Each update is loaded on its own, so one that has been deleted or can't be read is left out
    // and the rest are still sent.
    try {
      updates.push_back(data::RecentUpdate::loadById(core_.db, id));
    } catch (const data::not_found&) {
      YUL_LOG(5) << owner_
                 << ": Recent update may have been deleted before sending collateral changes; "
                    "ignoring";
    } catch (const DbError& error) {
      YUL_LOG(3) << owner_
                 << ": Ignoring database error while sending collateral changes: " << error.what();
    }
  }
  if (!updates.empty()) sendList(core_.ui, ListMessage::listElements, list::recentUpdate, updates);
}

void RecentUpdates::prv_sendRemovedContacts(const data::CollateralChanges& changes) {
  std::vector<data::UserUri> users;
  for (const auto& contact : changes.removedContacts) users.push_back(contact.user);
  // All contacts leave the main list in one message; their categories are then updated one by one.
  sendKeys(core_.ui, ListMessage::listRemove, list::contact, "uri", users);
  for (const auto& [category, user, pin, key] : changes.removedContacts) {
    owner_.contacts->sendCategoryContents(ListMessage::listRemove, category, user);
    // The deletion is addressed to the contact's PIN and names the key, so without either of them
    // there is nothing to send.
    if (pin && key) {
      core_.hvxMessenger.contactKeys->sendDeleteContactBlob(
          yul::yul_im::RecipientAddress(pin->text()), key);
    }
  }
}

}  // namespace kmx::core
