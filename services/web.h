#pragma once

#include <chrono>
#include <cstdint>
#include <string>
#include <string_view>

#include "runtime/http/request_options.h"

namespace yul::os {
struct Permissions;
}

namespace yul::http {
struct Response;
}

// What the clients of all web services need.
namespace kmx::core::web {

std::string withSlash(std::string urlPrefix);  // at its end, unless it is empty

// Percent-encoded so that it stays one segment of a URL's path, whatever it holds.
std::string pathSegment(std::string_view text);

// For a GET that keeps the headers of its answer.
yul::http::RequestOptions requestOptions(const std::string& userAgent,
                                         std::chrono::milliseconds timeout,
                                         std::uint32_t maxResponseSize);

// What a log shows in place of the entity, which may hold people's words and secrets.
std::string entityOf(const yul::http::Response& response);

// Writes the file whole and with these permissions; or leaves none, with the reason in errno.
enum class Saved { Whole, NotOpened, NoPermissions, NotWritten };
Saved saveFile(const std::string& path, std::string_view bytes, const yul::os::Permissions& mode);

}  // namespace kmx::core::web
