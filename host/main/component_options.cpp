#include "host/main/component_options.h"

#include <unistd.h>

#include "host/core_config.h"
#include "ports/device/device_info.h"
#include "ports/device/service.h"
#include "runtime/db/files_folder.h"
#include "runtime/main/config.h"

namespace kmx::marlow {

using Path = std::filesystem::path;
using std::chrono::milliseconds;
using std::chrono::seconds;
using yul::os::Permissions;

// Reading.

std::uint32_t ComponentOptions::prv_number(const char* key) const {
  return config.get<std::uint32_t>(key);
}

std::string ComponentOptions::prv_text(const char* key) const {
  return config.get<std::string>(key);
}

bool ComponentOptions::prv_flag(const char* key) const { return config.get<bool>(key); }

template <class Unit>
Unit ComponentOptions::prv_duration(const char* key) const {
  return Unit(prv_number(key));
}

std::string ComponentOptions::prv_directory(const char* key) const {
  return yul::db::filesFolder(masterDbFile(), service_.deviceInfo().databaseKey, dataDirectory()) /
         config.get<Path>(key).relative_path();
}

Permissions ComponentOptions::prv_mode(const char* key) const {
  return {config.get<yul::main::oct<std::uint16_t>>(key)};
}

Permissions ComponentOptions::prv_ownMode(const char* key) const {
  return {config.get<yul::main::oct<std::uint16_t>>(key), ::geteuid(), ::getegid()};
}

std::vector<std::string> ComponentOptions::prv_directories(const char* key, bool expand) const {
  auto paths = config.get<std::vector<Path>>(key);
  if (expand) paths = expandHome(paths, service_.homeDir());
  return {paths.begin(), paths.end()};
}

// The core's ground.

Path ComponentOptions::dataDirectory() const { return config.get<Path>("dataDir"); }

yul::http::Multi::Settings ComponentOptions::http() const {
  constexpr int unlogged = 10;
  return {.maxConnects = config.get<std::uint32_t>("http.maxCachedConnections", unlogged),
          .caInfo = Path(service_.resourceDir()) /
                    Path(prv_text("http.trustedCertificatesFile")).relative_path()};
}

// The master database, and the local user's profile in it.

Path ComponentOptions::masterDbFile() const {
  return dataDirectory() / config.get<Path>("database.master.filename").relative_path();
}

Permissions ComponentOptions::masterDbMode() const { return prv_ownMode("database.master.mode"); }

db::MasterDb::Config ComponentOptions::masterDb() const {
  const auto secondsSinceSunday = [&service = service_](const std::string& zone,
                                                        std::int64_t time) {
    return service.secondsSinceSunday(zone, time);
  };
  const auto simulateError = config.getOptional<bool>("database.master.simulate_init_error");
  return {.maxConversations = prv_number("database.master.config.maxConversations"),
          .maxBlockedConversations = prv_number("database.master.config.maxBlockedConversations"),
          .maxMessages = prv_number("database.master.config.maxMessages"),
          .maxParticipants = prv_number("database.master.config.maxParticipants"),
          .maxRegisteredApps = prv_number("database.master.config.maxRegisteredApps"),
          .maxContacts = prv_number("database.master.config.maxContacts"),
          .autoReceiveMaxKiB = prv_number("fileTransfer.receive.auto.maxSize") / 1024,
          .maxOldVcardSize = prv_number("fileTransfer.transmit.maxQSOSVcardSize"),
          .autoReceiveDirectory = prv_directory("fileTransfer.receive.auto.directory"),
          .avatarDirectory = prv_directory("avatar.directory"),
          .avatarDirectoryMode = prv_mode("avatar.directory.mode"),
          .avatarFileMode = prv_mode("avatar.files.mode"),
          .channelsDirectory = prv_directory("channels.directory"),
          .channelsDirectoryMode = prv_mode("channels.directory.mode"),
          .vgoodsDirectory = prv_directory("vgoods.directory"),
          .vgoodsDirectoryMode = prv_mode("vgoods.directory.mode"),
          .stickersDirectory = prv_directory("stickers.directory"),
          .stickersDirectoryMode = prv_mode("stickers.directory.mode"),
          .maxStickers = prv_number("stickers.maxStickersInPack"),
          .maxStickerImages = prv_number("stickers.maxImagesInSticker"),
          .secondsSinceSunday = secondsSinceSunday,
          .sharedChannelPostDirectory = prv_directory("channels.sharedChannelPost.directory"),
          .sharedChannelPostDirectoryMode = prv_mode("channels.sharedChannelPost.directory.mode"),
          .partnerAppDirectory = prv_directory("partnerApp.directory"),
          .partnerAppDirectoryMode = prv_mode("partnerApp.directory.mode"),
          .database = {.maxSizeToPatchInMemory =
                           config.get<std::uint64_t>("database.maxSizeToPatchInMemory"),
                       .simulateError = simulateError.value_or(false),
                       .key = service_.deviceInfo().databaseKey}};
}

data::Profile::Host ComponentOptions::profileHost(
    std::string pin, std::function<void()> stop, std::function<void()> onWiped,
    std::function<void(const data::Profile&)> onChange) const {
  const auto& device = service_.deviceInfo();
  return {
      .pin = std::move(pin),
      .guids = config.get<std::vector<std::string>>("core.guid"),
      .deviceModel = device.model,
      .osVersion = device.os,
      .appVersion = yul::version::Version(device.appVersion),
      .stop = std::move(stop),
      .onWiped = std::move(onWiped),
      .directories = {prv_directory("fileTransfer.receive.auto.directory"),
                      prv_directory("fileTransfer.staging.directory"),
                      prv_directory("avatar.directory"), dataDirectory() / yul::db::unkeyedFolder},
      .onChange = std::move(onChange),
      .clientCapabilities = service_.clientCapabilities(),
      .whitelabelId = service_.whitelabelId()};
}

// Messaging.

yul::hvx::RateLimiter::Options ComponentOptions::limiter(const std::string& contentType) const {
  const auto number = [&](const char* key) {
    return prv_number(("hvx." + contentType + "." + key).c_str());
  };
  return {.maxQueueSize = number("maxQueueSize"),
          .maxQueueByteSize = number("maxQueueByteSize"),
          .maxWindowSize = number("maxWindowSize"),
          .windowTimeout = milliseconds(number("windowTimeout")),
          .initialBackoff = seconds(number("initialBackoff")),
          .maxBackoff = seconds(number("maxBackoff"))};
}

hvx::YulImSender::Options ComponentOptions::sender() const {
  return {.setupLogLevel = config.get<std::int32_t>("yulImSetupLogLevel")};
}

core::HvxMessenger::Options ComponentOptions::hvxMessenger() const {
  return {.guids = config.get<std::vector<std::string>>("core.guid"),
          .retryDelay = prv_duration<seconds>("server.retryDelay"),
          .reconnectDelay = prv_duration<seconds>("server.reconnectDelay")};
}

core::ClientStatusManager::Options ComponentOptions::clientStatus() const {
  return {.sendDelay = prv_duration<seconds>("server.clientStatusSendDelay"),
          .retryDelay = prv_duration<seconds>("server.clientStatusRetryDelay")};
}

core::InvitationManager::Options ComponentOptions::invitations() const {
  return {.autoAcceptTokenExpiry = prv_duration<seconds>("invitation.autoAcceptTokenExpiry"),
          .defaultPassphrase = prv_text("invitation.defaultPassword")};
}

core::ConversationManager::Options ComponentOptions::conversations() const {
  return {.typingExpiry = prv_duration<seconds>("typing.expiryTime"),
          .maxBroadcastContacts = prv_number("hvx.YUL_IM.maxBroadcastContacts"),
          .isProtectionRequired = service_.isProtectionRequired()};
}

// Files and pictures.

core::FileTransferManager::Options ComponentOptions::transfers() const {
  return {
      .maxConcurrentTransfers = prv_number("fileTransfer.maxConcurrentTransfers"),
      .offeredTimeout = prv_duration<seconds>("fileTransfer.offeredTimeout"),
      .progressingTimeout = prv_duration<seconds>("fileTransfer.progressingTimeout"),
      .staging = {.directory = prv_directory("fileTransfer.staging.directory"),
                  .permissions = prv_ownMode("fileTransfer.staging.mode")},
      .transmit = {.permissions = prv_ownMode("fileTransfer.transmit.mode"),
                   .maxSize = prv_number("fileTransfer.transmit.maxSize"),
                   .directories = core::DirectoryWhitelist(
                       prv_directories("fileTransfer.transmit.directory", true)),
                   .maxPictureSourceSize =
                       prv_number("fileTransfer.transmit.picture.sourceMaxSize")},
      .receive = {.directories = core::DirectoryWhitelist(
                      prv_directories("fileTransfer.receive.directory", false)),
                  .permissions = prv_ownMode("fileTransfer.receive.mode"),
                  .maxSize = prv_number("fileTransfer.receive.maxSize"),
                  .maxSmallPictureSize = prv_number("fileTransfer.receive.picture.maxSmallSize")},
      .autoReceive = {.directory = prv_directory("fileTransfer.receive.auto.directory"),
                      .directoryPermissions =
                          prv_ownMode("fileTransfer.receive.auto.directory.mode"),
                      .filePermissions = prv_ownMode("fileTransfer.receive.auto.mode"),
                      .maxSize = prv_number("fileTransfer.receive.auto.maxSize")},
      .cloud = {.responseTimeout = prv_duration<seconds>("fileTransfer.cloud.responseTimeout"),
                .uploadRetryPeriod = prv_duration<seconds>("fileTransfer.cloud.uploadRetryPeriod"),
                .verifyCertificate = prv_flag("fileTransfer.cloud.verifyCertificate"),
                .baseUrl = prv_text("fileTransfer.cloud.baseUrl"),
                .service = prv_text("fileTransfer.cloud.service"),
                .authType = prv_text("fileTransfer.cloud.authType"),
                .authId = prv_text("fileTransfer.cloud.authId"),
                .authToken = prv_text("fileTransfer.cloud.authToken")}};
}

bool ComponentOptions::largeAvatars() const { return prv_flag("avatar.largeSupported"); }

// The user interface.

core::UiMessenger::Options ComponentOptions::uiMessenger(std::uint32_t ratingDelay) const {
  return {.dataDirectory = dataDirectory(), .ratingDelay = ratingDelay};
}

// Services.

core::BusClient::Options ComponentOptions::bus(const std::string& endpointId) const {
  return {.baseUrl = prv_text("bus.baseUrl"),
          .directoryUrlPrefix = prv_text("directory.urlPrefix"),
          .endpointId = endpointId,
          .maxResponseSize = prv_number("bus.maxResponseSize"),
          .verifyCertificate = prv_flag("bus.verifyCertificate")};
}

core::ZdrsClient::Options ComponentOptions::routing() const {
  return {.urlPrefix = prv_text("zdrs.urlPrefix"),
          .responseTimeout = prv_duration<seconds>("zdrs.responseTimeout"),
          .maxResponseSize = prv_number("zdrs.maxResponseSize"),
          .verifyCertificate = prv_flag("zdrs.verifyCertificate"),
          .isPokeEnabled = service_.isPokeEnabled()};
}

core::PartnerAppManager::Options ComponentOptions::partnerApps() const {
  return {.urlPrefix = prv_text("vgoods.urlPrefix"),
          .filePermissions = prv_mode("partnerApp.files.mode"),
          .maxResponseSize = prv_number("partnerApp.maxResponseSize"),
          .responseTimeout = prv_duration<seconds>("partnerApp.responseTimeout"),
          .verifyCertificate = prv_flag("partnerApp.verifyCertificate")};
}

core::VirtualGoodsManager::Options ComponentOptions::goods() const {
  const auto& device = service_.deviceInfo();
  return {.urlPrefix = prv_text("vgoods.urlPrefix"),
          .displayWidth = static_cast<std::uint32_t>(device.displayWidth),
          .displayHeight = static_cast<std::uint32_t>(device.displayHeight),
          .filePermissions = prv_mode("vgoods.files.mode"),
          .syncOwnedPacks = prv_flag("stickers.syncBus"),
          .minUpdateCheckInterval = prv_duration<seconds>("vgoods.minUpdateCheckInterval"),
          .maxUpdateCheckInterval = prv_duration<seconds>("vgoods.maxUpdateCheckInterval")};
}

core::VersionUpgradeMonitor::Options ComponentOptions::upgrades() const {
  return {.urlPrefix = prv_text("upgrade.urlPrefix"),
          .minCheckInterval = prv_duration<seconds>("upgrade.minCheckInterval"),
          .maxCheckInterval = prv_duration<seconds>("upgrade.maxCheckInterval"),
          .maxResponseSize = prv_number("upgrade.maxResponseSize")};
}

core::DirectoryWhitelist ComponentOptions::backupDirectories() const {
  return core::DirectoryWhitelist(prv_directories("backup.directory", true));
}

// Channels.

channels::ChannelsClient::Options ComponentOptions::channelsClient() const {
  const auto& device = service_.deviceInfo();
  return {.urlPrefix = prv_text("channels.urlPrefix"),
          .responseTimeout = prv_duration<seconds>("channels.responseTimeout"),
          .maxResponseSize = prv_number("channels.maxResponseSize"),
          .verifyCertificate = prv_flag("channels.verifyCertificate"),
          .carrier = device.uiccCarrier,
          .country = device.uiccCountryCode,
          .oobeCountry = device.oobeCountryCode,
          .minUrlPrefixExpiryTime = prv_duration<seconds>("channels.minUrlPrefixExpiryTime")};
}

channels::LocationReporter::Options ComponentOptions::location() const {
  return {.displacement = prv_number("channels.location.displacement"),
          .sampleInterval = prv_duration<seconds>("channels.location.sampleInterval"),
          .minUpdateInterval = prv_duration<seconds>("channels.location.minUpdateInterval"),
          .maxUpdateInterval = prv_duration<seconds>("channels.location.maxUpdateInterval")};
}

channels::ChannelMessenger::Options ComponentOptions::channels() const {
  // Pictures may come from where files may, and from the channels' own folder.
  auto directories = prv_directories("fileTransfer.transmit.directory", true);
  const auto own = prv_directory("channels.directory");
  if (directories != std::vector<std::string>{"/"}) {
    if (own == "/") directories.clear();
    directories.push_back(own);
  }
  return {
      .tagUrlPrefix = prv_text("channels.tagUrlPrefix"),
      .tagPassword = prv_text("channels.tagPassword"),
      .responseTimeout = prv_duration<seconds>("channels.responseTimeout"),
      .maxResponseSize = prv_number("channels.maxResponseSize"),
      .verifyCertificate = prv_flag("channels.verifyCertificate"),
      .imageDirectories = core::DirectoryWhitelist(std::move(directories)),
      .filePermissions = prv_mode("channels.files.mode"),
      .maxImageSize = prv_number("channels.maxImageSize"),
      .maxCachedPosts = prv_number("channels.maxCachedPosts"),
      .maxRecentChannelPosts = prv_number("channels.maxRecentChannelPosts"),
      .maxChannelRecommendations = prv_number("channels.maxChannelRecommendations"),
      .minRecommendedChannelsCacheTime =
          prv_duration<seconds>("channels.minRecommendedChannelsCacheTime"),
      .maxSearchChannelResults = prv_number("channels.maxSearchChannelResults"),
      .maxSearchChannelSubscriberResults = prv_number("channels.maxSearchChannelSubscriberResults"),
      .maxChannelNotificationsPerType = prv_number("channels.maxChannelNotificationsPerType"),
      .featuredMinCacheTime = prv_duration<seconds>("channels.featured.minCacheTime"),
      .featuredMaxClientWaitTime = prv_duration<seconds>("channels.featured.maxClientWaitTime"),
      .statsMinCacheTime = prv_duration<seconds>("channels.stats.minCacheTime"),
      .featuredMaxCachedSize = prv_number("channels.featured.maxCachedSize"),
      .notAllowedCountries = config.get<std::vector<std::string>>("channels.notAllowedCountries"),
      .disableSuperChat = prv_flag("channels.superChat.disableSuperChat"),
      .maxCachedConversations = prv_number("channels.superChat.maxCachedConversations"),
      .tagMaxRequestItems = prv_number("tag.maxRequestItems")};
}

// The other engines.

Groups::Options ComponentOptions::groups() const {
  const auto& device = service_.deviceInfo();
  return {.dataDirectory = Path(service_.homeDir()) / "kgxgroups",
          .configurationDirectory = Path(service_.resourceDir()) / "kgxgroups",
          .appVersion = yul::version::Version(device.appVersion),
          .databaseKey = device.databaseKey,
          .maxSizeToPatchInMemory = config.get<std::uint64_t>("database.maxSizeToPatchInMemory")};
}

Ads::Options ComponentOptions::ads() const {
  return {.dataDirectory = dataDirectory(),
          .maxSizeToPatchInMemory = config.get<std::uint64_t>("database.maxSizeToPatchInMemory"),
          .profileServiceUrl = prv_text("bus.baseUrl"),
          .productionUrl = defaultProfileServiceUrl};
}

}  // namespace kmx::marlow
