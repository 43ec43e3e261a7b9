/*
 * Keeps prepared statements for reuse and builds the SQL of inserts and updates on top of them. A
 * Query takes an entry from the cache, marks it as running and frees it in its destructor. Insert
 * and Update put only names into the text and bind the values, so calls with the same columns
 * share one statement.
 */
#include "runtime/db/query.h"

#include "runtime/db/database.h"
#include "runtime/db/errors.h"

namespace yul::db {

namespace {
constexpr std::size_t maxStatements = 100;  // enough for what runs with every message
}

// Looks for an entry with this text that is free; a nested run of the same text gets an entry of
// its own. Splicing moves the entry to the front and leaves the iterators in bySql_ valid.
StatementCache::Entries::iterator StatementCache::prv_take(std::string_view sql) {
  auto [next, last] = bySql_.equal_range(sql);
  while (next != last && next->second->runs) ++next;  // runs are nested
  if (next != last) {
    entries_.splice(entries_.begin(), entries_, next->second);
  } else {
    if (entries_.size() >= maxStatements) prv_forgetOldest();
    entries_.emplace_front(database_, sql);
    // The key is a view of the entry's own string, and so mustn't outlive the entry.
    bySql_.emplace(entries_.front().sql, entries_.begin());
  }
  entries_.front().runs = true;
  return entries_.begin();
}

void StatementCache::prv_forgetOldest() {
  auto oldest = std::prev(entries_.end());
  while (oldest != entries_.begin() && oldest->runs) --oldest;
  // With every entry running, none can go, and the cache grows beyond its limit.
  if (oldest->runs) return;
  // Goes before the entry, whose string the key points into.
  std::erase_if(bySql_, [&](const auto& known) { return known.second == oldest; });
  entries_.erase(oldest);
}

std::vector<std::string> StatementCache::recent() const {
  std::vector<std::string> texts;
  for (const auto& entry : entries_) texts.push_back(entry.sql);
  return texts;
}

Query::Query(std::string_view sql, StatementCache& statements)
    : statement_(statements.prv_take(sql)), executor_(statement_->statement) {}

Query::~Query() { statement_->runs = false; }

std::int64_t Query::run() {
  executor_.run();
  return executor_.changes();
}

bool Query::next() {
  if (executor_.nextRow()) return true;
  executor_.expectDone();  // an error ends the rows, too
  return false;
}

namespace {
void bind(Query& query, const char* prefix, const detail::ColumnValue& column) {
  column.bind(query, prefix + std::string(column.name.text()));
}
}  // namespace

// For Contacts with UserId and Nickname the text is: insert into Contacts (UserId, Nickname)
// values (@UserId, @Nickname).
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

// With nothing set it counts the matching rows instead, so the answer means the same. Without
// conditions it concerns the whole table.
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
    // The prefix keeps a column's condition apart from its new value: Pin = @Pin, but where Pin =
    // @wherePin.
    sql += " = @where";
    sql += condition.name;
  }

  Query query(statements_, sql);
  for (const auto& column : columns_) bind(query, "@", column);
  for (const auto& condition : conditions_) bind(query, "@where", condition);
  return empty() ? query.value<std::int64_t>() : query.run();
}

}  // namespace yul::db
