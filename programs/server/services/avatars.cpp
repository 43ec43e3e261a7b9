/*
 * Keeps avatar pictures in memory by registration id and tells contacts about changes. A client
 * asks for the service properties, uploads to the URL it finds there, and then reports the change
 * through the avatarinfo route, which sends the notices. Storing and notifying are separate: a PUT
 * or DELETE under /avatars touches only the picture, and the profile routes touch only the
 * notices.
 */
#include "programs/server/services/avatars.h"

#include "programs/server/server.h"
#include "protocol/contacts/notifications.h"
#include "protocol/packet.h"

namespace server {

Avatars::Avatars(Server& server) : Service(server) {
  server.route("GET /profile/user/profiles/*/avatar/serviceproperties", [this](const Call& call) {
    return jsonReply(fill(R"({"serviceEnabled":true,"operations":[
        {"type":"add","url":"$","httpmethod":"PUT","headers":{"X-Avatar-Ticket":"add"}},
        {"type":"delete","httpmethod":"DELETE","headers":{"X-Avatar-Ticket":"delete"}}]})",
                          prv_urlOf(call.parts[0])));
  });
  server.route("PUT /profile/user/profiles/*/avatarinfo", [this](const Call& call) {
    prv_notify(Json(call.body)["avatarNotifyData"], true);
    return jsonReply(fill(R"({"deleteUrl":"$"})", prv_urlOf(call.parts[0])));
  });
  server.route("DELETE /profile/user/profiles/*/avatar", [this](const Call& call) {
    prv_notify(Json(call.body), false);
    return Reply{.status = 204};
  });
  server.route("GET /profile/user/profiles/*/avatar", [this](const Call& call) {
    const auto found = pictures.find(call.parts[0]);
    // Having no avatar is a normal answer here, hence 204; the picture's own URL gives 404.
    if (found == pictures.end()) return Reply{.status = 204};
    return jsonReply(
        fill(R"([{"imageSize":$,"url":"$"}])", found->second.size(), prv_urlOf(found->first)));
  });

  server.route("PUT /avatars/*", [this](const Call& call) {
    pictures[call.parts[0]] = call.body;
    return jsonReply("{}");
  });
  server.route("GET /avatars/*", [this](const Call& call) {
    const auto found = pictures.find(call.parts[0]);
    if (found == pictures.end()) return Reply{.status = 404};
    return Reply{.headers = {"Content-Type: image/jpeg"}, .body = found->second};
  });
  server.route("DELETE /avatars/*", [this](const Call& call) {
    pictures.erase(call.parts[0]);
    return Reply{};
  });
}

std::string Avatars::prv_urlOf(const std::string& registrationId) const {
  return server_.url("/avatars/" + registrationId);
}

// In the user's name.
void Avatars::prv_notify(const Json& notice, bool hasAvatar) {
  using namespace yul::yul_im;
  // The arguments go by position: apart from the type, only the display image flag is set, and it
  // alone tells a new avatar from a removed one.
  const NotificationDataBlob blob(NotificationDataBlob::Type::Avatar, {}, {}, {}, {}, {},
                                  hasAvatar ? DisplayImageFlag::Avatar : DisplayImageFlag::None, {},
                                  {}, {}, {}, {}, {}, {}, {}, {}, {}, {}, {}, {});
  std::string packet;
  // Serialized once, since all recipients get the same bytes.
  Serializer([](auto&) {}).serialize(blob, packet, {});
  for (const char* const list : {"legacyPinList", "cloudSupportedDestPinList"}) {
    // Either list may be missing from a notice. A PIN that stands in both gets two messages.
    if (!notice.has(list)) continue;
    for (const Json& pin : notice[list].items()) {
      // The id is raised before use, so the first is 0x7a000001 and no two messages from here
      // share one, whoever the recipient is.
      server_.deliver(pin, {.from = notice["srcPin"],
                            .id = ++lastPacketId_,
                            .contentType = "YUL_IM",
                            .data = packet});
    }
  }
}

}  // namespace server
