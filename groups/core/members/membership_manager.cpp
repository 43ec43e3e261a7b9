/*
 * Keeps the member lists of groups in step with the server without asking too often. A trigger
 * enters through checkMembership, directly or for the groups listed by
 * checkOutOfCoverageThreshold. If the times in the database allow it, a timer is set, whose task
 * records the request time and asks through Outside. The answer goes to handleMembershipResponse,
 * which records the response time, may take over a new request interval and brings the local
 * members in line. The next trigger is judged by those two recorded times.
 */
#include "groups/core/members/membership_manager.h"

#include "groups/common/text.h"
#include "groups/core/host/outside.h"
#include "groups/core/members/group_members.h"
#include "groups/storage/database_manager.h"
#include "runtime/guarded.h"
#include "runtime/io/async_loop.h"
#include "runtime/json/reader.h"
#include "runtime/log/log.h"

namespace kgx::core {
namespace {

constexpr char logName[] = "KGX::core::MembershipManager";
constexpr char answered[] = "::handleMembershipResponse: ";
constexpr char intervalRow[] = "ServerResponseCheckPeriod";  // in place of a server group id

// Indexed by RequestReason::type, so the rows must stay in the order of its enumerators: Nack 0,
// Member 1, Ooc 2. The name also goes into the request and the timer's name.
constexpr struct {
  const char *name, *counted;
} reasons[] = {{"Nack", transport::nack}, {"Member", transport::member}, {"Ooc", transport::ooc}};

utils::MemberSet setOf(const std::string& serverGroupId,
                       const std::vector<utils::Member>& members = {}) {
  utils::MemberSet set;
  set.serverGroupId = serverGroupId;
  for (const auto& [registrationId, pin] : members) set.push_back(registrationId, pin.text());
  return set;
}

}  // namespace

std::ostream& operator<<(std::ostream& out, MembershipManager::RequestReason::type reason) {
  return reason < std::size(reasons) ? out << reasons[reason].name
                                     : yul::log::printUnknown(out, reason);
}

// The parameter hides the member of the same name and has been moved from, hence this->options;
// that member is declared before requestInterval_ and so is ready. An interval set by the server
// is stored as the request time of intervalRow and wins over the threshold unless it is 0.
MembershipManager::MembershipManager(Neighbours neighbours, Options options)
    : options(std::move(options)),
      core_(neighbours),
      requestInterval_(this->options.requestThreshold.count()) {
  std::uint64_t stored = 0, unused = 0;
  core_.db.getMembershipRequestTimestamps(intervalRow, stored, unused);
  if (stored) requestInterval_ = stored;
}

// Tasks still waiting hold this object's address, so they must not run once it is gone.
MembershipManager::~MembershipManager() {
  for (const auto& [groupId, timer] : requests_) timer->cancel();
}

// With an interval of 60000 ms, a timeout of 10000 and a request at 100000, a trigger at 105000 is
// refused. At 112000 it is due if the last response came at 90000, since the request went
// unanswered. If the response came at 101000, the next request has to wait until 160000.
bool MembershipManager::prv_isDue(std::uint64_t lastRequest, std::uint64_t lastResponse) const {
  const std::uint64_t now = utils::nowMs();
  // A request time in the future means the clock was set back; waiting for it could block requests
  // for long.
  if (lastRequest > now || now >= lastRequest + requestInterval_) return true;
  YUL_LOG(6) << logName << "::checkMembership lastRequest + requestInterval (" << lastRequest
             << " + " << requestInterval_ << ") = " << lastRequest + requestInterval_
             << ", now: " << now;
  const bool timedOut =
      lastRequest >= lastResponse && now >= lastRequest + options.requestTimeout.count();
  YUL_LOG(6) << logName << "::checkMembership "
             << (timedOut ? "requestInterval threshold not met but previous request timed out"
                          : "previous request has not timed out so ignore trigger");
  return timedOut;
}

bool MembershipManager::checkMembership(std::uint32_t groupId, const std::string& serverGroupId,
                                        RequestReason::type reason) {
  YUL_LOG(6) << logName << "::checkMembership groupId=" << groupId
             << " serverGroupId=" << serverGroupId << " reason=" << reason;
  const std::uint64_t now = utils::nowMs(), joinTime = core_.db.getSelfJoinTimeForGroup(groupId);
  if (now < joinTime + options.joinPeriod.count()) {
    YUL_LOG(5)
        << logName
        << "::checkMembership not sending request; have not been in the group long enough joinTime="
        << joinTime << " joinPeriod=" << options.joinPeriod.count() << " now=" << now;
    return false;
  }
  if (serverGroupId.empty()) return false;  // a join is still going on
  std::uint64_t lastRequest = 0, lastResponse = 0;
  if (!core_.db.getMembershipRequestTimestamps(serverGroupId, lastRequest, lastResponse)) {
    YUL_LOG(6) << logName << "::checkMembership no timestamps for serverGroupId=" << serverGroupId;
  }
  if (!prv_isDue(lastRequest, lastResponse)) return false;

  // One timer per group: a further trigger during the delay replaces the waiting one, so a burst
  // leads to one request, requestDelay after its last trigger. A new map entry starts as a null
  // pointer, hence the test.
  auto& timer = requests_[groupId];
  if (timer) timer->cancel();
  timer = core_.loop.schedule(
      [=, this] {
        yul::guarded(logName, [&] {
          prv_sendMembershipRequest(groupId, serverGroupId, reason, lastRequest);
        });
      },
      "MembershipManager_request_" + std::to_string(groupId) + '_' + reasons[reason].name,
      options.requestDelay);
  return true;
}

void MembershipManager::prv_sendMembershipRequest(std::uint32_t groupId,
                                                  const std::string& serverGroupId,
                                                  RequestReason::type reason,
                                                  std::uint64_t lastRequest) {
  constexpr char operation[] = "::prv_sendMembershipRequest: ";
  // Done before the early returns below, so that requests_ holds just the timers still to fire.
  requests_.erase(groupId);
  if (!core_.db.readGroup(groupId)) return;  // left meanwhile
  // Recorded before the request goes out, because prv_isDue relies on it to hold back the next
  // trigger; if it can't be stored, nothing is sent.
  if (!core_.db.setMembershipRequest(groupId, serverGroupId, utils::nowMs())) {
    YUL_LOG(2) << logName << operation
               << "cannot set timestamp for serverGroupId=" << serverGroupId;
    return;
  }
  YUL_LOG(5) << logName << operation << "groupId=" << groupId << " serverGroupId=" << serverGroupId
             << " reason=" << reason << " lastRequest=" << lastRequest;
  // The time passed on is that of the request before this one, which checkMembership read before
  // the row was overwritten.
  core_.outside.getGroupMembers(serverGroupId, lastRequest, reasons[reason].name,
                                [this](const std::string& id, const JsonObject* answer) {
                                  yul::guarded(logName,
                                               [&] { handleMembershipResponse(id, answer); });
                                });
  core_.outside.count(transport::membersLookup, reasons[reason].counted);
}

void MembershipManager::handleMembershipResponse(const std::string& serverGroupId,
                                                 const JsonObject* answer) try {
  YUL_LOG(6) << logName << answered << "serverGroupId=" << serverGroupId;
  // Stored before the answer is looked at, so a missing or mismatched one also counts as a
  // response and prv_isDue doesn't take the request for timed out.
  if (!core_.db.setMembershipResponseTimestamp(serverGroupId, utils::nowMs())) {
    YUL_LOG(2) << logName << answered
               << "cannot set response timestamp for serverGroupId=" << serverGroupId;
  }
  core_.outside.count(transport::membersLookup, transport::response);
  if (answer) {
    YUL_LOG(6) << logName << answered << answer->size() << " keys";
    if (const auto id = answer->get("groupId").asString(); id != serverGroupId) {
      YUL_LOG(2) << logName << answered << "Mismatch serverGroupId=" << serverGroupId
                 << ", groupId=" << id;
      return;
    }
    // checkPeriod is in seconds and is widened before the multiplication: 5000000 seconds are
    // 5000000000 ms, more than 32 bits hold. A missing value becomes 0, which prv_setInterval
    // ignores.
    prv_setInterval(std::uint64_t{answer->getOptionalUint32("checkPeriod").value_or(0)} * 1000);
  }
  auto listed = setOf(serverGroupId);
  // An answer without the member flag counts as yes. The set passed on here is still empty, which
  // is how removeGroupMembers learns that the user is out.
  if (!answer || !answer->getOptionalBool("member").value_or(true)) {
    YUL_LOG(5) << logName << answered << "not a group member of group=" << serverGroupId;
    return core_.groups.members->removeGroupMembers(listed);
  }
  for (const auto& element : answer->get("members").asArray()) {
    const auto member = element.asObject();
    const auto registrationId = member.get("regId").asInt64();
    const auto node = member.find("pin");
    // A missing or null pin becomes the text of a default Pin, so the member stays in the list
    // instead of looking removed.
    const auto pin =
        (node ? node->asValue().asOptional<std::string>() : std::nullopt).value_or(Pin().text());
    YUL_LOG(5) << logName << answered << "server member regId=" << registrationId
               << ", pin=" << pin;
    listed.push_back(registrationId, pin);
  }
  prv_follow(listed);
} catch (const yul::json::parser::exception& e) {
  YUL_LOG(2) << logName << answered << ": Error parsing JSON: " << answer->size() << " keys ("
             << e.what() << ')';
}

void MembershipManager::prv_setInterval(std::uint64_t interval) {
  if (!interval || interval == requestInterval_) return;
  YUL_LOG(5) << logName << answered << " requestInterval being changed from=" << requestInterval_
             << ", to=" << interval;
  // If the write fails, the new interval still applies for as long as this object lives.
  if (!core_.db.setMembershipRequest(0, intervalRow, interval)) {
    YUL_LOG(2) << logName << answered << "failed to set requestInterval=" << interval;
  }
  requestInterval_ = interval;
}

void MembershipManager::prv_follow(const utils::MemberSet& listed) {
  auto& members = *core_.groups.members;
  auto local = setOf(listed.serverGroupId);
  members.getLocalGroupMembers(local);
  if (local.members().empty()) {
    YUL_LOG(2) << logName << answered << "unexpected empty local group, ignore server response";
    return;
  }
  std::vector<utils::Member> added, updated;
  if (!listed.getDelta(local, added, updated)) return;
  // An empty set would mean that the user is out, so an empty list in a member's answer must not
  // get here. Removal comes first, then changed pins, then new members.
  if (!listed.members().empty()) members.removeGroupMembers(listed);
  if (!updated.empty()) members.updateGroupMemberPins(setOf(listed.serverGroupId, updated));
  if (!added.empty()) members.addGroupMembers(setOf(listed.serverGroupId, added));
}

void MembershipManager::checkOutOfCoverageThreshold() {
  constexpr char operation[] = "::checkOutOfCoverageThreshold: ";
  std::string stored;
  core_.db.getSpecialRecord(special_records::lastOnline, stored);
  const std::uint64_t last = utils::toNumberOr<std::uint64_t>(stored, 0), now = utils::nowMs();
  // Overwritten whatever follows, so the gap measured is that between two calls, not the time
  // since the last check. With a threshold of 1000 ms, calls at 5000, 5600 and 6200 trigger
  // nothing.
  core_.db.setSpecialRecord(special_records::lastOnline, std::to_string(now));
  if (!last) {
    YUL_LOG(6) << logName << operation << "first time online; not time to trigger for "
               << options.requestThreshold.count() << " ms";
    return;
  }
  if (const auto due = last + options.requestThreshold.count(); now < due) {
    YUL_LOG(6) << logName << operation << "not time to trigger on OOC; not time for " << due - now
               << " ms";
    return;
  }
  // An earlier clock has already returned above, so the unsigned difference can't wrap.
  core_.db.forgiveAbsence(now - last);
  std::vector<data::Group> groups;
  if (!core_.db.readGroups(groups)) {
    YUL_LOG(2) << logName << operation << "failed to look up groups";
    return;
  }
  YUL_LOG(5) << logName << operation
             << (groups.empty() ? "no groups to check" : "checking all groups");
  for (const auto& group : groups)
    checkMembership(group.id(), group.getServerGroupId(), RequestReason::Ooc);
}

}  // namespace kgx::core
