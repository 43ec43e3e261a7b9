#pragma once

#include "ui_service/ui_messenger/ui_messenger.h"

namespace kmx::core {

// Shows the pictures of users.
class AvatarRequests : public yul::Concern<UiMessenger> {
 public:
  using Concern::Concern;

  // The answer is a path, or the picture itself as a stream.
  void requestAvatar(const UiRequest& request);  // userUri, [streamId], [cookie], [requestLarge]
};

}  // namespace kmx::core
