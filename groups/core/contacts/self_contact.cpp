#include "groups/core/contacts/self_contact.h"

#include <utility>

#include "groups/common/files.h"
#include "groups/common/record_names.h"
#include "groups/common/text.h"
#include "groups/media/transfers/image_helper.h"
#include "groups/storage/database_manager.h"
#include "groups/sync/errors.h"
#include "groups/sync/sending/group_sync_sender.h"
#include "groups/sync/sending/sync_queue.h"
#include "runtime/log/log.h"

namespace kgx::core {
namespace {

using database::Record;
constexpr auto& logName = ContactManager::logName;

}  // namespace

std::optional<data::Contact> SelfContact::prv_generateSelfContact() {
  const Profile& profile = core_.profile;
  if (!profile.registrationId) {
    YUL_LOG(5) << logName << ": cannot build selfContact; no reg id";
    return {};
  }
  if (profile.pin == Pin()) {
    YUL_LOG(2) << logName << ": cannot build selfContact; no pin";
    return {};
  }
  auto contactId = core_.db.getKGXContactId(profile.registrationId);
  if (contactId) {
    core_.db.setKGXContactName(profile.registrationId, profile.displayName, utils::nowMs());
    core_.db.setKGXContactPin(profile.registrationId, profile.pin, utils::nowMs());
  } else {
    core_.db.createKGXSelfContact();
    contactId = core_.db.getKGXContactId(profile.registrationId);
    if (!contactId) {
      YUL_LOG(2) << logName << ": Could not establish our contactId";
      return {};
    }
  }
  const auto file = owner_.avatarFile(*contactId);
  if (!profile.avatarHash.empty() && utils::file::exists(file)) {
    core_.db.setKGXContactAvatar(profile.registrationId, file,
                                 utils::file::last_write_time(file).value_or(0));
  }
  return core_.db.getKGXContact(profile.registrationId);
}

std::optional<data::Contact> SelfContact::getSelfContact() {
  if (auto contact = core_.db.getKGXContact(core_.profile.registrationId)) return contact;
  YUL_LOG(2) << logName << ": no self contact found";
  auto contact = prv_generateSelfContact();
  if (!contact) YUL_LOG(2) << logName << ": could not create self contact";
  return contact;
}

bool SelfContact::updateMyAvatar() try {
  const Profile& profile = core_.profile;
  const auto self = getSelfContact();
  if (!self) {
    YUL_LOG(2) << logName << ": could not find self contact";
    return false;
  }
  auto file = owner_.avatarFile(self->contactId);
  if (profile.avatarHash.empty()) {
    YUL_LOG(6) << logName << ": user removed avatar";
    utils::file::remove(std::exchange(file, {}));
    utils::file::remove(
        utils::paths::getAvatarPath(owner_.options.photosDirectory, profile.pin.text(), false));
  } else {
    YUL_LOG(5) << logName << ": preparing new self-contact avatar";
    core_.imageHelper.makeAvatarPicture(profile.avatarLocation, file);
  }
  core_.db.setKGXContactAvatar(profile.registrationId, file, utils::nowMs());
  return true;
} catch (const corvina::img_error& e) {
  YUL_LOG(2) << logName << "::updateMyAvatar: " << e.what();
  return false;
}

void SelfContact::prv_tellAllGroups(const char* table, const Record& record, bool isDeletion) {
  std::vector<std::uint32_t> ids;
  if (!core_.db.readGroupIds(ids)) YUL_LOG(2) << logName << ": failed to look up groups";
  for (const auto id : ids) {
    core_.syncSender.processRecord(id, table, record,
                                   isDeletion ? sync::OpType::Delete : sync::OpType::Update,
                                   sync::GroupSyncSender::To::AllMembers);
  }
}

bool SelfContact::updateMyProfile(ProfileChange::type change) {
  const Profile& profile = core_.profile;
  YUL_LOG(6) << logName << ": changes=" << std::uint32_t{change};
  if (change == ProfileChange::RegistrationId) {
    const auto self = prv_generateSelfContact();
    if (!self) YUL_LOG(2) << logName << ": could not create self contact";
    if (self) core_.ui.sendList(ListKind::listAdd, *self);
    return self.has_value();
  }
  if (change == ProfileChange::PersonalMessage) {
    prv_tellAllGroups(tables::statusMessage, Record(profile.pin.text(), profile.personalMessage));
    return true;
  }
  if (change == ProfileChange::DisplayName) {
    core_.db.setKGXContactName(profile.registrationId, profile.displayName, utils::nowMs());
    prv_tellAllGroups(tables::memberInfo, Record(keys::name(profile.pin), profile.displayName));
  } else if (!updateMyAvatar()) {
    YUL_LOG(2) << logName << ": Cannot update self avatar";
    return false;
  } else if (profile.avatarHash.empty()) {
    prv_tellAllGroups(tables::memberInfo, Record(keys::avatar(profile.pin)), true);
  } else if (std::string bytes; utils::file::readFromFile(owner_.avatarFile(1), bytes)) {
    prv_tellAllGroups(tables::memberInfo, Record::ofBytes(keys::avatar(profile.pin), bytes));
  }
  auto self = getSelfContact();
  if (!self) YUL_LOG(2) << logName << ": could not find self contact";
  // A change without that member would leave the old picture on the screen.
  if (self && !self->avatar && change == ProfileChange::Avatar) self->avatar.emplace();
  if (self) core_.ui.sendList(ListKind::listChange, *self);
  return self.has_value();
}

}  // namespace kgx::core
