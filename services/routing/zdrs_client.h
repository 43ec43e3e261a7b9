#pragma once

#include <chrono>
#include <cstdint>
#include <functional>
#include <string>

#include "protocol/enumeration.h"
#include "runtime/http/curl.h"

namespace yul::http {
class Multi;
struct RequestOptions;
}  // namespace yul::http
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
  struct RequestType {
    YUL_IM_VALUES(std::int32_t, Location, PolicyPoke, PolicyAck);
  };
  using Send = std::function<void(yul::http::RequestOptions& options)>;

  // Every request gets a token of its own. Without one, onDone is told and nothing is sent.
  bool prv_withToken(const OnDone& onDone, Send send);
  yul::http::RequestOptions prv_options(const std::string& token, const std::string& secret) const;
  bool prv_send(RequestType::type type, const std::string& url,
                const yul::http::RequestOptions& options, OnDone onDone);

  const data::Profile& profile_;
  yul::http::Multi& http_;
  marlow::QaidClient& tokens_;
  const Options options_;
  const std::string baseUrl_;
  const yul::http::Share cookies_;
  bool isPokeOutstanding_ = false;
};

}  // namespace kmx::core
