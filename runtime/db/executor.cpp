/*
 * Runs a prepared SQLite statement once: values are bound by name, the statement is stepped, and
 * the columns of the current row are read from left to right into C++ types. The bind functions
 * meet in prv_bind, which finds the index and marks the parameter as bound; run and nextRow meet
 * in prv_step, which refuses to start while values are missing. The bound flags live in the
 * Statement and outlast the executor, so the destructor has to clear them. A failed step stays in
 * failure_ for later checks such as expectDone.
 */
#include "runtime/db/executor.h"

#include <sqlite3.h>

#include <cassert>

#include "runtime/db/database.h"
#include "runtime/db/errors.h"
#include "runtime/log/log.h"
#include "runtime/pin/pin.h"

namespace yul::db {

// What the log and errors say of a value that is bound, in place of the value itself.
struct Executor::Value {
  const char* type;    // "null", "text", "blob", or a number's
  const char* family;  // the same, with all small integers as "int"
  bool copy = true;
  std::size_t size = 0;

  bool is(std::string_view name) const { return family == name; }

  void logBinding(std::string_view name, int index) const {
    log::Line line(7);
    line << "yul::db::Executor: Binding parameter " << name << " (index=" << index << ") with ";
    if (is("null")) {
      line << "null value.";
    } else if (is("blob")) {
      line << "blob; size=" << size;
    } else {
      line << (is("text") ? "string" : type) << " value *sensitive*";
    }
  }

  void logError(std::string_view name, int index, const std::string& reason) const {
    if (!log::passes(2)) return;
    log::Line line(2);
    line << "yul::db::Executor: Error binding " << type << " value ";
    if (is("blob")) {
      line << "(size=" << size << ") ";
    } else if (!is("null")) {
      line << "*sensitive* ";
    }
    line << "to parameter " << name << " (index=" << index << ")";
    if (!is("null")) line << " via " << (copy ? "copy" : "reference");
    line << "; " << reason;
  }
};

Executor::Executor(Statement& statement) : statement_(statement), handle_(statement.handle_.get()) {
  // SQLite counts a statement as busy from its first step until it finishes or is reset, so this
  // catches a second executor opened inside a loop over the same statement's rows.
  assert(!sqlite3_stmt_busy(handle_) && "another executor runs this statement");
  YUL_LOG(7) << "yul::db::Executor: Executing statement with " << statement.parameters_.size()
             << " parameters:\n"
             << statement.sql();
}

Executor::~Executor() {
  // Comes first because SQLite refuses to bind to a statement that is still in the middle of its
  // rows. The result is ignored, as it repeats the error of the last step.
  sqlite3_reset(handle_);
  if (!boundCount_) return;
  sqlite3_clear_bindings(handle_);
  for (auto& parameter : statement_.parameters_) parameter.bound = false;
}

// Guesses the index from the count of binds and falls back to a lookup by name. With parameters @a
// and @b, binding @b first compares it with @a at place 0 and has to look up index 2; @a then
// meets @b at place 1 and is looked up as index 1.
template <typename Call>
Executor& Executor::prv_bind(std::string_view name, const Value& value, Call call) {
  auto& parameters = statement_.parameters_;
  const std::size_t next = boundCount_++;  // most callers bind them in their order
  const bool inOrder = next < parameters.size() && parameters[next].name == name;
  const int index = inOrder ? static_cast<int>(next) + 1 : statement_.parameterIndex(name);
  if (log::passes(7)) value.logBinding(name, index);

  bool& bound = parameters[index - 1].bound;
  if (bound) {
    value.logError(name, index,
                   value.is("null") ? "value already bound." : "reason: value already bound.");
    throw db_error("Value already bound");
  }
  // As a parameter can be marked once per run, a count equal to the number of parameters means
  // that they are all bound, provided no bind has thrown; prv_step relies on this.
  bound = true;
  if (const int result = call(index)) {
    const Database& database = statement_.database_;
    value.logError(name, index,
                   std::string("reason: ") + database.errorMessage() + ": " + statement_.sql());
    throwError(result, database.connection(), database.file(),
               std::string("Error binding ") + value.family + " value");
  }
  return *this;
}

Executor& Executor::bindNull(std::string_view name) {
  return prv_bind(name, {"null", "null"},
                  [this](int index) { return sqlite3_bind_null(handle_, index); });
}

Executor& Executor::bindText(std::string_view name, std::string_view text, bool copy) {
  return prv_bind(name, {"text", "text", copy}, [&](int index) {
    // A null pointer would make SQLite bind NULL, but a default string_view is an empty text, not
    // a missing one. The size is passed in bytes, so zero bytes within the text are kept.
    return sqlite3_bind_text64(handle_, index, text.data() ? text.data() : "", text.size(),
                               copy ? SQLITE_TRANSIENT : SQLITE_STATIC, SQLITE_UTF8);
  });
}

Executor& Executor::bindBlob(std::string_view name, std::string_view bytes, bool copy) {
  return prv_bind(name, {"blob", "blob", copy, bytes.size()}, [&](int index) {
    return sqlite3_bind_blob64(handle_, index, bytes.data() ? bytes.data() : "", bytes.size(),
                               copy ? SQLITE_TRANSIENT : SQLITE_STATIC);
  });
}

Executor& Executor::prv_bindInt(std::string_view name, std::int32_t value, const char* type) {
  return prv_bind(name, {type, "int"},
                  [&](int index) { return sqlite3_bind_int(handle_, index, value); });
}

Executor& Executor::prv_bindInt64(std::string_view name, std::int64_t value, const char* type) {
  return prv_bind(name, {type, "int64"},
                  [&](int index) { return sqlite3_bind_int64(handle_, index, value); });
}

Executor& Executor::prv_bindDouble(std::string_view name, double value) {
  return prv_bind(name, {"double", "double"},
                  [&](int index) { return sqlite3_bind_double(handle_, index, value); });
}

int Executor::prv_step() {
  // SQLite would quietly read a missing value as NULL.
  if (boundCount_ != statement_.parameters_.size()) {
    YUL_LOG(2) << "yul::db::Executor: Statement has " << statement_.parameters_.size()
               << " parameters, but only " << boundCount_
               << " values have been bound; refusing to run() statement: " << statement_.sql();
    throw db_error("Un-bound parameter");
  }
  // SQLite may roll back a transaction by itself after an error. A statement run after that would
  // be outside it and take effect on its own.
  if (statement_.database_.hasLostTransaction()) {
    throw db_error("The transaction has been rolled back already", SQLITE_ABORT);
  }
  const int result = sqlite3_step(handle_);
  // After SQLITE_DONE or an error another sqlite3_step would start the statement afresh, so
  // nextRow looks at this before it steps. The two refusals above leave it unchanged.
  stopped_ = result != SQLITE_ROW;
  failure_ = stopped_ && result != SQLITE_DONE ? result : 0;
  return result;
}

// Accepts nothing but SQLITE_DONE, so a returned row is an error too. It doesn't look at stopped_:
// a second call runs the statement again with the same values.
void Executor::run() {
  const int result = prv_step();
  if (result == SQLITE_DONE) return;
  const Database& database = statement_.database_;
  const char* const sql = statement_.sql();
  YUL_LOG(2) << "yul::db::Executor: Error running statement; result=" << result
             << "; reason: " << database.errorMessage() << ": " << sql
             << (result == SQLITE_ROW
                     ? "; did you call run() instead of nextRow() against a select statement?"
                     : ".");
  throwError(result, database.connection(), database.file(),
             std::string("Statement execution failed: ") + sql);
}

// Once stopped, it answers from the remembered state. After an error, the first call returns false
// with done_ unset; a second one takes the SQLITE_DONE path, where failure_ keeps done_ false, so
// expectDone still throws.
bool Executor::nextRow() {
  // The readers advance before they read, so the next one starts at column 0, whatever was left
  // unread.
  column_ = -1;
  const int result = stopped_ ? SQLITE_DONE : prv_step();
  if (result == SQLITE_ROW) {
    ++rowCount_;
    return true;
  }
  if (result == SQLITE_DONE) {
    done_ = !failure_;
    return false;
  }
  const Database& database = statement_.database_;
  YUL_LOG(2) << "yul::db::Executor: Error getting next row from statement; result=" << result
             << "; reason: " << database.errorMessage() << ": " << statement_.sql();
  if (isCritical(result)) {
    throw db_critical_error(database.connection(), "Critical error getting next row",
                            database.file());
  }
  return false;
}

void Executor::prv_disappoint(const std::string& text) const {
  if (failure_) throw db_error(text, failure_);
  throw db_error(text);
}

void Executor::expectRow() {
  if (!nextRow()) prv_disappoint("No row when expected");
}

void Executor::expectDone() {
  if (!done_) prv_disappoint("Not done when expected");
}

// Steps once more unless the end was seen. With one row read and 1 expected, that step meets the
// end and the counts agree; if a second row turns up, expectDone throws before the counts are
// compared.
void Executor::expectChanges(unsigned expected) {
  if (!done_) nextRow();
  expectDone();
  if (rowCount_ != expected) {
    throw db_error("Done with row count mismatch; actual=" + std::to_string(rowCount_) +
                   " expected=" + std::to_string(expected));
  }
}

// SQLite keeps this per connection, so ask before another statement writes through the same one.
std::int64_t Executor::changes() const {
  return sqlite3_changes(statement_.database_.connection());
}

namespace {

// The library runs in a single thread, so that a column may be asked like an argument of a
// function: that is quicker than a call for its type and another for its value.
sqlite3_value* notNull(sqlite3_value* value) {
  return sqlite3_value_type(value) == SQLITE_NULL ? nullptr : value;
}

// The text call has to precede the size call, as it may convert the value and so change its size.
// The callers have ruled out NULL, so a null pointer means a failed conversion.
void assign(std::string& text, sqlite3_value* value, const char* failure) {
  const void* data = sqlite3_value_text(value);
  if (!data) throw db_error(failure);
  text.assign(static_cast<const char*>(data), sqlite3_value_bytes(value));
}

void assignBlob(std::string& bytes, sqlite3_value* value) {
  const void* data = sqlite3_value_blob(value);  // null for an empty one
  bytes.assign(static_cast<const char*>(data), data ? sqlite3_value_bytes(value) : 0);
}

}  // namespace

std::optional<std::int64_t> Executor::prv_integer() {
  sqlite3_value* const value = notNull(sqlite3_column_value(handle_, ++column_));
  if (!value) return std::nullopt;
  return sqlite3_value_int64(value);
}

std::optional<double> Executor::prv_double() {
  sqlite3_value* const value = notNull(sqlite3_column_value(handle_, ++column_));
  if (!value) return std::nullopt;
  return sqlite3_value_double(value);
}

void Executor::prv_refuseNull(const char* type) {
  throw db_null_error("Encountered null " + std::string(type) + " column");
}

void Executor::prv_refuseInteger(std::int32_t value, std::int32_t lowest, std::int32_t highest) {
  // A lowest of 0 marks an unsigned target or bool, so the raw bits are shown unsigned: -1 read as
  // uint16 is logged as 4294967295, while 40000 read as int16 stays 40000.
  const std::int64_t shown = lowest ? value : std::int64_t{static_cast<std::uint32_t>(value)};
  YUL_LOG(4) << "yul::db::Executor: Integral value out of range during numeric coercion; raw="
             << shown << "; min=" << lowest << "; max=" << highest;
  throw db_value_error("Integral value out of range");
}

void Executor::prv_refuseDouble(double value, double highest) {
  YUL_LOG(4) << "yul::db::Executor: Floating point value out of range during numeric coercion; raw="
             << value << "; min=" << -highest << "; max=" << highest;
  throw db_value_error("Floating point value out of range");
}

Executor& Executor::operator>>(std::string& text) {
  sqlite3_value* const value = notNull(sqlite3_column_value(handle_, ++column_));
  if (!value) prv_refuseNull("string");
  assign(text, value, "Unknown error getting not-null string");
  return *this;
}

Executor& Executor::operator>>(std::optional<std::string>& text) {
  text.reset();
  if (const auto value = notNull(sqlite3_column_value(handle_, ++column_))) {
    assign(text.emplace(), value, "Unknown error getting nullable string");
  }
  return *this;
}

Executor& Executor::operator>>(Blob<std::string> blob) {
  sqlite3_value* const value = notNull(sqlite3_column_value(handle_, ++column_));
  if (!value) prv_refuseNull("blob");
  assignBlob(blob.bytes, value);
  return *this;
}

Executor& Executor::operator>>(Blob<std::optional<std::string>> blob) {
  blob.bytes.reset();
  if (const auto value = notNull(sqlite3_column_value(handle_, ++column_))) {
    assignBlob(blob.bytes.emplace(), value);
  }
  return *this;
}

std::string Executor::getString() {
  std::string text;
  *this >> text;
  return text;
}

namespace {

// Turns the exception of the pin library into one of the db_error family, which callers of the
// executor expect.
yul::pin::Pin makePin(const std::string& text, const char* what) {
  try {
    return yul::pin::Pin(text);
  } catch (const yul::pin::invalid_pin& e) {
    YUL_LOG(4) << "yul::db::Executor: While retrieving " << what
               << ", encountered invalid text representation \"" << text << "\": " << e.what();
    throw db_value_error("Invalid text PIN");
  }
}

}  // namespace

Executor& Executor::operator>>(yul::pin::Pin& pin) {
  pin = makePin(getString(), "PIN");
  return *this;
}

Executor& Executor::operator>>(std::optional<yul::pin::Pin>& pin) {
  std::optional<std::string> text;
  *this >> text;
  // Comes before the parsing, so invalid text leaves no value here, whereas the plain overload
  // keeps its old pin.
  pin.reset();
  if (text) pin = makePin(*text, "optional PIN");
  return *this;
}

}  // namespace yul::db
