#pragma once

#include <cstdint>
#include <stdexcept>
#include <string>

struct sqlite3;

// What fails in a database, as exceptions. A handler of db_error catches them all, and the errors
// of records that derive from it. Such an error only has to build the text:
//
//   struct not_found : virtual yul::db::db_error {
//     explicit not_found(const std::string& text)
//         : std::runtime_error("kmx::data::not_found: " + text) {}
//   };
namespace yul::db {

struct exception : virtual std::runtime_error {
  exception() : std::runtime_error("yul::db::exception") {}
};

// What SQLite said.
struct sqlite_error {
  sqlite_error() = default;
  explicit sqlite_error(int code);
  explicit sqlite_error(sqlite3* connection);  // its last failure; null: none

  int primaryCode() const { return code & 0xff; }

  int code = 1;  // extended
  std::string message;
};

struct db_error : virtual sqlite_error, virtual exception {
  db_error();
  explicit db_error(const std::string& text);
  db_error(const std::string& text, int code);
  db_error(sqlite3* connection, const std::string& text);
};

// The database can't be used.
struct db_critical_error : virtual db_error {
  db_critical_error(sqlite3* connection, const std::string& text, std::string file);
  db_critical_error(const db_error& cause, std::string file);

  // Whether the file is to blame. When the database was busy, the disk full or failing, memory
  // short, or the file not to be opened or written, it is not, and must stay.
  bool blamesFile() const noexcept;

  // Removes the file and its journal, so that the next start makes a new database. One that is
  // damaged stays: its next opening saves what can be read.
  void deleteFiles() const noexcept;

  std::string file;
};

struct db_name_error : virtual db_error {  // the statement has no such parameter
  explicit db_name_error(const std::string& text);
};

struct db_null_error : virtual db_error {  // NULL, read into a plain value
  explicit db_null_error(const std::string& text);
};

struct db_value_error : virtual db_error {  // a value that its target can't hold
  explicit db_value_error(const std::string& text);
};

// How many errors a full disk has caused so far. Whoever hands work to others learns by it that
// something wasn't stored, also where that was swallowed.
std::uint64_t diskFullErrors();

// SQLite found the file damaged.
bool isCritical(int code);

// An empty file beside the database, which every error that finds it damaged leaves for its next
// opening.
std::string damageMark(const std::string& file);

// Throws the error for a failed call: db_critical_error for a damaged file, otherwise db_error.
[[noreturn]] void throwError(int code, sqlite3* connection, const std::string& file,
                             const std::string& text);

}  // namespace yul::db
