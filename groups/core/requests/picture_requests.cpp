#include "groups/core/requests/handlers.h"
#include "runtime/unbuilt.h"

namespace kgx::core::requests {

bool groupPictureResizeForUpload(const HandleRequest& in) {
  yul::unbuilt("kgx::core::requests::groupPictureResizeForUpload", in);
}

bool groupPictureShare(const HandleRequest& in) {
  yul::unbuilt("kgx::core::requests::groupPictureShare", in);
}

bool groupPictureShareCancel(const HandleRequest& in) {
  yul::unbuilt("kgx::core::requests::groupPictureShareCancel", in);
}

bool groupPictureCaptionChange(const HandleRequest& in) {
  yul::unbuilt("kgx::core::requests::groupPictureCaptionChange", in);
}

bool groupPictureCommentAdd(const HandleRequest& in) {
  yul::unbuilt("kgx::core::requests::groupPictureCommentAdd", in);
}

bool groupPictureDelete(const HandleRequest& in) {
  yul::unbuilt("kgx::core::requests::groupPictureDelete", in);
}

bool groupPictureFavoriteTagAdd(const HandleRequest& in) {
  yul::unbuilt("kgx::core::requests::groupPictureFavoriteTagAdd", in);
}

bool groupPictureFavoriteTagRemove(const HandleRequest& in) {
  yul::unbuilt("kgx::core::requests::groupPictureFavoriteTagRemove", in);
}

}  // namespace kgx::core::requests
