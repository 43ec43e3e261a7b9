/*
 * Sends HTTP requests to the channels service with the token, shared cookies and a description of
 * the device, and follows the service when it moves to another host. get(), post() and put() end
 * in prv_send(), which returns false without calling the completion if nothing was sent; put()
 * first queues behind an earlier edit of the same URL. An answer passes through
 * prv_trackUrlPrefix(), which may change urlPrefix_ for paths built later, then through the check
 * for a 401, and then reaches the completion.
 */
#include "channels/client/channels_client.h"

#include "channels/steps.h"
#include "protocol/platform_code.h"
#include "runtime/guarded.h"
#include "runtime/http/curl.h"
#include "runtime/http/multi.h"
#include "runtime/text/uri.h"
#include "store/profile/profile.h"

namespace kmx::channels {
namespace {

using yul::http::Method;
using yul::string::uri::encode;

// Between the scheme and the path.
std::string_view hostOf(std::string_view url) {
  // The result is a view into the argument, which must outlive it; prv_trackUrlPrefix() uses that
  // to find the host's place in urlPrefix_. A port stays part of the host, and a URL without a
  // slash after the host is refused.
  for (const std::string_view scheme : {"http://", "https://"}) {
    const auto end = url.find('/', scheme.size());
    if (url.starts_with(scheme) && end != url.npos) {
      return url.substr(scheme.size(), end - scheme.size());
    }
  }
  throw std::invalid_argument("Unexpected URL format.");
}

}  // namespace

ChannelsClient::ChannelsClient(Neighbours neighbours, Options options)
    : core_(std::move(neighbours)),
      options_(std::move(options)),
      urlPrefix_(options_.urlPrefix),
      urlPrefixExpiry_(Clock::now() + options_.minUrlPrefixExpiryTime),
      cookies_(yul::http::Share(core_.http.curl(), yul::http::Share::Cookies).handle()) {
  refreshDeviceDescriptor();
}

// Sending.

bool ChannelsClient::send(Request request) { return prv_send(request, true); }

bool ChannelsClient::get(std::string url, Completion completion) {
  return send({Method::GET, std::move(url), {}, std::move(completion)});
}

// An entry in edits_ means that an edit of this URL is under way; its queue holds those that wait.
// Given A, B and C in a row, A is sent and leaves an empty queue, then B and C join it and go out
// one by one as the answers come.
bool ChannelsClient::put(std::string url, std::string body, Completion completion) {
  Edit edit{std::move(body), std::move(completion)};
  if (const auto others = edits_.find(url); others != edits_.end()) {
    others->second.push_back(std::move(edit));
    return true;
  }
  if (!prv_sendEdit(url, edit)) return false;
  edits_[url];
  return true;
}

bool ChannelsClient::prv_sendEdit(const std::string& url, const Edit& edit) {
  return send({Method::PUT, url, edit.body,
               [this, url, completion = edit.completion](const Response& response) {
                 // The queue moves on first, so that a completion that throws can't hold it up.
                 prv_sendNextEdit(url);
                 if (completion) completion(response);
               }});
}

void ChannelsClient::prv_sendNextEdit(const std::string& url) {
  // An edit that can't be sent, or has waited twice the response timeout (60 s if that is 30 s),
  // is given up with an empty Response, and the loop tries the next. The entry stays in the map
  // meanwhile, so a put() from such a completion joins this queue.
  for (auto& waiting = edits_[url]; !waiting.empty();) {
    const Edit next = std::move(waiting.front());
    waiting.pop_front();
    const bool isLate = Clock::now() - next.since >= 2 * options_.responseTimeout;
    if (!isLate && prv_sendEdit(url, next)) return;
    yul::guarded(className, [&] {
      if (next.completion) next.completion(Response());
    });
  }
  edits_.erase(url);
}

bool ChannelsClient::post(std::string url, std::string body, Completion completion) {
  return send({Method::POST, std::move(url), std::move(body), std::move(completion)});
}

bool ChannelsClient::prv_send(const Request& request, bool mayRetry) {
  auto* const token = core_.token;
  if (!token || !token->token()) {
    YUL_LOG(5) << className << ": Can't send request when token or secret is not set. "
               << "Will fetch a token and retry later for request " << loggedUrl(request.url);
    // The token fetched now serves later requests; this one is forgotten, and false tells the
    // caller so.
    if (token) token->getToken();
    return false;
  }
  yul::http::RequestOptions options;
  options.method = request.method;
  options.entity = request.body;
  options.timeout = options_.responseTimeout.count();
  options.maxResponseSize = options_.maxResponseSize;
  options.limitResponseSize = true;
  options.verifyTls = options_.verifyCertificate;
  options.authentication = yul::http::Authentication::Digest;
  options.user = options_.userName;
  options.password = *token->secret();
  options.unrestrictedAuth = true;
  // prv_trackUrlPrefix() needs it to see which host answered after redirects.
  options.recordEffectiveUrl = true;
  options.share = cookies_;
  options.addHeader("X-QAID-Token", *token->token());
  options.addHeader("X-KMXChannels-Client", deviceDescriptor_);
  if (request.method == Method::POST || request.method == Method::PUT) {
    options.addHeader("Content-Type", "application/json; charset=UTF-8");
    // An empty Expect keeps curl from asking for "100-continue" and holding the body back until
    // the server agrees.
    options.addHeader("Expect", "");
  }
  // curl would otherwise turn a POST into a GET on these redirects and lose the body.
  options.postOn301 = options.postOn302 = request.method == Method::POST;
  YUL_LOG(6) << "ChannelRequestOptions: Using token=" << *token;

  const auto onResponse = [this, request, mayRetry, token, usedToken = token->token(),
                           usedSecret = token->secret()](const Response& response) {
    prv_trackUrlPrefix(request.url, response);
    // If the token is gone or still the one used, a 401 makes us fetch a new one, and the
    // completion gets the 401. If the token was renewed while the request was under way, the
    // request is repeated once with the new one. If this was the repeat, or it can't be sent, the
    // completion gets the 401.
    if (response.status != 401) {
      YUL_LOG(6) << className << ": Trigger callback function for the request";
    } else if (!token->token() || (token->token() == usedToken && token->secret() == usedSecret)) {
      token->getToken({}, true);
      YUL_LOG(2) << className << ": Authentication failed. Waiting for a new token";
    } else if (mayRetry && prv_send(request, false)) {
      // The repeat will call the completion; going on would call it twice.
      return;
    } else {
      YUL_LOG(6) << className << ": Authentication failed. No more retry is allowed. Trigger the "
                 << "completion function for request " << loggedUrl(request.url);
    }
    // Completions such as prv_onCategories() test for status 200 and then parse, so a page is
    // replaced by an empty Response before they see it.
    const bool isPage = response.status == 200 && !response.isGood();  // no yes of the service's
    if (request.completion) request.completion(isPage ? Response() : response);
  };
  if (core_.http.sendRequest(onResponse, request.url, options)) return true;
  YUL_LOG(2) << className << ": Can't send request " << loggedUrl(request.url);
  return false;
}

// The service moves us to another host with a redirect. We stay there for a while.

void ChannelsClient::prv_trackUrlPrefix(const std::string& url, const Response& response) try {
  const auto current = hostOf(urlPrefix_), requested = hostOf(url);
  if (requested != current && requested != hostOf(options_.urlPrefix)) {
    YUL_LOG(6) << className << ": The urlPrefix=" << urlPrefix_
               << " is not a KMX Channels REST request";
    return prv_resetUrlPrefix(false);
  }
  // What isn't JSON says that the service is elsewhere, or closed.
  const auto start = response.entity.find_first_not_of(" \t\r\n");
  // An empty body counts as JSON, so that an answer without content doesn't by itself force a
  // reset.
  const char first = start == std::string::npos ? '{' : response.entity[start];
  if (response.isLater() || (first != '{' && first != '[')) return prv_resetUrlPrefix(true);
  const auto answering = hostOf(response.effectiveUrl);
  if (answering == current || answering.empty()) return prv_resetUrlPrefix(false);
  // The offset of current in urlPrefix_ is the length of the scheme, so the host is exchanged
  // while scheme and path stay. The view must not be used after this.
  urlPrefix_.replace(current.data() - urlPrefix_.data(), current.size(), answering);
  // With an expiry time of one hour, a move at 10:00 holds until 11:00 unless a reset is forced.
  // From then on an unforced reset goes back to the base prefix, from where the service may
  // redirect us again.
  urlPrefixExpiry_ = Clock::now() + options_.minUrlPrefixExpiryTime;
} catch (const std::invalid_argument& e) {
  // An effective URL that hostOf() can't split, such as an empty one, ends here.
  YUL_LOG(6) << className << ": Not able to update the urlPrefix with "
             << loggedUrl(response.effectiveUrl) << ": " << e.what();
  prv_resetUrlPrefix(false);
}

void ChannelsClient::prv_resetUrlPrefix(bool force) {
  if (urlPrefix_ == options_.urlPrefix) {
    YUL_LOG(7) << className << ": The base urlPrefix and current urlPrefix: " << urlPrefix_
               << " are the same";
  } else if (!force && Clock::now() < urlPrefixExpiry_) {
    YUL_LOG(6) << className << ": no urlPrefix refresh; not time yet";
  } else {
    urlPrefix_ = options_.urlPrefix;
    urlPrefixExpiry_ = Clock::now() + options_.minUrlPrefixExpiryTime;
  }
}

// Paths.

std::string ChannelsClient::channelPath(const std::string& channelId) const {
  return urlPrefix_ + "channels/" + encode(channelId);
}

std::string ChannelsClient::channelDetailsPath(const std::string& channelId) const {
  return channelPath(channelId) + "?includeStats=true";
}

std::string ChannelsClient::channelOwnersPath(bool asserted) const {
  return urlPrefix_ + "channelOwners" + (asserted ? "/asserted" : "");
}

std::string ChannelsClient::feedPath(const std::string& channelId,
                                     const std::optional<std::string>& postId) const {
  return channelPath(channelId) + "/feeds/" + (postId ? encode(*postId) + '/' : "");
}

std::string ChannelsClient::postCommentsPath(const std::string& channelId,
                                             const std::string& postId,
                                             const std::optional<std::string>& commentId) const {
  // feedPath() ends in a slash, so channel x, post p and comment c give
  // channels/x/feeds/p/comments/c after the prefix.
  return feedPath(channelId, postId) + "comments" + (commentId ? '/' + encode(*commentId) : "");
}

// Who is asking.

std::string ChannelsClient::buildDeviceDescriptor() const {
  const auto unlessEmpty = [](const char* label, const std::string& value) {
    return value.empty() ? value : label + value;
  };
  const auto& profile = core_.profile;
  return "device=" + profile.deviceName() + ", os=" + profile.osVersion() +
         unlessEmpty(", country=", options_.country) + unlessEmpty(", carrier=", options_.carrier) +
         ", pin=" + profile.pin().text() + ", app_version=" + printed(profile.appVersion()) +
         unlessEmpty(", platform=", core::platformName(core::currentPlatform));
}

// The text is kept and sent as a header with each request, so it must be rebuilt when the profile
// or the country changes.
void ChannelsClient::refreshDeviceDescriptor() {
  deviceDescriptor_ =
      buildDeviceDescriptor() + ", countryISO=" + options_.oobeCountry + ", app_name=KMX";
}

bool ChannelsClient::setOobeCountry(const std::string& country) {
  if (country.empty() || country == options_.oobeCountry) return false;
  options_.oobeCountry = country;
  refreshDeviceDescriptor();
  return true;
}

}  // namespace kmx::channels
