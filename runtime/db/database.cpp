#include "runtime/db/database.h"

#include <sqlite3.h>
#include <zlib.h>

#include <fstream>
#include <ostream>
#include <utility>

#include "runtime/db/errors.h"
#include "runtime/db/executor.h"
#include "runtime/db/function.h"
#include "runtime/db/replacement.h"
#include "runtime/db/search.h"
#include "runtime/db/sqlite3.h"
#include "runtime/guarded.h"
#include "runtime/log/log.h"
#include "runtime/os/scoped_timer.h"
#include "runtime/text/base64.h"

namespace yul::db {
namespace {

constexpr int busyMilliseconds = 20;

// "analyze" tells SQLite that a table of a few rows stays so small: from then on it scans the
// table, however much it grows. Small statistics are therefore raised to these of 1000 rows.
constexpr const char* raiseStatistics =
    "update sqlite_stat1 set stat = '1000' || substr(stat, instr(stat, ' ')) "
    "where idx is not null and cast(stat as integer) < 1000; analyze sqlite_master;";

bool exists(const std::filesystem::path& path) {
  std::error_code error;
  return std::filesystem::exists(path, error);
}

// Where an encrypted file's sibling without encryption is kept, encrypted.
std::filesystem::path unkeyed(std::filesystem::path file) {
  return file.replace_filename(file.stem().native() + "-unkeyed.enc");
}

// 0 when the file can't be read. It must not be open in SQLite, whose locks would go.
std::int32_t fingerprint(const std::filesystem::path& path) {
  std::ifstream file(path, std::ios::binary);
  uLong sum = 0;
  for (char block[16384]; file.read(block, sizeof block), file.gcount();) {
    sum = ::crc32(sum, reinterpret_cast<const Bytef*>(block), static_cast<uInt>(file.gcount()));
  }
  return file.eof() ? static_cast<std::int32_t>(sum) : 0;
}

const char* notUnless(bool value) { return value ? "" : "not "; }

std::string keyText(const std::string& key) {
  std::string text;
  string::base64::encode(string::base64::standard, text, key);
  return text;
}

}  // namespace

void detail::copy(sqlite3* destination, sqlite3* source) {
  const os::ScopedTimer timer("yul::db::detail::copy");
  const auto failure = [destination](const char* text, const std::string& message) {
    return db_error(text + message, sqlite3_extended_errcode(destination));
  };
  sqlite3_backup* const backup = sqlite3_backup_init(destination, "main", source, "main");
  if (!backup) {
    throw failure("Can't start backup copy operation: ", sqlite3_errmsg(destination));
  }
  if (const int result = sqlite3_backup_step(backup, -1); result != SQLITE_DONE) {
    // Only the end of the backup tells the connection what went wrong.
    const std::string message = sqlite3_errstr(result);
    if (sqlite3_backup_finish(backup)) {
      YUL_LOG(3) << "yul::db::detail::copy(): Can't finish backup after failed backup step: "
                 << sqlite3_errmsg(destination);
    }
    throw db_error("Can't step backup copy operation: " + message, result);
  }
  if (sqlite3_backup_finish(backup)) {
    throw failure("Can't finish backup copy operation: ", sqlite3_errmsg(destination));
  }
}

void detail::close(sqlite3* handle) noexcept {
  if (const int result = sqlite3_close(handle)) {
    YUL_LOG(2) << "yul::db::detail::close(): Error closing database handle; code=" << result;
  }
}

Database::Database(const Sqlite3& library, const std::filesystem::path& file,
                   const Settings& settings)
    : library_(library),
      requestedFile_(file),
      file_(file),
      onRollbackFailure_(settings.onRollbackFailure) {
  if (settings.simulateError) {
    YUL_LOG(4) << *this << ": Configured to simulate database error!";
    throw db_critical_error(nullptr, "simulated database error", file);
  }
  prv_prepareFileNames(settings);
  try {
    prv_open(file_, settings.key);
    prv_configure(settings);
    prv_finishSetup();
  } catch (const db_error& e) {
    throw db_critical_error(e, file_);
  }
}

Database::~Database() {
  if (!deleteOnDestruction_ || file_ == ":memory:") return;
  YUL_LOG(5) << *this << ": Closing and deleting database files on destruction";
  prv_closeConnection();
  if (encrypted_) {
    removeFiles(unkeyed(file_));
    removeFiles(requestedFile_);  // or its data would move into the next file
  }
  for (const auto& path : filesOf(file_)) {
    YUL_LOG(5) << *this << ":   Unlinking " << path;
    std::error_code error;
    std::filesystem::remove_all(path, error);
    if (error) {
      YUL_LOG(2) << *this << ": Error deleting database file " << path << ": " << error.message();
    }
  }
  YUL_LOG(5) << *this << ": Database file deletion complete";
}

void Database::prv_closeConnection() {
  rollbackStatement_.reset();
  commitStatement_.reset();
  beginStatement_.reset();
  connection_.reset();
}

void Database::prv_prepareFileNames(const Settings& settings) {
  file_ = requestedFile_;
  encrypted_ = file_ != ":memory:" && !settings.key.empty();
  if (encrypted_) file_.replace_extension(".enc");
  fileExists_ = db::exists(file_);
  requestedExists_ = file_ == requestedFile_ ? fileExists_ : db::exists(requestedFile_);
  creating_ = !fileExists_ && !requestedExists_;
  YUL_LOG(6) << *this << ": Prepped filenames: desired=" << file_ << " (" << notUnless(fileExists_)
             << "exists); orig=" << requestedFile_ << " (" << notUnless(requestedExists_)
             << "exists); encrypted=" << (encrypted_ ? "true" : "false");
}

// The data is still in the file without encryption.
bool Database::prv_isToMove() const {
  std::error_code error;
  return encrypted_ && requestedExists_ && requestedFile_ != file_ &&
         !(fileExists_ && std::filesystem::file_size(file_, error) > 0);
}

void Database::prv_connect(const std::filesystem::path& path, const std::string& key) {
  sqlite3* handle = nullptr;
  const int result =
      sqlite3_open_v2(path.c_str(), &handle, SQLITE_OPEN_READWRITE | SQLITE_OPEN_CREATE, nullptr);
  connection_.reset(handle);
  if (result) {
    const std::string text = "Unable to open database file=" + path.native();
    throw handle ? db_error(handle, text) : db_error(text, result);
  }
  if (const int result = sqlite3_extended_result_codes(connection(), 1)) {
    YUL_LOG(3) << *this << ": Can't enable extended error codes; result=" << result << ": "
               << errorMessage();
  }
  if (key.empty()) return;

  YUL_LOG(5) << *this << ": Keying database for encryption";
  prv_pragma("key", "'" + keyText(key) + "'");
}

void Database::prv_open(const std::filesystem::path& path, const std::string& key) {
  prv_connect(path, key);
  if (key.empty()) return;
  try {
    Statement tables(*this, "select count(*) from sqlite_master");
    Executor(tables).expectRow();
  } catch (const db_error& e) {
    throw db_error("Couldn't key database for encryption", e.code);
  }
}

void Database::prv_openAndMigrate(const Settings& settings) {
  YUL_LOG(5) << *this << ": Opening " << (creating_ ? "(and creating) " : "") << "database file ["
             << file_ << "]";
  const bool moves = prv_isToMove();
  const bool moved = encrypted_ && requestedExists_ && requestedFile_ != file_ && !moves;
  if (moves) {
    YUL_LOG(5) << *this << ": Migrating " << requestedFile_.filename() << " to "
               << file_.filename();
    // The encrypted file gets its name when it is complete: that it exists means that the other one
    // isn't needed any more.
    const std::int32_t origin = fingerprint(requestedFile_);
    Database plain(library_, requestedFile_, Settings());
    plain.prv_encryptInto(file_, settings.key, origin);
    removeFiles(requestedFile_);
    YUL_LOG(5) << *this << ": Finished migrating " << requestedFile_.filename() << " to "
               << file_.filename();
  }
  prv_open(file_, settings.key);
  if (moved && (prv_isCopyOf(requestedFile_) || prv_keepUnkeyed(settings.key))) {
    removeFiles(requestedFile_);
  }
  prv_configure(settings);
  // The copy has its indexes in another order, so that SQLite would prefer others.
  if (moves) analyze();
}

// Of that file as it is now: the move was cut short just before its end.
bool Database::prv_isCopyOf(const std::filesystem::path& plain) {
  Statement statement(*this, "pragma application_id");
  Executor executor(statement);
  std::int64_t origin = 0;
  if (executor.nextRow()) executor >> origin;
  return origin && origin == fingerprint(plain);
}

// A start without the key leaves a second database, which can't be united with the first. What was
// written to it is kept beside the other, encrypted. False: it has to stay where it is.
bool Database::prv_keepUnkeyed(const std::string& key) {
  const std::filesystem::path kept = unkeyed(file_);
  try {
    Database plain(library_, requestedFile_, Settings());
    if (plain.userVersion() <= 0) return true;  // has no data, or was to be deleted
    plain.prv_encryptInto(kept, key);
    YUL_LOG(3) << *this << ": Database file=" << requestedFile_
               << " was written without the key; kept as " << kept;
    return true;
  } catch (const db_error& e) {
    YUL_LOG(2) << *this << ": Can't keep database file=" << requestedFile_ << ": " << e.what();
    return db_critical_error(e, requestedFile_).blamesFile();
  }
}

// Makes an encrypted copy, which remembers the fingerprint of its origin.
void Database::prv_encryptInto(const std::filesystem::path& path, const std::string& key,
                               std::int32_t origin) {
  prv_lock();
  Replacement replacement(path);
  const std::int64_t version = userVersion();

  Statement attach(*this, "attach database @filename as encrypted key @key");
  Executor(attach).bind("@filename", replacement.path().native()).bind("@key", keyText(key)).run();
  prv_pragma("encrypted.synchronous", "off");  // the replacement is synchronised at its end
  {
    Statement copy(*this, "select sqlcipher_export('encrypted')");
    Executor executor(copy);
    if (!executor.nextRow()) {
      // The export answers SQLITE_ERROR whatever went wrong; only its message tells.
      const std::string_view message = errorMessage();
      for (const int code :
           {SQLITE_FULL, SQLITE_NOMEM, SQLITE_IOERR, SQLITE_CANTOPEN, SQLITE_BUSY}) {
        if (message.find(sqlite3_errstr(code)) != message.npos) {
          throw db_error("No row when expected", code == SQLITE_IOERR ? SQLITE_IOERR_WRITE : code);
        }
      }
      throw db_error("No row when expected");
    }
  }
  prv_pragma("encrypted.user_version", std::to_string(version));
  prv_pragma("encrypted.application_id", std::to_string(origin));
  Statement detach(*this, "detach database encrypted");
  Executor(detach).run();
  replacement.commit();
}

// Before the file is replaced: whoever has read it would go on with the old one. In private use the
// lock stays.
void Database::prv_lock() {
  const int result =
      sqlite3_exec(connection(), "begin exclusive; commit", nullptr, nullptr, nullptr);
  if ((result & 0xff) == SQLITE_BUSY) throw db_error(connection(), "Couldn't lock database");
}

void Database::prv_configure(const Settings& settings) {
  if (settings.privateUse) {
    prv_pragma("locking_mode", "exclusive");
    YUL_LOG(5) << *this << ": Optimizations tuned for private use";
  } else {
    YUL_LOG(5) << *this << ": Enabling busy wait of " << busyMilliseconds << " milliseconds";
    if (const int result = sqlite3_busy_timeout(connection(), busyMilliseconds)) {
      YUL_LOG(2) << *this << ": Error enabling busy wait of " << busyMilliseconds
                 << "milliseconds; code=" << result << "; message: " << errorMessage();
      throw db_error(connection(), "Couldn't enable busy wait");
    }
  }

  prv_pragma("journal_mode", "truncate");
  prv_pragma("secure_delete", "1");  // or deleted words stay readable in the file
  if (settings.tempStoreInMemory) {
    YUL_LOG(5) << *this << ": Setting SQLite3 temp storage to in-memory";
    prv_pragma("temp_store", "memory");
  }

  if (settings.mmapSize) {
    std::int64_t oldSize = 0;
    {
      Statement size(*this, "pragma mmap_size");
      Executor executor(size);
      if (executor.nextRow()) executor >> oldSize;
    }
    prv_pragma("mmap_size", std::to_string(*settings.mmapSize));
    YUL_LOG(5) << *this << ": Set maximum mmap'ed I/O size=" << *settings.mmapSize
               << " bytes; old size=" << oldSize;
  }
}

void Database::prv_finishSetup() {
  YUL_LOG(5) << *this << ": Enabling foreign key constraints";
  prv_pragma("foreign_keys", "1");
  registerFunction(folded);
  YUL_LOG(5) << *this << ": Prepared statement parameter limit is "
             << sqlite3_limit(connection(), SQLITE_LIMIT_VARIABLE_NUMBER, -1);
  beginStatement_ = std::make_unique<Statement>(*this, "begin deferred transaction");
  commitStatement_ = std::make_unique<Statement>(*this, "commit transaction");
  rollbackStatement_ = std::make_unique<Statement>(*this, "rollback transaction");
}

void Database::prv_pragma(const std::string& name, const std::string& value) {
  const std::string sql = "pragma " + name + "=" + value;
  if (const int result = sqlite3_exec(connection(), sql.c_str(), nullptr, nullptr, nullptr)) {
    YUL_LOG(2) << *this << ": Error issuing " << name << " pragma; code=" << result
               << "; message: " << errorMessage();
    throwError(result, connection(), file_, "Couldn't issue " + name + " pragma");
  }
}

void Database::prv_execute(const std::string& sql) {
  if (const int result = sqlite3_exec(connection(), sql.c_str(), nullptr, nullptr, nullptr)) {
    throwError(result, connection(), file_, "Couldn't execute " + sql);
  }
}

const char* Database::errorMessage() const { return sqlite3_errmsg(connection()); }

std::int64_t Database::lastInsertRowid() const {
  const std::int64_t id = sqlite3_last_insert_rowid(connection());
  if (!id) throw db_error("Error retrieving last insert rowid: no rows have been inserted");
  return id;
}

std::int64_t Database::userVersion() {
  Statement statement(*this, "pragma user_version");
  Executor executor(statement);
  executor.expectRow();
  std::int64_t version;
  executor >> version;
  return version;
}

void Database::analyze() {
  {
    Statement statement(*this, "analyze");
    Executor(statement).run();
  }
  prv_analyzed();
}

void Database::prv_analyzed() {
  if (const int result = sqlite3_exec(connection(), raiseStatistics, nullptr, nullptr, nullptr)) {
    YUL_LOG(3) << *this << ": Can't raise the statistics of small tables; result=" << result << ": "
               << errorMessage();
  }
}

void Database::markForDeletion(bool deleteOnDestruction) {
  deleteOnDestruction_ = deleteOnDestruction;
  try {
    prv_pragma("user_version", "-1");
  } catch (const db_error& e) {
    if (!deleteOnDestruction) throw;
    // On a full disk, too, whoever wipes has more to do.
    YUL_LOG(2) << *this << ": Only this object's end will delete it: " << e.what();
  }
}

void Database::registerFunction(const Function& function) {
  const int result = sqlite3_create_function(
      connection(), function.name.c_str(), function.argumentCount, function.textEncoding,
      function.userData, function.function, nullptr, nullptr);
  if (result) {
    YUL_LOG(2) << *this << ": Failed to register " << function << "; result=" << result << ": "
               << errorMessage();
    throwError(result, connection(), file_, "Failed to register " + function.name + " function");
  }
  YUL_LOG(7) << *this << ": Registered " << function;
}

void Database::deregisterFunction(const Function& function) {
  const int result =
      sqlite3_create_function(connection(), function.name.c_str(), function.argumentCount,
                              function.textEncoding, function.userData, nullptr, nullptr, nullptr);
  if (result) {
    YUL_LOG(2) << *this << ": Failed to de-register " << function << "; result=" << result << ": "
               << errorMessage();
    throwError(result, connection(), file_, "Failed to de-register " + function.name + " function");
  }
  YUL_LOG(7) << *this << ": Deregistered " << function;
}

bool Database::inTransaction() const { return !sqlite3_get_autocommit(connection()); }

void Database::onTransactionComplete(std::function<void(bool)> function) {
  if (!inTransaction()) {
    throw db_error("Failed to register transaction complete function; no transaction exists");
  }
  completionCallbacks_.push_back(std::move(function));
}

// Until the end its pages stay in memory. Otherwise each statement would read them anew, and those
// that changed would go to the file one by one, with a wait for the disk each time.
void Database::prv_begin() {
  Executor(*beginStatement_).run();
  hasBegun_ = true;
  onTransactionComplete([cache = std::make_shared<LargeCache>()](bool) {});
}

void Database::prv_commit() {
  Executor(*commitStatement_).run();
  prv_complete(true);
}

void Database::prv_rollback() {
  hasBegun_ = false;
  Executor(*rollbackStatement_).run();
  prv_complete(false);
}

// The transaction is over, whatever a callback makes of that: its failure is neither the commit's
// nor the rollback's.
void Database::prv_complete(bool committed) {
  hasBegun_ = false;
  for (const auto& callback : std::exchange(completionCallbacks_, {})) {
    guarded(*this, [&] { callback(committed); });
  }
}

std::ostream& operator<<(std::ostream& out, const Database&) { return out << "yul::db::Database"; }

std::ostream& operator<<(std::ostream& out, const Function& function) {
  return out << "yul::db::Function[" << function.name << "]";
}

}  // namespace yul::db
