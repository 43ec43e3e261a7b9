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
    if (index >= files.size()) return Reply{.status = 404};
    const std::string& file = files[index];
    const std::string range = call.headers.get("Range");
    if (range.empty() || !knowsRanges) return Reply{.body = file};
    const auto start = std::stoul(range.substr(range.find('=') + 1));  // up to the end
    if (start >= file.size()) return Reply{.status = 416};
    return Reply{
        .status = 206,
        .headers = {fill("Content-Range: bytes $-$/$", start, file.size() - 1, file.size())},
        .body = file.substr(start)};
  });
}

}  // namespace server
