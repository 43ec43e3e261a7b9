#include "groups/core/requests/lists/lists.h"
#include "runtime/unbuilt.h"

namespace kgx::core::lists {

bool loadAll(const ListRequest& in, std::vector<data::GroupConversation>& out) {
  yul::unbuilt("kgx::core::lists::loadAll", in, out);
}

bool elements(const ListRequest& in, std::vector<data::GroupConversation>& out) {
  yul::unbuilt("kgx::core::lists::elements", in, out);
}

bool loadAll(const ListRequest& in, std::vector<std::unique_ptr<data::GroupMessage>>& out) {
  yul::unbuilt("kgx::core::lists::loadAll", in, out);
}

bool elements(const ListRequest& in, std::vector<std::unique_ptr<data::GroupMessage>>& out) {
  yul::unbuilt("kgx::core::lists::elements", in, out);
}

bool elements(const ListRequest& in, std::vector<data::GroupChat>& out) {
  yul::unbuilt("kgx::core::lists::elements", in, out);
}

}  // namespace kgx::core::lists
