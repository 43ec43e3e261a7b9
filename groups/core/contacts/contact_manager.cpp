/*
 * Finds contacts by pin, contact id, registration id or URI, and tells the user interface of them.
 * A registered contact comes from the database; a member without one is put together from the
 * records of the group. One person can therefore have two URIs, one by contact id and one by group
 * and pin. The manager remembers the second kind as it hands them out, so that later news of the
 * contact can be sent under both.
 */
#include "groups/core/contacts/contact_manager.h"

#include "groups/common/files.h"
#include "groups/common/record_names.h"
#include "groups/core/contacts/contact_updates.h"
#include "groups/core/contacts/self_contact.h"
#include "groups/storage/database_manager.h"
#include "runtime/log/log.h"

namespace kgx::core {

using utils::Uri;

// Both helpers get a reference to a manager that is still being built, so their constructors may
// rely only on members set up before them.
ContactManager::ContactManager(Neighbours neighbours, Options options)
    : core_(neighbours),
      options(std::move(options)),
      self(std::make_unique<SelfContact>(*this, core_)),
      incoming(std::make_unique<ContactUpdates>(*this, core_)) {
  // Inside this body options names the parameter, which has been moved from; the method sees the
  // member instead.
  createAvatarDirectory();
  profiler_.log("ready");
}

// Defined here, where SelfContact and ContactUpdates are complete types, as deleting them through
// their pointers requires.
ContactManager::~ContactManager() = default;

void ContactManager::createAvatarDirectory() const {
  // An empty path means failure, which is only logged: the manager works on without the directory.
  if (utils::paths::createAvatarDir(options.photosDirectory, options.directoryMode).empty()) {
    YUL_LOG(2) << logName << ": Cannot create avatar path";
  } else {
    YUL_LOG(4) << logName << ": Avatar path created";
  }
}

std::filesystem::path ContactManager::avatarFile(std::uint32_t contactId) const {
  return utils::paths::getContactFilePath(options.photosDirectory, contactId, false);
}

std::optional<data::Contact> ContactManager::getContactForPin(const Pin& member) {
  auto contact = core_.db.getKGXContact(member);
  if (!contact) YUL_LOG(5) << logName << ": Could not get contact(pin)";
  return contact;
}

std::optional<data::Contact> ContactManager::getContactById(std::uint32_t contactId) {
  return core_.db.getKGXContactById(contactId);
}

std::optional<data::Contact> ContactManager::getContactByRegistrationId(
    std::int64_t registrationId) {
  return core_.db.getKGXContact(registrationId);
}

// Never empty, unlike the lookups above, since a member who isn't stored still gets a contact made
// from the group's records.
std::optional<data::Contact> ContactManager::getContact(std::uint32_t groupId, const Pin& member) {
  return prv_getContactFromGroup(groupId, member);
}

// His own, else the one that his inviter gave him.
std::string ContactManager::prv_nameInGroup(std::uint32_t groupId, const Pin& member) {
  auto name = core_.db.getRecord(groupId, TableId::MemberInfo, keys::name(member));
  if (!name) {
    name = core_.db.getRecord(groupId, TableId::MemberInfo, keys::temporaryName(member));
    YUL_LOG(5) << logName
               << (name ? ": located name for pin via tmp name"
                        : ": could not locate name for pin=" + member.text());
  }
  // A record without text gives an empty name, the same as no record.
  return name && name->text() ? *name->text() : "";
}

data::Contact ContactManager::prv_getContactFromGroup(std::uint32_t groupId, const Pin& member) {
  const std::int64_t registrationId = core_.db.getRegistrationIdFromPin(groupId, member);
  // A registration id of 0 means none. One that leads to no stored contact is still passed on to
  // the contact built below.
  if (registrationId) {
    if (auto stored = getContactByRegistrationId(registrationId)) return *stored;
  }
  data::Contact contact(prv_nameInGroup(groupId, member), member, getContactURI(groupId, member),
                        registrationId);
  // The record only tells that there is an avatar; the path comes from the member's pin and the
  // time from the file.
  if (core_.db.hasRecord(groupId, TableId::MemberInfo, keys::avatar(member))) {
    contact.avatar = utils::paths::getAvatarPath(options.photosDirectory, member.text(), false);
    contact.avatarTime = utils::file::last_write_time(*contact.avatar);
  } else {
    YUL_LOG(5) << logName << ": could not locate avatar for pin";
  }
  return contact;
}

std::optional<data::Contact> ContactManager::getContact(const Uri& uri) {
  std::optional<data::Contact> contact;
  if (uri.type() == Uri::Type::GroupContact) {
    // A URI with a contact id is looked up by that alone; otherwise it needs a group id and is
    // resolved by group and pin. Other types find nothing.
    if (const auto contactId = uri.getContactId()) {
      contact = getContactById(*contactId);
    } else if (const auto groupId = uri.getSubId()) {
      contact = getContact(*groupId, uri.getPin());
    }
  }
  if (!contact) {
    YUL_LOG(2) << logName << ": Could not find contact for uri: " << uri;
  } else if (contact->uri != uri) {
    YUL_LOG(6)
        << logName
        << ": Uri from located contact not equal to the one by which the contact was requested."
        << contact->uri << " not equal " << uri;
    // A member's URI can lead to a contact stored under its contact id. The answer carries the URI
    // that was asked for, so that the caller can match the two.
    contact->uri = uri;
  }
  return contact;
}

Pin ContactManager::getPinFromUri(const Uri& uri) {
  const auto contactId = uri.getContactId();
  // Without a contact id the pin is part of the URI and no lookup is needed. A contact id that
  // can't be found gives the empty pin, which callers must expect.
  if (!contactId) return uri.getPin();
  if (const auto contact = getContactById(*contactId)) return contact->pin;
  YUL_LOG(2) << logName << ": Could not locate contact.";
  return {};
}

std::string ContactManager::getContactNameFromPin(std::uint32_t groupId, const Pin& member) {
  return prv_getContactFromGroup(groupId, member).displayName;
}

Uri ContactManager::prv_remember(Uri uri) {
  // Only URIs that contain a group are kept, since otherUri looks for no others.
  if (uri.hasSubId()) knownUris_.insert(uri.text());
  return uri;
}

Uri ContactManager::getContactURI(std::uint32_t groupId, const Pin& member) {
  return prv_remember(core_.db.getContactURI(groupId, member));
}

Uri ContactManager::getContactURI(std::uint32_t groupId, const database::Record& record) {
  return prv_remember(core_.db.getCreatorUri(groupId, record));
}

Uri ContactManager::getContactURI(std::int64_t registrationId) {
  // Not remembered, unlike the results of the two overloads above.
  return core_.db.getContactURI(registrationId);
}

bool ContactManager::isKnownContactUri(const Uri& uri) const {
  return knownUris_.contains(uri.text());
}

std::optional<Uri> ContactManager::otherUri(std::uint32_t groupId, const Pin& member,
                                            const Uri& uri) const {
  // A URI that already contains a group has no second form here, and without a pin none can be
  // built.
  if (uri.hasSubId() || member == Pin()) return {};
  const Uri other = Uri::member(member, groupId);
  // A form that was never handed out is unknown to the user interface, so nothing needs to be sent
  // for it.
  return isKnownContactUri(other) ? std::optional(other) : std::nullopt;
}

void ContactManager::sendContactToUi(std::uint32_t groupId, const data::Contact& contact) {
  core_.ui.sendList(ListKind::listAdd, contact);
  // If a contact is stored under id 7 and its URI in this group was handed out before, two
  // additions go out, alike except for the URI. Without the second, entries shown under the
  // group's URI would keep their old name and avatar.
  if (const auto other = otherUri(groupId, contact.pin, contact.uri)) {
    data::Contact copy = contact;
    copy.uri = *other;
    core_.ui.sendList(ListKind::listAdd, copy);
  }
}

void ContactManager::emitMemberEvent(metrics::Emitter::Event event, const Pin& member,
                                     const std::string& name,
                                     const std::optional<std::string>& avatarPath) {
  core_.emitter.memberEvent(event, member.text(), name, avatarPath);
}

}  // namespace kgx::core
