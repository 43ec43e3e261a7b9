/*
 * Maps the users of a backup to users of the database and notes what to show of them. restore
 * handles one element: takeHeld looks for somebody who already has one of its identities, and the
 * element is merged into him, or else goes to findOrCreate. The pairs of ids are kept, since chats
 * and messages name people by the backup's ids. New and changed users gather until publish sends
 * them.
 */
#include "ports/ui/list_message.h"
#include "ports/ui/list_types.h"
#include "services/backup/restoring.h"
#include "store/master_db.h"
#include "store/query.h"

namespace kmx::core::backup {
namespace {

using data::User;
using kmxds::ListMessage;

constexpr int mergeAttempts = 6;

User::Fields fieldsOf(const parser::Object& element) {
  User::Fields fields;
  fields.regId = element.getOptionalInt64("regId");
  fields.ecoId = element.getOptionalString("qaidEcoId");
  fields.pin = element.getOptional<data::Pin>("pin");
  fields.email = element.getOptionalString("email");
  fields.cookie = element.getOptional<std::int32_t>("cookie");
  fields.displayName = element.getOptionalString("displayName");
  return fields;
}

// The first user who holds one of the identities, unless he has another registration id. Those that
// somebody holds leave the fields.
std::optional<std::int64_t> takeHeld(db::MasterDb& db, User::Fields& fields) {
  std::optional<std::int64_t> first;
  // Copied first, because lookUp clears fields.regId once somebody holds it.
  const auto id = fields.regId;
  const auto lookUp = [&](auto identity) {
    if (!(fields.*identity)) return;
    User::Fields alone;
    alone.*identity = fields.*identity;
    try {
      const auto holder = User::find(db, alone);
      // If the backup has registration id 5 and the holder of the PIN has 9, they are two people:
      // he isn't chosen, but the PIN stays his and leaves the fields. The order of the calls below
      // decides who is first.
      if (!first && (!id || !holder.regId || id == holder.regId)) first = holder.id;
      (fields.*identity).reset();
    } catch (const yul::db::db_error& error) {
      // Otherwise the identity stays in the fields, to be given to the user later.
      if (isOfDatabase(error)) throw;
    }
  };
  lookUp(&User::Fields::regId);
  lookUp(&User::Fields::ecoId);
  lookUp(&User::Fields::pin);
  lookUp(&User::Fields::email);
  lookUp(&User::Fields::cookie);
  return first;
}

// Gives the user what he lacks.
void complete(Run& run, User& user, const User::Fields& fields) {
  // The steps are tried one by one, so an identity that can't be assigned doesn't hold up the
  // next.
  const auto apply = [&](bool wanted, const char* what, auto step) {
    if (const auto failure = wanted ? run.failureOf(step) : std::nullopt) {
      YUL_LOG(3) << logName << ": Failed to apply " << what << " while restoring: " << *failure;
    }
  };
  auto& db = run.db;
  apply(fields.regId && !user.regId, "regId", [&] { user.assignRegId(db, *fields.regId); });
  apply(fields.ecoId && !user.ecoId, "ecoId", [&] { user.assignQaidEcoId(db, *fields.ecoId); });
  apply(fields.pin && !user.pin, "PIN", [&] { user.assignPin(db, *fields.pin); });
  apply(fields.email && !user.email, "email", [&] { user.assignEmail(db, *fields.email); });
  apply(fields.cookie && !user.cookie, "cookie", [&] { user.assignCookie(db, *fields.cookie); });
  // A name that is only the PIN counts as none; a real one isn't replaced by the backup's.
  const bool nameless =
      user.displayName.empty() || (user.pin && user.displayName == user.pin->text());
  apply(fields.displayName && nameless, "display name",
        [&] { user.update(db, {.displayName = fields.displayName}); });
}

}  // namespace

void RestoredUsers::restore(const parser::Node& element) {
  if (const auto failure = to_.failureOf([&] { prv_restore(element.asObject()); })) {
    std::string id = "unknown";  // the rest of the element is personal
    to_.failureOf([&] { id = std::to_string(element.asObject().get("id").asInt64()); });
    YUL_LOG(3) << logName << ": Can't restore messages from unknown user id=" << id << ": "
               << *failure;
  }
}

void RestoredUsers::prv_restore(const parser::Object& element) {
  User::Fields fields = fieldsOf(element);
  const std::int64_t backupId = element.get("id").asInt64();
  const auto known = takeHeld(to_.db, fields);
  if (!known) {
    const User& user = added_.emplace_back(User::findOrCreate(to_.db, fields));
    if (fields.pin) pins_.emplace_back(*fields.pin, user.uri());
    localIds_.emplace(backupId, user.id);
    return;
  }
  const auto merge = [&] { localIds_.emplace(backupId, prv_merge(*known, fields)); };
  for (int attempt = 1; attempt < mergeAttempts; ++attempt) {
    if (data::succeeds(merge)) return;
  }
  // Five attempts swallow their failure; the sixth is made here, outside the loop, so that its
  // exception reaches failureOf in restore.
  merge();
}

std::int64_t RestoredUsers::prv_merge(std::int64_t userId, const User::Fields& unheld) {
  if (userId == 0) return userId;  // the profile has all there is to know of him
  db::Transaction transaction(to_.db);
  User user(to_.db, userId);
  const bool hadPin = user.pin.has_value();
  complete(to_, user, unheld);
  transaction.commit();
  // Noted only after the commit, so an attempt that failed and is repeated leaves no entry twice.
  if (!hadPin && user.pin) pins_.emplace_back(*user.pin, user.uri());
  if (user.changes & ~User::ContactLoaded) changed_.push_back(std::move(user));
  return userId;
}

void RestoredUsers::publish() {
  // The exchange empties each list, so the next call sends only what came since.
  sendList(to_.ui, ListMessage::listAdd, kmxds::list::user, std::exchange(added_, {}));
  sendList(to_.ui, ListMessage::listChange, kmxds::list::user, std::exchange(changed_, {}));
  sendList(to_.ui, ListMessage::listAdd, kmxds::list::pinToUser, std::exchange(pins_, {}));
}

std::optional<std::int64_t> RestoredUsers::localId(std::int64_t backupId) const {
  const auto found = localIds_.find(backupId);
  // Nothing is returned for a user who couldn't be restored; a chat that lists him is then
  // skipped.
  return found == localIds_.end() ? std::nullopt : std::optional(found->second);
}

}  // namespace kmx::core::backup
