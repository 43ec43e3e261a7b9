#pragma once

#include <chrono>
#include <cstdint>
#include <filesystem>
#include <list>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "groups/forward.h"
#include "runtime/quota.h"

namespace kgx::msg::kgxd {
struct IncomingKgxdMessage;
}

namespace kgx::sync {

class FormerMembers;
class Greetings;
class MemberInfoRecords;
class MembershipRecords;
class RecordRules;

// Applies what the members of a group send, a few pieces at a turn of the loop.
class GroupSyncReceiver {
 public:
  static constexpr char logName[] = "KGX::sync::GroupSyncReceiver";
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

  // Deletes the stored message when it is through with it.
  void onMessageReceived(const data::Group& group, msg::kgxd::IncomingKgxdMessage message);
  bool isPending(std::uint32_t storedId) const;
  // Whether what tells of this member, or of his end, was still waiting; then all up to it has been
  // applied.
  bool applyMembership(std::uint32_t groupId, const Pin& member);
  // One that a member has named. 0: it can't be made.
  std::uint32_t createTable(std::uint32_t groupId, const std::string& table);
  void erasePendingMessages(std::optional<std::uint32_t> groupId);  // of one group or all

 private:
  struct PendingMessage;

  void prv_processMessages(std::ptrdiff_t most);
  void prv_processNext();
  void prv_handle(PendingMessage& entry);
  void prv_handleNonMember(const PendingMessage& entry);
  void prv_handleCreateTableMessage(const std::string& table, const PendingMessage& entry);
  void prv_handleMembersRequest(const std::vector<utils::Member>& members,
                                const PendingMessage& entry);

  const Neighbours core_;
  std::list<PendingMessage> pending_;
  std::shared_ptr<yul::io::TimerTask> nextBatch_;
  yul::Quota newTables_{500, std::chrono::hours(1)};  // of a group; a newcomer gets all at once

 public:
  const Options options;

  const std::unique_ptr<RecordRules> records;                  // which of two records wins
  const std::unique_ptr<MembershipRecords> membershipRecords;  // those about the group itself
  const std::unique_ptr<MemberInfoRecords> memberInfo;         // names, avatars, registration ids
  const std::unique_ptr<Greetings> greetings;                  // hellos
  const std::unique_ptr<FormerMembers> formerMembers;          // who write all the same
};

}  // namespace kgx::sync
