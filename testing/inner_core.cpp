/*
 * Runs a whole core in this process against a server of its own. The constructor lays out the
 * home, the accounts and the configuration before it makes the host, and start() runs that host on
 * a thread. What it shows comes to prv_show(), which wakes await() when the awaited text appears.
 */
#include "testing/inner_core.h"

#include <sqlite3.h>

#include <cstdlib>

namespace testing_support {

InnerCore::InnerCore(const server::Settings::File& settings,
                     const std::vector<ReadyHome::Contact>& contacts) {
  const auto home = folder_ / "home";
  std::filesystem::create_directory(home);
  ::setenv("LANG", "C", true);
  ::setenv("KMX_PLATFORM_CONFIG", (home / "platform.cfg").c_str(), true);
  // No URL leads away from this machine.
  for (const char* name : {"all_proxy", "http_proxy", "https_proxy"}) {
    ::setenv(name, server.url("").c_str(), true);
  }
  ::setenv("no_proxy", "127.0.0.1", true);
  ReadyHome{.contacts = contacts}.write(home);
  sqlite3_shutdown();  // the core sets it up anew
  server.beForgetful();
  std::vector<server::Account> others;
  for (const auto& [pin, id, name] : contacts) others.push_back({pin, id, "eco-" + pin, name});
  server.enrol(user, others);
  auto core = settings;
  core.emplace("logThreshold", "0");
  server.configure(home, user, {.core = core});
  host_.emplace(
      programs::Host::Options{.home = home, .device = {.app = "1.0.0.0", .oobeCountryCode = "CA"}},
      programs::Host::Listener{.message = [this](auto, const auto& json) { prv_show(json); }});
}

InnerCore::~InnerCore() {
  // Has to come before the join, which waits for run() to return. Without start() there is no
  // thread to join.
  host_->stop();
  if (thread_.joinable()) thread_.join();
}

void InnerCore::start() {
  thread_ = std::thread([this] { host_->run(); });
}

void InnerCore::say(const std::string& json) {
  host_->post(programs::Host::MessageType::Core, json);
}

void InnerCore::prv_show(const std::string& json) noexcept {
  // Each message is parsed, awaited or not; if that throws, noexcept ends the program.
  const server::Json parsed(json);
  const std::lock_guard lock(mutex_);
  if (json.find(awaited_) == json.npos) return;
  hasCome_ = true;
  shown_.notify_all();
}

void InnerCore::await(const std::string& text, const std::function<void()>& cause) {
  std::unique_lock lock(mutex_);
  awaited_ = text, hasCome_ = false;
  // Runs under the lock, so an answer on the host's thread can't slip by before the wait below
  // releases it. A cause that reaches prv_show() on this thread would deadlock.
  cause();
  if (!shown_.wait_for(lock, server::patience(), [this] { return hasCome_; })) std::abort();
}

}  // namespace testing_support
