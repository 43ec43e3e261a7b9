#pragma once

#include "store/people/user.h"

namespace kmx::data {

// Brings an account to the PIN that it is on now, and answers its user; somebody who must know has
// said so. Who was known by that PIN alone was the same person: of two contacts one is left, and he
// is a member wherever either was. Throws not_found for an account that nobody knows.
User moveAccount(MasterDb& db, std::int64_t registrationId, const Pin& pin);

}  // namespace kmx::data
