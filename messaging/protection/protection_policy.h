#pragma once

#include "messaging/protection/protection_manager.h"

namespace kmx::core {

// Takes over what an organisation demands of its members.
class ProtectionPolicy : public yul::Concern<ProtectionManager> {
 public:
  using Concern::Concern;

  // Whether the local user's settings are stored. Where earlier attributes said so, the end of
  // protection wipes all data; that answers false too.
  bool applyAttributes(ProtectedAttributes& attributes);

  // A handset that had an enterprise perimeter while it was protected is wiped when that goes.
  void onItPolicy(Policy::type policy, bool value);
  void recordEnterprisePerimeter();  // protection is in use

 private:
  bool prv_store(ProtectedAttributes& attributes);
  bool prv_storeOrgInfo(data::OrgInfo::Update& update, data::Policies& policies);
  void prv_onCapabilitiesChanged(std::uint32_t before);
  void prv_reconsider(data::User& user);
  void prv_wipe(const char* why);

  bool perimeterExists_ = false;
};

}  // namespace kmx::core
