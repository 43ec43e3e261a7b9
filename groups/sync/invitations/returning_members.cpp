/*
 * Remembers what is needed to give a member who joins again his admin rights back. The table holds
 * up to two records for a joiner: the registration id he was vouched for with, and under his PIN
 * whether he was an admin. A new vouchFor clears both, so noteRemoval has to follow it, and
 * restoreAdminRights uses them up at the end. Both are sent to nobody; only the restored admin
 * record goes to all members.
 */
#include "groups/sync/invitations/returning_members.h"

#include "groups/common/record_names.h"
#include "groups/storage/database_manager.h"
#include "groups/sync/invitations/invitation_data.h"
#include "groups/sync/sending/group_sync_sender.h"

namespace kgx::invite {

namespace {

using database::Record;
using sync::OpType;
using To = sync::GroupSyncSender::To;

constexpr auto& table = tables::restoreMember;

}  // namespace

bool ReturningMembers::vouchFor(std::uint32_t groupId, const Pin& joiner,
                                std::int64_t registrationId) {
  if (isVouchedFor(groupId, joiner, registrationId)) return true;  // he tries again
  const Record word(keys::registrationId(joiner), std::to_string(registrationId));
  // The old word and the old flag go first, so neither passes to another registration: after 11,
  // vouching for 12 deletes both and writes "12". If they can't be deleted, nothing is written.
  return forget(groupId, joiner) &&
         core_.syncSender.processRecord(groupId, table, word, OpType::Update, To::Nobody);
}

bool ReturningMembers::isVouchedFor(std::uint32_t groupId, const Pin& joiner,
                                    std::int64_t registrationId) {
  const auto word = core_.db.getRecord(groupId, table, keys::registrationId(joiner));
  return word && word->text() && *word->text() == std::to_string(registrationId);
}

void ReturningMembers::noteRemoval(std::uint32_t groupId, const Pin& joiner, bool wasAdmin) {
  // When he tries a second time, the first has taken his rights already.
  wasAdmin = wasAdmin || getRestoreMemberFlag(groupId, joiner).value_or(false);
  // An admin's first try writes "1"; on the second wasAdmin is false, but the stored flag keeps it
  // "1". A failure is only logged and doesn't reach the caller.
  const Record indicator(joiner.text(), wasAdmin ? "1" : "0");
  if (core_.syncSender.processRecord(groupId, table, indicator, OpType::Update, To::Nobody)) return;
  operation("::prv_processJoin: ")
      .fail("Unable to persist member indicator for rejoining member. ",
            "Won't be able to restore admin rights");
}

// Empty means no record, which restoreAdminRights logs; a record without text or with any number
// but 1 is false.
std::optional<bool> ReturningMembers::getRestoreMemberFlag(std::uint32_t groupId,
                                                           const Pin& joiner) {
  const auto record = core_.db.getRecord(groupId, table, joiner.text());
  if (!record) return {};
  return record->text() && utils::toNumberOr(*record->text(), 0u) == 1;
}

bool ReturningMembers::restoreAdminRights(std::uint32_t groupId, const Pin& joiner) {
  constexpr auto at = operation("::prv_restoreAdminRights: ");
  const auto wasAdmin = getRestoreMemberFlag(groupId, joiner);
  // Must come after the flag is read. It is used once, even if writing the admin record then
  // fails.
  forget(groupId, joiner);
  if (!wasAdmin) YUL_LOG(6) << at << "no indicator record found";
  if (!wasAdmin.value_or(false)) return false;
  YUL_LOG(5) << at << " restoring admin rights to member with pin=" << joiner
             << " in group=" << groupId;
  return core_.syncSender.processRecord(groupId, tables::admin, Record(keys::admin(joiner), ""),
                                        OpType::Update, To::AllMembers);
}

// A record that isn't there counts as removed. If the first can't be deleted, the second isn't
// tried.
bool ReturningMembers::forget(std::uint32_t groupId, const Pin& joiner) {
  const auto remove = [&](const std::string& key) {
    return !core_.db.hasRecord(groupId, table, key) || core_.db.deleteRecord(groupId, table, key);
  };
  return remove(joiner.text()) && remove(keys::registrationId(joiner));
}

}  // namespace kgx::invite
