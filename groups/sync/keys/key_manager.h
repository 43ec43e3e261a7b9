#pragma once

#include <cstdint>
#include <optional>
#include <string>

#include "groups/common/member_key.h"
#include "groups/common/pin_set.h"
#include "groups/forward.h"
#include "groups/storage/records/record.h"
#include "groups/sync/keys/key_pair.h"
#include "groups/sync/relay/send_options.h"

namespace kgx::core {

// The keys of members and groups. In a protected group they lie in the key store, and the user
// signs with the device's own; in a plain one they lie in its records, and he has a pair for each
// group.
class KeyManager {
 public:
  enum class Use { Signing, Encryption };
  // The joiner's way to a protected group's key.
  struct JoinKeyExchange {
    std::string confirmationKey;
    std::string encryptedGroupKey;
  };
  struct Neighbours {
    const Profile& profile;
    database::DatabaseManager& db;
    const yul::crypto::KpCrypto& crypto;
    yul::crypto::KeyStore& keyStore;
    sync::GroupSyncSender& syncSender;
  };
  struct Options {
    std::string grouplessSigningKey;  // hexadecimal; empty: one is drawn
  };

  KeyManager(Neighbours neighbours, Options options);
  KeyManager(const KeyManager&) = delete;
  KeyManager& operator=(const KeyManager&) = delete;

  // The user's own. For a protected group, a pair has only its public key.
  std::optional<crypto::PublicPrivateKeyPair> generateKeyPair(bool isProtected, Use use);
  bool generateLocalKeyRecords(const data::Group& group, bool isProtected);
  bool addPrivateKeys(const data::Group& group, const std::string& signingKey,
                      const std::string& encryptionKey);

  // The members' public ones, whose record makes a PIN a member. Adding also sends them to the
  // destinations; what is read holds the keys themselves, not their labels.
  bool addPublicKeys(std::uint32_t groupId, const Pin& member, const std::string& signingKey,
                     const std::string& encryptionKey, const utils::PinSet& destinations = {},
                     const hvx::SendOptions& sendOptions = {});
  bool createMemberKeyRecord(std::uint32_t groupId, const database::Record& received);
  bool deleteMemberKey(std::uint32_t groupId, const Pin& member);  // whether its record went
  std::optional<utils::MemberKey> getMemberKey(std::uint32_t groupId, const Pin& member);
  std::optional<database::Record> getMemberKeyRecord(std::uint32_t groupId, const Pin& member);

  // A protected group's key. All these throw yul::crypto::crypto_error.
  void generateSymmetricKey(const data::Group& group);
  std::string loadSymmetricKey(const data::Group& group);
  JoinKeyExchange createJoinKeyExchange(const std::string& uniqueName, const Pin& inviter,
                                        const Pin& joiner, const std::string& secret);
  // Stores the group's key, and answers the confirmation key.
  std::string saveSymmetricKeyFromExchange(const std::string& uniqueName, const Pin& inviter,
                                           const Pin& joiner, const std::string& secret,
                                           const std::string& encryptedGroupKey);

  const Options options;

 private:
  const Neighbours core_;
};

}  // namespace kgx::core
