#pragma once

#include <map>
#include <set>
#include <string>

#include "programs/server/service.h"
#include "protocol/groups/shared_group_access.h"

namespace server {

class Messaging;

// The messaging server's knowledge of who is in which group. For somebody on a new device it asks
// another member for an invitation; the profile service tells it to the members.
class GroupBackups : public Service {
 public:
  struct Group {
    std::string name = {};
    std::set<std::int64_t> members = {};  // registration ids
  };

  GroupBackups(Server& server, Messaging& messaging);

  std::optional<Verdict> onPacket(const Packet& packet) override;

  std::map<std::string, Group> groups;  // by id
  std::set<std::int64_t> away;          // members who can't be asked
  std::int32_t membershipResult = 0;    // for who asks for his groups; else an error

 private:
  using Recovery = yul::yul_im::SharedGroupRecoveryResponse;

  Reply prv_members(const Call& call);
  void prv_take(const std::string& pin, yul::yul_im::SharedGroupUpdateRequest& request);
  void prv_take(const std::string& pin, yul::yul_im::SharedGroupMembershipRequest& request);
  void prv_take(const std::string& pin, yul::yul_im::SharedGroupRecoveryRequest& request);
  void prv_take(const std::string& pin, yul::yul_im::SharedGroupPinUpdateResponse& response);
  void prv_endRecovery(std::int64_t restorer, const std::string& groupId,
                       Recovery::ResultCode::type result,
                       const std::optional<std::string>& invitation = {});
  std::unique_ptr<yul::yul_im::SharedGroup> prv_entry(const std::string& groupId);

  Messaging& messaging_;
  std::map<std::int64_t, std::string> pins_;  // that last used each registration
  std::int32_t lastTransaction_ = 0;
};

}  // namespace server
