#pragma once

#include <functional>
#include <optional>
#include <set>
#include <string>
#include <vector>

#include "runtime/http/request_options.h"
#include "runtime/http/response.h"
#include "runtime/json/reader.h"
#include "runtime/log/log.h"
#include "services/profile_service/bus_client.h"
#include "services/web.h"

namespace kmx::core::bus {

using yul::http::Method;
using yul::http::Response;
namespace parser = yul::json::parser;

inline constexpr char logName[] = "kmx::core::BusClient";

// Of each of these, one request is under way at most.
enum class Kind {
  Registration,
  ServiceToken,
  OwnAvatar,
  DateOfBirth,
  StickerPacks,
  GetVanityPin,
  SetVanityPin,
  BlockList,
  ChangeOrgInfo,
  GetOrgInfo,
};

enum class Token {
  Sent,      // and proven with its secret: only to the profile service and its directory
  Required,  // to be there, but not for this server's eyes
  None,
};

struct Request {
  Method::type method = Method::GET;
  std::optional<std::string> url;  // none: it couldn't be built, and nothing is sent
  std::string body = {};
  std::optional<Kind> kind = {};
  const char* counter = nullptr;  // of the usage statistics
  Token token = Token::Sent;
  std::vector<std::string> headers = {};
  std::string subject = {};  // for the log, when it can't be sent
};

using Outcome = BusClient::AvatarResult;

// What all requests to the profile service have in common.
class Requests {
 public:
  Requests(const BusClient::Neighbours& core, const BusClient::Options& options);

  // Whether it left; only then the handler is called, when the request's kind is free again.
  bool sendRequest(Request request, std::function<void(const Response&)> handler);
  bool isOutstanding(Kind kind) const { return outstanding_.contains(kind); }

  // Only 200 is a success. A 401 is a temporary failure, and a reason to get a new token.
  Outcome::type checkResponse(const Response& response, bool refreshOn401 = true);
  bool accepts(const Response& response) { return checkResponse(response) == Outcome::Success; }

  // Without a token one is fetched, and then the function is called.
  bool checkQaidToken(std::function<void()> onToken = {});

  std::string url(const std::string& path) const { return baseUrl_ + path; }
  const std::string& directoryUrl() const { return directoryUrl_; }
  // Of the local user, who needs a registration id for them.
  std::optional<std::string> makeUserProfileUrl(const std::string& suffix) const;
  std::optional<std::string> makeUserDirectoryUrl(const std::string& query) const;

 private:
  yul::http::RequestOptions prv_makeRequestOptions(Request& request) const;
  void prv_refreshToken(bool serverRejected, std::function<void()> onToken);
  void prv_count(const char* counter, const char* outcome);

  const BusClient::Neighbours& core_;
  const BusClient::Options& options_;
  const std::string baseUrl_, directoryUrl_;
  std::set<Kind> outstanding_;
};

std::vector<std::string> jsonHeaders();

// What the function makes of the JSON of a reply, an object unless stated; nothing, with a line in
// the log, when that is of another shape.
template <class Document = parser::Object, class Read>
auto readReply(const Response& response, Read read, const char* failure = "Error parsing",
               int logLevel = 4) -> std::optional<std::invoke_result_t<Read, Document>> {
  try {
    return read(Document(response.entity));
  } catch (const parser::exception& error) {
    YUL_LOG(logLevel) << logName << ": " << failure << ' ' << response
                      << " entity as JSON: " << error.what();
    return std::nullopt;
  }
}

}  // namespace kmx::core::bus
