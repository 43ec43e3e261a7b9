#include "ui_service/ui_messenger/contacts/contact_requests.h"

#include <array>

#include "messaging/hvx_messenger/contacts/contact_keys.h"
#include "messaging/hvx_messenger/contacts/contact_list.h"
#include "messaging/users/user_manager.h"
#include "ports/ui/transaction.h"
#include "protocol/packet.h"
#include "store/people/category.h"
#include "store/people/contact.h"
#include "store/people/emittable_user.h"
#include "transfer/avatars/avatar_manager.h"
#include "ui_service/ui_messenger/elements.h"

namespace kmx::core {

using data::Category;
using data::Contact;
using data::UserUri;

namespace {

struct CategoryKey {
  void toJson(data::JsonWriter& element) const { element.addNumber("id", id); }

  std::int64_t id;
};

}  // namespace

void ContactRequests::contactRemove(const UiRequest& request) {
  const bool ignore = request.body.getOptionalBool("ignore").value_or(false);
  const auto uri = request.body.get("uri").as<UserUri>();
  try {
    Contact contact(core_.db, uri);
    auto& contactKeys = *core_.hvxMessenger.contactKeys;
    const auto keys = contactKeys.keysOnTheWay(contact);
    auto user = Contact::remove(core_.db, std::move(contact),
                                {.ignore = ignore, .queueRemove = true, .recordCollateral = true});
    for (const auto& key : keys) contactKeys.sendDeleteContactBlob(user.address(), key);
    core_.avatars.removeUserAvatars(user.id);
    core_.hvxMessenger.contactList->processContactListRequests();
    core_.users.process(user);
    if (ignore) core_.users.markBlockUserRequestNeeded();
  } catch (const data::not_found&) {
    // The interface shows a contact that there isn't.
    sendKeys(core_.ui, ListMessage::listRemove, list::contact, "uri", std::array{uri});
  } catch (const DbError& error) {
    YUL_LOG(2) << owner_ << ": Unable to delete contact: " << error.what();
  }
}

void ContactRequests::requestAllContacts(const UiRequest& request) {
  std::vector<data::User> users;
  if (!Contact::loadAllUsers(core_.db, users)) return;
  core_.users.sendUsers(
      ListMessage::listElements, users,
      {.destination = request.source, .cookie = request.body.getOptionalString("cookie")});
}

void ContactRequests::requestChangeCategory(const UiRequest& request) {
  std::vector<UserUri> users;
  for (const auto& uri : request.body.get("contacts").asArray()) users.push_back(uri.as<UserUri>());
  const auto category = request.body.get("newCategoryId").asInt64();
  if (prv_changeCategory(category, users))
    core_.hvxMessenger.contactList->processContactListRequests();
}

bool ContactRequests::prv_changeCategory(std::int64_t category,
                                         const std::vector<UserUri>& users) try {
  for (const auto& uri : users) {
    const Contact contact(core_.db, uri);
    Contact::Changes changes(contact);
    changes.categoryId = Category(core_.db, category).id;  // one that exists
    if (!Contact::update(core_.db, changes)) {
      YUL_LOG(2) << owner_ << ": Error updating categoryId for contact, uri=" << uri;
      return false;
    }
    sendCategoryContents(ListMessage::listRemove, contact.user.details.categoryId, uri);
    sendCategoryContents(ListMessage::listAdd, category, uri);
    data::EmittableUser::emitContactChange(core_.ui, uri, changes);
  }
  return true;
} catch (const DbError& error) {
  YUL_LOG(2) << owner_ << ": Error handling JSON requestChangeCategory object: " << error.what();
  return false;
}

void ContactRequests::removeCategories(const data::ListRequest& request,
                                       const JsonArray& elements) try {
  const auto defaultId = Category::loadDefault(core_.db).id;
  UiTransaction transaction(core_.db, core_.ui);
  std::vector<CategoryKey> removed;
  for (const auto& node : elements) {
    try {
      const auto element = node.asObject();
      const auto id = element.get("id").asInt64();
      YUL_LOG(6) << owner_ << ": Removing category; json={\"id\":" << id << '}';
      std::vector<UserUri> contacts;
      if (!Category::loadContents(core_.db, id, contacts)) {
        YUL_LOG(3) << owner_ << ": Failed to lookup contacts for categoryId=" << id
                   << "; not removing";
        continue;
      }
      // A contact who stayed behind would be shown nowhere.
      if (prv_changeCategory(defaultId, contacts) && Category::remove(request, element)) {
        removed.push_back({id});
      } else {
        YUL_LOG(3) << owner_ << ": Failed to remove category";
      }
    } catch (const JsonError& error) {
      YUL_LOG(3) << owner_ << ": Ignoring category remove: " << error.what();
    }
  }
  transaction.commit();
  sendList(core_.ui, ListMessage::listRemove, list::category, removed);
  core_.hvxMessenger.contactList->processContactListRequests();
} catch (const DbError& error) {
  YUL_LOG(3) << owner_ << ": Failed to lookup default category: " << error.what()
             << "; can't remove category";
}

void ContactRequests::sendCategoryContents(ListMessage::type kind, std::int64_t category,
                                           const UserUri& user) const {
  sendKeys(core_.ui, kind, list::categoryContents, "userUri", std::array{user},
           {.id = std::to_string(category)});
}

}  // namespace kmx::core
