#include "programs/server/service.h"

namespace server {

std::vector<std::unique_ptr<Service>> makeServices([[maybe_unused]] Server& server) {
  std::vector<std::unique_ptr<Service>> all;
  return all;
}

}  // namespace server
