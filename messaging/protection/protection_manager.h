#pragma once

#include <cstdint>
#include <iosfwd>
#include <memory>

#include "messaging/protection/policy.h"
#include "protocol/message_type.h"
#include "runtime/concern.h"

namespace yul::crypto {
class KpCrypto;
}
namespace kmx::channels {
class ChannelMessenger;
}
namespace kmx::data {
class IdGenerator;
class Profile;
class ServerRequestsState;
class User;
}  // namespace kmx::data
namespace kmx::db {
class MasterDb;
}
namespace kmx::hvx {
class YulImSender;
}
namespace kmx::kmxds {
class MessageSender;
}
namespace kmx::metrics {
class Emitter;
}
namespace kmx::stats {
class Stats;
}

namespace kmx::core {

class BusClient;
class ConversationManager;
class HvxMessenger;
class UiMessenger;
class UserManager;

class ChatProtection;
class KeyExchanges;
class PendingMessages;
class ProtectedMessages;
class ProtectionPolicy;
class SecondaryKeys;

// End-to-end protection of chats: two users exchange keys, and from then on their messages travel
// encrypted and signed. An organisation can demand it of its members.
class ProtectionManager {
 public:
  struct Neighbours {
    db::MasterDb& db;
    const yul::crypto::KpCrypto& crypto;
    data::Profile& profile;
    const data::IdGenerator& ids;
    data::ServerRequestsState& dueRequests;
    stats::Stats& stats;
    metrics::Emitter& emitter;
    kmxds::MessageSender& ui;
    hvx::YulImSender& sender;
    HvxMessenger& hvxMessenger;
    UiMessenger& uiMessenger;
    ConversationManager& conversations;
    UserManager& users;
    BusClient& bus;
    channels::ChannelMessenger& channels;
  };
  struct Options {
    std::uint8_t maxManualAttempts = 5;  // at a passphrase
  };

  // Makes this installation's key pairs when there are none; throws init_error.
  ProtectionManager(Neighbours neighbours, Options options);
  ~ProtectionManager();
  ProtectionManager(const ProtectionManager&) = delete;
  ProtectionManager& operator=(const ProtectionManager&) = delete;

  // Whether both sides' clients can do it; a refusal is logged. The second throws
  // hvx::not_delivered.
  static bool isProtectionPossible(const data::Profile& profile, const data::User& peer,
                                   yul::yul_im::Message::type messageType);
  static void requireProtectionPossible(const data::Profile& profile, const data::User& peer,
                                        yul::yul_im::Message::type messageType);

  // The messages that a protected chat protects; all others travel in the clear. An
  // EphemeralMessage counts as the one inside.
  static bool requiresProtection(yul::yul_im::Message::type messageType,
                                 yul::yul_im::Message::type innerType = {});

 private:
  void prv_requireKeyPairs();

  const Neighbours core_;

 public:
  const Options options;

  const std::unique_ptr<KeyExchanges> keyExchanges;
  const std::unique_ptr<ProtectedMessages> messages;
  const std::unique_ptr<PendingMessages> pending;      // those that wait for keys
  const std::unique_ptr<ChatProtection> chats;         // which are protected
  const std::unique_ptr<ProtectionPolicy> policy;      // the organisation's
  const std::unique_ptr<SecondaryKeys> secondaryKeys;  // for calls
};

std::ostream& operator<<(std::ostream& out, const ProtectionManager&);

}  // namespace kmx::core
