#pragma once

#include <string>

namespace ZTL {
class ZTL;
}
namespace yul::json::parser {
class Object;
}
namespace kmx::data {
class Profile;
class ServerRequestsState;
}  // namespace kmx::data

namespace kmx::core {

class InternalMessenger;
class ProtectionManager;
class ZdrsClient;

// Gets the policies that an organisation sets for its members, and applies them. Only where the
// platform wants them.
class IntersectMessenger {
 public:
  struct Neighbours {
    const data::Profile& profile;
    data::ServerRequestsState& dueRequests;
    ZdrsClient& routing;
    ProtectionManager& protection;
    InternalMessenger& internal;  // the transport gets them too
    ZTL::ZTL& analytics;          // keeps records for the organisation
  };

  explicit IntersectMessenger(Neighbours neighbours);
  IntersectMessenger(const IntersectMessenger&) = delete;
  IntersectMessenger& operator=(const IntersectMessenger&) = delete;

  void poke();  // asks for them, when that is due
  // It is acknowledged unless something of it couldn't be applied: then it will come again.
  void handleNotification(const yul::json::parser::Object& document);

 private:
  // These tell whether all was done that the server would otherwise have to ask for again.
  bool prv_process(const yul::json::parser::Object& notification, const std::string& transactionId);
  bool prv_processArchiving(const std::string& notification, const std::string& transactionId);
  bool prv_processService(const yul::json::parser::Object& service,
                          const std::string& transactionId);

  const Neighbours core_;
};

}  // namespace kmx::core
