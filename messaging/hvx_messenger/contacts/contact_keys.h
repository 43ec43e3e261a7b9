#pragma once

#include <optional>
#include <string>

#include "messaging/hvx_messenger/hvx_messenger.h"

namespace yul::pin {
class Pin;
}
namespace yul::yul_im {
struct ContactKeyExchange;
struct ContactVerification;
struct DeleteContactBlob;
struct RecipientAddress;
struct RegistrationInfo;
}  // namespace yul::yul_im
namespace kmx::data {
struct Contact;
struct ContactWithPin;
}  // namespace kmx::data

namespace kmx::core {

// The key that each pair of contacts shares, with which they prove who they are when one of them
// changes devices or ends the contact.
class ContactKeys : public yul::Concern<HvxMessenger> {
 public:
  using Concern::Concern;

  // Whether a new exchange was recorded and its request sent.
  bool sendContactKeyExchange(const data::Contact& contact);
  // Tells somebody who writes like a contact that he isn't one.
  void sendFailedContactVerification(const yul::pin::Pin& to);
  void sendDeleteContactBlob(const yul::yul_im::RecipientAddress& to,
                             const std::optional<std::string>& encryptedEncryptionKey);

  void receiveContactKeyExchange(const EnvelopeIn& envelope,
                                 const yul::yul_im::ContactKeyExchange& message,
                                 const data::ContactWithPin& from);
  void receiveContactVerification(const EnvelopeIn& envelope,
                                  const yul::yul_im::ContactVerification& message,
                                  const yul::pin::Pin& from);
  void receiveDeleteContactBlob(const EnvelopeIn& envelope,
                                const yul::yul_im::DeleteContactBlob& message,
                                const yul::pin::Pin& from);
  // The form that old clients send, which the protocol's class doesn't read.
  void receiveLegacyDeleteContactBlob(const EnvelopeIn& envelope, std::string_view frame,
                                      const yul::pin::Pin& from);
  void receiveRegistrationInfo(const EnvelopeIn& envelope,
                               const yul::yul_im::RegistrationInfo& message,
                               const yul::pin::Pin& from);
};

}  // namespace kmx::core
