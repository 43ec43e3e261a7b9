/*
 * Implements the module's entries by handing each call, with its arguments unchanged, to the
 * toolkit's software providers. KPV_ENTRIES makes the forwarding functions from a list; the
 * creation of the curve's parameters and the start and stop of the module are written by hand.
 */
#include "platform/kpv.h"

#include <atomic>
#include <boost/preprocessor/repetition/enum.hpp>
#include <boost/preprocessor/repetition/enum_params.hpp>
#include <tuple>

#include "platform/kpv/known_answers.h"
#include "platform/kpv/md5.h"
#include "security/toolkit/register.h"

// Stands in for the closed module with the toolkit's own providers. It can't be anything else,
// since its entries are given curve parameters that the toolkit itself made.
namespace {

// Is named only within decltype and so needs no body: its result type is that of parameter i of an
// entry.
template <size_t i, class... Arguments>
std::tuple_element_t<i, std::tuple<Arguments...>> argument(uint32_t (*)(Arguments...));

namespace own {

using namespace qe::software;
constexpr auto& rng = fips140AnsiRng;

}  // namespace own
}  // namespace

#define PARAMETER(z, i, entry) decltype(argument<i>(entry)) a##i
#define FORWARD(table, name, entry, count)                                  \
  uint32_t name(BOOST_PP_ENUM(count, PARAMETER, KpvTables{}.table.entry)) { \
    return own::table.entry(BOOST_PP_ENUM_PARAMS(count, a));                \
  }
KPV_ENTRIES(FORWARD)

uint32_t kpv_ECCsecp521r1_2ParamsCreate(qe::Rng* rng, const qe::Progress* progress,
                                        qe::EccParams** out, qe::Context* ctx) {
  return qe::software::createSecp521r1(rng, progress, out, ctx);
}

namespace {

std::atomic<bool> running = false;

}  // namespace

uint32_t kpv_FIPS140Initialize(uint32_t length1, const void* value1, uint32_t length2,
                               const void* value2, uint32_t, uint32_t, uint32_t, void* work,
                               qe::Context* ctx) {
  if (!ctx) return qe::nullContext;
  if (length1 != 32 || length2 != 32) return qe::badInputLength;
  if (!value1 || !value2 || !work) return qe::nullArgument;
  // Runs once in a process and keeps its result: after a failed test each later start fails too,
  // and a start after a stop doesn't test again.
  static const uint32_t tested = kpvSelfTest(ctx);
  if (tested) return tested;
  // Sets the flag and tells its old value in one step, so that of two threads starting at once
  // only one gets 0.
  return running.exchange(true) ? 0xF00D : 0;
}

uint32_t kpv_FIPS140Deinitialize(qe::Context*) { return running.exchange(false) ? 0 : 0xF00E; }
