#pragma once

#include <array>
#include <cstdint>
#include <string>
#include <vector>

#include "groups/forward.h"
#include "ports/relay/message.h"

namespace kgx::core {

// What concerns the whole engine: when it may send, what follows from a change of the user's
// profile, and the last step of every message to a group's members.
class Core {
 public:
  struct Neighbours {
    const Profile& profile;
    database::DatabaseManager& db;
    ResponseManager& ui;
    GlobalsManager& globals;
    GroupManager& groups;
    ContactManager& contacts;
    MembershipManager& membership;
    ConversationManager& conversations;
    GroupCalendarManager& calendar;
    PictureManager& pictures;
    PersistedPictureTransferManager& transfers;
    BackupManager& backup;
    hvx::PersistedHVXConnection& kgxk;
    hvx::PersistedHVXConnection& kgxd;
    proxy::PersistedProxy& proxy;
    proxy::MessageSender& server;
    sync::GroupSyncSender& syncSender;
    sync::GroupTransportMessenger& transport;
    sync::InactiveMemberChecker& inactiveMembers;
  };
  struct Options {
    std::vector<std::string> reportedHvxErrors;  // by name: those that the core must learn of
  };

  Core(Neighbours neighbours, Options options);
  Core(const Core&) = delete;
  Core& operator=(const Core&) = delete;

  // Sending begins when the relay is connected and the profile is complete, in either order.
  void onTransportConnected(bool connected);
  void onTimeJumped();  // of day; see kmx::marlow::Transport
  void onProfileValidated();
  void processProfileUpdates(std::uint32_t changes);  // bits of ProfileChange
  void retryToSendUnackedMessages();

  void eraseAllGroupsData();
  void sendEmptyGroupList();

  // To those of the members who can be reached.
  void sendToGroupMembers(const data::Group& group, const utils::PinSet& members,
                          const msg::kgxd::OutgoingKgxdMessage& message,
                          const hvx::SendOptions& sendOptions);
  void sendKickMessage(std::uint32_t groupId, const Pin& member);
  void hvxErrorNotification(yul::hvx::DeliveryInfo::Error::type error);

  const Options options;

 private:
  std::array<database::PersistedConnection*, 4> prv_senders() const;
  void prv_initialize();
  void prv_onSetupStateChanged();
  void prv_updateSelf(std::uint32_t changes);

  const Neighbours core_;
  bool transportConnected_ = false;
  bool profileValidated_ = false;
  bool initialised_ = false;
};

}  // namespace kgx::core
