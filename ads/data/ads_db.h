#pragma once

#include <filesystem>
#include <functional>
#include <string>

#include "runtime/db/database.h"
#include "runtime/db/query.h"

namespace kmx::kmxds {
class MessageSender;
}

namespace kmxads::db {

// The engine's database, which is never encrypted, and the folder of the ads' images beside it.
// Statements run as Query(db, "select …"), Insert(db, "Ads") and Update(db, "Ads").
class AdsDb {
 public:
  struct Options {
    std::filesystem::path file;
    std::filesystem::path imageCachePath;
    std::uint64_t maxSizeToPatchInMemory = 0;
  };
  struct Listeners {
    // Called inside the statement that changes the flag, which fails when this throws.
    std::function<void(bool hasNewInvite)> onHasNewInvite;
    std::function<void(const std::string& listId)> onAdRemoved;
  };

  // Opens or makes both. Throws yul::db::db_error.
  AdsDb(const yul::db::Sqlite3& library, const Options& options, Listeners listeners,
        kmx::kmxds::MessageSender& ui);

  yul::db::Database& database() { return database_; }
  void erase();  // the images at once, the database with this object
  operator yul::db::StatementCache&() { return statements_; }

  const Listeners listeners;
  kmx::kmxds::MessageSender& ui;  // is told of removed ads
  const std::filesystem::path imageCachePath;

 private:
  void prv_makeImageCache() const;
  void prv_removeImageCache() const;

  yul::db::Database database_;
  yul::db::StatementCache statements_;
};

// The scripts that bring the database to its newest schema.
yul::db::Scripts adsScripts();

}  // namespace kmxads::db

namespace kmxads::data {
using yul::db::Insert;
using yul::db::Query;
using yul::db::Sql;
using yul::db::SqlText;
}  // namespace kmxads::data
