/*
 * Brings the contact list that the server sends into the database and tells the rest of the
 * program about it. The pieces of a list are gathered by append, then one of the two apply
 * functions writes the list and its version in a single transaction. An Application collects on
 * the way which contacts were listed and which users lost theirs, and its announce() must wait for
 * the commit. Changes of the user's own that are still queued take precedence over what the server
 * says. A false result means that nothing was committed.
 */
#include "messaging/hvx_messenger/contacts/server_list.h"

#include <set>

#include "messaging/hvx_messenger/contacts/contact_list.h"
#include "messaging/hvx_messenger/presence/profile_broadcast.h"
#include "messaging/users/user_manager.h"
#include "ports/ui/list_message.h"
#include "ports/ui/list_types.h"
#include "ports/ui/transaction.h"
#include "protocol/contacts/contact_list.h"
#include "protocol/packet.h"
#include "runtime/guarded.h"
#include "store/master_db.h"
#include "store/people/category.h"
#include "store/people/collateral_changes.h"
#include "store/people/contact.h"
#include "store/people/contact_list_request.h"
#include "store/profile/profile.h"
#include "ui_service/ui_messenger/contacts/recent_updates.h"
#include "ui_service/ui_messenger/lists/global_values.h"

namespace kmx::core {
namespace {

using data::Contact;
using data::ContactListRequest;
using Core = HvxMessenger::Neighbours;

// Gives "A" for "A,B". Without a comma find() returns npos, and substr then takes the whole text,
// which may be empty.
std::string firstPin(const ServerList::Contact& entry) {
  return entry.pins.substr(0, entry.pins.find(','));
}

// A contact without a device has no PIN.
data::User::Fields fieldsOf(const ServerList::Contact& entry) {
  data::User::Fields fields{.regId = entry.registrationId,
                            .displayName = entry.displayName,
                            .clientVersion = entry.clientVersion};
  const auto pin = firstPin(entry);
  // With a registrationId an empty PIN is simply left out. Without one the PIN is the sole
  // identity, so even an empty text goes to data::Pin, and the callers have to be ready for
  // invalid_pin.
  if (!fields.regId || !pin.empty()) fields.pin = data::Pin(pin);
  return fields;
}

// One application of a list: what it has changed, to be told once that is stored.
class Application {
 public:
  Application(HvxMessenger& messenger, const Core& core) : messenger_(messenger), core_(core) {}

  void add(const ServerList& list);
  bool removeUnlisted(const ServerList& list);
  void remove(const ServerList& list);
  void announce();

 private:
  void prv_add(ServerList::Contact entry, std::int64_t categoryId);
  bool prv_isBeingRemoved(const data::User::Fields& contact);
  void prv_keepOwnChanges(ServerList::Contact& entry, std::int64_t& categoryId);
  void prv_remove(Contact&& contact);

  HvxMessenger& messenger_;
  const Core& core_;
  std::vector<ContactListRequest> removals_;  // that the server has yet to hear of
  std::set<std::int64_t> neededRemovals_;     // of what it has listed
  // Filled by prv_add with both new and known contacts. removeUnlisted spares these, so it has to
  // run after add().
  std::vector<Contact> listed_;
  // The users whose contact was removed, kept until announce().
  std::vector<data::User> changed_;
};

void Application::add(const ServerList& list) {
  using Outcome = data::Category::Outcome;
  removals_ = ContactListRequest::loadRemovals(core_.db);
  for (const auto& entry : list.categories) {
    const auto isQueued = [&](auto type) {
      return ContactListRequest::hasCategoryRequest(core_.db, entry.id, type);
    };
    // A queued update or removal of the category is the user's own, so the server's name for it
    // isn't taken over. Its contacts are still gone through.
    if (!isQueued(ContactListRequest::Type::Update) &&
        !isQueued(ContactListRequest::Type::Remove)) {
      const auto [category, outcome] =
          data::Category::addOrUpdate(core_.db, entry.id, entry.name, entry.isDefault);
      if (outcome != Outcome::Unchanged) {
        publishCategory(core_, category, outcome == Outcome::Added);
      }
    }
    for (const auto& contact : entry.contacts) prv_add(contact, entry.id);
  }
}

bool Application::prv_isBeingRemoved(const data::User::Fields& contact) {
  bool isFound = false;
  for (const auto& removal : removals_) {
    // Doesn't stop at the first match: removeUnlisted deletes the removals that aren't marked
    // here, so a second one for the same contact would be lost.
    if (!removal.isOf(contact)) continue;
    neededRemovals_.insert(removal.id);
    isFound = true;
  }
  return isFound;
}

// What the user has changed holds over the server's list until that has heard of it.
void Application::prv_keepOwnChanges(ServerList::Contact& entry, std::int64_t& categoryId) try {
  using Type = ContactListRequest::Type;
  // Throws not_found for somebody who isn't a contact yet. There are no changes to keep then, and
  // the entry stays as the server sent it.
  const Contact contact(core_.db, data::User::find(core_.db, fieldsOf(entry)));
  for (const auto& change : ContactListRequest::loadOfContact(core_.db, contact.id)) {
    if (change.type == Type::Add) {  // it has
      ContactListRequest::removeById(core_.db, change.id);
    } else if (change.type == Type::Move) {
      categoryId = contact.user.details.categoryId;
    } else if (change.type == Type::Update) {
      // The server's names are withheld, while key and password are replaced by the stored ones,
      // since the queued update has yet to deliver ours.
      entry.displayName.reset();
      entry.nickname.reset();
      entry.encryptedEncryptionKey = contact.encryptedEncryptionKey;
      entry.registrationPassword = contact.registrationPassword;
      // Say a contact went from registrationId 7 to 9 and the server still lists 7: the entry is
      // given 9, so that the old id doesn't come back.
      if (change.oldRegistrationId && change.oldRegistrationId == entry.registrationId) {
        entry.registrationId = contact.user.regId;
      }
    }
  }
} catch (const data::not_found&) {  // a new one
}

void Application::prv_add(ServerList::Contact entry, std::int64_t categoryId) {
  // A reference into this function's own copy of the entry. After prv_keepOwnChanges it shows the
  // id that may have been replaced there, whereas fields still holds what the server listed.
  const auto& id = entry.registrationId;
  const auto refuse = [&] {
    // RemoveOnce and not Remove: if the server refuses a Remove as not in sync, the complete list
    // is fetched, and that could bring the same entry and the same refusal again.
    ContactListRequest::addRemoveOnce(core_.db, entry.pins, id, categoryId);
  };
  data::User::Fields fields;
  try {
    fields = fieldsOf(entry);
  } catch (const yul::pin::invalid_pin& error) {
    YUL_LOG(4) << messenger_
               << ": Ignoring invalid Contact in ContactListUpdate, and scheduling a remove "
                  "request: "
               << error.what();
    return refuse();
  }
  // The registrationId decides where there is one, and the PIN only where there is none. An entry
  // with our PIN but another registrationId is therefore not taken for ourselves.
  if (id ? id == core_.profile->registrationId : fields.pin == core_.profile.pin()) {
    YUL_LOG(4) << messenger_
               << ": Ignoring Contact in ContactListUpdate that matches the profile's "
                  "registrationId or pin, and scheduling a remove request:\npins="
               << entry.pins;
    return refuse();
  }

  // The user has deleted this contact and the server doesn't know yet. Storing the entry would
  // bring the contact back.
  if (prv_isBeingRemoved(fields)) return;
  prv_keepOwnChanges(entry, categoryId);
  const auto serverPin = id && fields.pin ? fields.pin->text() : firstPin(entry);
  auto& contact = listed_.emplace_back(
      Contact::addOrUpdate(core_.db, fieldsOf(entry), serverPin, entry.nickname,
                           entry.encryptedEncryptionKey, entry.registrationPassword, categoryId));
  // The list has no pictures.
  if (contact.isNew && !Contact::markAvatarDirty(core_.db, contact.id, false, {}, {})) {
    // Thrown so that the whole list is rolled back, version included, and not just this contact
    // left out.
    throw yul::db::db_error("Unable to mark a new contact's avatar");
  }
  core_.users.addBlockedUserRequests(contact.user.uri(),
                                     contact.user.collateral().removedBlockedItems);
}

bool Application::removeUnlisted(const ServerList& list) {
  std::set<std::int64_t> contactIds, keptCategories;
  std::vector<data::Category> categories;
  if (!Contact::loadAllIds(core_.db, contactIds)) {
    YUL_LOG(2) << messenger_ << ": Could not load existing contact ids; failing ContactListUpdate";
    return false;
  }
  if (!data::Category::loadAll(core_.db, categories)) {
    YUL_LOG(2) << messenger_ << ": Could not load existing Categories; failing ContactListUpdate";
    return false;
  }
  // What remains are contacts that we have and the server doesn't list.
  for (const auto& contact : listed_) contactIds.erase(contact.id);
  for (const auto& removal : removals_) {
    // A removal that matched no listed contact has nothing left to remove on the server, so its
    // row can go.
    if (!neededRemovals_.contains(removal.id)) ContactListRequest::removeById(core_.db, removal.id);
  }
  for (const auto& category : list.categories) keptCategories.insert(category.id);

  for (const auto id : contactIds) {
    auto contact = Contact::byId(core_.db, id);
    // Not listed may also mean not yet delivered. A contact whose addition is still queued stays,
    // and so must its category, or it would belong to none.
    if (Contact::hasNoPendingAdd(core_.db, id)) {
      prv_remove(std::move(contact));
    } else {
      keptCategories.insert(contact.user.details.categoryId);
    }
  }

  std::vector<std::string> gone;
  for (const auto& category : categories) {
    // A category goes if the server doesn't list it, no kept contact is in it and its own addition
    // isn't waiting in the queue.
    if (keptCategories.contains(category.id) ||
        ContactListRequest::hasCategoryRequest(core_.db, category.id,
                                               ContactListRequest::Type::Add)) {
      continue;
    }
    data::Category::remove(core_.db, category.id);
    gone.push_back(R"({"id":)" + std::to_string(category.id) + '}');
  }
  kmxds::sendList(core_.ui, kmxds::ListMessage::listRemove, kmxds::list::category, gone);
  return true;
}

void Application::remove(const ServerList& list) {
  removals_ = ContactListRequest::loadRemovals(core_.db);
  for (const auto& category : list.categories) {
    for (const auto& entry : category.contacts) {
      std::optional<Contact> contact;
      try {
        const auto fields = fieldsOf(entry);
        for (const auto& removal : removals_) {
          // The server has done by itself what this row was going to ask for.
          if (removal.isOf(fields)) ContactListRequest::removeById(core_.db, removal.id);
        }
        contact.emplace(core_.db, data::User::find(core_.db, fields));
      } catch (const yul::pin::invalid_pin& error) {
        YUL_LOG(4) << messenger_
                   << ": Ignoring invalid Contact in ContactListUpdate: " << error.what();
      } catch (const data::not_found&) {  // gone already
      }
      // Who was added again since is a contact.
      if (contact && Contact::hasNoPendingAdd(core_.db, contact->id))
        prv_remove(std::move(*contact));
    }
  }
}

void Application::prv_remove(Contact&& contact) {
  // Unlike in receiveDeleteContactBlob, queueRemove isn't set: here the server's list has already
  // lost the contact.
  changed_.push_back(Contact::remove(core_.db, std::move(contact), {.recordCollateral = true}));
}

void Application::announce() {
  // Guarded one by one, so that a failure with one user doesn't keep the others from being
  // processed.
  for (auto& user : changed_) yul::guarded(messenger_, [&] { core_.users.process(user); });
  for (auto& contact : listed_) yul::guarded(messenger_, [&] { core_.users.process(contact); });

  // While the account moves here, its contacts know nothing of this device.
  if (core_.profile->migrationPin) return;
  // Must come after the loops above, which need the known contacts too. From here on listed_ holds
  // new ones only.
  std::erase_if(listed_, [](const Contact& contact) { return !contact.isNew; });
  yul::guarded(messenger_,
               [&] { messenger_.profileBroadcast->sendNewContactNotifications(listed_); });
}

}  // namespace

// Adds to what earlier pieces have brought. A category that is spread over two pieces gets two
// entries with the same id, which add() handles one after the other. A missing key or password
// becomes an empty text.
void ServerList::append(const yul::yul_im::ContactListUpdate& piece) {
  for (const auto& category : piece.categories) {
    categories.push_back({.id = category->id,
                          .name = category->name,
                          .isDefault = category->type == yul::yul_im::Category::Type::Default});
    for (const auto& contact : category->contacts) {
      categories.back().contacts.push_back(
          {.pins = contact->pins,
           .registrationId = contact->registrationId,
           .clientVersion = contact->clientVersion,
           .displayName = contact->displayName,
           .nickname = contact->nickName,
           .encryptedEncryptionKey = contact->encryptedEncryptionKey.value_or(""),
           .registrationPassword = contact->registrationPassword.value_or("")});
    }
  }
}

void publishCategory(const Core& core, const data::Category& category, bool isNew) {
  using Kind = kmxds::ListMessage;
  kmxds::sendList(core.ui, isNew ? Kind::listAdd : Kind::listChange, kmxds::list::category,
                  std::span(&category, 1));
  // The default category is also a global value of its own in the UI, which the list message
  // doesn't renew.
  if (category.isDefault) core.uiMessenger.globals->publish("defaultCategory");
}

bool applyContactListAddOrUpdate(HvxMessenger& messenger, const Core& core, const ServerList& list,
                                 std::uint32_t version, bool isFull) {
  // The contacts that an account brings along are no news.
  std::optional<RecentUpdates::Suppression> quiet;
  // Declared outside the try block so that it lasts until the function returns and covers
  // announce() as well.
  if (core.profile.setupState() != data::SyncState::Success) {
    quiet.emplace(*core.uiMessenger.recentUpdates);
  }
  Application application(messenger, core);
  try {
    UiTransaction transaction(core.db, core.ui);
    application.add(list);
    if (isFull && !application.removeUnlisted(list)) return false;
    // Checked after removeUnlisted, which may have taken the default category away. The new one
    // and its queued request belong to the same transaction as the list.
    if (!data::Category::hasDefault(core.db)) {
      YUL_LOG(5) << messenger << ": Update from server removed default category; re-adding";
      messenger.contactList->addDefaultCategory();
    }
    // Stored with the contacts, so the version can't run ahead of them. If it did, the next fetch
    // would begin after changes that were never applied.
    if (!core.profile.update({{.contactListVersion = version}})) {
      throw yul::db::db_error("Unable to save the new contact list version");
    }
    transaction.commit();
  } catch (const yul::db::db_error& error) {
    YUL_LOG(2) << messenger << ": Could not apply ContactListUpdate Add/Update: " << error.what();
    return false;
  }
  application.announce();
  // Comes after the commit and under a guard: if it fails, the list is still applied and the
  // result stays true.
  if (isFull) yul::guarded(messenger, [&] { core.db.database().analyze(); });
  YUL_LOG(5) << messenger << ": Applied ContactListUpdate to the device contact list";
  return true;
}

bool applyContactListRemove(HvxMessenger& messenger, const Core& core, const ServerList& list,
                            std::uint32_t version) {
  Application application(messenger, core);
  try {
    // A plain database transaction is enough, as remove() sends nothing to the UI; the affected
    // users are processed in announce().
    yul::db::Transaction transaction(core.db.database());
    application.remove(list);
    if (!core.profile.update({{.contactListVersion = version}})) {
      YUL_LOG(2) << messenger
                 << ": Could not apply ContactListUpdate Remove; Unable to save the new contact "
                    "list version";
      // Leaves before the commit, so the removals made above are undone along with the version.
      return false;
    }
    transaction.commit();
  } catch (const yul::db::db_error& error) {
    YUL_LOG(2) << messenger << ": Could not apply ContactListUpdate Remove: " << error.what();
    return false;
  }
  application.announce();
  YUL_LOG(5) << messenger << ": Applied the ContactListUpdate Remove";
  return true;
}

}  // namespace kmx::core
