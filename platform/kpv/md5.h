#pragma once

#include "security/toolkit/providers.h"

namespace qe::software {

// The one algorithm that the toolkit lacks.
extern const HashEntries md5;

}  // namespace qe::software
