#pragma once

#include "messaging/hvx_messenger/hvx_messenger.h"
#include "ports/relay/yul_im_sender.h"
#include "protocol/contacts/notifications.h"
#include "store/profile/profile.h"

namespace kmx::core {

// A NotificationDataBlob of the local user's, of which only the members that it needs are filled.
class Notice {
 public:
  using Message = yul::yul_im::NotificationDataBlob;

  Notice(const HvxMessenger::Neighbours& core, Message::Type::type type,
         yul::yul_im::NotificationSource::type source)
      : sender_(core.sender),
        message_(type, {}, core.profile.pin().text(), {}, {}, {}, {}, {}, {}, {}, source, {}, {},
                 {}, {}, {}, {}, {}, {}, {}) {}

  Message* operator->() { return &message_; }

  hvx::YulImSender::Outcome send(const hvx::YulImSender::Addresses& to) const {
    return sender_.send(message_, to, {.detail = static_cast<std::uint32_t>(message_.type)});
  }

 private:
  const hvx::YulImSender& sender_;
  Message message_;
};

}  // namespace kmx::core
