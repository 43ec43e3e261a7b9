#include "platform/ids.h"

#include <openssl/crypto.h>

#include <condition_variable>
#include <deque>
#include <functional>
#include <iterator>
#include <mutex>
#include <string>
#include <thread>

#include "platform/settings.h"
#include "platform/tokens.h"

namespace {

constexpr int lifetime = 3600;  // seconds

// The library's thread, with the answers that it still has to give.
class Worker {
 public:
  // libcrypto has to be there for as long as the thread.
  Worker() { OPENSSL_init_crypto(OPENSSL_INIT_LOAD_CONFIG, nullptr); }
  ~Worker() {
    post({});
    thread_.join();
  }

  unsigned nextId() {
    const std::lock_guard lock(mutex_);
    return ++lastId_;
  }

  void post(std::function<void()> answer) {
    const std::lock_guard lock(mutex_);
    answers_.push_back(std::move(answer));
    changed_.notify_one();
  }

 private:
  void run() {
    while (const auto answer = next()) answer();
  }
  std::function<void()> next() {
    std::unique_lock lock(mutex_);
    changed_.wait(lock, [this] { return !answers_.empty(); });
    auto answer = std::move(answers_.front());
    answers_.pop_front();
    return answer;
  }

  std::mutex mutex_;
  std::condition_variable changed_;
  std::deque<std::function<void()>> answers_;  // an empty one ends the thread
  unsigned lastId_ = 0;
  std::thread thread_{[this] { run(); }};
};

}  // namespace

ids_result_t ids_get_token(ids_provider_t*, const char*, const char* scope, ids_token_cb onToken,
                           ids_failure_cb onFailure, void* user, unsigned* request_id) {
  static Worker worker;
  const unsigned id = *request_id = worker.nextId();
  worker.post([=, scope = std::string(scope)] {
    const platform::Settings settings;
    const std::string account = settings["identity.account"], key = settings["identity.key"];
    if (account.empty() || key.empty()) {
      onFailure(id, IDS_NO_ACCOUNT, "no account on this device", user);
      return;
    }
    const std::string token =
        platform::tokens::make(account, scope, std::time(nullptr) + lifetime, key);
    const std::string secret = platform::tokens::secretOf(token, key);
    const std::string seconds = std::to_string(lifetime);
    const ids_token_param_s parameters[] = {{"TOKEN_SECRET", secret.c_str()},
                                            {"EXPIRES_IN", seconds.c_str()}};
    onToken(id, token.c_str(), std::size(parameters), parameters, user);
  });
  return 0;
}
