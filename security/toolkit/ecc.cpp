#include "runtime/unbuilt.h"
#include "security/toolkit/register.h"

namespace qe::software {

// Nothing is offered until the entries stand here.
constinit const EccEntries ecc{};
constinit const EccExtEntries eccExt{};

u32 createSecp160r1(Rng*, const Progress*, EccParams**, Context*) {
  yul::unbuilt("createSecp160r1");
}
u32 createSecp521r1(Rng*, const Progress*, EccParams**, Context*) {
  yul::unbuilt("createSecp521r1");
}

}  // namespace qe::software
