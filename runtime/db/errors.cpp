/*
 * Turns SQLite's result codes into exceptions whose texts name the primary and the extended code.
 * throwError() picks the type: a damaged file gives a db_critical_error, which also leaves a mark
 * beside the file, another failure a db_error. A handler can then ask blamesFile() whether the
 * file is at fault and call deleteFiles() to remove it. Because the bases are virtual, the class
 * that is actually created initialises sqlite_error and runtime_error itself.
 */
#include "runtime/db/errors.h"

#include <fcntl.h>
#include <sqlite3.h>
#include <unistd.h>

#include <atomic>
#include <utility>

#include "runtime/log/log.h"
#include "runtime/os/system_error.h"
#include "runtime/os/text.h"

namespace yul::db {
namespace detail {
namespace {

std::atomic<std::uint64_t> fullDisks;  // errors that they caused

// Empty parts go with their separators. Code 266 with the text "read" and no message gives "read;
// error=10, extended=266" after the prefix, as 266 & 0xff is 10.
std::string makeWhat(const char* prefix, const std::string& text, const std::string& message,
                     int code) {
  std::string what = prefix;
  if (!text.empty()) what += text + "; ";
  if (!message.empty()) what += message + ", ";
  return what + "error=" + std::to_string(code & 0xff) + ", extended=" + std::to_string(code);
}

}  // namespace
}  // namespace detail

sqlite_error::sqlite_error(int code) : code(code) {
  detail::fullDisks += primaryCode() == SQLITE_FULL;
}

sqlite_error::sqlite_error(sqlite3* connection) {
  if (!connection) return;
  // Both calls describe the latest failure on the connection, so the error must be built before
  // the connection is used again.
  code = sqlite3_errcode(connection);
  message = sqlite3_errmsg(connection);
  detail::fullDisks += primaryCode() == SQLITE_FULL;
}

std::uint64_t diskFullErrors() { return detail::fullDisks; }

db_error::db_error() : std::runtime_error("yul::db::db_error") {}

db_error::db_error(const std::string& text) : std::runtime_error("yul::db::db_error: " + text) {}

db_error::db_error(const std::string& text, int code)
    : sqlite_error(code),
      std::runtime_error(detail::makeWhat("yul::db::db_error: ", text, {}, code)) {}

// sqlite_error is the first virtual base and is built before runtime_error, so message and code
// are already filled when makeWhat() reads them.
db_error::db_error(sqlite3* connection, const std::string& text)
    : sqlite_error(connection),
      std::runtime_error(detail::makeWhat("yul::db::db_error: ", text, message, code)) {}

db_critical_error::db_critical_error(sqlite3* connection, const std::string& text, std::string file)
    : sqlite_error(connection),
      std::runtime_error(connection
                             ? detail::makeWhat("yul::db::db_critical_error: ", text, message, code)
                             : "yul::db::db_critical_error: " + text),
      file(std::move(file)) {
  // Uses this->file, since the parameter of that name was moved from. No mark is made when the
  // database file doesn't exist.
  if (!connection || !isCritical(code) || access(this->file.c_str(), F_OK)) return;
  const int mark = open(damageMark(this->file).c_str(), O_CREAT | O_WRONLY | O_CLOEXEC, 0600);
  if (mark >= 0) close(mark);
}

// Leaves no mark and an empty message; the whole text of the cause is in what().
db_critical_error::db_critical_error(const db_error& cause, std::string file)
    : sqlite_error(cause.code),
      std::runtime_error(std::string("yul::db::db_critical_error: ") + cause.what()),
      file(std::move(file)) {}

bool db_critical_error::blamesFile() const noexcept {
  switch (primaryCode()) {
    case SQLITE_BUSY:
    case SQLITE_NOMEM:
    case SQLITE_FULL:
    case SQLITE_IOERR:
    case SQLITE_CANTOPEN:
    case SQLITE_READONLY:
    case SQLITE_PERM:
      return false;
    // Among these are SQLITE_NOTADB and code 1, which an error without a connection keeps.
    default:
      return true;
  }
}

void db_critical_error::deleteFiles() const noexcept {
  if (isCritical(code)) {
    YUL_LOG(5) << "yul::db::db_critical_error: The next start saves what is left of database file="
               << os::quotedPath(file);
    return;
  }
  YUL_LOG(5) << "yul::db::db_critical_error: Deleting database file=" << os::quotedPath(file);
  if (unlink(file.c_str()) && errno != ENOENT) {
    // Saved first, because logging may change errno.
    const int error = errno;
    YUL_LOG(2) << "yul::db::db_critical_error: Failed to unlink database file="
               << os::quotedPath(file) << ": " << os::errorText(error);
  }
  if (unlink((file + "-journal").c_str()) && errno != ENOENT) {
    const int error = errno;
    YUL_LOG(2) << "yul::db::db_critical_error: Failed to unlink database journal file="
               << os::quotedPath(file) << "-journal: " << os::errorText(error);
  }
}

db_name_error::db_name_error(const std::string& text)
    : std::runtime_error("yul::db::db_name_error: " + text) {}

db_null_error::db_null_error(const std::string& text)
    : std::runtime_error("yul::db::db_null_error: " + text) {}

db_value_error::db_value_error(const std::string& text)
    : std::runtime_error("yul::db::db_value_error: " + text) {}

// The low byte covers the extended kinds too: SQLITE_CORRUPT_INDEX is 779 = 3 * 256 + 11, and 11
// is SQLITE_CORRUPT.
bool isCritical(int code) { return (code & 0xff) == SQLITE_CORRUPT; }

std::string damageMark(const std::string& file) { return file + "-damaged"; }

void throwError(int code, sqlite3* connection, const std::string& file, const std::string& text) {
  // The code given here only picks the type; the exception reads its own from the connection.
  if (isCritical(code)) throw db_critical_error(connection, text, file);
  throw db_error(connection, text);
}

}  // namespace yul::db
