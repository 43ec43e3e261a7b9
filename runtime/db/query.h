#pragma once

#include <cstdint>
#include <functional>
#include <list>
#include <optional>
#include <string>
#include <string_view>
#include <type_traits>
#include <unordered_map>
#include <vector>

#include "runtime/db/executor.h"
#include "runtime/db/sql.h"
#include "runtime/db/transaction.h"
#include "runtime/pin/pin.h"

namespace yul::db {

// Bytes for a column of type blob: query.bind("@key", Bytes{key}), row >> blob(key).
struct Bytes {
  std::string_view bytes;
};
inline std::optional<Bytes> optionalBytes(const std::optional<std::string>& bytes) {
  return bytes ? std::optional(Bytes{*bytes}) : std::nullopt;
}

namespace detail {
template <class T>
struct IsOptional : std::false_type {};
template <class T>
struct IsOptional<std::optional<T>> : std::true_type {};

template <class T>
void bind(Executor& executor, std::string_view name, const T& value) {
  if constexpr (IsOptional<T>::value) {
    value ? bind(executor, name, *value) : void(executor.bindNull(name));
  } else if constexpr (std::is_same_v<T, std::nullopt_t>) {
    executor.bindNull(name);
  } else if constexpr (std::is_same_v<T, Bytes>) {
    executor.bindBlob(name, value.bytes);
  } else if constexpr (std::is_same_v<T, yul::pin::Pin>) {
    executor.bind(name, std::string_view(value.text()));
  } else {
    executor.bind(name, value);
  }
}
}  // namespace detail

// The statements of a database that ran lately. They stay prepared for their next run.
class StatementCache {
 public:
  explicit StatementCache(Database& database) : database_(database) {}
  StatementCache(const StatementCache&) = delete;
  StatementCache& operator=(const StatementCache&) = delete;

  Database& database() const { return database_; }
  std::vector<std::string> recent() const;  // the statements' texts

 private:
  friend class Query;

  struct Entry {
    Entry(Database& database, std::string_view text) : sql(text), statement(database, sql) {}

    const std::string sql;
    Statement statement;
    bool runs = false;
  };
  using Entries = std::list<Entry>;  // the newest in front

  Entries::iterator prv_take(std::string_view sql);
  void prv_forgetOldest();

  Database& database_;
  Entries entries_;
  std::unordered_multimap<std::string_view, Entries::iterator> bySql_;
};

// One run of a statement:
//
//   Query(statements, "delete from Statuses where StatusId = @id").bind("@id", id).run();
//
//   Query rows(statements, "select UserId, Pin from Users where ClientVersion >= @version");
//   rows.bind("@version", version);
//   while (rows.next()) rows >> id >> pin;
//
// Every parameter is bound once; an empty optional is null. Runs may nest, also of one statement.
// Everything throws db_error.
class Query {
 public:
  Query(StatementCache& statements, Sql sql) : Query(sql.text(), statements) {}
  Query(StatementCache& statements, const SqlText& sql) : Query(sql.text(), statements) {}
  ~Query();
  Query(const Query&) = delete;
  Query& operator=(const Query&) = delete;

  template <class T>
  Query& bind(std::string_view name, const T& value) {
    detail::bind(executor_, name, value);
    return *this;
  }

  // For statements that yield no rows; answers how many rows they changed.
  std::int64_t run();

  // False after the last row.
  bool next();

  // The next column of the row.
  template <class T>
  Query& operator>>(T&& column) {
    using Target = std::remove_reference_t<T>;
    if constexpr (std::is_enum_v<Target>) {
      std::underlying_type_t<Target> number;
      executor_ >> number;
      column = static_cast<Target>(number);
    } else if constexpr (detail::IsOptional<Target>::value) {
      prv_readOptional(column);
    } else {
      executor_ >> column;
    }
    return *this;
  }

  // The first column of the first row; throws when there is none.
  template <class T>
  T value() {
    T result;
    executor_.expectRow();
    *this >> result;
    return result;
  }

  // The first column of all rows: column<std::int64_t>(), column<std::string, std::set>().
  template <class T, template <class...> class Container = std::vector>
  Container<T> column() {
    Container<T> values;
    while (next()) {
      T value;
      *this >> value;
      values.insert(values.end(), std::move(value));
    }
    return values;
  }

 private:
  Query(std::string_view sql, StatementCache& statements);

  template <class T>
  void prv_readOptional(std::optional<T>& column) {
    if constexpr (std::is_enum_v<T>) {
      std::optional<std::underlying_type_t<T>> number;
      executor_ >> number;
      column = number ? std::optional(static_cast<T>(*number)) : std::nullopt;
    } else {
      executor_ >> column;
    }
  }

  const StatementCache::Entries::iterator statement_;
  Executor executor_;
};

namespace detail {
struct ColumnValue {
  template <class T>
  ColumnValue(Sql name, const T& value)
      : name(name),
        bind([value](Query& query, std::string_view name) { query.bind(name, value); }) {}

  Sql name;
  std::function<void(Query&, std::string_view parameter)> bind;
};
}  // namespace detail

// Writes a new row, and answers its id:
//
//   const auto id = Insert(statements, "Contacts").put("UserId", user.id).put("Nickname",
//   name).run();
class Insert {
 public:
  Insert(StatementCache& statements, Sql table) : statements_(statements), table_(table) {}

  template <class T>
  Insert& put(Sql column, const T& value) {  // an empty optional is null
    columns_.emplace_back(column, value);
    return *this;
  }
  // In place of those that have a unique key in common with it.
  Insert& orReplace() {
    replaces_ = true;
    return *this;
  }

  std::int64_t run();

 private:
  StatementCache& statements_;
  const Sql table_;
  std::vector<detail::ColumnValue> columns_;
  bool replaces_ = false;
};

// Writes the columns of a change set that are given, and leaves the others:
//
//   Update(statements, "Contacts").set("Nickname", changes.nickname).where("UserId", id).run();
//
// An empty optional keeps its column; an optional that holds an empty one sets null.
class Update {
 public:
  Update(StatementCache& statements, Sql table) : statements_(statements), table_(table) {}

  template <class T>
  Update& set(Sql column, const std::optional<T>& value) {
    if (value) columns_.emplace_back(column, *value);
    return *this;
  }
  // Writes whatever is given; an empty optional is null.
  template <class T>
  Update& put(Sql column, const T& value) {
    columns_.emplace_back(column, value);
    return *this;
  }
  Update& setBytes(Sql column, const std::optional<std::string>& bytes) {
    return set(column, optionalBytes(bytes));
  }
  template <class T>
  Update& where(Sql column, const T& value) {
    conditions_.emplace_back(column, value);
    return *this;
  }

  bool empty() const { return columns_.empty(); }  // nothing was set

  // How many rows matched, whether or not a value differs.
  std::int64_t run();

 private:
  StatementCache& statements_;
  const Sql table_;
  std::vector<detail::ColumnValue> columns_, conditions_;
};

}  // namespace yul::db
