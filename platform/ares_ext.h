#pragma once

#ifdef __cplusplus
#include <string>
#include <vector>

extern "C" {
#endif

// Where the resolver gets the device's DNS servers from: a function that calls add for each of
// them, with the two pointers, until one answers other than 0.
typedef int (*ares_dns_add_fn)(void* a, void* b, const char* address);
typedef int (*ares_dns_servers_fn)(ares_dns_add_fn add, void* a, void* b);

void ares_set_external_dns_resolver(ares_dns_servers_fn servers);

#ifdef __cplusplus
}

// The servers that the function gives now.
std::vector<std::string> ares_external_dns_servers();
#endif
