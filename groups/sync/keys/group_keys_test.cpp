/*
 * Tests the group cryptography at two levels. The GroupPrimitives tests check signatures, digests
 * and the password-based key agreement against published vectors or against a second calculation.
 * The GroupKeys tests run the key managers of a small circle of members, and check that keys are
 * handed over, kept apart by group and deleted at the right time.
 */
#include <gmock/gmock.h>

#include "groups/common/errors.h"
#include "groups/sync/keys/primitives.h"
#include "groups/sync/keys/speke_data.h"
#include "testing/groups_circle.h"
#include "testing/hex.h"

using testing_support::Circle;
using testing_support::fromHex;
using yul::crypto::crypto_error;

namespace kgx::crypto {
namespace {

const auto& facade() { return testing_support::crypto(); }

TEST(GroupPrimitives, SignaturesAreRThenS) {
  // RFC 6979, A.2.7.
  const auto key = fromHex(
      "0301894550D0785932E00EAA23B694F213F8C3121F86DC97A04E5A7167DB4E5BCD371123D46E45DB6B5D5370A7F2"
      "0FB633155D38FFA16D2BD761DCAC474B9A2F5023A4");
  const auto r = fromHex(
      "00C328FAFCBD79DD77850370C46325D987CB525569FB63C5D3BC53950E6D4C5F174E25A1EE9017B5D450606ADD15"
      "2B534931D7D4E8455CC91F9B15BF05EC36E377FA");
  const auto s = fromHex(
      "00617CCE7CF5064806C467F678D3B4080D6F1CC50AF26CA209417308281B68AF282623EAA63E5B5C0723D8B8C37F"
      "F0777B1A20F8CCB1DCCC43997F1EE0E44DA4A67A");
  EXPECT_TRUE(verifyMessageSignature(key, "sample", r + s));
  // r and s are 66 bytes each, so a signature has 132. One byte more is an error and throws,
  // whereas a signature of the right length over another text, as below, is just false.
  EXPECT_THROW(verifyMessageSignature(key, "sample", r + s + "x"), crypto_error);

  const auto pair = generateRandomKeyPair().value();
  const auto signature = calculateMessageSignature(pair.privateKey, "text").value();
  EXPECT_TRUE(verifyMessageSignature(pair.publicKey, "text", signature));
  EXPECT_FALSE(verifyMessageSignature(pair.publicKey, "test", signature));
  // With an empty private key the result is empty; nothing is thrown.
  EXPECT_FALSE(calculateMessageSignature("", "text"));
}

TEST(GroupPrimitives, Digests) {
  // RFC 4231, case 2.
  EXPECT_THAT(calculateMessageDigest("Jefe", "what do ya want for nothing?").value(),
              testing::StartsWith(fromHex("164b7a7bfcf819e2e395fbe73b56e0a3")));
  std::string hash;
  facade().sha512("salt-Team-secret-salt", hash);
  // The salt stands at both ends of the hashed text, and the arguments come in another order than
  // their parts do there.
  EXPECT_EQ(findHash("secret", "Team", "salt"), hash);
}

TEST(GroupPrimitives, OnlyTheSamePasswordGivesTheSameKey) {
  for (const bool isProtected : {false, true}) {
    for (const char* password : {"a", "b", "c", "apple grape"}) {
      const SpekeData one(password, isProtected, facade()), two(password, isProtected, facade());
      // The stored one is rebuilt from saved keys alone, without the password, and must still
      // reach the same shared key.
      const SpekeData guess("guess", isProtected, facade()), stored(one.keys(), facade());
      const auto key = two.calculateSharedKey(one.publicKey()).value();
      EXPECT_EQ(stored.calculateSharedKey(two.publicKey()), key);
      EXPECT_NE(guess.calculateSharedKey(one.publicKey()),
                one.calculateSharedKey(guess.publicKey()));
      // Nothing, the point at infinity, and two that are not on the curve.
      for (const auto& bad : {std::string(), std::string(1, '\0'), '\4' + std::string(132, '\1'),
                              '\2' + std::string(66, '\xff')})
        EXPECT_FALSE(one.calculateSharedKey(bad));
    }
    // The type matters: prv_makeKeys in the invitations catches group_error and turns it into a
    // logged failure.
    EXPECT_THROW(SpekeData("", isProtected, facade()), utils::group_error);
  }
}

// It must be the same for every client. This one is the SHA-1 of "b", plus five.
TEST(GroupPrimitives, APlainGroupsBasePointIsTheFirstFromTheDigest) {
  // The compressed point is a prefix byte, 46 zero bytes and the 20 bytes of the digest, 67 in
  // all. The digest ends in 98, and 98 + 5 is 9d in hex.
  const auto base =
      '\2' + std::string(46, '\0') + fromHex("e9d71f5ee7c92d6dc9e92ffdad17b8bd49418f9d");
  const auto keys = generateEncryptionKeysUnprotected("b", facade()).value();
  std::string x;
  // ECDH multiplies the base point by the private key and gives the x of the result. That must be
  // the x of the public key, if the key was made from this base point.
  facade().ecdhSecp521r1(base, keys.privateKey, x);
  EXPECT_EQ(keys.publicKey, '\2' + x);
}

TEST(GroupKeys, AJoinHandsTheGroupsKeyOver) {
  Circle circle(true);
  auto &ann = circle.ann, &bob = circle.bob;
  const auto group = Circle::found(ann, "Other~Ab3_x9Q", true);
  const auto exchange =
      ann->keyManager.createJoinKeyExchange(group.uniqueName(), ann.pin, bob.pin, "s");
  // The wrong secret goes first, while bob doesn't have the group's key yet. It isn't expected to
  // throw: it gives a different confirmation key, and the keys the two have loaded differ.
  for (const std::string secret : {"wrong", "s"}) {
    const auto confirmationKey = bob->keyManager.saveSymmetricKeyFromExchange(
        group.uniqueName(), ann.pin, bob.pin, secret, exchange.encryptedGroupKey);
    EXPECT_EQ(confirmationKey == exchange.confirmationKey, secret == "s");
    EXPECT_EQ(bob->keyManager.loadSymmetricKey(group) == ann->keyManager.loadSymmetricKey(group),
              secret == "s");
  }
}

TEST(GroupKeys, AMemberHasTheKeysThatEachGroupKnows) {
  Circle circle(true);
  auto& keys = circle.ann->keyManager;
  const Pin &bob = circle.bob.pin, &cat = circle.cat.pin;
  const auto other = Circle::found(circle.ann, "Other~Ab3_x9Q", true).id();
  auto forged = keys.getMemberKeyRecord(Circle::groupId, cat).value();
  // The record holds cat's keys under bob's PIN, and is stored in the other group only. Bob's
  // signature must therefore pass in one group and fail in the other.
  forged.key = bob.text();
  ASSERT_TRUE(keys.createMemberKeyRecord(other, forged));

  const auto isBobs = [&, signature = circle.bob->keyManager.sign("prefix", "data")](auto groupId) {
    return keys.verify(groupId, bob, "prefix", "data", signature);
  };
  EXPECT_TRUE(isBobs(Circle::groupId));
  EXPECT_FALSE(isBobs(other));
  EXPECT_TRUE(keys.deleteMemberKey(other, bob, 1));
  // A missing key throws, while a key that doesn't match gives false. The deletion must leave
  // bob's key in the first group alone.
  EXPECT_THROW(isBobs(other), crypto_error);
  EXPECT_TRUE(isBobs(Circle::groupId));
}

// Earlier versions had one pair for all groups.
TEST(GroupKeys, OldSharedKeysStayUntilTheirLastGroupHasNewOnes) {
  Circle circle(true);
  auto& ann = circle.ann;
  const Pin& bob = circle.bob.pin;
  const auto genuine = ann->keyManager.getMemberKeyRecord(Circle::groupId, bob).value();
  const auto keys = utils::MemberKey::deserialize(bob, *genuine.bytes());
  // In this old form the record holds two labels, and the keys themselves lie in the key store
  // under them.
  const utils::MemberKey labels{bob, true, "kgx_e_2b000002", "kgx_s_2b000002"};
  ann->outside.keyStore.store(labels.encryptionKey, keys.encryptionKey);
  ann->outside.keyStore.store(labels.signingKey, keys.signingKey);
  const std::uint32_t groups[] = {Circle::groupId, Circle::found(ann, "Other~Ab3_x9Q", true).id()};
  for (const auto id : groups) {
    ann->db.deleteRecord(id, tables::groupMembers, bob.text());
    ann->db.createRecord(id, tables::groupMembers,
                         database::Record::ofBytes(bob.text(), labels.toBytes()));
    // The record must come back with the real keys in place of the labels, equal to the one read
    // before the exchange.
    EXPECT_EQ(ann->keyManager.getMemberKeyRecord(id, bob), genuine);
  }
  EXPECT_TRUE(ann->keyManager.deleteMemberKey(groups[0], bob, 1));
  // The second group still refers to the same labels, so the first deletion must leave the stored
  // keys there. Only after the second may loading them throw.
  EXPECT_EQ(ann->keyManager.getMemberKeyRecord(groups[1], bob), genuine);
  EXPECT_TRUE(ann->keyManager.deleteMemberKey(groups[1], bob, 1));
  std::string key;
  EXPECT_THROW(ann->outside.keyStore.load(labels.signingKey, key), crypto_error);
}

TEST(GroupKeys, PlainGroupsSignWithKeysOfTheirOwn) {
  const auto groupless = generateRandomKeyPair().value();
  auto hex = testing_support::toHex(groupless.privateKey);
  // The spaces are taken out so that the key is one unbroken value in the setting.
  std::erase(hex, ' ');
  Circle circle(false, "core.grouplessSigningKey=" + hex);
  auto& keys = circle.ann->keyManager;
  EXPECT_TRUE(circle.bob->keyManager.verifySignature(
      Circle::groupId, circle.ann.pin, "data", keys.signUnprotected(Circle::groupId, "data")));
  // Group id 0 signs with the key from the setting, a real group with its own. For 77, which this
  // test hasn't set up, signing throws.
  EXPECT_TRUE(verifyMessageSignature(groupless.publicKey, "data", keys.signUnprotected(0, "data")));
  EXPECT_THROW(keys.signUnprotected(77, "data"), crypto_error);
  // A plain group has no symmetric key, so asking for one throws.
  EXPECT_THROW(keys.generateSymmetricKey(Circle::group(circle.ann)), crypto_error);
}

}  // namespace
}  // namespace kgx::crypto
