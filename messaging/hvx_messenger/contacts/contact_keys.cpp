/*
 * Agrees with a contact on a shared key by an elliptic-curve Diffie-Hellman exchange: the request
 * carries one side's new public key, the response the other's, and both derive the same bytes.
 * sendContactKeyExchange records the request's id and private key, without which
 * prv_completeExchange can't use the response. receiveContactKeyExchange decides whether a message
 * is answered, completes our own request, or comes from somebody who has to be told again of a
 * parting. A contact's record holds the key encrypted under the profile's key, which keyOf undoes.
 */
#include "messaging/hvx_messenger/contacts/contact_keys.h"

#include "ports/relay/yul_im_sender.h"
#include "protocol/contacts/contact_messages.h"
#include "runtime/log/log.h"
#include "runtime/text/base64.h"
#include "security/crypto_error.h"
#include "security/kp_crypto.h"
#include "security/shared_values.h"
#include "store/id_generator.h"
#include "store/people/contact.h"
#include "store/profile/profile.h"

namespace kmx::core {
namespace {

namespace base64 = yul::string::base64;
using data::Contact;
using yul::crypto::crypto_error;
using yul::yul_im::ContactKeyExchange;

constexpr std::size_t keySize = 16;

struct KeyPair {
  explicit KeyPair(const yul::crypto::KpCrypto& crypto) {
    std::string point;
    crypto.ecdhSha1Key(yul::crypto::shared::contactKeyWord, point, privateKey);
    base64::encode(base64::standard, publicKey, point);
  }

  std::string publicKey;  // as it is sent
  std::string privateKey;
};

std::string sharedKey(const yul::crypto::KpCrypto& crypto, const std::string& publicKey,
                      const std::string& privateKey) {
  std::string key;
  crypto.ecdhSecp160r1(publicKey, privateKey, key);
  // Keeps the last 16 bytes: of a 20-byte secret the first four go. Both sides must cut the same
  // end, or their keys differ.
  if (key.size() > keySize) key.erase(0, key.size() - keySize);
  return key;
}

}  // namespace

std::string ContactKeys::keyOf(const std::string& encryptedEncryptionKey) const {
  std::string key;
  core_.crypto.decryptFromBase64(core_.profile.contactEncryptionKey(), encryptedEncryptionKey, key,
                                 false);
  return key;
}

bool ContactKeys::sendContactKeyExchange(const Contact& contact) {
  constexpr auto unable = ": Unable to send ContactKeyExchange request to ";
  const auto to = contact.user.address();
  try {
    const KeyPair own(core_.crypto);
    const auto id = core_.ids.next();
    // Recorded before it is sent, since a response can only be used with the private key and the
    // id. If the record fails, nothing goes out.
    if (!Contact::setKeyExchangeRequest(core_.db, contact.id, id, own.privateKey)) {
      YUL_LOG(3) << owner_ << unable << to << "; failed to record request";
      return false;
    }
    // Behind the user's texts: an account may need thousands.
    core_.sender.send(ContactKeyExchange(true, own.publicKey, static_cast<std::int32_t>(id), {}),
                      to, {.queueAs = yul::hvx::MessageOut::Class::Receipt});
    return true;
  } catch (const crypto_error& error) {
    YUL_LOG(2) << owner_ << unable << to << "; failed to generate key pair: " << error.what();
    return false;
  }
}

std::string ContactKeys::prv_keyForRecord(const std::string& key) const {
  std::string stored;
  core_.crypto.encryptToBase64(core_.profile.contactEncryptionKey(), key, stored, false);
  return stored;
}

void ContactKeys::receiveContactKeyExchange(const EnvelopeIn& envelope,
                                            const ContactKeyExchange& message,
                                            const data::Pin& from) {
  std::unique_ptr<data::User> user;
  try {
    // A sender who isn't found leaves the pointer null and is treated below like any other
    // non-contact.
    user = owner_.getSenderUser(from, envelope);
  } catch (const data::not_found&) {
  }
  if (user && user->isContact()) {
    message.isRequest ? prv_answerExchange(message, *user) : prv_completeExchange(message, *user);
    return;
  }
  YUL_LOG(4) << owner_ << ": Ignoring YUL_IM " << message.name() << " from non-contact " << from;
  // The quota is asked last, so only a request that would really be answered counts against the
  // five a day.
  if (message.isRequest && parted_.contains(from) && !prv_isWantedAgain(from) &&
      repeatedPartings_.take(from.text())) {
    prv_partAgain(message, from);
  }
}

void ContactKeys::prv_answerExchange(const ContactKeyExchange& request, const data::User& from) {
  try {
    const KeyPair own(core_.crypto);
    // The new key is in the record before the response goes out. If that fails there is no
    // response, and the other side can't complete its request.
    if (!prv_agree(request, from, own.privateKey)) return;
    // If two exchanges that cross both completed, each side would be left with another key.
    if (from.pin < core_.profile.pin()) Contact::clearKeyExchangeRequest(core_.db, *from.contactId);
    core_.sender.send(ContactKeyExchange(false, own.publicKey, request.requestId, {}),
                      from.address());
  } catch (const crypto_error& error) {
    YUL_LOG(2) << owner_ << ": Unable to process ContactKeyExchange request from " << from
               << "; failed to generate key pair: " << error.what();
  }
}

// Who still takes us for a contact had another key when he heard of the parting. He will believe it
// with a new one.
void ContactKeys::prv_partAgain(const ContactKeyExchange& request, const data::Pin& from) try {
  const KeyPair own(core_.crypto);
  std::string publicKey;
  if (!base64::decode(base64::standard, publicKey, request.publicKey)) return;
  // There is no contact's record to keep this key in, so it goes straight to
  // sendDeleteContactBlob, in the encrypted form that it takes.
  const auto key = prv_keyForRecord(sharedKey(core_.crypto, publicKey, own.privateKey));
  const yul::yul_im::RecipientAddress to(from.text());
  // The response goes first: it carries the public key from which the other side derives the key
  // that belongs to the parting.
  core_.sender.send(ContactKeyExchange(false, own.publicKey, request.requestId, {}), to);
  sendDeleteContactBlob(to, key);
} catch (const crypto_error& error) {
  YUL_LOG(2) << owner_ << ": Unable to agree on a key to part from " << from << ": "
             << error.what();
}

// Only the latest that we have begun can complete.
void ContactKeys::prv_completeExchange(const ContactKeyExchange& response, const data::User& from) {
  std::optional<std::uint32_t> requestId;
  std::optional<std::string> privateKey;
  if (!Contact::loadKeyExchangeRequest(core_.db, *from.contactId, requestId, privateKey)) return;
  // The id travels as a signed number and is turned back before it is compared. With no recorded
  // request the optional is empty and equals no id.
  if (const auto id = static_cast<std::uint32_t>(response.requestId); requestId != id) {
    YUL_LOG(4) << owner_ << ": Unable to process ContactKeyExchange response from " << from
               << " for requestId=" << id << "; no outstanding request recorded";
  } else if (prv_agree(response, from, privateKey.value_or(""))) {
    // Cleared only after success, so a second copy of the response finds no request, while one
    // that failed leaves the request open.
    Contact::clearKeyExchangeRequest(core_.db, *from.contactId);
    doubted_.erase(*from.pin);
  }
}

bool ContactKeys::prv_agree(const ContactKeyExchange& message, const data::User& from,
                            const std::string& privateKey) {
  const auto unable = [&](const char* reason) {
    YUL_LOG(2) << owner_ << ": Unable to process ContactKeyExchange "
               << (message.isRequest ? "request" : "response") << " from " << from << reason;
    return false;
  };
  std::string publicKey;
  if (!base64::decode(base64::standard, publicKey, message.publicKey)) {
    return unable("; failed to decode received public key");
  }
  if (!prv_updateContactEncryptionKey(*from.contactId, publicKey, privateKey)) {
    return unable("; failed to update encryption key");
  }
  YUL_LOG(5) << owner_ << ": Created new encryption key for " << from;
  return true;
}

bool ContactKeys::prv_updateContactEncryptionKey(std::int64_t contactId,
                                                 const std::string& publicKey,
                                                 const std::string& privateKey) {
  std::string key, stored;
  try {
    key = sharedKey(core_.crypto, publicKey, privateKey);
  } catch (const crypto_error& error) {
    YUL_LOG(2) << owner_ << ": Unable to generate the encryption key for contactId=" << contactId
               << ": " << error.what();
    // Without a shared key the record stays as it was, unlike below, where the old key is replaced
    // even if the new one can't be encrypted.
    return false;
  }
  try {
    stored = prv_keyForRecord(key);
  } catch (const crypto_error& error) {  // the old key must go: only who has none gets a new one
    YUL_LOG(4) << owner_ << ": Unable to encrypt the encryption key: " << error.what()
               << "; will continue to update contactId=" << contactId;
  }
  return Contact::setEncryptedEncryptionKey(core_.db, contactId, stored);
}

}  // namespace kmx::core
