/*
 * Stores uploaded channel pictures in memory and serves them by number. A client first fetches the
 * credential and base URL, then uploads with that credential; the reply carries the picture's URL.
 */
#include "programs/server/services/channels/channel_files.h"

#include "programs/server/json.h"
#include "programs/server/server.h"

namespace server {

ChannelFiles::ChannelFiles(Server& server) : Service(server) {
  server.route("GET /kmxchannels/channels/*/mediaStorageAttrs", [this](const Call&) {
    return jsonReply(
        fill(R"({"authHeader":"$","url":"$"})", credential, server_.url("/channelfiles")));
  });
  server.route("POST /channelfiles/pelta/FlashPutFile", [this](const Call& call) {
    // A refused login still has HTTP status 200; only the result in the body tells.
    if (call.headers.get("X-Corvina-Auth") != credential) {
      return jsonReply(R"({"loginResults":{"result":1}})");
    }
    return jsonReply(
        fill(R"({"loginResults":{"result":0,"publishresult":$}})", Raw{add(call.body)}));
  });
  server.route("GET /channelfiles/*", [this](const Call& call) {
    // An unknown number makes at() throw, which becomes a 400.
    return Reply{.body = pictures_.at(std::stoul(call.parts[0]))};
  });
}

std::string ChannelFiles::add(std::string picture) {
  pictures_.push_back(std::move(picture));
  // The number is the index just filled: the third picture gets 2.
  return fill(R"({"code":200,"url":"$$","fullRes":{"x":64,"y":64},"altRes":[]})",
              server_.url("/channelfiles/"), pictures_.size() - 1);
}

}  // namespace server
