#pragma once

#ifdef __cplusplus
extern "C" {
#endif

// Identity tokens for the services of an account.
typedef int ids_result_t;
typedef struct ids_provider ids_provider_t;
struct ids_token_param_s {
  const char *name, *value;
};
typedef void (*ids_token_cb)(unsigned id, const char* token, int count,
                             const struct ids_token_param_s* params, void* user);
typedef void (*ids_failure_cb)(unsigned id, ids_result_t result, const char* message, void* user);

enum { IDS_NO_ACCOUNT = 50003 };  // there may be one later

// 0 when the request is accepted: its id is written first, then one of the callbacks comes, on a
// thread of the library. The token's parameters are TOKEN_SECRET and EXPIRES_IN, in seconds.
ids_result_t ids_get_token(ids_provider_t* provider, const char* provider_name, const char* scope,
                           ids_token_cb, ids_failure_cb, void* user, unsigned* request_id);

#ifdef __cplusplus
}
#endif
