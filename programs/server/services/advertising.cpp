/*
 * Serves ads from a waiting list, takes in the tags that clients send, singly or in batches, and
 * offers one configuration document. An ad that is handed out moves to a map by placement, from
 * which it can be fetched again by that id. Both ways of sending tags end in the same record.
 */
#include "programs/server/services/advertising.h"

namespace server {

Advertising::Advertising(Server& server) : Service(server) {
  server.route("GET /advertising/ads", [this](const Call& call) { return prv_serveAds(call); });
  server.route("GET /advertising/ads/*", [this](const Call& call) {
    const auto ad = served_.find(call.parts[0]);
    if (ad == served_.end()) return Reply{.status = 404};
    return jsonReply(fill(R"({"ads":[$]})", Raw{ad->second}));
  });
  server.route("GET /advertising/images/*",
               [](const Call& call) { return Reply{.body = "image " + call.parts[0]}; });

  server.route("PUT /advertising/tag/*/*", [this](const Call& call) {
    prv_note(call.parts[0] + '/' + call.parts[1], false, Json(call.body));
    return Reply{};
  });
  server.route("POST /advertising/tag", [this](const Call& call) { return prv_takeBatch(call); });
  server.route("PUT /advertising/block/*", [](const Call&) { return Reply{}; });

  server.demandLogin("GET /kmxchannels/config", "Device-Marlow");
  server.route("GET /kmxchannels/config", [this](const Call& call) {
    // Without a document, or when the client names its very lastModified, the answer is 304.
    const bool isNews = !document_.empty() &&
                        Json(document_)["lastModified"] != call.headers.get("If-Modified-Since");
    return isNews ? jsonReply(document_) : Reply{.status = 304};
  });
}

Reply Advertising::prv_serveAds(const Call& call) {
  // Counts down the ads that still fit: with batch=2 and three that match, the first two go out
  // and the third keeps waiting. A batch that is no number throws, which the server answers with
  // 400.
  int room = call.query.contains("batch") ? std::stoi(call.query.at("batch")) : 1;
  std::string ads;
  waiting_.remove_if([&](const std::string& text) {
    const Json ad(text);
    // The ad's type only has to occur somewhere in the query's text, so one request can ask for
    // several types.
    if (room <= 0 || call.query.at("type").find(ad["type"].str()) == text.npos) return false;
    --room;
    ads += (ads.empty() ? "" : ",") + (served_[ad["placementId"]] = text);
    return true;
  });
  return ads.empty() ? Reply{.status = 404} : jsonReply(fill(R"({"ads":[$]})", Raw{ads}));
}

Reply Advertising::prv_takeBatch(const Call& call) {
  std::string results;
  for (const Json& tag : Json(call.body)["tags"].items()) {
    prv_note(tag["path"], true, tag["tag"]);
    results +=
        (results.empty() ? "" : ",") + fill(R"({"id":"$","statusCode":200})", tag["id"].str());
  }
  return jsonReply(fill(R"({"results":[$]})", Raw{results}));
}

void Advertising::prv_note(const std::string& path, bool batched, const Json& body) {
  // The body's opening brace is cut off and its fields follow the new ones: {"a":1} ends as "a":1}
  // behind path and batched.
  tags.push_back(fill(R"({"path":"$","batched":$,)", path, batched) + body.str().substr(1));
}

}  // namespace server
