#include "groups/core/requests/handlers.h"
#include "runtime/unbuilt.h"

namespace kgx::core::requests {

bool groupListStartNew(const HandleRequest& in) {
  yul::unbuilt("kgx::core::requests::groupListStartNew", in);
}

bool groupListDelete(const HandleRequest& in) {
  yul::unbuilt("kgx::core::requests::groupListDelete", in);
}

bool groupListDiscuss(const HandleRequest& in) {
  yul::unbuilt("kgx::core::requests::groupListDiscuss", in);
}

bool groupListItemCreateNew(const HandleRequest& in) {
  yul::unbuilt("kgx::core::requests::groupListItemCreateNew", in);
}

bool groupListItemCopy(const HandleRequest& in) {
  yul::unbuilt("kgx::core::requests::groupListItemCopy", in);
}

bool groupListItemDelete(const HandleRequest& in) {
  yul::unbuilt("kgx::core::requests::groupListItemDelete", in);
}

bool groupListItemEdit(const HandleRequest& in) {
  yul::unbuilt("kgx::core::requests::groupListItemEdit", in);
}

bool groupListItemMove(const HandleRequest& in) {
  yul::unbuilt("kgx::core::requests::groupListItemMove", in);
}

bool groupListItemRestore(const HandleRequest& in) {
  yul::unbuilt("kgx::core::requests::groupListItemRestore", in);
}

}  // namespace kgx::core::requests
