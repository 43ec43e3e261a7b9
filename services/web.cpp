#include "services/web.h"

#include "runtime/os/permissions.h"
#include "runtime/os/system_error.h"
#include "runtime/os/unlinker.h"
#include "runtime/text/files.h"
#include "runtime/text/uri.h"

namespace kmx::core::web {

std::string withSlash(std::string urlPrefix) {
  if (!urlPrefix.empty() && urlPrefix.back() != '/') urlPrefix += '/';
  return urlPrefix;
}

std::string pathSegment(std::string_view text) {
  if (text == ".") return "%2e";
  if (text == "..") return "%2e%2e";
  return yul::string::uri::encode(text);
}

yul::http::RequestOptions requestOptions(const std::string& userAgent,
                                         std::chrono::milliseconds timeout,
                                         std::uint32_t maxResponseSize) {
  yul::http::RequestOptions options;
  options.timeout = timeout.count();
  options.maxResponseSize = maxResponseSize;
  options.limitResponseSize = true;
  options.collectHeaders = true;
  options.addHeader("User-Agent", userAgent);
  return options;
}

bool saveFile(const std::string& path, std::string_view bytes, const yul::os::Permissions& mode) {
  if (!yul::string::writeFile(path, bytes, mode.mode)) return false;
  if (mode.apply(path)) return true;
  const yul::os::SavedErrno reason;
  const yul::os::Unlinker discarded(path);
  return false;
}

}  // namespace kmx::core::web
