#pragma once

#include <gmock/gmock.h>

#include <cstring>
#include <map>
#include <random>
#include <string>
#include <string_view>
#include <vector>

#include "security/toolkit/context.h"
#include "testing/hex.h"

namespace testing {

using Bytes = std::vector<uint8_t>;

inline Bytes bytesOf(std::string_view hex) {
  const std::string bytes = testing_support::fromHex(hex);
  return {bytes.begin(), bytes.end()};
}

inline Bytes operator+(Bytes a, const Bytes& b) {
  a.insert(a.end(), b.begin(), b.end());
  return a;
}

inline Bytes randomBytes(std::mt19937& random, size_t count) {
  Bytes bytes(count);
  for (uint8_t& byte : bytes) byte = random();
  return bytes;
}

// A toolkit context whose memory is checked when it is released: all of it must have been wiped by
// then, and nothing may be left in the end.
class WatchedContext {
 public:
  WatchedContext() {
    qe_GlobalCtxCreate(
        [](uint32_t size, void* self) {
          return static_cast<WatchedContext*>(self)->allocate(size);
        },
        [](void* memory, void* self) { static_cast<WatchedContext*>(self)->release(memory); },
        [](void* to, const void* from, uint32_t length, void*) { std::memcpy(to, from, length); },
        [](const void* a, const void* b, uint32_t length, void*) {
          return std::memcmp(a, b, length);
        },
        [](void* to, int value, uint32_t length, void*) { std::memset(to, value, length); },
        [](void*) { return time_t{0}; }, this, &ctx_);
  }
  ~WatchedContext() {
    qe_GlobalCtxDestroy(&ctx_);
    EXPECT_THAT(sizes_, IsEmpty());
  }
  WatchedContext(const WatchedContext&) = delete;
  WatchedContext& operator=(const WatchedContext&) = delete;

  operator qe::Context*() const { return ctx_; }
  qe::Context* operator->() const { return ctx_; }

  // The allocation of this number from now on finds no memory.
  void failAt(uint32_t count) { failAfter_ = count; }
  // How many blocks are in use, the context's own included.
  size_t blocks() const { return sizes_.size(); }

 private:
  void* allocate(uint32_t size) {
    if (failAfter_ && !--failAfter_) return nullptr;
    void* const memory = std::malloc(size);
    sizes_[memory] = size;
    return memory;
  }
  void release(void* memory) {
    if (!memory) return;
    const auto block = sizes_.extract(memory);
    ASSERT_FALSE(block.empty());
    const auto* const bytes = static_cast<const uint8_t*>(memory);
    EXPECT_TRUE(std::all_of(bytes, bytes + block.mapped(), [](uint8_t byte) { return !byte; }));
    std::free(memory);
  }

  std::map<void*, uint32_t> sizes_;
  uint32_t failAfter_ = 0;
  qe::Context* ctx_ = nullptr;
};

// Random bytes that repeat from run to run, after those that a test wants first.
struct TestRng : qe::Rng {
  struct State : qe::RngState {
    Bytes next;
    std::mt19937 random{1};
  } state;

  TestRng() : qe::Rng{} {
    type = qe::typeRng;
    active = &state;
    generate = [](qe::RngState* object, uint32_t, const uint8_t*, uint32_t length, uint8_t* output,
                  qe::Context*) {
      auto& state = static_cast<State&>(*object);
      for (uint32_t i = 0; i < length; ++i) {
        if (state.next.empty()) {
          output[i] = state.random();
        } else {
          output[i] = state.next.front();
          state.next.erase(state.next.begin());
        }
      }
      return uint32_t{0};
    };
  }
};

}  // namespace testing
