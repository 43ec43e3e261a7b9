#pragma once

#include "protocol/enumeration.h"

namespace yul::yul_im {

// The type byte of a message: the name of its class.
struct Message {
  YUL_IM_VALUES(std::int32_t, TextMessage = 1, NotificationDataBlob = 2, ChannelInvitation = 3,
                ChannelInvitationAccepted = 4, DeviceSwitchConfirm = 5, InviteAcceptedDataBlob = 6,
                ReadReceipt = 8, ConfInvite = 9, PrivateChatControl = 10, ReadReceipt2 = 11,
                ConfAck = 16, ConfJoin = 17, ConfLeave = 18, ChangeInfoBlob = 19,
                DeleteContactBlob = 20, RegistrationInfo = 21, FileTransferBlob = 22,
                ContactVerification = 23, ConnectionManageBlob = 24, MessageRecallRequest = 28,
                MessageRecallResponse = 29, ServiceRequest = 30, ConfAllowInvite = 33,
                ConfAllowInviteResponse = 34, PlatformControlMultiRequest = 39,
                PlatformControlMultiResponse = 40, QaidAuthenticationRequest = 41,
                QaidAuthenticationResponse = 42, ConversationStatus = 45,
                ChannelAddressRequest = 46, ChannelAddressUpdate = 47, Like = 49,
                SharedGroupAccessRequest = 55, SharedGroupAccessResponse = 56,
                ProtectionKeyExchange1 = 60, ProtectionKeyExchange2 = 61,
                ProtectionKeyExchange3 = 62, ProtectionKeyExchange4 = 63, PacketHeader = 64,
                NewRegistrationRequest = 65, RegistrationResponse = 66,
                ProtectionKeyExchangeFailure = 67, EmailAuthenticationRequest = 68,
                EmailAuthenticationResponse = 69, ProtectedMessage = 70,
                ProtectedMessageRejected = 71, SharedAdBlob = 73, ContactListUpdate = 75,
                ContactListUpdateRequest = 76, UserProfileResponse = 77,
                UserProfileRequest = 77,  // the direction tells them apart; printed as the response
                PacketInfo = 78, DisplayImageUpdate = 80, DeviceSwitch = 82,
                DeviceSwitchResponse = 83, ContactListUpdateResponse = 85,
                ReRegistrationRequest = 88, RecoveryRegistrationRequest = 89,
                DeviceSwitchConfirmResponse = 91, DeviceSwitched = 93, ContactKeyExchange = 95,
                SharedGroupUpdateRequest = 101, SharedGroupUpdateResponse = 102,
                SharedGroupRecoveryRequest = 103, SharedGroupRecoveryResponse = 104,
                SharedGroupPinUpdateRequest = 105, SharedGroupPinUpdateResponse = 106,
                SharedGroupMembershipRequest = 107, SharedGroupMembershipResponse = 108,
                SharedGroupRecoveryPeerHandshake = 109, AppBoxItemIconRequest = 111,
                AppBoxItemIconResponse = 112, AppBoxUpdateResponse = 113, AppBoxUpdateRequest = 114,
                PlatformNotification = 115, ClientStatus = 116, EphemeralMessageUpdate = 117,
                PlatformUnregistrationResponse = 118, PlatformUnregistrationRequest = 119,
                SubMessageEnvelope = 120, EphemeralMessage = 121, PlatformControlResponse = 122,
                PlatformControlRequest = 123, PlatformRegistrationResponse = 124,
                PlatformRegistrationRequest = 125);
};

// The 4-byte type of a message inside a SubMessageEnvelope.
struct SubMessageType {
  YUL_IM_VALUES(std::int32_t, AppIconRequest = 1, AppIconResponse = 2);
};

}  // namespace yul::yul_im
