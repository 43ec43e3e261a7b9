#pragma once

#include <set>
#include <utility>

#include "services/goods/service.h"
#include "store/messages/stickers/sticker_download.h"

namespace kmx::core::goods {

// Works off the definitions of sticker packs and the pictures that the database marks as missing,
// a few at a time, and tells the user interface of each.
class StickerDownloads : public ServiceClient {
 public:
  StickerDownloads(const VirtualGoodsManager::Neighbours& core,
                   const VirtualGoodsManager::Options& options);

  void startTransfers();
  void sendStickerState();  // if it has changed

 private:
  using Download = data::StickerDownload;
  struct StoredPack;

  void prv_startNext();
  std::string prv_makeStickerUrl(const Download& download) const;
  void prv_onStickerTransferResponse(const Download& download, const Response& response);
  bool prv_store(const Download& download, const std::string& body,
                 std::optional<StoredPack>& pack);
  bool prv_saveImage(const std::string& image, const std::string& path) const;
  StoredPack prv_storePack(const Download& download, const std::string& definition);
  bool prv_recordFailure(const Download& download);
  void prv_announce(const StoredPack& stored);
  void prv_announceImage(const Download& download);

  std::set<std::pair<Download::Type::type, std::int64_t>> outstanding_;
  std::set<std::pair<Download::Type::type, std::int64_t>> failed_;  // since startTransfers()
};

}  // namespace kmx::core::goods
