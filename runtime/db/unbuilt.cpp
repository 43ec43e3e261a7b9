/*
 * Gives the database classes bodies that do no database work: a function with a task hands its
 * name to unbuilt() and does nothing else. The constructors of the library, database, statement,
 * executor and transaction end there too, so none of these objects comes into being. The exception
 * classes are the part that works, as they build their full texts. Functions with a result have no
 * return after unbuilt(), so it must not come back.
 */
#include "runtime/unbuilt.h"

#include "runtime/db/database.h"
#include "runtime/db/errors.h"
#include "runtime/db/executor.h"
#include "runtime/db/function.h"
#include "runtime/db/sqlite3.h"
#include "runtime/db/transaction.h"

namespace yul::db {

void detail::copy(sqlite3*, sqlite3*) { unbuilt("yul::db::detail::copy"); }
// Empty, with no call of unbuilt(): a noexcept function can't let an exception out, and no
// connection is opened here that would have to be closed.
void detail::close(sqlite3*) noexcept {}

sqlite_error::sqlite_error(sqlite3*) { unbuilt("yul::db::sqlite_error"); }
db_error::db_error() : std::runtime_error("yul::db::db_error") {}
// The class name goes in front of the text: "disk full" gives "yul::db::db_error: disk full". Code
// that compares what() depends on this form.
db_error::db_error(const std::string& text) : std::runtime_error("yul::db::db_error: " + text) {}
// Passes the code on to sqlite_error; the other db_error constructors leave that base to its
// default.
db_error::db_error(const std::string& text, int code)
    : sqlite_error(code), std::runtime_error("yul::db::db_error: " + text) {}
// The connection isn't asked for anything, so its own error message doesn't show in the exception.
db_error::db_error(sqlite3*, const std::string& text)
    : std::runtime_error("yul::db::db_error: " + text) {}
// In file(std::move(file)) the outer name is the member and the inner one the parameter.
db_critical_error::db_critical_error(sqlite3*, const std::string& text, std::filesystem::path file)
    : std::runtime_error("yul::db::db_critical_error: " + text), file(std::move(file)) {}
// Keeps the cause's code and nests its text, prefix included: "yul::db::db_critical_error:
// yul::db::db_error: disk full".
db_critical_error::db_critical_error(const db_error& cause, std::filesystem::path file)
    : sqlite_error(cause.code),
      std::runtime_error(std::string("yul::db::db_critical_error: ") + cause.what()),
      file(std::move(file)) {}
// Removes nothing from the disk.
void db_critical_error::deleteFiles() const noexcept {}
db_name_error::db_name_error(const std::string& text)
    : std::runtime_error("yul::db::db_name_error: " + text) {}
db_null_error::db_null_error(const std::string& text)
    : std::runtime_error("yul::db::db_null_error: " + text) {}
db_value_error::db_value_error(const std::string& text)
    : std::runtime_error("yul::db::db_value_error: " + text) {}
bool isCritical(int) { unbuilt("yul::db::isCritical"); }
bool isTransient(int) { unbuilt("yul::db::isTransient"); }
void throwError(int, sqlite3*, const std::filesystem::path&, const std::string&) {
  unbuilt("yul::db::throwError");
}

// Makes no sqlite3_shutdown call; shutdown_ is null anyway, as the constructor below doesn't set
// it.
Sqlite3::Shutdown::~Shutdown() {}
Sqlite3::Sqlite3(const Settings&) { unbuilt("yul::db::Sqlite3"); }
Sqlite3::~Sqlite3() {}
void Sqlite3::setSoftHeapLimit(std::int64_t) { unbuilt("yul::db::Sqlite3::setSoftHeapLimit"); }
std::int64_t Sqlite3::softHeapLimit() const { unbuilt("yul::db::Sqlite3::softHeapLimit"); }
void Sqlite3::yul_sqlite_log(void*, int, const char*) {}
// Writes nothing, so a log line that starts with such an object begins with the text after it. The
// same holds for the other stream operators here.
std::ostream& operator<<(std::ostream& out, const Sqlite3&) { return out; }
std::ostream& operator<<(std::ostream& out, const Function&) { return out; }

// A reference member has to be bound before the body runs, even though the body ends in unbuilt().
Statement::Statement(Database& database, const char*) : database_(database) {
  unbuilt("yul::db::Statement");
}
Statement::~Statement() {}
int Statement::parameterIndex(const char*) const { unbuilt("yul::db::Statement::parameterIndex"); }
const char* Statement::sql() const { unbuilt("yul::db::Statement::sql"); }
std::ostream& operator<<(std::ostream& out, const Statement&) { return out; }
std::string escapeLike(std::string_view) { unbuilt("yul::db::escapeLike"); }

Executor::Executor(Statement& statement) : statement_(statement), database_(statement.database_) {
  unbuilt("yul::db::Executor");
}
Executor::~Executor() {}
Executor& Executor::bindNull(const char*) { unbuilt("yul::db::Executor::bindNull"); }
Executor& Executor::bindText(const char*, std::string_view, bool) {
  unbuilt("yul::db::Executor::bindText");
}
Executor& Executor::bindBlob(const char*, std::string_view, bool) {
  unbuilt("yul::db::Executor::bindBlob");
}
void Executor::run() { unbuilt("yul::db::Executor::run"); }
bool Executor::nextRow() { unbuilt("yul::db::Executor::nextRow"); }
void Executor::expectRow() { unbuilt("yul::db::Executor::expectRow"); }
void Executor::expectDone() { unbuilt("yul::db::Executor::expectDone"); }
void Executor::expectChanges(unsigned) { unbuilt("yul::db::Executor::expectChanges"); }
std::int64_t Executor::changes() const { unbuilt("yul::db::Executor::changes"); }
Executor& Executor::operator>>(float&) { unbuilt("yul::db::Executor::operator>>"); }
Executor& Executor::operator>>(double&) { unbuilt("yul::db::Executor::operator>>"); }
Executor& Executor::operator>>(std::string&) { unbuilt("yul::db::Executor::operator>>"); }
Executor& Executor::operator>>(std::optional<std::string>&) {
  unbuilt("yul::db::Executor::operator>>");
}
Executor& Executor::operator>>(yul::pin::Pin&) { unbuilt("yul::db::Executor::operator>>"); }
Executor& Executor::operator>>(std::optional<yul::pin::Pin>&) {
  unbuilt("yul::db::Executor::operator>>");
}
Executor& Executor::operator>>(Blob<std::string>) { unbuilt("yul::db::Executor::operator>>"); }
Executor& Executor::operator>>(Blob<std::optional<std::string>>) {
  unbuilt("yul::db::Executor::operator>>");
}
std::string Executor::getString() { unbuilt("yul::db::Executor::getString"); }
// Reported as bind, without the prv_ name; the three numeric kinds share that one label.
Executor& Executor::prv_bindInt(const char*, std::int32_t, const char*) {
  unbuilt("yul::db::Executor::bind");
}
Executor& Executor::prv_bindInt64(const char*, std::int64_t, const char*) {
  unbuilt("yul::db::Executor::bind");
}
Executor& Executor::prv_bindDouble(const char*, double) { unbuilt("yul::db::Executor::bind"); }
// Reports as operator>>, like the extraction operators above, so the message doesn't tell which of
// them was called.
bool Executor::prv_skipNull() { unbuilt("yul::db::Executor::operator>>"); }
std::int32_t Executor::prv_int() { unbuilt("yul::db::Executor::operator>>"); }
std::int32_t Executor::prv_int(std::int32_t, std::int32_t) {
  unbuilt("yul::db::Executor::operator>>");
}
std::int64_t Executor::prv_int64() { unbuilt("yul::db::Executor::operator>>"); }
std::ostream& operator<<(std::ostream& out, const Executor&) { return out; }

// A plain 0 will do for exceptions_: no rollback follows here that would compare it.
Transaction::Transaction(Database& database, bool joinExisting)
    : database_(database), joined_(joinExisting), exceptions_(0) {
  unbuilt("yul::db::Transaction");
}
// Keeps noexcept(false), since a definition must have the exception specification of its
// declaration.
Transaction::~Transaction() noexcept(false) {}
void Transaction::commit() {
  // The one place in this file that reads these fields. No transaction object gets here, as the
  // constructor ends in unbuilt().
  if (joined_ || committed_ || exceptions_ || database_.inTransaction()) return;
  unbuilt("yul::db::Transaction::commit");
}
std::ostream& operator<<(std::ostream& out, const Transaction&) { return out; }

std::string schemaHash(Scripts) { unbuilt("yul::db::schemaHash"); }
// Binds library_ and ignores the path, the scripts and the settings; no file is opened or created.
Database::Database(const Sqlite3& library, const std::filesystem::path&, Scripts, Settings)
    : library_(library) {
  unbuilt("yul::db::Database");
}
Database::Database(const Sqlite3& library, const std::filesystem::path&, const Settings&)
    : library_(library) {
  unbuilt("yul::db::Database");
}
Database::~Database() {}
const char* Database::errorMessage() const { unbuilt("yul::db::Database::errorMessage"); }
std::int64_t Database::lastInsertRowid() const { unbuilt("yul::db::Database::lastInsertRowid"); }
std::int64_t Database::userVersion() { unbuilt("yul::db::Database::userVersion"); }
void Database::analyze() { unbuilt("yul::db::Database::analyze"); }
bool Database::inTransaction() const { unbuilt("yul::db::Database::inTransaction"); }
void Database::onTransactionComplete(std::function<void(bool)>) {
  unbuilt("yul::db::Database::onTransactionComplete");
}
void Database::registerFunction(const Function&) { unbuilt("yul::db::Database::registerFunction"); }
void Database::deregisterFunction(const Function&) {
  unbuilt("yul::db::Database::deregisterFunction");
}
void Database::markForDeletion(bool) { unbuilt("yul::db::Database::markForDeletion"); }
std::ostream& operator<<(std::ostream& out, const Database&) { return out; }

}  // namespace yul::db
