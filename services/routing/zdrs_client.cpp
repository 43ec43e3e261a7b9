#include "services/routing/zdrs_client.h"

#include <charconv>
#include <cmath>

#include "runtime/http/logged_url.h"
#include "runtime/http/multi.h"
#include "runtime/json/writer.h"
#include "runtime/log/log.h"
#include "runtime/text/printed.h"
#include "services/identity/qaid_client.h"
#include "services/routing/zdrs_location.h"
#include "services/web.h"
#include "store/profile/profile.h"

namespace kmx::core {

using yul::http::Method;
using yul::http::RequestOptions;
using yul::string::printed;

namespace {

constexpr auto name = "kmx::core::ZdrsClient";

std::string formatted(double value, std::chars_format format, int precision) {
  if (!std::isfinite(value)) return "null";
  char text[32];
  return {text, std::to_chars(text, std::end(text), value, format, precision).ptr};
}

std::string bodyOf(const ZdrsLocation& fix) {
  std::string body;
  {
    yul::json::Object request(body);
    auto fixes = request.addArray("rtlocation");
    auto element = fixes.addObject();
    const auto measure = [&](const char* key, std::optional<double> value) {
      if (value) element.addRaw(key, formatted(*value, std::chars_format::general, 17));
    };
    element.addNumber("tof", std::int64_t(fix.timeOfFix) * 1000)
        .addRaw("lat", formatted(fix.latitude, std::chars_format::fixed, 5))
        .addRaw("lon", formatted(fix.longitude, std::chars_format::fixed, 5));
    measure("acc", fix.accuracy);
    if (fix.fixMode) element.addNumber("fxm", std::int32_t(*fix.fixMode));
    measure("alt", fix.altitude);
    measure("vel", fix.velocity);
    measure("head", fix.heading);
  }
  return body;
}

}  // namespace

ZdrsClient::ZdrsClient(const data::Profile& profile, yul::http::Multi& http,
                       marlow::QaidClient& tokens, Options options)
    : profile_(profile),
      http_(http),
      tokens_(tokens),
      options_(std::move(options)),
      baseUrl_(web::withSlash(options_.urlPrefix) + "zdrs-direct/"),
      cookies_(http.curl(), yul::http::Share::Cookies) {}

bool ZdrsClient::reportLocation(const ZdrsLocation& fix, OnDone onDone) {
  if (!onDone) onDone = [](bool) {};
  return prv_withToken(onDone, [this, fix, onDone](RequestOptions& options) {
    options.entity = bodyOf(fix);
    const auto url =
        printed(baseUrl_, "device/", yul::pin::toUpper(profile_.pin().text()), "/attribute");
    if (prv_send(RequestType::Location, url, options, onDone)) return;
    YUL_LOG(2) << name << ": Failed to send location to ZDRS";
    onDone(false);
  });
}

void ZdrsClient::poke(const std::string& serviceId, OnDone onDone) {
  if (!options_.isPokeEnabled) {
    YUL_LOG(6) << name << ": Poke not enabled";
    return;
  }
  if (!profile_->registrationId) {
    YUL_LOG(2) << name << ": Can't send poke without a registrationId";
    return;
  }
  prv_withToken(onDone, [this, serviceId, onDone](RequestOptions& options) {
    const auto registrationId = profile_->registrationId;
    if (!registrationId) return onDone(false);  // the account was reset meanwhile
    options.method = Method::PUT;
    const auto url = printed(baseUrl_, "wh/service/", serviceId, '/', *registrationId, "/init");
    if (isPokeOutstanding_) {
      YUL_LOG(5) << name << ": Can't send PUT " << yul::http::loggedUrl(url)
                 << " because a request is outstanding";
      return;
    }
    isPokeOutstanding_ =
        prv_send(RequestType::PolicyPoke, url, options, [this, onDone](bool success) {
          isPokeOutstanding_ = false;
          onDone(success);
        });
    if (!isPokeOutstanding_) YUL_LOG(2) << name << ": Can't send PUT " << yul::http::loggedUrl(url);
  });
}

void ZdrsClient::ack(const std::string& transactionId, bool success, OnDone onDone) {
  // The id comes from outside, and must not lead the request elsewhere.
  const auto url = baseUrl_ + "wh/notifications/ack/" + web::pathSegment(transactionId);
  prv_withToken(onDone, [this, url, success, onDone](RequestOptions& options) {
    options.entity = success ? R"({"State":"success"})" : R"({"State":"fail","FailureInfo":""})";
    if (prv_send(RequestType::PolicyAck, url, options, onDone)) return;
    YUL_LOG(2) << name << ": Can't send POST " << yul::http::loggedUrl(url);
  });
}

bool ZdrsClient::prv_withToken(const OnDone& onDone, Send send) {
  const bool isAsked = tokens_.requestZdrsToken(
      [this, onDone, send = std::move(send)](auto status, auto& token, auto& secret, auto) {
        if (status != yul::qaid::Status::Ok) return onDone(false);
        YUL_LOG(5) << name << ": Received QAID token for HTTP digest authentication";
        auto options = prv_options(*token, *secret);
        send(options);
      });
  if (!isAsked) onDone(false);
  return isAsked;
}

RequestOptions ZdrsClient::prv_options(const std::string& token, const std::string& secret) const {
  RequestOptions options;
  options.method = Method::POST;
  options.authentication = yul::http::Authentication::Digest;
  options.user = options_.userName;
  options.password = secret;
  options.addCredential("X-QAID-Token", token);
  options.addHeader("Content-Type", "application/json; charset=UTF-8");
  options.addHeader("Expect", "");
  options.addHeader("Accept", "application/json; charset=UTF-8");
  options.addHeader("Version", "ZDRS/1.0");
  options.addHeader("X-Device-ID", yul::pin::toUpper(profile_.pin().text()));
  options.timeout = options_.responseTimeout.count();
  options.maxResponseSize = options_.maxResponseSize;
  options.limitResponseSize = true;
  options.logRequestEntity = options.logResponseEntity = true;
  options.share = cookies_.handle();
  options.verifyTls = options_.verifyCertificate;
  return options;
}

bool ZdrsClient::prv_send(RequestType::type type, const std::string& url,
                          const RequestOptions& options, OnDone onDone) {
  const auto onResponse = [type, onDone = std::move(onDone)](const yul::http::Response& response) {
    const bool success = response.isGood() || response.status == 204;
    if (!success) {
      YUL_LOG(2) << name << ": Failed to send " << type
                 << " ZDRS; Response status=" << response.status;
    }
    onDone(success);
  };
  return http_.sendRequest(onResponse, url, options);
}

}  // namespace kmx::core
