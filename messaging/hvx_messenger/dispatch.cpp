/*
 * Hands each message of a relay packet to the code that takes it, chosen by the byte at the read
 * position. HvxMessenger::dispatchInbound binds position, envelope and sender into an Inbound and
 * looks that byte up in a table of 256 entries, built at compile time from routes. An entry either
 * pairs a receiver, found through one of the small functions at the top, with a method of it, or
 * is a function here that treats the message itself. The taker moves in.pos, which is the caller's
 * own position, past the message, so the next one can be found. An ephemeral message sends its
 * payload through dispatchInbound again.
 */
#include <array>

#include "channels/messenger/chats/channel_chats.h"
#include "channels/messenger/chats/channel_invitations.h"
#include "groups/groups.h"
#include "messaging/client_status/client_status_manager.h"
#include "messaging/conversations/chats/chat_details.h"
#include "messaging/conversations/chats/conferences.h"
#include "messaging/conversations/chats/private_chats.h"
#include "messaging/conversations/removal/message_recall.h"
#include "messaging/conversations/texts/ephemeral_messages.h"
#include "messaging/conversations/texts/receipts.h"
#include "messaging/conversations/texts/receiving.h"
#include "messaging/conversations/texts/shared_ads.h"
#include "messaging/hvx_messenger/account/device_switching.h"
#include "messaging/hvx_messenger/account/email_migration.h"
#include "messaging/hvx_messenger/account/registration.h"
#include "messaging/hvx_messenger/account/server_profile.h"
#include "messaging/hvx_messenger/contacts/contact_keys.h"
#include "messaging/hvx_messenger/contacts/contact_list.h"
#include "messaging/hvx_messenger/inbound.h"
#include "messaging/hvx_messenger/presence/contact_avatars.h"
#include "messaging/hvx_messenger/presence/contact_news.h"
#include "messaging/hvx_messenger/presence/profile_broadcast.h"
#include "messaging/invitations/invitation_manager.h"
#include "messaging/protection/key_exchanges.h"
#include "messaging/protection/pending_messages.h"
#include "messaging/protection/protected_messages.h"
#include "ports/device/sdk_receiver.h"
#include "protocol/account/device_switch.h"
#include "protocol/account/platform_control.h"
#include "protocol/account/platform_registration.h"
#include "protocol/account/registration.h"
#include "protocol/bits.h"
#include "protocol/chats/channel_messages.h"
#include "protocol/chats/chat_messages.h"
#include "protocol/chats/conference_messages.h"
#include "protocol/chats/file_transfer.h"
#include "protocol/chats/text_message.h"
#include "protocol/contacts/app_box.h"
#include "protocol/contacts/contact_list.h"
#include "protocol/contacts/contact_messages.h"
#include "protocol/contacts/notifications.h"
#include "protocol/groups/shared_group.h"
#include "protocol/protection/key_exchange.h"
#include "protocol/protection/protected_message.h"
#include "security/crypto_error.h"
#include "security/kp_crypto.h"
#include "store/profile/profile.h"
#include "transfer/incoming/incoming_transfers.h"

namespace kmx::core {
namespace {

using namespace yul::yul_im;
using Type = Message::type;
using Core = Inbound::Core;
using Self = HvxMessenger;

// Receivers.
auto& receipts(const Core& core, Self&) { return *core.conversations.receipts; }
// These functions share one parameter list, though they leave the messenger unused, so that a
// route can name any of them as its receiver.
auto& conferences(const Core& core, Self&) { return *core.conversations.conferences; }
auto& privateChats(const Core& core, Self&) { return *core.conversations.privateChats; }
auto& recall(const Core& core, Self&) { return *core.conversations.recall; }
auto& ephemeral(const Core& core, Self&) { return *core.conversations.ephemeral; }
auto& sharedAds(const Core& core, Self&) { return *core.conversations.sharedAds; }
auto& transfers(const Core& core, Self&) { return *core.transfers.incoming; }
auto& keyExchanges(const Core& core, Self&) { return *core.protection.keyExchanges; }
auto& protection(const Core& core, Self&) { return *core.protection.messages; }
auto& pending(const Core& core, Self&) { return *core.protection.pending; }
auto& channelChats(const Core& core, Self&) { return *core.channels.chats; }
auto& channelInvitations(const Core& core, Self&) { return *core.channels.invitations; }
auto& invitations(const Core& core, Self&) { return core.invitations; }
auto& clientStatus(const Core& core, Self&) { return core.clientStatus; }
auto& sdk(const Core& core, Self&) { return core.sdk; }
// From here on the receivers are parts of the messenger itself and not of its neighbours, so it is
// the core that goes unused.
auto& registration(const Core&, Self& self) { return *self.registration; }
auto& email(const Core&, Self& self) { return *self.emailMigration; }
auto& serverProfile(const Core&, Self& self) { return *self.serverProfile; }
auto& switching(const Core&, Self& self) { return *self.deviceSwitching; }
auto& contactAvatars(const Core&, Self& self) { return *self.contactAvatars; }
auto& contactList(const Core&, Self& self) { return *self.contactList; }
auto& contactKeys(const Core&, Self& self) { return *self.contactKeys; }
auto& contactNews(const Core&, Self& self) { return *self.contactNews; }
auto& profileBroadcast(const Core&, Self& self) { return *self.profileBroadcast; }

// Messages that go one of two ways, or on.
struct Fork {
  // Borrowed, so a Fork mustn't outlive the Core that it was made from.
  const Core& core;
  void receiveTextMessage(const EnvelopeIn& envelope, const TextMessage& message,
                          const data::Pin& from) {
    // A text that names an external channel goes to the channel chats; one without goes the way of
    // the ordinary conversations.
    if (message.externalChannelId) {
      core.channels.chats->receiveTextMessage(envelope, message, from);
    } else {
      core.conversations.receiving->receiveTextMessage(envelope, message, from);
    }
  }
  void receiveConversationStatus(const EnvelopeIn& envelope, const ConversationStatus& message,
                                 const data::Pin& from) {
    // The same choice as for texts, but a status carries the channel in channelId, not in
    // externalChannelId.
    if (message.channelId) {
      core.channels.chats->receiveConversationStatus(envelope, message, from);
    } else {
      core.conversations.details->receiveConversationStatus(envelope, message, from);
    }
  }
};
// Returns a new Fork by value, where the other receivers are references to lasting objects.
// Nothing put into a Fork would survive until the next message.
Fork channelOrChat(const Core& core, Self&) { return {core}; }

// Declared ahead because the table names them, while their bodies follow it. They get the bare
// Inbound, so each has to read its message or pass over it on every path that doesn't throw;
// otherwise in.pos would stay where it is.
void receiveEphemeralMessage(const Inbound& in);
void receiveSubMessage(const Inbound& in);
void receiveDeleteContactBlob(const Inbound& in);
void passToGroups(const Inbound& in);
void passFromServerToGroups(const Inbound& in);
void passPinToGroups(const Inbound& in);

// Every message that may come over the relay, and who takes it. The receiver's signature says who
// may send it: any user (a Pin, or a UserWithPin where a record is needed), a contact
// (ContactWithPin) or a server (an Endpoint).
constexpr Route routes[] = {
    // Chats.
    route<channelOrChat, &Fork::receiveTextMessage>(),
    route<receipts, &Receipts::receiveReadReceipt>(),
    route<receipts, &Receipts::receiveReadReceipt2>(),
    route<privateChats, &PrivateChats::receivePrivateChatControl>(),
    route<conferences, &Conferences::receiveConfInvite>(),
    route<conferences, &Conferences::receiveConfJoin>(),
    route<conferences, &Conferences::receiveConfLeave>(),
    route<conferences, &Conferences::receiveConfAck>(),
    route<conferences, &Conferences::receiveConfAllowInvite>(),
    route<conferences, &Conferences::receiveConfAllowInviteResponse>(),
    route<recall, &MessageRecall::receiveMessageRecallRequest>(),
    route<recall, &MessageRecall::receiveMessageRecallResponse>(),
    route<channelOrChat, &Fork::receiveConversationStatus>(),
    route<ephemeral, &EphemeralMessages::receiveEphemeralMessageUpdate>(),
    route<sharedAds, &SharedAds::receiveSharedAdBlob>(),
    route<transfers, &IncomingTransfers::receiveFileTransferBlob>(),
    {Type::EphemeralMessage, receiveEphemeralMessage},

    // Their protection.
    route<keyExchanges, &KeyExchanges::receiveProtectionKeyExchange1>(),
    route<keyExchanges, &KeyExchanges::receiveProtectionKeyExchange2>(),
    route<keyExchanges, &KeyExchanges::receiveProtectionKeyExchange3>(),
    route<keyExchanges, &KeyExchanges::receiveProtectionKeyExchange4>(),
    route<keyExchanges, &KeyExchanges::receiveProtectionKeyExchangeFailure>(),
    route<protection, &ProtectedMessages::receiveProtectedMessage>(),
    route<pending, &PendingMessages::receiveProtectedMessageRejected>(),

    // Contacts.
    route<invitations, &InvitationManager::receiveInviteAcceptedDataBlob>(),
    route<contactNews, &ContactNews::receiveNotificationDataBlob>(),
    route<contactNews, &ContactNews::receiveChangeInfoBlob>(),
    route<contactNews, &ContactNews::receiveLike>(),
    route<contactAvatars, &ContactAvatars::receiveDisplayImageUpdate, From::EveryServer>(),
    route<profileBroadcast, &ProfileBroadcast::receiveServiceRequest>(),
    route<contactKeys, &ContactKeys::receiveContactKeyExchange>(),
    route<contactKeys, &ContactKeys::receiveContactVerification>(),
    route<contactKeys, &ContactKeys::receiveRegistrationInfo>(),
    {Type::DeleteContactBlob, receiveDeleteContactBlob},
    route<contactList, &ContactList::receiveContactListUpdate>(),
    answer<Type::ContactListUpdate, contactList, &ContactList::receiveContactListUpdateResponse>(),

    // The account.
    answer<Type::QaidAuthenticationRequest, registration,
           &Registration::receiveQaidAuthenticationResponse>(),
    route<registration, &Registration::receiveRegistrationResponse>(),
    route<registration, &Registration::receiveReRegistrationRequest>(),
    answer<Type::EmailAuthenticationRequest, email,
           &EmailMigration::receiveEmailAuthenticationResponse>(),
    answer<Type::UserProfileRequest, serverProfile, &ServerProfile::receiveUserProfileResponse>(),
    answer<Type::DeviceSwitch, switching, &DeviceSwitching::receiveDeviceSwitchResponse>(),
    route<switching, &DeviceSwitching::receiveDeviceSwitchConfirm>(),
    route<switching, &DeviceSwitching::receiveDeviceSwitched, From::EveryServer>(),
    route<clientStatus, &ClientStatusManager::receivePlatformControlRequest>(),
    route<clientStatus, &ClientStatusManager::receivePlatformControlMultiRequest>(),

    // Channels.
    route<channelInvitations, &channels::ChannelInvitations::receiveChannelInvitation>(),
    route<channelInvitations, &channels::ChannelInvitations::receiveChannelInvitationAccepted>(),
    route<channelChats, &channels::ChannelChats::receiveChannelAddressUpdate, From::EveryServer>(),

    // Groups, which read for themselves.
    {Type::SharedGroupAccessResponse, passFromServerToGroups},
    {Type::SharedGroupUpdateResponse, passFromServerToGroups},
    {Type::SharedGroupMembershipResponse, passFromServerToGroups},
    {Type::SharedGroupRecoveryResponse, passFromServerToGroups},
    {Type::SharedGroupRecoveryPeerHandshake, passToGroups},
    {Type::SharedGroupPinUpdateRequest, passPinToGroups},

    // Applications on the handset.
    route<sdk, &SdkReceiver::receivePlatformNotification>(),
    route<sdk, &SdkReceiver::receiveConnectionManageBlob>(),
    route<sdk, &SdkReceiver::receivePlatformRegistrationResponse>(),
    route<sdk, &SdkReceiver::receiveAppBoxItemIconRequest>(),
    route<sdk, &SdkReceiver::receiveAppBoxItemIconResponse>(),
    route<sdk, &SdkReceiver::receiveAppBoxUpdateRequest>(),
    route<sdk, &SdkReceiver::receiveAppBoxUpdateResponse>(),
    {Type::SubMessageEnvelope, receiveSubMessage},
};

// Indexed by the first byte of a message. Types without a route keep a null pointer, which
// dispatchInbound takes as unknown. As the table is built at compile time, a route whose type lies
// outside 0 to 255 doesn't compile.
constexpr auto byType = [] {
  std::array<void (*)(const Inbound&), 256> table{};
  // With two routes for one type the later would win without notice, so a type may stand in routes
  // only once.
  for (const auto& route : routes) table[route.type] = route.take;
  return table;
}();

// It holds another message, for the eyes of the user and for some seconds only.
void receiveEphemeralMessage(const Inbound& in) {
  // Read before any check, so that in.pos is past the whole message even when it is dropped below
  // and the rest of the packet can still be taken.
  const EphemeralMessage message(in.pos, in.end);
  in.core.sender.dump(message, in.from);
  // Only a yes or no is needed from this: the payload goes on with in.from, and its own route
  // settles which kind of sender it wants.
  if (!in.peer(message.name())) return;
  // The bit is looked for in the user's own profile, not in the sender's. Without it the message
  // is dropped by a plain return, so the packet doesn't count as refused.
  if (!(in.core.profile->clientCapabilities & Capabilities::EphemeralMessaging)) {
    YUL_LOG(4) << in.messenger << ": Ephemeral messaging not supported; dropping message";
    return;
  }
  // Set on the envelope that is made below, so here it means that this message was itself the
  // payload of another. Throwing keeps ephemeral messages from nesting.
  if (in.envelope.ephemeral) {
    throw hvx::not_delivered(
        "EphemeralMessage not supported as the payload of an EphemeralMessage");
  }
  // The payload keeps the time, packet info, protection and message count of what it came in. The
  // packet field is left at its default, since the payload is only a part of that packet.
  // ephemeral points to the local message, which is gone when this function returns, so a receiver
  // has to copy what it wants to keep.
  const EnvelopeIn envelope{.timestamp = in.envelope.timestamp,
                            .packetInfo = in.envelope.packetInfo,
                            .isProtected = in.envelope.isProtected,
                            .ephemeral = &message,
                            .messages = in.envelope.messages};
  // A position of its own: the inner dispatch moves this one, while in.pos already stands behind
  // the outer message. There is no loop, so one message is taken from the payload; an empty
  // payload makes dispatchInbound throw.
  const auto* pos = reinterpret_cast<const std::uint8_t*>(message.payload.data());
  in.messenger.dispatchInbound(envelope, pos, pos + message.payload.size(), in.from);
}

// Reads the inner message as an M and gives it to the SDK receiver, whose overload follows from M.
// The caller has to have matched M to the type in the data.
template <class M>
void takeSubMessage(const Inbound& in, const std::string& data) {
  // Starts at the beginning of the data again, so M gets the four bytes of the type as well.
  const auto* pos = reinterpret_cast<const std::uint8_t*>(data.data());
  const M message(pos, pos + data.size());
  // Asked for under the name of the inner message, not of the envelope around it. Without a PIN
  // the message goes no further.
  const auto pin = in.peer(message.name());
  if (!pin) return;
  in.call(message.name(), [&] { in.core.sdk.receive(message, *pin); });
}

void receiveSubMessage(const Inbound& in) {
  const SubMessageEnvelope message(in.pos, in.end);
  // The type is read from four bytes, so fewer would be read past the end of the string. Three
  // bytes are refused here; exactly four pass, and whether they suffice is left to the class of
  // the inner message.
  if (message.data.size() < 4) throw invalid_message("SubMessageEnvelope without a type");
  const auto* pos = reinterpret_cast<const std::uint8_t*>(message.data.data());
  const auto subType =
      static_cast<SubMessageType::type>(yul::bits::read<std::uint32_t>(pos, pos + 4));
  YUL_LOG(5) << in.messenger << ": Received YUL_IM SubMessage " << subType << " from " << in.from;
  switch (subType) {
    case SubMessageType::AppIconRequest:
      return takeSubMessage<AppIconRequest>(in, message.data);
    case SubMessageType::AppIconResponse:
      return takeSubMessage<AppIconResponse>(in, message.data);
  }
  // An unknown type is no error: the envelope has been read in full, so the next message of the
  // packet can follow.
  YUL_LOG(6) << in.messenger << ": Ignoring YUL_IM SubMessage type=" << subType;
}

// Old clients send it without a body, which its class doesn't read.
void receiveDeleteContactBlob(const Inbound& in) {
  // The old form is the type byte and a zero. size runs to the end of the input and may cover
  // later messages: with type, zero and 30 more bytes it is 32, and this is still the old form.
  // The test for size comes first, as in.pos[1] may only be read when there are two bytes. size is
  // taken before the parser can move in.pos, so the log below tells the full length.
  if (const auto size = in.end - in.pos; size < 2 || in.pos[1] != 0) {
    try {
      return take<contactKeys, &ContactKeys::receiveDeleteContactBlob>(in);
    } catch (const invalid_message&) {
      YUL_LOG(4) << in.messenger
                 << ": DeleteContactBlob could not be parsed as modern or legacy form: size="
                 << size;
      // Thrown on after the log line, so that the packet is still refused as invalid.
      throw;
    }
  }
  // No parser runs for this form, so the position is moved by hand over the type and the zero. It
  // happens before the sender is checked, since a message that is turned down must be passed over
  // too; otherwise receiveRelayMessage would meet it again and again.
  in.pos += 2;
  // Built without content, so that the same receiver serves both forms and has to cope with the
  // absent values.
  const DeleteContactBlob message(std::nullopt, nullptr);
  const auto pin = in.peer(message.name());
  if (!pin) return;
  YUL_LOG(6) << in.messenger << ": Received a legacy DeleteContactBlob from " << *pin;
  in.call(message.name(),
          [&] { in.messenger.contactKeys->receiveDeleteContactBlob(in.envelope, message, *pin); });
}

// Hands the message on as raw bytes together with the sender, whom it doesn't check; where only a
// server may send, passFromServerToGroups does so first.
void passToGroups(const Inbound& in) {
  // The name comes from the byte at in.pos and has to be taken before pass moves the position on.
  const auto name = nameOf(static_cast<Type>(*in.pos));
  const auto frame = in.pass("proxy");
  in.call(name, [&] { in.core.groups.handleInboundYulIm(in.from, frame); });
}

void passFromServerToGroups(const Inbound& in) {
  if (in.isFromServer(nameOf(static_cast<Type>(*in.pos)))) {
    passToGroups(in);
  } else {
    // The frame isn't used, but the message still has to be passed over to reach the next one.
    in.pass("proxy");
  }
}

// The groups engine doesn't have the key of the PIN in it.
void passPinToGroups(const Inbound& in) {
  // Outside the try below, so a message that can't be read refuses the packet, while a PIN that
  // can't be decrypted only drops this message.
  const SharedGroupPinUpdateRequest message(in.pos, in.end);
  in.core.sender.dump(message, in.from);
  if (!in.isFromServer(message.name())) return;
  const auto& key = in.core.profile->keyNegoEncryptionKey;
  // Nothing can be decrypted without the key, so the message is dropped and not kept for later.
  if (key.empty()) {
    YUL_LOG(4) << in.messenger << ": Dropping " << message.name() << " from " << in.from
               << " that arrived before we have established a KEYNEGO encryption key (i.e. during "
                  "KMX setup); kgxgroups will restore later";
    return;
  }
  std::string pin, frame;
  try {
    in.core.crypto.decryptFromBase64(key, message.encryptedNewDevicePIN, pin, true);
    // The same message with the plain PIN in place of the encrypted one and the other fields as
    // they came. The groups engine thus gets a frame of the usual form, and from here on frame
    // holds the PIN in clear.
    SharedGroupPinUpdateRequest(message.transactionId, message.groupId,
                                message.memberRegistrationId, pin, message.expiryTime)
        .write(frame);
  } catch (const yul::crypto::crypto_error& error) {
    YUL_LOG(2) << in.messenger << ": Can't decrypt PIN in " << message.name()
               << " for proxying; dropping: " << error.what();
    // Returns without throwing: in.pos is already past the message, and the others in the packet
    // are still taken.
    return;
  } catch (const invalid_message& error) {
    YUL_LOG(2) << in.messenger << ": Can't create decrypted form of " << message.name()
               << " for proxying; dropping: " << error.what();
    return;
  }
  YUL_LOG(7) << in.messenger << ": Proxying decrypted PIN from " << in.from << ":\n"
             << message.name();
  // Outside the try, so that an error from the groups engine isn't logged as a failure to decrypt.
  in.call(message.name(), [&] { in.core.groups.handleInboundYulIm(in.from, frame); });
}

}  // namespace

// Takes exactly one message and leaves pos behind it. With messages of 10 and 6 bytes, the first
// call moves pos from 0 to 10 and the second to 16, where the caller stops.
void HvxMessenger::dispatchInbound(const EnvelopeIn& envelope, const std::uint8_t*& pos,
                                   const std::uint8_t* end, const yul::hvx::Endpoint& from) {
  const Inbound in{core_, *this, envelope, pos, end, from};
  // Has to come before the type is read, since at the end there is no byte to read. The Inbound
  // above only holds the position and hasn't looked at it yet.
  if (pos == end) throw invalid_message("empty payload");
  const auto type = static_cast<Type>(*pos);
  YUL_LOG(5) << *this << ": Received YUL_IM " << type << " from " << from;
  // The type comes from a single byte, so the index can't leave the table.
  if (const auto take = byType[type]) return take(in);
  YUL_LOG(5) << *this << ": Ignoring YUL_IM message type=" << type;
  // Passing over an unknown type, instead of refusing it, lets the known messages behind it in the
  // packet through.
  in.pass("skip");
}

}  // namespace kmx::core
