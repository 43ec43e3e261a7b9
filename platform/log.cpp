#include "platform/log.h"

#include <unistd.h>

#include <algorithm>
#include <cstdarg>
#include <cstdio>

int __android_log_print(int priority, const char* tag, const char* format, ...) {
  char entry[2048];  // one write each, so that the entries of threads and processes don't mix
  const int last = sizeof entry - 1;
  int size = std::snprintf(entry, sizeof entry, "%c %s: ", "??VDIWEF"[priority & 7], tag);
  size = std::min(size, last);
  std::va_list arguments;
  va_start(arguments, format);
  size += std::max(0, std::vsnprintf(entry + size, sizeof entry - size, format, arguments));
  va_end(arguments);
  size = std::min(size, last);
  entry[size++] = '\n';
  return static_cast<int>(::write(2, entry, size));
}
