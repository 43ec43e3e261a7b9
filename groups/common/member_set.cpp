/*
 * Collects members by registration id and compares two such sets. Insertion and comparison both go
 * through find, a linear search, so the id alone decides who is the same member and a different
 * PIN means a change. Members that only the older set has are not reported.
 */
#include "groups/common/member_set.h"

#include <algorithm>

#include "runtime/log/log.h"

namespace kgx::utils {

namespace {

constexpr const char* logName = "KGX::utils::MemberSet";

}  // namespace

void MemberSet::push_back(std::int64_t registrationId, const std::string& pin) {
  // The first entry wins: adding 1 with b after 1 with a keeps a.
  if (find(registrationId)) {
    YUL_LOG(6) << logName << "::push_back: pin=" << pin << " is already in the list";
  } else if (!pin.empty() && !yul::pin::isValid(pin)) {
    YUL_LOG(2) << logName << "::push_back: invalid pin=" << pin << " not added";
  } else {
    // An empty PIN is no error; the member is stored with the null PIN.
    members_.push_back({registrationId, pin.empty() ? yul::pin::Pin() : yul::pin::Pin(pin)});
  }
}

const Member* MemberSet::find(std::int64_t registrationId) const {
  const auto found = std::ranges::find(members_, registrationId, &Member::registrationId);
  // Points into the vector, so a later push_back may invalidate it.
  return found == members_.end() ? nullptr : &*found;
}

bool MemberSet::getDelta(const MemberSet& older, std::vector<Member>& added,
                         std::vector<Member>& updated) const {
  if (serverGroupId != older.serverGroupId) {
    YUL_LOG(2) << logName << "::getDelta: serverGroupId mismatch - this=" << serverGroupId
               << " other=" << older.serverGroupId;
    // Both lists are still untouched here.
    return false;
  }
  for (const auto& member : members_) {
    YUL_LOG(6) << logName << "::getDelta: check other list for regId=" << member.registrationId
               << " pin=" << member.pin;
    const Member* before = older.find(member.registrationId);
    if (!before) {
      // Appends without clearing, so callers start with empty lists unless they want to
      // accumulate.
      added.push_back(member);
      YUL_LOG(6) << logName << "::getDelta: regId=" << member.registrationId
                 << " pin=" << member.pin << " in 'added' list";
    } else if (before->pin != member.pin) {
      updated.push_back(member);
      YUL_LOG(6) << logName << "::getDelta: regId=" << member.registrationId
                 << " pin=" << member.pin << " in 'updated' list; was pin=" << before->pin;
    }
  }
  return true;
}

}  // namespace kgx::utils
