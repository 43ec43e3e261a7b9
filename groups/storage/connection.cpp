/*
 * Opens and closes the groups database together with its statement cache, and refuses access while
 * it is closed. It also has the helper that removes repeated texts.
 */
#include "groups/storage/connection.h"

#include <set>

#include "groups/storage/groups_scripts.h"

namespace kgx::database {

Connection::Connection(const yul::db::Sqlite3& sqlite, const std::filesystem::path& file,
                       yul::db::Database::Settings settings)
    : sqlite_(sqlite), file_(file), settings_(std::move(settings)) {
  // Replaces whatever the caller set here.
  settings_.vitalTables = {"Groups", "KGXTableIndex", "KGXRecords"};
  prv_open();
}

yul::db::Database& Connection::database() const {
  if (!database_) throw yul::db::db_error("The groups database is closed");
  return *database_;
}

Connection::operator yul::db::StatementCache&() const {
  // Called for its check: it throws when there is no database, and so no cache.
  database();
  return *statements_;
}

void Connection::prv_open() {
  YUL_LOG(5) << "KGX::database::DatabaseManager: Initializing databases";
  database_ = std::make_unique<yul::db::Database>(sqlite_, file_, groupsScripts(), settings_);
  statements_ = std::make_unique<yul::db::StatementCache>(*database_);
}

void Connection::prv_close() {
  // The statements were made on the database and have to go first.
  statements_.reset();
  database_.reset();
}

std::vector<std::string> distinct(const std::vector<std::string>& texts) {
  // The views point into the argument, which doesn't change, and not into the result, whose
  // strings may move as it grows.
  std::set<std::string_view> seen;
  std::vector<std::string> result;
  for (const auto& text : texts) {
    if (seen.insert(text).second) result.push_back(text);
  }
  return result;
}

}  // namespace kgx::database
