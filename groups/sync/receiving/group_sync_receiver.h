#pragma once

#include <chrono>
#include <cstdint>
#include <filesystem>
#include <memory>
#include <optional>

#include "groups/forward.h"

namespace kgx::sync {

class MembershipRecords;
class RecordRules;

// Applies what the members of a group send, a few pieces at a turn of the loop.
class GroupSyncReceiver {
 public:
  struct Neighbours {
    yul::io::AsyncLoop& loop;
    const core::Profile& profile;
    database::DatabaseManager& db;
    core::ResponseManager& ui;
    const yul::crypto::KpCrypto& crypto;
    core::GroupManager& groups;
    core::ContactManager& contacts;
    core::MembershipManager& membership;
    core::ConversationManager& conversations;
    core::ChatManager& chats;
    core::TypingManager& typing;
    core::TaskManager& tasks;
    core::PictureManager& pictures;
    core::GroupCalendarManager& calendar;
    core::BackupManager& backup;
    core::KeyManager& keyManager;
    GroupSyncSender& syncSender;
    InactiveMemberChecker& inactiveMembers;
  };
  struct Options {
    std::filesystem::path photosDirectory;  // avatars lie in a folder below
    std::chrono::seconds adminDelay{300};   // until a member who is back is an admin again
  };

  GroupSyncReceiver(Neighbours neighbours, Options options);
  ~GroupSyncReceiver();
  GroupSyncReceiver(const GroupSyncReceiver&) = delete;
  GroupSyncReceiver& operator=(const GroupSyncReceiver&) = delete;

  void erasePendingMessages(std::optional<std::uint32_t> groupId);  // of one group or all

 private:
  const Neighbours core_;

 public:
  const Options options;

  const std::unique_ptr<RecordRules> records;                  // which of two records wins
  const std::unique_ptr<MembershipRecords> membershipRecords;  // those about the group itself
};

}  // namespace kgx::sync
