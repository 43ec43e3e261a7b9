#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "groups/common/member_key.h"
#include "groups/common/pin_set.h"
#include "groups/forward.h"
#include "groups/storage/device/key_pair.h"
#include "groups/storage/records/record.h"
#include "groups/sync/relay/send_options.h"
#include "security/key_store/key_store.h"

namespace kgx::core {

// The keys of members and groups. In a protected group they lie in the key store, and the user
// signs with the device's own; in a plain one they lie in its records, and he has a pair for each
// group.
class KeyManager {
 public:
  static constexpr char logName[] = "KGX::core::KeyManager";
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

  // While it lives, the keys of members and groups only change here. They are written all at once,
  // or db_error is thrown; without that they are forgotten.
  class Batch {
   public:
    explicit Batch(KeyManager& keys) : keys_(keys) { keys_.changes_.emplace(); }
    ~Batch() { keys_.changes_.reset(); }
    Batch(const Batch&) = delete;
    Batch& operator=(const Batch&) = delete;
    void write();

   private:
    KeyManager& keys_;
  };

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
  // Whether its record went. The time is that of a removal that the member should know of; it is
  // kept until he joins again.
  bool deleteMemberKey(std::uint32_t groupId, const Pin& member,
                       std::optional<std::uint64_t> removed = {});
  std::optional<utils::MemberKey> getMemberKey(std::uint32_t groupId, const Pin& member);
  std::optional<database::Record> getMemberKeyRecord(std::uint32_t groupId, const Pin& member);
  std::vector<database::Record> getAllMemberKeyRecords(std::uint32_t groupId);

  // A protected group's key. All these throw yul::crypto::crypto_error.
  void generateSymmetricKey(const data::Group& group);
  std::string loadSymmetricKey(const data::Group& group);
  void storeSymmetricKey(const data::Group& group, const std::string& key);
  void updateSymmetricKeyFromRecord(std::uint32_t groupId, const database::Record& record);
  JoinKeyExchange createJoinKeyExchange(const std::string& uniqueName, const Pin& inviter,
                                        const Pin& joiner, const std::string& secret);
  // Stores the group's key, and answers the confirmation key.
  std::string saveSymmetricKeyFromExchange(const std::string& uniqueName, const Pin& inviter,
                                           const Pin& joiner, const std::string& secret,
                                           const std::string& encryptedGroupKey);

  // For messages of protected groups, and of plain ones (0: of no group). A signature is r, then s.
  // These throw yul::crypto::crypto_error, too.
  std::string sign(std::string_view prefix, std::string_view data);
  bool verify(std::uint32_t groupId, const Pin& member, std::string_view prefix,
              std::string_view data, std::string_view signature);
  std::string sharedSecretWithMember(std::uint32_t groupId, const Pin& member);
  std::string signUnprotected(std::uint32_t groupId, std::string_view data);
  bool verifySignature(std::uint32_t groupId, const Pin& member, std::string_view data,
                       std::string_view signature);

  const Options options;

 private:
  struct JoinKeys;

  void prv_change(const std::string& label, const std::string* key);  // null: it goes
  void prv_load(const std::string& label, std::string& key);
  bool prv_saveKeys(const data::Group& group, utils::MemberKey key,
                    const database::Record* source = nullptr);
  std::optional<utils::MemberKey> prv_readMemberKey(std::uint32_t groupId, const Pin& member);
  utils::MemberKey prv_labelsOfMember(std::uint32_t groupId, const Pin& member);  // may throw
  std::optional<utils::MemberKey> prv_getKeysFromLabels(std::uint32_t groupId, utils::MemberKey key,
                                                        const char* operation);
  std::optional<database::Record> prv_getKeyRecordFromLabelRecord(std::uint32_t groupId,
                                                                  const database::Record& stored);
  void prv_noteRemoval(std::uint32_t groupId, const database::Record& member, std::uint64_t time);
  void prv_removeLabels(std::uint32_t groupId, const utils::MemberKey& stored);
  JoinKeys prv_findSymmetricComponents(const std::string& uniqueName, const Pin& inviter,
                                       const Pin& joiner, const std::string& secret) const;
  const std::string& prv_grouplessSigningKey();

  const Neighbours core_;
  std::string grouplessSigningKey_;                        // once it was needed
  std::optional<yul::crypto::KeyStore::Changes> changes_;  // of the batch that is open
};

}  // namespace kgx::core
