/*
 * Makes random bytes by hashing a 160-bit number that moves on with each block, and offers this as
 * two tables of entries, one of them with extra comparisons. The public calls check their
 * arguments, take the state out of the generator through a guard and go on through the function
 * pointers that creation stored there. A reseed only stores the seed; the next output adds it to
 * the number once and then clears it. An entropy callback, if set, fills that same place first.
 */
#include <algorithm>
#include <cstring>
#include <utility>

#include "security/toolkit/api.h"
#include "security/toolkit/hashes/sha.h"
#include "security/toolkit/register.h"

// The random generator of FIPS 186-2, appendix 3.1, over SHA-1, in a plain form and in one with the
// checks of FIPS 140-2.
using namespace qe;

namespace {

// Holds a generator's state for one call; a nested call finds it active and goes on with it.
class StateGuard {
 public:
  // Moves the state from parked to active and leaves parked empty, so that it hangs on one of the
  // two pointers at a time. A state that is already active stays where it is.
  explicit StateGuard(Rng& rng) : rng_(rng) {
    if (!rng.guarded) return;
    if (!rng.active) rng.active = rng.parked;
    rng.parked = nullptr;
  }
  ~StateGuard() {
    if (rng_.guarded && rng_.active) rng_.parked = std::exchange(rng_.active, nullptr);
  }
  StateGuard(const StateGuard&) = delete;
  StateGuard& operator=(const StateGuard&) = delete;

  explicit operator bool() const { return rng_.active || !rng_.guarded; }

 private:
  Rng& rng_;
};

}  // namespace

u32 qe_RngGetBytes(Rng* rng, u32 length, u8* output, Context* ctx) {
  if (!ctx) return nullContext;
  if (!length) return outputTooSmall;
  if (!output) return nullOutput;
  if (!rng) return nullObject;
  if (rng->type != typeRng) return wrongObject;
  const StateGuard state(*rng);
  return state ? rng->generate(rng->active, 0, nullptr, length, output, ctx) : noStateOnEntry;
}

u32 qe_RngReseed(Rng* rng, u32 seedLength, const u8* seed, Context* ctx) {
  if (!ctx) return nullContext;
  if (seedLength && !seed) return nullInput;
  if (!rng) return nullObject;
  if (rng->type != typeRng) return wrongObject;
  const StateGuard state(*rng);
  if (!state) return noStateOnEntry;
  return rng->reseed ? rng->reseed(rng->active, seedLength, seed, ctx) : success;
}

namespace {

constexpr u32 blockLength = 20;

struct State : RngState {
  u8 key[blockLength];  // a 160-bit number
  u8 previous[blockLength];
  u32 pendingLength;
  u8 pending[blockLength];
  RngEntries::Entropy* callback;
  void* argument;
};

// sum += addend + carry, both 160-bit numbers.
void add(u8* sum, const u8* addend, u32 carry) {
  // Starts at the last byte, the lowest. 0xFF + 0x01 with a carry of 1 is 0x101: the byte becomes
  // 0x01 and 1 is carried on. A carry out of the first byte is dropped, so the sum is modulo
  // 2^160.
  for (u32 i = blockLength; i-- > 0;) {
    carry += sum[i] + addend[i];
    sum[i] = static_cast<u8>(carry);
    carry >>= 8;
  }
}

// The seed as a 160-bit number.
void align(u32 seedLength, const u8* seed, u8* number) {
  // The seed may have at most blockLength bytes, or the subtraction wraps. The seed 1, 2 ends up
  // behind 18 zeros.
  std::memset(number, 0, blockLength - seedLength);
  std::copy_n(seed, seedLength, number + blockLength - seedLength);
}

u32 generate(RngState* object, u32 seedLength, const u8* seed, u32 length, u8* output,
             Context* ctx) {
  auto* state = static_cast<State*>(object);
  const bool checks = state->type == typeFipsRngState;
  if (!checks && state->type != typeRngState) return wrongObject;

  seedLength = std::min(seedLength, blockLength);
  // Both callers here pass no seed, so the pending one is used, fresh from the callback if there
  // is one. A callback that fails ends the call before the key or the output changes.
  if (!seed) {
    if (state->callback) {
      if (const u32 code = state->callback(state->argument, blockLength, state->pending, ctx)) {
        return code;
      }
      state->pendingLength = blockLength;
    }
    seed = state->pending;
    seedLength = state->pendingLength;
  }

  struct {
    u8 seed[blockLength] = {};
    u8 value[64] = {};  // a block of SHA-1 that begins with the number to hash
    u8 block[blockLength];
  } work;
  const Wiper wiper(work, ctx);
  if (seedLength) {
    align(seedLength, seed, work.seed);
    if (checks && equalSecrets(work.seed, state->key, blockLength)) return invalidValue;
  }

  // The seed goes into the hashed copy, not into the key. It still reaches later blocks, because
  // the key takes up the block that was made with it.
  std::memcpy(work.value, state->key, blockLength);
  add(work.value, work.seed, 0);
  while (length) {
    sha1Compress(work.value, work.block);
    if (checks) {
      if (equalSecrets(work.block, state->previous, blockLength)) return repeatedRandomBlock;
      std::memcpy(state->previous, work.block, blockLength);
    }
    const u32 count = std::min(length, blockLength);
    std::memcpy(output, work.block, count);
    output += count;
    length -= count;
    // The key becomes key + block + 1, and the next round hashes that without the seed. For 45
    // bytes the rounds deliver 20, 20 and 5 bytes.
    add(state->key, work.block, 1);
    std::memcpy(work.value, state->key, blockLength);
  }

  qe_CtxMemSet(state->pending, 0, blockLength, ctx);
  state->pendingLength = 0;
  return success;
}

u32 reseed(RngState* object, u32 seedLength, const u8* seed, Context* ctx) {
  auto* state = static_cast<State*>(object);
  const bool checks = state->type == typeFipsRngState;
  if (!checks && state->type != typeRngState) return wrongObject;
  seedLength = std::min(seedLength, blockLength);
  if (checks) {
    u8 number[blockLength];
    const Wiper wiper(number, ctx);
    align(seedLength, seed, number);
    // Checked here as well as in generate, so that the caller learns of it at once and a seed
    // already pending stays.
    if (equalSecrets(number, state->key, blockLength)) return invalidValue;
  }
  qe_CtxMemSet(state->pending, 0, blockLength, ctx);
  if (seedLength) std::memcpy(state->pending, seed, seedLength);
  state->pendingLength = seedLength;
  return success;
}

void destroyState(RngState* state, Context* ctx) { destroy(static_cast<State*>(state), ctx); }

template <Type stateType>
u32 createRng(u32 seedLength, const u8* seed, RngEntries::Entropy* callback, void* argument, u32,
              Rng** out, Context* ctx) {
  if (!out) return nullHandle;
  *out = nullptr;
  auto* rng = create<Rng>(ctx);
  auto* state = create<State>(ctx);
  if (!rng || !state) {
    destroy(rng, ctx);
    destroy(state, ctx);
    return noMemory;
  }
  state->type = stateType;
  if (seed) std::memcpy(state->key, seed, std::min(seedLength, blockLength));
  state->callback = callback;
  state->argument = argument;
  // This block is thrown away. It fills previous, so that the first block handed out has one to be
  // compared with. A callback is therefore asked for entropy during creation already.
  if (stateType == typeFipsRngState) {
    u8 first[blockLength];
    if (const u32 code = generate(state, 0, nullptr, blockLength, first, ctx)) {
      destroy(rng, ctx);
      destroy(state, ctx);
      return code;
    }
  }
  rng->type = typeRng;
  rng->destroy = destroyState;
  rng->generate = generate;
  rng->reseed = reseed;
  rng->guarded = 1;
  rng->parked = state;
  *out = rng;
  return success;
}

u32 destroyRng(Rng** handle, Context* ctx) {
  if (!handle) return nullHandle;
  if (!*handle) return nullObject;
  Rng* rng = *handle;
  if (rng->type != typeRng) return wrongObject;
  {
    const StateGuard state(*rng);
    if (!state) return noStateOnEntry;
    if (rng->active->type != typeRngState && rng->active->type != typeFipsRngState) {
      return wrongObject;
    }
    // The exchange leaves active null, so the guard has nothing to park when the block ends. The
    // block must end before the generator is destroyed, since the guard refers to it.
    rng->destroy(std::exchange(rng->active, nullptr), ctx);
  }
  destroy(rng, ctx);
  *handle = nullptr;
  return success;
}

}  // namespace

namespace qe::software {

constinit const RngEntries ansiRng{.create = createRng<typeRngState>, .destroy = destroyRng},
    fips140AnsiRng{.create = createRng<typeFipsRngState>, .destroy = destroyRng};

}  // namespace qe::software
