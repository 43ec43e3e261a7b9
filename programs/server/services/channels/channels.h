#pragma once

#include <list>
#include <set>

#include "programs/server/json.h"
#include "programs/server/service.h"

namespace server {

class Tags;

// The channels service: channels with their owners and subscribers (channels.cpp), and their posts,
// comments and flags (channel_posts.cpp). It pushes what happens to those whom it concerns. Users
// go by their eco ids.
class Channels : public Service {
 public:
  // A JSON object that can be changed.
  struct Members : std::map<std::string, std::string> {
    Members& merge(std::string_view object);
    std::string json() const;
    Json operator()(const std::string& key) const { return Json(at(key)); }
  };
  struct Item {  // a post or a comment
    std::string id, author;
    std::int64_t timePosted;
    Members members;
    std::string parentId = {};  // of a reply
    std::set<std::string> flaggers = {};
    std::set<std::string> followers = {};  // of its replies
    std::list<Item> comments = {};         // of a post, replies too
  };
  struct Channel {
    std::string id, owner;
    Members members;
    std::map<std::string, bool> subscribers = {};  // and whether it is a favourite
    std::set<std::string> blocked = {};
    std::set<std::int64_t> invited = {};  // registration ids
    std::list<Item> posts = {};           // the oldest first
  };

  Channels(Server& server, Tags& tags);

  std::optional<Verdict> onPacket(const Packet& packet) override;  // asks for an owner's address

  // As if from another device, but without pushes. Ids are C1, C2 … unless the members have one,
  // and p1, p2 …; they are returned.
  std::string add(const std::string& owner, std::string_view members = "{}");
  std::string addPost(const std::string& channelId, std::string_view members);
  void change(const std::string& channelId, std::string_view members);
  std::string details(const std::string& channelId);  // as JSON
  void push(const std::string& user, const char* name, const std::string& payload);

  std::map<std::string, Channel> channels;
  std::map<std::string, Members> owners;  // their profiles
  std::vector<std::string> featured;      // channel ids

 private:
  // Ends a request with a status, and a code in the body.
  struct Refusal {
    int status, code;
  };
  // What a request's path names, and who asks.
  struct Subject {
    const Call& call;
    Channel& channel;
    Item *post, *comment;
    void requireOwner() const;
  };
  using Handler = Reply (Channels::*)(const Subject& subject);

  void prv_route(const char* method, const std::string& path,
                 std::function<Reply(const Call&)> handler);
  // The path follows that of a channel; its further * are a post and a comment.
  void prv_route(const char* method, const std::string& path, Handler handler);
  void prv_routeDirectory();
  void prv_routePosts();
  void prv_pushToSubscribers(const Channel& channel, const char* name, const std::string& payload);
  std::int64_t prv_now();  // milliseconds, never the same twice

  Reply prv_search(const Call& call);
  Reply prv_featured(const Call& call);
  Reply prv_owner(const Call& call);
  Reply prv_subscriptions(const Call& call);
  Reply prv_getChannel(const Subject& subject);
  Reply prv_changeChannel(const Subject& subject);
  Reply prv_removeChannel(const Subject& subject);
  Reply prv_subscribe(const Subject& subject);
  Reply prv_invite(const Subject& subject);
  Reply prv_subscribers(const Subject& subject);

  std::string prv_postFor(const std::string& user, const Channel& channel, const Item& post);
  std::string prv_commentOf(const Channel& channel, const Item& comment);
  std::string prv_withPost(const Subject& subject, const Item& post, const Item& comment);
  Reply prv_getPosts(const Subject& subject);
  Reply prv_addPost(const Subject& subject);
  Reply prv_changePost(const Subject& subject);
  Reply prv_removePost(const Subject& subject);
  Reply prv_getComments(const Subject& subject);
  Reply prv_findComment(const Call& call);
  Reply prv_addComment(const Subject& subject);
  Reply prv_leaveThread(const Subject& subject);
  Reply prv_removeComment(const Subject& subject);
  Reply prv_flag(const Subject& subject);
  Reply prv_ignoreFlags(const Subject& subject);
  Reply prv_flagged(const Subject& subject);
  Reply prv_block(const Subject& subject);

  Tags& tags_;
  unsigned channelCount_ = 0, postCount_ = 0, commentCount_ = 0;
  std::int64_t lastTime_ = 0;
};

}  // namespace server
