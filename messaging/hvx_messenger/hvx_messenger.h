#pragma once

#include <chrono>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "ports/relay/envelope.h"
#include "ports/relay/message.h"
#include "runtime/concern.h"
#include "services/identity/token_manager.h"

namespace yul::crypto {
class KpCrypto;
}
namespace yul::io {
class AsyncLoop;
}
namespace yul::pin {
class Pin;
}
namespace yul::yul_im {
struct Deserializer;
}
namespace kmx::channels {
class ChannelMessenger;
}
namespace kmx::data {
class IdGenerator;
class Profile;
class ServerRequestsState;
class User;
struct WaitingPacket;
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
namespace kmx::marlow {
class Groups;
class Transport;
}  // namespace kmx::marlow
namespace kmx::metrics {
class Counter;
}
namespace kmx::stats {
class Stats;
}
namespace kmx::system {
class Notifier;
}

namespace kmx::core {

class AvatarManager;
class BackupManager;
class BusClient;
class ClientStatusManager;
class CmimeMessenger;
class ConversationManager;
class FileTransferManager;
class IntersectMessenger;
class InvitationManager;
class ProtectionManager;
class SdkReceiver;
class UiMessenger;
class UserManager;
class VanityPinManager;
class VersionUpgradeMonitor;
class VirtualGoodsManager;

class AccountPins;
class AccountSetup;
class ContactAvatars;
class ContactKeys;
class ContactList;
class ContactNews;
class DeviceSwitching;
class EmailMigration;
class KeyNegotiation;
class NowPlaying;
class OutstandingRequests;
class ProfileBroadcast;
class Registration;
class ServerProfile;
class ServiceState;
class SharedLocations;

// The client's end of the instant-messaging protocol: takes the relay's packets of the content type
// "YUL_IM", and hands each message in them to its receiver (see dispatch.cpp), here or in another
// component. What the core sends goes through YulImSender.
//
// A receiver is a function receiveX(envelope, message, from) for the message X. To refuse the
// packet, so that its sender learns that it wasn't delivered, it throws hvx::not_delivered;
// whatever else it throws costs this message only.
class HvxMessenger {
 public:
  struct Neighbours {
    yul::io::AsyncLoop& loop;
    db::MasterDb& db;
    const yul::crypto::KpCrypto& crypto;
    data::Profile& profile;
    const data::IdGenerator& ids;
    data::ServerRequestsState& dueRequests;  // to several servers; stored until they succeed
    stats::Stats& stats;
    const metrics::Counter& counter;
    system::Notifier& notifier;
    marlow::Transport& transport;
    hvx::YulImSender& sender;
    kmxds::MessageSender& ui;
    yul::qaid::TokenManager::Token& token;  // "kmx"

    // Who takes what comes.
    ConversationManager& conversations;
    ProtectionManager& protection;
    InvitationManager& invitations;
    CmimeMessenger& cmime;
    FileTransferManager& transfers;
    channels::ChannelMessenger& channels;
    ClientStatusManager& clientStatus;
    SdkReceiver& sdk;
    marlow::Groups& groups;

    // Who has requests of its own for when the account is set up and connected.
    UserManager& users;
    UiMessenger& uiMessenger;
    BusClient& bus;
    BackupManager& backup;
    AvatarManager& avatars;
    VanityPinManager& vanityPins;
    VirtualGoodsManager& goods;
    VersionUpgradeMonitor& upgrades;
    const std::unique_ptr<IntersectMessenger>& policies;  // null where the platform wants none
  };
  struct Options {
    std::vector<std::string> guids;                // the relay services that a server may name
    std::chrono::milliseconds retryDelay;          // for a server request without an answer
    std::chrono::milliseconds reconnectDelay;      // the same, after a reconnection
    std::chrono::seconds keyTimeTolerance{18000};  // of a server's key message
    std::chrono::seconds swiltOffPeriod{3600};
  };

  HvxMessenger(Neighbours neighbours, Options options);
  ~HvxMessenger();
  HvxMessenger(const HvxMessenger&) = delete;
  HvxMessenger& operator=(const HvxMessenger&) = delete;

  // A packet from the relay.
  yul::hvx::DeliveryResult::type receiveRelayMessage(const yul::hvx::MessageIn& packet);
  // One that was stored until now. A packet waits first until it is known who its sender is
  // (AccountPins), and then perhaps for the invitation to its conference (EarlyMessages).
  void receiveWaiting(data::WaitingPacket& packet);
  void resumeWaiting();  // what waited when the last run ended

  // The one message at pos, which moves behind it. What was inside an EphemeralMessage (unwrapped
  // in dispatch.cpp) or a ProtectedMessage (by ProtectedMessages) comes back this way.
  void dispatchInbound(const EnvelopeIn& envelope, const std::uint8_t*& pos,
                       const std::uint8_t* end, const yul::hvx::Endpoint& from);

  // The record of who has sent a message, brought up to date with what its packet tells. Throws
  // data::not_found for a stranger.
  std::unique_ptr<data::User> getSenderUser(const yul::pin::Pin& pin,
                                            const EnvelopeIn& envelope) const;

  // Reports on what was sent, after the transport has seen to its queue: for transfers, else for
  // conversations; and for the account.
  void onYulImDeliveryInfo(const yul::hvx::DeliveryInfo& info);
  void onCmimeDeliveryInfo(const yul::hvx::DeliveryInfo& info);  // on invitations of CmimeMessenger

 private:
  bool prv_postpone(const yul::hvx::MessageIn& packet, const yul::yul_im::Deserializer& content);

  const Neighbours core_;

 public:
  const Options options;

  // The account.
  const std::unique_ptr<OutstandingRequests> requests;   // to the server, without an answer yet
  const std::unique_ptr<AccountSetup> setup;             // what is due next
  const std::unique_ptr<KeyNegotiation> keyNegotiation;  // with the server
  const std::unique_ptr<Registration> registration;
  const std::unique_ptr<EmailMigration> emailMigration;
  const std::unique_ptr<ServerProfile> serverProfile;
  const std::unique_ptr<DeviceSwitching> deviceSwitching;
  const std::unique_ptr<ServiceState> serviceState;  // disabled, or out of reach

  // Contacts.
  const std::unique_ptr<ContactList> contactList;  // kept in step with the server's
  const std::unique_ptr<ContactKeys> contactKeys;
  const std::unique_ptr<AccountPins> accountPins;  // who is on which device

  // Presence: what contacts are told, and what they tell.
  const std::unique_ptr<ProfileBroadcast> profileBroadcast;
  const std::unique_ptr<ContactNews> contactNews;
  const std::unique_ptr<ContactAvatars> contactAvatars;
  const std::unique_ptr<NowPlaying> nowPlaying;
  const std::unique_ptr<SharedLocations> locations;
};

std::ostream& operator<<(std::ostream& out, const HvxMessenger&);

}  // namespace kmx::core
