#include "security/toolkit/engine/modulus.h"

#include "runtime/unbuilt.h"

uint32_t qe_ZModCreate(uint32_t, const uint32_t*, qe_ZMod**, qe::Context*) {
  yul::unbuilt("qe_ZModCreate");
}
uint32_t qe_ZModCreateMont(uint32_t, const uint32_t*, qe_ZMod**, qe::Context*) {
  yul::unbuilt("qe_ZModCreateMont");
}
uint32_t qe_ZModDestroy(qe_ZMod**, qe::Context*) { yul::unbuilt("qe_ZModDestroy"); }
uint32_t qe_ZModReduce(const qe_ZMod*, uint32_t, uint32_t*, qe::Context*) {
  yul::unbuilt("qe_ZModReduce");
}
uint32_t qe_ZModMul(const qe_ZMod*, const uint32_t*, const uint32_t*, uint32_t*, uint32_t*,
                    qe::Context*) {
  yul::unbuilt("qe_ZModMul");
}
uint32_t qe_ZModSqr(const qe_ZMod*, const uint32_t*, uint32_t*, uint32_t*, qe::Context*) {
  yul::unbuilt("qe_ZModSqr");
}
void qe_ZModMontMul(const qe_ZMod*, const uint32_t*, const uint32_t*, uint32_t*, uint32_t*) {
  yul::unbuilt("qe_ZModMontMul");
}
void qe_ZModMontSqr(const qe_ZMod*, const uint32_t*, uint32_t*, uint32_t*) {
  yul::unbuilt("qe_ZModMontSqr");
}
uint32_t qe_ZModExpo(const qe_ZMod*, uint32_t, const uint32_t*, uint32_t, const uint32_t*,
                     uint32_t*, const qe::Progress*, qe::Context*) {
  yul::unbuilt("qe_ZModExpo");
}
uint32_t qe_ZModMontExpo(const qe_ZMod*, uint32_t, const uint32_t*, uint32_t, const uint32_t*,
                         uint32_t*, const qe::Progress*, qe::Context*) {
  yul::unbuilt("qe_ZModMontExpo");
}
uint32_t qe_ZModExpoWord(const qe_ZMod*, uint32_t, const uint32_t*, uint32_t, uint32_t*,
                         qe::Context*) {
  yul::unbuilt("qe_ZModExpoWord");
}
uint32_t qe_ZModPow2(const qe_ZMod*, uint32_t, const uint32_t*, uint32_t*, const qe::Progress*,
                     qe::Context*) {
  yul::unbuilt("qe_ZModPow2");
}
uint32_t qe_ZModInverse(const qe_ZMod*, uint32_t, const uint32_t*, uint32_t*, const qe::Progress*,
                        qe::Context*) {
  yul::unbuilt("qe_ZModInverse");
}
uint32_t qe_ZModInverse65537(const qe_ZMod*, uint32_t*, qe::Context*) {
  yul::unbuilt("qe_ZModInverse65537");
}
