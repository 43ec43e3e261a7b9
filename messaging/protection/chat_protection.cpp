/*
 * Keeps the protected state and the key of chats in step with a user's protection flag and the
 * shared secret in the key store. updateChatProtection settles on one key, applies it to the
 * one-to-one chats and the private contact chat, and then admits a protected user to conferences
 * that wait for him. disableProtection goes the other way inside one transaction. The flag on the
 * user, not the presence of a key, decides whether a chat becomes protected, so it has to be set
 * before updateChatProtection is called. The remaining handlers pass archiving and organisation
 * changes on to the user interface.
 */
#include "messaging/protection/chat_protection.h"

#include <algorithm>
#include <array>
#include <utility>

#include "messaging/conversations/chats/conferences.h"
#include "messaging/conversations/publisher.h"
#include "messaging/protection/key_exchanges.h"
#include "messaging/users/user_manager.h"
#include "ports/ui/global.h"
#include "ports/ui/list_message.h"
#include "ports/ui/list_types.h"
#include "ports/ui/transaction.h"
#include "runtime/log/log.h"
#include "runtime/text/printed.h"
#include "security/crypto_error.h"
#include "security/key_store/key_store_manager.h"
#include "store/master_db.h"
#include "store/people/collateral_changes.h"
#include "store/people/emittable_user.h"
#include "ui_service/ui_messenger/account/profile_requests.h"
#include "ui_service/ui_messenger/contacts/recent_updates.h"

namespace kmx::core {

using data::Conversation;
using data::Participant;
using data::User;
using kmxds::ListMessage;
using yul::crypto::crypto_error;
using yul::db::db_error;

void ChatProtection::updateChatProtection(User& user,
                                          const std::optional<std::string>& sharedSecret) {
  // A secret handed in wins, and the stored one is then not read. This runs outside the lambda
  // below, so a failed lookup ends the call before any chat is touched.
  const auto key = sharedSecret ? sharedSecret : prv_sharedSecret(user);
  // Each kind of chat has its own try, so a data::not_found for one doesn't keep the other from
  // being updated. A db_error is rethrown and skips the rest, conferences included.
  const auto update = [&](const char* kind, const auto& align) {
    try {
      align();
    } catch (const data::not_found&) {
    } catch (const db_error& error) {
      YUL_LOG(3) << owner_ << ": Failed to update protection for " << kind << " chat with " << user
                 << ": " << error.what();
      throw;
    }
  };
  update("contact", [&] { prv_alignContactChat(user, key, sharedSecret.has_value()); });
  update("private", [&] {
    auto chat = privateChatWith(user);
    prv_align(chat, user, key);
  });
  if (user.protectionEnabled) prv_admitToConferences(user);
}

std::optional<std::string> ChatProtection::prv_sharedSecret(const User& user) const try {
  // With the flag off the key store isn't asked, so disableProtection can align chats without
  // needing the key.
  if (!user.protectionEnabled) return std::nullopt;
  std::string secret;
  core_.db.keyStore().load(user.sharedKeyName(), secret);
  return secret;
} catch (const crypto_error& error) {
  YUL_LOG(3) << owner_ << ": Failed to lookup " << user << " shared secret key: " << error.what();
  // Callers handle db_error only, so a key store failure is turned into one.
  throw db_error(error.what());
}

void ChatProtection::prv_alignContactChat(User& user, const std::optional<std::string>& key,
                                          bool isNewKey) {
  bool isNews = false;
  auto chats = Conversation::loadOneToOneChats(core_.db, user);
  // The |= matters: it calls prv_align for each chat, where a short-circuiting || would stop
  // aligning after the first visible change.
  for (auto& chat : chats) isNews |= prv_align(chat, user, key);
  if (chats.empty()) {
    // Without a new secret a missing chat stays missing; only a fresh exchange is worth opening
    // one for.
    if (!isNewKey) return;
    const Conversation chat(core_.db, user);  // is born protected
    core_.conversations.publisher->publishChanges(chat);
    isNews = true;
  }
  if (isNews && isNewKey) core_.conversations.publisher->setHasNewMessage();
}

// Tells whether the user sees a change.
bool ChatProtection::prv_align(Conversation& chat, const User& user,
                               const std::optional<std::string>& key) {
  const bool wasProtected = chat.has(Conversation::Protected);
  // Done even if the flag stays the same, so that a renewed key reaches a chat that is already
  // protected.
  chat.setProtected(user.protectionEnabled, key);
  // A protected chat that merely gets a new key returns false here: it was true and still is true.
  // Going from false to true returns true, unless the chat is hidden.
  if (wasProtected == user.protectionEnabled || chat.isHidden()) return false;
  core_.conversations.publisher->publishConversation(ListMessage::listChange, chat);
  return true;
}

Conversation ChatProtection::privateChatWith(const User& user) const {
  auto chat = Conversation::loadPrivateContactChat(core_.db);
  // The participant itself isn't used. The call is here for the data::not_found it throws when the
  // user isn't in this chat.
  Participant::loadByConversationAndUser(core_.db, chat, user);
  return chat;
}

std::vector<Conversation> ChatProtection::prv_conferencesWith(const User& user) const {
  std::vector<Conversation> conferences;
  // A failed load becomes an exception, so that an empty result means that there are no such
  // conferences.
  if (!Conversation::loadProtectedConferences(core_.db, user, conferences)) {
    throw db_error(yul::string::printed("Failed to load protected conferences for ", user));
  }
  return conferences;
}

// Those that have waited for keys to send him theirs with.
void ChatProtection::prv_admitToConferences(const User& user) {
  for (auto& conference : prv_conferencesWith(user)) {
    const auto participant = Participant::loadByConversationAndUser(core_.db, conference, user);
    if (participant.state != Participant::State::KeyExchange) continue;
    std::vector<std::unique_ptr<User>> invitees;
    // addParticipants takes ownership of its users, and this one belongs to the caller, so a
    // separate object is loaded by id.
    invitees.push_back(std::make_unique<User>(core_.db, user.id));
    core_.conversations.conferences->addParticipants(std::move(invitees), conference);
  }
}

bool ChatProtection::disableProtection(User& user) try {
  UiTransaction transaction(core_.db, core_.ui);
  const auto& taken = std::as_const(user).collateral().changedChats;  // on the device that he is on
  for (auto& conference : prv_conferencesWith(user)) {
    // Conferences already among the collateral changes are left out, so participantLeft isn't run
    // for them here.
    if (std::ranges::find(taken, conference.id, &Conversation::id) != taken.end()) continue;
    core_.conversations.conferences->participantLeft(
        user, conference, yul::yul_im::ConfLeaveReason::ProtectionDisabled, data::now());
  }
  user.setProtectionEnabled(core_.db, false);
  try {
    // The flag is off by now, so this finds no key, sets the chats to unprotected and admits him
    // to no conference.
    updateChatProtection(user);
  } catch (const db_error& error) {
    YUL_LOG(3) << owner_ << ": Failed to update protection of chats with " << user
               << " after disabling protection: " << error.what() << "; continuing anyway";
  }
  owner_.keyExchanges->retireAll(user);
  try {
    removeKeys(user);
  } catch (const crypto_error& error) {
    // Keys left behind don't bring protection back: prv_sharedSecret looks at the flag first.
    YUL_LOG(3) << owner_ << ": Failed to delete protection keys for " << user << ": "
               << error.what();
  }
  transaction.commit();

  // Reached only after the commit, so the user interface isn't told of a change that could still
  // fail. False means either that the flag didn't change or, from the handler below, that a
  // db_error ended the work before the commit.
  if (!(user.changes & User::ProtectionChanged)) return false;
  core_.users.emitUser(user);
  return true;
} catch (const db_error& error) {
  YUL_LOG(3) << owner_ << ": Failed to discard protection flag and keys for " << user << ": "
             << error.what();
  return false;
}

void ChatProtection::removeKeys(const User& user) {
  // The first failure ends the loop, so the names after it keep their keys.
  for (const auto& name : {user.signingKeyName(), user.encryptionKeyName(), user.sharedKeyName()}) {
    core_.db.keyStore().remove(name);
  }
}

void ChatProtection::onArchivingChanged(bool enabled) try {
  using State = data::RecentUpdate::ProtectedState;
  core_.uiMessenger.recentUpdates->broadcast(
      {.type = data::RecentUpdate::Type::Protected,
       .protectedState = enabled ? State::ArchivingEnabled : State::ArchivingDisabled});
  noteProtectionChanged({.archiving = true});
} catch (const db_error& error) {
  YUL_LOG(3) << owner_
             << ": Failed to add recent update or set protectionChanged global for change to "
                "archiving becoming "
             << (enabled ? "en" : "dis") << "abled: " << error.what();
}

void ChatProtection::noteProtectionChanged(const data::ProtectionChanged& changed) {
  // What the user hasn't seen of earlier changes stays.
  const auto raised = [](bool flag) { return flag ? std::optional(true) : std::nullopt; };
  // A false flag becomes "no value" rather than false. For {.archiving = true} the update gets
  // nothing, nothing and true, and the other two flags keep what is stored.
  data::ProtectionChanged::update(core_.db, raised(changed.allowed), raised(changed.preferred),
                                  raised(changed.archiving));
  // Loaded again to send the merged record, not just the flags of this call.
  kmxds::sendGlobalRecord(core_.ui, "protectionChanged", data::ProtectionChanged::load(core_.db));
}

void ChatProtection::onOrgInfoUpdate(const data::OrgInfo::Update& update) try {
  const auto org = data::OrgInfo::load(core_.db);
  data::EmittableUser local(data::UserUri(0));
  local.org = {org.orgId,      org.firstName, org.lastName, org.email,
               org.department, org.title,     org.readOnly};
  // Sent on every update, before the checks below that concern the display name alone.
  sendList(core_.ui, ListMessage::listChange, kmxds::list::user, std::array{local});

  // Names that the organisation prescribes are also those that contacts see.
  if (!org.readOnly || !(update.firstName || update.lastName)) return;
  // The update only tells which names changed; both are taken from the stored record. "Ann" and
  // "Lee" give "Ann Lee", while "Ann" and an empty last name give "Ann" without a trailing space.
  const auto* blank = org.firstName.empty() || org.lastName.empty() ? "" : " ";
  const auto name = org.firstName + blank + org.lastName;
  if (name.empty()) {
    YUL_LOG(5) << owner_
               << ": Skipping display name update when both first and last name are empty";
  } else {
    core_.uiMessenger.profile->update({.displayName = name});
  }
} catch (const db_error& error) {
  YUL_LOG(2) << owner_ << ": Failed to load OrgInfo when updating displayName: " << error.what();
}

}  // namespace kmx::core
