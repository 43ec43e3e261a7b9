#pragma once

#include <optional>
#include <string>

#include "messaging/conversations/conversation_manager.h"
#include "ports/relay/envelope.h"
#include "ports/relay/message.h"
#include "store/messages/texts/text_message.h"

namespace yul::yul_im {
struct ReadReceipt;
struct ReadReceipt2;
}  // namespace yul::yul_im

namespace kmx::core {

// How far messages have come: sent, delivered, read.
class Receipts : public yul::Concern<ConversationManager> {
 public:
  using Concern::Concern;

  // What the relay reports: Acked makes a text Sent, Delivered makes it Delivered, an error Failed,
  // or Pending when it never left.
  void applyDeliveryInfo(const yul::hvx::DeliveryInfo& info);
  // Remembers when those participants were last connected whom the relay calls stale. Throws
  // db_error.
  void markDestinationsStale(const yul::hvx::DeliveryInfo& info, std::int64_t conversationId);

  // Up to a message, or up to the newest.
  void markRead(const data::ConversationUri& conversation, std::optional<std::uint64_t> ordinal);

  // Requests of the user interface: one tells that the user has read messages, the other asks how
  // far one of his own has come.
  void messageStatus(const data::JsonReader& body);  // conversationUri, id, status: "Read"
  void getMessageStatus(const data::ConversationUri& conversation, std::uint64_t ordinal,
                        const std::optional<std::string>& cookie, const std::string& source);

  void receiveReadReceipt(const EnvelopeIn& envelope, const yul::yul_im::ReadReceipt& message,
                          const data::Pin& from);
  void receiveReadReceipt2(const EnvelopeIn& envelope, const yul::yul_im::ReadReceipt2& message,
                           const data::UserWithPin& from);

 private:
  // delivery_reports.cpp
  void prv_applyToRecipients(const yul::hvx::DeliveryInfo& info, const data::TextMessage& message,
                             data::TextMessage::State::type state);
  void prv_failKeyExchange(const yul::hvx::DeliveryInfo& info, const data::TextMessage& message);

  // receipts.cpp
  std::optional<data::TextMessage> prv_findRead(const yul::yul_im::ReadReceipt& receipt,
                                                const data::User* reader);
  void prv_emitMetrics(const std::vector<data::TextMessage>& read);
  void prv_sendReceipt(const std::vector<data::TextMessage>& read);
  void prv_sendConferenceReceipt(const std::vector<data::TextMessage>& read);
  std::optional<data::User> prv_receiverOfReceipt(std::int64_t participantId);
};

}  // namespace kmx::core
