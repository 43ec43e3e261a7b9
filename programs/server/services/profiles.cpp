#include "programs/server/services/profiles.h"

#include "programs/server/server.h"

namespace server {
namespace {

const Reply nothing{.status = 204};

}  // namespace

Profiles::Profiles(Server& server) : Service(server) {
  server.demandLogin("* /profile/user/*", "");
  const auto route = [&](const char* method, const char* path, Server::Handler handler) {
    server.route(std::string(method) + " /profile/user/profiles/" + path, std::move(handler));
  };
  route("POST", "pins", [this](auto& call) { return prv_pins(call); });

  route("GET", "*/uda/", [this](auto& call) {
    const auto& date = prv_own(call).dateOfBirth;
    return date ? jsonReply(fill(R"({"dateOfBirth":$})", *date)) : nothing;
  });
  route("PUT", "*/uda/", [this](auto& call) {
    prv_own(call).dateOfBirth = Json(call.body)["dateOfBirth"].number();
    return Reply{};
  });

  route("GET", "*/outercircle", [this](auto& call) { return prv_blockList(call); });
  route("POST", "*/outercircle", [this](auto& call) { return prv_block(call, "block"); });
  route("DELETE", "*/outercircle", [this](auto& call) { return prv_block(call, "unblock"); });
  route("POST", "*/outercircle/ack", [](auto&) { return Reply{}; });

  route("GET", "*/vanitypins", [this](auto& call) {
    const std::string& name = prv_own(call).vanityPin;
    return name.empty() ? nothing : jsonReply(fill(R"({"vanityPin":"$"})", name));
  });
  route("POST", "*/vanitypins", [this](auto& call) { return prv_setVanityPin(call); });
  route("POST", "device/info", [this](auto& call) { return prv_resolveVanityPin(call); });

  route("GET", "*/stickers", [this](auto& call) {
    std::vector<std::string> packs;
    for (const std::string& id : prv_own(call).stickerPacks) {
      packs.push_back(fill(R"({"id":"$","licenseType":"free","platform":"android"})", id));
    }
    return jsonReply(arrayOf(packs).json);
  });
}

Profiles::Profile& Profiles::prv_own(const Call& call) {
  return profiles[std::stoll(call.parts.at(0))];
}

Reply Profiles::prv_pins(const Call& call) {
  std::vector<std::string> found;
  for (const Json& id : Json(call.body).items()) {
    if (const Account* const account = server_.findAccount(id.number())) {
      found.push_back(fill(R"({"regId":$,"pin":"$"})", account->registrationId, account->pin));
    }
  }
  return jsonReply(fill(R"({"checkPeriod":86400,"result":$})", arrayOf(found)));
}

Reply Profiles::prv_blockList(const Call& call) {
  const std::int64_t own = std::stoll(call.parts.at(0));
  std::vector<std::string> blocked, blockedBy;
  for (const std::int64_t id : profiles[own].blocked) blocked.push_back(fill(R"({"regId":$})", id));
  for (const auto& [id, profile] : profiles) {
    if (profile.blocked.contains(own)) blockedBy.push_back(fill(R"({"regId":$})", id));
  }
  return jsonReply(fill(R"({"blocked":$,"blockedBy":$,"latestTimestamp":$})", arrayOf(blocked),
                        arrayOf(blockedBy), blockListVersion_));
}

Reply Profiles::prv_block(const Call& call, const char* action) {
  auto& blocked = prv_own(call).blocked;
  for (const Json& user : Json(call.body)[action].items()) {
    const std::int64_t id = user["regId"].number();
    call.method == "POST" ? void(blocked.insert(id)) : void(blocked.erase(id));
    ++blockListVersion_;
    if (const Account* const account = server_.findAccount(id)) {
      server_.push(account->pin, "OUTERCIRCLE", R"({"content":{"outerCircleNotification":{}}})");
    }
  }
  return {};
}

Reply Profiles::prv_setVanityPin(const Call& call) {
  const std::string wanted = Json(call.body)["vanityPin"];
  std::string& own = prv_own(call).vanityPin;
  if (!own.empty()) return jsonReply(fill(R"({"reasonCode":"Updated","vanityPin":"$"})", own), 403);
  if (wanted.empty()) return jsonReply(R"({"reasonCode":"Invalid"})", 403);
  if (prv_holderOf(wanted)) return jsonReply(R"({"reasonCode":"Used"})", 403);
  own = wanted;
  return {};
}

Reply Profiles::prv_resolveVanityPin(const Call& call) {
  const Account* const holder = prv_holderOf(Json(call.body)["vanityPin"]);
  if (!holder) return nothing;
  return jsonReply(fill(R"({"registrationId":$,"pin":"$"})", holder->registrationId, holder->pin));
}

const Account* Profiles::prv_holderOf(const std::string& vanityPin) {
  for (const auto& [id, profile] : profiles) {
    if (!vanityPin.empty() && profile.vanityPin == vanityPin) return server_.findAccount(id);
  }
  return nullptr;
}

}  // namespace server
