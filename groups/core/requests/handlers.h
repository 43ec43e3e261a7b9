#pragma once

#include "groups/core/requests/handle_request.h"
#include "groups/forward.h"

namespace kgx::core::requests {

// The handlers of the user interface's requests, named after them, by the files that hold them.
// False: refused.

// lists/list_requests.cpp
bool requestListAll(const HandleRequest& in);
bool requestListElements(const HandleRequest& in);
bool requestListAdd(const HandleRequest& in);
bool requestListChange(const HandleRequest& in);
bool requestListRemove(const HandleRequest& in);

// group_requests.cpp
bool groupCreateNew(const HandleRequest& in);
bool groupCustomIconChange(const HandleRequest& in);
bool groupDelete(const HandleRequest& in);
bool groupLeave(const HandleRequest& in);
bool groupMemberRemove(const HandleRequest& in);
bool groupMemberAdminAdd(const HandleRequest& in);
bool groupMemberAdminRemove(const HandleRequest& in);
bool groupAdminSetPassword(const HandleRequest& in);
bool groupAdminRequestByPassword(const HandleRequest& in);
bool groupUriMapping(const HandleRequest& in);

// invitation_requests.cpp
bool groupMemberInvite(const HandleRequest& in);
bool groupInvitationResponse(const HandleRequest& in);
bool groupInvitationRemove(const HandleRequest& in);
bool groupInvitationSentRemove(const HandleRequest& in);
bool groupQRCodeGet(const HandleRequest& in);
bool groupQRCodeScannedRequestGroupAccess(const HandleRequest& in);
bool groupPersonalQRCodeDisplayed(const HandleRequest& in);
bool groupRestoreManualRetry(const HandleRequest& in);

// chat_requests.cpp
bool groupConversationStart(const HandleRequest& in);
bool groupConversationOpen(const HandleRequest& in);
bool groupConversationClear(const HandleRequest& in);
bool groupConversationDelete(const HandleRequest& in);
bool groupConversationOptionsEdit(const HandleRequest& in);
bool groupConversationTypingStarted(const HandleRequest& in);
bool groupMessageSend(const HandleRequest& in);
bool groupStickerSend(const HandleRequest& in);
bool groupMessageDelete(const HandleRequest& in);
bool groupMessageRecall(const HandleRequest& in);

// task_requests.cpp
bool groupListStartNew(const HandleRequest& in);
bool groupListDelete(const HandleRequest& in);
bool groupListDiscuss(const HandleRequest& in);
bool groupListItemCreateNew(const HandleRequest& in);
bool groupListItemCopy(const HandleRequest& in);
bool groupListItemDelete(const HandleRequest& in);
bool groupListItemEdit(const HandleRequest& in);
bool groupListItemMove(const HandleRequest& in);
bool groupListItemRestore(const HandleRequest& in);

// picture_requests.cpp
bool groupPictureResizeForUpload(const HandleRequest& in);
bool groupPictureShare(const HandleRequest& in);
bool groupPictureShareCancel(const HandleRequest& in);
bool groupPictureCaptionChange(const HandleRequest& in);
bool groupPictureCommentAdd(const HandleRequest& in);
bool groupPictureDelete(const HandleRequest& in);
bool groupPictureFavoriteTagAdd(const HandleRequest& in);
bool groupPictureFavoriteTagRemove(const HandleRequest& in);

// unread_requests.cpp
bool groupClearSplat(const HandleRequest& in);
bool groupClearSplatGroup(const HandleRequest& in);
bool groupClearSplatGroupList(const HandleRequest& in);
bool groupClearSplatList(const HandleRequest& in);
bool groupClearSplatListComments(const HandleRequest& in);
bool groupClearSplatListItem(const HandleRequest& in);
bool groupClearSplatInvitation(const HandleRequest& in);
bool groupClearSplatInvitationSent(const HandleRequest& in);
bool groupClearSplatUpdate(const HandleRequest& in);
bool groupClearSplatConversation(const HandleRequest& in);
bool groupClearSplatEventUpcoming(const HandleRequest& in);
bool groupClearSplatPicture(const HandleRequest& in);
bool groupClearSplatPictureComments(const HandleRequest& in);

}  // namespace kgx::core::requests
