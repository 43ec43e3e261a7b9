#include "groups/core/requests/lists/lists.h"
#include "runtime/unbuilt.h"

namespace kgx::core::lists {

bool loadAll(const ListRequest& in, std::vector<data::GroupTaskList>& out) {
  yul::unbuilt("kgx::core::lists::loadAll", in, out);
}

bool elements(const ListRequest& in, std::vector<data::GroupTaskList>& out) {
  yul::unbuilt("kgx::core::lists::elements", in, out);
}

bool loadAll(const ListRequest& in, std::vector<data::GroupTaskItem>& out) {
  yul::unbuilt("kgx::core::lists::loadAll", in, out);
}

bool elements(const ListRequest& in, std::vector<data::GroupTaskItem>& out) {
  yul::unbuilt("kgx::core::lists::elements", in, out);
}

bool loadAll(const ListRequest& in, std::vector<data::GroupTaskListComment>& out) {
  yul::unbuilt("kgx::core::lists::loadAll", in, out);
}

bool elements(const ListRequest& in, std::vector<data::GroupTaskListComment>& out) {
  yul::unbuilt("kgx::core::lists::elements", in, out);
}

}  // namespace kgx::core::lists
