#pragma once

#include <string>

#include "messaging/conversations/conversation_manager.h"
#include "ports/relay/envelope.h"
#include "store/record.h"

namespace yul::yul_im {
struct SharedAdBlob;
}
namespace kmx::data {
struct UserWithPin;
}

namespace kmx::core {

// Ads that users pass on in chats.
class SharedAds : public yul::Concern<ConversationManager> {
 public:
  using Concern::Concern;

  // A request of the user interface.
  void adSend(const data::JsonReader& body);  // adId, [text], to

  void onSharedAdRemoved(const std::string& adId);

  void receiveSharedAdBlob(const EnvelopeIn& envelope, const yul::yul_im::SharedAdBlob& message,
                           const data::UserWithPin& from);
};

}  // namespace kmx::core
