/*
 * Checks what remains after nested, failed and refused transactions, on a database in memory. The
 * fixture's table shows which rows were kept, and outcomes shows what the callbacks were told:
 * true for a commit, false for a rollback.
 */
#include "runtime/db/transaction.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <sqlite3.h>

#include "runtime/db/database.h"
#include "runtime/db/errors.h"
#include "runtime/db/executor.h"
#include "testing/sqlite.h"

namespace yul::db {
namespace {

using testing::ElementsAre;

class TransactionTest : public testing::Test {
 protected:
  TransactionTest() {
    // The deferred reference lets in a row whose parent is missing and fails at the commit
    // instead, which gives the tests a commit that fails on demand.
    run("create table Items (ItemId integer primary key, "
        "ParentId integer references Items deferrable initially deferred)");
  }

  void run(const std::string& sql) { testing_support::run(database, sql); }
  void add(int id) { run("insert into Items values (" + std::to_string(id) + ", null)"); }

  std::vector<int> items() {
    Statement statement(database, "select ItemId from Items order by ItemId");
    Executor executor(statement);
    std::vector<int> items;
    while (executor.nextRow()) executor >> items.emplace_back();
    executor.expectDone();
    return items;
  }

  void watch() {
    database.onTransactionComplete([this](bool committed) {
      outcomes.push_back(committed);
      // Thrown after the outcome is noted: the tests expect the transaction to end as if the
      // callback had returned.
      throw std::runtime_error("a callback's own trouble");
    });
  }

  // Declared before database, so it still exists while the database is destroyed.
  std::vector<bool> outcomes;
  Database database{testing_support::sqlite(),
                    ":memory:", Database::Settings{.onRollbackFailure = [] {
                      fputs("shutting down in order\n", stderr);
                    }}};
};

TEST_F(TransactionTest, KeepsWhatIsCommittedAndNothingElse) {
  {
    Transaction outer(database);
    add(1);
    {
      Transaction inner(database, true);
      add(2);
      // Registered inside the joined scope, yet called when outer commits.
      watch();
    }
    EXPECT_THROW(Transaction(database, false), db_error);
    EXPECT_TRUE(database.inTransaction());
    outer.commit();
    EXPECT_FALSE(database.inTransaction());
    outer.commit();
    EXPECT_THROW(watch(), db_error) << "there is no transaction any more";
  }
  EXPECT_THAT(items(), ElementsAre(1, 2));
  {
    Transaction outer(database, true);
    add(3);
    watch();
    watch();
    Transaction inner(database, true);
    // A joined commit does nothing. outer ends without one, so row 3 goes and both callbacks hear
    // false.
    inner.commit();
  }
  EXPECT_THAT(items(), ElementsAre(1, 2));
  EXPECT_THAT(outcomes, ElementsAre(true, false, false));
}

TEST_F(TransactionTest, RollsBackWhenTheCommitFailsOrSqliteGivesUp) {
  {
    Transaction transaction(database);
    add(1);
    // No item 77 exists, which is noticed at the commit. The transaction stays open then, so
    // outcomes is empty until the destructor rolls back.
    run("insert into Items values (2, 77)");
    watch();
    EXPECT_THROW(transaction.commit(), db_error);
    EXPECT_TRUE(outcomes.empty());
  }
  EXPECT_THAT(outcomes, ElementsAre(false));
  {
    Transaction transaction(database);
    add(1);
    watch();
    EXPECT_THROW(run("insert or rollback into Items values (1, null)"), db_error);
    EXPECT_FALSE(database.inTransaction());
    Statement insert(database, "insert into Items values (2, null)");
    // Without the refusal this row would be stored on its own, outside the transaction that the
    // code still believes in.
    EXPECT_THROW(Executor(insert).run(), db_error);  // as after a call that swallowed the error
    EXPECT_THROW(Transaction(database, true), db_error);
    EXPECT_THROW(transaction.commit(), db_error);
  }
  EXPECT_THAT(outcomes, ElementsAre(false, false));
  EXPECT_THAT(items(), ElementsAre());
}

TEST_F(TransactionTest, EndsTheRunWhenItCantRollBack) {
  const auto refuseRollback = [this] {
    // SQLITE_TRANSACTION covers begin, commit and rollback, so this is installed after the
    // transaction has begun.
    sqlite3_set_authorizer(
        database.connection(),
        [](void*, int action, const char*, const char*, const char*, const char*) {
          return action == SQLITE_TRANSACTION ? SQLITE_DENY : SQLITE_OK;
        },
        nullptr);
  };
  EXPECT_THROW(
      {
        Transaction transaction(database);
        refuseRollback();
      },
      std::runtime_error);
  EXPECT_DEATH(
      {
        sqlite3_set_authorizer(database.connection(), nullptr, nullptr);
        run("rollback");
        try {
          Transaction transaction(database);
          refuseRollback();
          // The exception in flight makes the destructor call onRollbackFailure and then throw,
          // which terminates the child process; the handler below isn't reached.
          throw 1;
        } catch (int) {
        }
      },
      "shutting down in order");
}

}  // namespace
}  // namespace yul::db
