#include "groups/core/contacts/contact_manager.h"

#include "groups/core/contacts/contact_updates.h"
#include "groups/core/contacts/self_contact.h"
#include "runtime/unbuilt.h"

namespace kgx::core {

ContactManager::ContactManager(Neighbours neighbours, Options options)
    : core_(neighbours),
      options(std::move(options)),
      self(std::make_unique<SelfContact>(*this, core_)),
      incoming(std::make_unique<ContactUpdates>(*this, core_)) {}

ContactManager::~ContactManager() = default;

void ContactManager::createAvatarDirectory() const {
  yul::unbuilt("kgx::core::ContactManager::createAvatarDirectory", core_);
}

std::optional<data::Contact> ContactManager::getContact(std::uint32_t groupId, const Pin& member) {
  yul::unbuilt("kgx::core::ContactManager::getContact", groupId, member);
}

std::optional<data::Contact> ContactManager::getContact(const utils::Uri& uri) {
  yul::unbuilt("kgx::core::ContactManager::getContact", uri);
}

Pin ContactManager::getPinFromUri(const utils::Uri& uri) {
  yul::unbuilt("kgx::core::ContactManager::getPinFromUri", uri);
}

std::string ContactManager::getContactNameFromPin(std::uint32_t groupId, const Pin& member) {
  yul::unbuilt("kgx::core::ContactManager::getContactNameFromPin", groupId, member);
}

utils::Uri ContactManager::getContactURI(std::uint32_t groupId, const Pin& member) {
  yul::unbuilt("kgx::core::ContactManager::getContactURI", groupId, member);
}

utils::Uri ContactManager::getContactURI(std::uint32_t groupId, const database::Record& record) {
  yul::unbuilt("kgx::core::ContactManager::getContactURI", groupId, record);
}

utils::Uri ContactManager::getContactURI(std::int64_t registrationId) {
  yul::unbuilt("kgx::core::ContactManager::getContactURI", registrationId);
}

bool ContactManager::isKnownContactUri(const utils::Uri& uri) const {
  yul::unbuilt("kgx::core::ContactManager::isKnownContactUri", uri);
}

void ContactManager::sendContactToUi(std::uint32_t groupId, const data::Contact& contact) {
  yul::unbuilt("kgx::core::ContactManager::sendContactToUi", groupId, contact);
}

void ContactManager::emitMemberEvent(metrics::Emitter::Event event, const Pin& member,
                                     const std::string& name,
                                     const std::optional<std::string>& avatarPath) {
  yul::unbuilt("kgx::core::ContactManager::emitMemberEvent", event, member, name, avatarPath);
}

}  // namespace kgx::core
