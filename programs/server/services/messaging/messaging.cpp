#include "programs/server/services/messaging/messaging.h"

#include <ctime>

#include "programs/server/server.h"
#include "programs/server/services/messaging/key_nego_server.h"
#include "programs/server/services/messaging/keys.h"
#include "protocol/packet.h"

namespace server {
namespace {

using namespace yul::yul_im;

constexpr char guid[] = "KMX_P2P", suid[] = "srv1";
constexpr char yulIm[] = "YUL_IM", keyNego[] = "KEYNEGO";

const KeyNegoServer& negotiator() {
  static const KeyNegoServer one;  // its key takes a while
  return one;
}

std::string packetOf(const MessageTle& message, std::optional<std::int64_t> sender,
                     std::int32_t capabilities = 0) {
  const Serializer serializer([&](Serializer::PacketInfoData& info) {
    info = {ClientVersion::Version10_0, capabilities, sender};
  });
  std::string packet;
  serializer.serialize(message, packet, {.withPacketInfo = sender.has_value()});
  return packet;
}

}  // namespace

bool carries(const Packet& packet, Message::type type) {
  return packet.contentType == yulIm && *Deserializer(packet.data).begin == type;
}

void Messaging::onEnrolled(const Account& account, const std::vector<Account>& contacts) {
  deviceKeys_[account.pin] = keys::readyDeviceKey;
  auto& book = (records[account.registrationId] = {.password = keys::readyPassword}).book;
  book.version = 1;
  book.categories[1] = {"Contacts", true};
  for (const auto& contact : contacts) {
    book.contacts.push_back({.pin = contact.pin,
                             .registrationId = contact.registrationId,
                             .displayName = contact.displayName,
                             .password = keys::readyPassword,
                             .key = keys::readyContactKey(account.ecoId)});
  }
}

std::optional<Verdict> Messaging::onPacket(const Packet& packet) {
  if (packet.contentType == keyNego) return prv_negotiate(packet);
  if (packet.contentType != yulIm) return std::nullopt;

  const Deserializer content(packet.data);
  const auto *pos = content.begin, *end = content.end;
  const auto type = static_cast<Type>(*pos);
  const auto refusal = refusals.extract(type);
  Asker asker{packet.from, deviceKeys_[packet.from], refusal ? refusal.mapped() : ResultCode::Ok,
              !unanswered.erase(type)};
  const auto take = [&](const auto& request) { return prv_take(asker, request), Verdict(); };
  switch (type) {
    case Message::QaidAuthenticationRequest:
      return take(QaidAuthenticationRequest(pos, end));
    case Message::EmailAuthenticationRequest:
      return take(EmailAuthenticationRequest(pos, end));
    case Message::NewRegistrationRequest:
      return take(NewRegistrationRequest(pos, end));
    case Message::ReRegistrationRequest:
      return take(ReRegistrationRequest(pos, end));
    case Message::UserProfileRequest:
      return take(UserProfileRequest(pos, end));
    case Message::ContactListUpdate:
      return take(ContactListUpdate(pos, end));
    case Message::ContactListUpdateRequest:
      return take(ContactListUpdateRequest(pos, end));
    case Message::DeviceSwitch:
      return take(DeviceSwitch(pos, end));
    default:
      return std::nullopt;
  }
}

std::optional<Verdict> Messaging::prv_negotiate(const Packet& packet) {
  constexpr std::int32_t badFormat = 4;
  if (packet.data.empty()) return Verdict{Fate::Refuse, badFormat};
  if (packet.data.starts_with("NEGO")) {
    prv_deliver(packet.from, keyNego, negotiator().serx(std::time(nullptr) + clockError));
  } else {
    constexpr std::size_t firstKey = 8;  // behind the header and its field's tag and length
    deviceKeys_[packet.from] = negotiator().decrypt(packet.data).substr(firstKey, 32);
    prv_deliver(packet.from, keyNego, "");
  }
  return Verdict();
}

void Messaging::prv_deliver(const std::string& pin, const char* contentType,
                            const std::string& data) {
  server_.deliver(
      pin,
      {.from = guid, .qualifier = suid, .id = ++lastId_, .contentType = contentType, .data = data});
}

void Messaging::send(const std::string& pin, const MessageTle& message) {
  prv_deliver(pin, yulIm, packetOf(message, std::nullopt));
}

void Messaging::send(const std::string& pin, const MessageTle& message, const Account& from,
                     std::int32_t capabilities) {
  server_.deliver(pin, {.from = from.pin,
                        .id = ++lastId_,
                        .contentType = yulIm,
                        .data = packetOf(message, from.registrationId, capabilities)});
}

void Messaging::prv_answer(const Asker& asker, const MessageTle& answer) {
  if (asker.isAnswered) send(asker.pin, answer);
}

// Registration.

void Messaging::prv_take(Asker& asker, const QaidAuthenticationRequest& request) {
  QaidAuthenticationResponse answer(asker.code, request.requestId, {}, {}, {}, {});
  if (const auto* account = server_.findAccount(keys::decrypt(asker.key, request.encryptedEcoId))) {
    answer.registrationId = account->registrationId;
    answer.encryptedRegistrationKey =
        keys::encrypt(asker.key, keys::registrationKey(account->registrationId));
    answer.encryptedPins = {keys::encrypt(asker.key, account->pin)};
  }
  prv_answer(asker, answer);
}

void Messaging::prv_take(Asker& asker, const EmailAuthenticationRequest& request) {
  using Presence = EmailAuthenticationResponse::CheckPresenceResponseCode;
  const auto& address = request.encryptedEmailAddress;
  const bool isKnown = emailAddresses.contains(keys::decrypt(asker.key, address));
  prv_answer(asker,
             EmailAuthenticationResponse(request.action, asker.code, address, request.requestId, {},
                                         {}, isKnown ? Presence::Found : Presence::NotFound, {}));
}

void Messaging::prv_take(Asker& asker, const NewRegistrationRequest& request) {
  const auto ecoId = keys::decrypt(asker.key, request.encryptedEcoId.value());
  Account* account = server_.findAccount(ecoId);
  if (asker.code == ResultCode::Ok) {
    if (!account) {  // with a number that one can tell from the PIN
      std::int64_t id = 1000 + std::stoll(asker.pin, nullptr, 16) % 0x1000;
      while (server_.findAccount(id)) ++id;
      account = &server_.accounts.emplace_back(Account{asker.pin, id, ecoId});
    }
    account->displayName = request.displayName;
    records[account->registrationId] = {.password = request.registrationPassword};
  }
  prv_register(asker, account, request.requestId);
}

void Messaging::prv_take(Asker& asker, const ReRegistrationRequest& request) {
  const auto id = request.registrationId.value();
  Account* const account = server_.findAccount(id);
  const auto key = keys::decrypt(asker.key, request.encryptedRegistrationKey.value());
  if (!account || key != keys::registrationKey(id)) asker.code = ResultCode::InvalidCredentials;
  prv_register(asker, account, request.requestId);
}

void Messaging::prv_register(const Asker& asker, Account* account, std::int32_t requestId) {
  RegistrationResponse answer(asker.code, requestId, {}, {}, suid, {}, {}, guid, {});
  if (asker.code == ResultCode::Ok) {
    account->pin = asker.pin;
    answer.registrationId = account->registrationId;
    answer.encryptedRegistrationKey =
        keys::encrypt(asker.key, keys::registrationKey(account->registrationId));
  }
  prv_answer(asker, answer);
}

// The old device is sent away, and whoever has the account as a contact learns its new PIN.
void Messaging::prv_take(Asker& asker, const DeviceSwitch& request) {
  prv_answer(asker, DeviceSwitchResponse(asker.code, request.requestId));
  if (asker.code != ResultCode::Ok) return;
  const auto id = request.registrationId;
  send(request.oldPin,
       DeviceSwitched(id, request.oldPin, asker.pin, keys::proofOf(records.at(id).password)));
  for (auto& [owner, record] : records) {
    for (auto contact : std::vector(record.book.contacts)) {
      if (contact.registrationId != id || contact.pin == asker.pin) continue;
      contact.pin = asker.pin;
      record.book.put(contact);
      send(server_.findAccount(owner)->pin, *record.book.delta());
    }
  }
}

// What it keeps.

void Messaging::prv_take(Asker& asker, const UserProfileRequest& request) {
  auto& record = records.at(request.registrationId);
  auto& name = server_.findAccount(request.registrationId)->displayName;
  UserProfileResponse answer(asker.code, request.fields, request.action, request.requestId, {}, {});
  if (request.action == UpdateAction::Get) {
    answer.profile.reset(
        new UserProfile(name, record.personalMessage, record.password, {}, {}, {}, {}, {}, {}, {}));
  } else if (const auto& given = request.profile; given && asker.code == ResultCode::Ok) {
    name = given->displayName.value_or(name);
    record.personalMessage = given->personalMessage.value_or(record.personalMessage);
    record.password = given->registrationPassword.value_or(record.password);
  }
  prv_answer(asker, answer);
}

void Messaging::prv_take(Asker& asker, const ContactListUpdate& request) {
  auto& book = records.at(request.registrationId.value()).book;
  if (asker.code == ResultCode::Ok && request.lastModifiedVersion != book.version + 1) {
    asker.code = ResultCode::ContactListVersionMismatch;
  }
  if (asker.code == ResultCode::Ok) book.apply(request);
  prv_answer(asker, ContactListUpdateResponse(asker.code, book.version, request.requestId));
}

void Messaging::prv_take(Asker& asker, const ContactListUpdateRequest& request) {
  for (const auto& piece : records.at(request.registrationId.value()).book.answer(request)) {
    prv_answer(asker, *piece);
  }
}

}  // namespace server
