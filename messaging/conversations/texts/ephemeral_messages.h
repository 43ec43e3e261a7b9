#pragma once

#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "messaging/conversations/conversation_manager.h"
#include "ports/relay/envelope.h"
#include "ports/ui/message_sender.h"
#include "store/messages/conversations/participant.h"
#include "store/messages/texts/ephemeral_meta_data.h"

namespace yul::yul_im {
class MessageTle;
struct EphemeralMessageUpdate;
}  // namespace yul::yul_im
namespace kmx::data {
class TextMessage;
}

namespace kmx::core {

// Messages that their recipients see for some seconds only.
class EphemeralMessages : public yul::Concern<ConversationManager> {
 public:
  using Concern::Concern;

  // Makes a new message of the user's a timed one, if there is a time; in its transaction.
  std::optional<data::EphemeralMetaData> makeTimed(data::TextMessage& message,
                                                   std::optional<std::int32_t> viewTime);

  // What goes out in place of a message whose stored one, `tracked`, is timed. Null, with the
  // reasons in the log, where such messages can't go.
  std::unique_ptr<yul::yul_im::EphemeralMessage> wrap(
      const yul::yul_im::MessageTle& message, const std::vector<data::Participant>& participants,
      const data::Conversation& conversation, const data::TextMessage& tracked);
  // The same without a stored one: nobody follows who views it.
  std::unique_ptr<yul::yul_im::EphemeralMessage> wrap(const yul::yul_im::MessageTle& message,
                                                      std::int32_t viewTime);

  // Tells the sender of one that it was viewed, or photographed.
  void sendUpdate(const data::Pin& to, const std::string& token, bool screenshot, bool viewed);
  void emitEphemeralMetaData(kmxds::ListMessage::type kind, const data::EphemeralMetaData& metaData,
                             const kmxds::SendArgs& args = {});

  void receiveEphemeralMessageUpdate(const EnvelopeIn& envelope,
                                     const yul::yul_im::EphemeralMessageUpdate& message,
                                     const data::UserWithPin& from);

 private:
  bool prv_isSupported(const std::vector<data::Participant>& participants,
                       const data::Conversation& conversation) const;
};

}  // namespace kmx::core
