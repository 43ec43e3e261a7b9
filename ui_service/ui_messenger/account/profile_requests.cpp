#include "ui_service/ui_messenger/account/profile_requests.h"

#include "runtime/unbuilt.h"

namespace kmx::core {

void ProfileRequests::profileChange(const UiRequest&) {
  yul::unbuilt("kmx::core::ProfileRequests::profileChange");
}

void ProfileRequests::requestChangeAvatar(const UiRequest&) {
  yul::unbuilt("kmx::core::ProfileRequests::requestChangeAvatar");
}

void ProfileRequests::personalMessageBroadcast(const UiRequest&) {
  yul::unbuilt("kmx::core::ProfileRequests::personalMessageBroadcast");
}

bool ProfileRequests::update(const Changes&) { yul::unbuilt("kmx::core::ProfileRequests::update"); }

bool ProfileRequests::storeProfileAvatar(const std::string&, const std::string&, const std::string&,
                                         std::int32_t) {
  yul::unbuilt("kmx::core::ProfileRequests::storeProfileAvatar");
}

bool ProfileRequests::updateContactAvatar(std::int64_t, const std::string&, const std::string&,
                                          const std::string&, const std::optional<std::string>&,
                                          const std::optional<std::string>&) {
  yul::unbuilt("kmx::core::ProfileRequests::updateContactAvatar");
}

}  // namespace kmx::core
