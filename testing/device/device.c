// Loaded into a phone before the C library: a device whose clocks show other times than this
// machine's, whose disk may be full, and whose name server may be silent. The file that the
// environment variable KMX_DEVICE names says so, and may change at any time.
#define _GNU_SOURCE
#include <dlfcn.h>
#include <errno.h>
#include <fcntl.h>
#include <netdb.h>
#include <stdbool.h>
#include <stdint.h>
#include <stdlib.h>
#include <sys/mman.h>
#include <sys/stat.h>
#include <sys/statvfs.h>
#include <sys/syscall.h>
#include <sys/time.h>
#include <time.h>
#include <unistd.h>

static const volatile struct {
  int64_t ahead;  // seconds, of the clock of the day
  int64_t slept;  // the same, of the device
  int64_t isFull;
  int64_t isNameless;
} * device;

__attribute__((constructor)) static void begin(void) {
  const char* const path = getenv("KMX_DEVICE");
  const int file = path ? open(path, O_RDONLY | O_CLOEXEC) : -1;
  if (file < 0) return;
  void* const mapped = mmap(NULL, sizeof *device, PROT_READ, MAP_SHARED, file, 0);
  if (mapped != MAP_FAILED) device = mapped;
  close(file);
}

int clock_gettime(clockid_t clock, struct timespec* time) {
  const int result = (int)syscall(SYS_clock_gettime, clock, time);
  if (result || !device) return result;
  if (clock == CLOCK_REALTIME) time->tv_sec += device->ahead;
  if (clock == CLOCK_BOOTTIME) time->tv_sec += device->slept;
  return 0;
}

time_t time(time_t* out) {
  struct timespec now;
  clock_gettime(CLOCK_REALTIME, &now);
  if (out) *out = now.tv_sec;
  return now.tv_sec;
}

int gettimeofday(struct timeval* restrict now, void* restrict zone) {
  (void)zone;
  struct timespec precise;
  clock_gettime(CLOCK_REALTIME, &precise);
  now->tv_sec = precise.tv_sec;
  now->tv_usec = precise.tv_nsec / 1000;
  return 0;
}

static bool lacksRoom(int file) {
  struct stat status;
  if (!device || !device->isFull || file <= 2 || fstat(file, &status) || !S_ISREG(status.st_mode))
    return false;
  errno = ENOSPC;
  return true;
}

ssize_t write(int file, const void* data, size_t size) {
  return lacksRoom(file) ? -1 : syscall(SYS_write, file, data, size);
}

ssize_t pwrite(int file, const void* data, size_t size, off_t at) {
  return lacksRoom(file) ? -1 : syscall(SYS_pwrite64, file, data, size, at);
}

ssize_t pwrite64(int file, const void* data, size_t size, off64_t at) {
  return pwrite(file, data, size, at);
}

int statvfs(const char* restrict path, struct statvfs* restrict result) {
  int (*const real)(const char*, struct statvfs*) =
      (int (*)(const char*, struct statvfs*))dlsym(RTLD_NEXT, "statvfs");
  const int failed = real(path, result);
  if (!failed && device && device->isFull) result->f_bavail = 0;
  return failed;
}

int getaddrinfo(const char* restrict host, const char* restrict service,
                const struct addrinfo* restrict hints, struct addrinfo** restrict result) {
  while (device && device->isNameless) sleep(1);
  int (*const real)(const char*, const char*, const struct addrinfo*, struct addrinfo**) =
      (int (*)(const char*, const char*, const struct addrinfo*, struct addrinfo**))dlsym(
          RTLD_NEXT, "getaddrinfo");
  return real(host, service, hints, result);
}
