#pragma once

#include <chrono>
#include <cstdint>
#include <functional>
#include <string>

namespace yul::http {
class Multi;
}
namespace kmx::data {
class Profile;
}
namespace kmx::marlow {
class QaidClient;
}

namespace kmx::core {

struct ZdrsLocation;

// The client of the routing service: takes positions, and starts and confirms the delivery of
// policies.
class ZdrsClient {
 public:
  using OnDone = std::function<void(bool success)>;

  struct Options {
    std::string urlPrefix;
    std::chrono::milliseconds responseTimeout;
    std::uint32_t maxResponseSize;  // bytes
    bool verifyCertificate;
    std::string userName = "out-mxwfi";
    bool isPokeEnabled;
  };

  ZdrsClient(const data::Profile& profile, yul::http::Multi& http, marlow::QaidClient& tokens,
             Options options);
  ZdrsClient(const ZdrsClient&) = delete;
  ZdrsClient& operator=(const ZdrsClient&) = delete;

  // False after a failure that the function has been told already. It may be empty.
  bool reportLocation(const ZdrsLocation& fix, OnDone onDone);
  // These don't call when there is no request to wait for.
  void poke(const std::string& serviceId, OnDone onDone);
  void ack(const std::string& transactionId, bool success, OnDone onDone);

 private:
  const data::Profile& profile_;
  yul::http::Multi& http_;
  marlow::QaidClient& tokens_;
  const Options options_;
  bool isPokeOutstanding_ = false;
};

}  // namespace kmx::core
