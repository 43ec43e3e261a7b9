#pragma once

#include <stdint.h>

#ifdef __cplusplus
extern "C" {
#endif

// Short messages between the components of a device, each a subscriber of its own name. All memory
// comes from malloc.
typedef struct platform_publish_msg {
  char *to, *from, *type;
  void* data;
  uint32_t size;
} platform_publish_msg;

enum {
  PLATFORM_PUBLISH_MESSAGE = 3,
  PLATFORM_PUBLISH_EMPTY = 4,
  PLATFORM_PUBLISH_FATAL = 5,  // the subscription is lost
};

// A descriptor that is readable while messages wait, or -1.
int platform_publish_open(const char* subscriber);
// One of the values above, or the number of an error that only concerns this message.
int platform_publish_read(const char* subscriber, platform_publish_msg** msg);
int platform_publish_write(platform_publish_msg* msg);  // takes it over; 0 for success
int platform_publish_close(const char* subscriber);     // -1 when it wasn't open
void platform_publish_free_msg(platform_publish_msg** msg);

#ifdef __cplusplus
}
#endif
