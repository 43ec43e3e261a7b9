#pragma once

#include "store/record.h"

namespace kmx::data {

// A file or definition of stickers that is to be downloaded.
struct StickerDownload {
  struct Type {
    YUL_IM_VALUES(std::int32_t, StickerPackIcon = 0, StickerIcon = 1, StickerThumbnail = 2,
                  StickerPackJson = 3);
  };

  // Those whose last attempt lies the delay back; what failed least comes first.
  static bool loadPending(MasterDb& db, std::vector<StickerDownload>& downloads, std::int64_t now,
                          std::uint32_t limit, std::int64_t retryDelay);
  // False when it isn't wanted any more: the row is gone or has another URL.
  static bool recordAttempt(MasterDb& db, Type::type type, std::int64_t id, const std::string& url,
                            bool success, std::int64_t timestamp);

  Type::type type;
  std::int64_t id;
  std::string url;   // of a definition, the pack's external id
  std::string path;  // where the file belongs
};

std::ostream& operator<<(std::ostream& out, const StickerDownload& download);

}  // namespace kmx::data
