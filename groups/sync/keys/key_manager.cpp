/*
 * Gives the KeyManager operations bodies that hand their own name and arguments to yul::unbuilt;
 * the constructor alone sets anything up. Nothing is returned after these calls, so the operations
 * with a result depend on yul::unbuilt not coming back. The constructor and the same operations
 * also have full bodies in key_manager_members.cpp and key_manager_secrets.cpp, so one program can
 * link either this file or those two, not both.
 */
#include "groups/sync/keys/key_manager.h"

#include "runtime/unbuilt.h"

namespace kgx::core {

// The members are initialised in the order of their declaration, options before core_. Inside the
// parentheses, options means the parameter, which is moved from and must not be read afterwards.
// core_ holds references, so the profile, database, key store and the others must outlive the
// manager.
KeyManager::KeyManager(Neighbours neighbours, Options options)
    : options(std::move(options)), core_(neighbours) {}

// The string in each of these calls spells out the operation, so it has to follow when a member is
// renamed.
std::optional<crypto::PublicPrivateKeyPair> KeyManager::generateKeyPair(bool isProtected, Use use) {
  yul::unbuilt("kgx::core::KeyManager::generateKeyPair", isProtected, use, core_);
}

bool KeyManager::generateLocalKeyRecords(const data::Group& group, bool isProtected) {
  yul::unbuilt("kgx::core::KeyManager::generateLocalKeyRecords", group, isProtected);
}

bool KeyManager::addPrivateKeys(const data::Group& group, const std::string& signingKey,
                                const std::string& encryptionKey) {
  yul::unbuilt("kgx::core::KeyManager::addPrivateKeys", group, signingKey, encryptionKey);
}

bool KeyManager::addPublicKeys(std::uint32_t groupId, const Pin& member,
                               const std::string& signingKey, const std::string& encryptionKey,
                               const utils::PinSet& destinations,
                               const hvx::SendOptions& sendOptions) {
  yul::unbuilt("kgx::core::KeyManager::addPublicKeys", groupId, member, signingKey, encryptionKey,
               destinations, sendOptions);
}

bool KeyManager::createMemberKeyRecord(std::uint32_t groupId, const database::Record& received) {
  yul::unbuilt("kgx::core::KeyManager::createMemberKeyRecord", groupId, received);
}

bool KeyManager::deleteMemberKey(std::uint32_t groupId, const Pin& member) {
  yul::unbuilt("kgx::core::KeyManager::deleteMemberKey", groupId, member);
}

std::optional<utils::MemberKey> KeyManager::getMemberKey(std::uint32_t groupId, const Pin& member) {
  yul::unbuilt("kgx::core::KeyManager::getMemberKey", groupId, member);
}

std::optional<database::Record> KeyManager::getMemberKeyRecord(std::uint32_t groupId,
                                                               const Pin& member) {
  yul::unbuilt("kgx::core::KeyManager::getMemberKeyRecord", groupId, member);
}

void KeyManager::generateSymmetricKey(const data::Group& group) {
  yul::unbuilt("kgx::core::KeyManager::generateSymmetricKey", group);
}

std::string KeyManager::loadSymmetricKey(const data::Group& group) {
  yul::unbuilt("kgx::core::KeyManager::loadSymmetricKey", group);
}

// The name, the two PINs and the secret come in the same order as in saveSymmetricKeyFromExchange.
// Both PINs have one type, so a call that swaps them still compiles.
KeyManager::JoinKeyExchange KeyManager::createJoinKeyExchange(const std::string& uniqueName,
                                                              const Pin& inviter, const Pin& joiner,
                                                              const std::string& secret) {
  yul::unbuilt("kgx::core::KeyManager::createJoinKeyExchange", uniqueName, inviter, joiner, secret);
}

std::string KeyManager::saveSymmetricKeyFromExchange(const std::string& uniqueName,
                                                     const Pin& inviter, const Pin& joiner,
                                                     const std::string& secret,
                                                     const std::string& encryptedGroupKey) {
  yul::unbuilt("kgx::core::KeyManager::saveSymmetricKeyFromExchange", uniqueName, inviter, joiner,
               secret, encryptedGroupKey);
}

}  // namespace kgx::core
