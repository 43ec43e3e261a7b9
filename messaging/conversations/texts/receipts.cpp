#include "messaging/conversations/texts/receipts.h"

#include "runtime/unbuilt.h"

namespace kmx::core {

void Receipts::applyDeliveryInfo(const yul::hvx::DeliveryInfo&) {
  yul::unbuilt("kmx::core::Receipts::applyDeliveryInfo");
}

void Receipts::markRead(const data::ConversationUri&, std::optional<std::uint64_t>) {
  yul::unbuilt("kmx::core::Receipts::markRead");
}

void Receipts::messageStatus(const data::JsonReader&) {
  yul::unbuilt("kmx::core::Receipts::messageStatus");
}

void Receipts::getMessageStatus(const data::ConversationUri&, std::uint64_t,
                                const std::optional<std::string>&, const std::string&) {
  yul::unbuilt("kmx::core::Receipts::getMessageStatus");
}

void Receipts::receiveReadReceipt(const EnvelopeIn&, const yul::yul_im::ReadReceipt&,
                                  const data::Pin&) {
  yul::unbuilt("kmx::core::Receipts::receiveReadReceipt");
}

void Receipts::receiveReadReceipt2(const EnvelopeIn&, const yul::yul_im::ReadReceipt2&,
                                   const data::UserWithPin&) {
  yul::unbuilt("kmx::core::Receipts::receiveReadReceipt2");
}

}  // namespace kmx::core
