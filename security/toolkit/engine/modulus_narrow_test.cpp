// The tests of modular arithmetic over the limbs that 32-bit processors use.
#define QE_NARROW_LIMBS
#include "security/toolkit/engine/modulus.cpp"
#include "security/toolkit/engine/modulus_test.cpp"
