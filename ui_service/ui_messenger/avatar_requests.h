#pragma once

#include "ui_service/ui_messenger/ui_messenger.h"

namespace kmx::core {

class AvatarRequests : public yul::Concern<UiMessenger> {
 public:
  using Concern::Concern;

  void requestAvatar(const UiRequest& request);  // a path, or the picture itself as a stream
};

}  // namespace kmx::core
