/*
 * Receives packets from the relay, puts off those that can't be taken yet and splits the others
 * into messages for dispatchInbound. receiveRelayMessage checks a packet, lets prv_postpone keep
 * it back or loops over its messages, and answers whether it counts as delivered. Packets that
 * wait in the database return through resumeWaiting and receiveWaiting, which leave them stored if
 * the disk fills up meanwhile. News of deliveries is passed around the parts in a fixed order. The
 * constructor makes the messenger's own parts, each with access to the messenger and the shared
 * core_, through which they reach one another.
 */
#include "messaging/hvx_messenger/hvx_messenger.h"

#include <algorithm>

#include "messaging/cmime/cmime_messenger.h"
#include "messaging/conversations/chats/conferences.h"
#include "messaging/conversations/chats/early_messages.h"
#include "messaging/conversations/removal/message_recall.h"
#include "messaging/conversations/removal/message_removal.h"
#include "messaging/conversations/texts/receipts.h"
#include "messaging/hvx_messenger/account/account_setup.h"
#include "messaging/hvx_messenger/account/device_switching.h"
#include "messaging/hvx_messenger/account/email_migration.h"
#include "messaging/hvx_messenger/account/key_negotiation.h"
#include "messaging/hvx_messenger/account/outstanding_requests.h"
#include "messaging/hvx_messenger/account/registration.h"
#include "messaging/hvx_messenger/account/server_profile.h"
#include "messaging/hvx_messenger/account/service_state.h"
#include "messaging/hvx_messenger/contacts/account_pins.h"
#include "messaging/hvx_messenger/contacts/contact_keys.h"
#include "messaging/hvx_messenger/contacts/contact_list.h"
#include "messaging/hvx_messenger/inbound.h"
#include "messaging/hvx_messenger/presence/contact_avatars.h"
#include "messaging/hvx_messenger/presence/contact_news.h"
#include "messaging/hvx_messenger/presence/now_playing.h"
#include "messaging/hvx_messenger/presence/profile_broadcast.h"
#include "messaging/hvx_messenger/presence/shared_locations.h"
#include "messaging/invitations/invitation_manager.h"
#include "protocol/account/registration.h"
#include "protocol/contacts/contact_messages.h"
#include "protocol/contacts/notifications.h"
#include "protocol/packet.h"
#include "runtime/db/errors.h"
#include "transfer/exchange/transfer_exchange.h"

namespace kmx::core {

namespace {

constexpr std::size_t maxMessagesOfPeer = 16;  // in a packet; this client writes one

// The account from which a packet says that it comes.
std::optional<std::int64_t> idNamedIn(const yul::yul_im::Deserializer& content) {
  using namespace yul::yul_im;
  // Packet info may be absent. If the packet holds no messages, its id is all there is to go by,
  // and the first byte mustn't be read.
  const auto id = content.info ? content.info->registrationId : std::nullopt;
  const auto* pos = content.begin;
  if (pos == content.end) return id;
  // It answers for the device: who has got a contact's old phone says that the user is none there.
  if (*pos == Message::ContactVerification) return std::nullopt;
  // The packet info goes before the message's own content, so nothing is parsed when it names an
  // account. Below, only the first message is looked at; if it can't be parsed, the exception
  // makes receiveRelayMessage refuse the packet. pos is a copy, so the later loop still starts at
  // the first message.
  if (id) return id;
  if (*pos == Message::ChangeInfoBlob) return ChangeInfoBlob(pos, content.end).registrationId;
  if (*pos == Message::RegistrationInfo) return RegistrationInfo(pos, content.end).registrationId;
  return std::nullopt;
}

}  // namespace

// The parts get a reference to a messenger that is still being built. Their constructors may keep
// it, but can't count on parts that are made after them.
HvxMessenger::HvxMessenger(Neighbours neighbours, Options options)
    : core_(std::move(neighbours)),
      options(std::move(options)),
      requests(std::make_unique<OutstandingRequests>(*this, core_)),
      setup(std::make_unique<AccountSetup>(*this, core_)),
      keyNegotiation(std::make_unique<KeyNegotiation>(*this, core_)),
      registration(std::make_unique<Registration>(*this, core_)),
      emailMigration(std::make_unique<EmailMigration>(*this, core_)),
      serverProfile(std::make_unique<ServerProfile>(*this, core_)),
      deviceSwitching(std::make_unique<DeviceSwitching>(*this, core_)),
      serviceState(std::make_unique<ServiceState>(*this, core_)),
      contactList(std::make_unique<ContactList>(*this, core_)),
      contactKeys(std::make_unique<ContactKeys>(*this, core_)),
      accountPins(std::make_unique<AccountPins>(*this, core_)),
      profileBroadcast(std::make_unique<ProfileBroadcast>(*this, core_)),
      contactNews(std::make_unique<ContactNews>(*this, core_)),
      contactAvatars(std::make_unique<ContactAvatars>(*this, core_)),
      nowPlaying(std::make_unique<NowPlaying>(*this, core_)),
      locations(std::make_unique<SharedLocations>(*this, core_)) {}

// Defined here, where the headers above make the parts complete types, as unique_ptr needs to
// delete them.
HvxMessenger::~HvxMessenger() = default;

yul::hvx::DeliveryResult::type HvxMessenger::receiveRelayMessage(
    const yul::hvx::MessageIn& packet) {
  using Result = yul::hvx::DeliveryResult;
  try {
    const yul::yul_im::Deserializer content(packet.data);
    // Holds for senders with a valid PIN only: 16 messages pass and 17 are refused, while a server
    // may send more.
    if (content.count > maxMessagesOfPeer && yul::pin::isValid(packet.from.address)) {
      throw hvx::not_delivered(std::to_string(content.count) + " messages in one packet");
    }
    if (content.header) {
      YUL_LOG(7) << *this << ": Received from " << packet.from << ":\n" << *content.header;
    }
    if (content.info) {
      YUL_LOG(7) << *this << ": Received from " << packet.from << ":\n" << *content.info;
    }
    // Comes before the first dispatch, so a packet waits as a whole or not at all. It counts as
    // delivered, because it is kept here and taken up again later.
    if (prv_postpone(packet, content)) return Result::Delivered;
    // Lives until the loop is done and so covers all messages of the packet, but not one that was
    // put off.
    const hvx::YulImSender::Answering answering(core_.sender, packet.from.address);
    // A timestamp of 0 means that none came, and the present time stands in. The packet itself
    // goes along only if it holds a single message; with more, it would stand for the others as
    // well.
    const EnvelopeIn envelope{
        .timestamp = packet.timestamp ? packet.timestamp : static_cast<std::uint32_t>(data::now()),
        .packetInfo = content.info.get(),
        .messages = content.count,
        .packet = content.count == 1 ? &packet : nullptr};
    // Has no step of its own: dispatchInbound moves pos, and each taker has to leave it behind its
    // message, or the loop wouldn't end.
    for (const auto* pos = content.begin; pos < content.end;) {
      // A message has at least two bytes. After a good message and one stray byte the answer is
      // NotDelivered, although the first has already been taken.
      if (content.end - pos < 2) {
        YUL_LOG(4) << *this << ": Ignoring message because TLE is too short in " << packet;
        return Result::NotDelivered;
      }
      dispatchInbound(envelope, pos, content.end, packet.from);
    }
    return Result::Delivered;
  } catch (const hvx::not_delivered& error) {
    YUL_LOG(4) << *this << ": Refusing delivery of YUL_IM " << packet << ": " << error.what();
  } catch (const yul::yul_im::invalid_message& error) {
    YUL_LOG(4) << *this << ": Received invalid YUL_IM " << packet << " payload["
               << packet.data.size() << " bytes]: " << error.what();
  }
  // Reached from both handlers. Messages dispatched before the exception aren't undone, and
  // exceptions of other kinds go on to the caller.
  return Result::NotDelivered;
}

// What a kill interrupts, or a full disk, comes again after the next start. What has come again is
// removed first: it may have been what ended the process.
void HvxMessenger::receiveWaiting(data::WaitingPacket& packet) {
  // A packet whose removal fails isn't tried at all.
  if (packet.isOld && !packet.remove(core_.db)) return;
  // The result of receiveRelayMessage isn't looked at, so a refused packet counts as handled too.
  // Only a rise of this count keeps one: with 3 before and 4 after, it waits on.
  const auto errors = yul::db::diskFullErrors();
  // The stored time goes along, so a late packet isn't given the present time unless it had none.
  const yul::hvx::MessageIn message{{packet.from.text(), {}}, 0, packet.data, packet.timestamp};
  yul::guarded(*this, [&] {
    packet.contentType == yul::hvx::content_type::cmime ? core_.cmime.receive(message)
                                                        : receiveRelayMessage(message);
  });
  const bool isHandled = yul::db::diskFullErrors() == errors;
  if (packet.isOld && !isHandled) packet.store(core_.db);  // there is the room that it had
  // A new packet is still stored while it is handled and goes only now, whereas an old one was
  // removed beforehand and is put back on failure. The other two cases need nothing.
  if (!packet.isOld && isHandled) packet.remove(core_.db);
}

void HvxMessenger::resumeWaiting() {
  std::vector<data::WaitingPacket> packets;
  data::WaitingPacket::loadAll(core_.db, packets);
  // Packets that name an account go to the front, in their loaded order, and so do the rest behind
  // them: A with an id, B without and C with one become A, C, B. The first group is for
  // accountPins, the second for receiveWaiting.
  const auto early = std::stable_partition(
      packets.begin(), packets.end(),
      [](const data::WaitingPacket& packet) { return packet.registrationId.has_value(); });
  accountPins->resume({packets.begin(), early});
  if (!core_.profile.isContactListSetUp()) return;  // then nothing from a peer is taken
  for (auto& packet : std::span(early, packets.end())) receiveWaiting(packet);  // or it waits on
}

// What has waited for its conference doesn't wait for the profile service once more: each would
// send it back to the other without end.
bool HvxMessenger::prv_postpone(const yul::hvx::MessageIn& packet,
                                const yul::yul_im::Deserializer& content) {
  // An address that isn't a PIN belongs to a server, whose packets are never put off here.
  if (core_.conversations.early->isTaking() || !yul::pin::isValid(packet.from.address)) {
    return false;
  }
  return accountPins->postpone(idNamedIn(content), yul::hvx::content_type::yulIm, packet);
}

std::unique_ptr<data::User> HvxMessenger::getSenderUser(const data::Pin& pin,
                                                        const EnvelopeIn& envelope) const {
  GetUserOptions lookup(&envelope);
  // Looking up a sender mustn't make a record for a PIN that isn't known yet.
  lookup.create = false;
  return core_.users.getUser(pin, lookup);
}

void HvxMessenger::onYulImDeliveryInfo(const yul::hvx::DeliveryInfo& info) {
  YUL_LOG(info.status == yul::hvx::DeliveryInfo::Status::Error ? 5 : 6)
      << *this << ": Received " << info;
  yul::guarded(*this, [&] {
    // The first that claims the delivery ends the search, and receipts get only what none of the
    // three has claimed. The return leaves just the lambda, so the parts below are told in either
    // case.
    if (core_.transfers.exchange->processDeliveryInfo(info) ||
        core_.conversations.recall->applyDeliveryInfo(info) ||
        core_.conversations.conferences->applyDeliveryInfo(info)) {
      return;
    }
    core_.conversations.receipts->applyDeliveryInfo(info);
  });
  contactKeys->onDeliveryInfo(info);
  profileBroadcast->onDeliveryInfo(info);
  core_.conversations.removal->onDeliveryInfo(info);
  core_.invitations.onDeliveryInfo(info);
  serviceState->onYulImDeliveryInfo(info);
}

// Only the service state hears of these, with the content type to tell them apart.
void HvxMessenger::onCmimeDeliveryInfo(const yul::hvx::DeliveryInfo& info) {
  YUL_LOG(6) << *this << ": Received " << info;
  serviceState->onDeliveryInfo(info, yul::hvx::content_type::cmime);
}

}  // namespace kmx::core
