#include "platform/ares_ext.h"

#include <atomic>

namespace {
std::atomic<ares_dns_servers_fn> resolver;
}

void ares_set_external_dns_resolver(ares_dns_servers_fn servers) { resolver = servers; }

std::vector<std::string> ares_external_dns_servers() {
  std::vector<std::string> servers;
  const auto add = [](void* list, void*, const char* address) {
    static_cast<std::vector<std::string>*>(list)->emplace_back(address);
    return 0;
  };
  if (const auto function = resolver.load()) function(add, &servers, nullptr);
  return servers;
}
