#include "groups/core/group/group_creation.h"

#include "groups/analytics/group_emitter.h"
#include "groups/common/errors.h"
#include "groups/common/files.h"
#include "groups/common/profile.h"
#include "groups/common/record_names.h"
#include "groups/common/text.h"
#include "groups/core/contacts/contact_manager.h"
#include "groups/core/contacts/self_contact.h"
#include "groups/core/conversations/conversation_manager.h"
#include "groups/core/group/group_icons.h"
#include "groups/core/group/group_leaving.h"
#include "groups/core/group/group_versions.h"
#include "groups/core/members/member_records.h"
#include "groups/core/ui/response_manager.h"
#include "groups/storage/database_manager.h"
#include "groups/storage/device/group_invitation.h"
#include "groups/sync/backup/backup_manager.h"
#include "groups/sync/errors.h"
#include "groups/sync/keys/key_manager.h"
#include "groups/sync/sending/group_sync_sender.h"
#include "groups/sync/sending/sync_queue.h"
#include "runtime/log/log.h"
#include "runtime/text/base64.h"
#include "runtime/text/hex.h"
#include "runtime/text/printed.h"
#include "security/crypto_error.h"
#include "security/kp_crypto.h"

namespace kgx::core {
namespace {

using database::Record;
using Event = metrics::Emitter::Event;
constexpr auto& logName = GroupManager::logName;
using utils::group_error;

std::uint16_t fixGroupIconIndex(std::uint16_t index) {
  if (index <= GroupIcons::maxIconIndex) return index;
  YUL_LOG(2) << logName << "::fixGroupIconIndex: Received invalid icon index - icon=" << index
             << ", using default value instead. ";
  return 0;
}

Record iconSetting(std::uint16_t index) {
  return {keys::groupIcon, std::to_string(fixGroupIconIndex(index))};
}

}  // namespace

data::Group GroupCreation::createGroup(const NewGroup& wanted, const protocol::Request& request) {
  YUL_LOG(6) << logName << "::createGroup: name=" << utils::escape(wanted.name);
  if (owner_.isMaxGroupsReached()) throw group_error("Maximum number of groups reached");
  const auto group = core_.db.createGroupAndGenerateUniqueName(wanted.name, wanted.description);
  if (!group) throw group_error("cannot create group");
  try {
    prv_writeRecords(*group, wanted);
    prv_found(*group, wanted, request);
  } catch (const std::exception&) {
    core_.db.deleteGroup(*group, false);
    owner_.icons->deleteCustomAvatars(group->id(), true);
    throw;
  }
  core_.emitter.groupEvent(Event::GroupJoin, core_.profile.pin.text(), wanted.name,
                           wanted.isProtected, wanted.description, wanted.customIconPath);
  core_.backup.requestCreateGroupBackup(*group);
  YUL_LOG(5) << logName << "::createGroup: Created " << *group;
  return *group;
}

Record GroupCreation::prv_makeIcon(const data::Group& group, const NewGroup& wanted) {
  if (wanted.customIconPath.empty()) return GroupIcons::stockIconRecord(wanted.iconIndex);
  std::string bytes;
  const auto file = owner_.icons->makeCustomAvatar(wanted.customIconPath, group.id(), wanted.name,
                                                   wanted.isProtected);
  if (!file.empty()) utils::file::readFromFile(file, bytes);
  if (wanted.deleteCustomIcon && !utils::file::remove(wanted.customIconPath)) {
    YUL_LOG(3) << logName << "::createGroup: Could not delete original custom avatar file";
  }
  return Record::ofBytes(keys::icon, bytes);
}

std::string GroupCreation::prv_generateRandomServerId() const try {
  std::string bytes, id, digits;
  core_.crypto.randomBytes(20, bytes);
  yul::string::base64::encode(yul::string::base64::standard, id, bytes);
  yul::string::hex::encode(digits, id);
  YUL_LOG(6) << logName << "::generateRandomServerId: generated server ID: " << digits;
  return id;
} catch (const yul::crypto::crypto_error& e) {
  YUL_LOG(2) << logName << "::generateRandomServerId: cannot generate random bytes: " << e.what();
  throw group_error(std::string(" ") + e.what());
}

void GroupCreation::prv_writeRecords(const data::Group& group, const NewGroup& wanted) try {
  const Record icon = prv_makeIcon(group, wanted);
  auto queue = core_.syncSender.createSyncQueue(group);
  const auto flag = [&](const char* table, const char* key, bool isSet) {
    if (isSet) queue.add(table, Record(key, ""));
  };
  queue.add(tables::server, Record(keys::serverGroupId, prv_generateRandomServerId()));
  queue.add(tables::admin, Record(keys::groupDescription, wanted.description));
  queue.add(tables::admin, icon);
  if (!group.uniqueName().starts_with(wanted.name))  // which had no room for all of it
    queue.add(tables::admin, Record(keys::groupName, wanted.name));
  flag(tables::admin, keys::allowAnyoneInvite, wanted.allowNonAdminToInvite);
  queue.add(tables::version, owner_.versions->localVersionRecord());
  queue.add(tables::settings, iconSetting(wanted.iconIndex));
  if (!core_.keyManager.generateLocalKeyRecords(group, wanted.isProtected)) {
    throw group_error("cannot create keys");
  }
  flag(tables::settings, keys::showChatsInMessageApp, wanted.showChatsInMessageApp);
  if (wanted.isProtected) {
    flag(tables::settings, keys::isProtected, true);
    if (wanted.passphrase.value_or("").empty()) throw group_error("invalid passphrase");
    queue.add(tables::admin, Record(keys::passphrase, *wanted.passphrase));
    flag(tables::admin, keys::autoPassphraseEnabled, core_.profile.isAutoPassphraseSupported);
  }
  flag(tables::settings, keys::showPicturesInMessageApp, wanted.showPicturesInMessageApp);
  queue.process();
  if (wanted.isProtected) core_.keyManager.generateSymmetricKey(group);
} catch (const sync::exception& e) {
  throw group_error(e.what());
} catch (const yul::crypto::crypto_error& e) {
  YUL_LOG(2) << logName << "::createGroup: Cannot create symmetric key: " << e.what();
  throw group_error("cannot create symmetric key");
}

// The user becomes its member, and starts its first conversation.
void GroupCreation::prv_found(const data::Group& created, const NewGroup& wanted,
                              const protocol::Request& request) {
  const auto group = core_.db.readGroup(created.id());  // the other remembers what it was asked
  if (!group) throw group_error("cannot create group");
  const auto self = core_.contacts.self->getSelfContact();
  if (!self) {
    throw group_error("Cannot get selfContact, cannot add self to group while creating new group");
  }
  const auto member = owner_.memberRecords->addSelfToGroup(*group, *self, true);
  if (!member) throw group_error("Cannot add self to group while creating new group");
  core_.db.setSelfJoinTimeForGroup(group->id());
  owner_.memberRecords->addResolutionOfSelf(*group, false);
  core_.ui.sendList(ListKind::listAdd, *group, {}, request);
  core_.ui.sendList(ListKind::listAdd, *member, group->uri(), request);

  const auto& localized = wanted.localizedGeneralDiscussionName;
  const std::string name = localized ? zeroWidthSpace + *localized : generalDiscussion;
  if (!core_.conversations.createConversation(*group, name, request, false)) {
    owner_.leaving->deleteGroup(*group, false, false);
    throw group_error("Cannot start conversation");
  }
}

data::Group GroupCreation::createDummyGroupFromInvitation(const data::GroupInvitation& invitation) {
  constexpr char operation[] = "::createDummyGroupFromInvitation: ";
  constexpr std::int64_t hidden = 1;
  std::optional<std::string> name;
  if (invitation.isForRestore) {
    const auto restore = core_.db.getGroupRestoreFromUniqueName(invitation.groupName);
    if (!restore) {
      YUL_LOG(2) << logName << operation << "could not load group restore";
      throw group_error("Cannot load group for restore");
    }
    if (!restore->groupName.empty()) name = restore->groupName;
  }
  const auto group = core_.db.createGroupFromUniqueName(invitation.groupName,
                                                        invitation.groupDescription, hidden, name);
  if (!group) {
    YUL_LOG(2) << logName << operation << "created group is nullptr";
    throw group_error("Cannot create group");
  }
  // Whether its passphrase is automatic comes with the inviter's tables.
  if (invitation.isGroupProtected &&
      !core_.syncSender.processRecord(group->id(), tables::settings, Record(keys::isProtected, ""),
                                      sync::OpType::Update, sync::GroupSyncSender::To::Nobody)) {
    YUL_LOG(2) << logName << operation << "cannot process records so deleting created group";
    core_.db.deleteGroup(*group, false);
    throw group_error("Cannot create group");
  }
  return *group;
}

std::optional<data::Group> GroupCreation::updateGroupFromInvitation(
    const data::GroupInvitation& invitation) {
  const auto fail = [](const auto&... text) {
    YUL_LOG(2) << logName << "::updateGroupFromInvitation: " << yul::string::printed(text...);
    return std::nullopt;
  };
  auto group = core_.db.getGroupByUri(invitation.groupUri);
  if (!group) return {};
  if (!core_.db.updateGroup(group->id(),
                            {.description = invitation.groupDescription, .availability = 0})) {
    return fail("Cannot update group");
  }
  group = core_.db.getGroupByUri(invitation.groupUri);
  if (!group) return {};
  core_.emitter.groupEvent(Event::GroupJoin, invitation.inviterPin.text(), group->displayName(),
                           invitation.isGroupProtected, invitation.groupDescription,
                           group->getCustomIcon());
  try {
    auto queue = core_.syncSender.createSyncQueue(*group);
    queue.add(tables::version, owner_.versions->localVersionRecord());
    Record icon = iconSetting(invitation.groupIconIndex);
    icon.time = 1;  // any that an admin has chosen is newer
    queue.add(tables::settings, icon);
    queue.add(tables::settings, Record(keys::showChatsInMessageApp, ""));
    queue.add(tables::settings, Record(keys::showPicturesInMessageApp, ""));
    if (invitation.isGroupProtected) queue.add(tables::settings, Record(keys::isProtected, ""));
    queue.process();
  } catch (const sync::exception& e) {
    return fail("Cannot process queue: ", e.what());
  }

  const auto &signing = invitation.localVerifyingKeys, &encryption = invitation.localEncryptionKeys;
  if (!signing || !encryption) return fail("Local keys not available for ", *group);
  if (!group->isProtected() &&
      !core_.keyManager.addPrivateKeys(*group, signing->privateKey, encryption->privateKey)) {
    return fail("Cannot save private key for ", *group);
  }
  if (!core_.keyManager.addPublicKeys(group->id(), core_.profile.pin, signing->publicKey,
                                      encryption->publicKey)) {
    return fail("Cannot save public records for ", *group);
  }
  return group;
}

}  // namespace kgx::core
