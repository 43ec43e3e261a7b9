#include "platform/ares_ext.h"

#include <gmock/gmock.h>

TEST(DnsServers, ComeFromTheRegisteredFunction) {
  EXPECT_THAT(ares_external_dns_servers(), testing::IsEmpty());
  ares_set_external_dns_resolver([](ares_dns_add_fn add, void* a, void* b) {
    for (const char* server : {"10.0.0.1", "::1"}) {
      if (const int result = add(a, b, server)) return result;
    }
    return 13;
  });
  EXPECT_THAT(ares_external_dns_servers(), testing::ElementsAre("10.0.0.1", "::1"));
}
