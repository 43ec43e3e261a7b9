#pragma once

#include "store/record.h"

namespace kmx::data {

// A packet that counts as delivered, and is handled later.
struct WaitingPacket {
  bool store(MasterDb& db);  // also once more, in its old place
  bool remove(MasterDb& db) const;
  static bool loadAll(MasterDb& db, std::vector<WaitingPacket>& packets);  // oldest first

  std::int64_t id = 0;
  // It waits until it is known whether this account is on its sender's PIN. Without one it waits
  // for the invitation to its conference.
  std::optional<std::int64_t> registrationId = {};
  Pin from;
  std::string contentType;
  std::uint32_t timestamp = 0;  // seconds
  std::string data;
  bool isOld = false;  // from an earlier run
};

}  // namespace kmx::data
