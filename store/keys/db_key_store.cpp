/*
 * Keeps named keys as rows of one table, a single value per name. Every operation runs inside
 * translate, so a database error reaches the caller as crypto_error with the same text.
 */
#include "store/keys/db_key_store.h"

#include "runtime/db/errors.h"
#include "security/crypto_error.h"
#include "store/query.h"

namespace kmx::crypto {

using yul::crypto::crypto_error;

namespace {

// Callers of a key store know its own errors only.
template <class Work>
void translate(Work work) {
  // Other exceptions pass unchanged, among them the crypto_error that load throws for a missing
  // key.
  try {
    work();
  } catch (const yul::db::db_error& e) {
    throw crypto_error(e.what());
  }
}

}  // namespace

void DbKeyStore::generateKeyPairs() {
  translate([&] {
    // Halves of an old and a new pair would be of no use to anybody.
    db::Transaction transaction(db_);
    KeyStore::generateKeyPairs();
    transaction.commit();
  });
}

void DbKeyStore::store(const std::string& name, std::string_view value) {
  translate([&] {
    db::Query(db_, "insert or replace into DbKeyStore (Name, Value) values (@name, @value)")
        .bind("@name", name)
        .bind("@value", db::Bytes{value})
        .run();
  });
}

void DbKeyStore::load(const std::string& name, std::string& value) {
  translate([&] {
    db::Query rows(db_, "select Value from DbKeyStore where Name = @name");
    // The value is written only when a row was found; a missing key leaves it as it was.
    if (!rows.bind("@name", name).next()) {
      throw crypto_error("No key with name=" + name + " exists", keyNotFoundCode());
    }
    rows >> yul::db::blob(value);
  });
}

void DbKeyStore::remove(const std::string& name) {
  translate([&] {
    // Deleting a name that has no row is no error.
    db::Query(db_, "delete from DbKeyStore where Name = @name").bind("@name", name).run();
  });
}

void DbKeyStore::removeAll() {
  translate([&] { db::Query(db_, "delete from DbKeyStore").run(); });
}

void DbKeyStore::change(const Changes& changes) {
  translate([&] {
    db::Transaction transaction(db_);
    // An entry without a value removes its key. An error in any entry skips the commit, so the
    // changes apply together or not at all.
    for (const auto& [name, value] : changes) value ? store(name, *value) : remove(name);
    transaction.commit();
  });
}

}  // namespace kmx::crypto
