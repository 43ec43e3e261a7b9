#pragma once

#include <stdint.h>

#ifdef __cplusplus
extern "C" {
#endif

// Carries messages to the relay and from it. All calls and callbacks happen on one thread: the
// library gives out descriptors to watch, is told what happens on them, and calls back from inside
// that call only. During the first two calls it asks for descriptors, nothing else.
typedef void* marlow_transport_handle;

enum {
  MARLOW_TRANSPORT_DISCONNECTED = 1,
  MARLOW_TRANSPORT_CONNECTED = 2,
  MARLOW_TRANSPORT_NOT_INITIALIZED = 4,
};
enum {  // of descriptors
  MARLOW_TRANSPORT_READ = 1,
  MARLOW_TRANSPORT_WRITE = 2,
  MARLOW_TRANSPORT_HANGUP = 4,
  MARLOW_TRANSPORT_ERROR = 8,
  MARLOW_TRANSPORT_IGNORE = 16,  // stop watching
};

// Valid during the callback. Texts are never null; data may be, without a length.
typedef struct marlow_transport_message_in {
  const char* addr;  // of the sender: a PIN, or a server
  const char* qual;  // may be empty
  uint32_t id;
  const char* content_type;
  const void* data;
  uint32_t length;
  int32_t timestamp;
  uint32_t receipt_id;
} marlow_transport_message_in;

typedef struct marlow_transport_delivery_info {
  uint32_t id;
  const char* content_type;
  int delivery_status;  // 0 error, 1 acked: the relay has it, 2 delivered
  int delivery_error;
  const char** destinations;
  uint32_t num_destinations;
  const int64_t* last_active_timestamps;  // one for each destination
} marlow_transport_delivery_info;

typedef struct marlow_transport_message_out {
  const char* to;
  const char** destinations;  // null only when there are none
  uint32_t num_destinations;
  const char* content_type;
  uint32_t message_type, message_subtype, id;
  const void* data;
  uint32_t length;
  uint32_t delivery_info_request;  // 0 none, 1 acked, 2 acked or error, 3 all
  const char* annotation;          // may be null
} marlow_transport_message_out;

typedef struct marlow_transport_queued_message {
  uint32_t id;
  const char* content_type;
} marlow_transport_queued_message;

typedef struct marlow_transport_queued_message_list {
  uint32_t num_queued_messages;
  marlow_transport_queued_message* queued_messages;
} marlow_transport_queued_message_list;

typedef void (*marlow_transport_receive_cb)(void* ctx, const marlow_transport_message_in*);
typedef void (*marlow_transport_delivery_cb)(void* ctx, const marlow_transport_delivery_info*);
typedef void (*marlow_transport_fd_cb)(void* ctx, int fd, unsigned events);
typedef void (*marlow_transport_status_cb)(void* ctx, int state);

marlow_transport_handle marlow_transport_get_transport_handle(void* ctx,
                                                              marlow_transport_receive_cb,
                                                              marlow_transport_delivery_cb,
                                                              marlow_transport_fd_cb,
                                                              marlow_transport_status_cb);
int marlow_transport_initialize(marlow_transport_handle);  // 1 for success

// 0 when the library has taken the message, which it keeps while there is no connection; 1 when it
// has no room now, 2 when it can't be sent. Copies what it keeps.
int marlow_transport_send(marlow_transport_handle, const marlow_transport_message_out*);

// What became of a received message: 0 delivered, 1 not. One whose callback returns without an
// answer counts as not delivered.
void marlow_transport_send_delivery_result(marlow_transport_handle, uint32_t receipt_id, int result,
                                           uint32_t id, const char* content_type);

void marlow_transport_fd_event(marlow_transport_handle, int fd, unsigned events);

// What was taken but hasn't reached the relay. 1 for success; free a list that isn't empty.
int marlow_transport_get_queued_messages(marlow_transport_handle,
                                         marlow_transport_queued_message_list*);
void marlow_transport_free_queued_message_list(marlow_transport_queued_message_list*);

int marlow_transport_set_remote_configuration(marlow_transport_handle, const void* data,
                                              uint32_t length);  // 0 for success
void marlow_transport_shutdown(marlow_transport_handle);         // frees the handle

#ifdef __cplusplus
}
#endif
