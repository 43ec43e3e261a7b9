/*
 * Finds members that a group should have but this device doesn't know, by asking one known member
 * after another. Each open repair is kept in the database with its missing members and those
 * already asked, so the rounds can go on from there. A round takes every stored repair one step on
 * and then sets the timer for the next; a round that finds no repairs ends the chain. A repair is
 * dropped when its group is gone or when nobody is left to ask.
 */
#include "groups/sync/sending/member_requests.h"

#include "groups/core/host/core.h"
#include "groups/storage/database_manager.h"
#include "groups/sync/keys/key_manager.h"
#include "groups/sync/wire/kgxd_message.h"
#include "runtime/guarded.h"
#include "runtime/io/async_loop.h"
#include "runtime/log/log.h"

namespace kgx::sync {

namespace {

using data::MemberRepair;

constexpr auto& logName = GroupSyncSender::logName;
constexpr char step[] = "::prv_sendNextMembersRequest: ";
constexpr std::chrono::seconds requestInterval{120};

}  // namespace

void MemberRequests::repairMembers(const data::Group& group, const utils::MemberSet& missing) {
  std::vector<MemberRepair::Member> members;
  for (const auto& [registrationId, pin] : missing.members())
    members.push_back({registrationId, pin.text()});
  // Constructed for its effect on the database: the round started next loads its repairs from
  // there. That round covers all groups, so a new repair also moves the older ones on.
  const MemberRepair stored(core_.db, group.id(), std::move(members));
  prv_sendNextMembersRequest();
}

void MemberRequests::startMembersRequests() {
  // Cancelling first keeps it to one timer at a time. Its callback captures this, so it must not
  // fire after this object is gone.
  stopMembersRequests();
  timer_ = core_.loop.schedule(
      [this] { yul::guarded(logName, [this] { prv_sendNextMembersRequest(); }); },
      "GroupSyncSender_sendNextMembersRequest", requestInterval);
}

void MemberRequests::stopMembersRequests() {
  if (timer_) timer_->cancel();
  timer_.reset();
}

void MemberRequests::prv_sendNextMembersRequest() {
  stopMembersRequests();
  auto repairs = MemberRepair::loadAll(core_.db);
  if (repairs.empty()) {
    YUL_LOG(6) << logName << step << "no more repairs to make";
    return;
  }
  for (auto& repair : repairs) yul::guarded(logName, [&] { prv_ask(repair); });
  // Set even if this round has removed the last repair; the next one then finds none and stops.
  startMembersRequests();
}

// One member who wasn't asked yet; in a plain group, the missing themselves come last.
void MemberRequests::prv_ask(MemberRepair& repair) {
  const std::uint32_t groupId = repair.groupId();
  const auto group = core_.db.readGroup(groupId);
  if (!group) {
    YUL_LOG(2) << logName << step << "no such groupId=" << groupId;
    MemberRepair::remove(core_.db, groupId);
    return;
  }
  if (repair.checkMembers(core_.db)) {
    YUL_LOG(6) << logName << step << "no more members to add groupId=" << groupId;
    return;
  }
  utils::PinSet candidates;
  // Unlike the exits around it, this one keeps the repair, so the next round tries again.
  if (!core_.db.listGroupMemberPins(groupId, candidates, false)) return;
  candidates.removeAll(repair.destinations());
  // With 2b and 2c as members and 2d missing, a plain group asks 2b, 2c and then 2d, one in each
  // round, and the round after that removes the repair. A protected group stops after 2c.
  const bool asksTheMissing = candidates.pins().empty() && !group->isProtected();
  if (asksTheMissing) {
    repair.getPins(candidates);
    candidates.removeAll(repair.destinations());
  }
  if (candidates.pins().empty()) {
    YUL_LOG(5) << logName << step << "no pins to send to groupId=" << groupId;
    MemberRepair::remove(core_.db, groupId);
    return;
  }
  const Pin destination = *candidates.pins().begin();
  if (asksTheMissing) prv_addPlaceholderMemberKey(groupId, destination);
  YUL_LOG(6) << logName << step << "sending to pin=" << destination
             << " will try pins=" << candidates << " already tried " << repair.destinations()
             << " for groupId=" << groupId;
  // Noted before sending, so that a member whose request fails isn't chosen again and the next
  // round moves on.
  repair.addDestination(core_.db, destination);
  prv_sendMembersRequest(*group, repair, destination);
}

void MemberRequests::prv_sendMembersRequest(const data::Group& group, const MemberRepair& repair,
                                            const Pin& destination) {
  msg::kgxd::MembersRequest request;
  // Invalid PINs are logged and left out, and the zero PIN is left out silently; the rest of the
  // request still goes.
  for (const auto& [registrationId, pin] : repair.members()) {
    if (!yul::pin::isValid(pin)) {
      YUL_LOG(2) << "KGX::msg::kgxd::OutgoingMembersRequest: invalid pin=" << pin;
    } else if (Pin(pin) != Pin()) {
      request.members.push_back({registrationId, Pin(pin)});
    }
  }
  // Throws if the group's key can't be loaded; the guarded call around prv_ask() is what stands
  // between that and the other repairs.
  const auto message = owner_.createMessage(group);
  message->addInnerMessage(request);
  YUL_LOG(5) << logName << "::prv_sendMembersRequest: pin=" << destination
             << " groupId=" << group.id();
  utils::PinSet destinations;
  destinations.add(destination);
  core_.core.sendToGroupMembers(group, destinations, *message, {.noDeliveryConfirmation = true});
}

// Makes it a member, whose answer is taken. Any real record is newer.
void MemberRequests::prv_addPlaceholderMemberKey(std::uint32_t groupId, const Pin& member) {
  const std::string placeholder(66, '\1');
  const utils::MemberKey key{
      .pin = member, .encryptionKey = placeholder, .signingKey = placeholder};
  auto record = database::Record::ofBytes(member.text(), key.toBytes());
  // Has to be set before the record is handed over, since its age is what lets a real key replace
  // the filler bytes.
  record.time = placeholderTime;
  core_.keyManager.createMemberKeyRecord(groupId, record);
}

}  // namespace kgx::sync
