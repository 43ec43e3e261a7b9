#include "programs/server/services/upgrades.h"

#include "programs/server/server.h"

namespace server {
namespace {

// An entry speaks of one major release of the operating system.
Raw listFrom(const std::string& version) {
  std::vector<std::string> entries;
  for (int os = 0; os < 30; ++os) {
    entries.push_back(fill(R"({"os":"$","kmx":[["$","65535"]]})", os, version));
  }
  return arrayOf(entries);
}

}  // namespace

Upgrades::Upgrades(Server& server) : Service(server) {
  server.route("GET /upgrade/Android.json", [this](const Call&) {
    return jsonReply(fill(
        R"({"minCheckInterval":86400,"maxSkipsAllowed":$,"allowedList":$,"suggestUpgradeList":$})",
        current == "0" ? 0 : 3, listFrom(current), listFrom(tolerated)));
  });
}

}  // namespace server
