#pragma once

#include "messaging/protection/policy.h"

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
  void handleNotification(const yul::json::parser::Object& document);

 private:
  const Neighbours core_;
};

}  // namespace kmx::core
