#pragma once

#include <chrono>
#include <cstdint>
#include <functional>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "runtime/http/request_options.h"
#include "services/identity/token_manager.h"

namespace yul::crypto {
class KpCrypto;
}
namespace yul::http {
class Multi;
struct Response;
}  // namespace yul::http

namespace yul::pavane {

// Sends requests to the services of tags and advertising, and answers their "QAIDDigest" challenge
// with the application's credential and the secret of the user's identity token.
class QaidDigestClient {
 public:
  struct Options {
    std::string userName, password;
    std::chrono::milliseconds timeout;
    std::uint32_t maxResponseSize;
    std::string baseUrl;
    bool verifyCertificate = true;
  };

  struct Request {
    // Gets the final response, with its headers.
    std::function<void(const http::Response&)> completion;
    std::string clientHeader;  // see ClientHeader
    std::string path;          // behind the base URL
    http::Method::type method = http::Method::GET;
    std::string body = {};   // JSON
    std::string query = {};  // with its '?'
    std::vector<std::pair<std::string, std::string>> headers = {};
  };

  struct Challenge {
    std::string realm, nonce, opaque;
  };

  QaidDigestClient(http::Multi& http, const crypto::KpCrypto& crypto, Options options,
                   qaid::TokenManager::Token& token);
  QaidDigestClient(const QaidDigestClient&) = delete;
  QaidDigestClient& operator=(const QaidDigestClient&) = delete;

  // True: the completion will be called once, unless this client ends first. Without a token it
  // asks for one and returns false; trying again is the caller's business.
  bool send(Request request);

  // The answer to a challenge; throws crypto_error.
  std::string calculateDigest(const Challenge& challenge, const std::string& secret,
                              http::Method::type method, const std::string& uri) const;
  // The "QAIDDigest" one among the challenges of a "WWW-Authenticate" header.
  static std::optional<std::string_view> findDigestHeader(std::string_view header);
  static std::optional<Challenge> parseDigestHeader(std::string_view challenge);

 private:
  using SharedRequest = std::shared_ptr<const Request>;

  bool prv_send(const SharedRequest& request, bool allowRetry);
  bool prv_authorize(const Request& request, http::RequestOptions& options);
  void prv_onResponse(const SharedRequest& request, bool allowRetry,
                      const http::Response& response);
  bool prv_acceptChallenge(const std::string& header);

  http::Multi& http_;
  const crypto::KpCrypto& crypto_;
  const Options options_;
  qaid::TokenManager::Token& token_;
  std::optional<Challenge> challenge_;
  std::uint32_t nonceCount_ = 0;
  const std::shared_ptr<QaidDigestClient> self_;  // doesn't own; its end silences late responses
};

}  // namespace yul::pavane
