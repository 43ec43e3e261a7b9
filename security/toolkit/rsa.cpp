#include "security/toolkit/register.h"

namespace qe::software {

// Nothing is offered until the entries stand here.
constinit const RsaEntries rsa{}, rsaBlinding{};
constinit const ZModEntries zmod{};

}  // namespace qe::software
