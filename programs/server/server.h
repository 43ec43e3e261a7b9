#pragma once

#include <condition_variable>
#include <deque>
#include <filesystem>
#include <limits>
#include <list>
#include <mutex>
#include <set>
#include <stdexcept>

#include "programs/server/json.h"
#include "programs/server/service.h"

namespace server {

inline constexpr char identityKey[] = "development";  // signs the tokens of all devices

// The lines key=value of a home's configuration files.
struct Settings {
  using File = std::map<std::string, std::string>;
  File core = {}, groups = {}, ads = {}, platform = {};
};

// All that a phone talks to, on this machine: the relay, and the services of services.cpp behind it
// and on the loopback. Scaffolding for tests and for trying things out; no part of the library.
// It runs on threads of its own, and any thread may call it.
class Server {
 public:
  // Its socket and the relay's journal lie in the directory. It keeps what it was sent unless it is
  // told to be forgetful.
  explicit Server(const std::filesystem::path& directory);
  ~Server();

  // Writes the settings that lead a core in that home here; the caller's own hold over them.
  void configure(const std::filesystem::path& home, const Account& account,
                 const Settings& own = {}) const;
  std::string url(const std::string& path) const;
  std::string secureUrl(const std::string& path);  // the same routes, over TLS
  std::string socket() const { return directory_ / "relay"; }

  // For services.

  using Handler = std::function<Reply(const Call&)>;
  // In a route, * stands for a text without "/". What has no route is answered with 404.
  void route(std::string pattern, Handler handler);
  // Requests of this pattern must log in with HTTP Digest, as that user with their token's secret.
  void demandLogin(std::string pattern, std::string user);
  // Those of this one must name their user's token, which the core does only when it is asked.
  void demandToken(std::string pattern);
  void deliver(const std::string& pin, platform::relay::Message message);
  void push(const std::string& pin, const std::string& contentType, const std::string& json);
  void report(const std::string& pin, platform::relay::Report report);

  std::deque<Account> accounts;                         // under the lock
  Account* findAccount(const std::string& pinOrEcoId);  // null when there is none
  Account* findAccount(std::int64_t registrationId);
  void enrol(const Account& account, const std::vector<Account>& contacts);

  // For tests.

  // A service, and the lock while the result lives: server.use<Goods>()->addPack(…).
  template <class Kind>
  struct Locked {
    std::unique_lock<std::recursive_mutex> lock;
    Kind* service;
    Kind* operator->() const { return service; }
  };
  template <class Kind>
  Locked<Kind> use() {
    for (const auto& service : services_) {
      if (auto* found = dynamic_cast<Kind*>(service.get()))
        return {std::unique_lock(mutex_), found};
    }
    throw std::logic_error("no such service");
  }

  static constexpr int always = std::numeric_limits<int>::max();
  // Answers so many requests in place of their service, once they have logged in. The newest script
  // comes first.
  void script(std::string pattern, Reply reply, int times = 1);
  void script(std::string pattern, Handler handler, int times = 1);
  // Answers to these requests are made at once, and sent at release().
  void hold(std::string pattern);
  // Sees each answer before it is sent, and may spoil it. Empty ends that.
  using Spoiler = std::function<void(const Call&, Reply&)>;
  void spoil(Spoiler spoiler);
  // Sees each packet first. A verdict seals its fate, and no service sees it unless it is held
  // and released. Empty ends that.
  using Interceptor = std::function<std::optional<Verdict>(const Packet&)>;
  void intercept(Interceptor interceptor);
  void intercept(Verdict verdict, std::function<bool(const Packet&)> fits);
  // Sees each message that is given to deliver(); on true it isn't delivered.
  using Diverter = std::function<bool(const std::string& pin, const platform::relay::Message&)>;
  void divert(Diverter diverter);
  void release();  // the answers and packets that were held
  void behave();   // drops all scripts, the spoiler, the interceptor and the diverter, and releases

  void stopRelay();  // what it has taken stays in its journal
  void startRelay();
  void disconnect(const std::string& pin);  // the device will come back

  // What has come so far; requests that were only asked to log in don't count.
  std::vector<Call> calls(const std::string& pattern = "*") const;
  std::vector<Packet> packets() const;
  void forget();       // those
  void beForgetful();  // from now on
  // These wait for the nth that fits, and throw when it doesn't come.
  Call awaitCall(const std::string& pattern, std::size_t nth = 1);
  Packet awaitPacket(const std::function<bool(const Packet&)>& fits, std::size_t nth = 1);
  void awaitSettled(const std::string& pin);  // until it has dealt with all that deliver() gave it

 private:
  struct Route {
    std::string pattern;
    Handler handler;
    int times = always;
  };

  Reply prv_serve(const HttpServer::Request& request);
  Reply prv_answer(Call& call);
  Verdict prv_take(const Packet& packet);
  Verdict prv_offer(const Packet& packet);  // to the services
  template <class Item, class Fits>
  Item prv_await(const std::vector<Item>& items, Fits fits, std::size_t nth,
                 const std::string& what);

  const std::filesystem::path directory_;
  mutable std::recursive_mutex mutex_;
  std::condition_variable_any changed_;
  std::vector<Route> routes_;
  std::list<Route> scripts_;
  std::vector<std::pair<std::string, std::string>> logins_;  // patterns and users
  std::vector<std::string> tokenLogins_;                     // patterns
  std::vector<std::string> held_;                            // patterns
  std::vector<Packet> heldPackets_;
  unsigned releases_ = 0;
  Spoiler spoiler_;
  Interceptor interceptor_;
  Diverter diverter_;
  bool forgetful_ = false;
  std::vector<Call> calls_;
  std::vector<Packet> packets_;
  std::map<std::string, std::set<std::uint32_t>> unsettled_;  // ids of messages, by PIN
  std::uint32_t lastPushId_ = 0;
  std::string url_;  // requests may be under way when http_ goes
  std::unique_ptr<HttpServer> http_, https_;
  std::vector<std::unique_ptr<Service>> services_;
  std::unique_ptr<platform::relay::Relay> relay_;
};

// How long anybody waits for what has to happen, even on a machine that is very busy. The
// environment variable KMX_PATIENCE gives other seconds.
std::chrono::seconds patience();

}  // namespace server
