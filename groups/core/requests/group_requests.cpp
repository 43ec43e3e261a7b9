#include "groups/core/requests/handlers.h"
#include "runtime/unbuilt.h"

namespace kgx::core::requests {

bool groupCreateNew(const HandleRequest& in) {
  yul::unbuilt("kgx::core::requests::groupCreateNew", in);
}

bool groupCustomIconChange(const HandleRequest& in) {
  yul::unbuilt("kgx::core::requests::groupCustomIconChange", in);
}

bool groupDelete(const HandleRequest& in) { yul::unbuilt("kgx::core::requests::groupDelete", in); }

bool groupLeave(const HandleRequest& in) { yul::unbuilt("kgx::core::requests::groupLeave", in); }

bool groupMemberRemove(const HandleRequest& in) {
  yul::unbuilt("kgx::core::requests::groupMemberRemove", in);
}

bool groupMemberAdminAdd(const HandleRequest& in) {
  yul::unbuilt("kgx::core::requests::groupMemberAdminAdd", in);
}

bool groupMemberAdminRemove(const HandleRequest& in) {
  yul::unbuilt("kgx::core::requests::groupMemberAdminRemove", in);
}

bool groupAdminSetPassword(const HandleRequest& in) {
  yul::unbuilt("kgx::core::requests::groupAdminSetPassword", in);
}

bool groupAdminRequestByPassword(const HandleRequest& in) {
  yul::unbuilt("kgx::core::requests::groupAdminRequestByPassword", in);
}

bool groupUriMapping(const HandleRequest& in) {
  yul::unbuilt("kgx::core::requests::groupUriMapping", in);
}

}  // namespace kgx::core::requests
