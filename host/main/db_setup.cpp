#include "host/main/db_setup.h"

#include <unistd.h>

#include <cerrno>

#include "host/device_info.h"
#include "host/init_error.h"
#include "host/service.h"
#include "runtime/db/errors.h"
#include "runtime/io/async_loop.h"
#include "runtime/log/log.h"
#include "runtime/main/config.h"
#include "runtime/os/system_error.h"
#include "runtime/pin/pin.h"
#include "store/endpoint_db.h"
#include "store/messages/conversation.h"
#include "store/query.h"

namespace kmx::marlow {
namespace {

using Path = std::filesystem::path;
using yul::main::Config;
using yul::os::Permissions;

Permissions mode(const Config& config, const std::string& key) {
  return {config.get<yul::main::oct<std::uint16_t>>(key)};
}

db::MasterDb::Config masterConfig(const Config& config, Service& service, const Path& data,
                                  std::function<void()> onRemains) {
  const auto number = [&](const char* key) { return config.get<std::uint32_t>(key); };
  const auto directory = [&](const char* key) { return (data / config.get<Path>(key)).string(); };
  db::MasterDb::Config master;
  master.database.maxSizeToPatchInMemory =
      config.get<std::uint64_t>("database.maxSizeToPatchInMemory");
  master.maxConversations = number("database.master.config.maxConversations");
  master.maxBlockedConversations = number("database.master.config.maxBlockedConversations");
  master.maxMessages = number("database.master.config.maxMessages");
  master.maxParticipants = number("database.master.config.maxParticipants");
  master.maxRegisteredApps = number("database.master.config.maxRegisteredApps");
  master.maxContacts = number("database.master.config.maxContacts");
  master.autoReceiveMaxKiB = number("fileTransfer.receive.auto.maxSize") / 1024;
  master.maxOldVcardSize = number("fileTransfer.transmit.maxQSOSVcardSize");
  master.autoReceiveDirectory = directory("fileTransfer.receive.auto.directory");
  master.secondsSinceSunday = [&service](const std::string& zone, long time) {
    return service.secondsSinceSunday(zone, time);
  };
  master.avatarDirectory = directory("avatar.directory");
  master.avatarDirectoryMode = mode(config, "avatar.directory.mode");
  master.avatarFileMode = mode(config, "avatar.files.mode");
  master.channelsDirectory = directory("channels.directory");
  master.channelsDirectoryMode = mode(config, "channels.directory.mode");
  master.partnerAppDirectory = directory("partnerApp.directory");
  master.partnerAppDirectoryMode = mode(config, "partnerApp.directory.mode");
  master.vgoodsDirectory = directory("vgoods.directory");
  master.vgoodsDirectoryMode = mode(config, "vgoods.directory.mode");
  master.stickersDirectory = directory("stickers.directory");
  master.stickersDirectoryMode = mode(config, "stickers.directory.mode");
  master.maxStickers = number("stickers.maxStickersInPack");
  master.maxStickerImages = number("stickers.maxImagesInSticker");
  master.sharedChannelPostDirectory = directory("channels.sharedChannelPost.directory");
  master.sharedChannelPostDirectoryMode = mode(config, "channels.sharedChannelPost.directory.mode");
  master.onRemains = std::move(onRemains);
  master.database.simulateError =
      config.getOptional<bool>("database.master.simulate_init_error").value_or(false);
  master.database.key = service.deviceInfo().databaseKey;
  return master;
}

// The PIN that was stored, or none as yul::pin::nullPin.
std::string loadPin(db::MasterDb& db) {
  auto pin = db::Query(db, "select Pin from Profile").value<std::string>();
  const bool assigned = !pin.empty();
  pin = assigned ? yul::pin::Pin(pin).text() : std::string(yul::pin::nullPin);
  YUL_LOG(5) << "kmx::marlow::Main: Using pin=" << pin
             << (assigned ? " from Profile" : " since no PIN has been assigned yet");
  return pin;
}

data::Profile::Host profileHost(const Config& config, Service& service, yul::io::AsyncLoop& loop,
                                db::MasterDb& db, const Path& data,
                                std::function<void(const data::Profile&)> onChange) {
  const DeviceInfo& device = service.deviceInfo();
  std::vector<std::string> directories;
  for (const char* key : {"fileTransfer.receive.auto.directory", "fileTransfer.staging.directory",
                          "avatar.directory"}) {
    directories.push_back(data / config.get<Path>(key));
  }
  return {.pin = loadPin(db),
          .guids = config.get<std::vector<std::string>>("core.guid"),
          .deviceModel = device.model,
          .osVersion = device.os,
          .appVersion = yul::version::Version(device.appVersion),
          .stop = [&loop] { loop.stop(); },
          .directories = std::move(directories),
          .onChange = std::move(onChange),
          .clientCapabilities = service.clientCapabilities(),
          .whitelabelId = service.whitelabelId()};
}

}  // namespace

DbSetup::DbSetup(yul::io::AsyncLoop& loop, Service& service, const yul::db::Sqlite3& library,
                 const yul::crypto::KpCrypto& crypto, const Config& config,
                 const Path& dataDirectory,
                 std::function<void(const data::Profile&)> onProfileChange)
    : keyStore(crypto, db),
      db(library, crypto, dataDirectory / config.get<Path>("database.master.filename"), keyStore,
         masterConfig(config, service, dataDirectory, [this] { prv_removeRemains(); })),
      ids(db),
      ratingDelay(config.get<std::uint32_t>("rating.delayTime")),
      requests(db),
      profile(db, requests, ratingDelay,
              profileHost(config, service, loop, db, dataDirectory, std::move(onProfileChange))),
      endpointId(db::EndpointDb::read(library, crypto, dataDirectory / "endpoint.db",
                                      {.key = service.deviceInfo().databaseKey})),
      loop_(loop) {
  const Path& file = db.database().file();  // another one than the configured when it is encrypted
  Permissions permissions = mode(config, "database.master.mode");
  permissions.uid = ::geteuid();
  permissions.gid = ::getegid();
  if (!permissions.apply(file)) {
    YUL_LOG(2) << "kmx::marlow::Main::DbSetup: Can't set " << permissions << " on " << file << ": "
               << yul::os::errorText(errno);
    throw core::init_error("Can't set master database permissions");
  }
  if (!service.ztlHandle()) throw core::init_error("No valid handle to ZTL was provided");
  prv_removeRemains();
}

// Bit by bit, so that the user waits for none of it.
void DbSetup::prv_removeRemains() {
  if (std::exchange(removesRemains_, true)) return;
  loop_.schedule(
      [this] {
        removesRemains_ = false;
        if (data::Conversation::removeRemains(db)) prv_removeRemains();
      },
      "Remains of removed chats", {});
}

void onDatabaseFailure(const yul::db::db_error& error) {
  constexpr auto name = "kmx::marlow::Main: ";
  YUL_LOG(1) << name << "[STARTUP] Failed to setup database objects: " << error.what();
  const auto* const critical = dynamic_cast<const yul::db::db_critical_error*>(&error);
  if (critical && critical->blamesFile()) {
    YUL_LOG(4) << name << "[STARTUP] Removing database " << critical->file
               << " in an attempt to recover from failure";
    critical->deleteFiles();
  }
  YUL_LOG(4) << name << "[STARTUP] Stopping kmxcore on database failure: " << error.what();
}

}  // namespace kmx::marlow
