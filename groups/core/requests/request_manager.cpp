#include "groups/core/requests/request_manager.h"

#include <algorithm>

#include "groups/core/requests/handlers.h"
#include "groups/core/ui/globals_manager.h"
#include "runtime/log/log.h"

namespace kgx::core {

namespace {

using namespace requests;

constexpr char logName[] = "KGX::core::RequestManager";

struct Handler {
  std::string_view name;
  bool (*handle)(const HandleRequest&);
};

// All that the user interface can ask of the groups engine.
constexpr Handler handlers[] = {
    {"requestListAll", requestListAll},
    {"requestListElements", requestListElements},
    {"requestListAdd", requestListAdd},
    {"requestListChange", requestListChange},
    {"requestListRemove", requestListRemove},

    {"groupCreateNew", groupCreateNew},
    {"groupCustomIconChange", groupCustomIconChange},
    {"groupDelete", groupDelete},
    {"groupLeave", groupLeave},
    {"groupMemberRemove", groupMemberRemove},
    {"groupMemberAdminAdd", groupMemberAdminAdd},
    {"groupMemberAdminRemove", groupMemberAdminRemove},
    {"groupAdminSetPassword", groupAdminSetPassword},
    {"groupAdminRequestByPassword", groupAdminRequestByPassword},
    {"groupUriMapping", groupUriMapping},

    {"groupMemberInvite", groupMemberInvite},
    {"groupInvitationResponse", groupInvitationResponse},
    {"groupInvitationRemove", groupInvitationRemove},
    {"groupInvitationSentRemove", groupInvitationSentRemove},
    {"groupQRCodeGet", groupQRCodeGet},
    {"groupQRCodeScannedRequestGroupAccess", groupQRCodeScannedRequestGroupAccess},
    {"groupPersonalQRCodeDisplayed", groupPersonalQRCodeDisplayed},
    {"groupRestoreManualRetry", groupRestoreManualRetry},

    {"groupConversationStart", groupConversationStart},
    {"groupConversationOpen", groupConversationOpen},
    {"groupConversationClear", groupConversationClear},
    {"groupConversationDelete", groupConversationDelete},
    {"groupConversationOptionsEdit", groupConversationOptionsEdit},
    {"groupConversationTypingStarted", groupConversationTypingStarted},
    {"groupMessageSend", groupMessageSend},
    {"groupStickerSend", groupStickerSend},
    {"groupMessageDelete", groupMessageDelete},
    {"groupMessageRecall", groupMessageRecall},

    {"groupListStartNew", groupListStartNew},
    {"groupListDelete", groupListDelete},
    {"groupListDiscuss", groupListDiscuss},
    {"groupListItemCreateNew", groupListItemCreateNew},
    {"groupListItemCopy", groupListItemCopy},
    {"groupListItemDelete", groupListItemDelete},
    {"groupListItemEdit", groupListItemEdit},
    {"groupListItemMove", groupListItemMove},
    {"groupListItemRestore", groupListItemRestore},

    {"groupPictureResizeForUpload", groupPictureResizeForUpload},
    {"groupPictureShare", groupPictureShare},
    {"groupPictureShareCancel", groupPictureShareCancel},
    {"groupPictureCaptionChange", groupPictureCaptionChange},
    {"groupPictureCommentAdd", groupPictureCommentAdd},
    {"groupPictureDelete", groupPictureDelete},
    {"groupPictureFavoriteTagAdd", groupPictureFavoriteTagAdd},
    {"groupPictureFavoriteTagRemove", groupPictureFavoriteTagRemove},

    {"groupClearSplat", groupClearSplat},
    {"groupClearSplatGroup", groupClearSplatGroup},
    {"groupClearSplatGroupList", groupClearSplatGroupList},
    {"groupClearSplatList", groupClearSplatList},
    {"groupClearSplatListComments", groupClearSplatListComments},
    {"groupClearSplatListItem", groupClearSplatListItem},
    {"groupClearSplatInvitation", groupClearSplatInvitation},
    {"groupClearSplatInvitationSent", groupClearSplatInvitationSent},
    {"groupClearSplatUpdate", groupClearSplatUpdate},
    {"groupClearSplatConversation", groupClearSplatConversation},
    {"groupClearSplatEventUpcoming", groupClearSplatEventUpcoming},
    {"groupClearSplatPicture", groupClearSplatPicture},
    {"groupClearSplatPictureComments", groupClearSplatPictureComments},
};

void dispatch(const HandleRequest& in) {
  const auto handler = std::ranges::find(handlers, in.name, &Handler::name);
  if (handler == std::end(handlers)) {
    YUL_LOG(2) << logName << ": Received unsupported message: " << in.name;
    return;
  }
  const bool isList = in.name.starts_with("requestList");
  const auto tag = isList ? in.name.substr(std::size("request") - 1) : in.name;
  const std::string type = isList ? " type=\"" + in.text("type") + '"' : "";
  YUL_LOG(5) << logName << " <" << tag << '>' << type << " from=" << in.request.from;
  const bool handled = handler->handle(in);
  YUL_LOG(5) << logName << " </" << tag << (handled ? ">" : "> failed");
}

}  // namespace

RequestManager::RequestManager(Neighbours neighbours, Options options)
    : options(std::move(options)), core_(neighbours) {}

void RequestManager::receive(const std::string& from, const std::string& text) try {
  if (options.logMessages)
    YUL_LOG(4) << logName << ": Received message" << (from.empty() ? "" : " from ") << from << ": "
               << text.size() << " bytes";
  const JsonObject message(text);
  if (!message.size()) {
    YUL_LOG(2) << logName << "::receive: "
               << "empty JSON message";
    return;
  }
  const auto [name, value] = *message.begin();
  const JsonObject body = value.asObject();
  if (!core_.globals.isServiceReady() && name != "requestListAll" &&
      name != "requestListElements") {
    YUL_LOG(3) << logName << "::receive: "
               << "service is not yet ready to accept messages";
    return;
  }
  dispatch({core_, {body.getOptionalString("cookie").value_or(""), from}, name, body});
} catch (const yul::json::parser::exception& error) {
  YUL_LOG(2) << logName << "::receive: "
             << "Error parsing JSON message: " << error.what();
}

}  // namespace kgx::core
