/*
 * Runs each test on the plain generator and on the one with the FIPS 140-2 checks, through the
 * public calls and a context in which the fixture has registered that kind. The fixture holds one
 * generator at a time and expects its destruction to succeed. The checked kind has already used up
 * its first block when creation returns, and several expectations allow for that.
 */
#include <gtest/gtest.h>

#include "security/toolkit/api.h"
#include "security/toolkit/register.h"
#include "testing/toolkit.h"

using namespace testing;
using qe::u32;

namespace {

class Generator : public TestWithParam<bool> {
 protected:
  Generator() { (GetParam() ? qe_RegisterKpFIPS140ANSIRng : qe_RegisterKpANSIRng)(ctx_); }
  ~Generator() override {
    if (rng_) EXPECT_EQ(qe_RngDestroy(&rng_, ctx_), 0);
  }

  void create(const Bytes& seed, qe::RngEntries::Entropy* entropy = nullptr,
              void* argument = nullptr) {
    if (rng_) qe_RngDestroy(&rng_, ctx_);
    ASSERT_EQ(qe_RngCreate(seed.size(), seed.data(), entropy, argument, 0, &rng_, ctx_), 0);
  }
  Bytes get(u32 length) {
    // One byte more than asked for, which must keep its 0xEE, so a write past the length shows.
    Bytes output(length + 1, 0xEE);
    EXPECT_EQ(qe_RngGetBytes(rng_, length, output.data(), ctx_), 0);
    EXPECT_EQ(output.back(), 0xEE);
    output.pop_back();
    return output;
  }

  WatchedContext ctx_;
  qe::Rng* rng_ = nullptr;
  const Bytes seed_ =
      bytesOf("BD029BBE7F51960BCF9EDB2B61F06F0FEB5A38B6");  // FIPS 186-2, appendix 5
};

TEST_P(Generator, GivesPublishedNumbers) {
  create(seed_);
  const Bytes published = bytesOf("2070B3223DBA372FDE1C0FFC7B2E3B498B260614");
  const Bytes first = get(45);
  // The checked generator spent this block during creation, so its first output is the block after
  // it.
  if (!GetParam()) {
    EXPECT_EQ(Bytes(first.begin(), first.begin() + 20), published);
  }
  // What is left of a block is lost; the seed's first 20 bytes count.
  Bytes longSeed = seed_;
  longSeed.resize(25, 1);
  create(longSeed);
  Bytes pieces = get(20);
  for (const u32 length : {1, 19}) pieces = pieces + get(length);
  // The pieces are bytes 0 to 19, byte 20 and then the start of the third block, because the
  // request for 1 byte used up the second. So pieces[21] matches first[40].
  EXPECT_EQ(Bytes(pieces.begin(), pieces.begin() + 21), Bytes(first.begin(), first.begin() + 21));
  EXPECT_EQ(Bytes(pieces.begin() + 21, pieces.begin() + 26),
            Bytes(first.begin() + 40, first.begin() + 45));
}

TEST_P(Generator, TakesSeeds) {
  // A seed is a number that is added once, so these two are the same.
  const Bytes shortSeed{1, 2}, fullSeed = bytesOf("0000000000000000000000000000000000000102");
  std::vector<Bytes> streams;
  for (const Bytes& seed : {shortSeed, fullSeed, Bytes{}}) {
    create(seed_);
    ASSERT_EQ(qe_RngReseed(rng_, seed.size(), seed.data(), ctx_), 0);
    streams.push_back(get(40));
  }
  EXPECT_EQ(streams[0], streams[1]);
  EXPECT_NE(streams[0], streams[2]);

  // A source of entropy is asked for each output.
  u32 calls = 0;
  create(
      seed_,
      [](void* calls, u32 length, uint8_t* output, qe::Context*) {
        const u32 call = ++*static_cast<u32*>(calls);
        std::fill_n(output, length, call);
        return call > 3 ? 0xABCDu : 0;
      },
      &calls);
  // This is 1 for the checked generator, which asked during creation, and 0 for the plain one. The
  // 40 bytes below take two blocks but one request.
  const u32 before = calls;
  get(40);
  EXPECT_EQ(calls, before + 1);
  calls = 3;
  uint8_t byte = 0xEE;
  // This request is the fourth, which fails. The callback's own code must come back and the output
  // must stay untouched.
  EXPECT_EQ(qe_RngGetBytes(rng_, 1, &byte, ctx_), 0xABCD);
  EXPECT_EQ(byte, 0xEE);
}

TEST_P(Generator, ChecksItsArguments) {
  uint8_t byte;
  qe::Rng foreign{};
  // Each of the first five calls supplies one thing more than the one before, so their codes fix
  // the order of the checks.
  EXPECT_EQ(qe_RngGetBytes(nullptr, 0, nullptr, nullptr), 0xEF01);
  EXPECT_EQ(qe_RngGetBytes(nullptr, 0, nullptr, ctx_), 0xE123);
  EXPECT_EQ(qe_RngGetBytes(nullptr, 1, nullptr, ctx_), 0xE120);
  EXPECT_EQ(qe_RngGetBytes(nullptr, 1, &byte, ctx_), 0xE104);
  EXPECT_EQ(qe_RngGetBytes(&foreign, 1, &byte, ctx_), 0xE106);
  EXPECT_EQ(qe_RngReseed(nullptr, 1, nullptr, ctx_), 0xE11C);
  EXPECT_EQ(qe_RngReseed(nullptr, 0, nullptr, ctx_), 0xE104);
  EXPECT_EQ(qe_RngReseed(&foreign, 0, nullptr, ctx_), 0xE106);
  EXPECT_EQ(qe_RngCreate(0, nullptr, nullptr, nullptr, 0, nullptr, ctx_), 0xE105);
  EXPECT_EQ(qe_RngDestroy(nullptr, ctx_), 0xE105);
  EXPECT_EQ(qe_RngDestroy(&rng_, ctx_), 0xE104);
  // Creation allocates the generator and its state; a failure of either must leave the handle
  // null.
  for (const u32 allocation : {1, 2}) {
    ctx_.failAt(allocation);
    EXPECT_EQ(qe_RngCreate(0, nullptr, nullptr, nullptr, 0, &rng_, ctx_), 0xF001);
    EXPECT_EQ(rng_, nullptr);
  }
  // A generator whose state is gone.
  foreign.type = qe::typeRng;
  foreign.guarded = 1;
  EXPECT_EQ(qe_RngGetBytes(&foreign, 1, &byte, ctx_), 0xF003);
}

// Only the FIPS generator refuses a seed that equals its state.
TEST_P(Generator, KnowsItsOwnState) {
  create(Bytes(20));
  // After the first block its state is that block and one more; the plain one hasn't made any yet.
  Bytes state(20);
  if (GetParam()) {
    WatchedContext plain;
    qe_RegisterKpANSIRng(plain);
    qe::Rng* rng = nullptr;
    qe_RngCreate(0, nullptr, nullptr, nullptr, 0, &rng, plain);
    qe_RngGetBytes(rng, 20, state.data(), plain);
    qe_RngDestroy(&rng, plain);
    // Adds one to the big-endian number: a byte that wraps to 0 carries into the one before it, so
    // 12 FF becomes 13 00.
    for (u32 i = 20; i-- && ++state[i] == 0;) {
    }
  }
  // A refusal must not spoil the generator: the read after it has to succeed.
  EXPECT_EQ(qe_RngReseed(rng_, 20, state.data(), ctx_), GetParam() ? 0xE11E : 0);
  get(1);
}

INSTANTIATE_TEST_SUITE_P(, Generator, Bool(),
                         [](const auto& info) { return info.param ? "Fips140" : "Plain"; });

}  // namespace
