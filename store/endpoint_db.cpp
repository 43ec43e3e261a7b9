#include "store/endpoint_db.h"

#include "runtime/db/errors.h"
#include "runtime/db/executor.h"
#include "runtime/db/schema.h"
#include "runtime/db/transaction.h"
#include "runtime/log/log.h"
#include "runtime/text/hex.h"
#include "security/kp_crypto.h"

namespace kmx::db {

namespace {

std::string stored(yul::db::Database& database) {
  try {
    yul::db::Statement statement(database, "select Value from EndpointId");
    yul::db::Executor row(statement);
    if (row.nextRow()) return row.getString();
  } catch (const yul::db::db_error& e) {
    YUL_LOG(2) << "kmx::db::EndpointDb: Can't read the endpoint id: " << e.what();
  }
  return "";
}

}  // namespace

yul::db::Scripts EndpointDb::scripts() {
  static const yul::db::Schema scripts({"create table EndpointId (Value text not null);\n"});
  return scripts;
}

std::string EndpointDb::read(const yul::db::Sqlite3& library, const yul::crypto::KpCrypto& crypto,
                             const std::filesystem::path& file,
                             yul::db::Database::Settings settings) {
  yul::db::Database database(library, file, scripts(), std::move(settings));
  if (auto id = stored(database); !id.empty()) return id;

  std::string bytes, id;
  crypto.randomBytes(16, bytes);
  yul::string::hex::encode(id, bytes);
  yul::db::Transaction transaction(database);
  yul::db::Statement clear(database, "delete from EndpointId");
  yul::db::Executor(clear).run();
  yul::db::Statement insert(database, "insert into EndpointId (Value) values (@id)");
  yul::db::Executor(insert).bind("@id", id).run();
  transaction.commit();
  return id;
}

}  // namespace kmx::db
