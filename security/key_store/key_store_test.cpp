/*
 * Runs the key store on databases made for each test. Two users with a store each swap public
 * keys, then sign, agree on secrets and encrypt for one another, passing values only as strings.
 * The other tests follow named keys through a reopened database and through transactions that
 * commit or roll back.
 */
#include <gmock/gmock.h>

#include "runtime/db/transaction.h"
#include "security/crypto_error.h"
#include "security/key_store/key_store_manager.h"
#include "testing/master_db.h"

namespace {

using namespace testing;
using testing_support::TestDb;
using yul::crypto::crypto_error;
using yul::crypto::KeyStore;

// Gives "none" for a missing key, so that an expectation can compare one string. Another
// crypto_error ends in "none" too, but then the checks of code and message fail the test.
std::string load(KeyStore& keys, const std::string& name) {
  std::string value;
  try {
    keys.load(name, value);
    return value;
  } catch (const crypto_error& e) {
    EXPECT_EQ(e.code(), keys.keyNotFoundCode());
    EXPECT_THAT(e.what(), HasSubstr("No key with name=" + name + " exists"));
    return "none";
  }
}

struct User {
  TestDb db;
  // Bound through db, so db has to stay declared before it: members are initialised in the order
  // of their declaration.
  KeyStore& keys = db->keyStore();

  User() { keys.generateKeyPairs(); }

  // Keeps the public keys of somebody else as "signer" and "peer".
  void meet(User& other) {
    std::string key;
    other.keys.signingPublicKey(key);
    // A compressed point on a 521-bit curve: one leading byte and 66 for the x-coordinate, as 521
    // bits round up to 66 bytes.
    EXPECT_EQ(key.size(), 67);
    keys.store("signer", key);
    other.keys.encryptionPublicKey(key);
    keys.store("peer", key);
  }
};

TEST(KeyStore, ServesTwoUsers) {
  User ann, bob;
  ann.meet(bob);
  bob.meet(ann);

  std::string s, r, s2, r2;
  ann.keys.sign("prefix", "data", s, r);
  ann.keys.sign("prefix", "data", s2, r2);
  // Equal input gives another r each time, so signatures can't be compared with each other, only
  // verified.
  EXPECT_NE(r, r2);
  EXPECT_EQ(s.size(), 66);
  EXPECT_EQ(r.size(), 66);
  EXPECT_TRUE(bob.keys.verify(s, r, "prefix", "data", "signer"));
  EXPECT_TRUE(bob.keys.verify(s2, r2, "prefix", "data", "signer"));
  // Joined, both pairs read "prefixdata". They differ only by the length that is hashed between
  // the parts, here 3 instead of 4.
  EXPECT_FALSE(bob.keys.verify(s, r, "prefixd", "ata", "signer"));
  EXPECT_FALSE(bob.keys.verify(r, s, "prefix", "data", "signer"));
  EXPECT_FALSE(bob.keys.verify(s, r, "prefix", "data", "peer"));
  // A short s counts as a wrong signature, while an empty one or one of zeros throws; callers meet
  // both outcomes.
  EXPECT_FALSE(bob.keys.verify(s.substr(0, 65), r, "prefix", "data", "signer"));
  EXPECT_THROW(bob.keys.verify("", r, "prefix", "data", "signer"), crypto_error);
  EXPECT_THROW(bob.keys.verify(std::string(66, '\0'), r, "prefix", "data", "signer"), crypto_error);

  // SHA-512 of the prefix, the data's length in four bytes, and the data.
  std::string digest;
  // 6 + 4 + 4 = 14 bytes. The length is given because the first zero byte would otherwise end the
  // literal.
  testing_support::crypto().sha512(std::string_view("prefix\0\0\0\4data", 14), digest);
  EXPECT_TRUE(bob.keys.verifyDigest("signer", digest, s, r));

  std::string annSecret, bobSecret;
  ann.keys.sharedSecret("peer", annSecret);
  bob.keys.sharedSecret("peer", bobSecret);
  EXPECT_EQ(annSecret, bobSecret);
  EXPECT_EQ(annSecret.size(), 66);

  ann.keys.generateSpekeKeyPair("public", "private", "password");
  bob.keys.generateSpekeKeyPair("public", "private", "password");
  // Each store already has its own "public", so the other side's half needs another name.
  ann.keys.store("theirs", load(bob.keys, "public"));
  bob.keys.store("theirs", load(ann.keys, "public"));
  ann.keys.sharedSecretOf("theirs", "private", annSecret);
  bob.keys.sharedSecretOf("theirs", "private", bobSecret);
  EXPECT_EQ(annSecret, bobSecret);

  ann.keys.store("secret", annSecret);
  bob.keys.store("secret", bobSecret);
  // Both strings start with 7 characters to show the difference: encryption appends 4 bytes and
  // gives 11, decryption replaces what was there.
  std::string sealed = "before ", opened = "before ";
  ann.keys.encryptWithSecret("text", "extra", "iv", "info", "secret", sealed);
  EXPECT_EQ(sealed.size(), 11);
  bob.keys.decryptWithSecret(sealed.substr(7), "extra", "iv", "info", "secret", opened);
  EXPECT_EQ(opened, "text");
  // Other extra data shows only in the text that comes out; the call itself doesn't throw.
  bob.keys.decryptWithSecret(sealed.substr(7), "other", "iv", "info", "secret", opened);
  EXPECT_NE(opened, "text");
}

TEST(KeyStore, KeepsKeysInTheDatabase) {
  TestDb db;
  KeyStore* keys = &db->keyStore();
  keys->generateSymmetricKey("symmetric");
  EXPECT_EQ(load(*keys, "symmetric").size(), 32);
  keys->store("name", "first");
  // Replaces "first", and begins with a zero byte to show that values are kept by length.
  keys->store("name", std::string_view("\0second", 7));
  keys->store("empty", {});
  keys->generateKeyPairs();
  std::string before, after;
  keys->signingPublicKey(before);

  db.reopen();
  // The pointer from before the reopening isn't used again; the store is fetched anew.
  keys = &db->keyStore();
  EXPECT_EQ(load(*keys, "name"), std::string_view("\0second", 7));
  EXPECT_EQ(load(*keys, "empty"), "");
  keys->signingPublicKey(after);
  EXPECT_EQ(before, after);
  keys->remove("name");
  // Removing a key that is already gone is no error.
  keys->remove("name");
  EXPECT_EQ(load(*keys, "name"), "none");

  keys->removeAll();
  try {
    keys->signingPublicKey(after);
    FAIL();
  } catch (const crypto_error& e) {
    EXPECT_EQ(e.code(), -1);
    EXPECT_THAT(e.what(), HasSubstr("No key with name=kmx_signing_key_pair_public exists"));
  }

  // Without its table the store can't write, and that failure too must arrive as a crypto_error.
  db.run("drop table DbKeyStore");
  EXPECT_THAT([&] { keys->store("name", "value"); },
              Throws<crypto_error>(Property(&crypto_error::code, crypto_error::ownCode)));
}

TEST(KeyStoreManager, FollowsTheTransaction) {
  const auto store = [](KeyStore& keys) { keys.store("key", "new"); };
  const auto generate = [](KeyStore& keys) { keys.generateSymmetricKey("key"); };
  const auto remove = [](KeyStore& keys) { keys.remove("key"); };
  // A stored value is seen at once, but a removal takes effect only with the commit: in "removed",
  // the key still loads as "old" inside the transaction and is "none" after it.
  const struct {
    const char* what;
    const char* before;
    std::vector<void (*)(KeyStore&)> steps;
    std::string inside, committed, rolledBack;
  } cases[] = {
      {"new", nullptr, {store, store}, "new", "new", "none"},
      {"replaced", "old", {store}, "new", "new", "old"},
      {"removed", "old", {remove}, "old", "none", "old"},
      {"removed, then stored", "old", {remove, store}, "new", "new", "old"},
      {"stored, then removed", nullptr, {store, remove}, "new", "none", "none"},
      {"removed twice, then stored", "old", {remove, remove, store}, "new", "new", "old"},
      {"stored, removed, stored", nullptr, {store, remove, store}, "new", "new", "none"},
      {"generated, removed, stored", nullptr, {generate, remove, store}, "new", "new", "none"},
  };
  TestDb db;
  KeyStore& keys = db->keyStore();
  for (const auto& test : cases) {
    for (const bool commit : {true, false}) {
      SCOPED_TRACE(test.what + std::string(commit ? ", committed" : ", rolled back"));
      // Clears what the previous round left, outside any transaction; a case without a value
      // before starts with no key.
      keys.remove("key");
      if (test.before) keys.store("key", test.before);
      {
        // Leaving the block without a commit rolls back, so the outcome is read only after it.
        yul::db::Transaction transaction(db->database());
        for (const auto step : test.steps) step(keys);
        EXPECT_EQ(load(keys, "key"), test.inside);
        if (commit) transaction.commit();
      }
      EXPECT_EQ(load(keys, "key"), commit ? test.committed : test.rolledBack);
    }
  }
}

TEST(KeyStoreManager, RefusesInATransactionWhatConcernsAllKeys) {
  TestDb db;
  KeyStore& keys = db->keyStore();
  keys.generateKeyPairs();
  std::string before, after;
  keys.signingPublicKey(before);
  {
    yul::db::Transaction transaction(db->database());
    EXPECT_THROW(keys.generateKeyPairs(), crypto_error);
    EXPECT_THROW(keys.removeAll(), crypto_error);
    // The refused calls leave the transaction usable: it still commits, and the key pair is the
    // old one.
    transaction.commit();
  }
  keys.signingPublicKey(after);
  EXPECT_EQ(before, after);
}

}  // namespace
