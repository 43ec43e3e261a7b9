#include "services/web.h"

#include <fcntl.h>
#include <unistd.h>

#include "runtime/http/response.h"
#include "runtime/os/file.h"
#include "runtime/os/permissions.h"
#include "runtime/os/system_error.h"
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

std::string entityOf(const yul::http::Response& response) {
  return std::to_string(response.entity.size()) + " bytes";
}

Saved saveFile(const std::string& path, std::string_view bytes,
               const yul::os::Permissions& mode) try {
  yul::os::File file(path, O_WRONLY | O_CREAT | O_TRUNC, mode.mode);
  const auto discard = [&](Saved failure) {
    const yul::os::SavedErrno reason;
    ::unlink(path.c_str());
    return failure;
  };
  if (!mode.apply(file)) return discard(Saved::NoPermissions);
  const auto count =
      yul::os::retry([&] { return ::write(file.descriptor(), bytes.data(), bytes.size()); });
  if (count >= 0 && count < std::ssize(bytes)) errno = ENOSPC;  // a short write sets none
  if (count == std::ssize(bytes) && yul::os::closeNoIntr(file.release())) return Saved::Whole;
  return discard(Saved::NotWritten);
} catch (const yul::os::system_error& error) {
  errno = error.code();
  return Saved::NotOpened;
}

}  // namespace kmx::core::web
