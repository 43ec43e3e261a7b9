/*
 * Brings data stored by older programs into the form that the present code expects. A special
 * record asks for the contacts to be rebuilt from the groups' member records; when it is absent,
 * the same call looks for groups that still know the user under a zero pin. That second repair
 * also sends records to the members through a sync queue. A bad member or a group that fails is
 * logged and passed over, so the rest are still handled.
 */
#include "groups/core/group/group_repairs.h"

#include "groups/common/files.h"
#include "groups/common/record_names.h"
#include "groups/common/text.h"
#include "groups/core/contacts/contact_updates.h"
#include "groups/core/contacts/self_contact.h"
#include "groups/core/conversations/group_conversation.h"
#include "groups/core/members/member_records.h"
#include "groups/storage/database_manager.h"
#include "groups/sync/errors.h"
#include "groups/sync/sending/group_sync_sender.h"
#include "groups/sync/sending/sync_queue.h"
#include "runtime/log/log.h"

namespace kgx::core {
namespace {

constexpr char migration[] = "KGX::core::GroupManager::kgxContactMigration: ";
constexpr char repair[] = "KGX::core::GroupManager::repairGroupsWithZeroPins: ";

}  // namespace

void GroupRepairs::createMissingConversationLabels() {
  std::vector<utils::ConversationName> conversations;
  core_.db.getConversationsWithoutUniqueLabel(conversations);
  for (const auto& [groupId, name] : conversations) {
    data::GroupConversation::createUniqueLabel(core_.db, groupId, name);
  }
}

// Fills the contacts anew from the groups' records, when an upgrade of the database has asked for
// it.
bool GroupRepairs::kgxContactMigration(bool diagnostics) {
  const Profile& profile = core_.profile;
  YUL_LOG(6) << migration << "Diagnostics: " << diagnostics;
  // What counts is that the record exists; its value is not looked at. With diagnostics the lookup
  // is skipped, so the rebuild runs whether or not it was asked for.
  if (std::string value;
      !diagnostics && !core_.db.getSpecialRecord(special_records::contactsMigration, value)) {
    YUL_LOG(6) << migration << "KGXContact migration previously processed.";
    prv_repairGroupsWithZeroPins();
    return false;
  }
  // The table is emptied before anything is written, so a run that broke off halfway can be
  // repeated without meeting its own rows.
  core_.db.clearKGXContactsTable();
  YUL_LOG(4) << migration << "KGXContacts Migration Beginning " << profile.registrationId;
  if (!profile.registrationId) {
    YUL_LOG(5) << migration << "No registrationId; there will be no data to migrate.  ";
    core_.db.deleteSpecialRecord(special_records::contactsMigration);
    return false;
  }
  if (profile.pin == Pin()) YUL_LOG(5) << migration << "Creating Self KGXContact with zero pin.";
  core_.db.createKGXSelfContact();
  if (!profile.avatarLocation.empty()) core_.contacts.self->updateMyAvatar();

  std::vector<database::SharedDatabase::RegistrationIdInfo> members;
  if (!core_.db.getRegistrationIdInfo(members)) {  // the next start tries again
    YUL_LOG(2) << migration << "Could not get the RegistrationId info for migration";
    return false;
  }
  YUL_LOG(5) << migration << members.size() << " registrationIds found";
  for (const auto& [groupId, registrationId, time, pin] : members) {
    prv_migrateContact(groupId, registrationId, time, pin);
  }
  // Goes last: while this record is there a later call starts over, which the early return after a
  // failed read relies on. Members skipped for a bad pin do not keep it alive.
  core_.db.deleteSpecialRecord(special_records::contactsMigration);
  YUL_LOG(4) << migration
             << (members.empty() ? "RegistrationId Patch: no data to migrate."
                                 : "RegistrationId patch Migration Completed.");
  return !members.empty();
}

// Builds a contact from what the group's records say under this pin, first the name and then the
// picture. The contact must be stored before the picture, because the file's path is made from the
// contact id that is read back from the database.
void GroupRepairs::prv_migrateContact(std::uint32_t groupId, std::int64_t registrationId,
                                      std::uint64_t time, const Pin& member) {
  if (registrationId == core_.profile.registrationId) {
    YUL_LOG(6) << migration << "Won't reprocess self.";
    return;
  }
  YUL_LOG(6) << migration << "Tuple:" << groupId << ',' << registrationId << ',' << time << ','
             << member;
  if (member == Pin()) {
    YUL_LOG(2) << migration << "Migrating contact.  Bad Pin.";
    return;
  }
  const auto info = [&](const std::string& key) {
    return core_.db.getRecord(groupId, TableId::MemberInfo, key);
  };
  auto name = info(keys::name(member));
  // A temporary name stands in when there is no real one, with its time lowered to 1. The contact
  // so gets the record's own time for a real name, 1 for a temporary one and 0 for none.
  if (!name && (name = info(keys::temporaryName(member)))) name->time = 1;
  core_.db.createKGXContact(
      {.registrationId = registrationId,
       .registrationIdTime = time,
       .pin = member,
       .name = name && name->text() ? std::optional(*name->text()) : std::nullopt,
       .nameTime = name ? name->time : 0});

  if (const auto avatar = info(keys::avatar(member))) {
    const auto contact = core_.db.getKGXContact(registrationId);
    if (!contact) {
      YUL_LOG(2) << migration << "Contact not found.";
      return;
    }
    const auto file = core_.contacts.avatarFile(contact->contactId);
    // A record without bytes means that there is no picture: the file is removed and no avatar
    // path is stored.
    const std::string bytes = avatar->bytes() ? *avatar->bytes() : "";
    if (bytes.empty()) {
      YUL_LOG(6) << migration << "Empty avatar.";
      utils::file::remove(file);
    } else {
      YUL_LOG(6) << migration << "Migrating avatar for ContactId=" << contact->contactId;
      YUL_LOG(6) << migration << "ContactAvatarPath=" << file;
      core_.contacts.incoming->writeAvatarFile(member, bytes, file);
      core_.db.setKGXContactAvatar(registrationId, file, avatar->time);
    }
  }
  YUL_LOG(5) << migration << "Contact Migrated.";
}

// Of groups that the user joined before his PIN was known.
bool GroupRepairs::prv_repairGroupsWithZeroPins() {
  // Needs a profile with a registration id and a real pin, and a self contact whose pin is still
  // zero. Once the real pin is stored below, a later call ends at that second check.
  const Profile& profile = core_.profile;
  const Pin none;
  if (!profile.registrationId || profile.pin == none) {
    YUL_LOG(5) << repair << "Profile not set.  Can't perform repair.";
    return false;
  }
  const auto self = core_.contacts.self->getSelfContact();
  if (!self || self->pin != none) {
    YUL_LOG(5) << repair
               << (self ? "SelfContact ok." : "SelfContact not located.  Can't perform repair.");
    return false;
  }
  core_.db.setKGXContactPin(profile.registrationId, profile.pin, utils::nowMs());
  std::vector<std::uint32_t> ids;
  if (!core_.db.readGroupIds(ids) || ids.empty()) return false;

  YUL_LOG(5) << repair << "Performing repair.";
  for (const auto id : ids) {
    for (const auto key : {keys::temporaryName, keys::registrationId, keys::name, keys::avatar}) {
      core_.db.deleteRecord(id, tables::memberInfo, key(none));
    }
    // Must come before the admins are counted below: if the zero pin was the only admin, the count
    // is then 0 and the user is described as an admin again.
    core_.db.deleteRecord(id, tables::admin, keys::admin(none));
    core_.db.deleteRecord(id, tables::statusMessage, none.text());
    // A group that already has the real pin needs no introduction; it just loses its zero-pin
    // records.
    if (core_.db.hasRecord(id, tables::memberInfo, keys::registrationId(profile.pin))) continue;
    YUL_LOG(5) << repair << "Performing repair on GroupId=" << id;
    // Caught group by group, so a queue that fails does not keep the remaining groups from their
    // repair.
    try {
      auto queue = core_.syncSender.createSyncQueue(id);
      queue.addAllMembers();
      owner_.memberRecords->describeSelf(queue, *self, core_.db.getNumAdmins(id) == 0);
      queue.process();
    } catch (const sync::exception&) {
      YUL_LOG(2) << repair << "Failed to add our member info to group.";
    }
  }
  YUL_LOG(5) << repair << "Completed repair.";
  return true;
}

}  // namespace kgx::core
