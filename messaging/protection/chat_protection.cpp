#include "messaging/protection/chat_protection.h"

#include "runtime/unbuilt.h"

namespace kmx::core {

void ChatProtection::updateChatProtection(data::User&, const std::optional<std::string>&) {
  yul::unbuilt("kmx::core::ChatProtection::updateChatProtection");
}

bool ChatProtection::disableProtection(data::User&) {
  yul::unbuilt("kmx::core::ChatProtection::disableProtection");
}

void ChatProtection::onArchivingChanged(bool) {
  yul::unbuilt("kmx::core::ChatProtection::onArchivingChanged");
}

void ChatProtection::onOrgInfoUpdate(const data::OrgInfo::Update&) {
  yul::unbuilt("kmx::core::ChatProtection::onOrgInfoUpdate");
}

}  // namespace kmx::core
