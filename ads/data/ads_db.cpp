/*
 * Opens the ads database together with its image folder, and links a function in SQL to a listener
 * in C++. The constructor checks the listeners, registers hasNewInviteChanged with this object as
 * its user data and makes the folder. From then on a statement that calls the function runs the
 * listener before it ends, and an exception there comes back as an error of that statement.
 */
#include "ads/data/ads_db.h"

#include "runtime/db/errors.h"
#include "runtime/db/function.h"
#include "runtime/log/log.h"

namespace kmxads::db {
namespace {

constexpr auto name = "kmxads::db::AdsDb";

// No exception may pass through SQLite: the statement would stay open, and no commit succeed again.
void hasNewInviteChanged(sqlite3_context* context, int, sqlite3_value** arguments) {
  // The result for both the early return and success; an error set later replaces it.
  sqlite3_result_null(context);
  if (const int type = sqlite3_value_type(arguments[0]); type != SQLITE_INTEGER) {
    YUL_LOG(4) << name << "::hasNewInviteChanged(): Called with non-integer argument type=" << type
               << "; cannot process change";
    return;
  }
  const bool value = sqlite3_value_int64(arguments[0]);
  YUL_LOG(6) << name << "::hasNewInviteChanged(): Calling handler function with hasNewInvite="
             << (value ? "true" : "false");
  try {
    static_cast<AdsDb*>(sqlite3_user_data(context))->listeners.onHasNewInvite(value);
  } catch (const std::exception& error) {
    YUL_LOG(2) << name << "::hasNewInviteChanged(): " << error.what();
    // SQLite copies the message, so it may outlive the exception.
    sqlite3_result_error(context, error.what(), -1);
  }
}

}  // namespace

AdsDb::AdsDb(const yul::db::Sqlite3& library, const Options& options, Listeners given,
             kmx::kmxds::MessageSender& ui)
    : listeners(std::move(given)),
      ui(ui),
      imageCachePath(options.imageCachePath),
      database_(library, options.file, adsScripts(),
                {.maxSizeToPatchInMemory = options.maxSizeToPatchInMemory}),
      statements_(database_) {
  // Checked here because calling an empty std::function throws, which would otherwise show up only
  // in a later statement or removal.
  if (!listeners.onHasNewInvite || !listeners.onAdRemoved) {
    throw yul::db::db_error("Function arguments must not be empty");
  }
  // The database keeps a bare pointer to this object, so the object must stay at its address while
  // statements can run.
  database_.registerFunction({.name = "hasNewInviteChanged",
                              .userData = this,
                              .argumentCount = 1,
                              .function = hasNewInviteChanged});
  prv_makeImageCache();
}

void AdsDb::erase() {
  prv_removeImageCache();
  database_.markForDeletion(true);
}

void AdsDb::prv_removeImageCache() const {
  std::error_code error;
  std::filesystem::remove_all(imageCachePath, error);
  if (error) YUL_LOG(2) << name << ": Can't remove " << imageCachePath << ": " << error.message();
}

void AdsDb::prv_makeImageCache() const {
  namespace fs = std::filesystem;
  std::error_code error;
  if (fs::is_directory(imageCachePath, error)) return;
  fs::create_directories(imageCachePath, error);
  if (error) {
    throw yul::db::db_error("Failed to create image cache folder: " + imageCachePath.native() +
                            ", error code: " + std::to_string(error.value()));
  }
  // Only a newly made folder gets these rights: all for the owner, reading and entering for the
  // group, none for others. Failing to set them is logged but doesn't stop the opening.
  fs::permissions(imageCachePath, fs::perms{0750}, error);
  if (error) {
    YUL_LOG(2) << name << ": Failed to change permissions on " << imageCachePath
               << ", error code: " << error.value();
  }
}

}  // namespace kmxads::db
