/*
 * Keeps the neighbours and options that a sender is made with, while its operations, from sending
 * to dumping, do nothing but pass their own qualified name to yul::unbuilt(). Those with a result
 * have no return statement, so they rely on that call not coming back. Their parameters are
 * unnamed because nothing reads them.
 */
#include "messaging/relay/yul_im_sender.h"

#include "runtime/unbuilt.h"

namespace kmx::hvx {

YulImSender::YulImSender(Neighbours neighbours, Options options)
    : core_(std::move(neighbours)), options_(std::move(options)) {}

YulImSender::Outcome YulImSender::send(const yul::yul_im::MessageTle&, const Addresses&,
                                       const SendOptions&) const {
  yul::unbuilt("kmx::hvx::YulImSender::send");
}

YulImSender::Outcome YulImSender::send(const yul::yul_im::MessageTle&,
                                       const yul::yul_im::RecipientAddress&,
                                       const SendOptions&) const {
  // Reports the same name as the overload for several addresses, so the name alone doesn't tell
  // which of the two was called.
  yul::unbuilt("kmx::hvx::YulImSender::send");
}

YulImSender::Outcome YulImSender::sendToServer(const yul::yul_im::MessageTle&, bool,
                                               yul::hvx::RateLimiter::DequeueFunction, bool) const {
  yul::unbuilt("kmx::hvx::YulImSender::sendToServer");
}

YulImSender::Outcome YulImSender::sendToRelayService(const yul::yul_im::MessageTle&) const {
  yul::unbuilt("kmx::hvx::YulImSender::sendToRelayService");
}

YulImSender::Outcome YulImSender::sendProxied(const std::vector<std::string>&,
                                              std::string_view) const {
  yul::unbuilt("kmx::hvx::YulImSender::sendProxied");
}

void YulImSender::dump(const yul::yul_im::MessageTle&, const yul::hvx::Endpoint&) const {
  yul::unbuilt("kmx::hvx::YulImSender::dump");
}

int YulImSender::dumpLevel() const { yul::unbuilt("kmx::hvx::YulImSender::dumpLevel"); }

std::ostream& operator<<(std::ostream&, YulImSender::Result::type) {
  yul::unbuilt("kmx::hvx::operator<<");
}

}  // namespace kmx::hvx
