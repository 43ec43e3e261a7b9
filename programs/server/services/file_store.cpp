#include "programs/server/services/file_store.h"

#include "programs/server/server.h"

namespace server {

FileStore::FileStore(Server& server) : Service(server) {
  server.route("POST /store/pelta/FlashPutFile", [this](const Call& call) {
    const auto url = server_.url("/store/files/" + std::to_string(files.size()));
    files.push_back(call.body);
    return jsonReply(fill(R"({"loginResults":{"downloadUrl":"$"}})", url));
  });
  server.route("GET /store/files/*", [this](const Call& call) {
    const auto index = std::stoul(call.parts[0]);
    return index < files.size() ? Reply{.body = files[index]} : Reply{.status = 404};
  });
}

}  // namespace server
