#include "programs/server/service.h"
#include "programs/server/services/routing.h"

namespace server {

std::vector<std::unique_ptr<Service>> makeServices(Server& server) {
  std::vector<std::unique_ptr<Service>> all;
  all.push_back(std::make_unique<Routing>(server));
  return all;
}

}  // namespace server
