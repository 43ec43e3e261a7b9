#pragma once

#include <chrono>
#include <cstdint>
#include <string>

#include "services/poll_timer.h"

namespace yul::http {
class Multi;
struct Response;
}  // namespace yul::http
namespace kmx::data {
class Profile;
}
namespace kmx::db {
class MasterDb;
}
namespace kmx::kmxds {
class MessageSender;
}

namespace kmx::core {

// Finds out whether the user should install a newer version.
class VersionUpgradeMonitor {
 public:
  struct Neighbours {
    yul::io::AsyncLoop& loop;
    db::MasterDb& db;
    const data::Profile& profile;
    yul::http::Multi& http;
    kmxds::MessageSender& ui;
  };
  struct Options {
    std::string urlPrefix;  // empty: never
    std::chrono::seconds minCheckInterval;
    std::chrono::seconds maxCheckInterval;
    std::uint32_t maxResponseSize;  // bytes
    double spread = 0.15;           // of the interval, so that not all clients ask at once
  };

  VersionUpgradeMonitor(Neighbours neighbours, Options options);
  VersionUpgradeMonitor(const VersionUpgradeMonitor&) = delete;
  VersionUpgradeMonitor& operator=(const VersionUpgradeMonitor&) = delete;

  void check();  // now if it is due, else when it is

 private:
  struct Verdict;

  void prv_sendRequest();
  void prv_onResponse(const yul::http::Response& response);
  Verdict prv_judge(const std::string& policy) const;
  void prv_applyPolicy(const Verdict& verdict, const std::string& entityTag);
  bool prv_storeNotification(const Verdict& verdict);

  const Neighbours core_;
  const Options options_;
  PollTimer timer_;
};

}  // namespace kmx::core
