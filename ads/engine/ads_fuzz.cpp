// Each input is tried as the ad server's answer, as the configuration document and as a push.
// Whatever it is, nothing is thrown, a request gets one answer, no ad
// stays incomplete, and no file is written or removed outside the folder of images.
#include <cstdlib>
#include <fstream>
#include <mutex>
#include <set>
#include <thread>

#include "ads/configuration/channels_client.h"
#include "ads/fetching/ad_client.h"
#include "ads/messenger/ads_messenger.h"
#include "ports/device/device_info.h"
#include "programs/server/http/http_server.h"
#include "runtime/http/curl.h"
#include "runtime/http/multi.h"
#include "runtime/io/async_loop.h"
#include "runtime/log/log.h"
#include "security/kp_crypto.h"
#include "testing/sqlite.h"
#include "testing/temp_dir.h"

using namespace std::chrono_literals;
using namespace kmxads;
using namespace kmxads::ads;
using server::HttpServer;
namespace fs = std::filesystem;

namespace {

// Aborts instead of using assert, which does nothing when NDEBUG is defined. The fuzzer takes the
// abort for a crash and keeps the input.
void expect(bool holds) {
  if (!holds) std::abort();
}

// One engine with its loop, HTTP stack and token serves one input after another. The members are
// built in the order of their declaration and destroyed in reverse, so whatever the engine holds a
// reference to must be declared before engine_.
class Bench {
 public:
  Bench() {
    // The server is everybody's proxy, so that no URL leads anywhere else.
    for (const char* name : {"http_proxy", "https_proxy"}) ::setenv(name, web_.url("").c_str(), 1);
    // A host named in these variables would bypass the proxy, and a URL in an input could then
    // reach the real network.
    for (const char* name : {"no_proxy", "NO_PROXY"}) ::unsetenv(name);
    fs::create_directories(data_);
    Options options(data_, data_, false);
    // Plain http makes the proxy see the whole request. With https it would get a CONNECT first,
    // which prv_serve turns down with 404.
    options.ads.baseUrl = options.tag.baseUrl = options.block.baseUrl = "http://ads.invalid";
    options.channels.baseUrl = "http://channels.invalid";
    const auto ignore = [](const std::string&) {};
    engine_.emplace(
        Ads::Neighbours{loop_, http_, testing_support::sqlite(), crypto_, tokens_.kmx(),
                        tokens_.kmx(), tokens_.kmx(),
                        [this](const std::string& json) { prv_show(json); }, ignore, ignore, ignore,
                        [](double&, double&) { return false; }, [] { return "en"; }},
        options, Ads::Client{device_, "1", "1", "fuzz"}, 0);
    // SQLite then doesn't wait for the disk at each commit, which would take up much of an input's
    // time.
    testing_support::run(engine_->db.database(), "pragma synchronous = off");
    // The ecoId mustn't be empty, or there is no uid and requestAd refuses. The last false, for
    // setupComplete, keeps the timed requesters from starting and mixing their requests with those
    // of an input.
    engine_->update({"eco", "2a000001", false, false});
    // The token is handed over by a task on the loop, so the loop has to spin before a request can
    // have one.
    prv_runUntil([this] { return tokens_.kmx().token().has_value(); });
    files_ = prv_files();
  }

  void feed(const std::string& input) {
    {
      // prv_serve reads answer_ under the same lock. The block ends before the loop spins, or the
      // server could never answer.
      const std::lock_guard lock(mutex_);
      answer_ = input;
    }
    // Has to come before requestAd, which gives the answer within the call if nothing can be sent.
    answers_ = 0;
    engine_->adClient->requestAd({.kind = Kind::Post, .sender = "screen"});
    prv_runUntil([this] { return answers_ && prv_isSettled(); });
    // The wait ends at one answer or more, so a second one for the same request is caught here.
    expect(answers_ == 1);

    engine_->channelsClient->handleConfiguration(
        {.entity = input, .status = 200, .headers = {}, .effectiveUrl = {}});
    // Whatever the configuration has set, these two go back to fixed values. With isEnabled off,
    // requestAd would refuse the next input before it got to the server.
    engine_->settings.update({.isEnabled = true, .postAdCacheExpiryBuffer = 5min});
    if (const auto push = prv_parse(input)) engine_->messenger->onPushMessage(*push);

    Ad::removeAll(engine_->db);
    // With the ads gone, the tree must have the same paths as after the start. A forgotten image
    // shows up as an extra path, a wrongly deleted file as a lacking one. Contents aren't
    // compared.
    expect(prv_files() == files_);
  }

 private:
  HttpServer::Reply prv_serve(const HttpServer::Request& request) {
    const std::lock_guard lock(mutex_);
    if (request.method == "CONNECT") return {.status = 404};
    // A proxy gets the absolute URL as its target, so the host is part of the comparison. Requests
    // for anything else, images included, get the fixed JSON below.
    if (request.target.starts_with("http://ads.invalid/ads?")) return {.body = answer_};
    return {.body = R"({"displayName":"Shop","avatarUrl":"{\"url\":\"http://x/logo\"}"})"};
  }

  void prv_show(const std::string& json) {
    const JsonReader message(json);
    // The comparison adds 1 or 0, so only messages whose first key starts that way count as
    // answers.
    answers_ += (*message.begin()).key.starts_with("requestPostAd");
    const auto added = message.find("listAdd");
    if (!added) return;
    const JsonReader ad = added->asObject().get("elements").asArray().at(0).asObject();
    const fs::path folder = data_ / "adsImages" / ad.get("id").asString();
    for (const char* key : {"sponsorImage", "image"}) {
      const auto uri = ad.getOptionalString(key);
      if (!uri) continue;
      expect(uri->starts_with("file://"));
      const fs::path file = uri->substr(7);
      // The parent must be the ad's own folder itself. A file in another ad's folder, or in one
      // further down, fails as well.
      expect(file.parent_path() == folder && fs::is_regular_file(file));
    }
  }

  // Only a parser's exception means that the input isn't JSON. Another type leaves the function
  // and ends the run as a finding.
  static std::optional<JsonReader> prv_parse(const std::string& text) try {
    return JsonReader(text);
  } catch (const yul::json::parser::exception&) {
    return {};
  }

  bool prv_isSettled() {
    // In SQL a state of 0 counts as false, so a row is found only while some ad has another state.
    return testing_support::column(engine_->db.database(),
                                   "select 1 from Ads where CompletionState")
        .empty();
  }

  void prv_runUntil(const std::function<bool()>& condition) {
    // There is no limit on the wait: if the condition never comes true, the fuzzer's own timeout
    // has to report it.
    for (; !condition(); std::this_thread::sleep_for(50us)) expect(!loop_.spin());
  }

  std::set<fs::path> prv_files() const {
    std::set<fs::path> files(fs::recursive_directory_iterator(folder_.path()), {});
    // SQLite makes and deletes this journal as transactions come and go, so it says nothing about
    // the input.
    files.erase(data_ / "ads.db-journal");
    return files;
  }

  const testing_support::TempDir folder_;
  // Lies three levels below the folder that prv_files lists, so a path that climbs out with up to
  // three ".." still lands where it is noticed.
  const fs::path data_ = folder_ / "some/way/down";
  std::mutex mutex_;
  std::string answer_;
  // Declared after mutex_ and answer_, which its handler uses, so that they exist for as long as
  // it serves.
  HttpServer web_{[this](const auto& request) { return prv_serve(request); }};
  yul::io::AsyncLoop loop_{[](int) {}};
  yul::http::Curl curl_{true};
  yul::http::Multi http_{curl_, loop_, {}};
  const yul::crypto::KpCrypto crypto_;
  yul::qaid::TokenManager tokens_{
      true,
      loop_,
      {[this](yul::qaid::TokenCallback give, bool) {
        loop_.schedule([give] { give(yul::qaid::Status::Ok, "t", "s", {}); }, "token", {});
        return true;
      }},
      {},
      1min};
  const kmx::marlow::DeviceInfo device_;
  std::optional<Ads> engine_;
  std::set<fs::path> files_;
  int answers_ = 0;
};

Bench& bench() {
  testing_support::sqlite();  // outlives the bench
  static Bench bench;
  return bench;
}

}  // namespace

// The start doesn't count towards the first input's time.
extern "C" int LLVMFuzzerInitialize(int*, char***) {
  yul::log::setThreshold(0);
  bench();
  return 0;
}

// The bytes are copied as they are, zeros included, and a size of 0 gives an empty text.
extern "C" int LLVMFuzzerTestOneInput(const std::uint8_t* bytes, std::size_t size) {
  bench().feed(std::string(bytes, bytes + size));
  return 0;
}
