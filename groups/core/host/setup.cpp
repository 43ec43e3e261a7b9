/*
 * Declares the engine's options with their defaults, reads kgxgroups.cfg from the configuration
 * directory, and works out where the database and the photos lie. The defaults are declared in two
 * steps, a long common list and then three more, before the configuration is built from them. The
 * paths come after that, as they depend on the options.
 */
#include "groups/core/host/setup.h"

#include <unistd.h>

#include <boost/program_options.hpp>

#include "runtime/db/files_folder.h"
#include "runtime/log/log.h"
#include "runtime/main/declaration.h"

namespace kgx::core {

namespace {

using Mode = yul::main::oct<std::uint16_t>;
using Options = yul::main::Config::Options;
using std::uint64_t;

// Durations are milliseconds unless it says otherwise.
void initializeConfig(Options& options) {
  // A default also gives its option a type, which readers have to match, as readPermissions does
  // with Mode. The long durations need uint64_t: 7776000000, which is 90 days, is beyond the
  // 4294967295 that 32 bits can hold.
  YUL_LOG(5) << "KGX::core::Core::initializeConfig";
  const yul::main::Declaration option{options};
  option("core.maxGroups", 30u);
  option("core.maxMembersPerGroup", 50u);
  option("core.ignoreServiceReady", false);
  option("core.clientVersion", 3u);
  option("core.kmxdsLogging", false);
  // In turn: 1 day, 5 minutes, 3 days and 1 day.
  option("core.membershipManager.joinPeriod", uint64_t{86400000});
  option("core.membershipManager.requestDelay", uint64_t{300000});
  option("core.membershipManager.requestThreshold", uint64_t{259200000});
  option("core.membershipManager.requestTimeout", uint64_t{86400000});
  option("core.updateHost", "messenger.invalid");   // named to members whose program is too old
  option("core.invitationHost", "groups.invalid");  // of invitation links
  option("core.downloadUrl", "https://messenger.invalid/download");
  option("core.grouplessSigningKey", "");  // hexadecimal; without one, each run draws its own

  // Joined to the data directory by Setup's constructor.
  option("database.filename", "kgxgroups.db");
  option("database.mode", Mode(0600));

  option("hvx.serverKey", "7+K+2");
  option("hvx.error", std::vector<std::string>{"Disabled", "MfhServiceBlocked"});

  option("corvina.verifyPeer", true);
  option("corvina.curlTimeout", 900u);  // seconds
  option("corvina.caPath", "");
  option("corvina.userAgent", "kgxgroups/1.0");
  option("corvina.cipherList", "HIGH:!aNULL:!eNULL:!SRP:!SSLv2");
  option("corvina.brisenUrl",
         "https://attributes.invalid/brisen/device/GetAppAttrs/581906314870625913");

  option("photo.dirmode", Mode(0777));
  option("photo.filemode", Mode(0666));

  option("connections.maxUnackedRetries", 5u);
  option("connections.maxAckedRetries", 5u);
  // 7200000 is 2 hours. Of those below, 120000 is 2 minutes, 604800000 is 7 days, 900000 is 15
  // minutes and 2419200000 is 28 days.
  option("connections.messageRetryTimer", 7200000u);
  option("connections.unsentRetryTimeout", uint64_t{120000});
  option("connections.sentHVXRetryTimeout", uint64_t{7200000});
  option("connections.ackedKGXDRetryTimeout", uint64_t{0});
  option("connections.ackedKGXKRetryTimeout", uint64_t{604800000});
  option("connections.sentHVXProxyRetryTimeout", uint64_t{900000});
  option("connections.sentCorvinaRetryTimeout", uint64_t{900000});
  option("connections.unsentTimeToLive", uint64_t{2419200000});

  // 1 day, then 14 days and 90 days.
  option("inactive_members.inactiveMemberCheckThreshold", uint64_t{86400000});
  option("inactive_members.questionableMemberInactivityThreshold", uint64_t{1209600000});
  option("inactive_members.offlineMemberInactivityThreshold", uint64_t{7776000000});

  option("image.maxSourceSize", 20971520u);
  option("image.maxCorvinaSize", 204800u);
  option("image.maxThumbnailSize", 32768u);
  option("image.maxAvatarSize", 40960u);

  option("calendar.sendCapacity", 0u);  // appointments shown at a time; 0: no limit
  YUL_LOG(5) << "KGX::core::Core::initializeConfig done";
}

Options declareOptions() {
  YUL_LOG(5) << "kmx::marlow::Groups::Setup: starting up";
  Options options;
  initializeConfig(options);
  const yul::main::Declaration option{options};
  option("corvina.mccTimeToLive", 86400u);  // seconds
  option("inactive_members.questionableMemberRecoveryThreshold", uint64_t{3600000});
  option("apns.mapping.enabled", true);
  return options;
}

}  // namespace

// Each member is made from those before it, so the class must declare them in this order: the
// database's name comes from config, and the photos' folder from databaseFile. With "/data" and
// the default name the database is "/data/kgxgroups.db"; an absolute name in the configuration
// would replace the data directory altogether, as operator/ of a path does.
Setup::Setup(const std::filesystem::path& dataDirectory,
             const std::filesystem::path& configurationDirectory, const std::string& databaseKey)
    : config(0, nullptr, Options(), declareOptions(), {}, configurationDirectory / "kgxgroups.cfg"),
      databaseFile(dataDirectory / text("database.filename")),
      photosDirectory(yul::db::filesFolder(databaseFile, databaseKey, dataDirectory) / "photos") {
  YUL_LOG(6) << "Setup: database = " << databaseFile;
  YUL_LOG(6) << "Setup: photos directory = " << photosDirectory;
}

// The key must be that of an option declared as Mode, such as "database.mode". Owner and group are
// the effective ones of the process at the time of the call, and are not configurable.
yul::os::Permissions Setup::readPermissions(const char* key) const {
  return {.mode = config.get<Mode>(key), .uid = ::geteuid(), .gid = ::getegid()};
}

}  // namespace kgx::core
