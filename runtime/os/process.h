#pragma once

#include <sys/types.h>

#include <vector>

namespace yul::os {

// The supplementary groups of the process; throws system_error, with the list empty.
void getGroups(std::vector<gid_t>& groups);

// Whether LANG names the default locale. Sets it to "C" when it isn't set at all.
bool checkDefaultLocale();

}  // namespace yul::os
