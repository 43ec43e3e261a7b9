/*
 * Gives names to the coded numbers in messages. Each struct is a scope around an unscoped
 * enumeration called type, so Ok or None can occur in several without a clash while the values
 * still convert to integers. YUL_IM_VALUES also keeps the source text of the enumerators, from
 * which printing and parsing take the names, so renaming one changes both. The numbers are part of
 * the format and must stay as they are.
 */
#pragma once

#include "protocol/enumeration.h"

// The coded values that several messages or other components share. Those of a single message stand
// in its class.
namespace yul::yul_im {

// The numbering has gaps, such as 121, 301 and 302. A field can still hold 121, which prints as
// "*unknown* [code=121]", so a switch over these names needs a default.
struct ResultCode {
  YUL_IM_VALUES(std::int32_t, Ok = 0, AccessDenied = 101, InvalidCredentials = 102,
                ServerBusy = 103, AccountMovedToAnotherDevice = 104,
                ContactListVersionMismatch = 105, DatabaseDown = 106, InvalidSessionKey = 107,
                InvalidDisplayName = 108, InvalidEmailAddress = 109,
                EmailAuthenticationRequired = 110, EmailAuthenticationFailed = 111,
                ContactListNotInSync = 112, InvalidEmailQesId = 113, InvalidSharedGroupKey = 114,
                GetImageInvalidContact = 115, MaxPinsReached = 116, AvatarNotFound = 117,
                DeprecatedDeviceProfileInvalidUser = 118, RegistrationidQaidMismatched = 119,
                TemporaryServerFailure = 120, UpgradeRequired = 122, AvatarInCloudEnabled = 123,
                InvalidAvatarImage = 124, PlatformRegistrationRejected = 200,
                PlatformRegistrationExpired = 201, PlatformPluginNotRegistered = 202,
                PlatformUndefinedControlRequest = 203, PlatformRegistrationMaximumReached = 204,
                PlatformRegistrationTemporaryFailure = 205, InternalServerError = 300,
                ServerLogout = 303, KmxQaidTokenAuthenticationFailedFormatInvalid = 401,
                KmxQaidTokenAuthenticationFailedAlgorithmUnexpected = 402,
                KmxQaidTokenAuthenticationFailedExpired = 403,
                KmxQaidTokenAuthenticationFailedPublicKeyMismatch = 404,
                TransactionIdTooLarge = 500, TransactionIdExists = 501, TransactionIdExpired = 502);
};

// The major number in the high byte, the minor in the low byte.
struct ClientVersion {
  // Major times 256 plus minor: 2 * 256 + 5 = 517 is 2.5. Comparing two numbers therefore compares
  // the versions.
  YUL_IM_VALUES(std::int16_t, Version1_0 = 256, Version2_0 = 512, Version2_1 = 513,
                Version2_2 = 514, Version2_5 = 517, Version2_6 = 518, Version6_0 = 1536,
                Version6_1 = 1537, Version7_0 = 1792, Version8_0 = 2048, Version10_0 = 2560);
};

// Bits; the fields that carry them are numbers. Prints the names of all set bits.
struct Capabilities {
  // Each name has a bit to itself, and 0x2 has no name. Joining two with | gives an int, which
  // must be cast back to type to print as names.
  enum type : std::int32_t {
    RegistrationGuidSupported = 0x1,
    ReRegistrationSuidOptional = 0x4,
    AvatarInCloudSupported = 0x8,
    ChannelsSupported = 0x10,
    ProtectionAllowed = 0x20,
    StickersSupported = 0x40,
    MessageRecallSupported = 0x80,
    SystemMessage = 0x100,
    EphemeralMessaging = 0x200,
    CloudTransferSupported = 0x400,
    TransferStatusUpdateSupported = 0x800,
    ProtectionSupported = 0x1000,
    ProtectionPreferred = 0x2000,
    ProtectionAutoPassphrase = 0x4000,
    SubscriberBadge = 0x8000,
    PrivateChatSupported = 0x10000,
    ShredRequestSupported = 0x20000,
  };
};
std::ostream& operator<<(std::ostream& out, Capabilities::type capabilities);

// Starts at 1, like several enumerations below, so zero has no name and prints as unknown.
struct ContactListOperation {
  YUL_IM_VALUES(std::int32_t, GetContactListVersion = 1, GetContactList = 2, GetTransactionLog = 3,
                DeltaUpdate = 4);
};

struct UpdateAction {
  YUL_IM_VALUES(std::int32_t, Add = 1, Update = 2, Remove = 3, Move = 4, Get = 5);
};

struct InviteMethod {
  YUL_IM_VALUES(std::int32_t, Pin = 1, Barcode = 2, Email = 3, Nfc = 4);
};

struct MessagePriority {
  YUL_IM_VALUES(std::int32_t, None = 0, High = 1);
};

struct NotificationSource {
  YUL_IM_VALUES(std::int32_t, User = 0, Client = 1);
};

// None is 1, so a test against zero does not find it. A 3, with both bits set, has no name.
struct DisplayImageFlag {
  YUL_IM_VALUES(std::int32_t, None = 1, Avatar = 2);
};

// 4, 9 and 10 have no name here, but a field may hold them.
struct TextMessageContextType {
  YUL_IM_VALUES(std::int32_t, Avatar = 1, PersonalMessage = 2, NowPlayingMessage = 3,
                DisplayName = 5, RealtimeLocation = 6, SharedUrl = 7, Sticker = 8,
                SharedChannelPost = 11, PartnerAppContent = 12, Quote = 13, Screencap = 14,
                RealtimeLocationRequest = 15);
};

// One byte wide, yet it does not print as a character, because printing widens the value to 32
// bits.
struct ConfLeaveReason {
  YUL_IM_VALUES(std::uint8_t, None = 0, ProtectionDisabled = 1, UnknownConference = 2);
};

// Zero is not a command; PluginInfoCommand shows a missing one by an empty optional.
struct BlockCommand {
  YUL_IM_VALUES(std::int32_t, Block = 1, Unblock = 2);
};

struct PluginCommandResult {
  YUL_IM_VALUES(std::int32_t, Ok = 0, PluginNotFound = 1, InvalidParameter = 2);
};

// Spau is 0, so a zeroed value is already a type and cannot stand for none.
struct AdType {
  YUL_IM_VALUES(std::int32_t, Spau = 0, Siau = 1, Dpau = 2, Dnau = 3, Diau = 4, Clau = 5, Dcau = 6);
};

struct ProtectionVersion {
  YUL_IM_VALUES(std::uint8_t, Version0 = 0, Version1 = 1);
};

// Why a file transfer failed: the blobId of a FileTransferBlob of type Error.
struct FileTransferError {
  YUL_IM_VALUES(std::int32_t, Expired = 1, Interrupted = 2, FileTransferDisabled = 3,
                FailedWritingToFile = 4, FileNotFound = 5);
};

// Negotiates a larger version of a file: one byte in the fileData of a FileTransferBlob.
struct FileSizeOffer {
  // The type has 32 bits but travels as a single byte, so a new value must fit in that byte.
  YUL_IM_VALUES(std::int32_t, NoLarger = 1, LargerOffered = 2, RequestLarge = 3, LargeAccepted = 4,
                LargeDeclined = 5);
};

// Added to a message's type where ephemeral and private messages count as kinds of their own.
struct MessageTypeFlag {
  // Bits 30 and 29, so that even both together stay positive in a signed 32-bit number. A type
  // with a flag added, such as 0x40000000 + 1 = 0x40000001, matches neither name.
  YUL_IM_VALUES(std::int32_t, Ephemeral = 0x40000000, PrivateChat = 0x20000000);
};

struct ConnectionFailureReason {
  YUL_IM_VALUES(std::int32_t, UnableToDownload = 515, ConnectionsNotSupported = 516);
};

struct CloudTransport {
  YUL_IM_VALUES(std::int32_t, HttpsToCloud = 1, HttpToCloud = 2);
};

struct EndPointKind {
  YUL_IM_VALUES(std::int32_t, Peer = 0, Server = 1);
};

// Usable as a compile-time constant; the code that uses it has to apply the limit.
struct PinLimits {
  YUL_IM_VALUES(std::int32_t, MaxPins = 5);
};

struct ContactListLimits {
  YUL_IM_VALUES(std::int32_t, NumContactsPerPacket = 100);
};

struct OriginalMarker {
  YUL_IM_VALUES(std::int32_t, Original = 0);
};

}  // namespace yul::yul_im
