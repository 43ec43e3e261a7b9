/*
 * Lists the protocol's classes as types, so that a test can run the same templated code on every
 * one listed. The test passes a functor with a templated operator() to Messages::each or
 * Structures::each; there, className can label a failure and refusal can turn a rejected message
 * into text to compare. A new class is covered once it is added to a list by hand. The
 * using-directive sits in detail, which keeps the protocol's other names out of testing_support.
 */
#pragma once

#include <boost/type_index.hpp>
#include <string>

#include "protocol/account/device_switch.h"
#include "protocol/account/platform_control.h"
#include "protocol/account/platform_registration.h"
#include "protocol/account/registration.h"
#include "protocol/chats/channel_messages.h"
#include "protocol/chats/chat_messages.h"
#include "protocol/chats/conference_messages.h"
#include "protocol/chats/file_transfer.h"
#include "protocol/chats/location.h"
#include "protocol/chats/text_message.h"
#include "protocol/contacts/app_box.h"
#include "protocol/contacts/contact_list.h"
#include "protocol/contacts/contact_messages.h"
#include "protocol/contacts/notifications.h"
#include "protocol/contacts/plugin_info.h"
#include "protocol/groups/shared_group.h"
#include "protocol/groups/shared_group_access.h"
#include "protocol/packet_info.h"
#include "protocol/protection/key_exchange.h"
#include "protocol/protection/protected_message.h"

// All classes of the protocol, for tests that go through every one.
namespace testing_support {

// Only the types travel: no M is constructed here. The comma fold calls see for the types from
// left to right, so they run in the order of the list. see is taken by value and one copy serves
// the whole run; a result that the caller needs afterwards must be kept by reference.
template <typename... M>
struct Classes {
  // Calls see.operator()<M>() for one after another.
  template <typename See>
  static void each(See see) {
    (see.template operator()<M>(), ...);
  }
};

template <typename M>
std::string className() {
  const std::string name = boost::typeindex::type_id<M>().pretty_name();
  // Cuts everything up to the last colon: yul::yul_im::Like becomes Like. A name without a colon
  // stays whole, since npos + 1 wraps to 0.
  return name.substr(name.rfind(':') + 1);
}

// What the action refuses as invalid_message; empty when it doesn't.
template <typename Action>
std::string refusal(Action action) {
  // Other exceptions go through to the caller, so an unexpected one doesn't count as a refusal.
  try {
    action();
  } catch (const yul::yul_im::invalid_message& e) {
    // The prefix is removed by its length of 30 characters, without a look at what it says:
    // "yul::yul_im::invalid_message: too long" becomes "too long". A text shorter than that would
    // make substr throw std::out_of_range.
    return std::string(e.what()).substr(std::string("yul::yul_im::invalid_message: ").size());
  }
  return "";
}

namespace detail {
using namespace yul::yul_im;

using Messages = Classes<
    TextMessage, NotificationDataBlob, ChannelInvitation, ChannelInvitationAccepted,
    DeviceSwitchConfirm, InviteAcceptedDataBlob, ReadReceipt, ConfInvite, PrivateChatControl,
    ReadReceipt2, ConfAck, ConfJoin, ConfLeave, ChangeInfoBlob, DeleteContactBlob, RegistrationInfo,
    FileTransferBlob, ContactVerification, ConnectionManageBlob, MessageRecallRequest,
    MessageRecallResponse, ServiceRequest, ConfAllowInvite, ConfAllowInviteResponse,
    PlatformControlMultiRequest, PlatformControlMultiResponse, QaidAuthenticationRequest,
    QaidAuthenticationResponse, ConversationStatus, ChannelAddressRequest, ChannelAddressUpdate,
    Like, SharedGroupAccessRequest, SharedGroupAccessResponse, ProtectionKeyExchange1,
    ProtectionKeyExchange2, ProtectionKeyExchange3, ProtectionKeyExchange4, PacketHeader,
    NewRegistrationRequest, RegistrationResponse, ProtectionKeyExchangeFailure,
    EmailAuthenticationRequest, EmailAuthenticationResponse, ProtectedMessage,
    ProtectedMessageRejected, SharedAdBlob, ContactListUpdate, ContactListUpdateRequest,
    UserProfileRequest, UserProfileResponse, PacketInfo, DisplayImageUpdate, DeviceSwitch,
    DeviceSwitchResponse, ContactListUpdateResponse, ReRegistrationRequest,
    RecoveryRegistrationRequest, DeviceSwitchConfirmResponse, DeviceSwitched, ContactKeyExchange,
    SharedGroupUpdateRequest, SharedGroupUpdateResponse, SharedGroupRecoveryRequest,
    SharedGroupRecoveryResponse, SharedGroupPinUpdateRequest, SharedGroupPinUpdateResponse,
    SharedGroupMembershipRequest, SharedGroupMembershipResponse, SharedGroupRecoveryPeerHandshake,
    AppBoxItemIconRequest, AppBoxItemIconResponse, AppBoxUpdateResponse, AppBoxUpdateRequest,
    PlatformNotification, ClientStatus, EphemeralMessageUpdate, PlatformUnregistrationResponse,
    PlatformUnregistrationRequest, SubMessageEnvelope, EphemeralMessage, PlatformControlResponse,
    PlatformControlRequest, PlatformRegistrationResponse, PlatformRegistrationRequest>;

using Structures =
    Classes<PluginInfo, PluginInfoCommand, PluginInfoCommandResponse, PluginState,
            TextMessageContext, ReadReceiptInfo, AddressInfo, QualifiedCoordinates, BusinessInfo,
            Location, CloudImage, Contact, Category, UserProfile, FileSlice,
            ProtectionKeyExchangeHeader, ProtectionKeyExchangeEncmacPayload, ProtectionSignature,
            ProtectionKeyExchange2Payload, ProtectionKeyExchange3Payload, SecondaryKey,
            ProtectedParticipant, AppIconRequest, AppIcon, AppIconResponse, AppBoxItemIcon,
            AppBoxState, AppBoxItem, AppBox, SharedGroupMembership, SharedGroup, PacketHeaderData>;
}  // namespace detail

using detail::Messages;
using detail::Structures;  // and sub-messages

}  // namespace testing_support
