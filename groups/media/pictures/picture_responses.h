/*
 * Defines the outcome of picture operations and the JSON messages that carry it, by name, to the
 * user interface.
 */
#pragma once

#include <string>

#include "groups/forward.h"
#include "runtime/json/writer.h"

// The answers to requests about pictures.
namespace kgx::data {

enum class PictureStatus {
  Succeeded,
  FailedFileAccessError,
  FailedFileDoesNotExist,
  FailedPictureTooBig,
  FailedResizeError,
  FailedWrongPictureType,
};

// The value is used as an index, so the names must keep the order of the enum, and a new status
// needs its name at the same position. FailedPictureTooBig, for example, is 3 and picks the fourth
// name.
inline const char* nameOf(PictureStatus status) {
  constexpr const char* names[] = {
      "Succeeded",           "FailedFileAccessError", "FailedFileDoesNotExist",
      "FailedPictureTooBig", "FailedResizeError",     "FailedWrongPictureType"};
  return names[static_cast<int>(status)];
}

struct GroupPictureShareResponse {
  static constexpr char messageName[] = "groupPictureShareResponse";
  void toJson(JsonWriter& body) const { body.add("status", nameOf(status)); }

  PictureStatus status;
};

struct GroupPictureResizeForUploadResponse {
  static constexpr char messageName[] = "groupPictureResizeForUploadResponse";
  void toJson(JsonWriter& body) const {
    body.add("picturePath", picturePath)
        .add("picturePathThumbnail", thumbnailPath)
        .add("status", nameOf(status));
  }

  PictureStatus status;
  // The source picture, filled in after a failure too.
  std::string picturePath;
  std::string thumbnailPath;  // empty after a failure
};

}  // namespace kgx::data
