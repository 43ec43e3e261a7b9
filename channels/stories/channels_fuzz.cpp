// A whole core on a thread of this process. An input's first line says what the rest is: a push, or
// the service's answer to one of the requests below. Whatever it is, all that the screen is shown
// is JSON, and the core goes on to fetch a list and to take a post.
#include "programs/server/services/channels/channels.h"
#include "runtime/log/log.h"
#include "testing/inner_core.h"

namespace {

using server::fill;

struct Request {
  const char* call;
  const char* message;  // $ stands for the URI of a channel of the user's own
};

// Each message has one $, so a single fill serves them all. Where the request needs no channel of
// the user's, the URI goes into a cookie or a display name instead. The subscription is to C2,
// because C1 is the user's own.
const std::map<std::string, Request> requests = {
    {"subscription", {"PUT */C2/subscriptions/*", R"({"channelSubscribe":{
        "channelUri":"kmxpim://channel/ex/C2","reason":"search","cookie":"$"}})"}},
    {"channel", {"PUT */channels/C1", R"({"requestListChange":{"type":"channel","elements":[
        {"uri":"$","description":"x"}]}})"}},
    {"statistics", {"GET */channels/C1", R"({"requestListElements":{"type":"channelStats",
        "elements":[{"id":{"channelUri":"$","timeRange":"LastWeek"}}]}})"}},
    {"search", {"GET /kmxchannels/channels", R"({"requestSparseElements":{
        "type":"searchedChannel","id":"search","cookie":"$"}})"}},
    {"subscribers", {"GET */subscribers", R"({"requestSparseElements":{
        "type":"searchedChannelSubscriber","id":"$"}})"}},
    {"featured", {"GET */featuredChannels/*", R"({"refreshFeatured":{"cookie":"$"}})"}},
    {"owner", {"PUT */channelOwners/asserted", R"({"requestListChange":{"type":"global",
        "cookie":"$","elements":[{"name":"channelOwnerProfile","value":{}}]}})"}},
    {"posts", {"GET */C1/feeds", R"({"requestSparseElements":{"type":"channelPost","id":"$"}})"}},
    {"post", {"GET */feeds/far/", R"({"requestListElements":{"type":"post","elements":[
        {"channelUri":"$","id":"000000000000001 far"}]}})"}},
    {"comments", {"GET */comments", R"({"requestSparseElements":{
        "type":"channelPostComment","id":"$ p1"}})"}},
    {"comment", {"POST */comments", R"({"postChannelComment":{
        "channelUri":"$","postId":"000000000000001 p1","content":"x"}})"}},
    {"flaggedPosts", {"GET */flaggedFeeds", R"({"requestListAll":{
        "type":"flaggedChannelPost","id":"$"}})"}},
    {"flaggedComments", {"GET */flaggedComments", R"({"requestListAll":{
        "type":"flaggedChannelPostComment","id":"$"}})"}},
    {"creation", {"POST /kmxchannels/channels/", R"({"channelCreate":{"displayName":"$",
        "chatEnabled":true,"commentsEnabled":true,"showMap":false,"searchable":true,
        "isPrivate":false,"categoryId":"1","location":{"country":"CA"}}})"}},
    {"upload", {"POST /channelfiles/*", R"({"requestListChange":{"type":"channel","elements":[
        {"uri":"$","imagePath":"/etc/os-release"}]}})"}},
    {"counts", {"POST /tags/tag/count", R"({"channelRefreshStatsForPosts":{"ids":[
        {"channelUri":"$","postId":"000000000000001 p1"}]}})"}},
    {"hype", {"PUT /tags/*", R"({"channelMarkPostAsHyped":{
        "channelUri":"$","postId":"000000000000001 p1","hype":true}})"}}};

class Core : public testing_support::InnerCore {
 public:
  // One core takes all the inputs. With a minimum cache time of zero, featured channels and
  // statistics are meant to be asked for again each time, so that a scripted answer gets read.
  Core()
      : InnerCore({{"channels.featured.minCacheTime", "0"},
                   {"channels.stats.minCacheTime", "0"},
                   {"channels.superChat.disableSuperChat", "false"}}) {
    server.use<server::Channels>()->add(user.ecoId);
    // The channel is added before the start, and becomes C1. Its name on the screen shows that the
    // core has loaded it.
    await(R"("displayName":"News")", [this] { start(); });
    // This gives the id "search" a query, which the search request above refers to.
    say(R"({"requestListAdd":{"type":"channelSearchQuery","elements":[
              {"searchId":"search","query":"x"}]}})");
  }

  void feed(const std::string& kind, const std::string& text) {
    if (const auto request = requests.find(kind); request != requests.end()) {
      const auto [call, message] = request->second;
      // These two make something new and are answered with 201. The other kinds get 200, even
      // those that are sent with POST.
      const bool isNew = kind == "comment" || kind == "creation";
      // The answer must be in place before the message that sets off the request.
      server.script(call, server::jsonReply(text, isNew ? 201 : 200));
      say(fill(message, "kmxpim://channel/ex/C1"));
    } else {
      prv_push(text);
    }
    // Many answers show nothing. Two later requests give them the time to be read.
    prv_fetchList(), prv_fetchList();
    // The first input uses mark1 and mark2 for the lists and mark3 here. The wait is for "mark3
    // post", which is the post's content and not merely its id.
    const auto mark = prv_newMark();
    await(mark + " post", [&] {
      // The input may have subscribed to C2 or removed C1. These pushes undo both, so that the
      // post has a channel to arrive in and the next input finds much the same state.
      prv_push(R"({"Channel":{"notificationType":"deleted","id":"C2"}})");
      prv_push(R"({"Channel":{"notificationType":"created","id":"C1","location":{}}})");
      prv_push(fill(R"({"Feed":{"channelId":"C1","id":"$","timePosted":1,"content":"$ post"}})",
                    mark, mark));
    });
    // A script whose request never came would otherwise be left to answer a later input.
    server.behave();
  }

 private:
  void prv_push(const std::string& json) { server.push(user.pin, "CH_DATA", json); }

  std::string prv_newMark() { return "mark" + std::to_string(++marks_); }

  void prv_fetchList() {
    // The mark is the request's cookie, so the answer to an earlier list can't end this wait.
    const auto mark = prv_newMark();
    await(mark, [&] {
      say(fill(R"({"requestSparseElements":{"type":"searchedChannelSubscriber",
                       "id":"kmxpim://channel/ex/C0","cookie":"$"}})",
               mark));
    });
  }

  unsigned marks_ = 0;
};

Core& core() {
  // Built at the first call and kept until the program ends, so what one input leaves in the core
  // is still there for the next.
  static Core core;
  return core;
}

}  // namespace

// The start doesn't count towards the first input's time.
extern "C" int LLVMFuzzerInitialize(int*, char***) {
  // Set before the core is made, so that it holds for the start as well.
  yul::log::setThreshold(0);
  core();
  return 0;
}

extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* bytes, std::size_t size) {
  const std::string input(bytes, bytes + size);
  // "channel\n{}" gives the kind "channel" and the text "{}". Without a line break, end is npos
  // and end + 1 wraps round to 0, so both parts are the whole input; unless that happens to be the
  // name of a request, it is pushed as it is.
  const auto end = input.find('\n');
  core().feed(input.substr(0, end), input.substr(end + 1));
  return 0;
}
