/*
 * Checks and applies the records that members send about each other: registration ids, names and
 * avatars. A key is a PIN followed by a suffix, and the suffix decides how the record is handled.
 * Validation settles who holds a registration id that several members claim and purges the losers;
 * handling updates the contact, shows it, and may greet a newly named member or plan its return as
 * an admin. That last step runs later on a timer, so timers are cancelled with the object.
 */
#include "groups/sync/receiving/member_info_records.h"

#include <algorithm>

#include "groups/common/files.h"
#include "groups/common/profile.h"
#include "groups/common/record_names.h"
#include "groups/core/contacts/contact_updates.h"
#include "groups/core/members/group_members.h"
#include "groups/storage/database_manager.h"
#include "groups/sync/keys/key_manager.h"
#include "groups/sync/receiving/received_record.h"
#include "groups/sync/sending/group_sync_sender.h"
#include "runtime/guarded.h"
#include "runtime/io/async_loop.h"
#include "runtime/log/log.h"
#include "security/kp_crypto.h"

namespace kgx::sync {

namespace {

using database::Record;
using enum RecordOperation;

constexpr auto& logName = GroupSyncReceiver::logName;
constexpr char handling[] = "::prv_handleMemberInfoMessage: ";
constexpr char validating[] = "::prv_validateMemberInfo: ";
constexpr std::size_t pinSize = 8;  // a key is a PIN and a suffix

// Takes the first eight characters: ABCD1234/N gives ABCD1234. A shorter key doesn't throw here,
// it just yields fewer characters.
Pin memberOf(const Record& record) { return utils::pin::fromString(record.key.substr(0, pinSize)); }

// Avatars and registration ids must be bytes, both kinds of name must be text, and a suffix not
// listed passes with any type. prv_handleAvatar relies on this when it dereferences the bytes
// unchecked.
bool hasRightType(const Record& record, std::string_view suffix) {
  if (suffix == "/A" || suffix == "/R") return record.bytes();
  return record.text() || (suffix != "/N" && suffix != "/T");
}

// From 0 to 60, all equally likely: the members don't act at once.
std::chrono::seconds randomDelay(const yul::crypto::KpCrypto& crypto) {
  // The width is 70409299, and 61 times that is 4294967239. The 57 numbers from there up to the
  // maximum would give 61 and are drawn again; a plain remainder would favour some delays
  // slightly.
  constexpr std::uint32_t choices = 61, width = UINT32_MAX / choices;
  for (;;) {
    if (const auto choice = crypto.randomUint32() / width; choice < choices)
      return std::chrono::seconds(choice);
  }
}

}  // namespace

// The timers' callbacks use this object. Only weak pointers are kept, so one that has already gone
// is simply passed over.
MemberInfoRecords::~MemberInfoRecords() {
  for (const auto& timer : adminTimers_) {
    if (const auto waiting = timer.lock()) waiting->cancel();
  }
}

bool MemberInfoRecords::validateMemberInfo(const ReceivedRecord& in) {
  if (in.isDeletion()) {
    YUL_LOG(2) << logName << validating << "Received a delete.";
    return true;
  }
  if (!in.record.bytes()) return false;
  const std::uint64_t id = utils::toUint64(*in.record.bytes());
  YUL_LOG(6) << logName << validating << "Incoming RegId=" << id
             << " for PIN=" << utils::escape(in.record.key);

  // Of the user, this device knows better than any member.
  const Pin claimant = memberOf(in.record), &user = core_.profile.pin;
  const bool isUsersId = static_cast<std::int64_t>(id) == core_.profile.registrationId;
  // Refuses any other id for the user, whoever sends it, before anybody is purged.
  if (claimant == user && !isUsersId) return false;

  const auto known = core_.db.findHolders(in.groupId, id);
  utils::PinSet holders;
  for (const auto& holder : known) {
    YUL_LOG(6) << logName << validating << "Existing PIN=" << holder.pin
               << " located for incoming RegId.";
    holders.add(holder.pin);
  }
  // This is end() when nobody holds the id. The test below is then true, as it is for an empty
  // set, and returns, so newest can be dereferenced further down.
  const auto newest = std::ranges::max_element(known, {}, &decltype(known)::value_type::time);
  if (std::ranges::all_of(holders.pins(), [&](const Pin& holder) { return holder == claimant; })) {
    YUL_LOG(6) << logName << validating
               << (newest != known.end() ? "Incoming record same as only existing record."
                                         : "No existing instances found.  No cleanupRequired.");
    return true;
  }

  YUL_LOG(5) << logName << validating << holders.pins().size()
             << " instance(s) found.  Cleanup will take place";
  // The cases go by rank: the user's own id stays with the user, then a member speaking for itself
  // wins, then the later record. A tie favours the present holder: with a holder's time of 100, a
  // third party's record of 100 loses and one of 101 wins.
  Pin winner = claimant;
  if (isUsersId) {
    winner = user;
  } else if (in.sender == claimant) {
    YUL_LOG(6) << logName << validating << "Sender is sending their own RegId.";
  } else if (newest->time >= in.record.time) {
    winner = newest->pin;
    YUL_LOG(5) << logName << validating
               << "Incoming record is not most recent.  Newest is pin=" << winner;
  }
  // Turns the holders into the losers. If B holds the id and C claims it but B wins, the set goes
  // from B to B and C, then to C alone. The user is taken out in any case and so is never purged.
  holders.add(claimant);
  holders.remove(winner);
  holders.remove(user);
  // The purge stands first so that it also runs when the claimant has lost; the other way round,
  // && would skip it.
  return prv_purge(in.groupId, holders) && winner == claimant;
}

bool MemberInfoRecords::prv_purge(std::uint32_t groupId, const utils::PinSet& members) {
  const auto group = core_.db.readGroup(groupId);
  if (!group) {
    YUL_LOG(2) << logName << validating << " Group not found, groupId=" << groupId;
    return false;
  }
  for (const auto& member : members.pins()) {
    YUL_LOG(5) << logName << validating << "Purging group member pin=" << member;
    // The member is removed only if deleting its key succeeded. Its registration id record goes
    // either way, since that is what clashed.
    if (core_.keyManager.deleteMemberKey(groupId, member))
      core_.groups.members->deleteGroupMember(*group, member, false);
    core_.db.deleteRecord(groupId, TableId::MemberInfo, keys::registrationId(member));
  }
  return true;
}

bool MemberInfoRecords::handleMemberInfoMessage(const ReceivedRecord& in) {
  const Record& record = in.record;
  const auto discard = [&] {
    core_.db.deleteRecord(in.groupId, in.table, record.key);
    return false;
  };
  // The shortest key that makes sense has 10 characters, a PIN and a suffix such as /N. The test
  // also keeps substr below from throwing on a key shorter than a PIN.
  if (record.key.size() < pinSize + 2) {
    YUL_LOG(6) << logName << handling << "ignoring invalid key=" << utils::escape(record.key);
    return discard();
  }
  const Pin member = memberOf(record);
  if (member == Pin()) {
    YUL_LOG(2) << logName << handling << "Cannot process change.  Bad Pin=" << member;
    return false;
  }
  const std::string suffix = record.key.substr(pinSize);
  YUL_LOG(6) << logName << handling << "pin=" << member << " id=" << utils::escape(suffix);
  // A deletion is exempt, as it needs no value.
  if (in.operation != Deleted && !hasRightType(record, suffix)) {
    YUL_LOG(2) << logName << handling << "Received invalid membership record, " << record.key
               << " is wrong type";
    return discard();
  }

  // Handled ahead of the exit for deletions, because a removed picture must also vanish from the
  // contact. The other suffixes need nothing more when deleted.
  if (suffix == "/A") {
    prv_handleAvatar(in, member);
    return true;
  }
  if (in.operation == Deleted) return true;
  if (suffix == "/N" || suffix == "/T") return prv_handleName(in, member, suffix == "/T");
  if (suffix == "/R") {
    core_.contacts.incoming->handleContactRegistrationIdUpdate({member, in.groupId, in.sender},
                                                               record);
    prv_handleRegistrationIdUpdate(in.groupId, member);
  }
  // Names have returned by now and avatars too, each having shown the contact itself. A newly
  // created registration id is not shown.
  if (in.operation == Updated) prv_show(in, member);
  return true;
}

void MemberInfoRecords::prv_show(std::uint32_t groupId, const data::Contact& contact, bool isNew) {
  using enum metrics::Emitter::Event;
  core_.contacts.sendContactToUi(groupId, contact);
  core_.contacts.emitMemberEvent(isNew ? GroupContactAdd : GroupContactUpdate, contact.pin,
                                 contact.displayName, contact.avatar);
}

// Tells whether the contact exists, which prv_handleName needs to know before greeting. A missing
// one is logged more prominently for a new record than for an update.
bool MemberInfoRecords::prv_show(const ReceivedRecord& in, const Pin& member) {
  const bool isNew = in.operation == Created;
  const auto contact = core_.contacts.getContact(in.groupId, member);
  if (contact) {
    prv_show(in.groupId, *contact, isNew);
  } else if (isNew) {
    YUL_LOG(2) << logName << handling << (in.record.key.ends_with("/T") ? "T record:  " : "")
               << "contact cannot be found!";
  } else {
    YUL_LOG(7) << logName << handling << "contact not found!";
  }
  return contact.has_value();
}

// A temporary name is the inviter's word for a member, until it has named itself.
bool MemberInfoRecords::prv_handleName(const ReceivedRecord& in, const Pin& member,
                                       bool isTemporary) {
  const bool isNew = in.operation == Created;
  if (isNew && isTemporary) {
    // The member's own name is already here, so the inviter's word comes too late: it is deleted
    // and the contact stays as it is.
    if (core_.db.hasRecord(in.groupId, TableId::MemberInfo, keys::name(member))) {
      core_.db.deleteMemberInfoTempName(member, in.groupId);
      return true;
    }
    YUL_LOG(5) << logName << handling << "create for /T record";
  }
  core_.contacts.incoming->handleContactNameUpdate({member, in.groupId, in.sender}, in.record);
  // Without a contact, a new name counts as failed, while an update is still accepted.
  if (!prv_show(in, member)) return !isNew;
  if (isNew && !isTemporary) prv_greetNamed(in, member);
  return true;
}

// Its inviter also passes the name on, which makes the other members say hello.
void MemberInfoRecords::prv_greetNamed(const ReceivedRecord& in, const Pin& member) {
  // Each early return below also leaves the temporary name in place, as its deletion comes last.
  const auto key = core_.keyManager.getMemberKeyRecord(in.groupId, member);
  if (!key) {
    YUL_LOG(3) << logName << handling << "cannot find member's key";
    return;
  }
  const auto group = core_.db.readGroup(in.groupId);
  if (!group) {
    YUL_LOG(2) << logName << handling << "cannot get group";
    return;
  }
  core_.syncSender.sendHelloMessage(*group, member);
  // Only the creator of the member's key forwards, and only if it joined before that key's time:
  // having joined at 1000, it forwards for a key of 1500 but not for one of 900.
  if (key->pinCreator == core_.profile.pin &&
      core_.db.getSelfJoinTimeForGroup(in.groupId) < key->time) {
    YUL_LOG(6) << logName << handling << "received name from joiner pin=" << member
               << ", forwarding to members";
    // Guarded so that a failure to send doesn't prevent the deletion of the temporary name below.
    yul::guarded(logName, [&] {
      auto queue = core_.syncSender.createSyncQueue(*group);
      queue.add(tables::memberInfo, in.record, OpType::Send);
      queue.addAllMembers();
      // The newcomer sent this name itself and needn't get it back.
      queue.destinations.remove(member);
      queue.process();
    });
  }
  core_.db.deleteMemberInfoTempName(member, in.groupId);
}

void MemberInfoRecords::prv_handleAvatar(const ReceivedRecord& in, const Pin& member) {
  // The operation is tested first, so deletions use none of the group's quota and still work when
  // it is spent. A refused picture changes neither the file nor the contact.
  if (in.operation != Deleted && !avatars_.take(std::to_string(in.groupId))) {
    YUL_LOG(3) << logName << handling << "too many pictures of members";
    return;
  }
  auto& updates = *core_.contacts.incoming;
  const auto file =
      utils::paths::getAvatarPath(owner_.options.photosDirectory, member.text(), false);
  updates.handleContactAvatarUpdate({member, in.groupId, in.sender}, in.record);
  const std::string image = in.operation == Deleted ? "" : *in.record.bytes();
  // The call comes first so that it runs for a deletion as well. The result is true only if a
  // picture with content was written.
  const bool written = updates.writeAvatarFile(member, image, file) && !image.empty();

  auto contact = core_.contacts.getContact(in.groupId, member);
  if (!contact) {
    YUL_LOG(7) << logName << handling
               << (in.operation == Created ? "contact cannot be found!" : "contact not found!");
    return;
  }
  if (in.operation == Deleted) {
    contact->avatar = "";
    contact->avatarTime.reset();
  } else if (in.operation == Updated && written) {
    // Taken from the file, so it must follow the write above.
    contact->avatarTime = utils::file::last_write_time(file);
  }
  // Passed as not new even when the avatar record was created, so the event tells of a changed
  // contact, not an added one.
  prv_show(in.groupId, *contact, false);
}

// Who was an admin when it was removed is one again a while after it is back.
void MemberInfoRecords::prv_handleRegistrationIdUpdate(std::uint32_t groupId, const Pin& member) {
  const std::int64_t id = core_.db.getRegistrationIdFromPin(groupId, member);
  // The note of a former admin is kept under the registration id, not the PIN. Without one there
  // is nothing to restore.
  if (!core_.db.hasRecord(groupId, tables::settings, keys::savedAdmin(id))) return;
  auto delay = owner_.options.adminDelay;
  // With the default of 300 seconds the wait is 300 to 360. A delay of zero gets nothing added and
  // stays immediate.
  if (delay.count()) delay += randomDelay(core_.crypto);
  YUL_LOG(6) << logName
             << "::prv_handleRegistrationIdUpdate: admin timer val(sec):" << delay.count()
             << ", regId:" << id << ", pin=" << member;
  // Drops the timers that are gone, so the list doesn't grow with each returning admin.
  std::erase_if(adminTimers_, [](const auto& timer) { return timer.expired(); });
  // Group id and PIN are captured by value, since the caller's references won't last until the
  // timer fires.
  adminTimers_.push_back(core_.loop.schedule(
      [=, this] { yul::guarded(logName, [&] { prv_reapplyAdminStatus(groupId, member); }); },
      "GroupSyncReceiver_reapplyAdminStatus", delay));
  // Removed once the timer is set, so a further registration id record doesn't plan the same thing
  // twice.
  core_.db.deleteRecord(groupId, tables::settings, keys::savedAdmin(id));
}

void MemberInfoRecords::prv_reapplyAdminStatus(std::uint32_t groupId, const Pin& member) {
  YUL_LOG(5) << logName << "::prv_reapplyAdminStatus pin=" << member;
  // Asked again because things may have changed during the wait: another member may have acted
  // first, or the group may be gone, and then nothing is done.
  if (core_.db.isMemberAdmin(groupId, member)) return;
  if (const auto group = core_.db.readGroup(groupId))
    core_.groups.members->groupMemberAdminAdd(member, *group);
}

}  // namespace kgx::sync
