#pragma once

#include "store/record.h"

namespace kmx::data {

// One sticker of a pack, with the files of its icon and thumbnail. An attempts count that isn't set
// means that the file is there.
struct Sticker {
  Sticker(MasterDb& db, std::int64_t id);
  Sticker(const ListRequest& request, const JsonReader& element);
  static bool loadMatching(const ListRequest& request, std::vector<Sticker>& stickers);  // appends
  static bool loadByExternalIds(MasterDb& db, const std::string& externalPackId,
                                const std::string& externalStickerId, std::int64_t& id);
  static bool stickerIdsOfConversation(MasterDb& db, std::int64_t conversationId,
                                       std::vector<std::int64_t>& ids);
  static bool anyThumbnailUrlMissing(MasterDb& db);

  // From a pack's definition; throws what is wrong with it, and nothing is stored.
  static Sticker createOrUpdate(MasterDb& db, const JsonReader& definition,
                                const std::string& externalPackId, std::int64_t stickerPackId,
                                std::uint32_t displayOrder);

  void toJson(JsonWriter& element) const;

  // The element that tells which files have just been stored.
  struct Resources {
    void toJson(JsonWriter& element) const;

    std::int64_t id;
    std::optional<std::string> iconPath = {};
    std::optional<std::string> thumbnailPath = {};
  };

  std::int64_t id = 0;
  std::string externalId;
  std::int64_t stickerPackId = 0;
  std::string externalStickerPackId;
  std::uint32_t displayOrder = 0;
  std::string displayName;
  bool hidden = false;
  std::string iconUrl;
  std::optional<std::int32_t> downloadAttemptsCount;
  std::int64_t downloadAttemptTime = 0;
  std::string thumbnailUrl;
  std::optional<std::int32_t> thumbnailDownloadCount;
  std::int64_t thumbnailDownloadTime = 0;
  std::string iconPath;
  std::string thumbnailPath;

 private:
  Sticker() = default;
  void prv_read(MasterDb& db, db::Query& row);
  void prv_setPaths(MasterDb& db);
};

// A further image of a sticker, of which only the URL is kept.
struct StickerImage {
  StickerImage(MasterDb& db, std::int64_t id);
  StickerImage(const ListRequest& request, const JsonReader& element);
  static bool loadMatching(const ListRequest& request, std::vector<StickerImage>& images);

  static StickerImage createOrUpdate(MasterDb& db, const JsonReader& definition,
                                     std::int64_t stickerId, std::int64_t stickerPackId);

  void toJson(JsonWriter& element) const;

  std::int64_t id = 0;
  std::string externalId;
  std::string url;
  std::string description;
  std::int64_t stickerId = 0;
  std::int64_t stickerPackId = 0;
  std::optional<std::string> behaviour;  // JSON

 private:
  StickerImage() = default;
  void prv_read(db::Query& row);
};

std::ostream& operator<<(std::ostream& out, const Sticker& sticker);
std::ostream& operator<<(std::ostream& out, const StickerImage& image);

}  // namespace kmx::data
