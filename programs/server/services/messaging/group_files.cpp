#include "programs/server/services/messaging/group_files.h"

#include "programs/server/server.h"
#include "programs/server/services/messaging/messaging.h"
#include "protocol/groups/shared_group_access.h"

namespace server {

using namespace yul::yul_im;

GroupFiles::GroupFiles(Server& server, Messaging& messaging)
    : Service(server), messaging_(messaging) {
  server_.route("POST /brisen", [this](const Call&) {
    return Reply{.body = fill(R"(<attr name="ipAddrToCountryCodeConverter" value="$"/>)",
                              server_.url("/mcc?of=caller"))};
  });
  server_.route("GET /mcc", [](const Call&) { return Reply{.headers = {"MCC: 262"}}; });
  prv_route("POST /pelta/FlashPutFile", true, [this](const Call& call) {
    files.push_back(call.body);
    return Reply{.body = fill(R"(<file fileId="$"/>)", files.size() - 1)};
  });
  prv_route("GET /pelta/FlashGetFile", true, [this](const Call& call) {
    const std::size_t id = std::stoul(call.query.at("fileId"));
    return id < files.size() ? Reply{.body = files[id]} : Reply{.status = 404};
  });
  prv_route("POST /pelta/FlashSetAttribute", false, [this](const Call& call) {
    registered_.insert(call.query.at("PIN"));
    return Reply{};
  });
  prv_route("POST /pelta/FlashGetAuthzToken", false, [this](const Call&) {
    const std::string once = *unusedTokens_.insert(fill("once$", ++tokensGiven_)).first;
    return Reply{.body = fill(R"(<authHeader value="$"/>)", once)};
  });
}

void GroupFiles::prv_route(const std::string& pattern, bool isTransfer, Handler handler) {
  server_.route(pattern, [=, this](const Call& call) {
    const std::string shown = call.headers.get("X-Corvina-Auth");
    const bool admitted =
        isTransfer && oneTimeTokens
            ? registered_.contains(call.query.at("PIN")) && unusedTokens_.erase(shown)
            : shown == token;
    return admitted ? handler(call) : Reply{.status = 403};
  });
}

std::optional<Verdict> GroupFiles::onPacket(const Packet& packet) {
  if (!carries(packet, Message::SharedGroupAccessRequest)) return std::nullopt;
  const std::string host = server_.secureUrl("").substr(std::string_view("https://").size());
  messaging_.send(packet.from, SharedGroupAccessResponse(
                                   0, messageIn<SharedGroupAccessRequest>(packet)->requestId, host,
                                   token, oneTimeTokens ? 2 : 0));
  return Verdict();
}

}  // namespace server
