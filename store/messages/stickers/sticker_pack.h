#pragma once

#include <filesystem>

#include "store/record.h"

namespace kmx::data {

// A pack of stickers: of the user's collection, or known because a message showed one of them.
struct StickerPack {
  // A pack that the profile service lists as the user's.
  struct BusData {
    std::string id, licenseType, platform;
  };

  StickerPack(MasterDb& db, const std::string& externalId);
  StickerPack(MasterDb& db, std::int64_t id);
  StickerPack(const ListRequest& request, const JsonReader& element);
  static bool exists(MasterDb& db, const std::string& externalId);

  // What isn't given matches every pack. These append.
  struct Criteria {
    std::optional<bool> isOwner = {};
    std::optional<std::string> externalId = {};
    std::optional<bool> hidden = {};
  };
  static bool loadMatching(MasterDb& db, std::vector<StickerPack>& packs, const Criteria& criteria);
  static bool loadMatching(const ListRequest& request, std::vector<StickerPack>& packs);

  // Stores a pack's definition whole, with stickers, images and folders, or throws and stores
  // nothing. With a time the pack joins the user's collection.
  static StickerPack createOrUpdate(MasterDb& db, const JsonReader& definition,
                                    std::optional<std::int64_t> timeOwned);
  static std::uint64_t nextDisplayOrder(MasterDb& db);
  // "hidden" and "displayOrder" of a pack that the user owns.
  static bool changeFromUi(MasterDb& db, const JsonReader& element);

  static bool hasReferencedStickers(MasterDb& db, std::int64_t id);
  static bool remove(MasterDb& db, std::int64_t id);
  static bool removeIfUnused(MasterDb& db, std::int64_t id);  // true also when it stays
  static bool queueRefreshAll(MasterDb& db);

  static std::filesystem::path directoryOf(MasterDb& db, std::int64_t id);
  static void removeOrphanedFiles(MasterDb& db);
  static void updateDirectories(MasterDb& db);  // of packs that an older version stored

  bool isOwner() const { return timeOwned.has_value(); }
  void toJson(JsonWriter& element) const;
  // The element that tells that the icon has just been stored.
  struct IconChange {
    void toJson(JsonWriter& element) const;

    std::int64_t id;
    std::string path;
  };

  std::int64_t id = 0;
  std::string externalId;
  std::string language;
  std::string resolution;
  std::string displayName;
  std::string iconUrl;
  bool isNew = false;         // createOrUpdate added it
  bool isNewlyOwned = false;  // createOrUpdate added it to the collection
  bool hidden = false;
  std::uint64_t displayOrder = 0;
  std::optional<std::int32_t> downloadAttemptsCount;  // not set: the icon is stored
  std::int64_t downloadAttemptTime = 0;
  std::optional<std::int64_t> timeOwned;
  std::string iconPath;

 private:
  StickerPack() = default;
  void prv_read(MasterDb& db, db::Query& row);
};

// A pack of the user's collection, by its id.
struct LocalStickerPack {
  static bool loadIds(MasterDb& db, std::vector<std::int64_t>& ids);
  static bool loadAll(const ListRequest& request, std::vector<LocalStickerPack>& packs);
  void toJson(JsonWriter& element) const;

  std::int64_t id;
};

// A pack whose definition is to be downloaded.
struct StickerPackNeeded {
  struct Reason {
    // For a message or the collection; to renew it; because the profile service lists it.
    YUL_IM_VALUES(std::int32_t, Needed = 0, Refresh = 1, OwnedElsewhere = 2);
  };
  struct New {
    std::string externalStickerPackId;
    std::optional<std::string> externalStickerId = {};  // that a message shows
    std::optional<std::int64_t> textMessageId = {};
    Reason::type reason = Reason::Needed;
    std::optional<std::int64_t> timeOwned = {};
  };

  StickerPackNeeded(MasterDb& db, const New& fields);  // a new one
  StickerPackNeeded(MasterDb& db, std::int64_t id);
  static bool loadForPack(MasterDb& db, std::vector<StickerPackNeeded>& requests,
                          const std::string& externalPackId);
  static bool removeForPack(MasterDb& db, const std::string& externalPackId);
  static bool remove(MasterDb& db, std::int64_t id);

  std::int64_t id = 0;
  std::string externalStickerPackId;
  std::optional<std::string> externalStickerId;
  std::optional<std::int64_t> textMessageId;
  Reason::type reason = Reason::Needed;
  std::uint32_t downloadAttemptsCount = 0;
  std::int64_t downloadAttemptTime = 0;
  std::optional<std::int64_t> timeOwned;

 private:
  StickerPackNeeded() = default;
  void prv_read(db::Query& row);
};

std::ostream& operator<<(std::ostream& out, const StickerPack& pack);

}  // namespace kmx::data
