#pragma once

#include "store/people/user.h"

// Who is on which device. A registration id names an account for good, a PIN the device that it is
// on just now, and anybody can write any id. So an id counts for a device only when somebody has
// said so who must know: the server's contact list, the user's own screen or the profile service.
namespace kmx::data {

// What it means that a device names an id.
enum class Claim {
  Settled,  // nothing: it is known to be his, or can't be
  New,      // nobody is known by the id, nor has the device another one
  Second,   // nobody is known by it, but somebody else has had the device until now
  Moved     // that an account that is known has changed its device
};
Claim examineClaim(MasterDb& db, std::int64_t registrationId, const Pin& pin);
// Whether it names somebody who is blocked. Nobody else would, so that counts at once.
bool isOfBlocked(MasterDb& db, std::int64_t registrationId, const Pin& pin);

// Brings an account to the PIN that it is on now, and answers its user; somebody who must know has
// said so. Who was known by that PIN alone was the same person: of two contacts one is left, and he
// is a member wherever either was. Who had it under another id stays who he is, without a PIN.
User moveAccount(MasterDb& db, std::int64_t registrationId, const Pin& pin);

// The same for an entry of the server's contact list, which may name one device for two: who has
// given it away, perhaps to the local user, doesn't get it back.
User listedAccount(MasterDb& db, std::int64_t registrationId, const Pin& pin);

}  // namespace kmx::data
