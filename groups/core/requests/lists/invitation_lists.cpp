#include <algorithm>
#include <set>

#include "groups/common/log_prefix.h"
#include "groups/core/requests/lists/lists.h"
#include "groups/storage/database_manager.h"
#include "groups/sync/backup/restorer.h"

namespace kgx::core::lists {

namespace {

using namespace data;
using utils::LogPrefix;

constexpr char restoreName[] = "KGX::data::GroupRestore";

// That of a recovery only when the user must give the passphrase.
bool isShown(database::DatabaseManager& db, const GroupInvitation& invitation) {
  if (!invitation.isForRestore) return true;
  if (!invitation.isGroupProtected) return false;
  const auto restore = db.getGroupRestoreFromUniqueName(invitation.groupName);
  return !restore || restore->state == GroupRestore::State::ProtectedGroupRequiresJoin;
}

// Here alone, an invitation's id is a number.
template <class Invitation>
bool requested(const ListRequest& in, std::vector<Invitation>& out, const char* logName) {
  if (!loadAll(in, out)) return false;
  std::set<std::int64_t> ids;
  for (const auto element : in.elements()) {
    try {
      ids.insert(element.asObject().get("invitationId").asInt64());
    } catch (const yul::json::parser::exception& error) {
      YUL_LOG(2) << logName << "::elements: " << error.what() << "; element=" << element.path();
    }
  }
  std::erase_if(out, [&](const Invitation& one) { return !ids.contains(one.rowId); });
  return true;
}

}  // namespace

bool loadAll(const ListRequest& in, std::vector<GroupInvitation>& out) {
  constexpr LogPrefix at{"KGX::data::GroupInvitation", "::loadAll: "};
  if (!in.core.db.getReceivedGroupInvitations(out))
    return at.fail("couldn't get all received group invitations");
  std::erase_if(out, [&](const GroupInvitation& invitation) {
    if (isShown(in.core.db, invitation)) return false;
    YUL_LOG(6) << at << "not including restore invite rowId=" << invitation.rowId;
    return true;
  });
  YUL_LOG(6) << at << "successfully loaded all received group invitations";
  return true;
}

bool elements(const ListRequest& in, std::vector<GroupInvitation>& out) {
  return requested(in, out, "KGX::data::GroupInvitation");
}

bool loadAll(const ListRequest& in, std::vector<GroupInvitationSent>& out) {
  constexpr LogPrefix at{"KGX::data::GroupInvitationSent", "::loadAll: "};
  if (!in.core.db.getSentInvitationRecords(out))
    return at.fail("couldn't get all sent group invitations");
  std::erase_if(out, [&](const GroupInvitationSent& invitation) {
    if (!invitation.isForRestore && invitation.invitee.type() != utils::Uri::Type::None)
      return false;
    YUL_LOG(6) << at << "not including restore or QRCode invite rowId=" << invitation.rowId;
    return true;
  });
  YUL_LOG(6) << at << "successfully loaded all sent group invitation";
  return true;
}

bool elements(const ListRequest& in, std::vector<GroupInvitationSent>& out) {
  return requested(in, out, "KGX::data::GroupInvitationSent");
}

bool loadAll(const ListRequest& in, std::vector<GroupRestore>& out) {
  constexpr LogPrefix at{restoreName, "::loadAll() "};
  if (!in.core.backup.restorer->getGroupRestores(out))
    return at.fail("backupManager::getGroupRestores failed.");
  YUL_LOG(6) << at << "Successfully loaded all retryable groupRestores.";
  return true;
}

bool elements(const ListRequest& in, std::vector<GroupRestore>& out) {
  const auto ids = in.keys("restoreStatusId");
  if (!in.core.backup.restorer->getGroupRestores(out))
    return LogPrefix{restoreName, "::elements: "}.fail("cannot list groups");
  std::erase_if(out, [&](auto& one) { return !std::ranges::count(ids, one.restoreStatusId); });
  return true;
}

bool removeRestore(const ListRequest& in, const JsonObject& element) {
  constexpr LogPrefix at{restoreName, "::remove() "};
  const std::string id = element.get("restoreStatusId").asString();
  return in.core.backup.restorer->deleteGroupRestore(id, true) ||
         at.fail("backupManager::deleteGroupRestore failed. ", "groupRestoreStatusId=", id);
}

}  // namespace kgx::core::lists
