#include "runtime/http/logged_url.h"

namespace yul::http {

namespace {

constexpr std::string_view hidden = "*sensitive*";

// Takes from the text what stands before the first of these characters, or all of it.
std::string_view takeUpTo(std::string_view& text, std::string_view ends) {
  const std::string_view taken = text.substr(0, text.find_first_of(ends));
  text.remove_prefix(taken.size());
  return taken;
}

std::string withoutLogin(std::string_view address) {
  std::string shown(address);
  const auto slashes = address.find("://");
  const auto server = slashes == address.npos ? 0 : slashes + 3;
  const auto at = address.substr(server, address.find('/', server) - server).rfind('@');
  return at == address.npos ? shown : shown.replace(server, at, hidden);
}

}  // namespace

std::string loggedUrl(std::string_view url) {
  std::string shown = withoutLogin(takeUpTo(url, "?#"));
  while (!url.empty() && url.front() != '#') {
    shown += url.front();
    url.remove_prefix(1);
    const std::string_view parameter = takeUpTo(url, "&#");
    // Without a '=' all of it may be a value.
    const auto equals = parameter.find('=');
    const auto name = parameter.substr(0, equals == parameter.npos ? 0 : equals + 1);
    shown += name;
    if (name != parameter) shown += hidden;
  }
  if (!url.empty()) (shown += '#') += hidden;
  return shown;
}

}  // namespace yul::http
