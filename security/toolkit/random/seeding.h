#pragma once

#include <cstddef>
#include <cstdint>

namespace qe {

struct Context;

// Folds bytes from many sources onto a buffer.
class SeedMixer {
 public:
  SeedMixer(uint8_t* buffer, size_t length) : buffer_(buffer), length_(length) {}

  void mix(const void* data, size_t length);
  // For data with long runs of zeros: a run counts as one byte, which holds its length, and a
  // single zero not at all.
  void mixRuns(const void* data, size_t length);

  size_t mixed() const { return mixed_; }

 private:
  uint8_t* buffer_;
  size_t length_;
  size_t mixed_ = 0;
};

// `qe_SeedFromSystem` with another random device.
uint32_t seedFrom(const char* randomDevice, uint32_t* length, uint8_t* buffer, Context*);

}  // namespace qe
