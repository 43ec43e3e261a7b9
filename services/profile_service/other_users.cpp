#include "runtime/json/writer.h"
#include "runtime/text/uri.h"
#include "services/profile_service/requests.h"
#include "store/people/blocking.h"

// The block list, the members of groups, and the organisation's directory.
namespace kmx::core {
namespace {

using namespace bus;
namespace uri = yul::string::uri;

bool accepted(Requests& requests, const Response& response) {
  if (requests.accepts(response)) return true;
  YUL_LOG(4) << logName << ": Ignoring non-success response " << response.status;
  return false;
}

}  // namespace

void BusClient::requestBlockedUsers(
    std::function<void(const parser::Array&, const parser::Array&, std::uint64_t)> callback) {
  const auto read = [](const parser::Object& reply) {
    return std::tuple(reply.get("blocked").asArray(), reply.get("blockedBy").asArray(),
                      reply.get("latestTimestamp").asUint64());
  };
  requests_->sendRequest(
      {.url = requests_->makeUserProfileUrl("/outercircle"), .kind = Kind::BlockList},
      [this, read, callback = std::move(callback)](const Response& response) {
        if (!accepted(*requests_, response)) return;
        const auto lists =
            readReply(response, read, "Unable to parse blocked users; error parsing");
        if (lists) std::apply(callback, *lists);
      });
}

void BusClient::ackBlockList(std::uint64_t timestamp) {
  std::string body;
  yul::json::Object(body).addNumber("timestamp", timestamp).add("result", "OK");
  requests_->sendRequest(
      {.method = Method::POST,
       .url = requests_->makeUserProfileUrl("/outercircle/ack"),
       .body = body,
       .kind = Kind::BlockList},
      [this, timestamp](const Response& response) {
        if (!accepted(*requests_, response)) return;
        YUL_LOG(5) << logName << ": Successfully ack'd block list with timestamp=" << timestamp;
      });
}

void BusClient::blockUser(const data::BlockedUserRequest& request,
                          std::function<void(std::int64_t)> callback) {
  std::string body;
  {
    yul::json::Object object(body);
    auto users = object.addArray(request.unblock ? "unblock" : "block");
    auto user = users.addObject();
    user.addNumber("regId", request.registrationId);
    if (request.pin) user.add("pin", request.pin->text());
    user.addOptional("name", request.displayName);
  }
  requests_->sendRequest(
      {.method = request.unblock ? Method::DELETE : Method::POST,
       .url = requests_->makeUserProfileUrl("/outercircle"),
       .body = body,
       .kind = Kind::BlockList},
      [this, id = request.id, callback = std::move(callback)](const Response& response) {
        if (accepted(*requests_, response)) callback(id);
      });
}

void BusClient::getGroupMembers(const Text& groupId, std::int64_t timeOfLastRequest,
                                const Text& reason,
                                std::function<void(const Text&, const parser::Object*)> callback) {
  const std::string path = "/groups?groupId=" + uri::encode(groupId) +
                           "&timeOfLastRequest=" + std::to_string(timeOfLastRequest) +
                           "&reasonForRequest=" + reason;
  requests_->sendRequest(
      {.url = requests_->makeUserProfileUrl(path), .counter = "bus.getGroupMembers"},
      [this, groupId, callback = std::move(callback)](const Response& response) {
        if (response.status == 204) return callback(groupId, nullptr);
        if (!accepted(*requests_, response)) return;
        const auto members = readReply(
            response, [](const parser::Object& reply) { return reply; },
            "Unable to parse group members; error parsing");
        if (members) callback(groupId, &*members);
      });
}

bool BusClient::searchCloudDirectory(const Text& query, bool includeNonKmxUsers,
                                     std::function<void(bool, const Text&)> callback) {
  std::string orgId;
  if (!data::succeeds(logName, ": Can't retrieve orgId for Cloud Directory search: ", [&] {
        orgId = data::OrgInfo::load(core_.db).orgId;
      })) {
    return false;
  }
  if (orgId.empty()) {
    YUL_LOG(3) << logName << ": Attempt to search Cloud Directory with no orgId; failing request";
    return false;
  }
  return requests_->sendRequest(
      {.url = requests_->directoryUrl() + "?orgId=" + uri::encode(orgId) +
              "&q=" + uri::encode(query) + (includeNonKmxUsers ? "&nonKMXUsers=true" : "")},
      [this, callback = std::move(callback)](const Response& response) {
        callback(requests_->accepts(response), response.entity);
      });
}

}  // namespace kmx::core
