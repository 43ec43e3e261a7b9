#pragma once

#include <chrono>
#include <cstdint>
#include <optional>
#include <set>
#include <string>
#include <vector>

#include "messaging/hvx_messenger/hvx_messenger.h"
#include "ports/relay/untaken.h"
#include "runtime/pin/pin.h"
#include "runtime/quota.h"

namespace yul::yul_im {
struct ContactKeyExchange;
struct ContactVerification;
struct DeleteContactBlob;
struct RecipientAddress;
struct RegistrationInfo;
}  // namespace yul::yul_im
namespace kmx::data {
class User;
struct Contact;
}  // namespace kmx::data

namespace kmx::core {

// The key that each pair of contacts shares, with which they prove who they are when one of them
// changes devices or ends the contact. How they agree on it is in contact_keys.cpp, the proofs are
// in contact_proofs.cpp.
class ContactKeys : public yul::Concern<HvxMessenger> {
 public:
  using Concern::Concern;

  // The key itself, of what a contact's record holds. Throws crypto_error.
  std::string keyOf(const std::string& encryptedEncryptionKey) const;

  // Whether a new exchange was recorded and its request sent.
  bool sendContactKeyExchange(const data::Contact& contact);
  // Tells somebody who writes like a contact that he isn't one.
  void sendFailedContactVerification(const yul::pin::Pin& to);
  void sendDeleteContactBlob(const yul::yul_im::RecipientAddress& to,
                             const std::optional<std::string>& encryptedEncryptionKey);
  // Those that a contact may have by the time he hears of his removal, besides the one in his
  // record: of his invitations that were accepted since.
  std::vector<std::string> keysOnTheWay(const data::Contact& contact) const;
  void onDeliveryInfo(const yul::hvx::DeliveryInfo& info) { partings_.onDeliveryInfo(info); }
  void repeatDeleteContactBlobs();

  void receiveContactKeyExchange(const EnvelopeIn& envelope,
                                 const yul::yul_im::ContactKeyExchange& message,
                                 const yul::pin::Pin& from);
  void receiveContactVerification(const EnvelopeIn& envelope,
                                  const yul::yul_im::ContactVerification& message,
                                  const yul::pin::Pin& from);
  void receiveDeleteContactBlob(const EnvelopeIn& envelope,
                                const yul::yul_im::DeleteContactBlob& message,
                                const yul::pin::Pin& from);
  void receiveRegistrationInfo(const EnvelopeIn& envelope,
                               const yul::yul_im::RegistrationInfo& message,
                               const yul::pin::Pin& from);

 private:
  void prv_answerExchange(const yul::yul_im::ContactKeyExchange& request, const data::User& from);
  void prv_completeExchange(const yul::yul_im::ContactKeyExchange& response,
                            const data::User& from);
  void prv_partAgain(const yul::yul_im::ContactKeyExchange& request, const yul::pin::Pin& from);
  std::string prv_keyForRecord(const std::string& key) const;
  bool prv_agree(const yul::yul_im::ContactKeyExchange& message, const data::User& from,
                 const std::string& privateKey);
  bool prv_updateContactEncryptionKey(std::int64_t contactId, const std::string& publicKey,
                                      const std::string& privateKey);

  void prv_suggestInvitation(const EnvelopeIn& envelope, data::User& user);
  void prv_takeClientVersion(const yul::yul_im::ContactVerification& message, data::User& user);
  bool prv_isWantedAgain(const yul::pin::Pin& pin) const;
  bool prv_isProven(const yul::yul_im::DeleteContactBlob& message,
                    const data::Contact& contact) const;

  yul::hvx::Untaken<std::optional<std::string>> partings_;  // with the encrypted key
  std::set<yul::pin::Pin> parted_;                          // who was told, in this run
  yul::Quota repeatedPartings_{5, std::chrono::hours(24)};
  // Whose parting we couldn't believe, until there is a new key.
  std::set<yul::pin::Pin> doubted_;
};

}  // namespace kmx::core
