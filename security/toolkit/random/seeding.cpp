/*
 * Fills a caller's buffer with seed bytes, from a random device if it delivers enough and
 * otherwise also from the clock, file metadata, resource usage and login records. The sources are
 * folded onto the buffer through one SeedMixer, whose count of bytes decides whether the fallback
 * runs and whether the result is long enough.
 */
#include <dirent.h>
#include <fcntl.h>
#include <sys/resource.h>
#include <sys/stat.h>
#include <sys/time.h>
#include <unistd.h>

#include <algorithm>
#include <atomic>
#include <cstdio>
#include <memory>

#include "runtime/os/file.h"
#include "security/toolkit/api.h"
#include "security/toolkit/random/seeding.h"

namespace qe {

void SeedMixer::mix(const void* data, size_t length) {
  const auto* bytes = static_cast<const u8*>(data);
  // The position runs on across calls and wraps: in a buffer of 4, the fifth byte is XORed onto
  // the first. The length must not be 0, and the buffer needs defined contents beforehand, which
  // is why seedFrom clears it.
  for (size_t i = 0; i < length; ++i) buffer_[mixed_++ % length_] ^= bytes[i];
}

void SeedMixer::mixRuns(const void* data, size_t length) {
  const auto* bytes = static_cast<const u8*>(data);
  u8 zeros = 0;
  for (size_t i = 0; i < length; ++i) {
    if (!bytes[i]) {
      ++zeros;
      continue;
    }
    // The bytes 5, 0, 0, 0, 7 are mixed as 5, 3, 7, while 5, 0, 7 becomes 5, 7.
    if (zeros >= 2) {
      zeros %= 255;
      mix(&zeros, 1);
    }
    mix(bytes + i, 1);
    zeros = 0;
  }
  // A run at the end has no byte after it that would bring out its length.
  if (zeros >= 2) mix(&zeros, 1);
}

namespace {

yul::os::Descriptor openFile(const char* path) {
  return yul::os::Descriptor(open(path, O_RDONLY | O_CLOEXEC));
}

// What was read, 0 after a failure.
size_t readSome(const yul::os::Descriptor& file, void* buffer, size_t length) {
  // With failures turned into 0, mixFile ends its loop on an error just as at the end of the file.
  return std::max<ssize_t>(read(file.descriptor(), buffer, length), 0);
}

void mixFolder(const char* folder, SeedMixer& mixer) {
  const std::unique_ptr<DIR, int (*)(DIR*)> listing(opendir(folder), closedir);
  if (!listing) return;
  while (const dirent* entry = readdir(listing.get())) {
    char path[4352];
    struct stat status {};
    const int length = std::snprintf(path, sizeof path, "%s/%s", folder, entry->d_name);
    if (length < 0 || static_cast<size_t>(length) >= sizeof path) continue;
    if (stat(path, &status) == 0) mixer.mixRuns(&status, sizeof status);
  }
}

void mixFile(const char* path, SeedMixer& mixer) {
  const yul::os::Descriptor file = openFile(path);
  char chunk[1024];
  while (const size_t count = readSome(file, chunk, sizeof chunk)) mixer.mixRuns(chunk, count);
}

// Fills the buffer from what changes in a system, when there is no random device.
void mixSystem(SeedMixer& mixer) {
  timeval now{};
  if (gettimeofday(&now, nullptr) == 0) mixer.mixRuns(&now, sizeof now);
  static std::atomic<u8> calls = 0;
  // Sets apart calls that fall into the same clock tick. The first call's 0 adds no byte, since
  // mixRuns drops a single zero.
  const u8 call = calls++;
  mixer.mixRuns(&call, 1);
  mixFolder("/etc/", mixer);
  mixFolder("/tmp/", mixer);
  for (const int who : {RUSAGE_SELF, RUSAGE_CHILDREN}) {
    rusage usage{};
    if (getrusage(who, &usage) == 0) mixer.mixRuns(&usage, sizeof usage);
  }
  mixFile("/var/run/utmp", mixer);
  mixFile("/var/log/wtmp", mixer);
}

}  // namespace

u32 seedFrom(const char* randomDevice, u32* length, u8* buffer, Context* ctx) {
  if (!buffer) return nullBuffer;
  if (!length) return nullOutputLength;
  if (!*length) return zeroLength;
  if (!ctx) return nullContext;
  qe_CtxMemSet(buffer, 0, *length, ctx);
  if (*length > INT32_MAX) return invalidValue;

  SeedMixer mixer(buffer, *length);
  if (const Scratch<u8> random(*length, ctx); random) {
    mixer.mix(random.get(), readSome(openFile(randomDevice), random.get(), *length));
  }
  // A device that gave 20 of 32 bytes leaves 12 to go, and the system's bytes start at position
  // 20. Without scratch memory they start at 0.
  if (mixer.mixed() < *length) mixSystem(mixer);
  return mixer.mixed() < *length ? seedTooShort : success;
}

}  // namespace qe

uint32_t qe_SeedFromSystem(uint32_t* length, uint8_t* buffer, qe::Context* ctx) {
  return qe::seedFrom("/dev/urandom", length, buffer, ctx);
}
