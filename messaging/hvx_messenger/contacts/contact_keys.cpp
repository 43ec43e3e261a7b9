#include "messaging/hvx_messenger/contacts/contact_keys.h"

#include "runtime/unbuilt.h"

namespace kmx::core {

bool ContactKeys::sendContactKeyExchange(const data::Contact&) {
  yul::unbuilt("kmx::core::ContactKeys::sendContactKeyExchange");
}

void ContactKeys::sendFailedContactVerification(const yul::pin::Pin&) {
  yul::unbuilt("kmx::core::ContactKeys::sendFailedContactVerification");
}

void ContactKeys::sendDeleteContactBlob(const yul::yul_im::RecipientAddress&,
                                        const std::optional<std::string>&) {
  yul::unbuilt("kmx::core::ContactKeys::sendDeleteContactBlob");
}

void ContactKeys::receiveContactKeyExchange(const EnvelopeIn&,
                                            const yul::yul_im::ContactKeyExchange&,
                                            const data::ContactWithPin&) {
  yul::unbuilt("kmx::core::ContactKeys::receiveContactKeyExchange");
}

void ContactKeys::receiveContactVerification(const EnvelopeIn&,
                                             const yul::yul_im::ContactVerification&,
                                             const yul::pin::Pin&) {
  yul::unbuilt("kmx::core::ContactKeys::receiveContactVerification");
}

void ContactKeys::receiveDeleteContactBlob(const EnvelopeIn&, const yul::yul_im::DeleteContactBlob&,
                                           const yul::pin::Pin&) {
  yul::unbuilt("kmx::core::ContactKeys::receiveDeleteContactBlob");
}

void ContactKeys::receiveLegacyDeleteContactBlob(const EnvelopeIn&, std::string_view,
                                                 const yul::pin::Pin&) {
  yul::unbuilt("kmx::core::ContactKeys::receiveLegacyDeleteContactBlob");
}

void ContactKeys::receiveRegistrationInfo(const EnvelopeIn&, const yul::yul_im::RegistrationInfo&,
                                          const yul::pin::Pin&) {
  yul::unbuilt("kmx::core::ContactKeys::receiveRegistrationInfo");
}

}  // namespace kmx::core
