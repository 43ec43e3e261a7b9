/*
 * Asks the channels service for the details of a channel or for the configuration. Both requests
 * pass through prv_send, which insists on a token, and prv_sendRequest, which adds the
 * credentials. Responses come to prv_handleResponse, which may send a request once more if the
 * token has changed meanwhile, and otherwise hands the response to the request's completion. For
 * channel details, handleChannelDetails then turns it into a result that callers can read without
 * knowing HTTP or JSON.
 */
#include "ads/configuration/channels_client.h"

#include "ads/engine/reading.h"
#include "runtime/http/logged_url.h"
#include "runtime/http/multi.h"
#include "runtime/json/reader.h"
#include "runtime/log/log.h"
#include "runtime/text/uri.h"

namespace kmxads::ads {
namespace {

// Reports each failure in the result: a status other than 200 through failureOf, and unreadable
// JSON as ParseError, with the status beside it in both cases.
ChannelsClient::Details handleChannelDetails(const yul::http::Response& response) {
  constexpr auto name = ChannelsClient::name;
  if (response.status != 200) {
    YUL_LOG(2) << name << ": Failed to fetch channel details.  Response status=" << response.status;
    if (response.status) YUL_LOG(2) << name << ": Response=" << response.entity.size() << " bytes";
    return {failureOf(response), response.status};
  }
  try {
    const JsonReader channel(response.entity);
    ChannelsClient::Details details{ProcessStatus::Success, response.status,
                                    channel.getOptionalString("displayName")};
    const auto member = channel.find("avatarUrl");  // JSON inside a string
    // An avatar that is absent or null leaves avatarUrl unset, which is no error. Otherwise the
    // text is parsed a second time: {"url":"a.png"} gives a.png. If that parsing throws, the whole
    // answer becomes a ParseError, and the name is lost with it.
    if (const auto avatar = member ? member->asValue().asOptional<std::string>() : std::nullopt) {
      details.avatarUrl = JsonReader(*avatar).get("url").asString();
    }
    return details;
  } catch (const yul::json::parser::exception& error) {
    YUL_LOG(2) << name << ": Can't process JSON channel details response: " << error.what();
    return {ProcessStatus::ParseError, response.status};
  }
}

}  // namespace

bool ChannelsClient::requestChannelDetails(const std::string& channelId,
                                           std::function<void(const Details&)> completion) {
  // The id is encoded so that a character such as a slash can't change the path.
  if (prv_send(
          {[completion](auto& response) { completion(handleChannelDetails(response)); },
           owner_.options.channels.baseUrl + "/channels/" + yul::string::uri::encode(channelId)})) {
    return true;
  }
  YUL_LOG(2) << name << ": Can't request details for channelId=" << channelId;
  return false;
}

bool ChannelsClient::requestConfiguration() {
  Request request{[this](auto& response) { handleConfiguration(response); },
                  owner_.options.channels.baseUrl + "/config"};
  request.headers.add("User-Agent", owner_.userAgent);
  request.headers.add("X-KMXChannels-Client",
                      owner_.clientHeader.getValue(yul::pavane::ClientHeader::Kind::Timed, now()));
  // Lets the server answer with status 304 and no body when the configuration hasn't changed since
  // the one last noted in the settings.
  request.headers.add("If-Modified-Since", owner_.settings->configLastModified);
  if (prv_send(request)) return true;
  YUL_LOG(4) << name << ": Can't request KMX configuration";
  return false;
}

// Without a token the request isn't queued: a token is asked for, and the caller has to try again
// later. The test also allows prv_sendRequest to dereference the token.
bool ChannelsClient::prv_send(const Request& request) {
  if (core_.channelsToken.token()) return prv_sendRequest(request, true);
  YUL_LOG(5) << name << ": Token or secret is not set. Can't send request "
             << yul::http::loggedUrl(request.url);
  core_.channelsToken.getToken();
  return false;
}

bool ChannelsClient::prv_sendRequest(const Request& request, bool retryAllowed) {
  const Options::Service& service = owner_.options.channels;
  // Copies, not references, so that the completion can compare what was sent with what is there
  // when the response arrives.
  const std::string token = *core_.channelsToken.token(), secret = *core_.channelsToken.secret();
  yul::http::RequestOptions options;
  options.timeout = service.timeout.count();
  options.maxResponseSize = service.maxResponseSize;
  options.limitResponseSize = true;
  options.verifyTls = service.verifyCertificate;
  options.authentication = yul::http::Authentication::Digest;
  options.user = service.userName;
  options.password = secret;
  options.unrestrictedAuth = true;
  options.logRequestEntity = options.logResponseEntity = true;
  options.addHeader("X-QAID-Token", token);
  options.addHeader("accept", "application/json");
  for (const auto& [header, value] : request.headers) options.addHeader(header, value);

  // Holds a copy of the request too, because prv_handleResponse may have to send it again.
  const auto completion = [=, this](const yul::http::Response& response) {
    const Ads::Token& present = core_.channelsToken;
    // A token that has been dropped doesn't count as new. If T1 was sent and T2 is there now, this
    // is true; if T1 is still there, it is true only with a different secret.
    const bool hasNewToken =
        present.token() && (present.token() != token || present.secret() != secret);
    prv_handleResponse(request, retryAllowed, hasNewToken, response);
  };
  YUL_LOG(6) << " ChannelRequestOptions: Using token=*sensitive*";
  if (core_.http.sendRequest(completion, request.url, options)) return true;
  YUL_LOG(2) << name << ": Can't send request " << yul::http::loggedUrl(request.url);
  return false;
}

// Only a 401 gets special treatment. With the same token as before, a new one is asked for and the
// completion gets the 401. With a newer one, the request is sent again with retryAllowed false, so
// a second 401 goes to the completion and there is no endless loop.
void ChannelsClient::prv_handleResponse(const Request& request, bool retryAllowed, bool hasNewToken,
                                        const yul::http::Response& response) {
  if (response.status != 401) {
    YUL_LOG(6) << name << ": Trigger callback function for the request";
  } else if (!hasNewToken) {
    core_.channelsToken.getToken();
    YUL_LOG(5) << name << ": Authentication failed. Waiting for a new token";
  } else if (!retryAllowed) {
    YUL_LOG(6) << name << ": Authentication failed. No more retry is allowed. "
               << "Trigger the completion function for request "
               << yul::http::loggedUrl(request.url);
  } else if (prv_sendRequest(request, false)) {
    // The second request will call the completion itself; going on would call it twice. If that
    // request can't be sent, the first 401 is delivered below.
    return;
  }
  request.completion(response);
}

}  // namespace kmxads::ads
