#include "runtime/db/query.h"

#include "runtime/db/database.h"
#include "runtime/db/errors.h"

namespace yul::db {

namespace {
constexpr std::size_t maxIdle = 100;  // enough for what runs with every message
}

std::unique_ptr<Statement> StatementCache::take(std::string_view sql) {
  const auto found = bySql_.find(sql);
  if (found == bySql_.end()) {
    return std::make_unique<Statement>(database_, std::string(sql));
  }
  auto statement = std::move(*found->second);
  idle_.erase(found->second);
  bySql_.erase(found);
  return statement;
}

void StatementCache::giveBack(std::unique_ptr<Statement> statement) noexcept try {
  const std::string_view sql = statement->sql();
  if (bySql_.contains(sql)) return;  // runs were nested; one is enough
  idle_.push_front(std::move(statement));
  bySql_.emplace(sql, idle_.begin());
  if (idle_.size() > maxIdle) {
    bySql_.erase(idle_.back()->sql());
    idle_.pop_back();
  }
} catch (const std::bad_alloc&) {
  // It will be prepared again.
}

std::vector<std::string> StatementCache::recent() const {
  std::vector<std::string> texts;
  for (const auto& statement : idle_) texts.emplace_back(statement->sql());
  return texts;
}

Query::Query(std::string_view sql, StatementCache& statements)
    : statements_(statements), statement_(statements.take(sql)) {
  executor_.emplace(*statement_);
}

Query::~Query() {
  executor_.reset();
  statements_.giveBack(std::move(statement_));
}

std::int64_t Query::run() {
  executor_->run();
  return executor_->changes();
}

bool Query::next() {
  if (executor_->nextRow()) return true;
  executor_->expectDone();  // an error ends the rows, too
  return false;
}

namespace {
void bind(Query& query, const char* prefix, const detail::ColumnValue& column) {
  column.bind(query, (prefix + std::string(column.name.text())).c_str());
}
}  // namespace

std::int64_t Insert::run() {
  SqlText names = Sql(""), parameters = Sql("");
  for (const auto& column : columns_) {
    const bool isFirst = &column == &columns_.front();
    names += isFirst ? Sql("") : Sql(", ");
    names += column.name;
    parameters += isFirst ? Sql("@") : Sql(", @");
    parameters += column.name;
  }
  Query query(statements_, (replaces_ ? Sql("insert or replace into ") : Sql("insert into ")) +
                               table_ + " (" + names + ") values (" + parameters + ")");
  for (const auto& column : columns_) bind(query, "@", column);
  query.run();
  return statements_.database().lastInsertRowid();
}

std::int64_t Update::run() {
  SqlText sql = Sql("select count(*) from ") + table_;
  if (!empty()) {
    sql = Sql("update ") + table_;
    for (const auto& column : columns_) {
      sql += &column == &columns_.front() ? Sql(" set ") : Sql(", ");
      sql += column.name;
      sql += " = @";
      sql += column.name;
    }
  }
  for (const auto& condition : conditions_) {
    sql += &condition == &conditions_.front() ? Sql(" where ") : Sql(" and ");
    sql += condition.name;
    sql += " = @where";
    sql += condition.name;
  }

  Query query(statements_, sql);
  for (const auto& column : columns_) bind(query, "@", column);
  for (const auto& condition : conditions_) bind(query, "@where", condition);
  return empty() ? query.value<std::int64_t>() : query.run();
}

}  // namespace yul::db
