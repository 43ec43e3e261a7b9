#pragma once

#include <chrono>
#include <cstdint>
#include <string>

#include "groups/forward.h"
#include "runtime/quota.h"

namespace kgx::sync {

// Between the relay and the groups' data: stores what comes until it is applied, finds its group,
// opens it, and answers those who write to a group that isn't here.
class GroupTransportMessenger {
 public:
  struct Neighbours {
    const core::Outside& outside;
    const core::Profile& profile;
    database::DatabaseManager& db;
    const yul::crypto::KpCrypto& crypto;
    core::GlobalsManager& globals;
    invite::InvitationManager& invitations;
    core::KeyManager& keyManager;
    hvx::PersistedHVXConnection& kgxd;
    GroupSyncSender& syncSender;
    GroupSyncReceiver& syncReceiver;
    InactiveMemberChecker& inactiveMembers;
  };
  struct Options {
    std::chrono::milliseconds recoveryWait;  // after a recovery in which no group is left
  };

  GroupTransportMessenger(Neighbours neighbours, Options options);
  GroupTransportMessenger(const GroupTransportMessenger&) = delete;
  GroupTransportMessenger& operator=(const GroupTransportMessenger&) = delete;

  void sendGroupSyncMessage(const utils::PinSet& destinations,
                            const msg::kgxd::OutgoingKgxdMessage& message,
                            const hvx::SendOptions& sendOptions);

  void onMessageReceived(msg::MessageContext& message);
  void onDeliveryNotificationReceived(const Pin& destination, bool delivered);
  bool processStoredMessages();  // those that the last run didn't finish; always true

  const Options options;

 private:
  void prv_store(msg::MessageContext& message);
  void prv_processReceivedMessage(msg::MessageContext& context, bool isStored);
  bool prv_deliver(msg::MessageContext& context, const std::string& groupName, bool isProtected,
                   bool& isStored);
  void prv_conditionallySendNackOrGroupLeave(const Pin& sender, bool isProtected,
                                             const std::string& groupName);
  bool prv_conditionallySendGroupLeave(const Pin& sender, const std::string& groupName);
  std::string prv_whyNotLeave(const std::string& groupName) const;

  const Neighbours core_;
  // Senders are told that a group isn't here: each of one group once, and of few in all.
  yul::Quota answers_{1, std::chrono::hours(24)}, answersToSender_{30, std::chrono::hours(24)};
};

}  // namespace kgx::sync
