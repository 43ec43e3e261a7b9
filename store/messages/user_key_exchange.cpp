/*
 * Removes all key exchanges of one user: it reads the rows, deletes the keys of each exchange from
 * the key store, then deletes the rows and hands the caller what went. The rows must be read
 * first, since the names of the keys are built from their ids.
 */
#include "store/messages/user_key_exchange.h"

#include "runtime/log/log.h"
#include "security/crypto_error.h"
#include "security/key_store/key_store_manager.h"
#include "store/query.h"

namespace kmx::data {

using db::Query;

void UserKeyExchange::removeForUser(MasterDb& db, const User& user, std::vector<Removed>& removed) {
  std::ostringstream text;
  text << ": Failed to remove all records for " << user << ": ";
  succeeds("kmx::data::UserKeyExchange", text.str(), [&] {
    yul::db::Transaction transaction(db.database(), true);
    std::vector<Removed> found;
    {
      Query rows(db,
                 "select UserKeyExchangeId, ExternalId, State from UserKeyExchanges"
                 " where UserId = @id");
      rows.bind("@id", user.id);
      while (rows.next()) {
        auto& exchange = found.emplace_back(Removed{0, "", State::Initiated, User(db, user.id)});
        rows >> exchange.id >> yul::db::blob(exchange.externalId) >> exchange.state;
      }
    }
    for (const auto& exchange : found) {
      for (const char* kind : {"public", "private", "remote", "signing", "encryption", "shared"}) {
        // For exchange 7 the first name is "kmx::data::UserKeyExchange::public::7".
        const auto name =
            "kmx::data::UserKeyExchange::" + std::string(kind) + "::" + std::to_string(exchange.id);
        // Caught for each key, so that one which can't be deleted stops neither the others nor the
        // removal of the rows.
        try {
          db.keyStore().remove(name);
        } catch (const yul::crypto::crypto_error& e) {
          YUL_LOG(3) << "kmx::data::UserKeyExchange: Failed to delete key " << name << ": "
                     << e.what() << "; key will remain in keystore";
        }
      }
    }
    Query(db, "delete from UserKeyExchanges where UserId = @id").bind("@id", user.id).run();
    transaction.commit();
    // Reached only after the commit, so a failure adds nothing to the caller's list.
    for (auto& exchange : found) removed.push_back(std::move(exchange));
  });
}

}  // namespace kmx::data
