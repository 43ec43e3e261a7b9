/*
 * Brings a database to the version of the given scripts while it is being opened, and falls back
 * step by step when that fails: from memory to disk, to a rescue of the contents, to a rebuild
 * from nothing. Attempts at patching go through prv_patch, whose db_critical_error tells by
 * blamesFile() whether a more destructive step may follow. The file's user_version is the number
 * of the last script that ran, and _schema_ holds a hash of the scripts up to it. Scripts run on a
 * copy, which takes the file's place only when it is complete.
 */
#include <sqlite3.h>
#include <sys/stat.h>
#include <unistd.h>

#include <cerrno>
#include <fstream>
#include <utility>

#include "runtime/db/database.h"
#include "runtime/db/errors.h"
#include "runtime/db/executor.h"
#include "runtime/db/function.h"
#include "runtime/db/replacement.h"
#include "runtime/db/script.h"
#include "runtime/log/log.h"
#include "runtime/os/system_error.h"
#include "runtime/text/hex.h"
#include "runtime/version/version.h"
#include "security/sha1.h"

namespace yul::db {
namespace {

constexpr const char* recreate = "; recovery requires deletion of the existing database";

// May run again: an earlier start may have ended right after it.
constexpr const char* createSchemaTable =
    "create table if not exists _schema_ (hash text not null);delete from _schema_;"
    "insert into _schema_ (hash) values ('da39a3ee5e6b4b0d3255bfef95601890afd80709');";

// The number travels in the pointer itself, so nothing has to outlive the registration. Scripts
// see the version that the file had before the first of them ran: from version 1, scripts 2 and 3
// both get 1.
Function schemaStartVersion(std::int64_t version) {
  return {.name = "_schema_get_start_version",
          .userData = reinterpret_cast<void*>(std::intptr_t(version)),
          .function = [](sqlite3_context* context, int, sqlite3_value**) {
            sqlite3_result_int64(context,
                                 reinterpret_cast<std::intptr_t>(sqlite3_user_data(context)));
          }};
}

}  // namespace

// Hashes the texts as they were given, before maintenance is cut or an #if resolved, so the result
// doesn't depend on the SQLite in use. Changing even a comment in an old script makes files of
// that version or later mismatch. scripts[0] is skipped, as it stands for the empty database; with
// it alone the result must equal the hash that createSchemaTable stores, which prv_checkHash
// compares for a new file.
std::string schemaHash(Scripts scripts) {
  crypto::Sha1 hash;
  for (std::size_t i = 1; i < scripts.size(); ++i) hash.update(scripts[i]);
  std::string digest, text;
  hash.final(digest);
  string::hex::encode(text, digest);
  return text;
}

// Takes the settings by value because prv_patchOrRecover switches the ones for in-memory patching
// between its attempts.
Database::Database(const Sqlite3& library, const std::filesystem::path& file, Scripts scripts,
                   Settings settings)
    : library_(library),
      requestedFile_(file),
      file_(file),
      onRollbackFailure_(settings.onRollbackFailure) {
  if (settings.simulateError) {
    YUL_LOG(4) << *this << ": Configured to simulate database error!";
    throw db_critical_error(nullptr, "simulated database error", file);
  }
  prv_patchOrRecover(scripts, settings);
  try {
    prv_finishSetup();
  } catch (const db_error& e) {
    throw db_critical_error(e, file_);
  }
}

void Database::prv_patchOrRecover(Scripts scripts, Settings& settings) {
  prv_prepareFileNames(settings);
  // The mark lies beside the file that holds the contents now, which is the requested one as long
  // as the move is still to come.
  const std::string mark = damageMark(prv_isToMove() ? requestedFile_ : file_);
  if (access(mark.c_str(), F_OK) == 0) {
    try {
      if (!prv_rescue(scripts, settings)) return prv_rebuild(scripts, settings);
    } catch (const db_error& e) {
      YUL_LOG(2) << *this << ": The damaged file stays in use: " << e.what();
      if (!db_critical_error(e, file_).blamesFile()) std::ofstream{mark};  // until there is room
    }
    prv_closeConnection();
  }
  try {
    return prv_patch(scripts, settings);
  } catch (const db_critical_error& e) {
    YUL_LOG(2) << *this << ": Couldn't successfully patch database "
               << (patchingInMemory_ ? "in-memory" : "on-disk")
               << " to current version: " << e.what();
    // A forced failure is meant for one attempt. In-memory patching may be switched on again
    // below, and would fail once more after the rescue.
    settings.failInMemoryPatching = false;
    // On disk there may be the room that memory lacked.
    if (e.primaryCode() == SQLITE_BUSY || (!patchingInMemory_ && !e.blamesFile())) throw;
    // Here either the file is to blame or the attempt ran in memory. A busy file has gone to the
    // caller: someone else is using it, so it must be neither rescued nor deleted.
    prv_closeConnection();
  }

  if (patchingInMemory_) {
    settings.patchInMemory = false;
    YUL_LOG(5) << *this << ": Attempting to patch database on-disk";
    try {
      return prv_patch(scripts, settings);
    } catch (const db_critical_error& e) {
      YUL_LOG(2) << *this << ": Couldn't successfully patch database on-disk to current version: "
                 << e.what();
      if (!e.blamesFile()) throw;
      prv_closeConnection();
      // It was on before, or the first attempt wouldn't have run in memory. What is rescued or
      // rebuilt may use it again.
      settings.patchInMemory = true;
    }
  }

  prv_prepareFileNames(settings);  // one that was moved has its new name by now
  try {
    if (prv_rescue(scripts, settings)) return prv_patch(scripts, settings);
  } catch (const db_error& e) {
    YUL_LOG(2) << *this << ": Nothing can be saved of database file=" << file_ << ": " << e.what();
    // Wrapping the error lets it be asked for blame. Without blame the contents may still be good,
    // so the rebuild, which deletes them, isn't reached.
    const db_critical_error critical(e, file_);
    if (!critical.blamesFile()) throw critical;
  }
  prv_closeConnection();
  prv_rebuild(scripts, settings);
}

// Deletes and patches from version 0, unless a requested file can step in for the failed one. With
// both files there, only file_ goes at first; if the other then fails through its own fault, the
// call repeats. With mayMove false both are deleted, and a further failure goes to the caller.
void Database::prv_rebuild(Scripts scripts, const Settings& settings) {
  YUL_LOG(5) << *this << ": Deleting database file(s) to attempt to patch from scratch";
  // When there was an encrypted file, it is the one that failed. One without encryption beside it
  // holds what was written by a start without the key, and may take its place.
  const bool mayMove = requestedFile_ != file_ && fileExists_ && requestedExists_;
  prv_deleteFile(file_);
  if (requestedFile_ != file_ && !mayMove) {
    prv_deleteFile(requestedFile_);
    removeFiles(requestedFile_);  // its journal isn't encrypted either
  }
  try {
    return prv_patch(scripts, settings);
  } catch (const db_critical_error& e) {
    YUL_LOG(2) << *this << ": Can't recreate database in file=" << file_
               << " from scratch after patching failed: " << e.what();
    if (!mayMove || !e.blamesFile()) throw;
    prv_closeConnection();
  }
  prv_rebuild(scripts, settings);
}

void Database::prv_deleteFile(const std::filesystem::path& path) {
  YUL_LOG(5) << *this << ": Deleting database file=" << path << " in order to recreate";
  unlink(damageMark(path).c_str());
  // A file that is already gone is as good as deleted. The errno is kept at once, since logging
  // may overwrite it.
  if (unlink(path.c_str()) == 0 || errno == ENOENT) return;
  const int error = errno;
  YUL_LOG(2) << *this << ": Can't delete database file=" << path
             << " after patching failed: " << os::errorText(error);
  throw db_critical_error(nullptr, "Failure attempting to recover from patching failure", path);
}

void Database::prv_patch(Scripts scripts, const Settings& settings) {
  if (scripts.empty()) {
    // Thrown outside the try below, so it stays a plain db_error and passes the first handlers in
    // prv_patchOrRecover, which take only db_critical_error.
    throw db_error("Patches for " + file_.native() + " has invalid count=0");
  }
  prv_prepareFileNames(settings);
  try {
    prv_openAndMigrate(settings);
    prv_patchOpened(scripts, settings);
  } catch (const db_critical_error& e) {
    throw db_critical_error(e, e.file);  // may be the file that moves
  } catch (const db_error& e) {
    throw db_critical_error(e, file_);
  }
}

// Compares the file's version with the last script's number and runs what lies between. Four
// scripts make the target 3: a file at 1 gets scripts 2 and 3, one at 3 is only checked, and one
// at 4 is refused.
void Database::prv_patchOpened(Scripts scripts, const Settings& settings) {
  const std::int64_t version = userVersion();
  YUL_LOG(5) << *this << ": Database file=" << file_ << " has schema version " << version;
  // A script can set user_version to -1 at its start and to its own number at its end, so a
  // negative one tells of a script that didn't finish.
  if (version < 0) {
    YUL_LOG(2) << *this << ": Database file=" << file_ << " version " << version
               << " indicates previous patch failed or was interrupted" << recreate;
    throw db_error("Database patching problem");
  }

  const Function startVersion = schemaStartVersion(version);
  registerFunction(startVersion);

  const auto target = static_cast<std::int64_t>(scripts.size()) - 1;
  if (version == 0) {
    creating_ = true;
    // An observer that answers true has made the whole database itself, so neither the hash check
    // nor the scripts follow.
    if (settings.patchObserver && settings.patchObserver->createDatabase(*this, scripts)) return;
    prv_createSchemaTable();
  } else if (version > target) {
    YUL_LOG(2) << *this << ": Database file=" << file_ << " version " << version
               << " is newer than target version " << target << "; presuming downgrade situation"
               << recreate;
    throw db_error("Database is newer than targeted patch");
  }
  // Comes before the early return, so that a file with the right number but other scripts is
  // refused, too.
  prv_checkHash(scripts, version);
  if (version == target) {
    Replacement{file_};  // removes one that was cut short; who still builds one has locked the file
    return;
  }

  patchingInMemory_ = prv_mayPatchInMemory(settings);
  if (patchingInMemory_ && settings.failInMemoryPatching) {
    YUL_LOG(4) << *this << ": Configured to fail in-memory patching!";
    throw db_error("force in-memory patching failure");
  }
  // There is no file to replace, so the scripts run on the open connection.
  if (file_ == ":memory:") return prv_applyScripts(scripts, version, settings);

  // All work is done on a copy, which becomes the file at the end. Until then the old file stays as
  // it is, locked by its connection.
  prv_lock();
  Replacement replacement(file_);
  const auto openReplacement = [&] { prv_open(replacement.path(), settings.key); };
  // The old connection must stay open while connection_ turns to the copy. Closing it would give
  // up the lock, and rows written by others meanwhile would be lost with the old file.
  detail::Connection original = std::move(connection_);
  if (patchingInMemory_) {
    YUL_LOG(5) << *this << ": Performing patching in-memory";
    prv_openInMemory();
    YUL_LOG(5) << *this << ": Copying existing database file=" << file_ << " into memory";
  } else {
    openReplacement();
    prv_pragma("synchronous", "off");  // the replacement is synchronised at its end
  }
  detail::copy(connection(), original.get());
  // Settings and functions belong to a connection and aren't copied with the contents, so each new
  // connection gets them again.
  prv_configure(settings);
  registerFunction(startVersion);
  prv_applyScripts(scripts, version, settings);

  if (patchingInMemory_) {
    // Only now, with the scripts done, is the replacement opened and filled. An error up to here
    // leaves nothing but memory to discard.
    const detail::Connection memory = std::move(connection_);
    openReplacement();
    YUL_LOG(5) << *this
               << ": Copying fully patched in-memory database to existing database file=" << file_;
    detail::copy(connection(), memory.get());
  }
  // The order matters: the copy is closed before it becomes the file, and the original, with its
  // lock, is let go only after that.
  connection_.reset();
  replacement.commit();
  original.reset();
  prv_open(file_, settings.key);
  registerFunction(startVersion);
  prv_configure(settings);
}

void Database::prv_createSchemaTable() {
  YUL_LOG(6) << *this << ": Creating \"_schema_\" table since (new) database has version " << 0;
  if (const int result = sqlite3_exec(connection(), createSchemaTable, nullptr, nullptr, nullptr)) {
    YUL_LOG(2) << *this << ": Error creating \"_schema_\" table in file=" << file_ << " version "
               << 0 << "; result=" << result << ": " << errorMessage() << recreate;
    throw db_error(connection(), "Error creating _schema_ table");
  }
}

// Expects an open connection at version 0. The table has to come first, as prv_applyScript only
// updates its row and would store no hash without one.
void Database::prv_createSchema(Scripts scripts, const Settings& settings) {
  registerFunction(schemaStartVersion(0));
  prv_createSchemaTable();
  prv_applyScripts(scripts, 0, settings);
}

// A missing row throws, so a file without a stored hash is treated like one that doesn't match.
std::string Database::prv_storedHash() {
  Statement statement(*this, "select hash from _schema_;");
  Executor executor(statement);
  executor.expectRow();
  return executor.getString();
}

// The scripts that made the file must be the ones of this program.
void Database::prv_checkHash(Scripts scripts, std::int64_t version) {
  const std::string stored = prv_storedHash();
  YUL_LOG(5) << *this << ": Database file=" << file_ << " has stored hash " << stored;

  const auto target = static_cast<std::int64_t>(scripts.size()) - 1;
  // For version 2 this takes scripts 0 to 2, of which 1 and 2 are hashed. The version must lie
  // between 0 and the target, which prv_patchOpened has checked.
  const std::string expected = schemaHash(scripts.first(version + 1));
  if (stored == expected) {
    if (version == target) {
      YUL_LOG(5) << *this << ": Database file=" << file_ << " version " << version
                 << " is current and schema hash " << stored << " matches current";
    }
    return;
  }
  if (version == target) {
    YUL_LOG(2) << *this << ": Database file=" << file_ << " version " << version
               << " is current, but database hash " << stored << " doesn't match current hash "
               << expected << recreate;
  } else {
    YUL_LOG(2) << *this << ": Database file=" << file_ << " version " << version
               << " is older than target version " << target << ", but database hash " << stored
               << " doesn't match that version's expected hash " << expected << recreate;
  }
  throw db_error("Database hash mismatch");
}

// The checks run from the strongest setting to the weakest. A maximum of 0 means no limit; with
// 1000, a file of 1000 bytes is still patched in memory and one of 1001 on disk. When the size
// can't be found out, the answer is disk.
bool Database::prv_mayPatchInMemory(const Settings& settings) const {
  if (!settings.patchInMemory) return false;
  if (settings.alwaysPatchInMemory) return true;
  if (file_ == ":memory:") return false;  // is there already
  const std::uint64_t maximum = settings.maxSizeToPatchInMemory;
  if (!maximum) return true;

  YUL_LOG(7) << *this << ": Max file size to patch in memory=" << maximum
             << "; getting actual file size...";
  struct stat status;
  if (stat(file_.c_str(), &status)) {
    YUL_LOG(3) << *this << ": Failed to stat database file \"" << file_
               << "\"; not allowing in-memory patching";
    return false;
  }
  const std::int64_t size = status.st_size;
  if (size < 0) {
    errno = EFBIG;
    YUL_LOG(3) << *this << ": Failed to interpret database file size=" << size
               << "; not allowing in-memory patching";
    return false;
  }
  if (static_cast<std::uint64_t>(size) > maximum) {
    YUL_LOG(5) << *this << ": Not allowing in-memory patching because database file size=" << size
               << " exceeds the maximum=" << maximum;
    return false;
  }
  YUL_LOG(7) << *this << ": Actual file size=" << size << " doesn't exceed max=" << maximum
             << "; will patch in-memory";
  return true;
}

void Database::prv_openInMemory() {
  try {
    prv_open(":memory:", {});
  } catch (const db_error& e) {
    YUL_LOG(2) << *this << ": Can't create in-memory database for patching; code=" << e.code
               << (e.message.empty() ? "" : "; message: ") << e.message;
    throw db_error("Can't create in-memory database for patching", e.code);
  }
}

// Runs the scripts after the given version in order, then the maintenance once for all of them.
// The observer hears of a new database last, and where a copy is used, before that becomes the
// file: what it writes is kept, and if it throws, the copy is dropped.
void Database::prv_applyScripts(Scripts scripts, std::int64_t version, const Settings& settings) {
  const std::string name = patchingInMemory_ ? ":memory:" : file_.native();
  for (const auto target = static_cast<std::int64_t>(scripts.size()) - 1; version < target;
       ++version) {
    prv_applyScript(scripts, version + 1, name);
  }
  prv_runMaintenance();
  if (settings.patchObserver && creating_) settings.patchObserver->databaseCreated(*this, scripts);
}

void Database::prv_applyScript(Scripts scripts, std::int64_t next, const std::string& name) {
  // A copy of the text, since the next steps edit it. Maintenance is cut because prv_applyScripts
  // runs it once at the end.
  std::string script = scripts[next];
  const bool cut = cutMaintenance(script);
  YUL_LOG(5) << *this << ": Patching file=" << name << " from version " << next - 1 << " to "
             << next << (cut ? " (filtered-out maintenance commands)" : "");
  try {
    resolveConditions(script);
  } catch (const version::invalid_version& e) {
    YUL_LOG(2) << *this << ": Error patching file=" << name << " from version " << next - 1
               << " to " << next
               << "; #if conditional contains invalid version string: " << e.what();
    throw db_error("Database patching failed; invalid version in #if");
  }
  if (const int result = sqlite3_exec(connection(), script.c_str(), nullptr, nullptr, nullptr)) {
    YUL_LOG(2) << *this << ": Error patching file=" << name << " from version " << next - 1
               << " to " << next << "; result=" << result << ": " << errorMessage();
    throw db_error(connection(), "Database patching failed");
  }
  // A script must set user_version to its own number. If script 1 leaves it at 7, or forgets it,
  // the patch fails here, before a hash is stored.
  if (const std::int64_t reached = userVersion(); reached != next) {
    YUL_LOG(2) << *this << ": After applying patch to file=" << name << ", database was version "
               << reached << "; expected " << next;
    throw db_error("Database patching failed");
  }

  const std::string hash = schemaHash(scripts.first(next + 1));
  Statement update(*this, "update _schema_ set hash = @h;");
  Executor(update).bind("@h", hash).run();
  YUL_LOG(5) << *this << ": Updated database file=" << name << " schema to version " << next
             << " with hash " << hash;
}

// SQLite refuses to vacuum inside a transaction, so no script may leave one open.
void Database::prv_runMaintenance() {
  YUL_LOG(5) << *this << ": Running maintenance commands on patched database";
  constexpr const char* maintenance = "reindex; vacuum; analyze";
  if (const int result = sqlite3_exec(connection(), maintenance, nullptr, nullptr, nullptr)) {
    YUL_LOG(2) << *this << ": Error issuing \"" << maintenance << "\"; code=" << result
               << "; message: " << errorMessage();
    throwError(result, connection(), file_, "Couldn't issue maintenance commands");
  }
  prv_analyzed();
}

}  // namespace yul::db
