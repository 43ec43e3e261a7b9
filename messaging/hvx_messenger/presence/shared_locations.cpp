#include "messaging/hvx_messenger/presence/shared_locations.h"

#include <boost/lexical_cast.hpp>
#include <span>

#include "messaging/conversations/publisher.h"
#include "messaging/conversations/texts/ephemeral_messages.h"
#include "messaging/conversations/texts/receiving.h"
#include "messaging/hvx_messenger/contacts/contact_keys.h"
#include "ports/analytics/counter.h"
#include "ports/relay/not_delivered.h"
#include "ports/ui/list_message.h"
#include "ports/ui/list_types.h"
#include "protocol/contacts/notifications.h"
#include "runtime/db/transaction.h"
#include "runtime/guarded.h"
#include "runtime/log/log.h"
#include "security/crypto_error.h"
#include "security/kp_crypto.h"
#include "store/master_db.h"
#include "store/messages/conversations/conversation.h"
#include "store/messages/texts/location.h"
#include "store/messages/texts/text_message.h"
#include "store/people/contact.h"

namespace kmx::core {
namespace {

using data::Conversation;
using Fields = data::Location::Fields;

constexpr auto unable = ": Unable to process NotificationDataBlob from ";

bool isValidCoordinate(const std::string& text) {
  double value;
  return text.find('.') != text.npos && boost::conversion::try_lexical_convert(text, value);
}

// Throws crypto_error.
Fields read(const yul::yul_im::Location& place, const yul::crypto::KpCrypto& crypto,
            const std::string& key) {
  const auto decrypt = [&](const std::optional<std::string>& encrypted) {
    std::string text;
    if (encrypted) crypto.decryptFromBase64(key, *encrypted, text, true);
    return text;
  };
  const auto& point = *place.qualifiedCoordinates;
  Fields fields{.latitude = decrypt(point.encryptedLatitude),
                .longitude = decrypt(point.encryptedLongitude),
                .altitude = decrypt(point.encryptedAltitude),
                .name = place.name};
  if (!isValidCoordinate(*fields.altitude)) fields.altitude = "";  // who has none sends letters
  if (point.horizontalAccuracy) {
    fields.accuracy = boost::lexical_cast<std::string>(*point.horizontalAccuracy);
  }
  if (const auto& address = place.addressInfo) {
    fields.street = address->street;
    fields.city = address->city;
    fields.state = address->state;
    fields.country = address->country;
    fields.postalCode = address->postalCode;
  }
  return fields;
}

// The conversation that is named, if the user takes part in it; else the chat with him.
Conversation chatOf(db::MasterDb& db, const std::optional<std::string>& externalId,
                    data::User& user, std::unique_ptr<data::Participant>& party) {
  try {
    if (externalId) {
      auto chat = Conversation::loadByExternalId(db, *externalId, &user);
      party = std::make_unique<data::Participant>(
          data::Participant::loadByConversationAndUser(db, chat, user));
      return chat;
    }
  } catch (const data::not_found&) {
  }
  return Conversation::getOrCreateContactChat(db, user, externalId, party);
}

}  // namespace

void SharedLocations::receiveSharedLocation(const EnvelopeIn& envelope,
                                            const yul::yul_im::NotificationDataBlob& message,
                                            data::Contact& from) try {
  core_.counter.notificationReceived();
  const auto& point = message.sharedLocation->qualifiedCoordinates;
  if (!point || !point->encryptedLatitude || !point->encryptedLongitude) {
    YUL_LOG(2) << owner_ << unable << from << "; received location without proper coordinates";
    return;
  }
  const auto fields = read(*message.sharedLocation, core_.crypto,
                           owner_.contactKeys->keyOf(from.encryptedEncryptionKey));
  YUL_LOG(5) << owner_
             << ": Received location with Latitude=*sensitive* Longitude=*sensitive* "
                "Altitude=*sensitive* for "
             << from;
  if (!isValidCoordinate(fields.latitude) || !isValidCoordinate(fields.longitude)) {
    YUL_LOG(2) << owner_ << unable << from << "; received invalid latitude or longitude";
    return;
  }

  auto& conversations = core_.conversations;
  yul::db::Transaction transaction(core_.db.database());
  std::unique_ptr<data::Participant> party;
  auto chat = chatOf(core_.db, message.convId, from.user, party);
  // It has no id by which one could know it again when the relay repeats itself.
  if (data::Location::wasSent(core_.db, fields, party->id, envelope.timestamp)) {
    YUL_LOG(4) << owner_ << ": Discarding duplicate location from " << from;
    return;
  }
  const auto location = data::Location::insert(core_.db, fields);
  data::TextMessage text(core_.db, chat, *party, data::TextMessage::Type::Location,
                         {.foreignId = location.id, .timestamp = envelope.timestamp});
  const auto timed = conversations.receiving->addEphemeralMetaData(text, envelope);
  transaction.commit();

  yul::guarded(owner_, [&] {  // whatever fails now, it was delivered
    constexpr auto added = kmxds::ListMessage::listAdd;
    kmxds::sendList(core_.ui, added, kmxds::list::location, std::span(&location, 1));
    if (timed) conversations.ephemeral->emitEphemeralMetaData(added, *timed);
    conversations.publisher->publishMessage(chat, text);
  });
} catch (const yul::crypto::crypto_error& error) {
  YUL_LOG(2) << owner_ << unable << from
             << "; failed to decrypt location coordinates: " << error.what();
  // The answer to the last exchange was lost: the two have different keys, or one has none.
  owner_.contactKeys->sendContactKeyExchange(from);
  throw hvx::not_delivered(error.what());
} catch (const Conversation::blocked& error) {
  throw hvx::not_delivered(error.what());
} catch (const yul::db::db_error& error) {
  YUL_LOG(2) << owner_ << ": Unable to process NotificationDataBlob for " << from << ": "
             << error.what();
  throw hvx::not_delivered(error.what());
}

}  // namespace kmx::core
