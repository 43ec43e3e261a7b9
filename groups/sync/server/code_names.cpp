/*
 * Turns the numeric codes of recovery messages into names for the log, each list standing in the
 * order of its codes.
 */
#include "groups/sync/server/code_names.h"

#include <sstream>

#include "runtime/log/log.h"

namespace kgx::proxy {
namespace {

using namespace yul::yul_im;

// The names are those of the codes from the first on.
std::string pick(std::int32_t code, std::int32_t first, std::initializer_list<const char*> names) {
  // With a first code of 1, code 3 picks the third name. A code below the first or past the end,
  // such as 7 with six names, is printed as unknown instead of reading outside the list.
  if (code >= first && code - first < std::ssize(names)) return names.begin()[code - first];
  std::ostringstream text;
  yul::log::printUnknown(text, code);
  return text.str();
}

}  // namespace

std::string nameOf(SharedGroupRecoveryPeerHandshake::Action::type action) {
  return pick(action, 1, {"HandshakeJoinInitiated", "HandshakeProceed", "HandshakeRefused"});
}

// These codes start from 0, those of the other two from 1.
std::string nameOf(SharedGroupPinUpdateResponse::ResultCode::type result) {
  return pick(result, 0, {"UpdateOK", "UpdateFailed"});
}

std::string nameOf(SharedGroupRecoveryResponse::ResultCode::type result) {
  return pick(result, 1,
              {"RecoveryOK", "FailedCandidatesOffline", "FailedNoCandidates", "FailedEmptyGroup",
               "FailedGeneric", "FailedCandidatesFailedToReinvite"});
}

}  // namespace kgx::proxy
