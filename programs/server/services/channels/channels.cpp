#include "programs/server/services/channels/channels.h"

#include <algorithm>

#include "programs/server/server.h"
#include "programs/server/services/channels/tags.h"
#include "programs/server/services/messaging/messaging.h"
#include "protocol/chats/channel_messages.h"
#include "protocol/packet.h"

namespace server {
namespace {

// A part of a search's results, as "start" and "limit" ask.
Reply pageOf(const Call& call, const char* name, const std::vector<std::string>& results) {
  const auto start = std::min<std::size_t>(std::stoul(call.query.at("start")), results.size());
  const auto end =
      std::min<std::size_t>(start + std::stoul(call.query.at("limit")), results.size());
  return jsonReply(fill(R"({"start":$,"numberFound":$,"$":$})", start, results.size(), name,
                        arrayOf({results.begin() + start, results.begin() + end})));
}

}  // namespace

Channels::Members& Channels::Members::merge(std::string_view object) {
  for (const auto& [key, value] : yul::json::parser::Object(object)) {
    value.write((*this)[std::string(key)].erase());
  }
  return *this;
}

std::string Channels::Members::json() const {
  std::string text;
  for (const auto& [key, value] : *this) text += fill(R"(,"$":$)", key, Raw{value});
  return '{' + text.erase(0, 1) + '}';
}

void Channels::Subject::requireOwner() const {
  if (call.ecoId != channel.owner) throw Refusal{403, 0};
}

Channels::Channels(Server& server, Tags& tags) : Service(server), tags_(tags) {
  server.demandLogin("* /kmxchannels/*", "Device-Marlow");
  prv_routeDirectory();
  prv_routePosts();
}

void Channels::prv_route(const char* method, const std::string& path,
                         std::function<Reply(const Call&)> handler) {
  server_.route(method + (" /kmxchannels/" + path), [handler](const Call& call) {
    try {
      return handler(call);
    } catch (const Refusal& refusal) {
      return jsonReply(fill(R"({"code":$})", refusal.code), refusal.status);
    }
  });
}

void Channels::prv_route(const char* method, const std::string& path, Handler handler) {
  prv_route(method, "channels/*" + path, [this, handler](const Call& call) {
    const auto channel = channels.find(call.parts[0]);
    if (channel == channels.end()) throw Refusal{404, 1001};
    const auto find = [&](std::list<Item>& items, std::size_t part, int code) -> Item* {
      const auto item = std::ranges::find(items, call.parts[part], &Item::id);
      return item == items.end() ? throw Refusal{404, code} : &*item;
    };
    auto* const post = call.parts.size() > 1 ? find(channel->second.posts, 1, 1401) : nullptr;
    auto* const comment = call.parts.size() > 2 ? find(post->comments, 2, 1601) : nullptr;
    return (this->*handler)({call, channel->second, post, comment});
  });
}

void Channels::prv_routeDirectory() {
  prv_route("GET", "channelCategories", [](const Call& call) {
    return jsonReply(fill(R"({"lastModifiedTime":1,"mainCategories":[
        {"id":1,"name":"News in $","secondaryCategories":[{"id":11,"name":"Weather"}]}]})",
                          call.query.at("locale")));
  });
  prv_route("GET", "featuredChannels/*", [this](const Call& call) { return prv_featured(call); });
  prv_route("GET", "channels", [this](const Call& call) { return prv_search(call); });

  prv_route("POST", "channelOwners", [this](const Call& call) {
    return jsonReply("{}", owners.try_emplace(call.ecoId).second ? 201 : 409);
  });
  for (const char* method : {"GET", "PUT"}) {
    prv_route(method, "channelOwners/asserted",
              [this](const Call& call) { return prv_owner(call); });
  }
  prv_route("POST", "channels/", [this](const Call& call) {
    if (!owners.contains(call.ecoId)) throw Refusal{404, 1006};
    return jsonReply(details(add(call.ecoId, call.body)), 201);
  });
  prv_route("GET", "", &Channels::prv_getChannel);
  prv_route("PUT", "", &Channels::prv_changeChannel);
  prv_route("DELETE", "", &Channels::prv_removeChannel);

  prv_route("GET", "subscribers/asserted/channels",
            [this](const Call& call) { return prv_subscriptions(call); });
  prv_route("PUT", "/subscriptions/asserted", &Channels::prv_subscribe);
  prv_route("DELETE", "/subscriptions/asserted", &Channels::prv_subscribe);
  prv_route("PUT", "/invite", &Channels::prv_invite);
  prv_route("GET", "/subscribers", &Channels::prv_subscribers);
}

std::int64_t Channels::prv_now() {
  using namespace std::chrono;
  const auto now = duration_cast<milliseconds>(system_clock::now().time_since_epoch()).count();
  return lastTime_ = std::max<std::int64_t>(now, lastTime_ + 1);
}

void Channels::push(const std::string& user, const char* name, const std::string& payload) {
  if (const auto* account = server_.findAccount(user)) {
    server_.push(account->pin, "CH_DATA", fill(R"({"$":$})", name, Raw{payload}));
  }
}

void Channels::prv_pushToSubscribers(const Channel& channel, const char* name,
                                     const std::string& payload) {
  for (const auto& [user, isFavourite] : channel.subscribers) push(user, name, payload);
}

std::optional<Verdict> Channels::onPacket(const Packet& packet) {
  using namespace yul::yul_im;
  if (!carries(packet, Message::ChannelAddressRequest)) return std::nullopt;
  const Deserializer content(packet.data);
  const auto* pos = content.begin;
  const auto id = ChannelAddressRequest(pos, content.end).externalChannelId;
  const auto* owner = channels.contains(id) ? server_.findAccount(channels.at(id).owner) : nullptr;
  using Result = ChannelAddressUpdate::ResultCode;
  server_.use<Messaging>()->send(packet.from,
                                 owner ? ChannelAddressUpdate(id, Result::Ok, owner->pin)
                                       : ChannelAddressUpdate(id, Result::NotAvailable, {}));
  return Verdict();
}

// Channels.

std::string Channels::add(const std::string& owner, std::string_view given) {
  Members members;
  members
      .merge(fill(R"({"id":"C$","displayName":"News","location":{},"chatEnabled":true,
      "commentsEnabled":true,"searchable":true,"private":false,"lastModifiedTime":$})",
                  ++channelCount_, prv_now()))
      .merge(given);
  const std::string id = members("id");
  channels.insert_or_assign(id, Channel{id, owner, members});
  owners[owner];
  return id;
}

void Channels::change(const std::string& channelId, std::string_view members) {
  channels.at(channelId).members.merge(members)["lastModifiedTime"] = std::to_string(prv_now());
}

std::string Channels::details(const std::string& channelId) {
  return channels.at(channelId).members.json();
}

Reply Channels::prv_getChannel(const Subject& subject) {
  const auto& [call, channel, post, comment] = subject;
  const auto readers = channel.subscribers.size();
  return jsonReply(
      Members(channel.members)
          .merge(fill(R"({"blocked":$,"subscriberCount":$,"visitCount":$,"postCount":$,
              "metrics":[{"name":"SUBSCRIBE_COUNT","values":[$]},
                         {"name":"JOIN_METHOD_COUNT","values":[{"name":"search","values":[$]}]}]})",
                      channel.blocked.contains(call.ecoId), readers,
                      tags_.of("VISIT", channel.id).size(), channel.posts.size(), readers, readers))
          .json());
}

Reply Channels::prv_changeChannel(const Subject& subject) {
  subject.requireOwner();
  const auto& id = subject.channel.id;
  change(id, subject.call.body);
  prv_pushToSubscribers(subject.channel, "Channel", details(id));
  return jsonReply(details(id));
}

Reply Channels::prv_removeChannel(const Subject& subject) {
  subject.requireOwner();
  const auto id = subject.channel.id;
  prv_pushToSubscribers(subject.channel, "Channel",
                        fill(R"({"notificationType":"deleted","id":"$"})", id));
  channels.erase(id);
  std::erase(featured, id);
  return {};
}

Reply Channels::prv_search(const Call& call) {
  std::vector<std::string> found;
  for (const auto& [id, channel] : channels) {
    if (channel.members("searchable") == "true" &&
        channel.members("displayName").str().find(call.query.at("q")) != std::string::npos) {
      found.push_back(details(id));
    }
  }
  return pageOf(call, "channels", found);
}

Reply Channels::prv_featured(const Call& call) {
  std::vector<std::string> list;
  for (const auto& id : featured) {
    const auto& channel = channels.at(id);
    auto members = channel.members;
    if (!channel.posts.empty()) {
      members["latestFeed"] = prv_postFor(call.ecoId, channel, channel.posts.back());
    }
    list.push_back(members.json());
  }
  return jsonReply(arrayOf(list).json);
}

// Owners and subscribers.

Reply Channels::prv_owner(const Call& call) {
  if (!owners.contains(call.ecoId)) throw Refusal{404, 1006};
  if (call.method == "PUT") owners[call.ecoId].merge(call.body);
  std::vector<std::string> ids;
  for (const auto& [id, channel] : channels) {
    if (channel.owner == call.ecoId) ids.push_back(fill(R"("$")", id));
  }
  auto profile = owners[call.ecoId];
  profile["channels"] = arrayOf(ids).json;
  return jsonReply(profile.json());
}

Reply Channels::prv_subscriptions(const Call& call) {
  std::vector<std::string> entries;
  for (const auto& [id, channel] : channels) {
    if (!channel.subscribers.contains(call.ecoId)) continue;
    entries.push_back(fill(R"({"channelId":"$","favourite":$,"lastModifiedTime":$})", id,
                           channel.subscribers.at(call.ecoId),
                           channel.members("lastModifiedTime")));
  }
  return jsonReply(fill(R"({"channels":$})", arrayOf(entries)));
}

Reply Channels::prv_subscribe(const Subject& subject) {
  const auto& [call, channel, post, comment] = subject;
  if (call.method == "DELETE") return channel.subscribers.erase(call.ecoId), Reply();
  const auto* account = server_.findAccount(call.ecoId);
  if (channel.members("private") == "true" &&
      !(account && channel.invited.contains(account->registrationId))) {
    throw Refusal{403, 0};
  }
  const bool isFavourite = Json(call.body).matches(R"({"favourite":true})");
  channel.subscribers[call.ecoId] = isFavourite;
  return jsonReply(fill(R"({"channel":$,"favourite":$})", Raw{details(channel.id)}, isFavourite));
}

Reply Channels::prv_invite(const Subject& subject) {
  for (const Json& id : Json(subject.call.body).items())
    subject.channel.invited.insert(id.number());
  return {};
}

Reply Channels::prv_subscribers(const Subject& subject) {
  subject.requireOwner();
  std::vector<std::string> found;
  for (const auto& [user, isFavourite] : subject.channel.subscribers) {
    if (const auto* account = server_.findAccount(user)) {
      found.push_back(fill(R"({"regId":$,"displayName":"$","avatars":[]})", account->registrationId,
                           account->displayName));
    }
  }
  return pageOf(subject.call, "subscribers", found);
}

}  // namespace server
