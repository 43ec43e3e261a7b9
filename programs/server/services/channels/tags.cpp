#include "programs/server/services/channels/tags.h"

#include "programs/server/server.h"

namespace server {

Tags::Tags(Server& server) : Service(server) {
  server.demandToken("* /tags/*");
  const auto change = [this](const Call& call) {
    auto& users = of(call.parts[0], call.parts[1]);
    call.method == "PUT" ? void(users.insert(call.ecoId)) : void(users.erase(call.ecoId));
    return jsonReply(fill(R"({"$":[{"count":$}]})", call.parts[0], users.size()));
  };
  server.route("PUT /tags/tag/*/*", change);
  server.route("POST /tags/tag/*/*", change);  // takes it back

  server.route("POST /tags/tag/count", [this](const Call& call) {
    const Json body(call.body);
    std::string members;
    for (const Json& tag : body["tags"].items()) {
      members += (members.empty() ? "" : ",") + prv_counts(tag, body["ids"]);
    }
    return jsonReply('{' + members + '}');
  });
  server.route("POST /tags/tag/*", [this](const Call& call) {
    const auto ids = Json(call.body)["ids"];
    for (const Json& id : ids.items()) of(call.parts[0], id).insert(call.ecoId);
    return jsonReply('{' + prv_counts(call.parts[0], ids) + '}');
  });
}

std::string Tags::prv_counts(const std::string& tag, const Json& ids) {
  std::vector<std::string> counts;
  for (const Json& id : ids.items()) {
    counts.push_back(fill(R"({"id":"$","count":$})", id, of(tag, id).size()));
  }
  return fill(R"("$":$)", tag, arrayOf(counts));
}

}  // namespace server
