#pragma once

#include <string>

#include "messaging/conversations/conversation_manager.h"
#include "messaging/relay/envelope.h"
#include "store/record.h"

namespace yul::yul_im {
struct SharedAdBlob;
}
namespace kmx::data {
struct UserWithPin;
}

namespace kmx::core {

class SharedAds : public yul::Concern<ConversationManager> {
 public:
  using Concern::Concern;

  void adSend(const data::JsonReader& body);  // a request of the user interface

  void onSharedAdRemoved(const std::string& adId);

  // Throws hvx::not_delivered to refuse it.
  void receiveSharedAdBlob(const EnvelopeIn& envelope, const yul::yul_im::SharedAdBlob& message,
                           const data::UserWithPin& from);
};

}  // namespace kmx::core
