#pragma once

#include <cstdint>
#include <filesystem>
#include <functional>
#include <iosfwd>
#include <memory>
#include <optional>
#include <span>
#include <string>
#include <vector>

struct sqlite3;

namespace yul::db {

class Sqlite3;
class Statement;
struct Function;

namespace detail {
void copy(sqlite3* destination, sqlite3* source);  // the whole database; throws db_error
void close(sqlite3* handle) noexcept;

struct Close {
  void operator()(sqlite3* handle) const noexcept { close(handle); }
};
using Connection = std::unique_ptr<sqlite3, Close>;
}  // namespace detail

// The scripts that make a schema. Entry i raises it from version i - 1 to i and ends with
// "pragma user_version = i;"; entry 0 is never run. Once released, a text never changes: a file
// whose scripts differ from these is built anew, empty. Scripts run outside any transaction, on a
// copy.
using Scripts = std::span<const char* const>;

// The fingerprint of the scripts after entry 0, in hexadecimal.
std::string schemaHash(Scripts scripts);

// One connection to one database file, for the main-loop thread. Statements on it go before it.
class Database {
 public:
  class PatchObserver {
   public:
    virtual ~PatchObserver() = default;
    // Asked about a database of version 0; true: the observer has made it, no script runs.
    virtual bool createDatabase(Database& database, Scripts scripts) = 0;
    virtual void databaseCreated(Database& database, Scripts scripts) = 0;
  };

  struct Settings {
    bool privateUse = true;     // no other connection uses the file: it is locked for good
    bool patchInMemory = true;  // run scripts on a copy in memory, not on one beside the file
    bool alwaysPatchInMemory = false;          // whatever the size
    bool failInMemoryPatching = false;         // for tests
    std::uint64_t maxSizeToPatchInMemory = 0;  // bytes of the file; 0 is no limit
    bool tempStoreInMemory = false;
    PatchObserver* patchObserver = nullptr;
    bool simulateError = false;  // for tests: construction throws db_critical_error
    // Called before the process ends because a rollback failed while an exception passed.
    std::function<void()> onRollbackFailure{};
    std::string key{};  // bytes; when there are any, the file is encrypted and named *.enc
    std::optional<std::int64_t> mmapSize{};
    // For what is saved of a damaged file: it is of no use without the first row of each of these
    // tables. Otherwise this SQL runs on it.
    std::vector<std::string> vitalTables{};
    std::string afterRescue{};
  };

  // Opens or creates the file and brings its schema up to date. A file without encryption moves
  // into an encrypted one when there is a key; when there are both, its data is kept beside the
  // other, as x-unkeyed.enc. A file that is newer than the scripts or of another key is replaced by
  // a new, empty database; one that is damaged, or was found so before, by one with all that can
  // still be read. Throws db_critical_error when all that fails.
  Database(const Sqlite3& library, const std::filesystem::path& file, Scripts scripts,
           Settings settings);
  // Opens or creates the file and leaves its schema alone.
  Database(const Sqlite3& library, const std::filesystem::path& file, const Settings& settings);
  ~Database();
  Database(const Database&) = delete;
  Database& operator=(const Database&) = delete;

  const std::filesystem::path& file() const { return file_; }  // the one that is open
  bool created() const { return creating_; }                   // by this construction
  sqlite3* connection() const { return connection_.get(); }
  const char* errorMessage() const;

  std::int64_t lastInsertRowid() const;  // throws db_error when nothing was inserted yet
  std::int64_t userVersion();
  void analyze();

  bool inTransaction() const;
  // SQLite has ended the transaction of a Transaction that is still there. Until that goes, every
  // statement throws db_error: the rest of its work must not be stored without the beginning.
  bool hasLostTransaction() const { return hasBegun_ && !inTransaction(); }
  // Calls the function once, with true after the commit or false after the rollback of the open
  // transaction. Throws db_error when none is open. What the function throws is only logged.
  void onTransactionComplete(std::function<void(bool committed)> function);

  void registerFunction(const Function& function);
  void deregisterFunction(const Function& function);

  // The database counts as damaged from now on, and its files go with this object if so asked.
  void markForDeletion(bool deleteOnDestruction);

 private:
  friend class Transaction;

  void prv_prepareFileNames(const Settings& settings);
  bool prv_isToMove() const;
  void prv_connect(const std::filesystem::path& path, const std::string& key);
  void prv_open(const std::filesystem::path& path, const std::string& key);
  void prv_openAndMigrate(const Settings& settings);
  bool prv_isCopyOf(const std::filesystem::path& plain);
  bool prv_keepUnkeyed(const std::string& key);
  void prv_encryptInto(const std::filesystem::path& path, const std::string& key,
                       std::int32_t origin = 0);
  void prv_lock();
  void prv_configure(const Settings& settings);
  void prv_pragma(const std::string& name, const std::string& value);
  void prv_execute(const std::string& sql);
  void prv_finishSetup();
  void prv_closeConnection();
  void prv_analyzed();

  void prv_patchOrRecover(Scripts scripts, Settings& settings);
  bool prv_rescue(Scripts scripts, const Settings& settings);
  void prv_rebuild(Scripts scripts, const Settings& settings);
  void prv_patch(Scripts scripts, const Settings& settings);
  void prv_patchOpened(Scripts scripts, const Settings& settings);
  void prv_createSchemaTable();
  void prv_createSchema(Scripts scripts, const Settings& settings);
  std::string prv_storedHash();
  void prv_checkHash(Scripts scripts, std::int64_t version);
  bool prv_mayPatchInMemory(const Settings& settings) const;
  void prv_openInMemory();
  void prv_applyScripts(Scripts scripts, std::int64_t version, const Settings& settings);
  void prv_applyScript(Scripts scripts, std::int64_t next, const std::string& name);
  void prv_runMaintenance();
  void prv_deleteFile(const std::filesystem::path& path);

  void prv_begin();
  void prv_commit();
  void prv_rollback();
  void prv_complete(bool committed);

  detail::Connection connection_;
  const Sqlite3& library_;
  const std::filesystem::path requestedFile_;
  std::filesystem::path file_;
  std::unique_ptr<Statement> beginStatement_, commitStatement_, rollbackStatement_;
  std::function<void()> onRollbackFailure_;
  std::vector<std::function<void(bool)>> completionCallbacks_;
  bool hasBegun_ = false;
  bool encrypted_ = false;
  bool requestedExists_ = false;
  bool fileExists_ = false;
  bool creating_ = false;
  bool patchingInMemory_ = false;
  bool deleteOnDestruction_ = false;
};

std::ostream& operator<<(std::ostream& out, const Database&);

}  // namespace yul::db
