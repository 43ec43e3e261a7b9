/*
 * Exercises the key exchange against a real database: exchanges are started or answered through
 * two fixture helpers, moved on, then read back by id, so that the returned object and the stored
 * row are held to the same values. What happens to other exchanges comes back through lists that
 * the helpers share within a test. The tests cover how one exchange displaces another, the table
 * of state changes, the merging of key material, and searching and removal.
 */
#include "store/keys/user_key_exchange.h"

#include <gmock/gmock.h>

#include "runtime/db/transaction.h"
#include "runtime/json/reader.h"
#include "security/crypto_error.h"
#include "security/key_store/key_store_manager.h"
#include "testing/master_db.h"

namespace kmx::data {
namespace {

using testing::ElementsAre;
using testing::IsEmpty;
using yul::db::db_error;
using State = UserKeyExchange::State;

// Googletest builds a new fixture for each test, so each starts with these two users, no exchange
// and empty lists.
class KeyExchanges : public testing::Test {
 protected:
  // User 1 has a PIN that sorts below the own PIN in Profile, and user 2 has none. Tests of who
  // wins between two exchanges rest on that order, 2a000001 before 2b000002.
  KeyExchanges() {
    db.run(
        "insert into Users (UserId, Pin) values (1, '2a000001'), (2, null);"
        "update Profile set Pin = '2b000002'");
  }
  // Starts an exchange with user 1, passing 5 as the number of attempts. An exchange that isn't
  // automatic gets these 5; an automatic one ends up with 1.
  UserKeyExchange start(const std::string& externalId, bool isAuto = false) {
    return UserKeyExchange::addOutbound(db, User(db, 1), externalId, "secret", "address", 5, isAuto,
                                        updates, superseded);
  }
  // Takes in an exchange that the peer began. It throws superior_exists when an own exchange has
  // precedence, and db_error for a user without a PIN.
  UserKeyExchange answer(const std::string& externalId, std::int64_t userId = 1) {
    return UserKeyExchange::addInbound(db, User(db, userId), externalId, "address", 5,
                                       yul::yul_im::ProtectionVersion::Version1, "prefix", true,
                                       updates);
  }
  // The key store reports a key it can't load by throwing, so the exception becomes the answer
  // false; the value itself is of no interest.
  bool hasKey(const std::string& name) {
    std::string value;
    try {
      db->keyStore().load(name, value);
      return true;
    } catch (const yul::crypto::crypto_error&) {
      return false;
    }
  }

  testing_support::TestDb db;
  // Calls append to this list and don't clear it. A test that wants to see the effect of one call
  // must clear it first or count from the earlier size.
  std::vector<UserKeyExchange::Update> updates;
  // External ids of the own exchanges that a newer one has displaced.
  std::vector<std::string> superseded;
};

// Starting an exchange cancels the active one with the same user, marks it obsolete and reports it
// in both lists. A start that fails must leave the running exchange and the lists as they were.
TEST_F(KeyExchanges, ANewOneRetiresTheOthers) {
  // The length is given because a string made from the literal alone would end at the leading zero
  // byte. Zero, a byte that isn't valid UTF-8 and a quote show that an external id is kept as
  // bytes and not pasted into SQL.
  const std::string bytes("\x00\xff'", 3);
  const auto first = start(bytes);
  EXPECT_EQ(first.attemptsRemaining, 5);
  EXPECT_EQ(first.expectedMessage, 61);
  EXPECT_THAT(updates, IsEmpty());
  EXPECT_TRUE(UserKeyExchange::hasActiveOutbound(db, User(db, 1)));
  EXPECT_EQ(UserKeyExchange::loadByExternalId(db, User(db, 1), bytes).id, first.id);

  const auto second = start("second", true);
  // An automatic exchange has one attempt, although start passes 5.
  EXPECT_EQ(second.attemptsMax, 1);
  EXPECT_THAT(superseded, ElementsAre(bytes));
  // An assertion that ends the test, since the next lines index the list.
  ASSERT_EQ(updates.size(), 1u);
  EXPECT_EQ(updates[0].id, first.id);
  EXPECT_EQ(updates[0].state, State::FailedCancelledLocal);
  EXPECT_EQ(updates[0].isObsolete, true);
  // The retired row stays in the table, but waits for no message any more.
  const auto retired = UserKeyExchange::loadById(db, first.id);
  EXPECT_TRUE(retired.isObsolete);
  EXPECT_EQ(retired.expectedMessage, std::nullopt);

  EXPECT_THROW(start("second"), db_error);  // a name that is taken, and nothing has changed
  // The unique index on user and external id allows one row named second for user 1. Had the
  // failed start kept its cancelling of other exchanges, this one would no longer be Initiated.
  EXPECT_EQ(UserKeyExchange::loadById(db, second.id).state, State::Initiated);
  EXPECT_EQ(updates.size(), 1u);
}

// When both sides start at once, the exchange from the side with the lower PIN stands. First
// 2a000001 calls 2b000002, so theirs wins and mine is cancelled. Then the own PIN becomes
// 29000000, below 2a000001, and the peer's exchange is refused.
TEST_F(KeyExchanges, OfTwoAtOnceThatOfTheLowerPinStands) {
  const auto mine = start("mine");
  const auto theirs = answer("theirs");  // from 2a000001 to 2b000002
  EXPECT_EQ(theirs.crypto.prefix, "prefix");
  // The answering side waits for message 62, where the starting side waits for 61.
  EXPECT_EQ(theirs.expectedMessage, 62);
  EXPECT_EQ(UserKeyExchange::loadById(db, mine.id).state, State::FailedCancelledLocal);

  // Profile has a single row, so no condition is needed. The order of the two PINs is now
  // reversed.
  db.run("update Profile set Pin = '29000000'");
  const auto stands = start("again");
  // Drops whatever starting the last exchange reported, so that the check for an empty list below
  // speaks of the refused one alone.
  updates.clear();
  try {
    // A try block and not EXPECT_THROW, because the exception must also name the exchange that
    // stands.
    answer("late");
    ADD_FAILURE() << "accepted";
  } catch (const UserKeyExchange::superior_exists& e) {
    EXPECT_EQ(e.id, stands.id);
    EXPECT_STREQ(e.what(), "kmx::data::UserKeyExchange::superior_exists");
  }
  EXPECT_THAT(updates, IsEmpty());
  EXPECT_EQ(UserKeyExchange::loadById(db, stands.id).state, State::Initiated);
  // User 2 has a null PIN, so there is nothing to compare.
  EXPECT_THROW(answer("x", 2), db_error);  // without a PIN

  // One that asks nobody has been lost by now, whichever way the clock was set.
  for (const auto* age : {"700", "-700"}) {
    start("automatic", true);
    // The space after the minus sign matters: with -700 the text reads "- -700", whereas two minus
    // signs in a row would begin an SQL comment. The first round puts the timestamp 700 into the
    // past, the second 700 into the future.
    db.run("update UserKeyExchanges set Timestamp = Timestamp - " + std::string(age));
    EXPECT_FALSE(UserKeyExchange::hasActiveOutbound(db, User(db, 1)));
    // The own PIN is still the lower one, so this would throw superior_exists if the automatic
    // exchange still counted as active.
    answer("next");
    // Frees the external ids automatic and next for the second round, as they are unique for a
    // user.
    db.run("delete from UserKeyExchanges");
  }
}

// Runs one step from a given state and number of attempts and compares the outcome. Entering a
// password in Authenticate uses up an attempt: 1 becomes 0 and the state Progressing. A mismatch
// in Progressing takes none, and goes back to Authenticate if 1 is left or fails if 0 is. In
// Initiated the mismatch itself counts: 2 becomes 1, but at 1 the exchange fails.
TEST_F(KeyExchanges, GoTheirWay) {
  // The trace shows a step as its number: 0, 1 or 2 in this order.
  enum Step { Password, Mismatch, TimeOut };
  const struct {
    State::type from;
    int attempts;
    Step step;
    State::type to;
    int attemptsLeft;
    // What the step returns. In the rows with false, neither the state nor the number of attempts
    // changes.
    bool result;
  } cases[] = {
      {State::Authenticate, 1, Password, State::Progressing, 0, true},
      {State::Authenticate, 0, Password, State::FailedAuthError, 0, true},
      {State::Initiated, 1, Password, State::Initiated, 1, false},
      {State::Initiated, 2, Mismatch, State::Initiated, 1, true},
      {State::Initiated, 1, Mismatch, State::FailedAuthError, 1, true},
      {State::Progressing, 1, Mismatch, State::Authenticate, 1, true},
      {State::Progressing, 0, Mismatch, State::FailedAuthError, 0, true},
      {State::Authenticate, 3, Mismatch, State::FailedCancelledLocal, 3, true},
      {State::Success, 3, Mismatch, State::FailedCancelledLocal, 3, true},
      {State::FailedTimedOut, 3, Mismatch, State::FailedTimedOut, 3, false},
      {State::Success, 3, TimeOut, State::FailedTimedOut, 3, true},
      {State::FailedAuthError, 3, TimeOut, State::FailedAuthError, 3, false},
  };
  const auto id = start("x").id;
  for (const auto& [from, attempts, step, to, attemptsLeft, result] : cases) {
    SCOPED_TRACE(std::string(nameOf(from)) + " step " + std::to_string(step));
    // There is one exchange in the table, so the update needs no condition. ExpectedMessage is set
    // anew for each case, because an earlier case may have cleared it.
    db.run("update UserKeyExchanges set ExpectedMessage = 63, State = " + std::to_string(from) +
           ", AttemptsRemaining = " + std::to_string(attempts));
    // Loaded again after the direct update, as an object read before would still hold the previous
    // case's values.
    auto exchange = UserKeyExchange::loadById(db, id);
    EXPECT_EQ(step == Password   ? exchange.authenticationFailed("typed")
              : step == Mismatch ? exchange.authenticationInvalid()
                                 : exchange.fail(State::FailedTimedOut),
              result);
    // The step must change the object and its row alike, so both go through the same checks.
    for (const auto& each : {exchange, UserKeyExchange::loadById(db, id)}) {
      EXPECT_EQ(each.state, to);
      EXPECT_EQ(each.attemptsRemaining, attemptsLeft);
      // The expected message is cleared when a step took effect and ended in a finished state. A
      // refused step keeps it, even if the state is a finished one: timing out FailedAuthError
      // returns false and leaves 63 in place.
      EXPECT_EQ(each.expectedMessage.has_value(), !result || !UserKeyExchange::isFinishedState(to));
    }
  }
  // Success is no failure, and fail refuses it with an exception. The row is in FailedAuthError
  // here, where failing with a failure state would merely return false.
  EXPECT_THROW(UserKeyExchange::loadById(db, id).fail(State::Success), db_error);
}

// Each update adds to the key material: fields that a call doesn't name keep what an earlier call
// stored.
TEST_F(KeyExchanges, KeepWhatEachStepAdds) {
  auto exchange = start("x");
  // Two bytes, zero and k, again with a length so that the zero byte survives.
  exchange.updateCrypto({.crypto = {.encKey = std::string("\0k", 2)}});
  // The typed empty optional is a value of its own and clears the expected message. encKey isn't
  // named, and keeps its bytes from the call before.
  exchange.updateCrypto({.version = yul::yul_im::ProtectionVersion::Version1,
                         .expectedMessage = std::optional<std::int32_t>(),
                         .crypto = {.nonce = "n"}});
  for (const auto& each : {exchange, UserKeyExchange::loadById(db, exchange.id)}) {
    EXPECT_EQ(each.version, yul::yul_im::ProtectionVersion::Version1);
    EXPECT_EQ(each.expectedMessage, std::nullopt);
    EXPECT_EQ(each.crypto.encKey, std::string("\0k", 2));
    EXPECT_EQ(each.crypto.nonce, "n");
    EXPECT_EQ(each.crypto.prefix, std::nullopt);
  }
}

// Finds exchanges by JSON criteria, cancels them and removes them, and checks that the shared key
// goes with its exchange but stays when the removal is rolled back.
TEST_F(KeyExchanges, AreFoundAndRemovedWithTheirKeys) {
  auto exchange = start("x");
  db->keyStore().store(exchange.sharedKeyName(), "key");
  // Gives the number of exchanges found, or -1 when the criteria are refused, so that no match and
  // bad criteria can be told apart.
  const auto matching = [&](const char* criteria) {
    const JsonReader json(criteria);
    std::vector<UserKeyExchange> found;
    // The cast keeps the result signed; otherwise -1 would turn into the largest unsigned value.
    return UserKeyExchange::loadMatching({.db = db, .criteria = &json}, found)
               ? static_cast<int>(found.size())
               : -1;
  };
  EXPECT_EQ(matching(R"({"state":"Initiated","userUri":"kmxpim://user/id/1"})"), 1);
  EXPECT_EQ(matching(R"({"state":"Success"})"), 0);
  // An unknown state name is refused, and isn't treated as a state that no exchange has.
  EXPECT_EQ(matching(R"({"state":"Done"})"), -1);

  // With 2 as the third argument the exchange with user 1 isn't touched; the call without it
  // cancels that exchange.
  UserKeyExchange::cancelAllActive(db, updates, 2);
  EXPECT_THAT(updates, IsEmpty());
  UserKeyExchange::cancelAllActive(db, updates);
  EXPECT_EQ(updates.at(0).state, State::FailedCancelledLocal);
  UserKeyExchange::markFinishedObsolete(db, updates);
  // The second entry follows that of the cancelling, since the list is appended to.
  EXPECT_EQ(updates.at(1).isObsolete, true);

  {
    // Ends without a commit, so the removal is undone at the closing brace.
    yul::db::Transaction undone(db->database());
    EXPECT_TRUE(UserKeyExchange::remove(db, exchange.id));
  }
  EXPECT_TRUE(hasKey(exchange.sharedKeyName()));  // the exchange is still there
  std::vector<UserKeyExchange::Removed> removed;
  // User 2 has no exchange, and that of user 1 must not be taken.
  UserKeyExchange::removeForUser(db, User(db, 2), removed);
  EXPECT_TRUE(removed.empty());
  UserKeyExchange::removeForUser(db, User(db, 1), removed);
  ASSERT_EQ(removed.size(), 1u);
  EXPECT_EQ(removed[0].externalId, "x");
  EXPECT_EQ(removed[0].user.id, 1);
  EXPECT_FALSE(hasKey(exchange.sharedKeyName()));
  // Removing an id that is gone returns false and doesn't throw.
  EXPECT_FALSE(UserKeyExchange::remove(db, exchange.id));
}

}  // namespace
}  // namespace kmx::data
