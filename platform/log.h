#pragma once

#ifdef __cplusplus
extern "C" {
#endif

// Writes an entry to the system log, here the standard error output. Priorities run from 2,
// verbose, to 7, fatal. From any thread.
int __android_log_print(int priority, const char* tag, const char* format, ...)
    __attribute__((format(printf, 3, 4)));

#ifdef __cplusplus
}
#endif
