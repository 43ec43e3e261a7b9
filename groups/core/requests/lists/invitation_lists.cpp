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

constexpr char hiddenReceived[] = "not including restore invite rowId=";
constexpr char hiddenSent[] = "not including restore or QRCode invite rowId=";

// That of a recovery only when the user must give the passphrase.
bool isShown(database::DatabaseManager& db, const GroupInvitation& invitation) {
  if (!invitation.isForRestore) return true;
  if (!invitation.isGroupProtected) return false;
  const auto restore = db.getGroupRestoreFromUniqueName(invitation.groupName);
  return !restore || restore->state == GroupRestore::State::ProtectedGroupRequiresJoin;
}

bool isShown(database::DatabaseManager&, const GroupInvitationSent& invitation) {
  return !invitation.isForRestore && invitation.invitee.type() != utils::Uri::Type::None;
}

bool read(database::DatabaseManager& db, std::vector<GroupInvitation>& out) {
  return db.getReceivedGroupInvitations(out);
}

bool read(database::DatabaseManager& db, std::vector<GroupInvitationSent>& out) {
  return db.getSentInvitationRecords(out);
}

// Here alone, an invitation's id is a number.
std::set<std::int64_t> requestedIds(const ListRequest& in, const LogPrefix& at) {
  std::set<std::int64_t> ids;
  for (const auto element : in.elements()) {
    try {
      ids.insert(element.asObject().get("invitationId").asInt64());
    } catch (const yul::json::parser::exception& error) {
      at.fail(error.what(), "; element=", element.path(), " array=", in.elements().size(),
              " elements");
    }
  }
  return ids;
}

struct Texts {
  const char *failed, *hidden, *loaded;
};

// Without ids, all that are shown.
template <class Invitation>
bool load(const ListRequest& in, std::vector<Invitation>& out, const LogPrefix& at,
          const Texts& texts, const std::optional<std::set<std::int64_t>>& ids = {}) {
  YUL_LOG(6) << at;
  if (!read(in.core.db, out)) return at.fail(texts.failed);
  std::erase_if(out, [&](const Invitation& invitation) {
    if (!isShown(in.core.db, invitation)) {
      YUL_LOG(6) << at << texts.hidden << invitation.rowId;
    } else if (ids && !ids->contains(invitation.rowId)) {
      YUL_LOG(6) << at << invitation << " is not requested and is being removed from the list";
    } else {
      return false;
    }
    return true;
  });
  YUL_LOG(6) << at << texts.loaded;
  return true;
}

}  // namespace

bool loadAll(const ListRequest& in, std::vector<GroupInvitation>& out) {
  return load(in, out, in.at("::loadAll: "),
              {"couldn't get all received group invitations", hiddenReceived,
               "successfully loaded all received group invitations"});
}

bool elements(const ListRequest& in, std::vector<GroupInvitation>& out) {
  const auto at = in.at("::elements: ");
  return load(in, out, at,
              {" couldn't get requested received group invitations", hiddenReceived,
               "successfully loaded requested received group invitations"},
              requestedIds(in, at));
}

bool loadAll(const ListRequest& in, std::vector<GroupInvitationSent>& out) {
  return load(in, out, in.at("::loadAll: "),
              {"couldn't get all sent group invitations", hiddenSent,
               "successfully loaded all sent group invitation"});
}

bool elements(const ListRequest& in, std::vector<GroupInvitationSent>& out) {
  const auto at = in.at("::elements: ");
  return load(in, out, at,
              {"couldn't get requested sent group invitations", hiddenSent,
               "successfully loaded requested sent groupInvitationSents."},
              requestedIds(in, at));
}

bool loadAll(const ListRequest& in, std::vector<GroupRestore>& out) {
  const auto at = in.at("::loadAll() ");
  if (!in.core.backup.restorer->getGroupRestores(out))
    return at.fail("backupManager::getGroupRestores failed.");
  YUL_LOG(6) << at << "Successfully loaded all retryable groupRestores.";
  return true;
}

bool elements(const ListRequest& in, std::vector<GroupRestore>& out) {
  const auto at = in.at("::elements: ");
  YUL_LOG(6) << at;
  const auto ids = in.keys("restoreStatusId");
  if (!in.core.db.listRestorableGroups(out)) return at.fail("cannot list groups");
  std::erase_if(out, [&](const GroupRestore& restore) {
    if (std::ranges::count(ids, restore.restoreStatusId)) return false;
    YUL_LOG(6) << at << at.className << " is not requested and is being removed from the list.";
    return true;
  });
  return true;
}

bool removeRestore(const ListRequest& in, const JsonObject& element) try {
  const auto at = in.at("::remove() ");
  const std::string id = element.get("restoreStatusId").asString();
  return in.core.backup.restorer->deleteGroupRestore(id, true) ||
         at.fail("backupManager::deleteGroupRestore failed. ", "groupRestoreStatusId=", id);
} catch (const yul::json::parser::exception& error) {
  std::string json;
  element.write(json);
  return in.at("::remove(): ").fail(error.what(), "; json=", json.size(), " bytes");
}

}  // namespace kgx::core::lists
