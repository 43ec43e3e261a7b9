#include "services/goods/content.h"

#include <algorithm>
#include <charconv>
#include <cstdio>
#include <limits>

#include "ports/ui/message_sender.h"
#include "runtime/http/logged_url.h"
#include "runtime/json/writer.h"
#include "runtime/log/log.h"
#include "runtime/os/system_error.h"
#include "runtime/os/unlinker.h"
#include "runtime/text/uri.h"
#include "services/web.h"
#include "store/files.h"
#include "store/master_db.h"
#include "store/profile/profile.h"

namespace kmx::core::goods {
namespace {

constexpr std::string_view blanks = " \t\n\v\f\r";

data::VirtualGoodsUpdates loadState(db::MasterDb& db, const std::string& urlPrefix) {
  bool urlChanged;
  data::VirtualGoodsUpdates state(db, urlPrefix, urlChanged);
  const auto& config = db.config();
  if (urlChanged) {
    YUL_LOG(5) << logName << ": Removing all downloaded content due to server URL change";
    data::files::recreateDirectory(config.vgoodsDirectory, config.vgoodsDirectoryMode);
  } else {
    data::files::createDirectory(config.vgoodsDirectory, config.vgoodsDirectoryMode);
  }
  return state;
}

bool isWordCharacter(unsigned char c) { return (c < 0x80 && std::isalnum(c)) || c == '_'; }

// Items "name" or "name=value", joined by '&'.
bool isQuery(std::string_view text) {
  if (text.find_first_of(blanks) != text.npos) return false;
  for (;;) {
    const auto end = text.find('&');
    const auto name = text.substr(0, std::min(end, text.find('=')));
    if (name.empty() || !std::ranges::all_of(name, isWordCharacter)) return false;
    if (end == text.npos) return true;
    text.remove_prefix(end + 1);
  }
}

std::int64_t parseMaxAge(std::string_view header) {
  if (header.empty()) {
    YUL_LOG(4) << logName << ": Missing required Cache-Control response header";
    return 0;
  }
  constexpr std::string_view key = "max-age=";
  for (auto at = header.find(key); at != header.npos; at = header.find(key, at + 1)) {
    if (at && isWordCharacter(header[at - 1])) continue;
    const auto digits = header.find_first_not_of(blanks, at + key.size());
    if (digits == header.npos || header[digits] < '0' || header[digits] > '9') continue;
    std::int64_t seconds;
    if (std::from_chars(&header[digits], header.data() + header.size(), seconds).ec ==
        std::errc()) {
      return seconds;
    }
    YUL_LOG(4) << logName
               << ": Can't parse max-age integral value from Cache-Control header=" << header
               << "; perhaps too large";
    return 0;
  }
  YUL_LOG(4) << logName << ": Can't parse Cache-Control header=" << header
             << "; expecting it to match: \\bmax-age=\\s*(\\d+)";
  return 0;
}

std::int32_t computeExpiry(Content::Type::type type, const Response& response) {
  const std::int64_t now = data::now();
  const std::int64_t maxAge = std::min(parseMaxAge(response.headers.get("Cache-Control")),
                                       std::numeric_limits<std::int32_t>::max() - now);
  YUL_LOG(5) << logName << ": Setting available " << type << " content to expire " << maxAge
             << " seconds from now";
  return static_cast<std::int32_t>(now + maxAge);
}

std::optional<std::string> header(const Response& response, const char* name) {
  std::string value = response.headers.get(name);
  return value.empty() ? std::nullopt : std::optional(std::move(value));
}

}  // namespace

Content::Content(const VirtualGoodsManager::Neighbours& core,
                 const VirtualGoodsManager::Options& options)
    : ServiceClient(core, options),
      state_(loadState(core.db, urlPrefix_)),
      updateCheck_(core.loop,
                   {.owner = logName,
                    .subject = "content update check",
                    .timerName = "Virtual Goods Content Update Check",
                    .minInterval = options.minUpdateCheckInterval,
                    .maxInterval = options.maxUpdateCheckInterval},
                   [this] { prv_sendUpdateCheck(); }) {
  if (updateCheck_.isTooShort(PollTimer::Seconds(state_.minCheckInterval()))) {
    state_.update({.minCheckInterval = options.minUpdateCheckInterval.count()});
  }
}

void Content::request(const std::string& source, const std::string& cookie, Type::type type) {
  if (type != Type::ShopFront && type != Type::Attachments) {
    YUL_LOG(4) << logName << ": Ignoring content request for unknown content type=" << type;
    return;
  }
  Version& version = type == Type::ShopFront ? state_.shopFront() : state_.attachments();
  prv_getContent(version, [this, source, cookie, &version](bool success) {
    std::string message;
    yul::json::Object(message)
        .addObject("virtualGoodsContent")
        .add("cookie", cookie)
        .add("result", success ? "Success" : "Failure")
        .add("type", data::nameOf(version.type()))
        .add("path", version.path());
    core_.ui.sendMessage(message, "virtualGoodsContent", source);
  });
}

void Content::prv_getContent(Version& version, const Reply& reply) {
  const Type::type type = version.type();
  if (data::now() < version.expiry()) {
    YUL_LOG(5) << logName << ": Requested " << type
               << " content has not yet expired; no download required";
    return reply(true);
  }
  if (outstanding_.contains(type)) {
    YUL_LOG(4) << logName << ": Request to download " << type << " content is already outstanding";
    return reply(false);
  }
  if (parameters_.empty()) {
    YUL_LOG(4) << logName << ": Can't download " << type
               << " content; required virtual goods content parameters have not been specified";
    return reply(false);
  }
  const std::string url = urlPrefix_ + (type == Type::ShopFront ? "virtualgoods?" : "attachment?") +
                          parameters_ + prv_timestampItem("&timestamp=", version);
  const auto onResponse = [this, &version, reply](const Response& response) {
    outstanding_.erase(version.type());
    reply(prv_onContentResponse(response, version));
  };
  if (!pro_get(url, onResponse, version.entityTag())) {
    YUL_LOG(2) << logName << ": Unable to download " << type << " content; Can't send GET "
               << yul::http::loggedUrl(url);
    return reply(false);
  }
  outstanding_.insert(type);
}

std::string Content::prv_timestampItem(const char* name, const Version& version) {
  return version.timestamp().empty() ? "" : name + yul::string::uri::encode(version.timestamp());
}

bool Content::prv_onContentResponse(const Response& response, Version& version) {
  const Type::type type = version.type();
  if (response.status == 304) {
    YUL_LOG(5) << logName << ": Received " << response << " to download " << type
               << " content; no update available";
    if (!version.update(computeExpiry(type, response), {}, {})) {
      YUL_LOG(3) << logName << ": Unable to extend the expiry time for the existing " << type
                 << " content available; will remain expired";
    }
    return true;
  }
  if (response.status != 200) {
    YUL_LOG(4) << logName << ": Unable to download " << type << " content; received failure "
               << response;
    return false;
  }
  if (!prv_replaceFile(version, response.entity)) return false;
  const char* const timestamp =
      type == Type::ShopFront ? "X-KMX-Goods-CntNewTs" : "X-KMX-Goods-CntUpTs";
  if (version.update(computeExpiry(type, response), header(response, "ETag"),
                     header(response, timestamp))) {
    return true;
  }
  YUL_LOG(3) << logName << ": Unable to record " << type << " content received";
  return false;
}

bool Content::prv_replaceFile(const Version& version, const std::string& document) {
  yul::os::Unlinker temporary(version.path() + ".tmp");
  const bool written =
      web::saveFile(temporary.path(), document, options_.filePermissions) == web::Saved::Whole;
  if (!written || std::rename(temporary.path().c_str(), version.path().c_str())) {
    const int reason = errno;
    YUL_LOG(3) << logName << (written ? ": Failed to rename " : ": Failed to write ")
               << version.type()
               << (written ? " content file to " + version.path()
                           : " content to " + temporary.path())
               << ": " << yul::os::errorText(reason) << "; discarding";
    return false;
  }
  temporary.release();
  YUL_LOG(7) << logName << ": Wrote " << version.type() << " content to " << version.path();
  return true;
}

bool Content::setParameters(const std::string& parameters) {
  if (!parameters.empty() && !isQuery(parameters)) {
    YUL_LOG(3) << logName << ": Can't set invalid URL parameters=" << parameters;
    return false;
  }
  const bool hadNone = std::exchange(parameters_, parameters).empty();
  if (parameters.empty() && updateCheck_.isScheduled()) {
    YUL_LOG(5) << logName << ": Cancelling existing content update check";
    updateCheck_.cancel();
  } else if (hadNone && !parameters.empty() &&
             core_.profile.setupState() == data::SyncState::Success) {
    YUL_LOG(5) << logName << ": Re-starting content update check";
    startUpdateCheck();
  }
  return true;
}

void Content::writeParametersJson(std::string& element) const {
  yul::json::Object(element).add("name", "virtualGoodsContentParameters").add("value", parameters_);
}

}  // namespace kmx::core::goods
