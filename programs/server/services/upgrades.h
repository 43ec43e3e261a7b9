#pragma once

#include "programs/server/service.h"

namespace server {

// Says which versions of the application may stay. At first all.
class Upgrades : public Service {
 public:
  explicit Upgrades(Server& server);

  // The lowest that needs no upgrade, and the lowest to which one is only suggested.
  std::string current = "0", tolerated = "0";
};

}  // namespace server
