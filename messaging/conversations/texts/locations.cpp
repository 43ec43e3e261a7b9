// Places that the user shares. SharedLocations receives them.

#include <cstdlib>

#include "messaging/conversations/common.h"
#include "messaging/conversations/texts/message_resending.h"
#include "messaging/conversations/texts/sending.h"
#include "messaging/hvx_messenger/contacts/contact_keys.h"
#include "protocol/contacts/notifications.h"
#include "runtime/os/random.h"
#include "security/crypto_error.h"
#include "security/kp_crypto.h"
#include "store/messages/texts/location.h"
#include "store/people/contact.h"

namespace kmx::core {

using namespace chat;
using namespace yul::yul_im;

namespace {

// The whole text must be a number: "12.5" gives 12.5, but "12.5m" leaves `end` at the "m" and
// gives nothing. Empty text has to be caught first, since strtof would stop at its terminator and
// it would pass for 0.
std::optional<float> toFloat(const std::optional<std::string>& text) {
  if (!text || text->empty()) return std::nullopt;
  char* end = nullptr;
  const float number = std::strtof(text->c_str(), &end);
  return *end ? std::nullopt : std::optional(number);
}

// Throws crypto_error.
std::unique_ptr<Location> wireLocation(const data::Location::Fields& place, const std::string& key,
                                       const yul::crypto::KpCrypto& crypto) {
  // Latitude, longitude and altitude pass through here under the contact's key; the address, the
  // accuracy and the name go into the message as they are.
  const auto encrypt = [&](const std::string& text) {
    std::string encrypted;
    crypto.encryptToBase64(key, text, encrypted, true);
    return encrypted;
  };
  // A copy, to be filled with eight random letters when the place has no altitude, so that the
  // encrypted field is present either way.
  auto altitude = place.altitude.value_or("");
  if (!place.altitude) {  // the relay mustn't see that there is none
    yul::random::appendChars(altitude, 8, std::mt19937(crypto.randomUint32()), 'A', 'Z');
  }
  constexpr auto none = std::nullopt;
  return std::make_unique<Location>(
      std::make_unique<AddressInfo>(none, place.street, place.postalCode, place.city, none,
                                    place.state, place.country, none, none, none, none, none, none,
                                    none, none, none, none),
      none,
      std::make_unique<QualifiedCoordinates>(encrypt(place.latitude), encrypt(place.longitude),
                                             encrypt(altitude), toFloat(place.accuracy), none),
      none, none, none, nullptr, place.name);
}

// Null for a user with whom there is no key to do it with.
std::unique_ptr<Location> encryptFor(const data::User& user, const data::Location::Fields& place,
                                     const ConversationManager& manager,
                                     const ConversationManager::Neighbours& core) {
  constexpr auto unable = ": Unable to send location NotificationDataBlob to ";
  if (!user.isContact()) {
    YUL_LOG(7) << manager << ": Can't send location NotificationDataBlob to non-contact " << user
               << "; ignoring";
    return nullptr;
  }
  // Declared outside the try so that the handler below can tell the two crypto failures apart:
  // still empty means that the contact's key couldn't be had, set means that encrypting the
  // coordinates failed.
  std::optional<std::string> key;
  try {
    const data::Contact contact(core.db, user);
    try {
      key = core.hvxMessenger.contactKeys->keyOf(contact.encryptedEncryptionKey);
    } catch (const yul::crypto::crypto_error&) {
      // The exchange doesn't rescue this attempt: the rethrow leads to the outer handler, and the
      // caller gets null and marks this recipient Failed.
      core.hvxMessenger.contactKeys->sendContactKeyExchange(contact);  // for the next time
      throw;
    }
    return wireLocation(place, *key, core.db.crypto());
  } catch (const db_error& e) {
    YUL_LOG(2) << manager << unable << user << ": " << e.what();
  } catch (const yul::crypto::crypto_error& e) {
    if (key) {
      YUL_LOG(2) << manager << ": Unable to encrypt location coordinates: " << e.what()
                 << "; NotificationDataBlob will not be sent to " << user;
    } else {
      YUL_LOG(2) << manager << unable << user
                 << "; failed to decrypt contact's encryptionKey: " << e.what();
    }
  }
  return nullptr;
}

}  // namespace

// Sends one message per participant rather than one to them all, because the coordinates are
// encrypted with each contact's own key.
void Sending::sendLocation(const data::Location& location,
                           const std::vector<Participant>& participants, Conversation& conversation,
                           const data::TextMessage& message) {
  constexpr auto type = NotificationDataBlob::Type::LocationUpdate;
  if (conversation.channelId) {  // the message can't name a channel, so nobody would find the chat
    YUL_LOG(4) << owner_ << ": Refusing to send a location in channel chat " << conversation;
    owner_.resending->updateRecipientStates(message.id, participants, MessageState::Failed);
    return;
  }
  for (const auto& participant : participants) {
    std::vector<Participant> one;
    // sendMessage and updateRecipientStates take lists, so each participant gets a list of one,
    // which also confines a failure to that recipient.
    one.push_back(Participant::loadById(core_.db, participant.id));
    auto place = encryptFor(participant.user, location.fields, owner_, core_);
    if (!place) {
      // The loop goes on: if the second of three has no usable key, the first and third are still
      // sent theirs and only the second is marked Failed.
      owner_.resending->updateRecipientStates(message.id, one, MessageState::Failed);
      continue;
    }
    const NotificationDataBlob blob(type, {}, core_.profile.pin().text(), conversation.externalId,
                                    std::move(place), {}, {}, {}, {}, {}, NotificationSource::User,
                                    {}, {}, {}, {}, {}, core_.profile->displayName, {}, {},
                                    nullptr);
    // The result can be dropped, since sendMessage records a failure in the recipient's state
    // itself.
    sendMessage(blob, one, conversation, message, type);
  }
}

}  // namespace kmx::core
