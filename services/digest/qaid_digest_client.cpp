#include "services/digest/qaid_digest_client.h"

#include <algorithm>
#include <sstream>

#include "runtime/http/multi.h"
#include "runtime/log/log.h"
#include "runtime/text/hex.h"
#include "runtime/text/printed.h"
#include "security/kp_crypto.h"

namespace yul::pavane {
namespace {

constexpr char logName[] = "yul::pavane::QaidDigestClient";
constexpr std::string_view scheme = "QAIDDigest";

// Walks the grammar of "WWW-Authenticate". What doesn't match isn't consumed.
class Scanner {
 public:
  struct Parameter {
    std::string_view key, value;
  };

  explicit Scanner(std::string_view text) : text_(text) {}

  void skipBlanks() {
    while (prv_take(' ') || prv_take('\t')) {
    }
  }

  // A comma or the end, with the blanks around it.
  bool separator() {
    skipBlanks();
    if (!prv_take(',')) return at_ == text_.size();
    skipBlanks();
    return true;
  }

  std::optional<Parameter> parameter() {
    const std::size_t start = at_;
    Parameter found{prv_token(), {}};
    if (!found.key.empty() && prv_take('=')) {
      found.value = prv_token();
      if (found.value.empty()) found.value = prv_quoted();
      if (!found.value.empty()) return found;
    }
    at_ = start;
    return {};
  }

  // A scheme with as many parameters as are followed by a separator, which is consumed too.
  std::optional<std::string_view> challenge() {
    skipBlanks();
    const std::size_t start = at_;
    if (prv_token().empty()) return {};
    std::optional<std::string_view> found;
    const auto ends = [&] {
      const std::string_view text = text_.substr(start, at_ - start);
      if (!separator()) return false;
      found = text;
      return true;
    };
    if (ends()) return found;
    std::size_t resume = at_;
    while (parameter() && ends()) resume = at_;
    at_ = resume;
    return found;
  }

 private:
  bool prv_take(char wanted) {
    if (at_ == text_.size() || text_[at_] != wanted) return false;
    ++at_;
    return true;
  }

  std::string_view prv_token() {
    constexpr std::string_view separators = "()<>@,;:\\\"/[]?={}";
    const std::size_t start = at_;
    for (; at_ < text_.size(); ++at_) {
      const unsigned char c = text_[at_];
      if (c <= ' ' || c >= 0x7F || separators.find(c) != separators.npos) break;
    }
    return text_.substr(start, at_ - start);
  }

  std::string_view prv_quoted() {
    const std::size_t start = at_;
    if (!prv_take('"')) return {};
    for (std::size_t i = at_; i < text_.size(); i += text_[i] == '\\' ? 2 : 1) {
      if (text_[i] != '"') continue;
      at_ = i + 1;
      return text_.substr(start, at_ - start);
    }
    return {};
  }

  const std::string_view text_;
  std::size_t at_ = 0;
};

}  // namespace

QaidDigestClient::QaidDigestClient(http::Multi& http, const crypto::KpCrypto& crypto,
                                   Options options, qaid::TokenManager::Token& token)
    : http_(http),
      crypto_(crypto),
      options_(std::move(options)),
      token_(token),
      self_(this, [](QaidDigestClient*) {}) {}

bool QaidDigestClient::send(Request request) {
  if (std::ranges::any_of(request.path,
                          [](unsigned char c) { return c == '"' || c == '\\' || c < ' '; })) {
    YUL_LOG(2) << logName << ": Can't send request. uri must not include quotes";
    return false;
  }
  return prv_send(std::make_shared<const Request>(std::move(request)), true);
}

bool QaidDigestClient::prv_send(const SharedRequest& request, bool allowRetry) {
  if (!token_.token() || !token_.secret()) {
    token_.getToken();
    YUL_LOG(5) << logName << ": Can't send request when token or secret is not set. "
               << "Will fetch a token and retry later";
    return false;
  }
  http::RequestOptions options;
  options.method = request->method;
  options.timeout = options_.timeout.count();
  options.maxResponseSize = options_.maxResponseSize;
  options.limitResponseSize = true;
  options.verifyTls = options_.verifyCertificate;
  options.collectHeaders = true;
  options.recordEffectiveUrl = true;
  options.logHeaders = false;
  if (request->method == http::Method::POST || request->method == http::Method::PUT) {
    options.addHeader("Content-Type", "application/json; charset=UTF-8");
    options.addHeader("Expect", "");
  }
  options.addHeader("X-Pavane-Client", request->clientHeader);
  options.entity = request->body;
  for (const auto& [name, value] : request->headers) options.addHeader(name, value);
  if (challenge_ && !prv_authorize(*request, options)) return false;

  const auto onResponse = [self = std::weak_ptr(self_), request,
                           allowRetry](const http::Response& response) {
    if (const auto client = self.lock()) client->prv_onResponse(request, allowRetry, response);
  };
  const std::string url = options_.baseUrl + request->path;
  if (http_.sendRequest(onResponse, url + request->query, options)) return true;
  YUL_LOG(2) << logName << ": Can't send request to url=" << url;
  return false;
}

bool QaidDigestClient::prv_authorize(const Request& request, http::RequestOptions& options) {
  std::ostringstream answer;
  try {
    answer << scheme << " username=\"" << options_.userName << "\", realm=\"" << challenge_->realm
           << "\", nonce=\"" << challenge_->nonce << "\", uri=\"" << request.path << "\", nc=\""
           << ++nonceCount_ << "\", response=\""
           << calculateDigest(*challenge_, *token_.secret(), request.method, request.path)
           << "\", opaque=\"" << challenge_->opaque << '"';
  } catch (const crypto::crypto_error& error) {
    YUL_LOG(2) << logName << ": Can't compute digest to send request to url=" << options_.baseUrl
               << request.path << ": " << error.what();
    return false;
  }
  options.addCredential("X-Pavane-Authorization", answer.str());
  options.addCredential("X-Pavane-User-Auth", "QAIDDigest " + *token_.token());
  return true;
}

void QaidDigestClient::prv_onResponse(const SharedRequest& request, bool allowRetry,
                                      const http::Response& response) {
  if (response.status != 401) {
    YUL_LOG(6) << logName << ": Not processing response. Passing to completionFunction";
  } else if (!allowRetry) {
    YUL_LOG(6) << logName
               << ": Authentication failed. Not processing response. Passing to completionFunction";
    token_.getToken();
  } else {
    YUL_LOG(6) << logName << ": Processing QAIDDigest authentication challenge";
    if (prv_acceptChallenge(response.headers.get("WWW-Authenticate")) && prv_send(request, false)) {
      return;
    }
  }
  if (request->completion) request->completion(response);
}

bool QaidDigestClient::prv_acceptChallenge(const std::string& header) {
  constexpr char refusal[] = ": Not processing 401 response. ";
  if (header.empty()) {
    YUL_LOG(3) << logName << refusal
               << "Missing WWW-Authenticate header. Passing to completionFunction";
    return false;
  }
  YUL_LOG(7) << logName << ": WWW-Authenticate=\"" << header << '"';
  const auto found = findDigestHeader(header);
  auto challenge = found ? parseDigestHeader(*found) : std::nullopt;
  if (!challenge) {
    YUL_LOG(3) << logName << refusal
               << (found ? "Missing required value in header=" : "Missing QAIDDigest. Header=")
               << '"' << header << '"';
    return false;
  }
  challenge_ = std::move(challenge);
  nonceCount_ = 0;
  return true;
}

std::string QaidDigestClient::calculateDigest(const Challenge& challenge, const std::string& secret,
                                              http::Method::type method,
                                              const std::string& uri) const {
  const auto md5 = [&](const std::string& text) {
    std::string digest, digits;
    crypto_.md5(text, digest);
    string::hex::encode(digits, digest);
    return digits;
  };
  constexpr char step[] = "::calculateDigest";
  const std::string account = options_.userName + ':' + challenge.realm;
  YUL_LOG(6) << logName << step << ": Calculating A1=MD5(" << account
             << ":*sensitive*:*sensitive*)";
  const std::string ha1 = md5(account + ':' + options_.password + ':' + secret);
  YUL_LOG(6) << logName << step << ": Calculated HA1=*sensitive*";  // it would let anybody in
  const std::string a2 = string::printed(method, ':', uri);
  YUL_LOG(6) << logName << step << ": Calculating A2=MD5(" << a2 << ')';
  const std::string ha2 = md5(a2);
  YUL_LOG(6) << logName << step << ": Calculated HA2=" << ha2;
  const std::string rest = ':' + challenge.nonce + ':' + ha2;
  YUL_LOG(6) << logName << step << ": Calculating digest=MD5(*sensitive*" << rest << ')';
  std::string response = md5(ha1 + rest);
  YUL_LOG(6) << logName << step << ": Calculated response=" << response;
  return response;
}

std::optional<std::string_view> QaidDigestClient::findDigestHeader(std::string_view header) {
  YUL_LOG(6) << logName << "::findDigestHeader: input=" << header;
  Scanner scanner(header);
  while (const auto challenge = scanner.challenge()) {
    YUL_LOG(7) << logName << "::findDigestHeader: checking " << *challenge;
    if (!challenge->starts_with(scheme)) continue;
    YUL_LOG(7) << logName << "::findDigestHeader: found=" << *challenge;
    return challenge;
  }
  YUL_LOG(7) << logName << "::findDigestHeader: no match";
  return {};
}

auto QaidDigestClient::parseDigestHeader(std::string_view challenge) -> std::optional<Challenge> {
  YUL_LOG(7) << logName << "::parseDigestHeader: input=" << challenge;
  if (!challenge.starts_with(scheme)) {
    YUL_LOG(7) << logName << "::parseDigestHeader: Header does not start with QAIDDigest";
    return {};
  }
  Scanner scanner(challenge.substr(scheme.size()));
  scanner.skipBlanks();
  std::optional<std::string> realm, nonce, opaque;
  for (auto found = scanner.parameter(); found && scanner.separator();
       found = scanner.parameter()) {
    auto [key, value] = *found;
    YUL_LOG(7) << logName << "::parseDigestHeader: match=" << key << '=' << value;
    YUL_LOG(7) << logName << "::parseDigestHeader: comparing key=" << key;
    if (value.size() > 2 && value.front() == '"') value = value.substr(1, value.size() - 2);
    if (key == "realm") realm = value;
    if (key == "nonce") nonce = value;
    if (key == "opaque") opaque = value;
  }
  if (!realm || !nonce || !opaque) return {};
  return Challenge{*realm, *nonce, *opaque};
}

}  // namespace yul::pavane
