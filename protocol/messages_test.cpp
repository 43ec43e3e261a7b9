// Every class of the protocol against the table below, which says what travels: the test writes and
// prints the fields by the table, without the codec, and compares.
#include <gmock/gmock.h>

#include <bit>
#include <map>
#include <sstream>

#include "testing/protocol_classes.h"

namespace yul::yul_im {
namespace {

using testing_support::refusal;

// [type code] class(arguments of the constructor): fields, each with its tag, name and kind.
//
// Kinds: text, bytes, the secret ones secret and key, bool, u8, u16, u32, f32, varint, packed lists
// of varints, id (a u32 that requestId() returns) and structures; u32:Get=5 is printed by its name.
// "?" may be missing, "*" is a list, "+" a list that can't be empty.
constexpr const char* kTable = R"(
PluginInfo(pcid, appInstId, vendmereId, appVersion, appName, appVendor, ppid, packageId, blocked,
    platformVersion): 1 pcid varint, 2 appInstId varint, 3 vendmereId text?, 4 appVersion text?,
    5 appName text?, 6 appVendor text?, 7 ppid bytes?, 8 packageId text?, 9 blocked bool?,
    10 platformVersion u32?
PluginInfoCommand(requestId, pcid, appInstId, blockCommand): 1 requestId u32, 2 pcid varint,
    3 appInstId varint, 4 blockCommand u32:Unblock=2?
PluginInfoCommandResponse(requestId, pcid, appInstId, resultCode): 1 requestId u32, 2 pcid varint,
    3 appInstId varint, 4 resultCode u32:InvalidParameter=2
PluginState(state, pluginInfo): 1 pluginInfo PluginInfo?, 2 state varint
TextMessageContext(type, content): 1 type u32:RealtimeLocationRequest=15, 2 content text?
1 TextMessage(messageId, message, displayName, convId, participants, isBroadcast, subject,
    sequence, appName, externalChannelId, context, conversationType, isOuterCircle, pluginInfo):
    127 pluginInfo PluginInfo?, 1 messageId u32, 2 message text, 3 convId text?,
    4 displayName text, 5 participants text?, 18 isBroadcast bool?, 19 subject text?,
    20 sequence u32?, 21 appName text?, 22 externalChannelId text?,
    24 context TextMessageContext?, 25 conversationType u32:ChannelChat=3?, 26 isOuterCircle bool?
ReadReceiptInfo(registrationId, messageIds): 1 registrationId varint, 2 messageIds packed32+
11 ReadReceipt2(convId, messages): 1 convId text, 2 messages ReadReceiptInfo*
10 PrivateChatControl(conversationId, state, stopReason, displayName): 1 conversationId text,
    2 state u32:Stopped=2, 3 stopReason u32:Inactivity=6?, 4 displayName text?
49 Like(feedId, isLiked): 1 feedId text, 2 isLiked bool
28 MessageRecallRequest(messageId, convId, responseRequested): 1 messageId u32, 2 convId text,
    3 responseRequested bool?
29 MessageRecallResponse(messageId, convId, wasRecalled): 1 messageId u32, 2 convId text,
    3 wasRecalled bool
121 EphemeralMessage(token, payload, viewTime): 1 token text, 2 payload bytes, 3 viewTime u32
117 EphemeralMessageUpdate(token, viewed, screenshot): 1 token text, 2 viewed bool?,
    3 screenshot bool?
2 NotificationDataBlob(type, personalMessage, fromPin, convId, sharedLocation, displayImageHash,
    displayImageFlag, statusDescription, timezone, qsosLocation, source, soundTrackDuration, pcid,
    countryCode, swiltOffExpiry, cloudAvatarList, senderDisplayName, vanityPin, feedId,
    pluginInfo): 127 pluginInfo PluginInfo?, 1 type u32:AvatarInCloud=24, 2 personalMessage text?,
    3 fromPin text?, 4 convId text?, 5 sharedLocation Location?, 6 displayImageHash text?,
    7 displayImageFlag u32:Avatar=2?, 9 statusDescription text?, 11 timezone text?,
    12 qsosLocation text?, 14 source u32:Client=1?, 15 soundTrackDuration varint?,
    16 pcid varint?, 17 countryCode text?, 18 swiltOffExpiry u32?, 19 cloudAvatarList CloudImage*,
    20 senderDisplayName text?, 21 vanityPin text?, 22 feedId text?
19 ChangeInfoBlob(pin, displayName, oldPin, clientVersion, registrationId, timestamp, pins,
    feedId, pluginInfo): 127 pluginInfo PluginInfo?, 1 pin text, 2 displayName text?,
    3 oldPin text?, 4 clientVersion u16:Version10_0=2560?, 5 registrationId varint?,
    6 timestamp varint?, 7 pins text*, 8 feedId text?
116 ClientStatus(pluginInfo, registrationId, encryptedRegistrationKey): 1 pluginInfo PluginInfo*,
    2 registrationId varint?, 3 encryptedRegistrationKey secret?
73 SharedAdBlob(conversationId, adType, placementId, orderId, level, uid, comment, messageId):
    1 conversationId text, 2 comment text?, 3 adType u32:Dcau=6, 4 placementId text,
    5 orderId text, 6 level u32, 7 uid text, 8 messageId u32?
AddressInfo(extension, street, postalCode, city, county, state, country, countryCode, district,
    buildingName, buildingFloor, buildingRoom, buildingZone, crossing1, crossing2, url,
    phoneNumber): 1 extension text?, 2 street text?, 3 postalCode text?, 4 city text?,
    5 county text?, 6 state text?, 7 country text?, 8 countryCode text?, 9 district text?,
    10 buildingName text?, 11 buildingFloor text?, 12 buildingRoom text?, 13 buildingZone text?,
    14 crossing1 text?, 15 crossing2 text?, 16 url text?, 17 phoneNumber text?
QualifiedCoordinates(encryptedLatitude, encryptedLongitude, encryptedAltitude, horizontalAccuracy,
    verticalAccuracy): 1 encryptedLatitude text?, 2 encryptedLongitude text?,
    3 encryptedAltitude text?, 4 horizontalAccuracy f32?, 5 verticalAccuracy f32?
BusinessInfo(phone, url, distance, distanceString, email, fax, provider, providerId, rating,
    sponsorFlag): 1 phone text?, 2 url text?, 3 distance f32?, 4 distanceString text?,
    5 email text?, 6 fax text?, 7 provider text?, 8 providerId u32?, 9 rating f32?,
    10 sponsorFlag bool?
Location(addressInfo, course, qualifiedCoordinates, speed, timeStamp, locationMethod,
    businessInfo, name): 1 addressInfo AddressInfo?, 2 course f32?,
    3 qualifiedCoordinates QualifiedCoordinates?, 4 speed f32?, 5 timeStamp varint?,
    6 locationMethod u32?, 7 businessInfo BusinessInfo?, 8 name text?
3 ChannelInvitation(channelId, invitationId, caption, conversationId, displayName):
    1 channelId text, 2 caption text?, 3 invitationId u32, 4 conversationId text?,
    5 displayName text?
4 ChannelInvitationAccepted(invitationId): 1 invitationId u32
46 ChannelAddressRequest(externalChannelId): 1 externalChannelId text
47 ChannelAddressUpdate(externalChannelId, resultCode, pin): 1 externalChannelId text,
    2 resultCode u32:GeneralError=2, 4 pin text?
45 ConversationStatus(status, convId, channelId): 1 status u32:Shred=2, 2 convId text,
    4 channelId text?
9 ConfInvite(convId, participants, ownerPin, senderDisplayName, protectionKey,
    protectedParticipants, subject, isTeamChat, suppressAck, pluginInfo):
    127 pluginInfo PluginInfo?, 1 convId text, 2 participants text, 3 ownerPin text?,
    4 senderDisplayName text?, 5 protectionKey key?,
    6 protectedParticipants ProtectedParticipant*, 7 subject text?, 8 isTeamChat bool?,
    9 suppressAck bool?
16 ConfAck(convId, pluginInfo): 127 pluginInfo PluginInfo?, 1 convId text
17 ConfJoin(convId, pin, displayName, clientVersion, protectionSigningKey, clientCapabilities,
    pluginInfo): 127 pluginInfo PluginInfo?, 1 convId text, 2 pin text, 3 displayName text?,
    4 clientVersion u16:Version10_0=2560?, 5 protectionSigningKey bytes?,
    6 clientCapabilities u32?
18 ConfLeave(convId, reason, pluginInfo): 127 pluginInfo PluginInfo?, 1 convId text,
    4 reason u8:UnknownConference=2?
33 ConfAllowInvite(convId, pin, displayName, senderDisplayName, pluginInfo):
    127 pluginInfo PluginInfo?, 1 convId text, 2 pin text, 3 displayName text?,
    4 senderDisplayName text?
34 ConfAllowInviteResponse(convId, pin, allow, pluginInfo): 127 pluginInfo PluginInfo?,
    1 convId text, 2 pin text, 4 allow bool
6 InviteAcceptedDataBlob(cookie, pin, registrationPassword, originalContactInfo, displayName,
    clientVersion, pluginInfo): 127 pluginInfo PluginInfo?, 1 cookie text, 2 displayName text?,
    3 pin text, 4 registrationPassword secret, 5 clientVersion u16:Version10_0=2560?,
    6 originalContactInfo text
20 DeleteContactBlob(encryptedDevicePIN, pluginInfo): 127 pluginInfo PluginInfo?,
    1 encryptedDevicePIN text?
23 ContactVerification(isRequest, message, hash, displayName, cookie, state, messageId,
    clientVersion, oldPin, pluginInfo): 127 pluginInfo PluginInfo?, 1 isRequest u32,
    2 message text?, 3 hash text?, 4 displayName text?, 5 cookie u32?, 6 state u32:Failed=1?,
    7 messageId u32?, 8 clientVersion u16:Version10_0=2560?, 9 oldPin text?
95 ContactKeyExchange(isRequest, publicKey, requestId, pluginInfo): 127 pluginInfo PluginInfo?,
    1 isRequest u32, 2 publicKey text, 3 requestId id
80 DisplayImageUpdate(contactRegId, resultCode, requestId, totalPackets, displayImageContentType,
    displayImageContent, displayImageHash, pluginInfo): 127 pluginInfo PluginInfo?,
    2 displayImageContentType text?, 3 displayImageContent bytes?, 4 displayImageHash text?,
    5 contactRegId varint, 6 resultCode u32:AccountMovedToAnotherDevice=104, 7 requestId id,
    8 totalPackets u32
CloudImage(url, res, type, size, hash): 1 url text, 2 res text, 3 type text, 4 size u32,
    5 hash text
Contact(pins, displayName, nickName, registrationPassword, registrationId, clientVersion,
    oldRegistrationId, encryptedEncryptionKey): 1 displayName text?, 2 nickName text?,
    3 pins text, 4 registrationPassword secret?, 5 registrationId varint?,
    8 clientVersion u16:Version10_0=2560?, 12 oldRegistrationId varint?,
    13 encryptedEncryptionKey text?
Category(id, name, type, contacts): 1 id u32, 2 name text, 3 type u32:Work=3, 4 contacts Contact*
75 ContactListUpdate(requestId, registrationId, encryptedRegistrationKey, categories, serialId,
    delta, lastModifiedVersion, action, requestType, serialTotal, serialTag, resultCode,
    inviteMethod): 1 registrationId varint?, 2 encryptedRegistrationKey secret?,
    3 categories Category*, 4 serialId u32?, 5 delta bool?, 6 lastModifiedVersion u32?,
    7 action u32:Get=5?, 8 requestType u32:DeltaUpdate=4?, 9 serialTotal u32?, 10 serialTag u32?,
    11 requestId id, 12 resultCode u32:AccountMovedToAnotherDevice=104?,
    13 inviteMethod u32:Nfc=4?
76 ContactListUpdateRequest(requestType, requestId, registrationId, encryptedRegistrationKey,
    lastModifiedVersion): 1 requestType u32:DeltaUpdate=4, 2 registrationId varint?,
    3 encryptedRegistrationKey secret?, 4 lastModifiedVersion u32?, 5 requestId id
85 ContactListUpdateResponse(resultCode, contactListVersion, requestId):
    1 resultCode u32:AccountMovedToAnotherDevice=104, 2 contactListVersion u32, 4 requestId id
UserProfile(displayName, personalMessage, registrationPassword, displayImageContentType,
    displayImageContent, displayImageFlag, osVersion, clientBundle, cloudAvatarDeleteUrl,
    cloudAvatarList): 1 displayName text?, 2 personalMessage text?,
    3 registrationPassword secret?, 4 displayImageContentType text?, 5 displayImageContent bytes?,
    8 displayImageFlag u32:Avatar=2?, 9 osVersion text?, 10 clientBundle text?,
    11 cloudAvatarDeleteUrl text?, 12 cloudAvatarList CloudImage*
77 UserProfileRequest(registrationId, encryptedRegistrationKey, fields, action, requestId,
    clientCapabilities, profile, pluginInfo): 127 pluginInfo PluginInfo?, 1 registrationId varint,
    2 encryptedRegistrationKey secret, 3 fields u32, 4 action u32:Get=5, 5 profile UserProfile?,
    6 requestId id, 7 clientCapabilities u32
77 UserProfileResponse(resultCode, fields, action, requestId, profile, pluginInfo):
    127 pluginInfo PluginInfo?, 1 resultCode u32:AccountMovedToAnotherDevice=104, 2 fields u32,
    3 action u32:Get=5, 4 profile UserProfile?, 5 requestId id
FileSlice(data, startIndex, length): 1 data bytes, 2 startIndex u32, 3 length u32
22 FileTransferBlob(contentType, fileSize, fileId, blobId, type, fileName, fileData, convId,
    fileDescription, fileSlice, senderDisplayName, cloudUrl, messageId, isOuterCircle):
    1 contentType text, 2 fileName text?, 3 fileData bytes?, 4 fileSize u32, 5 fileId u32,
    6 convId text?, 8 blobId u32, 9 type u32:Cloud=8, 10 fileDescription text?,
    11 fileSlice FileSlice?, 14 senderDisplayName text?, 15 cloudUrl text?, 16 messageId u32?,
    17 isOuterCircle bool?
82 DeviceSwitch(registrationId, encryptedRegistrationKey, oldPin, requestId):
    1 registrationId varint, 2 encryptedRegistrationKey secret, 3 oldPin text, 4 requestId id
83 DeviceSwitchResponse(resultCode, requestId): 1 resultCode u32:AccountMovedToAnotherDevice=104,
    2 requestId id
93 DeviceSwitched(registrationId, oldPin, newPin, hashedRegistrationPassword):
    1 registrationId varint, 2 oldPin text, 3 newPin text, 4 hashedRegistrationPassword secret
5 DeviceSwitchConfirm(contactPin, contactRegistrationId): 1 contactPin text,
    2 contactRegistrationId varint?
91 DeviceSwitchConfirmResponse(registrationId, contactRegistrationId, encryptedRegistrationKey):
    1 registrationId varint, 2 contactRegistrationId varint, 3 encryptedRegistrationKey secret
65 NewRegistrationRequest(clientVersion, encryptedDevicePIN, displayName, clientCapabilities,
    hriMCCMNC, registrationPassword, requestId, clientBundle, osVersion, encryptedEcoId,
    QaidAuthNToken): 1 clientVersion u16:Version10_0=2560, 2 encryptedDevicePIN text,
    3 displayName text, 4 clientCapabilities u32, 5 hriMCCMNC text, 8 registrationPassword secret,
    9 clientBundle text?, 10 osVersion text?, 11 requestId id, 12 encryptedEcoId text?,
    13 QaidAuthNToken secret?
66 RegistrationResponse(resultCode, requestId, registrationId, encryptedRegistrationKey,
    registeredSUID, serverCapabilities, encryptedEmail, registeredGUID, encryptedEcoId):
    1 resultCode u32:AccountMovedToAnotherDevice=104, 2 registrationId varint?,
    3 encryptedRegistrationKey secret?, 4 registeredSUID text?, 5 serverCapabilities u32?,
    6 encryptedEmail text?, 8 registeredGUID text?, 9 requestId id, 10 encryptedEcoId text?
89 RecoveryRegistrationRequest(clientVersion, encryptedDevicePIN, clientCapabilities, hriMCCMNC,
    encryptedEmailAddress, requestId, encryptedEcoId, QAIDAuthNToken, clientBundle, osVersion):
    1 clientVersion u16:Version10_0=2560, 2 encryptedDevicePIN text, 3 clientCapabilities u32,
    4 hriMCCMNC text, 5 encryptedEmailAddress text, 7 clientBundle text?, 8 osVersion text?,
    9 requestId id, 12 encryptedEcoId text, 13 QAIDAuthNToken secret
88 ReRegistrationRequest(requestId, clientVersion, encryptedDevicePIN, registrationId,
    encryptedRegistrationKey, clientCapabilities, hriMCCMNC, registeredSUID, clientBundle,
    osVersion, registeredGUID, encryptedEcoId, QaidAuthNToken, type):
    1 clientVersion u16:Version10_0=2560?, 2 encryptedDevicePIN text?, 3 registrationId varint?,
    4 encryptedRegistrationKey secret?, 5 clientCapabilities u32?, 6 hriMCCMNC text?,
    7 registeredSUID text?, 8 clientBundle text?, 9 osVersion text?, 10 registeredGUID text?,
    11 requestId id, 12 encryptedEcoId text?, 13 QaidAuthNToken secret?,
    14 type u32:ServerRequested=3?
21 RegistrationInfo(password, registrationId, pluginInfo): 127 pluginInfo PluginInfo?,
    1 password secret, 2 registrationId varint
68 EmailAuthenticationRequest(action, encryptedDevicePIN, encryptedEmailAddress, requestId,
    registrationId, encryptedRegistrationKey, emailSubject, emailBody, encryptedAuthToken):
    1 action u32:VerifyToken=4, 2 registrationId varint?, 3 encryptedRegistrationKey secret?,
    4 encryptedDevicePIN text, 5 encryptedEmailAddress text, 6 emailSubject text?,
    7 emailBody text?, 8 encryptedAuthToken secret?, 10 requestId id
69 EmailAuthenticationResponse(action, resultCode, encryptedEmailAddress, requestId,
    registrationId, encryptedOldDevicePIN, checkPresenceResponseCode, assignedToUser):
    1 action u32:VerifyToken=4, 2 registrationId varint?,
    3 resultCode u32:AccountMovedToAnotherDevice=104, 4 encryptedEmailAddress text,
    5 encryptedOldDevicePIN text?, 6 checkPresenceResponseCode u32:NotFound=2?,
    7 assignedToUser bool?, 9 requestId id
41 QaidAuthenticationRequest(encryptedDevicePIN, encryptedEcoId, QaidAuthNToken, requestId,
    registrationId): 1 encryptedDevicePIN text, 2 encryptedEcoId text, 3 QaidAuthNToken secret,
    4 requestId id, 5 registrationId varint?
42 QaidAuthenticationResponse(resultCode, requestId, encryptedEcoId, registrationId,
    encryptedRegistrationKey, encryptedPins): 1 resultCode u32:AccountMovedToAnotherDevice=104,
    2 encryptedEcoId text?, 3 registrationId varint?, 4 encryptedRegistrationKey secret?,
    5 requestId id, 6 encryptedPins text*
125 PlatformRegistrationRequest(requestId, name, vendor, description, appId, appVersion, appType):
    1 requestId id, 2 appId text?, 3 name text, 4 vendor text, 5 appVersion text?,
    6 description text, 7 appType u32:YulDeveloped=1?
124 PlatformRegistrationResponse(requestId, pluginInfo, expirationDate, resultCode):
    1 requestId id, 2 pluginInfo PluginInfo, 3 expirationDate varint,
    4 resultCode u32:AccountMovedToAnotherDevice=104
119 PlatformUnregistrationRequest(requestId, pluginInfo): 1 requestId id, 2 pluginInfo PluginInfo
118 PlatformUnregistrationResponse(requestId, resultCode): 1 requestId id,
    2 resultCode u32:AccountMovedToAnotherDevice=104
ProtectionKeyExchangeHeader(version, method, id): 1 version u8:Version1=1,
    2 method u8:Symmetric=1, 3 id bytes
ProtectionKeyExchangeEncmacPayload(encryptedPayload, hmac): 1 encryptedPayload bytes, 2 hmac bytes
ProtectionSignature(sValue, rValue): 1 sValue bytes, 2 rValue bytes
ProtectionKeyExchange2Payload(signingKey, encryptionKey, signature): 1 signingKey bytes,
    2 encryptionKey bytes, 3 signature ProtectionSignature
ProtectionKeyExchange3Payload(signingKey, encryptionKey, authTag, signature): 1 signingKey bytes,
    2 encryptionKey bytes, 3 authTag bytes, 4 signature ProtectionSignature
SecondaryKey(version, nonce, counter, signature, payload): 1 version u8:Version1=1, 2 nonce bytes,
    3 counter u32, 4 signature ProtectionSignature, 5 payload bytes
ProtectedParticipant(pin, displayName, signingKey, clientCapabilities): 1 pin text,
    2 displayName text, 3 signingKey bytes, 4 clientCapabilities u32?
60 ProtectionKeyExchange1(header, key, maxAuthAttempts, question, address, conversationId,
    messageId, passphrase, orgId): 1 header ProtectionKeyExchangeHeader, 2 key bytes,
    3 question text?, 4 address text?, 5 maxAuthAttempts u8, 6 conversationId text?,
    7 messageId u32?, 8 passphrase secret?, 9 orgId text?
61 ProtectionKeyExchange2(header, encmacPayload, key, orgId):
    1 header ProtectionKeyExchangeHeader, 2 key bytes?,
    3 encmacPayload ProtectionKeyExchangeEncmacPayload, 6 orgId text?
62 ProtectionKeyExchange3(header, encmacPayload): 1 header ProtectionKeyExchangeHeader,
    2 encmacPayload ProtectionKeyExchangeEncmacPayload
63 ProtectionKeyExchange4(header, encmacPayload): 1 header ProtectionKeyExchangeHeader,
    2 encmacPayload ProtectionKeyExchangeEncmacPayload
67 ProtectionKeyExchangeFailure(header, failureReason): 1 header ProtectionKeyExchangeHeader,
    2 failureReason u8:AuthFailed=3
70 ProtectedMessage(version, nonce, counter, signature, payload, keyId, messageId, conversationId,
    expiry): 1 version u8:Version1=1, 2 nonce bytes, 3 counter u32,
    4 signature ProtectionSignature, 5 keyId text?, 6 payload bytes, 7 messageId u32?,
    8 conversationId text?, 9 expiry u32?
71 ProtectedMessageRejected(messageId, reason, conversationId): 1 messageId u32,
    2 reason u8:ProtectionExpected=5, 3 conversationId text?
120 SubMessageEnvelope(data): 1 data bytes
sub 1 AppIconRequest(pcids): 1 pcids packed64+
AppIcon(pcid, imageData): 1 pcid varint, 2 imageData bytes
sub 2 AppIconResponse(icons): 1 icons AppIcon*
111 AppBoxItemIconRequest(pcid, externalIconIds): 1 pcid varint, 2 externalIconIds packed32*
AppBoxItemIcon(externalId, imageData): 1 externalId u32, 2 imageData bytes
112 AppBoxItemIconResponse(pcid, icons): 1 pcid varint, 2 icons AppBoxItemIcon*
AppBoxState(pcid, version): 1 pcid varint, 2 version varint
114 AppBoxUpdateRequest(boxes): 2 boxes AppBoxState*
AppBoxItem(timestamp, itemId, text, iconId, cookie): 1 timestamp varint, 2 itemId u32,
    3 text text, 4 iconId u32, 5 cookie text?
AppBox(pcid, version, items): 1 pcid varint, 2 version varint, 3 items AppBoxItem*
113 AppBoxUpdateResponse(newBoxes, updatedBoxes, removedBoxes): 1 newBoxes AppBox*,
    2 updatedBoxes AppBox*, 3 removedBoxes packed64*
30 ServiceRequest(requestCode, pluginInfo): 127 pluginInfo PluginInfo?,
    1 requestCode u32:PasswordRequest=4
SharedGroupMembership(registrationId): 1 registrationId varint
SharedGroup(groupId, groupMembership, displayName, hashCode): 1 groupId text,
    2 groupMembership SharedGroupMembership*, 3 displayName text?, 4 hashCode u32?
101 SharedGroupUpdateRequest(registrationId, encryptedRegistrationKey, action, group, requestId,
    inviteMethod): 1 registrationId varint, 2 encryptedRegistrationKey secret, 3 action u32,
    4 group SharedGroup, 5 requestId u32?, 6 inviteMethod u32:Nfc=4?
102 SharedGroupUpdateResponse(resultCode, groupInfo, action, requestId): 1 resultCode u32,
    2 groupInfo SharedGroup, 3 action u32, 4 requestId u32?
103 SharedGroupRecoveryRequest(registrationId, encryptedRegistrationKey, groups, requestId):
    1 registrationId varint, 2 encryptedRegistrationKey secret, 3 groups SharedGroup+,
    4 requestId u32?
104 SharedGroupRecoveryResponse(resultCode, group, invitation, requestId): 1 resultCode u32,
    2 group SharedGroup, 3 invitation secret?, 4 requestId u32?
105 SharedGroupPinUpdateRequest(transactionId, groupId, memberRegistrationId,
    encryptedNewDevicePIN, expiryTime): 1 transactionId u32, 2 groupId text,
    3 memberRegistrationId varint, 4 encryptedNewDevicePIN text, 5 expiryTime varint
106 SharedGroupPinUpdateResponse(transactionId, resultCode, groupId, memberRegistrationId,
    registrationId, encryptedRegistrationKey, invitation): 1 transactionId u32, 2 resultCode u32,
    3 groupId text, 4 memberRegistrationId varint, 5 registrationId varint,
    6 encryptedRegistrationKey secret, 7 invitation secret?
109 SharedGroupRecoveryPeerHandshake(action, groupName, registrationID, pluginInfo):
    127 pluginInfo PluginInfo?, 1 action u32, 2 groupName text, 3 registrationID varint?
123 PlatformControlRequest(requestId, pluginInfo, command): 1 requestId id,
    2 pluginInfo PluginInfo, 3 command u32:Unblock=2
122 PlatformControlResponse(requestId, resultCode): 1 requestId id,
    2 resultCode u32:InvalidParameter=2
39 PlatformControlMultiRequest(packetId, pluginInfoCmd): 1 packetId u32,
    3 pluginInfoCmd PluginInfoCommand*
40 PlatformControlMultiResponse(packetId, pluginResponse): 1 packetId u32,
    3 pluginResponse PluginInfoCommandResponse*
115 PlatformNotification(platformState, pluginState, qaidEcoId): 1 pluginState PluginState*,
    2 platformState u32, 3 qaidEcoId text?
24 ConnectionManageBlob(type, message, invitationId, legacyLinkId, reasonCode, pluginInfo):
    127 pluginInfo PluginInfo?, 1 type u32:InviteFailed=7, 3 message text?, 4 invitationId u32?,
    6 legacyLinkId u32?, 10 reasonCode u32?
107 SharedGroupMembershipRequest(registrationId, encryptedRegistrationKey, requestId):
    1 registrationId varint, 2 encryptedRegistrationKey secret, 3 requestId u32?
108 SharedGroupMembershipResponse(resultCode, groups, requestId): 1 resultCode u32?,
    2 groups SharedGroup*, 3 requestId u32?
55 SharedGroupAccessRequest(registrationId, encryptedRegistrationKey, groupId, mcc, requestId):
    1 registrationId varint, 2 encryptedRegistrationKey secret, 3 groupId text, 4 mcc u32,
    6 requestId id
56 SharedGroupAccessResponse(resultCode, requestId, cloudURL, authHeader, httpCode):
    1 cloudURL text?, 2 authHeader secret?, 3 httpCode u32?, 4 resultCode u32, 5 requestId id
PacketHeaderData(endPoint, sourceAddressType, sourceAddress, destinationAddressType,
    destinationAddress, messageType): 1 endPoint u32, 2 sourceAddressType text,
    3 sourceAddress text, 4 destinationAddressType text, 5 destinationAddress text,
    6 messageType u32
64 PacketHeader(type, data): 1 type u16, 2 data PacketHeaderData
78 PacketInfo(clientVersion, sequence, timestamp, macAlgorithm, registrationId,
    clientCapabilities, priority): 1 clientVersion u16:Version10_0=2560, 2 sequence u32,
    3 timestamp varint, 4 macAlgorithm u32, 6 registrationId varint?, 7 clientCapabilities u32?,
    8 priority u32:High=1?
)";

struct FieldRow {
  int tag;
  std::string name;
  std::string kind;
  char count;  // one of ?*+, or a blank
};

struct ClassRow {
  int code;  // 0 for a structure
  bool isSub;
  std::string name;
  std::vector<std::string> arguments;
  std::vector<FieldRow> fields;
};

std::vector<std::string> split(const std::string& text) {
  std::vector<std::string> parts;
  std::istringstream words(text);
  for (std::string part; std::getline(words >> std::ws, part, ',');) parts.push_back(part);
  return parts;
}

FieldRow parseField(const std::string& text) {
  FieldRow field{};
  std::istringstream(text) >> field.tag >> field.name >> field.kind;
  field.count = ' ';
  if (std::strchr("?*+", field.kind.back())) {
    field.count = field.kind.back();
    field.kind.pop_back();
  }
  return field;
}

ClassRow parseClass(const std::string& text) {
  const std::size_t open = text.find('('), close = text.find("):");
  std::istringstream head(text.substr(0, open));
  ClassRow row{};
  for (std::string word; head >> word;) {
    if (word == "sub") {
      row.isSub = true;
    } else if (std::isdigit(word[0])) {
      row.code = std::stoi(word);
    } else {
      row.name = word;
    }
  }
  row.arguments = split(text.substr(open + 1, close - open - 1));
  for (const std::string& field : split(text.substr(close + 2))) {
    row.fields.push_back(parseField(field));
  }
  return row;
}

const std::map<std::string, ClassRow>& table() {
  static const auto rows = [] {
    std::map<std::string, ClassRow> result;
    std::istringstream lines(kTable);
    std::string entry;
    for (std::string line; std::getline(lines, line); entry += line) {
      if (line.starts_with(' ') || entry.empty()) continue;  // the entry goes on
      const ClassRow row = parseClass(entry);
      result.emplace(row.name, row);
      entry.clear();
    }
    const ClassRow last = parseClass(entry);
    result.emplace(last.name, last);
    return result;
  }();
  return rows;
}

std::string bigEndian(std::uint64_t value, int width) {
  std::string bytes;
  while (width--) bytes += static_cast<char>(value >> 8 * width);
  return bytes;
}

std::string groupsOf7(std::uint64_t value) {
  std::string bytes(1, static_cast<char>(value & 0x7f));
  while (value >>= 7) bytes.insert(bytes.begin(), static_cast<char>(value | 0x80));
  return bytes;
}

// One object as it should be: its fields on the wire and in print.
struct Expected {
  struct Part {
    std::string name;
    char count;
    std::vector<std::string> payloads;  // texts without their marker
    std::string bytes;
  };
  std::vector<Part> parts;
  std::string printed;
  std::uint32_t requestId = 0;

  std::string bytes() const {
    std::string all;
    for (const Part& part : parts) all += part.bytes;
    return all;
  }
};

// Makes up values, each another one. A full object has all its fields, others only what they must.
class Model {
 public:
  explicit Model(bool isFull) : isFull_(isFull) {}

  Expected build(const ClassRow& row, unsigned level = 0) {
    Expected result;
    const std::string indent(2 * level, ' ');
    result.printed = "{\n";
    for (const FieldRow& field : row.fields) {
      if (!isFull_ && (field.count == '?' || field.count == '*')) continue;
      const bool isPacked = field.kind.starts_with("packed");
      const bool isList = !isPacked && (field.count == '*' || field.count == '+');
      Expected::Part part{field.name, isList ? '*' : ' ', {}, {}};
      std::string printed;
      for (int element = 0; element < (isList ? 2 : 1); ++element) {
        int tag = field.tag;
        std::string payload, marker, text;
        value(field.kind, level + (isList ? 2 : 1), tag, marker, payload, text);
        if (field.kind == "id") result.requestId = static_cast<std::uint32_t>(std::stol(text));
        part.payloads.push_back(payload);
        part.bytes +=
            bigEndian((marker + payload).size(), 2) + static_cast<char>(tag) + marker + payload;
        printed += (element ? ",\n" + indent + "    " : "") + text;
      }
      if (isList) printed = "[\n" + indent + "    " + printed + "\n" + indent + "  ]";
      result.printed += indent + "  " + field.name + ": " + printed + "\n";
      result.parts.push_back(std::move(part));
    }
    result.printed += indent + "}";
    return result;
  }

 private:
  void value(const std::string& kind, unsigned level, int& tag, std::string& marker,
             std::string& payload, std::string& printed) {
    const std::int64_t number = ++last_ % 2 ? last_ : -last_;
    const auto fixed = [&](std::int64_t value, int width) {
      payload = bigEndian(value, width);
      printed = std::to_string(value);
    };
    if (kind == "text" || kind == "secret") {
      payload = "t\xc3\xa9xt " + std::to_string(last_);
      tag |= 0x80;
      marker = std::string(1, '\0');
      printed = kind == "text" ? '"' + payload + '"' : "len=" + std::to_string(payload.size());
    } else if (kind == "bytes" || kind == "key") {
      payload = {'\0', '\xff', static_cast<char>(last_)};
      char digits[3];
      std::snprintf(digits, sizeof digits, "%02x", static_cast<unsigned>(last_ & 0xff));
      printed = kind == "key" ? "len=3" : std::string("len=3, 00ff") + digits;
    } else if (kind == "bool") {
      flag_ = !flag_;
      fixed(flag_, 1);
      printed = flag_ ? "true" : "false";
    } else if (kind == "u8") {
      fixed(200 + last_ % 50, 1);
    } else if (kind == "u16") {
      fixed(number, 2);
    } else if (kind == "u32" || kind == "id") {
      fixed(number * 100'000, 4);
    } else if (kind == "f32") {
      const float value = static_cast<float>(number) + 0.5f;
      payload = bigEndian(std::bit_cast<std::uint32_t>(value), 4);
      printed = (std::ostringstream() << value).str();
    } else if (kind == "varint") {
      payload = groupsOf7(number * 10'000'000'000);
      printed = std::to_string(number * 10'000'000'000);
    } else if (kind.starts_with("packed")) {
      const std::int64_t second = kind == "packed64" ? number * 10'000'000'000 : last_ * 100'000;
      payload = bigEndian(2, 2) + groupsOf7(last_) + groupsOf7(second);
      const std::string element = "\n" + std::string(2 * level + 2, ' ');
      printed = "[" + element + std::to_string(last_) + "," + element + std::to_string(second) +
                "\n" + std::string(2 * level, ' ') + "]";
    } else if (const std::size_t name = kind.find(':'); name != std::string::npos) {
      const std::size_t number = kind.find('=');
      fixed(std::stoi(kind.substr(number + 1)), std::stoi(kind.substr(1)) / 8);
      printed = kind.substr(name + 1, number - name - 1);
    } else {
      const Expected structure = build(table().at(kind), level);
      payload = structure.bytes();
      printed = structure.printed;
    }
  }

  const bool isFull_;
  std::int64_t last_ = 0;
  bool flag_ = false;
};

std::string frame(const ClassRow& row, std::string fields) {
  if (!row.code) return fields;
  fields += std::string(3, '\0');
  return bigEndian(row.code, row.isSub ? 4 : 1) + groupsOf7(fields.size()) + fields;
}

// Stands for an argument of a constructor and becomes what that takes, from the bytes of a field.
struct Argument {
  const std::vector<std::string>* payloads;
  std::optional<std::size_t> count = {};  // of empty elements in place of the payloads

  template <typename T>
  static constexpr bool isValue =
      std::is_arithmetic_v<T> || std::is_enum_v<T> || std::is_same_v<T, std::string>;

  template <typename T>
  requires isValue<T>
  [[gnu::noinline]] operator T() const { return valueOf<T>(payloads->front()); }

  template <typename S>
  [[gnu::noinline]] operator std::unique_ptr<S>() const {
    return count == 0 ? nullptr : structure<S>(payloads->front());
  }

  template <typename T>
  [[gnu::noinline]] operator std::vector<T>() const {
    if (count) return std::vector<T>(*count);
    std::vector<T> list;
    for (const std::string& payload : *payloads) {
      if constexpr (std::is_integral_v<T>) {
        const auto* pos = reinterpret_cast<const std::uint8_t*>(payload.data()) + 2;
        while (pos != reinterpret_cast<const std::uint8_t*>(payload.data() + payload.size())) {
          list.push_back(static_cast<T>(varint(pos)));
        }
      } else if constexpr (std::is_same_v<T, std::string>) {
        list.push_back(payload);
      } else {
        list.push_back(structure<typename T::element_type>(payload));
      }
    }
    return list;
  }

 private:
  static std::uint64_t varint(const std::uint8_t*& pos) {
    std::uint64_t value = 0;
    do value = value << 7 | (*pos & 0x7f);
    while (*pos++ & 0x80);
    return value;
  }

  template <typename T>
  static T valueOf(const std::string& payload) {
    const auto* pos = reinterpret_cast<const std::uint8_t*>(payload.data());
    if constexpr (std::is_same_v<T, std::string>) {
      return payload;
    } else if constexpr (std::is_same_v<T, std::int64_t>) {
      return static_cast<T>(varint(pos));
    } else {
      std::uint32_t value = 0;
      for (std::size_t i = 0; i < sizeof(T); ++i) value = value << 8 | pos[i];
      if constexpr (std::is_same_v<T, float>) {
        return std::bit_cast<float>(value);
      } else {
        return static_cast<T>(value);
      }
    }
  }

  template <typename S>
  static std::unique_ptr<S> structure(const std::string& payload) {
    const auto* pos = reinterpret_cast<const std::uint8_t*>(payload.data());
    return std::make_unique<S>(pos, pos + payload.size());
  }
};

template <typename M, std::size_t... I>
constexpr std::size_t countArguments(std::index_sequence<I...>) {
  if constexpr (std::is_constructible_v<M, decltype(static_cast<void>(I), Argument())...>) {
    return sizeof...(I);
  } else {
    return countArguments<M>(std::make_index_sequence<sizeof...(I) + 1>());
  }
}

template <typename M, std::size_t... I>
std::unique_ptr<Tle> construct(const std::vector<Argument>& arguments, std::index_sequence<I...>) {
  EXPECT_EQ(sizeof...(I), arguments.size());
  return std::unique_ptr<Tle>(new M(arguments[I]...));
}

using Read = std::unique_ptr<Tle> (*)(const std::uint8_t*& pos, const std::uint8_t* end);

struct Class {
  std::string name;
  Read read;
  std::unique_ptr<Tle> (*construct)(const std::vector<Argument>& arguments);
};

std::vector<Class> allClasses() {
  std::vector<Class> classes;
  const auto add = [&]<typename M>() {
    if constexpr (!std::is_same_v<M, ReadReceipt>) {  // has a layout of its own
      classes.push_back({testing_support::className<M>(),
                         [](const std::uint8_t*& pos, const std::uint8_t* end) {
                           return std::unique_ptr<Tle>(new M(pos, end));
                         },
                         [](const std::vector<Argument>& arguments) {
                           constexpr std::size_t count =
                               countArguments<M>(std::index_sequence<0>());
                           return construct<M>(arguments, std::make_index_sequence<count>());
                         }});
    }
  };
  testing_support::Messages::each(add);
  testing_support::Structures::each(add);
  return classes;
}

std::string written(const Tle& tle) {
  std::string bytes;
  tle.write(bytes);
  return bytes;
}

std::string failure(Read read, const std::string& bytes) {
  const auto* const begin = reinterpret_cast<const std::uint8_t*>(bytes.data());
  const std::uint8_t* pos = begin;
  const std::string error = refusal([&] { read(pos, begin + bytes.size()); });
  if (!error.empty()) EXPECT_EQ(pos, begin);
  return error;
}

void checkRoundTrip(Read read, const ClassRow& row, const Expected& expected) {
  const std::string bytes = frame(row, expected.bytes());
  const auto* pos = reinterpret_cast<const std::uint8_t*>(bytes.data());
  const auto* const end = pos + bytes.size();
  const std::unique_ptr<Tle> tle = read(pos, end);
  EXPECT_EQ(pos, end);
  EXPECT_EQ(written(*tle), bytes);
  std::ostringstream printed;
  printed << *tle;
  EXPECT_EQ(printed.str(), (row.code ? row.name + " " : "") + expected.printed);

  const auto* const tagged = dynamic_cast<const TaggedTle*>(tle.get());
  ASSERT_EQ(tagged != nullptr, row.code != 0);
  if (tagged) {
    EXPECT_EQ(tagged->name(), row.name);
    EXPECT_EQ(tagged->type(), row.code);
  }
  const auto* const server = dynamic_cast<const ServerMessageTle*>(tle.get());
  EXPECT_EQ(server ? server->requestId() : 0, expected.requestId);
}

void checkConstructor(const Class& tested, const ClassRow& row, const Expected& full) {
  std::vector<Argument> arguments;
  for (const std::string& name : row.arguments) {
    arguments.push_back({&std::ranges::find(full.parts, name, &Expected::Part::name)->payloads});
  }
  EXPECT_EQ(written(*tested.construct(arguments)), frame(row, full.bytes()));

  // Lists that are too long, and those and structures that must be there and aren't.
  for (std::size_t i = 0; i < arguments.size(); ++i) {
    const FieldRow& field = *std::ranges::find(row.fields, row.arguments[i], &FieldRow::name);
    const auto with = [&](std::size_t count) {
      std::vector<Argument> changed = arguments;
      changed[i].count = count;
      return refusal([&] { tested.construct(changed); });
    };
    const std::string start = row.name + " field " + field.name;
    if (field.count == '*' || field.count == '+') {
      EXPECT_EQ(with(65535), "");
      EXPECT_EQ(with(65536), start + " exceeds the max number of elements");
      EXPECT_EQ(with(0), field.count == '*' ? "" : start + " is required and cannot be empty");
    } else if (table().contains(field.kind)) {
      EXPECT_EQ(with(0), field.count == '?' ? "" : start + " is required and cannot be null");
    }
  }
}

void checkErrors(Read read, const ClassRow& row, const Expected& full, const Expected& least) {
  std::string missing;
  for (const Expected::Part& part : least.parts) missing += " " + part.name;
  if (!missing.empty()) missing = row.name + " missing required field(s):" + missing;
  EXPECT_EQ(failure(read, frame(row, "")), missing);

  for (const Expected::Part& part : full.parts) {
    EXPECT_EQ(
        failure(read, frame(row, full.bytes() + part.bytes)),
        part.count == '*' ? "" : row.name + ": Found duplicate LTE for " + part.name + " field");
  }
  // A tag of no field is skipped, and a message that is cut off anywhere is refused.
  EXPECT_EQ(failure(read, frame(row, std::string("\0\2\x60\0\0", 5) + full.bytes())), "");
  const std::string bytes = frame(row, full.bytes());
  for (std::size_t size = 0; row.code && size < bytes.size(); ++size) {
    EXPECT_NE(failure(read, bytes.substr(0, size)), "") << size;
  }
}

TEST(Messages, EveryClassTravelsAsTheTableSays) {
  const std::vector<Class> classes = allClasses();
  EXPECT_EQ(classes.size(), table().size());
  for (const Class& tested : classes) {
    SCOPED_TRACE(tested.name);
    const ClassRow& row = table().at(tested.name);
    const Expected full = Model(true).build(row), least = Model(false).build(row);
    checkRoundTrip(tested.read, row, full);
    checkRoundTrip(tested.read, row, least);
    checkErrors(tested.read, row, full, least);
    checkConstructor(tested, row, full);
  }
}

}  // namespace
}  // namespace yul::yul_im
