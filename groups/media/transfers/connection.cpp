#include "groups/media/transfers/connection.h"

#include <boost/regex.hpp>

#include "groups/common/files.h"
#include "groups/common/profile.h"
#include "groups/common/text.h"
#include "runtime/guarded.h"
#include "runtime/http/logged_url.h"
#include "runtime/http/multi.h"
#include "runtime/io/async_loop.h"
#include "runtime/log/log.h"
#include "runtime/os/system_error.h"
#include "runtime/text/files.h"
#include "runtime/text/hex.h"
#include "security/kp_crypto.h"
#include "security/prefix.h"

namespace kgx::corvina {

namespace {

using std::filesystem::path;
using yul::http::Method;
using yul::http::RequestOptions;
using yul::http::Response;

constexpr char logName[] = "KGX::corvina::Connection";
constexpr char serviceHeader[] = "X-Corvina-Svc: kgx";
constexpr char octets[] = "application/octet-stream";
constexpr char form[] = "application/x-www-form-urlencoded";
constexpr std::uint32_t maxAnswerSize = 2 << 20;  // bytes; members make pictures of 200 kB at most

// The pattern's first group. A text that is too hard for the matcher has none.
std::optional<std::string> find(const char* pattern, const std::string& text) try {
  boost::smatch match;
  if (!boost::regex_search(text, match, boost::regex(pattern))) return {};
  return match[1].str();
} catch (const std::runtime_error&) {
  return {};
}

void logUnparsed(const char* what, const std::string& body) {
  YUL_LOG(2) << logName << ": Failed to parse " << what << " - " << body.size() << " bytes";
}

// The store answers a failed login with 200, too. Any other page isn't the store's.
std::uint32_t statusOfPage(const std::string& body) {
  const bool refused = body.find(R"(<loginResults result="1")") != body.npos;
  if (refused) YUL_LOG(2) << logName << ": Failed login";
  return refused ? 403 : 500;
}

void completeWith(const Connection::Caller& caller, const std::optional<std::string>& result,
                  const char* what, const std::string& body) {
  if (result) return caller.complete(200, *result);
  logUnparsed(what, body);
  caller.complete(statusOfPage(body), {});
}

bool isNumber(std::string_view text) {
  return !text.empty() && text.find_first_not_of("0123456789") == text.npos;
}

}  // namespace

Connection::Connection(Neighbours neighbours, Options options)
    : options(std::move(options)), core_(neighbours) {}

bool Connection::prv_mayBegin(const Caller& caller, const char* operation) const {
  if (core_.profile.blocked) {
    YUL_LOG(2) << logName << "::" << operation
               << " - kgx is PIN blocked.  No messages will be sent";
    return false;
  }
  YUL_LOG(5) << logName << "::" << operation << ": " << caller.requestId;
  return true;
}

RequestOptions Connection::prv_options() const {
  YUL_LOG(6) << logName << ": Verify Peer: " << options.verifyPeer
             << " : CA Path: " << options.caPath << " : Timeout: " << options.timeout.count()
             << " : Cipher List: " << options.cipherList
             << " : User Agent: User-Agent: " << options.userAgent;
  RequestOptions request;
  request.timeout = std::chrono::milliseconds(options.timeout).count();
  request.verifyTls = options.verifyPeer;
  request.caPath = options.caPath;
  request.cipherList = options.cipherList;
  request.maxResponseSize = maxAnswerSize;
  request.limitResponseSize = true;
  request.addHeader("User-Agent", options.userAgent);
  return request;
}

RequestOptions Connection::prv_storeOptions(const Access& access, const char* contentType) const {
  RequestOptions request = prv_options();
  request.method = Method::POST;
  request.headers.push_back(serviceHeader);
  request.addHeader("Content-Type", contentType);
  request.credentials.push_back(access.authHeader);
  return request;
}

void Connection::prv_send(const Caller& caller, const char* answer, const std::string& url,
                          const RequestOptions& request, Handler onSuccess) {
  core_.http.sendRequest(
      [caller, answer, onSuccess = std::move(onSuccess)](Response& response) {
        YUL_LOG(5) << logName << answer << " id=" << caller.requestId
                   << " status=" << response.status;
        const auto owner = caller.owner.lock();
        owner&& response.status == 200 ? onSuccess(response) : caller.complete(response.status, {});
      },
      url, request);
}

void Connection::prv_refuse(const Caller& caller) {
  core_.loop.schedule([caller] { yul::guarded(logName, [&] { caller.complete(400, {}); }); },
                      "Connection_complete", {});
}

// Both ways. No two pictures have the same key, so the counter may begin at 0.
std::string Connection::prv_crypt(const Secret& secret, const std::string& bytes) const {
  using namespace yul::crypto;
  const Prefix prefix =
      makeGroupMemberPrefix(secret.sender, secret.groupName, 2, {}, {}, PrefixFlags::Second);
  std::string key, output;
  core_.crypto.deriveKey(
      "File Encryption",
      prefix + utils::fromUint64(secret.timestamp) + secret.groupKey.value_or(""), 32, key);
  core_.crypto.encrypt(key, bytes, std::string(16, '\0'), output);
  return output;
}

void Connection::requestUpload(const Caller& caller, const Access& access, const Secret& secret,
                               const path& file, const std::string& md5) {
  if (!prv_mayBegin(caller, "requestUpload")) return;
  std::string url = access.url + "/pelta/FlashPutFile?filename=" + file.filename().string() +
                    "&PIN=" + yul::pin::toUpper(secret.sender.text());
  if (!md5.empty()) yul::string::hex::encode(url += "&attrName=orgMd5Hash&attrValue=", md5, true);

  RequestOptions request = prv_storeOptions(access, octets);
  if (!utils::file::readFromFile(file, request.entity)) return prv_refuse(caller);
  std::string length;
  if (secret.groupKey) try {
      request.entity = prv_crypt(secret, request.entity);
      length = ':' + std::to_string(request.entity.size());
    } catch (const yul::crypto::crypto_error& error) {
      YUL_LOG(2) << logName << "::requestUpload - could not encrypt image: " << error.what();
      return prv_refuse(caller);
    }

  const auto answered = [caller, length](Response& response) {
    YUL_LOG(6) << logName << "::prv_uploadResponse results=" << response.entity.size() << " bytes";
    auto fileId = find(R"re(fileId="([0-9]+)")re", response.entity);
    if (fileId) {
      *fileId += length;
      YUL_LOG(6) << logName << "::prv_uploadResponse fileId=" << *fileId;
    }
    completeWith(caller, fileId, "fileId", response.entity);
  };
  prv_send(caller, "::prv_uploadResponse - Upload", url, request, answered);
}

void Connection::requestDownload(const Caller& caller, const Access& access, const Secret& secret,
                                 const path& file, const std::string& fileId) {
  if (!prv_mayBegin(caller, "requestDownload")) return;
  const auto colon = fileId.find(':');
  const std::string storeId = fileId.substr(0, colon);
  const std::string digits = colon == fileId.npos ? "0" : fileId.substr(colon + 1);
  if (!isNumber(storeId) || !isNumber(digits)) {
    YUL_LOG(2) << logName << "::requestDownload - invalid file id '" << utils::escape(fileId)
               << "'";
    return prv_refuse(caller);
  }
  const auto length = utils::toNumberOr<std::uint64_t>(digits, -1);  // 0: it isn't encrypted

  RequestOptions request = prv_storeOptions(access, octets);
  request.method = Method::GET;
  const std::string url = access.url + "/pelta/FlashGetFile?fileId=" + storeId +
                          "&PIN=" + yul::pin::toUpper(core_.profile.pin.text());
  const auto answered = [=, this](Response& response) {
    // An encrypted picture may begin with any byte.
    if (length ? response.entity.size() != length : response.entity.empty() || !response.isGood()) {
      YUL_LOG(2) << logName << ": downloaded data is not the reported size - aborting!";
      return caller.complete(statusOfPage(response.entity), {});
    }
    try {
      if (length) response.entity = prv_crypt(secret, response.entity);
    } catch (const yul::crypto::crypto_error& error) {
      YUL_LOG(2) << logName << "::requestDownload - could not encrypt image: " << error.what();
      return caller.complete(500, {});
    }
    caller.complete(prv_save(file, response.entity), {});
  };
  prv_send(caller, "::prv_downloadResponse - Download", url, request, answered);
}

// A full disk here must not count as the file's fault: that would take it from all members.
std::uint32_t Connection::prv_save(const path& file, const std::string& bytes) const {
  if (!yul::string::writeFile(options.temporaryFile, bytes, options.fileMode.mode)) {
    YUL_LOG(2) << logName << ": Can't create file=" << file << ": " << yul::os::errorText(errno);
    return 500;
  }
  utils::file::change_permissions(options.temporaryFile, options.fileMode);
  if (!utils::file::rename(options.temporaryFile, file)) return 500;
  YUL_LOG(6) << logName << "::prv_downloadResponse file=" << file;
  return 200;
}

void Connection::registerId(const Caller& caller, const Access& access) {
  if (!prv_mayBegin(caller, "registerPin")) return;
  prv_send(caller, "::prv_corvinaResponse - RegisterPin",
           access.url +
               "/pelta/FlashSetAttribute?PIN=" + yul::pin::toUpper(core_.profile.pin.text()) +
               "&type=client&name=pinRegistered&value=true",
           prv_storeOptions(access, form), [caller](Response&) { caller.complete(200, {}); });
}

void Connection::getAuthToken(const Caller& caller, const Access& access) {
  if (!prv_mayBegin(caller, "getAuthToken")) return;
  prv_send(caller, "::prv_corvinaResponse - GetAuthToken",
           access.url + "/pelta/FlashGetAuthzToken?" +
               "type=ref&scope=kgx-client&oneTimeUse=true&tokenDuration=3600",
           prv_storeOptions(access, form), [caller](Response& response) {
             completeWith(caller,
                          find(R"re(authHeader value="([a-zA-Z0-9:+/]*=*)")re", response.entity),
                          "token", response.entity);
           });
}

void Connection::getMccUrl(const Caller& caller, const std::string& serviceUrl) {
  if (!prv_mayBegin(caller, "getMccUrl")) return;
  RequestOptions request = prv_options();
  request.method = Method::POST;
  request.headers.push_back(serviceHeader);
  request.entity = "attr=ipAddrToCountryCodeConverter";
  const auto answered = [this, caller](Response& response) {
    constexpr char pattern[] = R"re(name="ipAddrToCountryCodeConverter" value=")re"
                               R"re((((http)s?:\/\/)([\w\.\-]+:[0-9]+)?)re"  // with a port
                               R"re(([\w\.\-]*(\/)?)*(\w)*\??(\&?\w+=\w+)*)")re";
    if (const auto url = find(pattern, response.entity)) return prv_lookupMcc(caller, *url);
    logUnparsed("MCC URL", response.entity);
    caller.complete(400, {});
  };
  prv_send(caller, "::prv_corvinaResponse - GetMccUrl", serviceUrl, request, answered);
}

void Connection::prv_lookupMcc(const Caller& caller, const std::string& url) {
  YUL_LOG(6) << logName << "::prv_corvinaResponse MCC URL=" << yul::http::loggedUrl(url);
  if (!prv_mayBegin(caller, "prv_lookupMcc")) return;
  RequestOptions request = prv_options();
  request.collectHeaders = true;
  const auto answered = [caller](Response& response) {
    const std::string mcc = response.headers.get("MCC");
    if (mcc.empty()) {
      YUL_LOG(2) << logName << ": Failed to find MCC";
      return caller.complete(400, {});
    }
    YUL_LOG(7) << logName << "::prv_corvinaResponse MCC=" << mcc;
    caller.complete(200, mcc);
  };
  prv_send(caller, "::prv_corvinaResponse - LookupMcc", url, request, answered);
}

std::string Connection::computeMd5Hash(const path& file) const try {
  std::string bytes, digest;
  if (utils::file::readFromFile(file, bytes)) core_.crypto.md5(bytes, digest);
  return digest;
} catch (const yul::crypto::crypto_error& error) {
  YUL_LOG(2) << logName << "::computeMd5Hash - could not compute hash: " << error.what();
  return {};
}

}  // namespace kgx::corvina
