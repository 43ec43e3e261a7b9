/*
 * Configures and starts the SQLite library, sets its process-wide scratch directory and heap
 * limit, and takes it down again. The constructor has to keep one order: options first, as SQLite
 * refuses them once it is initialised, then sqlite3_initialize, then the directory and the limit.
 * The destructor frees the directory, and the shutdown_ member ends the library after that.
 * LargeCache objects share one count and one saved limit.
 */
#include "runtime/db/sqlite3.h"

#include <sqlite3.h>

#include <ostream>

#include "runtime/db/errors.h"
#include "runtime/log/log.h"

namespace yul::db {
namespace {

constexpr std::int64_t softHeapLimitBytes = 65536;

}  // namespace

Sqlite3::Shutdown::~Shutdown() { sqlite3_shutdown(); }

Sqlite3::Sqlite3(const Settings& settings) {
  YUL_LOG(5) << *this << ": Initializing...";
  if (settings.skipConfiguration) {
    YUL_LOG(5) << *this << ": Skipping configuration step before initialization";
  } else {
    prv_configure(settings);
  }

  if (const int result = sqlite3_initialize()) {
    YUL_LOG(2) << *this << ": Error initializing sqlite3 library; result=" << result;
    throw db_error("Error during initialization");
  }
  // Made before the steps that may still throw: when one does, ~Sqlite3 doesn't run, but this
  // member's destructor does. With skipConfiguration it stays null and the library stays up.
  if (!settings.skipConfiguration) shutdown_ = std::make_unique<Shutdown>();

  if (settings.useTempDirectory) {
    if (sqlite3_temp_directory) throw db_error("sqlite3 temp dir already set");
    sqlite3_temp_directory = sqlite3_mprintf("%s", settings.tempDirectory.c_str());
    YUL_LOG(5) << *this << ": Configured scratch space using directory " << settings.tempDirectory;
  }
  setSoftHeapLimit(softHeapLimitBytes);
  YUL_LOG(5) << *this << ": Initialization complete for sqlite3 v" << sqlite3_libversion() << ".";
}

Sqlite3::~Sqlite3() {
  YUL_LOG(5) << *this << ": Shutting down.";
  // The text came from sqlite3_mprintf, so it goes back to SQLite's allocator while the library is
  // still up. The null lets the next object pass the constructor's check.
  sqlite3_free(sqlite3_temp_directory);
  sqlite3_temp_directory = nullptr;
}

void Sqlite3::prv_configure(const Settings& settings) {
  if (log::passes(7)) sqlite3_config(SQLITE_CONFIG_LOG, &Sqlite3::yul_sqlite_log, nullptr);

  if (const int result = sqlite3_config(SQLITE_CONFIG_SINGLETHREAD)) {
    YUL_LOG(2) << *this << ": Error configuring for single-threaded use; result=" << result;
    throw db_error("Error during configuration");
  }
  YUL_LOG(5) << *this << ": Configured for single-threaded use";

  if (const auto& sizes = settings.mmapSizes) {
    // sqlite3_config takes variable arguments, so both sizes must arrive as exactly sqlite3_int64.
    const int result = sqlite3_config(SQLITE_CONFIG_MMAP_SIZE, sqlite3_int64{sizes->standard},
                                      sqlite3_int64{sizes->maximum});
    if (result) {
      YUL_LOG(2) << *this << ": Error configuring mmap'ed I/O sizes: default=" << sizes->standard
                 << " bytes; max=" << sizes->maximum << " bytes; result=" << result;
      throw db_error("Error during configuration");
    }
    YUL_LOG(5) << *this << ": Configured mmap'ed I/O sizes: default=" << sizes->standard
               << " bytes; max=" << sizes->maximum << " bytes";
  }
}

void Sqlite3::setSoftHeapLimit(std::int64_t bytes) {
  YUL_LOG(5) << *this << ": Soft heap limit set to " << bytes << " bytes";
  sqlite3_soft_heap_limit64(bytes);
}

// A negative argument changes nothing and returns the limit in force.
std::int64_t Sqlite3::softHeapLimit() const { return sqlite3_soft_heap_limit64(-1); }

namespace {
int largeCaches = 0;  // they may end in any order
std::int64_t usualLimit = 0;
}  // namespace

LargeCache::LargeCache(std::int64_t bytes) {
  // The first one saves the usual limit and sets its own; later ones just count, and their bytes
  // go unused. With two of them, 65536 is saved, 8388608 is set, and the end of the last restores
  // 65536.
  if (!largeCaches++) usualLimit = sqlite3_soft_heap_limit64(bytes);
}

LargeCache::~LargeCache() {
  if (!--largeCaches) sqlite3_soft_heap_limit64(usualLimit);
}

void Sqlite3::yul_sqlite_log(void*, int code, const char* message) {
  YUL_LOG(7) << "yul::db::Sqlite3::yul_sqlite_log: " << message << " (code=" << code << ")";
}

std::ostream& operator<<(std::ostream& out, const Sqlite3&) { return out << "yul::db::Sqlite3"; }

}  // namespace yul::db
