#include "testing/sqlite.h"

#include <sqlite3.h>

#include <fstream>
#include <regex>

#include "runtime/db/database.h"
#include "runtime/db/errors.h"
#include "runtime/db/query.h"

namespace testing_support {

const yul::db::Sqlite3& sqlite() {
  static const yul::db::Sqlite3 library{{}};
  static const bool quick = [] {
    const yul::db::Database database(library, ":memory:", yul::db::Database::Settings());
    return sqlite3_exec(database.connection(), "pragma cipher_default_kdf_iter = 1", nullptr,
                        nullptr, nullptr) == SQLITE_OK;
  }();
  static_cast<void>(quick);
  return library;
}

void run(const yul::db::Database& database, const std::string& sql) {
  char* error = nullptr;
  if (sqlite3_exec(database.connection(), sql.c_str(), nullptr, nullptr, &error)) {
    const std::string text = error;
    sqlite3_free(error);
    throw yul::db::db_error(text + " in " + sql);
  }
}

std::vector<std::string> column(yul::db::Database& database, const std::string& sql) {
  std::vector<std::string> values;
  yul::db::Statement statement(database, sql);
  yul::db::Executor rows(statement);
  while (rows.nextRow()) {
    std::optional<std::string> value;
    rows >> value;
    values.push_back(value.value_or("NULL"));
  }
  rows.expectDone();
  return values;
}

void damage(const std::filesystem::path& file, const std::string& key, const std::string& name) {
  int page, size;
  {
    yul::db::Database database(sqlite(), file, {.key = key});
    const auto number = [&](const std::string& sql) {
      return std::stoi(column(database, sql).at(0));
    };
    page = number("select rootpage from sqlite_master where name = '" + name + "'");
    size = number("pragma page_size");
  }
  std::fstream(file, std::ios::in | std::ios::out).seekp((page - 1) * size)
      << std::string(size, 'x');
}

std::vector<std::string> schemaHashes(std::span<const char* const> scripts,
                                      std::size_t firstVersion) {
  std::vector<std::string> hashes;
  for (auto version = firstVersion; version < scripts.size(); ++version) {
    hashes.push_back(yul::db::schemaHash(scripts.first(version + 1)));
  }
  return hashes;
}

std::vector<std::string> scans(const yul::db::StatementCache& statements,
                               const std::string& tables) {
  const std::regex scan("SCAN (TABLE )?(" + tables + ")\\b.*");
  std::vector<std::string> found;
  for (const auto& sql : statements.recent()) {
    sqlite3_stmt* plan = nullptr;
    sqlite3_prepare_v2(statements.database().connection(), ("explain query plan " + sql).c_str(),
                       -1, &plan, nullptr);
    while (sqlite3_step(plan) == SQLITE_ROW) {
      const auto* text = reinterpret_cast<const char*>(sqlite3_column_text(plan, 3));
      if (std::regex_match(text, scan)) found.push_back(std::string(text) + " in " + sql);
    }
    sqlite3_finalize(plan);
  }
  return found;
}

}  // namespace testing_support
