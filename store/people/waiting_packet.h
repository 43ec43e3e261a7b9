#pragma once

#include "store/record.h"

namespace kmx::data {

// A packet that counts as delivered, and is handled once it is known whether the account that it
// names is on its sender's PIN; or one without an account, once the user is in its conference.
struct WaitingPacket {
  bool store(MasterDb& db);  // also once more, in its old place
  bool remove(MasterDb& db) const;
  static bool loadAll(MasterDb& db, std::vector<WaitingPacket>& packets);  // oldest first

  std::int64_t id = 0;
  std::int64_t registrationId = 0;
  Pin from;
  std::string contentType;
  std::uint32_t timestamp = 0;  // seconds
  std::string data;
  bool isOld = false;  // from an earlier run
};

}  // namespace kmx::data
