#include "programs/server/services/routing.h"

namespace server {

Routing::Routing(Server& server) : Service(server) {
  const auto take = [](const Call&) { return Reply{.status = 204}; };
  server.demandLogin("* /routing/*", "out-mxwfi");
  server.route("POST /routing/zdrs-direct/device/*/attribute", take);
  server.route("POST /routing/zdrs-direct/wh/notifications/ack/*", take);
  server.route("PUT /routing/zdrs-direct/wh/service/KMX/*/init", [this](const Call& call) {
    const Account* const account = server_.findAccount(std::stoll(call.parts[0]));
    if (!account) return Reply{.status = 404};
    if (policies_.contains(account->registrationId)) prv_push(*account);
    return Reply{.status = 204};
  });
}

std::string Routing::setPolicy(const Account& account, const std::string& service, bool isActive,
                               const std::string& entitlements) {
  const auto attributes =
      entitlements.empty() ? "{}" : fill(R"({"ENTITLEMENT_ATTRIBUTES":"$"})", entitlements);
  policies_[account.registrationId][service] =
      fill(R"({"serviceName":"$","serviceId":"$","status":"$","attributes":$})", service,
           account.registrationId, isActive ? "active" : "inactive", Raw{attributes});
  return prv_push(account);
}

std::string Routing::prv_push(const Account& account) {
  std::string services;
  for (const auto& [name, element] : policies_[account.registrationId]) {
    services += (services.empty() ? "" : ",") + element;
  }
  const auto transaction = 't' + std::to_string(++transactions_);
  server_.push(account.pin, "ZDRS",
               fill(R"({"content":{"intersectNotification":{"transactionId":"$","services":[$]}}})",
                    transaction, Raw{services}));
  return transaction;
}

}  // namespace server
