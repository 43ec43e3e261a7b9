#include "groups/common/files.h"
#include "groups/core/conversations/conversation_manager.h"
#include "groups/core/requests/handlers.h"
#include "groups/media/pictures/gallery.h"
#include "groups/media/pictures/picture_comments.h"
#include "groups/media/pictures/picture_deletion.h"
#include "groups/media/pictures/picture_files.h"
#include "groups/media/pictures/picture_sharing.h"
#include "groups/storage/database_manager.h"
#include "runtime/log/log.h"

namespace kgx::core::requests {

namespace {

using data::PictureStatus;

constexpr char logName[] = "KGX::core::RequestManager";

bool refuseShare(const HandleRequest& in, PictureStatus status) {
  in.core.ui.sendCustom(data::GroupPictureShareResponse{status}, in.request);
  return false;
}

}  // namespace

bool groupPictureResizeForUpload(const HandleRequest& in) {
  in.text("groupUri");  // throws without it
  in.core.pictures.files->makeTemporaryThumbnailPicture(in.text("picturePath"), in.text("tempDir"));
  return true;
}

bool groupPictureShare(const HandleRequest& in) {
  constexpr char here[] = "::groupPictureShare: ";
  const std::uint32_t groupId = in.uri("groupUri").getNumber();
  PictureSharing::Share share{.source = in.text("picturePath"),
                              .smallerCopy = in.body.getOptionalString("picturePathThumbnail"),
                              .caption = in.ifWritten("caption").value_or(""),
                              .conversation = {},
                              .alternateText = in.body.getOptionalString("alternateText")};
  if (share.smallerCopy && share.smallerCopy->empty()) share.smallerCopy.reset();

  if (const auto uri = in.body.getOptionalString("conversationUri")) {
    const auto named = utils::parseConversationUri(*uri, in.core.db.makeIdGetter());
    if (named.groupId != groupId) {
      YUL_LOG(2) << logName << here << "Group ID does not match the one in converationUri";
      return refuseShare(in, PictureStatus::FailedFileAccessError);
    }
    share.conversation = named.name;
  }
  const auto group = in.core.db.readGroup(groupId);
  if (!group) {
    YUL_LOG(2) << logName << here << "can't load group " << groupId;
    return refuseShare(in, PictureStatus::FailedFileAccessError);
  }

  const auto status = in.core.pictures.sharing->sharePicture(*group, share, in.request);
  if (status != PictureStatus::Succeeded) return refuseShare(in, status);
  if (!share.conversation) return true;
  const auto conversation = in.core.conversations.getConversation(groupId, *share.conversation);
  if (!conversation) {
    YUL_LOG(2) << logName << here << "can't load conversation";
    return false;
  }
  in.core.ui.sendList(ListKind::listChange, *conversation, group->uri());
  return true;
}

bool groupPictureShareCancel(const HandleRequest& in) {
  return utils::file::remove(in.text("picturePathThumbnail"));
}

bool groupPictureCaptionChange(const HandleRequest& in) {
  constexpr char here[] = "::groupPictureCaptionChange: ";
  const std::string caption = in.written("caption");
  const auto id = data::GroupPicture::parseUri(in.text("pictureUri"));
  if (!id) {
    YUL_LOG(2) << logName << here << "Cannot find group id and timestamp from Uri";
    return false;
  }
  const auto group = in.core.db.readGroup(id->groupId);
  if (!group) {
    YUL_LOG(2) << logName << here << "Cannot find group id=" << id->groupId;
    return false;
  }
  YUL_LOG(6) << logName << here << "Picture uri=" << id->uri() << " received caption='"
             << caption.size() << " bytes'";
  if (caption.empty()) {
    YUL_LOG(7) << logName << here
               << "Received empty caption for groupPictureCaptionChange. Skipping...";
    return true;
  }
  auto& gallery = *in.core.pictures.gallery;
  const auto picture = gallery.changePictureCaption(*group, *id, caption);
  if (!picture) {
    YUL_LOG(2) << logName << here << "Cannot change picture caption";
    return false;
  }
  gallery.sendPicture(ListKind::listChange, *picture);
  return true;
}

bool groupPictureCommentAdd(const HandleRequest& in) {
  constexpr char here[] = "::groupPictureCommentAdd: ";
  const std::string text = in.written("message"), uri = in.text("pictureUri");
  YUL_LOG(6) << logName << here << "Received for picture: " << uri;
  if (text.empty()) {
    YUL_LOG(7) << logName << here << " Received empty comment. Skipping...";
    return true;
  }
  YUL_LOG(6) << logName << here << " Picture comment: " << text.size() << " bytes";
  if (in.core.pictures.comments->addPictureComment(uri, text, false, in.request)) return true;
  YUL_LOG(2) << logName << here << "Cannot add picture comment";
  return false;
}

bool groupPictureDelete(const HandleRequest& in) {
  return in.core.pictures.deletion->handleDeletePictureRequest(
      in.text("pictureUri"), in.body.get("localOnly").asBool(), in.request);
}

bool groupPictureFavoriteTagAdd(const HandleRequest& in) {
  return in.core.pictures.comments->handleAddPictureFavoriteTagRequest(
      in.text("pictureUri"), in.ifWritten("message"), in.request);
}

bool groupPictureFavoriteTagRemove(const HandleRequest& in) {
  return in.core.pictures.gallery->handleDeletePictureFavoriteTagRequest(in.text("pictureUri"),
                                                                         in.request);
}

}  // namespace kgx::core::requests
