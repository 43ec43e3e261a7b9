#pragma once

#include <chrono>
#include <cstdint>
#include <functional>
#include <memory>
#include <optional>
#include <string>

#include "runtime/os/permissions.h"
#include "store/messages/stickers/sticker_pack.h"
#include "store/profile/settings.h"

namespace yul::http {
class Multi;
}
namespace yul::io {
class AsyncLoop;
}
namespace kmx::data {
class Profile;
}
namespace kmx::kmxds {
class MessageSender;
}

namespace kmx::core {

class BusClient;
namespace goods {
class Content;
class StickerDownloads;
}  // namespace goods

// Downloads stickers, and what the shop and the menu of attachments show.
class VirtualGoodsManager {
 public:
  struct Neighbours {
    yul::io::AsyncLoop& loop;
    db::MasterDb& db;
    data::Profile& profile;
    yul::http::Multi& http;
    kmxds::MessageSender& ui;
    BusClient& bus;
    std::function<void(const std::string& packId)> stickerPackReady;  // groups wait for them, too
  };
  struct Options {
    std::string urlPrefix;
    std::uint32_t displayWidth;  // pixels
    std::uint32_t displayHeight;
    yul::os::Permissions filePermissions;
    bool syncOwnedPacks;  // with the profile service
    std::chrono::seconds minUpdateCheckInterval;
    std::chrono::seconds maxUpdateCheckInterval;
    std::chrono::seconds stickerRetryDelay{30};
    std::chrono::milliseconds requestTimeout = std::chrono::minutes(15);  // pictures need it
    std::uint32_t maxResponseSize = 4 * 1024 * 1024;
    std::uint32_t maxStickerDownloads = 5;  // at a time
  };

  // Tidies its folders, and sends nothing.
  VirtualGoodsManager(Neighbours neighbours, Options options);
  ~VirtualGoodsManager();
  VirtualGoodsManager(const VirtualGoodsManager&) = delete;
  VirtualGoodsManager& operator=(const VirtualGoodsManager&) = delete;

  // Stickers. What is still to be fetched stands in the database.
  void startTransfers();       // whatever is due, the list of the user's own packs too
  void refreshStickerPacks();  // makes all of that due
  // A message shows a sticker that isn't here yet.
  void stickerPackNeeded(const std::string& packId, const std::string& stickerId,
                         std::int64_t messageId);
  // For the groups engine: the id of a sticker that is here; else, with fetch, its pack is fetched.
  std::optional<std::int64_t> findOrRequestSticker(const std::string& packId,
                                                   const std::string& stickerId, bool fetch = true);
  bool getExternalStickerIds(std::int64_t id, std::string& packId, std::string& stickerId);

  // The shop front and the menu of attachments; the answer names a file.
  void requestContent(const std::string& source, const std::string& cookie,
                      data::VirtualGoodsUpdates::ContentType::type type);
  void startContentUpdateCheck();                               // when it is due
  bool setContentParameters(const std::string& parameters);     // false when they can't be used
  void writeContentParametersJson(std::string& element) const;  // the global's

 private:
  void prv_onOwnedStickerPacks(const std::vector<data::StickerPack::BusData>& packs,
                               std::uint32_t dirtyCount);

  const Neighbours core_;
  const Options options_;
  const std::unique_ptr<goods::Content> content_;
  const std::unique_ptr<goods::StickerDownloads> downloads_;
};

}  // namespace kmx::core
