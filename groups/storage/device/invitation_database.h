#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <vector>

#include "groups/storage/device/group_invitation.h"

namespace yul::crypto {
class KpCrypto;
}
namespace kgx::core {
struct Profile;
}

namespace kgx::database {

class Connection;

// Invitations to groups, received and sent. A failure of the database is logged, and the answer is
// false, 0 or empty. While the user's profile isn't ready, nothing is listed.
class InvitationDatabase {
 public:
  InvitationDatabase(Connection& db, const core::Profile& profile,
                     const yul::crypto::KpCrypto& crypto)
      : db_(db), profile_(profile), crypto_(crypto) {}

  std::uint16_t generateInvitationId();                        // one that is free; 0: found none
  bool addGroupInvitation(data::GroupInvitation& invitation);  // sets its row id
  bool updateGroupInvitation(const data::GroupInvitation& invitation);
  bool updateGroupInvitationNumberOfTries(const data::GroupInvitation& invitation);
  bool deleteGroupInvitation(std::int64_t rowId);

  // With removeExpired, expired ones are left out and deleted, received and sent ones alike.
  bool getReceivedGroupInvitations(std::vector<data::GroupInvitation>& invitations,
                                   bool removeExpired = true);
  bool getSentInvitationRecords(std::vector<data::GroupInvitationSent>& invitations,
                                bool removeExpired = true);
  std::optional<data::GroupInvitation> getGroupInvitationById(std::int64_t rowId);
  std::optional<data::GroupInvitationSent> getGroupSentInvitationById(std::int64_t rowId);
  std::optional<data::GroupInvitation> getGroupInvitationByPin(const yul::pin::Pin& inviter,
                                                               std::uint16_t invitationId);
  std::optional<data::GroupInvitationSent> getGroupSentInvitation(std::uint16_t invitationId);
  // The one that was made for this invitee out of another.
  std::optional<data::GroupInvitationSent> getVariantGroupInvitationSent(
      std::uint16_t originalId, const std::string& inviteeUri);
  std::optional<data::GroupInvitation> getGroupInvitationByGroupName(const std::string& uniqueName,
                                                                     bool restoreOnly);
  std::uint32_t getUnreadInviteCount();

 protected:
  ~InvitationDatabase() = default;
  void prv_deleteSentGroupInvitations(const std::string& groupUri);  // throws yul::db::db_error

 private:
  template <class Invitation>
  void prv_list(std::vector<Invitation>& invitations, bool removeExpired);
  std::optional<data::GroupInvitation> prv_getById(std::int64_t rowId);
  std::optional<data::GroupInvitation> prv_getByPin(const yul::pin::Pin& inviter,
                                                    std::uint16_t invitationId);

  Connection& db_;
  const core::Profile& profile_;
  const yul::crypto::KpCrypto& crypto_;
};

}  // namespace kgx::database
