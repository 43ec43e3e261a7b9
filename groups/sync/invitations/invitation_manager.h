#pragma once

#include <chrono>
#include <functional>
#include <memory>
#include <string>

#include "groups/forward.h"

namespace kgx::invite {

class Admission;
class Joining;
struct OutgoingEmailInvitation;
class QRCodes;
class ReceivedInvitations;
class Rejections;
class ReturningMembers;
class SentInvitations;

// Brings somebody into a group. Both sides prove that they know the invitation's secret, or the
// answer to its question, and exchange their keys on the way:
//
//   1 the invitation, over CMIME or as a code      3 the inviter's key confirmation
//   2 the invitee's join                           4 the joiner's
//   5 the inviter sends the joiner's keys to the members, and the group to the joiner
class InvitationManager {
 public:
  static constexpr char logName[] = "KGX::invite::InvitationManager";
  struct Neighbours {
    yul::io::AsyncLoop& loop;
    const core::Profile& profile;
    database::DatabaseManager& db;
    core::ResponseManager& ui;
    metrics::Emitter& emitter;
    const yul::crypto::KpCrypto& crypto;
    core::GroupManager& groups;
    core::ContactManager& contacts;
    core::MembershipManager& membership;
    core::NotificationManager& notifications;
    core::BackupManager& backup;
    core::KeyManager& keyManager;
    hvx::PersistedHVXConnection& kgxk;
    hvx::PersistedHVXConnection& kgxd;
    proxy::MessageSender& server;
    sync::GroupSyncSender& syncSender;
    sync::InactiveMemberChecker& inactiveMembers;
  };
  struct Options {
    std::string invitationHost;          // of links
    std::string downloadUrl;             // of the application
    std::chrono::seconds kickDelay{30};  // how long a join waits for the joiner's removal
    std::function<void(const OutgoingEmailInvitation&)> sendEmail = {};  // a handset has none
  };

  InvitationManager(Neighbours neighbours, Options options);
  ~InvitationManager();
  InvitationManager(const InvitationManager&) = delete;
  InvitationManager& operator=(const InvitationManager&) = delete;

  void onMessageReceived(msg::MessageContext& message);  // by the table in key_messages.cpp
  void onDeliveryNotificationReceived() const;  // the connection settles its messages itself
  void sendSelfPingDatum();
  void sendNackDatum(const std::string& uniqueName, const Pin& to);  // that group isn't here
  // A member has said that it hasn't the group, or has shown that it has.
  void updateGroupMemberQuestionable(const std::string& uniqueName, const Pin& member,
                                     bool questionable);

  std::string groupLogName(const std::string& uniqueName) const;  // a hash of it

 private:
  void prv_listen();
  void prv_repairTries();

  const Neighbours core_;

 public:
  const Options options;

  const std::unique_ptr<SentInvitations> sent;          // stage 1
  const std::unique_ptr<ReceivedInvitations> received;  // until the user answers
  const std::unique_ptr<QRCodes> codes;                 // either, through a camera
  const std::unique_ptr<Joining> joining;               // stages 2 and 4
  const std::unique_ptr<Admission> admission;           // stages 3 and 5
  const std::unique_ptr<ReturningMembers> returning;    // their rights, during those
  const std::unique_ptr<Rejections> rejections;         // of either side
};

}  // namespace kgx::invite
