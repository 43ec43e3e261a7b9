#pragma once

#include "channels/store/record.h"

namespace kmx::channels::data {

// A post of the user's that isn't published yet, or couldn't be.
struct PendingPost {
  struct Error {
    YUL_IM_VALUES(std::int32_t, NetworkFailure = 0, ContentTooLarge = 1, ImageTooLarge = 2,
                  ImageInvalidPath = 3, UnknownChannelId = 4, AuthorizationFailure = 5);
  };
  struct CropRect {
    std::uint32_t width, height, xOffset, yOffset;
  };
  struct Failure {
    void toJson(JsonWriter& element) const;

    std::int64_t id;
    std::optional<Error::type> error;
  };

  PendingPost(MasterDb& db, std::string channelExternalId, std::string content,
              std::optional<std::string> title, std::optional<std::string> imagePath,
              std::optional<std::string> imageHash,
              std::optional<CropRect> crop = std::nullopt);  // a new one
  PendingPost(MasterDb& db, std::int64_t id);

  static bool loadAll(const ListRequest& request, std::vector<PendingPost>& posts);
  static bool remove(MasterDb& db, std::int64_t id);  // true also when there is none
  static bool setError(MasterDb& db, const Failure& failure);
  static void failAll(MasterDb& db);  // those under way: no upload outlives the process

  std::optional<std::string> cropRect() const;  // as 640x480+0+80
  void toJson(JsonWriter& element) const;

  std::int64_t id = 0;
  std::string channelExternalId;
  std::string content;
  std::optional<std::string> title;
  std::optional<std::string> imagePath;
  std::optional<std::string> imageHash;
  std::optional<Error::type> error;  // none while it is under way
  std::uint64_t timeCreated = 0;     // milliseconds since the epoch
  std::optional<CropRect> crop;

 private:
  PendingPost() = default;
  void prv_read(db::Query& row);
};

}  // namespace kmx::channels::data
