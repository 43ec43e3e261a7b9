/*
 * Keeps two records in each group under the user's pin, one with the program's build and one with
 * its platform and client version. Both are compared with the running program, and one that is
 * missing or different is written anew and sent to all members. An upgrade of the client version
 * can also switch on a setting, which goes into the same queue.
 */
#include "groups/core/group/group_versions.h"

#include "groups/common/profile.h"
#include "groups/common/record_names.h"
#include "groups/common/text.h"
#include "groups/storage/database_manager.h"
#include "groups/sync/errors.h"
#include "groups/sync/sending/group_sync_sender.h"
#include "groups/sync/sending/sync_queue.h"
#include "runtime/log/log.h"

namespace kgx::core {
namespace {

using database::Record;
constexpr auto& logName = GroupManager::logName;

}  // namespace

Record GroupVersions::localVersionRecord() const {
  // A platform value beyond the list falls back to the first entry. For Android and client version
  // 3 the text is Android-3.
  constexpr const char* platforms[] = {"Quillstone", "Android", "iOS", "OSX", "windows"};
  const auto platform = static_cast<std::size_t>(core_.profile.platform);
  return {keys::serviceVersion(core_.profile.pin),
          platforms[platform < std::size(platforms) ? platform : 0] +
              ('-' + std::to_string(owner_.options.clientVersion))};
}

void GroupVersions::updateKgxServiceVersion() {
  std::vector<std::uint32_t> ids;
  if (!core_.db.readGroupIds(ids)) {
    YUL_LOG(2) << logName << "::updateKgxServiceVersion: Error accessing groupIds in Database.";
    return;
  }
  for (const auto id : ids) {
    const auto textOf = [&](const std::string& key) {
      const auto record = core_.db.getRecord(id, tables::version, key);
      return record && record->text() ? *record->text() : "";
    };
    const std::string build = textOf(keys::build(core_.profile.pin));
    // The test for an empty text comes first, so a missing record is not parsed as a version.
    if (build.empty() ||
        yul::version::Version(build).value() != owner_.options.appVersion.value()) {
      prv_createVersionRecord(id);
    }
    const std::string service = textOf(keys::serviceVersion(core_.profile.pin));
    // Android-2 gives 2. Without a dash, find answers npos and adding 1 wraps to 0, so the whole
    // text is tried; an empty one gives 0, which stands for no version.
    const auto version = utils::toNumberOr<std::uint32_t>(service.substr(service.find('-') + 1), 0);
    if (!version || version != owner_.options.clientVersion) prv_updateGroupVersion(id, version);
  }
}

void GroupVersions::prv_createVersionRecord(std::uint32_t groupId) {
  const Record build(keys::build(core_.profile.pin), owner_.options.appVersion.text());
  if (!core_.syncSender.processRecord(groupId, tables::version, build, sync::OpType::Update,
                                      sync::GroupSyncSender::To::AllMembers)) {
    YUL_LOG(2) << logName << "::prv_createVersionRecord: Unable to process Record  for table - "
               << tables::version;
  }
}

bool GroupVersions::prv_updateGroupVersion(std::uint32_t groupId, std::uint32_t previous) try {
  constexpr std::uint32_t firstWithPicturesInMessageApp = 3;
  const std::uint32_t version = owner_.options.clientVersion;
  YUL_LOG(5) << logName << "::prv_updateGroupVersion: Updating group " << groupId << " to version "
             << version;
  auto queue = core_.syncSender.createSyncQueue(groupId);
  queue.add(tables::version, localVersionRecord());
  // Holds for a step from 2 to 3 and also from 0, when no version was known; from 3 to 4 the
  // setting stays as the user has it.
  if (previous < firstWithPicturesInMessageApp && version >= firstWithPicturesInMessageApp) {
    queue.add(tables::settings, Record(keys::showPicturesInMessageApp, ""));
  }
  queue.addAllMembers();
  queue.process();
  return true;
} catch (const sync::exception&) {
  YUL_LOG(2) << logName << "::prv_updateGroupVersion: Unable to process Records";
  return false;
}

}  // namespace kgx::core
