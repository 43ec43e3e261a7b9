#pragma once

#include <chrono>
#include <cstdint>
#include <memory>
#include <optional>
#include <string>

#include "runtime/os/permissions.h"
#include "store/profile/settings.h"

namespace yul::http {
class Multi;
}
namespace yul::io {
class AsyncLoop;
class TimerTask;
}  // namespace yul::io
namespace kmx::data {
class Profile;
}
namespace kmx::kmxds {
class MessageSender;
}
namespace kmx::marlow {
class Groups;
}

namespace kmx::core {

class BusClient;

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
    marlow::Groups& groups;  // waits for sticker packs, too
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
    std::chrono::milliseconds requestTimeout{30000};
    std::uint32_t maxResponseSize = 4 * 1024 * 1024;
    std::uint32_t maxStickerDownloads = 5;  // at a time
  };

  VirtualGoodsManager(Neighbours neighbours, Options options);
  ~VirtualGoodsManager();
  VirtualGoodsManager(const VirtualGoodsManager&) = delete;
  VirtualGoodsManager& operator=(const VirtualGoodsManager&) = delete;
  void startTransfers();  // whatever is due
  void refreshStickerPacks();
  // A message shows a sticker that isn't here yet.
  void stickerPackNeeded(const std::string& packId, const std::string& stickerId,
                         std::int64_t messageId);
  // For the groups engine: the id of a sticker that is here; else its pack is fetched.
  std::optional<std::int64_t> findOrRequestSticker(const std::string& packId,
                                                   const std::string& stickerId);
  bool getExternalStickerIds(std::int64_t id, std::string& packId, std::string& stickerId);
  void requestContent(const std::string& source, const std::string& cookie,
                      data::VirtualGoodsUpdates::ContentType::type type);
  void startContentUpdateCheck();                               // when it is due
  bool setContentParameters(const std::string& parameters);     // false when they can't be used
  void writeContentParametersJson(std::string& element) const;  // the global's

 private:
  const Neighbours core_;
  const Options options_;
  std::shared_ptr<yul::io::TimerTask> updateCheck_;
};

}  // namespace kmx::core
