#include "groups/core/requests/handlers.h"
#include "runtime/unbuilt.h"

namespace kgx::core::requests {

bool groupClearSplat(const HandleRequest& in) {
  yul::unbuilt("kgx::core::requests::groupClearSplat", in);
}

bool groupClearSplatGroup(const HandleRequest& in) {
  yul::unbuilt("kgx::core::requests::groupClearSplatGroup", in);
}

bool groupClearSplatGroupList(const HandleRequest& in) {
  yul::unbuilt("kgx::core::requests::groupClearSplatGroupList", in);
}

bool groupClearSplatList(const HandleRequest& in) {
  yul::unbuilt("kgx::core::requests::groupClearSplatList", in);
}

bool groupClearSplatListComments(const HandleRequest& in) {
  yul::unbuilt("kgx::core::requests::groupClearSplatListComments", in);
}

bool groupClearSplatListItem(const HandleRequest& in) {
  yul::unbuilt("kgx::core::requests::groupClearSplatListItem", in);
}

bool groupClearSplatInvitation(const HandleRequest& in) {
  yul::unbuilt("kgx::core::requests::groupClearSplatInvitation", in);
}

bool groupClearSplatInvitationSent(const HandleRequest& in) {
  yul::unbuilt("kgx::core::requests::groupClearSplatInvitationSent", in);
}

bool groupClearSplatUpdate(const HandleRequest& in) {
  yul::unbuilt("kgx::core::requests::groupClearSplatUpdate", in);
}

bool groupClearSplatConversation(const HandleRequest& in) {
  yul::unbuilt("kgx::core::requests::groupClearSplatConversation", in);
}

bool groupClearSplatEventUpcoming(const HandleRequest& in) {
  yul::unbuilt("kgx::core::requests::groupClearSplatEventUpcoming", in);
}

bool groupClearSplatPicture(const HandleRequest& in) {
  yul::unbuilt("kgx::core::requests::groupClearSplatPicture", in);
}

bool groupClearSplatPictureComments(const HandleRequest& in) {
  yul::unbuilt("kgx::core::requests::groupClearSplatPictureComments", in);
}

}  // namespace kgx::core::requests
