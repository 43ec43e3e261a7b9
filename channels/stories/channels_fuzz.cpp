// A whole core on a thread of this process. An input's first line says what the rest is: a push, or
// the service's answer to one of the requests below. Whatever it is, all that the screen is shown
// is JSON, and the core goes on to fetch a list and to take a post.
#include <sqlite3.h>

#include <condition_variable>
#include <cstdlib>
#include <thread>

#include "programs/cpp_host/host.h"
#include "programs/server/server.h"
#include "programs/server/services/channels/channels.h"
#include "runtime/log/log.h"
#include "testing/ready_home.h"
#include "testing/temp_dir.h"

namespace {

using server::fill;

struct Request {
  const char* call;
  const char* message;  // $ stands for the URI of a channel of the user's own
};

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

class Core {
 public:
  Core() {
    const auto home = folder_ / "home";
    std::filesystem::create_directory(home);
    ::setenv("LANG", "C", true);
    ::setenv("KMX_PLATFORM_CONFIG", (home / "platform.cfg").c_str(), true);
    // No URL of a picture leads away from this machine.
    for (const char* name : {"all_proxy", "http_proxy", "https_proxy"}) {
      ::setenv(name, server_.url("").c_str(), true);
    }
    ::setenv("no_proxy", "127.0.0.1", true);
    testing_support::ReadyHome().write(home);
    sqlite3_shutdown();  // the core sets it up anew
    server_.beForgetful();
    server_.enrol(user_, {});
    server_.use<server::Channels>()->add(user_.ecoId);
    server_.configure(home, user_,
                      {.core = {{"logThreshold", "0"},
                                {"channels.featured.minCacheTime", "0"},
                                {"channels.stats.minCacheTime", "0"},
                                {"channels.superChat.disableSuperChat", "false"}}});
    host_.emplace(
        programs::Host::Options{.home = home,
                                .device = {.app = "1.0.0.0", .oobeCountryCode = "CA"}},
        programs::Host::Listener{.message = [this](auto, const auto& json) { prv_show(json); }});
    prv_await(R"("displayName":"News")", [&] { thread_ = std::thread([this] { host_->run(); }); });
    prv_say(R"({"requestListAdd":{"type":"channelSearchQuery","elements":[
                  {"searchId":"search","query":"x"}]}})");
  }

  ~Core() {
    host_->stop();
    thread_.join();
  }

  void feed(const std::string& kind, const std::string& text) {
    if (const auto request = requests.find(kind); request != requests.end()) {
      const auto [call, message] = request->second;
      const bool isNew = kind == "comment" || kind == "creation";
      server_.script(call, server::jsonReply(text, isNew ? 201 : 200));
      prv_say(fill(message, "kmxpim://channel/ex/C1"));
    } else {
      prv_push(text);
    }
    // Many answers show nothing. Two later requests give them the time to be read.
    prv_fetchList(), prv_fetchList();
    const auto mark = prv_newMark();
    prv_await(mark + " post", [&] {
      prv_push(R"({"Channel":{"notificationType":"deleted","id":"C2"}})");
      prv_push(R"({"Channel":{"notificationType":"created","id":"C1","location":{}}})");
      prv_push(fill(R"({"Feed":{"channelId":"C1","id":"$","timePosted":1,"content":"$ post"}})",
                    mark, mark));
    });
    server_.behave();
  }

 private:
  void prv_say(const std::string& json) { host_->post(programs::Host::MessageType::Core, json); }
  void prv_push(const std::string& json) { server_.push(user_.pin, "CH_DATA", json); }

  std::string prv_newMark() { return "mark" + std::to_string(++marks_); }

  void prv_fetchList() {
    const auto mark = prv_newMark();
    prv_await(mark, [&] {
      prv_say(fill(R"({"requestSparseElements":{"type":"searchedChannelSubscriber",
                       "id":"kmxpim://channel/ex/C0","cookie":"$"}})",
                   mark));
    });
  }

  void prv_show(const std::string& json) noexcept {
    const server::Json parsed(json);
    const std::lock_guard lock(mutex_);
    if (json.find(awaited_) == json.npos) return;
    hasCome_ = true;
    shown_.notify_all();
  }

  // Does something, and waits until the screen is shown a message with that text.
  void prv_await(const std::string& text, const std::function<void()>& cause) {
    std::unique_lock lock(mutex_);
    awaited_ = text, hasCome_ = false;
    cause();
    if (!shown_.wait_for(lock, server::patience(), [this] { return hasCome_; })) std::abort();
  }

  const testing_support::TempDir folder_;
  const server::Account user_{"2a000001", 1001, "eco-a", "Ann"};
  server::Server server_{folder_.path()};
  std::optional<programs::Host> host_;
  std::thread thread_;
  std::mutex mutex_;
  std::condition_variable shown_;
  std::string awaited_;
  bool hasCome_ = false;
  unsigned marks_ = 0;
};

Core& core() {
  static Core core;
  return core;
}

}  // namespace

// The start doesn't count towards the first input's time.
extern "C" int LLVMFuzzerInitialize(int*, char***) {
  yul::log::setThreshold(0);
  core();
  return 0;
}

extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* bytes, std::size_t size) {
  const std::string input(bytes, bytes + size);
  const auto end = input.find('\n');
  core().feed(input.substr(0, end), input.substr(end + 1));
  return 0;
}
