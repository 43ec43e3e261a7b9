#pragma once

#include <cstdint>
#include <iosfwd>
#include <optional>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "ports/relay/rate_limiter.h"
#include "protocol/enumerations.h"
#include "protocol/packet.h"
#include "runtime/quota.h"

namespace yul::crypto {
class KpCrypto;
}
namespace kmx::data {
class IdGenerator;
class Profile;
}  // namespace kmx::data
namespace kmx::db {
class MasterDb;
}
namespace kmx::marlow {
class Transport;
}

namespace kmx::hvx {

// With this a message goes out encrypted and signed; the protection manager makes it.
struct ProtectionContext {
  std::string keyName;  // of the chat's shared secret, in the key store
  std::uint32_t counter;
  std::optional<std::uint32_t> messageExpiry = {};  // seconds
  std::string externalId = {};                      // of the conversation
  bool isConference = false;
  std::optional<std::uint32_t> messageId = {};  // by which a recipient can refuse it
};

// What sets a message off; see YulImSender::Answering.
enum class Cause {
  Packet,  // the one that is being answered, if any
  File,    // one that would be lost without this answer
  User     // with words or a file of his own
};

struct SendOptions {
  yul::hvx::RateLimiter::DequeueFunction onDequeue = {};
  std::uint32_t detail = 0;  // classes the message for the transport, beside its type
  std::optional<ProtectionContext> protection = {};
  bool reliable = true;  // else there are no reports, and the message never waits
  bool withPacketHeader = false;
  bool kindFlag = false;  // marks messages of private chats
  Cause cause = Cause::Packet;
  std::optional<yul::hvx::MessageOut::Class> queueAs = {};  // else its type says so
  std::optional<yul::yul_im::MessagePriority::type> priority = {};
};

// Makes a packet of a protocol message, and hands it to the transport.
class YulImSender {
 public:
  struct Neighbours {
    const data::Profile& profile;
    const data::IdGenerator& ids;
    const yul::crypto::KpCrypto& crypto;
    db::MasterDb& db;  // for its key store
    marlow::Transport& transport;
  };
  struct Options {
    int setupLogLevel = 7;          // of printed messages, until the account is set up
    std::string peerKey = "7+K+2";  // labels for the transport
    std::string serverKey = "4-R-9";
  };

  struct Result {
    enum type : std::uint32_t {
      Sent,
      Queued,
      QueueFull,
      PermanentFailure,
      NotRegistered,
      MessageOutstanding,
      ProtectedEncryptionFailure
    };
  };
  struct Outcome {
    explicit operator bool() const { return result <= Result::Queued; }

    Result::type result;
    std::uint32_t id;  // of the relay message; also set for most failures
  };

  using SendOptions = hvx::SendOptions;
  using Addresses = std::vector<yul::yul_im::RecipientAddress>;

  // While it lives, what is sent answers a packet from there. All who are unknown here get 60
  // messages a minute between them, so that they can't fill the queue, and so does each who is
  // known but no contact, such as a member of a conference; more is refused, as when it is full.
  // Answers that a file needs have a bound of their own, which all of them share: 1,000 a minute.
  class Answering {
   public:
    Answering(YulImSender& sender, std::string_view address)
        : sender_(sender), outer_(std::exchange(sender.asker_, address)) {}
    ~Answering() { sender_.asker_ = outer_; }
    Answering(const Answering&) = delete;
    Answering& operator=(const Answering&) = delete;

   private:
    YulImSender& sender_;
    const std::string_view outer_;
  };

  YulImSender(Neighbours neighbours, Options options);
  YulImSender(const YulImSender&) = delete;
  YulImSender& operator=(const YulImSender&) = delete;

  Outcome send(const yul::yul_im::MessageTle& message, const Addresses& to,
               const SendOptions& options = {}) const;
  Outcome send(const yul::yul_im::MessageTle& message, const yul::yul_im::RecipientAddress& to,
               const SendOptions& options = {}) const;

  Outcome sendToServer(const yul::yul_im::MessageTle& message, bool whileUnregistered,
                       yul::hvx::RateLimiter::DequeueFunction onDequeue, bool mayQueue) const;
  Outcome sendToRelayService(const yul::yul_im::MessageTle& message) const;

  // The bytes of a message that the groups engine has written; without PINs it goes to the server.
  Outcome sendProxied(const std::vector<std::string>& pins, std::string_view frame) const;

  // Logs a received message as sent ones are logged.
  void dump(const yul::yul_im::MessageTle& message, const yul::hvx::Endpoint& from) const;
  int dumpLevel() const;

 private:
  Outcome prv_sendProtected(const yul::yul_im::MessageTle& message, const Addresses& to,
                            SendOptions options) const;
  Outcome prv_sendToService(const yul::yul_im::MessageTle& message, const yul::hvx::Endpoint& to,
                            bool whileUnregistered,
                            yul::hvx::RateLimiter::DequeueFunction onDequeue, bool mayQueue) const;
  bool prv_mayAnswer(Cause cause) const;
  Result::type prv_pass(const yul::hvx::MessageOut& message, int type,
                        yul::hvx::RateLimiter::DequeueFunction onDequeue, bool mayQueue,
                        Cause cause = Cause::Packet, bool whileUnregistered = false) const;

  const Neighbours core_;
  const Options options_;
  const yul::yul_im::Serializer serializer_;
  std::string_view asker_;  // whose packet is being answered, if any
  mutable yul::Quota answers_{60, std::chrono::minutes(1)};  // by PIN, without one to the unknown
  mutable yul::Quota fileAnswers_{1000, std::chrono::minutes(1)};  // together
};

std::ostream& operator<<(std::ostream& out, YulImSender::Result::type result);

}  // namespace kmx::hvx
