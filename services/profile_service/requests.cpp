#include "services/profile_service/requests.h"

#include "runtime/http/logged_url.h"
#include "runtime/http/multi.h"
#include "store/profile/profile.h"
#include "store/stats.h"

namespace kmx::core::bus {
namespace {

const char* outcomeName(std::uint32_t status) {
  switch (status) {
    case 0:
      return "0";
    case 200:
      return "ok";
    case 204:
      return "204";
    case 401:
      return "401";
    case 503:
      return "503";
    default:
      return "http";
  }
}

std::ostream& operator<<(std::ostream& out, const Request& request) {
  return out << request.method << ' ' << yul::http::loggedUrl(*request.url);
}

void logUnsent(int level, const Request& request, const char* reason) {
  if (!yul::log::passes(level)) return;
  yul::log::Line(level).stream() << logName << ": Can't send " << request << reason;
}

}  // namespace

Requests::Requests(const BusClient::Neighbours& core, const BusClient::Options& options)
    : core_(core),
      options_(options),
      baseUrl_(web::withSlash(options.baseUrl) +
               (core.profile.isWhitelabel() ? "domains/" + core.profile.whitelabelId() + '/' : "")),
      directoryUrl_(web::withSlash(options.directoryUrlPrefix) + "user/directory") {}

bool Requests::sendRequest(Request request, std::function<void(const Response&)> handler) {
  if (!request.url) return false;
  if (request.kind && isOutstanding(*request.kind)) {
    logUnsent(5, request, " because a request is outstanding");
    return false;
  }
  prv_count(request.counter, "try");
  if (request.token != Token::None && !checkQaidToken()) {
    logUnsent(2, request, "; no QAID token available");
    prv_count(request.counter, "qaid");
    return false;
  }
  YUL_LOG(6) << logName
             << ": Using token secret=" << (core_.token.secret() ? " *sensitive*" : "--");
  const auto onResponse = [this, kind = request.kind, counter = request.counter,
                           handler = std::move(handler)](const Response& response) {
    if (kind) outstanding_.erase(*kind);
    prv_count(counter, outcomeName(response.status));
    handler(response);
  };
  if (!core_.http.sendRequest(onResponse, *request.url, prv_makeRequestOptions(request))) {
    logUnsent(2, request, request.subject.c_str());
    prv_count(request.counter, "http");
    return false;
  }
  if (request.kind) outstanding_.insert(*request.kind);
  return true;
}

yul::http::RequestOptions Requests::prv_makeRequestOptions(Request& request) const {
  auto options =
      web::requestOptions(core_.profile.userAgent(), options_.timeout, options_.maxResponseSize);
  options.method = request.method;
  options.entity = std::move(request.body);
  options.verifyTls = options_.verifyCertificate;
  options.logHeaders = request.token == Token::None;
  options.logRequestEntity = options.logResponseEntity = true;
  if (request.token == Token::Sent) {
    options.addCredential(core_.profile.isWhitelabel() ? "X-KMX-Token" : "X-QAID-Token",
                          core_.token.token().value_or(""));
    options.authentication = yul::http::Authentication::Digest;
    options.password = core_.token.secret().value_or("");
    if (request.method != Method::GET) request.headers = jsonHeaders();
  }
  options.headers.insert(options.headers.end(), request.headers.begin(), request.headers.end());
  return options;
}

Outcome::type Requests::checkResponse(const Response& response, bool refreshOn401) {
  const auto status = response.status;
  if (response.isGood()) return Outcome::Success;
  YUL_LOG(4) << logName << ": Received failure " << response;
  if (status == 401 && refreshOn401) {
    YUL_LOG(5) << logName << ": Requesting new QAID token in response to failed request";
    prv_refreshToken(true, {});
  }
  return status == 401 || response.isLater() ? Outcome::TemporaryFailure
                                             : Outcome::PermanentFailure;
}

bool Requests::checkQaidToken(std::function<void()> onToken) {
  if (core_.token.token()) return true;
  YUL_LOG(6) << logName << ": No QAID token available; requesting refresh";
  prv_refreshToken(false, std::move(onToken));
  return false;
}

void Requests::prv_refreshToken(bool serverRejected, std::function<void()> onToken) {
  core_.token.getToken(
      [onToken = std::move(onToken)] {
        YUL_LOG(5) << logName << ": Updated QAID token for HTTP digest authentication";
        if (onToken) onToken();
      },
      serverRejected);
}

std::optional<std::string> Requests::makeUserProfileUrl(const std::string& suffix) const {
  if (const auto id = core_.profile->registrationId) {
    return url("user/profiles/" + std::to_string(*id) + suffix);
  }
  YUL_LOG(2) << logName << ": Can't build URL for " << suffix << " without a registrationId";
  return {};
}

std::optional<std::string> Requests::makeUserDirectoryUrl(const std::string& query) const {
  if (const auto id = core_.profile->registrationId) {
    return directoryUrl_ + '/' + std::to_string(*id) + query;
  }
  YUL_LOG(2) << logName << ": Can't build URL for /directory without a registrationId";
  return {};
}

void Requests::prv_count(const char* counter, const char* outcome) {
  if (counter) core_.stats.count(counter, outcome);
}

std::vector<std::string> jsonHeaders() {
  return {"Content-Type: application/json; charset=utf-8", "Expect:"};
}

}  // namespace kmx::core::bus
