#pragma once

#include <set>
#include <string>
#include <vector>

#include "messaging/conversations/conversation_manager.h"
#include "ports/relay/envelope.h"
#include "store/record.h"

namespace yul::yul_im {
struct SharedAdBlob;
}
namespace kmx::data {
class Conversation;
class TextMessage;
class User;
struct Participant;
struct UserWithPin;
}  // namespace kmx::data

namespace kmx::core {

// Ads that users pass on in chats.
class SharedAds : public yul::Concern<ConversationManager> {
 public:
  using Concern::Concern;

  // A request of the user interface.
  void adSend(const data::JsonReader& body);  // adId, [text], to

  // Sends a stored message of an ad once more, if the ad is still there.
  void resend(const data::TextMessage& message, data::Conversation& conversation,
              const std::vector<data::Participant>& participants);

  void onSharedAdRemoved(const std::string& adId);
  void keepOnly(const std::set<std::string>& adIds);  // at start: a removal may have been cut off

  void receiveSharedAdBlob(const EnvelopeIn& envelope, const yul::yul_im::SharedAdBlob& message,
                           const data::UserWithPin& from);

 private:
  bool prv_store(const yul::yul_im::SharedAdBlob& blob, data::User& sender);
};

}  // namespace kmx::core
