#include "security/toolkit/engine/integers.h"

#include "runtime/unbuilt.h"

int qe_MpCompare(uint32_t, const uint32_t*, uint32_t, const uint32_t*) {
  yul::unbuilt("qe_MpCompare");
}
void qe_MpCopy(uint32_t, const uint32_t*, uint32_t*) { yul::unbuilt("qe_MpCopy"); }
void qe_MpZero(uint32_t, uint32_t*) { yul::unbuilt("qe_MpZero"); }
void qe_MpSetOne(uint32_t, uint32_t*) { yul::unbuilt("qe_MpSetOne"); }
bool qe_MpIsZero(uint32_t, const uint32_t*) { yul::unbuilt("qe_MpIsZero"); }
bool qe_MpIsOne(uint32_t, const uint32_t*) { yul::unbuilt("qe_MpIsOne"); }
bool qe_MpIsPredecessor(uint32_t, const uint32_t*, const uint32_t*) {
  yul::unbuilt("qe_MpIsPredecessor");
}
uint32_t qe_MpIncrement(uint32_t, uint32_t*) { yul::unbuilt("qe_MpIncrement"); }
uint32_t qe_MpDecrement(uint32_t, uint32_t*) { yul::unbuilt("qe_MpDecrement"); }
uint32_t qe_MpAdd(uint32_t, const uint32_t*, uint32_t, const uint32_t*, uint32_t*) {
  yul::unbuilt("qe_MpAdd");
}
uint32_t qe_MpSub(uint32_t, const uint32_t*, uint32_t, const uint32_t*, uint32_t*) {
  yul::unbuilt("qe_MpSub");
}
void qe_MpNegate(uint32_t, uint32_t*) { yul::unbuilt("qe_MpNegate"); }
void qe_MpShiftLeft(uint32_t, uint32_t, uint32_t*) { yul::unbuilt("qe_MpShiftLeft"); }
void qe_MpShiftRight(uint32_t, uint32_t, uint32_t*) { yul::unbuilt("qe_MpShiftRight"); }
uint32_t qe_MpBitLength(uint32_t, const uint32_t*, uint32_t*) { yul::unbuilt("qe_MpBitLength"); }
void qe_MpSetTopBit(uint32_t, uint32_t, uint32_t*) { yul::unbuilt("qe_MpSetTopBit"); }
uint32_t qe_MpFromBytes(uint32_t, const uint8_t*, uint32_t, uint32_t*) {
  yul::unbuilt("qe_MpFromBytes");
}
uint32_t qe_MpToBytes(bool, uint32_t, const uint32_t*, uint32_t, uint8_t*) {
  yul::unbuilt("qe_MpToBytes");
}
void qe_MpMulComba(uint32_t, const uint32_t*, const uint32_t*, uint32_t, uint32_t*) {
  yul::unbuilt("qe_MpMulComba");
}
void qe_MpMulEven(uint32_t, const uint32_t*, const uint32_t*, uint32_t, uint32_t*) {
  yul::unbuilt("qe_MpMulEven");
}
void qe_MpSqrComba(uint32_t, const uint32_t*, uint32_t, uint32_t*) {
  yul::unbuilt("qe_MpSqrComba");
}
void qe_MpSqrEven(uint32_t, const uint32_t*, uint32_t, uint32_t*) { yul::unbuilt("qe_MpSqrEven"); }
void qe_MpMulLow(uint32_t, const uint32_t*, uint32_t, const uint32_t*, uint32_t, uint32_t*) {
  yul::unbuilt("qe_MpMulLow");
}
uint32_t qe_MpMulAddWord(uint32_t, const uint32_t*, uint32_t, uint32_t*) {
  yul::unbuilt("qe_MpMulAddWord");
}
uint32_t qe_MpModWord(uint32_t, const uint32_t*, uint32_t) { yul::unbuilt("qe_MpModWord"); }
uint32_t qe_MpDivExact(uint32_t, const uint32_t*, uint32_t, const uint32_t*, uint32_t, uint32_t*,
                       const qe::Progress*, qe::Context*) {
  yul::unbuilt("qe_MpDivExact");
}
uint32_t qe_MpGcd(uint32_t, const uint32_t*, uint32_t, const uint32_t*, uint32_t, uint32_t*,
                  const qe::Progress*, qe::Context*) {
  yul::unbuilt("qe_MpGcd");
}
uint32_t qe_MpInversePow2(const uint32_t*, uint32_t, uint32_t*, qe::Context*) {
  yul::unbuilt("qe_MpInversePow2");
}
uint32_t qe_MpInverseOdd(uint32_t, const uint32_t*, uint32_t, const uint32_t*, uint32_t*,
                         const qe::Progress*, qe::Context*) {
  yul::unbuilt("qe_MpInverseOdd");
}
int qe_MpAlmostInverse(uint32_t, uint32_t*, const uint32_t*, uint32_t*, const qe::Progress*) {
  yul::unbuilt("qe_MpAlmostInverse");
}
void qe_MpTestFill(uint32_t, uint32_t*, uint32_t*) { yul::unbuilt("qe_MpTestFill"); }
void qe_MpSieveMark(uint32_t, uint32_t*, uint32_t, uint32_t) { yul::unbuilt("qe_MpSieveMark"); }
bool qe_MpSieveNext(uint32_t, uint32_t*, uint32_t*) { yul::unbuilt("qe_MpSieveNext"); }
