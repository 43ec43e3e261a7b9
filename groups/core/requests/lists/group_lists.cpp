#include "groups/core/requests/lists/lists.h"
#include "runtime/unbuilt.h"

namespace kgx::core::lists {

bool loadAll(const ListRequest& in, std::vector<data::Group>& out) {
  yul::unbuilt("kgx::core::lists::loadAll", in, out);
}

bool elements(const ListRequest& in, std::vector<data::Group>& out) {
  yul::unbuilt("kgx::core::lists::elements", in, out);
}

bool loadAll(const ListRequest& in, std::vector<data::Contact>& out) {
  yul::unbuilt("kgx::core::lists::loadAll", in, out);
}

bool elements(const ListRequest& in, std::vector<data::Contact>& out) {
  yul::unbuilt("kgx::core::lists::elements", in, out);
}

bool loadAll(const ListRequest& in, std::vector<data::GroupMember>& out) {
  yul::unbuilt("kgx::core::lists::loadAll", in, out);
}

bool elements(const ListRequest& in, std::vector<data::GroupMember>& out) {
  yul::unbuilt("kgx::core::lists::elements", in, out);
}

bool loadAll(const ListRequest& in, std::vector<data::GroupContactInactive>& out) {
  yul::unbuilt("kgx::core::lists::loadAll", in, out);
}

bool elements(const ListRequest& in, std::vector<data::GroupContactInactive>& out) {
  yul::unbuilt("kgx::core::lists::elements", in, out);
}

bool loadAll(const ListRequest& in, std::vector<data::GroupUpdateItem>& out) {
  yul::unbuilt("kgx::core::lists::loadAll", in, out);
}

bool elements(const ListRequest& in, std::vector<data::GroupUpdateItem>& out) {
  yul::unbuilt("kgx::core::lists::elements", in, out);
}

bool loadAll(const ListRequest& in, std::vector<data::GroupUri>& out) {
  yul::unbuilt("kgx::core::lists::loadAll", in, out);
}

void changeGroup(const ListRequest& in, const JsonObject& element) {
  yul::unbuilt("kgx::core::lists::changeGroup", in, element);
}

bool removeInactiveContact(const ListRequest& in, const JsonObject& element) {
  yul::unbuilt("kgx::core::lists::removeInactiveContact", in, element);
}

}  // namespace kgx::core::lists
