#include "programs/server/services/directory.h"

#include "programs/server/server.h"

namespace server {

Directory::Directory(Server& server) : Service(server) {
  server.demandLogin("* /directory/*", "");
  server.route("GET /directory/user/directory", [this](const Call& call) {
    return prv_search(call.query.at("orgId"), call.query.at("q"));
  });
  server.route("GET /directory/user/directory/*",
               [this](const Call& call) { return prv_entry(std::stoll(call.parts[0])); });
  server.route("POST /directory/user/directory/*", [this](const Call& call) {
    const std::int64_t id = std::stoll(call.parts[0]);
    entries[id].orgId = Json(call.body)["orgId"];
    return prv_entry(id);
  });
  server.route("DELETE /directory/user/directory/*", [this](const Call& call) {
    entries.erase(std::stoll(call.parts[0]));
    return Reply{};
  });
}

Reply Directory::prv_entry(std::int64_t registrationId) const {
  const auto found = entries.find(registrationId);
  if (found == entries.end()) return {.status = 404};
  const Entry& entry = found->second;
  return jsonReply(fill(R"({"orgId":"$","department":"$"})", entry.orgId, entry.department));
}

Reply Directory::prv_search(const std::string& orgId, const std::string& text) const {
  std::vector<std::string> users;
  for (const auto& [id, entry] : entries) {
    const Account* const account = server_.findAccount(id);
    if (account && entry.orgId == orgId && account->displayName.find(text) != std::string::npos) {
      users.push_back(fill(R"({"regId":$,"pin":"$","displayName":"$"})", id, account->pin,
                           account->displayName));
    }
  }
  return jsonReply(fill(R"({"total":$,"users":$})", users.size(), arrayOf(users)));
}

}  // namespace server
