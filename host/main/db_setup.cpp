/*
 * Opens the stored state that the core is built on, and handles the failure of a database. The
 * constructor opens the master database before the members that read from it; the PIN goes from
 * the Profile table through loadPin into the profile. Its body then sets the file's permissions
 * and checks the ZTL handle. Main calls onDatabaseFailure when a db_error ends the start-up.
 */
#include "host/main/db_setup.h"

#include <cerrno>

#include "host/main/component_options.h"
#include "ports/device/device_info.h"
#include "ports/device/init_error.h"
#include "ports/device/service.h"
#include "runtime/db/errors.h"
#include "runtime/io/async_loop.h"
#include "runtime/log/log.h"
#include "runtime/main/config.h"
#include "runtime/os/system_error.h"
#include "runtime/pin/pin.h"
#include "store/endpoint_db.h"
#include "store/query.h"

namespace kmx::marlow {
namespace {

// The PIN that was stored, or none as yul::pin::nullPin.
std::string loadPin(db::MasterDb& db) {
  auto pin = db::Query(db, "select Pin from Profile").value<std::string>();
  // Noted before pin is overwritten, as the log line still has to tell a stored PIN from nullPin.
  const bool assigned = !pin.empty();
  pin = assigned ? yul::pin::Pin(pin).text() : std::string(yul::pin::nullPin);
  YUL_LOG(5) << "kmx::marlow::Main: Using pin=" << pin
             << (assigned ? " from Profile" : " since no PIN has been assigned yet");
  return pin;
}

}  // namespace

// Members are made in the header's order. keyStore comes before db and gets a reference to a
// database that doesn't exist yet, so its constructor may keep it but not use it. loadPin(db)
// needs the open database, and runs when profile's arguments are worked out.
DbSetup::DbSetup(yul::io::AsyncLoop& loop, Service& service, const yul::db::Sqlite3& library,
                 const yul::crypto::KpCrypto& crypto, const ComponentOptions& options,
                 const std::filesystem::path& dataDirectory, std::function<void()> onWiped,
                 std::function<void(const data::Profile&)> onProfileChange)
    : keyStore(crypto, db),
      db(library, crypto, options.masterDbFile(), keyStore, options.masterDb()),
      ids(db),
      ratingDelay(options.config.get<std::uint32_t>("rating.delayTime")),
      requests(db),
      profile(db, requests, ratingDelay,
              options.profileHost(
                  loadPin(db), [&loop] { loop.stop(); }, std::move(onWiped),
                  std::move(onProfileChange))),
      endpointId(db::EndpointDb::read(library, crypto, dataDirectory / "endpoint.db",
                                      {.key = service.deviceInfo().databaseKey})) {
  const auto& file = db.database().file();  // another one than the configured when it is encrypted
  const auto permissions = options.masterDbMode();
  if (!permissions.apply(file)) {
    YUL_LOG(2) << "kmx::marlow::Main::DbSetup: Can't set " << permissions << " on " << file << ": "
               << yul::os::errorText(errno);
    throw core::init_error("Can't set master database permissions");
  }
  // Main turns this handle into a reference without a test of its own, so null has to end the
  // start-up here.
  if (!service.ztlHandle()) throw core::init_error("No valid handle to ZTL was provided");
}

void onDatabaseFailure(const yul::db::db_error& error) {
  constexpr auto name = "kmx::marlow::Main: ";
  YUL_LOG(1) << name << "[STARTUP] Failed to setup database objects: " << error.what();
  // The cast gives null for a db_error of another kind, and then the function only logs. Files are
  // deleted only if the error is critical and blamesFile() is true.
  const auto* const critical = dynamic_cast<const yul::db::db_critical_error*>(&error);
  if (critical && critical->blamesFile()) {
    YUL_LOG(4) << name << "[STARTUP] Removing database " << critical->file
               << " in an attempt to recover from failure";
    critical->deleteFiles();
  }
  YUL_LOG(4) << name << "[STARTUP] Stopping kmxcore on database failure: " << error.what();
}

}  // namespace kmx::marlow
