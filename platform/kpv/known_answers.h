#pragma once

#include <cstdint>

namespace qe {
struct Context;
}

// Known-answer tests of the module's algorithms. Answers 0, or the result that was wrong.
uint32_t kpvSelfTest(qe::Context*);
