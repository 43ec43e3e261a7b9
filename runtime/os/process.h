#pragma once

#include <sys/types.h>

#include <vector>

namespace yul::os {

std::vector<gid_t> getGroups();  // the supplementary ones; throws system_error

// Whether LANG names the default locale. Sets it to "C" when it isn't set at all.
bool checkDefaultLocale();

}  // namespace yul::os
