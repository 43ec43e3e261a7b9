#pragma once

#include "programs/server/server.h"

namespace server {

// Takes positions, and delivers the policies of organisations.
class Routing : public Service {
 public:
  explicit Routing(Server& server);

  // An administrator switches a service of the account on or off, which is pushed at once and again
  // when the device asks. The entitlements are a JSON object. Answers the transaction's id.
  std::string setPolicy(const Account& account, const std::string& service, bool isActive,
                        const std::string& entitlements = {});

 private:
  std::string prv_push(const Account& account);

  // The elements of "services" by registration id and name.
  std::map<std::int64_t, std::map<std::string, std::string>> policies_;
  unsigned transactions_ = 0;
};

}  // namespace server
