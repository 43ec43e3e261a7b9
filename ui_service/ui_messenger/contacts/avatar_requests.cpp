#include "ui_service/ui_messenger/contacts/avatar_requests.h"

#include "runtime/unbuilt.h"

namespace kmx::core {

void AvatarRequests::requestAvatar(const UiRequest&) {
  yul::unbuilt("kmx::core::AvatarRequests::requestAvatar");
}

}  // namespace kmx::core
