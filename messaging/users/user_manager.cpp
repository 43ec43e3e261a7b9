/*
 * Finds, updates and announces the people known to the service. getUser stores what a message
 * tells of a user in one transaction and only then passes the changes on: prv_processChanges
 * informs chats, device and recent updates, and emitUser picks the message for the user interface.
 * The change bits and isNew gathered in the User object drive all of this, so the same object must
 * go through the steps. ScopedUser takes back a new user whom nothing came to refer to.
 */
#include "messaging/users/user_manager.h"

#include <array>
#include <ostream>
#include <utility>

#include "messaging/conversations/texts/message_resending.h"
#include "messaging/protection/chat_protection.h"
#include "ports/device/sdk_receiver.h"
#include "ports/relay/envelope.h"
#include "ports/ui/list_message.h"
#include "ports/ui/list_types.h"
#include "protocol/packet_info.h"
#include "runtime/guarded.h"
#include "store/master_db.h"
#include "store/people/account_move.h"
#include "store/people/collateral_changes.h"
#include "store/people/contact_list_request.h"
#include "store/people/emittable_user.h"
#include "store/profile/settings.h"
#include "store/query.h"
#include "ui_service/ui_messenger/contacts/contact_requests.h"
#include "ui_service/ui_messenger/contacts/recent_updates.h"

namespace kmx::core {

using data::User;
using kmxds::ListMessage;
namespace list = kmxds::list;

namespace {

// Those about protection, which an organisation sets for all its members alike.
using yul::yul_im::Capabilities;
// prv_update copies only these bits from the own profile to a user of the same organisation, so
// the profile's other capabilities aren't ascribed to him.
constexpr std::uint32_t organisationCapabilities =
    Capabilities::ProtectionAllowed | Capabilities::ProtectionSupported |
    Capabilities::ProtectionPreferred | Capabilities::ProtectionAutoPassphrase;

}  // namespace

std::ostream& operator<<(std::ostream& out, const UserManager&) {
  return out << "kmx::core::UserManager";
}

// Without an envelope or packet info both fields keep their defaults.
GetUserOptions::GetUserOptions(const EnvelopeIn* envelope) {
  if (!envelope || !envelope->packetInfo) return;
  clientVersion = envelope->packetInfo->clientVersion;
  capabilities = envelope->packetInfo->clientCapabilities;
}

UserManager::UserManager(Neighbours neighbours) : core_(std::move(neighbours)) {}

std::unique_ptr<User> UserManager::getUser(const data::Pin& pin, const GetOptions& options) {
  // Covers lookup and update together: an exception from either leaves before the commit and
  // before anything is announced.
  db::Transaction transaction(core_.db);
  auto user = std::make_unique<User>(prv_findOrCreate(pin, options));
  prv_update(*user, options);
  transaction.commit();

  prv_processChanges(*user, options.feedId, false);
  if (!user->isNew && (user->changes & User::ProtectionChanged)) {
    // An error is only logged, as the record is committed by now and the caller gets it all the
    // same.
    try {
      core_.protection.chats->updateChatProtection(*user);
    } catch (const yul::db::db_error& error) {
      YUL_LOG(3) << *this << ": Failed to update protection of chats with " << *user
                 << " after protection changed: " << error.what();
    }
  }
  return user;
}

// Whose device it is has been settled before the message is handled (see AccountPins).
User UserManager::prv_findOrCreate(const data::Pin& pin, const GetOptions& options) {
  const User::Fields fields{.pin = pin};
  // A registration id takes precedence over create, since its account may be known under another
  // PIN. With neither option the user is only looked up.
  auto user = options.registrationId ? data::moveAccount(core_.db, *options.registrationId, pin)
              : options.create       ? User::findOrCreate(core_.db, fields)
                                     : User::find(core_.db, fields);
  // Id 0 is the local user, whose record the updates that follow mustn't touch.
  if (user.id == 0) throw yul::db::db_error("Refusing to look up the local user by PIN");
  return user;
}

void UserManager::prv_update(User& user, const GetOptions& options) {
  auto& db = core_.db;
  User::Fields fields{.displayName = options.displayName, .clientVersion = options.clientVersion};
  if (!fields.clientVersion && user.isNew) fields.clientVersion = AssumedClient::version;
  auto capabilities = options.capabilities;
  // Capabilities from the message win, then those already stored; the assumed ones apply only if
  // there are neither. If the value is still unset below, setFlags isn't called.
  if (!capabilities && !user.capabilities) capabilities = AssumedClient::capabilities;
  if (options.sameOrganisation) {
    // With an empty id fields.orgId stays unset instead of being set to an empty string.
    if (auto orgId = data::OrgInfo::load(db).orgId; !orgId.empty()) fields.orgId = std::move(orgId);
    // The OR only adds. If the own profile has ProtectionAllowed but not ProtectionPreferred, the
    // user gains the first, and keeps the second if he had it.
    capabilities = capabilities.value_or(user.capabilities) |
                   (core_.profile->clientCapabilities & organisationCapabilities);
  }
  user.update(db, fields);
  if (capabilities) user.setFlags(db, *capabilities, core_.profile);

  if (options.clearLastConnectedTime && user.lastConnectedTime) {
    YUL_LOG(5) << *this << ": Clearing lastConnectedTime for " << user;
    user.setLastConnectedTime(db, std::nullopt);
    user.loadContactFields(db);
  }

  // The server's list holds the client version, and a name in place of none.
  const auto& oldName = user.previousDisplayName;
  // A PIN in place of a name counts as no name. Replacing it by a real name is thus sent to the
  // server's list, while a change from one real name to another isn't, unless the client version
  // changed too.
  const bool gotName =
      (user.changes & User::DisplayNameChanged) && (oldName.empty() || yul::pin::isValid(oldName));
  if (user.isContact() && (gotName || (user.changes & User::ClientVersionChanged))) {
    data::ContactListRequest::addUpdate(db, *user.contactId);
  }
}

// isNew is tested first, so a user known before isn't removed here even if nothing refers to him.
void UserManager::removeNewUnreferencedUser(User& user) try {
  if (!user.isNew || !user.removeIfUnreferenced(core_.db)) return;
  publishRemoved(std::array{data::RemovedUser{user.uri(), user.pin}});
} catch (const yul::db::db_error& error) {
  YUL_LOG(2) << *this << ": Failed to remove new unreferenced " << user << ": " << error.what();
}

void UserManager::process(User& user) const { prv_processChanges(user, std::nullopt, false); }

// For a new contact suppress is true, so NewContact is broadcast in place of notices about name
// and version. The user goes out before the contact entry, which refers to him only by uri.
void UserManager::process(data::Contact& contact) const {
  prv_processChanges(contact.user, std::nullopt, contact.isNew);
  if (!contact.isNew) return;
  const auto uri = contact.user.uri();
  sendKeys(core_.ui, ListMessage::listAdd, list::contact, "uri", std::array{uri});
  core_.uiMessenger.recentUpdates->broadcast(
      {.contactId = contact.id, .type = data::RecentUpdate::Type::NewContact});
  core_.uiMessenger.contacts->sendCategoryContents(ListMessage::listAdd,
                                                   contact.user.details.categoryId, uri);
}

void UserManager::prv_processChanges(User& user, const std::optional<std::string>& feedId,
                                     bool suppress) const {
  if (user.changes & User::PinChanged) core_.conversations.resending->followToNewDevice(user);

  // Keys belong to a device. Where there were some, their end shows the user anew.
  const bool hasKeys = std::as_const(user).collateral().hasKeysOfDevice;
  if (hasKeys) data::succeeds([&] { core_.protection.chats->updateChatProtection(user); });
  // The order of the conditions counts, as disableProtection acts as well as answers: it runs only
  // for a changed PIN without keys. If it returns true, emitUser below is skipped so that the user
  // isn't shown twice.
  const bool isShown = (user.changes & User::PinChanged) && !hasKeys &&
                       core_.protection.chats->disableProtection(user);

  if (user.isContact() && !suppress) {
    if (user.changes & User::ClientVersionChanged) {
      data::succeeds([&] { core_.sdk.contactClientVersionChanged(data::ContactWithPin(user)); });
    }
    if (user.changes & User::DisplayNameChanged) {
      data::succeeds([&] {
        core_.sdk.contactDisplayNameChanged(data::ContactWithPin(user), user.displayName);
      });
      core_.uiMessenger.recentUpdates->broadcast({.contactId = user.contactId,
                                                  .type = data::RecentUpdate::Type::DisplayName,
                                                  .oldData = user.previousDisplayName,
                                                  .newData = user.displayName,
                                                  .feedId = feedId});
    }
  }
  if (!isShown) emitUser(user);
}

// The first branch that fits decides, so a record both new and removed goes out only as removed.
void UserManager::emitUser(const User& user) const {
  core_.uiMessenger.recentUpdates->sendCollateralChanges(user.collateral());

  // What a contact tells may have been stored since the record was loaded.
  const auto sendWhole = [&](ListMessage::type kind) {
    if (!user.isContact()) return sendUsers(kind, {&user, 1});
    const User stored(core_.db, user.id);
    sendUsers(kind, {&stored, 1});
  };
  if (user.isRemoved) {
    sendKeys(core_.ui, ListMessage::listRemove, list::user, "uri", std::array{user.uri()});
  } else if (user.isNew) {
    sendWhole(ListMessage::listAdd);
    // A PIN that was assigned later is among the collateral changes.
    if (user.pin && !(user.changes & User::PinChanged)) {
      sendList(core_.ui, ListMessage::listAdd, list::pinToUser,
               std::array{data::PinToUser(*user.pin, user.uri())});
    }
  } else if (user.changes & User::WholeElement) {
    sendWhole(ListMessage::listElements);
  } else if (user.changes & ~User::CapabilitiesChanged) {
    // CapabilitiesChanged alone doesn't get here and sends no user element; together with a
    // further bit it does.
    sendUsers(ListMessage::listChange, {&user, 1});
  }
}

void UserManager::sendUsers(ListMessage::type kind, std::span<const User> users,
                            const kmxds::SendArgs& args) const {
  auto next = users.begin();
  // Each call moves next on by one, so there may be at most users.size() calls. It refers to
  // locals and mustn't be kept beyond this method.
  const auto writeNext = [&](yul::json::Array& elements) {
    const auto& user = *next++;
    data::EmittableUser shown(user);
    // The local user carries the profile's apps; for others, protection support is worked out
    // against the own profile.
    if (user.id == 0) {
      core_.profile.emitProfileApps(shown);
    } else {
      shown.isProtectionSupported = User::isProtectionSupported(user, core_.profile);
    }
    auto element = elements.addObject();
    shown.toJson(element);
  };
  sendElements(core_.ui, kind, list::user, users.size(), writeNext, args);
}

void UserManager::publishRemoved(std::span<const data::RemovedUser> users) const {
  // Users without a PIN are left out of the second message: of two users, one with a PIN, two uris
  // and one pin go out.
  std::vector<data::Pin> pins;
  for (const auto& user : users) {
    if (user.pin) pins.push_back(*user.pin);
  }
  sendKeys(core_.ui, ListMessage::listRemove, list::user, "uri", users);
  sendKeys(core_.ui, ListMessage::listRemove, list::pinToUser, "pin", pins);
}

ScopedUser::~ScopedUser() {
  if (kept_ || !user_) return;
  // An exception that left a destructor would end the program, so the removal runs inside guarded.
  yul::guarded(users_, [this] { users_.removeNewUnreferencedUser(*user_); });
}

}  // namespace kmx::core
