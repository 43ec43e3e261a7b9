#pragma once

#include <cstdint>
#include <iosfwd>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

// What the relay carries between the client, its contacts and the servers: byte payloads with an
// address and a content type. None of these print a payload.
namespace yul::hvx {

namespace content_type {
inline constexpr char yulIm[] = "YUL_IM";     // the binary protocol
inline constexpr char cmime[] = "CMIME";      // invitations
inline constexpr char keyNego[] = "KEYNEGO";  // keys between the client and the server
inline constexpr char kgxk[] = "KGXK";        // groups: keys and invitations
inline constexpr char kgxd[] = "KGXD";        // groups: data
}  // namespace content_type

// What the transport's library says of a message that it was handed. Senders mostly meet
// RateLimiter::SendResult, which knows a queue.
struct SendResult {
  enum type : std::uint32_t { Ok, TemporaryFailure, PermanentFailure };
};

// What becomes of an inbound message; its sender may learn of it.
struct DeliveryResult {
  enum type : std::uint32_t { Delivered, NotDelivered };
};

// Who sent a message. Outward it is the other way round: a message to contacts goes to the address
// of the relay's service for them, and their PINs are its qualifiers.
struct Endpoint {
  std::string address;    // a contact's PIN, or a server's address
  std::string qualifier;  // often empty
};

struct MessageIn {
  Endpoint from;
  std::uint32_t id;
  std::string_view data;    // only valid during the call that passes the message on
  std::uint32_t timestamp;  // seconds; 0 when there is none
};

// Which delivery reports a sender wants. The transport's library numbers them in its own way.
struct DeliveryInfoMode {
  enum type : std::uint32_t { None, All, Acked, AckedOrError };
};

struct MessageOut {
  struct Kind {  // classes the message for the transport
    std::uint32_t code = 0;
    std::uint32_t detail = 0;
  };

  std::uint32_t id;
  std::string_view data;  // not owned; only has to live as long as the call
  std::string to;
  std::vector<std::string> qualifiers = {};  // the PINs of contacts, or the one of a server
  std::optional<std::string> serverKey = {};
  Kind kind = {};
  DeliveryInfoMode::type mode = DeliveryInfoMode::None;
  enum class Class { Other, Text, File, Receipt } queueAs = Class::Other;  // see RateLimiter

  // Addresses an endpoint.
  static MessageOut toEndpoint(const Endpoint& endpoint, std::uint32_t id, std::string_view data);
};

// The report on one outbound message.
struct DeliveryInfo {
  // Acked: the relay has it. Delivered: the recipient's device has it.
  enum class Status : std::uint32_t { Error, Acked, Delivered };
  struct Error {
    enum type : std::uint32_t {
      GeneralFailure,
      NotSent,
      Refused,
      Cancelled,
      Timeout,
      BadDestination,
      ServiceBlocked,
      RouteFailure,
      Stale,
      FailureAtService,
      UnhandledCommand,
      BadFormat,
      TooBig,
      HvxTimeout,
      InvalidServiceIdentifier,
      DecryptionError,
      HvxServiceBlocked,
      TransportBlocked,
      MfhServiceBlocked,
      InvalidPin,
      MessageBlocked,
      Disabled,
      InvalidHvxIdentifier,
    };
  };
  using Destinations = std::vector<std::string>;
  using LastConnectedTimes = std::vector<std::uint64_t>;

  std::uint32_t id;
  Status status;
  Error::type error = Error::GeneralFailure;  // counts with Status::Error only
  std::optional<std::uint32_t> code = {};     // the transport's own number for the error
  Destinations destinations = {};
  LastConnectedTimes lastConnectedTimes = {};  // of the destinations, with Error::Stale
};

std::ostream& operator<<(std::ostream& out, SendResult::type result);
std::ostream& operator<<(std::ostream& out, DeliveryResult::type result);
std::ostream& operator<<(std::ostream& out, DeliveryInfoMode::type mode);
std::ostream& operator<<(std::ostream& out, DeliveryInfo::Status status);
std::ostream& operator<<(std::ostream& out, DeliveryInfo::Error::type error);
std::ostream& operator<<(std::ostream& out, const Endpoint& endpoint);  // "2a000001/KMX_P2P"
std::ostream& operator<<(std::ostream& out, const MessageIn& message);
std::ostream& operator<<(std::ostream& out, const MessageOut& message);
std::ostream& operator<<(std::ostream& out, const DeliveryInfo& info);

}  // namespace yul::hvx
