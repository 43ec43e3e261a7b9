#include "programs/server/services/goods.h"

#include "programs/server/server.h"
#include "runtime/text/uri.h"

namespace server {

Goods::Goods(Server& server) : Service(server) {
  server.route("GET /goods/stickerpacks/*", [this](auto& call) { return prv_pack(call.parts[0]); });
  server.route("GET /goods/virtualgoods/*", [this](auto& call) { return prv_app(call.parts[0]); });
  server.route("GET /goods/pictures/*", [](auto& call) { return Reply{.body = call.parts[0]}; });
  server.route("GET /goods/virtualgoods",
               [this](auto& call) { return prv_document(call, "X-KMX-Goods-CntNewTs"); });
  server.route("GET /goods/attachment",
               [this](auto& call) { return prv_document(call, "X-KMX-Goods-CntUpTs"); });
  server.route("GET /goods/contentChange", [this](auto& call) { return prv_changes(call); });
}

Reply Goods::prv_pack(const std::string& id) const {
  const auto pack = packs.find(id);
  if (pack == packs.end()) return {.status = 404};
  std::vector<std::string> stickers;
  for (const std::string& sticker : pack->second) {
    stickers.push_back(
        fill(R"({"id":"$","name":"$","hidden":false,"iconUrl":"$","thumbnailUrl":"$","images":[]})",
             sticker, sticker, prv_picture("icon of " + sticker),
             prv_picture("thumbnail of " + sticker)));
  }
  return jsonReply(
      fill(R"({"id":"$","language":"en","resolution":"any","name":"$","iconUrl":"$","stickers":$})",
           id, id, prv_picture("icon of " + id), arrayOf(stickers)));
}

Reply Goods::prv_app(const std::string& id) const {
  const auto app = apps.find(id);
  if (app == apps.end()) return {.status = 404};
  return jsonReply(fill(R"({"id":"$","name":"$","description":"","installationUrl":"install:$",
                            "invocationUrl":"invoke:$","iconUrl":"$"})",
                        id, app->second, id, id, prv_picture("icon of " + id)));
}

Reply Goods::prv_document(const Call& call, const std::string& timestampHeader) const {
  const std::string stamp = std::to_string(edition), tag = '"' + stamp + '"';
  Reply reply{.headers = {"Cache-Control: public, max-age=3600", "ETag: " + tag,
                          timestampHeader + ": " + stamp}};
  if (call.headers.get("If-None-Match") == tag) {
    reply.status = 304;
  } else {
    reply.body = fill(R"({"edition":$})", edition);
  }
  return reply;
}

Reply Goods::prv_changes(const Call& call) const {
  std::vector<std::string> documents;
  for (const char* const id : {"shop", "attachmentMenu"}) {
    const bool isOld = call.query.contains(id) && call.query.at(id) != std::to_string(edition);
    documents.push_back(fill(R"({"id":"$","newContent":$,"changedContent":false})", id, isOld));
  }
  return jsonReply(fill(R"({"contentChange":$})", arrayOf(documents)));
}

std::string Goods::prv_picture(const std::string& name) const {
  return server_.url("/goods/pictures/" + yul::string::uri::encode(name));
}

}  // namespace server
