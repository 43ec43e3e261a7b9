#include "programs/server/services/messaging/group_backups.h"

#include <algorithm>
#include <ctime>

#include "programs/server/server.h"
#include "programs/server/services/messaging/keys.h"
#include "programs/server/services/messaging/messaging.h"
#include "protocol/packet.h"

namespace server {

using namespace yul::yul_im;

GroupBackups::GroupBackups(Server& server, Messaging& messaging)
    : Service(server), messaging_(messaging) {
  server.route("GET /profile/user/profiles/*/groups",
               [this](auto& call) { return prv_members(call); });
}

Reply GroupBackups::prv_members(const Call& call) {
  const auto group = groups.find(call.query.at("groupId"));
  if (group == groups.end() || !group->second.members.contains(std::stoll(call.parts.at(0)))) {
    return {.status = 204};
  }
  std::vector<std::string> members;
  for (const std::int64_t id : group->second.members) {
    members.push_back(pins_.contains(id) ? fill(R"({"regId":$,"pin":"$"})", id, pins_[id])
                                         : fill(R"({"regId":$})", id));
  }
  return jsonReply(fill(R"({"groupId":"$","members":$})", group->first, arrayOf(members)));
}

std::optional<Verdict> GroupBackups::onPacket(const Packet& packet) {
  if (packet.contentType != "YUL_IM") return std::nullopt;
  const Deserializer content(packet.data);
  const auto *pos = content.begin, *end = content.end;
  const auto take = [&](auto&& message) {
    pins_[message.registrationId] = packet.from;
    prv_take(packet.from, message);
    return Verdict();
  };
  switch (*pos) {
    case Message::SharedGroupUpdateRequest:
      return take(SharedGroupUpdateRequest(pos, end));
    case Message::SharedGroupMembershipRequest:
      return take(SharedGroupMembershipRequest(pos, end));
    case Message::SharedGroupRecoveryRequest:
      return take(SharedGroupRecoveryRequest(pos, end));
    case Message::SharedGroupPinUpdateResponse:
      return take(SharedGroupPinUpdateResponse(pos, end));
    default:
      return std::nullopt;
  }
}

std::unique_ptr<SharedGroup> GroupBackups::prv_entry(const std::string& groupId) {
  return std::make_unique<SharedGroup>(groupId, List<SharedGroupMembership>(), groups[groupId].name,
                                       std::nullopt);
}

void GroupBackups::prv_take(const std::string& pin, SharedGroupUpdateRequest& request) {
  Group& group = groups[request.group->groupId];
  group.name = request.group->displayName.value_or(group.name);
  for (const auto& member : request.group->groupMembership) {
    if (request.action == SharedGroupUpdateRequest::Action::RemoveMember) {
      group.members.erase(member->registrationId);
    } else {
      group.members.insert(member->registrationId);
    }
  }
  messaging_.send(pin, SharedGroupUpdateResponse(0, std::move(request.group), request.action,
                                                 request.requestId));
}

void GroupBackups::prv_take(const std::string& pin, SharedGroupMembershipRequest& request) {
  List<SharedGroup> own;
  for (const auto& [id, group] : groups) {
    if (group.members.contains(request.registrationId)) own.push_back(prv_entry(id));
  }
  messaging_.send(
      pin, SharedGroupMembershipResponse(membershipResult, std::move(own), request.requestId));
}

void GroupBackups::prv_take(const std::string& pin, SharedGroupRecoveryRequest& request) {
  constexpr std::int64_t day = 86400;
  const auto restorer = request.registrationId;
  for (const auto& wanted : request.groups) {
    auto others = groups[wanted->groupId].members;
    const bool isMember = others.erase(restorer);
    const auto helper = std::ranges::find_if(
        others, [&](auto member) { return pins_.contains(member) && !away.contains(member); });
    if (!isMember || helper == others.end()) {
      prv_endRecovery(restorer, wanted->groupId,
                      !isMember || others.empty() ? Recovery::ResultCode::FailedEmptyGroup
                                                  : Recovery::ResultCode::FailedCandidatesOffline);
      continue;
    }
    const std::string& to = pins_.at(*helper);
    messaging_.send(to, SharedGroupPinUpdateRequest(++lastTransaction_, wanted->groupId, restorer,
                                                    keys::encrypt(messaging_.deviceKey(to), pin),
                                                    std::time(nullptr) + day));
  }
}

void GroupBackups::prv_take(const std::string&, SharedGroupPinUpdateResponse& response) {
  prv_endRecovery(response.memberRegistrationId, response.groupId,
                  response.resultCode == SharedGroupPinUpdateResponse::ResultCode::Ok
                      ? Recovery::ResultCode::Ok
                      : Recovery::ResultCode::FailedAllCandidatesFailedToReinvite,
                  response.invitation);
}

void GroupBackups::prv_endRecovery(std::int64_t restorer, const std::string& groupId,
                                   Recovery::ResultCode::type result,
                                   const std::optional<std::string>& invitation) {
  messaging_.send(pins_[restorer], Recovery(result, prv_entry(groupId), invitation, std::nullopt));
}

}  // namespace server
