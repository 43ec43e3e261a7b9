/*
 * Couples a database transaction with the messages about it: one commit call completes both.
 */
#include "ui_service/sending/transaction.h"

#include "runtime/unbuilt.h"
#include "store/master_db.h"

namespace kmx::kmxds {

Transaction::Transaction(MessageSender&) { yul::unbuilt("kmx::kmxds::Transaction"); }

Transaction::~Transaction() = default;

void Transaction::commit() { yul::unbuilt("kmx::kmxds::Transaction::commit"); }

}  // namespace kmx::kmxds

namespace kmx::core {

UiTransaction::UiTransaction(db::MasterDb& db, kmxds::MessageSender& sender)
    : database_(db.database(), true), messages_(sender) {}

void UiTransaction::commit() {
  // The database goes first: if its commit throws, the messages aren't committed either.
  database_.commit();
  messages_.commit();
}

}  // namespace kmx::core
