#include "groups/core/requests/lists/lists.h"
#include "runtime/unbuilt.h"

namespace kgx::core::lists {

bool loadAll(const ListRequest& in, std::vector<data::GroupInvitation>& out) {
  yul::unbuilt("kgx::core::lists::loadAll", in, out);
}

bool elements(const ListRequest& in, std::vector<data::GroupInvitation>& out) {
  yul::unbuilt("kgx::core::lists::elements", in, out);
}

bool loadAll(const ListRequest& in, std::vector<data::GroupInvitationSent>& out) {
  yul::unbuilt("kgx::core::lists::loadAll", in, out);
}

bool elements(const ListRequest& in, std::vector<data::GroupInvitationSent>& out) {
  yul::unbuilt("kgx::core::lists::elements", in, out);
}

bool loadAll(const ListRequest& in, std::vector<data::GroupRestore>& out) {
  yul::unbuilt("kgx::core::lists::loadAll", in, out);
}

bool elements(const ListRequest& in, std::vector<data::GroupRestore>& out) {
  yul::unbuilt("kgx::core::lists::elements", in, out);
}

bool removeRestore(const ListRequest& in, const JsonObject& element) {
  yul::unbuilt("kgx::core::lists::removeRestore", in, element);
}

}  // namespace kgx::core::lists
