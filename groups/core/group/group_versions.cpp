#include "groups/core/group/group_versions.h"

#include "runtime/unbuilt.h"

namespace kgx::core {

void GroupVersions::updateKgxServiceVersion() {
  yul::unbuilt("kgx::core::GroupVersions::updateKgxServiceVersion");
}

database::Record GroupVersions::localVersionRecord() const {
  yul::unbuilt("kgx::core::GroupVersions::localVersionRecord");
}

}  // namespace kgx::core
