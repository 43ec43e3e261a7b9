#include <algorithm>

#include "programs/server/server.h"
#include "programs/server/services/channels/channels.h"
#include "programs/server/services/channels/tags.h"

namespace server {
namespace {

using Item = Channels::Item;

// The items between "from" and "to", up to "limit", and with "reverse" the newest first. The
// function gives the text of each, or none for one that isn't wanted.
Reply pageOf(const Call& call, const std::list<Item>& items,
             const std::function<std::string(const Item&)>& write) {
  const auto number = [&](const char* key, std::int64_t otherwise) {
    return call.query.contains(key) ? std::stoll(call.query.at(key)) : otherwise;
  };
  std::vector<std::string> page;
  for (const auto& item : items) {
    if (item.timePosted >= number("from", 0) && item.timePosted <= number("to", item.timePosted)) {
      page.push_back(write(item));
    }
  }
  std::erase(page, "");
  if (call.query.contains("reverse")) std::ranges::reverse(page);
  page.resize(std::min<std::size_t>(page.size(), number("limit", 30)));
  return jsonReply(arrayOf(page).json);
}

std::string tagIdOf(const Channels::Channel& channel, const Item& post) {
  return channel.id + '_' + post.id;
}

}  // namespace

void Channels::prv_routePosts() {
  const std::string post = "/feeds/*/", comment = post + "comments/*";
  prv_route("GET", "/feeds", &Channels::prv_getPosts);
  prv_route("POST", "/feeds/", &Channels::prv_addPost);
  prv_route("GET", post, &Channels::prv_getPosts);
  prv_route("PUT", post, &Channels::prv_changePost);
  prv_route("PUT", post + "deleted", &Channels::prv_removePost);

  for (const auto& path : {post + "comments", comment, comment + "/childComments"}) {
    prv_route("GET", path, &Channels::prv_getComments);
  }
  prv_route("GET", "channels/*/comments/*",
            [this](const Call& call) { return prv_findComment(call); });
  prv_route("POST", post + "comments", &Channels::prv_addComment);
  prv_route("PUT", comment, &Channels::prv_leaveThread);
  prv_route("PUT", comment + "/hidden", &Channels::prv_removeComment);

  for (const auto& path : {std::string("/"), post, comment + '/'}) {
    prv_route("PUT", path + "flagged", &Channels::prv_flag);
  }
  prv_route("PUT", post + "flagIgnoredByOwner", &Channels::prv_ignoreFlags);
  prv_route("PUT", comment + "/flagIgnoredByOwner", &Channels::prv_ignoreFlags);
  prv_route("GET", "/flaggedFeeds", &Channels::prv_flagged);
  prv_route("GET", "/flaggedComments", &Channels::prv_flagged);
  prv_route("PUT", "/blockedSubscribers", &Channels::prv_block);
}

// Posts.

std::string Channels::addPost(const std::string& channelId, std::string_view members) {
  auto& channel = channels.at(channelId);
  Item post{'p' + std::to_string(++postCount_), channel.owner, prv_now(), {}};
  post.members.merge(members).merge(
      fill(R"({"channelId":"$","id":"$","timePosted":$,"timeUpdated":$})", channelId, post.id,
           post.timePosted, post.timePosted));
  return channel.posts.emplace_back(post).id;
}

std::string Channels::prv_postFor(const std::string& user, const Channel& channel,
                                  const Item& post) {
  const auto& hypes = tags_.of("HYPE", tagIdOf(channel, post));
  const auto& reads = tags_.of("READ", tagIdOf(channel, post));
  return Members(post.members)
      .merge(fill(R"({"likeCount":$,"liked":$,"readCount":$,"read":$,"commentCount":$,
                      "flagCount":$,"flagged":$})",
                  hypes.size(), hypes.contains(user), reads.size(), reads.contains(user),
                  post.comments.size(), post.flaggers.size(), post.flaggers.contains(user)))
      .json();
}

Reply Channels::prv_getPosts(const Subject& subject) {
  const auto write = [&](const Item& post) {
    return prv_postFor(subject.call.ecoId, subject.channel, post);
  };
  return subject.post ? jsonReply(write(*subject.post))
                      : pageOf(subject.call, subject.channel.posts, write);
}

Reply Channels::prv_addPost(const Subject& subject) {
  subject.requireOwner();
  addPost(subject.channel.id, subject.call.body);
  const auto post = subject.channel.posts.back().members.json();
  prv_pushToSubscribers(subject.channel, "Feed", post);
  return jsonReply(post, 201);
}

Reply Channels::prv_changePost(const Subject& subject) {
  subject.requireOwner();
  auto& members = subject.post->members;
  members.merge(subject.call.body)["timeUpdated"] = std::to_string(prv_now());
  prv_pushToSubscribers(subject.channel, "Feed", members.json());
  return jsonReply(members.json());
}

Reply Channels::prv_removePost(const Subject& subject) {
  subject.requireOwner();
  prv_pushToSubscribers(subject.channel, "Feed",
                        subject.post->members.merge(R"({"deleted":true})").json());
  subject.channel.posts.remove_if([&](const Item& post) { return &post == subject.post; });
  return {};
}

// Comments.

std::string Channels::prv_commentOf(const Channel& channel, const Item& comment) {
  return Members(comment.members)
      .merge(fill(R"({"flagCount":$,"commenterBlocked":$})", comment.flaggers.size(),
                  channel.blocked.contains(comment.author)))
      .json();
}

std::string Channels::prv_withPost(const Subject& subject, const Item& post, const Item& comment) {
  return fill(R"({"associatedFeed":$,"comment":$})",
              Raw{prv_postFor(subject.call.ecoId, subject.channel, post)},
              Raw{prv_commentOf(subject.channel, comment)});
}

Reply Channels::prv_getComments(const Subject& subject) {
  const auto& call = subject.call;
  if (subject.comment && !call.path.ends_with("/childComments")) {
    return jsonReply(prv_commentOf(subject.channel, *subject.comment));
  }
  return pageOf(call, subject.post->comments, [&](const Item& comment) {
    const bool isWanted = call.query.contains("includeChildComments") ||
                          comment.parentId == (subject.comment ? subject.comment->id : "");
    return isWanted ? prv_commentOf(subject.channel, comment) : "";
  });
}

Reply Channels::prv_findComment(const Call& call) {
  if (!channels.contains(call.parts[0])) throw Refusal{404, 1001};
  const Subject subject{call, channels.at(call.parts[0]), nullptr, nullptr};
  for (const auto& post : subject.channel.posts) {
    const auto comment = std::ranges::find(post.comments, call.parts[1], &Item::id);
    if (comment != post.comments.end()) return jsonReply(prv_withPost(subject, post, *comment));
  }
  throw Refusal{404, 1601};
}

Reply Channels::prv_addComment(const Subject& subject) {
  const auto& [call, channel, post, none] = subject;
  if (channel.blocked.contains(call.ecoId)) throw Refusal{403, 1502};
  if (channel.members("commentsEnabled") != "true") throw Refusal{403, 0};
  Item comment{'m' + std::to_string(++commentCount_), call.ecoId, prv_now(), {}};
  comment.followers = {call.ecoId};
  comment.members.merge(call.body).merge(fill(
      R"({"channelId":"$","feedId":"$","feedTimePosted":$,"id":"$","timePosted":$,"byOwner":$})",
      channel.id, post->id, post->timePosted, comment.id, comment.timePosted,
      call.ecoId == channel.owner));
  std::set<std::string> concerned = {channel.owner};
  if (comment.members.contains("parentId")) {
    comment.parentId = comment.members("parentId");
    const auto parent = std::ranges::find(post->comments, comment.parentId, &Item::id);
    if (parent == post->comments.end()) throw Refusal{403, 0};
    comment.members["parentTimePosted"] = std::to_string(parent->timePosted);
    parent->followers.insert(call.ecoId);
    concerned = parent->followers;
  }
  post->comments.push_back(comment);
  tags_.of("COMMENT", tagIdOf(channel, *post)).insert(comment.id);
  for (const auto& user : concerned) push(user, "Comment", comment.members.json());
  return jsonReply(comment.members.json(), 201);
}

Reply Channels::prv_leaveThread(const Subject& subject) {
  subject.comment->followers.erase(subject.call.ecoId);
  return {};
}

Reply Channels::prv_removeComment(const Subject& subject) {
  if (subject.comment->author != subject.call.ecoId) subject.requireOwner();
  auto& counted = tags_.of("COMMENT", tagIdOf(subject.channel, *subject.post));
  subject.post->comments.remove_if([&, id = subject.comment->id](const Item& comment) {
    return (comment.id == id || comment.parentId == id) && counted.erase(comment.id);
  });
  return {};
}

// Flags and blocks.

Reply Channels::prv_flag(const Subject& subject) {
  const auto& [call, channel, post, comment] = subject;
  if (channel.blocked.contains(call.ecoId)) throw Refusal{403, 1502};
  if (!post) return {};
  auto& flaggers = (comment ? comment : post)->flaggers;
  call.body == "true" ? void(flaggers.insert(call.ecoId)) : void(flaggers.erase(call.ecoId));
  push(channel.owner, comment ? "ReportedComment" : "ReportedFeed",
       comment ? prv_commentOf(channel, *comment) : prv_postFor(channel.owner, channel, *post));
  return {};
}

Reply Channels::prv_ignoreFlags(const Subject& subject) {
  subject.requireOwner();
  (subject.comment ? subject.comment : subject.post)->flaggers.clear();
  return {};
}

Reply Channels::prv_flagged(const Subject& subject) {
  subject.requireOwner();
  std::vector<std::string> posts, comments;
  for (const auto& post : subject.channel.posts) {
    if (!post.flaggers.empty())
      posts.push_back(prv_postFor(subject.call.ecoId, subject.channel, post));
    for (const auto& comment : post.comments) {
      if (!comment.flaggers.empty()) comments.push_back(prv_withPost(subject, post, comment));
    }
  }
  return jsonReply(arrayOf(subject.call.path.ends_with("Feeds") ? posts : comments).json);
}

Reply Channels::prv_block(const Subject& subject) {
  subject.requireOwner();
  auto& blocked = subject.channel.blocked;
  for (const auto& post : subject.channel.posts) {
    const auto comment =
        std::ranges::find(post.comments, subject.call.query.at("commentId"), &Item::id);
    if (comment == post.comments.end()) continue;
    subject.call.query.at("block") == "true" ? void(blocked.insert(comment->author))
                                             : void(blocked.erase(comment->author));
    return {};
  }
  throw Refusal{404, 1601};
}

}  // namespace server
