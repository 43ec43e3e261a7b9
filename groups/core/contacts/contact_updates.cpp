#include "groups/core/contacts/contact_updates.h"

#include "groups/common/files.h"
#include "groups/common/record_names.h"
#include "groups/common/text.h"
#include "groups/media/transfers/image_helper.h"
#include "groups/storage/database_manager.h"
#include "runtime/log/log.h"
#include "runtime/text/files.h"

namespace kgx::core {
namespace {

using database::Record;
constexpr auto& logName = ContactManager::logName;

}  // namespace

// As a member under this PIN.
bool ContactUpdates::prv_isKnownElsewhere(const data::Contact& contact, std::uint32_t groupId) {
  return core_.db.isMemberElsewhere(contact.registrationId, contact.pin, groupId);
}

// What others say of it only fills a gap then.
bool ContactUpdates::prv_mayChange(const data::Contact& contact, const Source& from, bool isGap) {
  if (contact.pin != from.member && contact.pin != Pin()) return false;
  return isGap || from.sender == from.member || !prv_isKnownElsewhere(contact, from.groupId);
}

// From the group's records.
void ContactUpdates::prv_describe(const Source& from) {
  const auto info = [&](const std::string& key) {
    return core_.db.getRecord(from.groupId, TableId::MemberInfo, key);
  };
  auto name = info(keys::name(from.member));
  if (!name) name = info(keys::temporaryName(from.member));
  if (name) handleContactNameUpdate(from, *name);
  if (const auto avatar = info(keys::avatar(from.member))) handleContactAvatarUpdate(from, *avatar);
}

void ContactUpdates::handleContactRegistrationIdUpdate(const Source& from, const Record& record) {
  if (!record.bytes()) return;
  const auto& [member, groupId, sender] = from;
  auto& db = core_.db;
  const std::int64_t registrationId = utils::toUint64(*record.bytes());
  const auto contact = db.getKGXContact(registrationId);
  const auto holder = owner_.getContactForPin(member);  // of the PIN
  if ((contact && contact->pin != member && prv_isKnownElsewhere(*contact, groupId)) ||
      (holder && sender != member && prv_isKnownElsewhere(*holder, groupId))) {
    YUL_LOG(5) << logName << ": Another group knows this contact otherwise.";
    return;
  }

  if (!contact) {
    if (holder && holder->registrationIdTime > record.time) return;
    db.createKGXContact(
        {.registrationId = registrationId, .registrationIdTime = record.time, .pin = member});
    prv_describe(from);
  } else if (contact->pin == member) {
    if (record.time > contact->registrationIdTime) {
      db.setKGXContactRegistrationIdTimestamp(registrationId, record.time);
    }
  } else if (!holder || holder->registrationId == registrationId) {
    if (record.time <= contact->registrationIdTime) return;
    YUL_LOG(6) << logName << ": Regular Pin Change.";
    db.setKGXContactPin(registrationId, member, record.time);
  } else {
    YUL_LOG(6) << logName << ": RegId's:" << holder->registrationId << ',' << registrationId;
    if (record.time <= holder->registrationIdTime) return;
    db.setKGXContactPin(registrationId, member, std::max(contact->registrationIdTime, record.time));
    YUL_LOG(6) << logName << ": Changing pin; removing from another.";
  }
}

void ContactUpdates::handleMemberLeft(const Pin& member, std::uint32_t groupId) {
  const auto contact = core_.db.getKGXContact(member);
  if (!contact || prv_isKnownElsewhere(*contact, groupId)) return;
  for (const auto& other : core_.db.findMemberships(contact->registrationId)) {
    if (other.groupId == groupId && other.pin == member) continue;
    core_.db.setKGXContactPin(contact->registrationId, other.pin, other.time);
    prv_describe({other.pin, other.groupId, other.pin});
    if (const auto changed = core_.db.getKGXContact(contact->registrationId))
      owner_.sendContactToUi(other.groupId, *changed);
    return;
  }
}

void ContactUpdates::handleContactNameUpdate(const Source& from, const Record& record) {
  const auto& [member, groupId, sender] = from;
  const bool isOwnName = record.key.ends_with("/N");
  const std::int64_t registrationId = isOwnName && record.creatorRegistrationId
                                          ? record.creatorRegistrationId
                                          : core_.db.getRegistrationIdFromPin(groupId, member);
  if (!registrationId) return;
  const std::string name = record.text() ? *record.text() : "";
  const auto contact = core_.db.getKGXContact(registrationId);
  if (!contact) {
    YUL_LOG(5) << logName << ": Could not locate contact.  Creating.";
    core_.db.createKGXContact({.registrationId = registrationId,
                               .registrationIdTime = 0,
                               .pin = member,
                               .name = name,
                               .nameTime = record.time});
  } else if ((isOwnName || !contact->hasDisplayName()) && record.time > contact->nameTime &&
             prv_mayChange(*contact, from, !contact->hasDisplayName())) {
    core_.db.setKGXContactName(registrationId, name, record.time);
  }
}

void ContactUpdates::handleContactAvatarUpdate(const Source& from, const Record& record) {
  const auto& [member, groupId, sender] = from;
  const std::int64_t registrationId = record.creatorRegistrationId
                                          ? record.creatorRegistrationId
                                          : core_.db.getRegistrationIdFromPin(groupId, member);
  if (!registrationId) return;
  auto contact = core_.db.getKGXContact(registrationId);
  if (!contact) {
    constexpr std::uint64_t longAgo = 2;
    const auto known = owner_.getContact(groupId, member);
    YUL_LOG(5) << logName << ": Could not locate contact.  Creating.";
    core_.db.createKGXContact(
        {.registrationId = registrationId,
         .registrationIdTime = 0,
         .pin = member,
         .name = known->hasDisplayName() ? std::optional(known->displayName) : std::nullopt,
         .nameTime = longAgo,
         .avatarTime = longAgo});
    contact = core_.db.getKGXContact(registrationId);
    if (!contact) return;
  } else if ((contact->avatarTime && *contact->avatarTime >= record.time) ||
             !prv_mayChange(*contact, from, false)) {
    return;
  }
  const std::string bytes = record.bytes() ? *record.bytes() : "";
  const auto file = owner_.avatarFile(contact->contactId);
  if (!writeAvatarFile(member, bytes, file) && !bytes.empty()) return;  // the former one stays
  core_.db.setKGXContactAvatar(registrationId, bytes.empty() ? "" : file.string(), record.time);
  YUL_LOG(6) << logName << ": Contact: " << *contact;
}

bool ContactUpdates::writeAvatarFile(const Pin& member, const std::string& bytes,
                                     const std::filesystem::path& file) {
  if (file.empty()) return false;
  if (bytes.empty()) return utils::file::remove(file);
  const auto& directory = owner_.options.photosDirectory;
  const auto source = utils::paths::getAvatarPath(directory, member.text(), true);
  const auto scaled = utils::paths::getAvatarPath(directory, member.text() + "-scaled", true);
  bool isMade = yul::string::writeFile(source, bytes, 0600);
  try {
    if (isMade) core_.imageHelper.makeAvatarPicture(source, scaled, true);
  } catch (const corvina::img_error&) {
    isMade = false;
  }
  utils::file::remove(source);
  return isMade && utils::file::rename(scaled, file) &&
         utils::file::change_permissions(file, core_.imageHelper.options.fileMode);
}

}  // namespace kgx::core
