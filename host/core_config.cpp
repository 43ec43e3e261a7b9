#include "host/core_config.h"

#include <boost/program_options.hpp>

#include "ports/device/service.h"
#include "runtime/log/log.h"
#include "runtime/log/sinks.h"
#include "runtime/main/declaration.h"
#include "runtime/main/main.h"
#include "security/shared_values.h"

namespace kmx::marlow {
namespace {

using Mode = yul::main::oct<std::uint16_t>;
using Path = std::filesystem::path;
using Paths = std::vector<Path>;
using Strings = std::vector<std::string>;

}  // namespace

const std::string defaultProfileServiceUrl = "https://profile.invalid/";

void declareCoreOptions(yul::main::Main& main, const Path& dataBase, const Path& configBase) {
  main.defaultConfigFile = configBase / "kmxcore" / "kmxcore.cfg";

  const yul::main::Declaration option{main.configFileOptions};
  // Times are seconds, but for windowTimeout.
  option("dataDir", dataBase / "kmxcore");
  option("logToFiles", true);
  option("logMaxOldFiles", 2u);
  option("logMaxFileSize", 1048576u);
  option("logAutoFlush", true);
  option("yulImSetupLogLevel", 7);

  option("database.maxSizeToPatchInMemory", std::uint64_t{20971520});
  option("database.master.filename", Path("master.db"));
  option("database.master.mode", Mode(0600));
  option("database.master.config.maxConversations", 2000u);
  option("database.master.config.maxBlockedConversations", 2000u);
  option("database.master.config.maxMessages", 10000u);
  option("database.master.config.maxParticipants", 250u);
  option("database.master.config.maxRegisteredApps", 500u);
  option("database.master.config.maxContacts", 2000u);

  option("core.guid", Strings{"KMX_P2P", "KMX_P2P_TPA"});

  option("avatar.directory", Path("avatars/"));
  option("avatar.directory.mode", Mode(0755));
  option("avatar.files.mode", Mode(0644));
  option("avatar.largeSupported", false);

  option("kmxds.readsPerSpin", 15u);

  option("hvx.reopenDelay", 60u);
  option("hvx.YUL_IM.maxQueueSize", 10000u);
  option("hvx.YUL_IM.maxQueueByteSize", 16777216u);
  option("hvx.YUL_IM.maxWindowSize", 10u);
  option("hvx.YUL_IM.windowTimeout", 5000u);
  option("hvx.YUL_IM.initialBackoff", 5u);
  option("hvx.YUL_IM.maxBackoff", 1800u);
  option("hvx.YUL_IM.maxBroadcastContacts", 100u);
  option("hvx.CMIME.maxQueueSize", 100u);
  option("hvx.CMIME.maxQueueByteSize", 524288u);
  option("hvx.CMIME.maxWindowSize", 10u);
  option("hvx.CMIME.windowTimeout", 5000u);
  option("hvx.CMIME.initialBackoff", 5u);
  option("hvx.CMIME.maxBackoff", 1800u);

  option("fileTransfer.maxConcurrentTransfers", 100u);
  option("fileTransfer.offeredTimeout", 86400u);
  option("fileTransfer.progressingTimeout", 86400u);
  option("fileTransfer.staging.directory", Path("fileTransfer/"));
  option("fileTransfer.staging.mode", Mode(0700));
  option("fileTransfer.cloud.responseTimeout", 1800u);
  option("fileTransfer.cloud.uploadRetryPeriod", 86400u);
  option("fileTransfer.cloud.verifyCertificate", true);
  option("fileTransfer.cloud.baseUrl", "https://store.invalid");
  option("fileTransfer.cloud.service", "kmxavatar");
  option("fileTransfer.cloud.authType", "unset");
  option("fileTransfer.cloud.authId", "unset:0000");
  option("fileTransfer.cloud.authToken", "unset;0000;true;00000000000000000");
  option("fileTransfer.transmit.directory", Paths{"/"});
  option("fileTransfer.transmit.mode", Mode(0600));
  option("fileTransfer.transmit.maxSize", 16777216u);
  option("fileTransfer.transmit.maxQSOSVcardSize", 15u);
  option("fileTransfer.transmit.picture.sourceMaxSize", 20971520u);
  option("fileTransfer.receive.directory", Paths{"/"});
  option("fileTransfer.receive.mode", Mode(0660));
  option("fileTransfer.receive.maxSize", 16777216u);
  option("fileTransfer.receive.auto.directory", Path("files/"));
  option("fileTransfer.receive.auto.directory.mode", Mode(0755));
  option("fileTransfer.receive.auto.mode", Mode(0644));
  option("fileTransfer.receive.auto.maxSize", 196608u);
  option("fileTransfer.receive.picture.maxSmallSize", 65536u);

  option("server.retryDelay", 300u);
  option("server.reconnectDelay", 3600u);
  option("server.clientStatusSendDelay", 86400u);
  option("server.clientStatusRetryDelay", 3600u);

  option("http.maxCachedConnections", 10u);
  option("http.trustedCertificatesFile", "certs/ca.pem");

  option("bus.baseUrl", defaultProfileServiceUrl);
  option("bus.maxResponseSize", 524288u);
  option("bus.verifyCertificate", true);

  option("zdrs.urlPrefix", "https://routing.invalid/");
  option("zdrs.responseTimeout", 30u);
  option("zdrs.maxResponseSize", 512u);
  option("zdrs.verifyCertificate", true);

  option("channels.notAllowedCountries", Strings{"CN", "RU"});
  option("channels.directory", Path("channels/"));
  option("channels.directory.mode", Mode(0755));
  option("channels.files.mode", Mode(0644));
  option("channels.urlPrefix", "https://channels.invalid/kmxchannels/");
  option("channels.tagUrlPrefix", "https://tag.invalid");
  option("channels.tagPassword", "a214Y29yZSBjaGFubmVscyBhdCB0aGUgdGFnIHNlcnY=");
  option("channels.responseTimeout", 30u);
  option("channels.minUrlPrefixExpiryTime", 4320u);
  option("channels.maxResponseSize", 524288u);
  option("channels.maxCachedPosts", 30u);
  option("channels.verifyCertificate", true);
  option("channels.maxImageSize", 2097152u);
  option("channels.maxRecentChannelPosts", 200u);
  option("channels.maxChannelRecommendations", 100u);
  option("channels.minRecommendedChannelsCacheTime", 1800u);
  option("channels.maxSearchChannelResults", 50u);
  option("channels.maxSearchChannelSubscriberResults", 50u);
  option("channels.maxChannelNotificationsPerType", 20u);
  option("channels.featured.minCacheTime", 86400u);
  option("channels.featured.maxClientWaitTime", 5u);
  option("channels.featured.maxCachedSize", 30u);
  option("channels.stats.minCacheTime", 10u);
  option("channels.location.displacement", 3000u);
  option("channels.location.sampleInterval", 900u);
  option("channels.location.minUpdateInterval", 10800u);
  option("channels.location.maxUpdateInterval", 21600u);
  option("channels.superChat.disableSuperChat", true);
  option("channels.superChat.maxCachedConversations", 2000u);
  option("channels.sharedChannelPost.directory", Path("sharedChannelPost/"));
  option("channels.sharedChannelPost.directory.mode", Mode(0711));

  option("tag.maxRequestItems", 50u);

  option("partnerApp.directory", Path("partnerApps/"));
  option("partnerApp.directory.mode", Mode(0711));
  option("partnerApp.files.mode", Mode(0644));
  option("partnerApp.maxResponseSize", 524288u);
  option("partnerApp.responseTimeout", 30u);
  option("partnerApp.verifyCertificate", true);

  option("vgoods.urlPrefix", "https://goods.invalid/goods/v3/");
  option("vgoods.directory", Path("vgoods/"));
  option("vgoods.directory.mode", Mode(0711));
  option("vgoods.files.mode", Mode(0644));
  option("vgoods.minUpdateCheckInterval", 3600u);
  option("vgoods.maxUpdateCheckInterval", 604800u);

  option("stickers.syncBus", true);
  option("stickers.directory", Path("stickers/"));
  option("stickers.directory.mode", Mode(0711));
  option("stickers.maxStickersInPack", 50u);
  option("stickers.maxImagesInSticker", 10u);

  option("typing.expiryTime", 30u);

  option("invitation.autoAcceptTokenExpiry", 86400u);
  option("invitation.defaultPassword", yul::crypto::shared::invitationPassphrase);

  option("upgrade.urlPrefix", "https://upgrade.invalid/appinfo/ver/");
  option("upgrade.minCheckInterval", 86400u);
  option("upgrade.maxCheckInterval", 604800u);
  option("upgrade.maxResponseSize", 1048576u);

  option("rating.delayTime", 259200u);

  option("backup.directory", Paths{"$HOME/backup"});

  option("directory.urlPrefix", "https://directory.invalid/");
  // No file may switch these checks off.
  for (const char* key :
       {"bus.verifyCertificate", "fileTransfer.cloud.verifyCertificate", "zdrs.verifyCertificate",
        "channels.verifyCertificate", "partnerApp.verifyCertificate"}) {
    main.overrides.emplace_back(key, true);
  }
}

LogRedirector::LogRedirector(const yul::main::Config& config, Service& service) {
  if (!config.get<bool>("logToFiles")) return;
  const auto basePath = Path(service.homeDir()) / "logs" / "kmxcore";
  YUL_LOG(5) << "[STARTUP]: Logs redirected to " << basePath;
  const auto maxOldFiles = config.get<std::uint32_t>("logMaxOldFiles");
  const auto maxFileSize = config.get<std::uint32_t>("logMaxFileSize");
  const bool autoFlush = config.get<bool>("logAutoFlush");
  yul::log::useRotatingFiles(basePath, maxOldFiles, maxFileSize, autoFlush);
  YUL_LOG(5) << "[STARTUP]: Log file redirection starts";
}

Paths expandHome(const Paths& paths, const std::string& home) {
  constexpr std::string_view name = "$HOME";
  Paths expanded;
  for (const Path& path : paths) {
    std::string text = path;
    for (std::size_t at = 0; (at = text.find(name, at)) != text.npos; at += home.size()) {
      text.replace(at, name.size(), home);
    }
    Path& result = expanded.emplace_back();
    for (const Path& element : Path(text)) {
      if (element != "." && !element.empty()) result /= element;
    }
  }
  return expanded;
}

}  // namespace kmx::marlow
