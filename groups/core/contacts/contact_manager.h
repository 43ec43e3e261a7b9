#pragma once

#include <cstdint>
#include <filesystem>
#include <memory>
#include <optional>
#include <set>
#include <string>

#include "groups/analytics/group_emitter.h"
#include "groups/common/profiler.h"
#include "groups/common/uri.h"
#include "groups/core/ui/response_manager.h"
#include "groups/forward.h"
#include "groups/storage/device/contact.h"
#include "runtime/os/permissions.h"

namespace kgx::core {

class ContactUpdates;
class SelfContact;

// The people whom the user meets in groups: finds them by PIN, registration or URI, and shows them.
class ContactManager {
 public:
  static constexpr char logName[] = "KGX::core::ContactManager";

  struct Neighbours {
    const Profile& profile;
    database::DatabaseManager& db;
    ResponseManager& ui;
    metrics::Emitter& emitter;
    corvina::ImageHelper& imageHelper;
    sync::GroupSyncSender& syncSender;
  };
  struct Options {
    std::filesystem::path photosDirectory;  // avatars lie in a folder below
    yul::os::Permissions directoryMode;
  };

  ContactManager(Neighbours neighbours, Options options);
  ~ContactManager();
  ContactManager(const ContactManager&) = delete;
  ContactManager& operator=(const ContactManager&) = delete;

  void createAvatarDirectory() const;

  std::optional<data::Contact> getContactForPin(const Pin& member);
  std::optional<data::Contact> getContactById(std::uint32_t contactId);
  std::optional<data::Contact> getContactByRegistrationId(std::int64_t registrationId);
  // A member without a row of its own is put together from the group's records.
  std::optional<data::Contact> getContact(std::uint32_t groupId, const Pin& member);
  std::optional<data::Contact> getContact(const utils::Uri& uri);
  Pin getPinFromUri(const utils::Uri& uri);  // the null PIN for nobody known
  std::string getContactNameFromPin(std::uint32_t groupId, const Pin& member);  // else the PIN

  // These remember a member's URI that they hand out: the user interface may know it by that later.
  utils::Uri getContactURI(std::uint32_t groupId, const Pin& member);
  utils::Uri getContactURI(std::uint32_t groupId, const database::Record& record);  // its creator's
  utils::Uri getContactURI(std::int64_t registrationId);
  bool isKnownContactUri(const utils::Uri& uri) const;

  void sendContactToUi(std::uint32_t groupId, const data::Contact& contact);  // under both URIs
  // The member's own URI, when the user interface may know him by that beside this one.
  std::optional<utils::Uri> otherUri(std::uint32_t groupId, const Pin& member,
                                     const utils::Uri& uri) const;
  std::filesystem::path avatarFile(std::uint32_t contactId) const;
  void emitMemberEvent(metrics::Emitter::Event event, const Pin& member, const std::string& name,
                       const std::optional<std::string>& avatarPath);

 private:
  data::Contact prv_getContactFromGroup(std::uint32_t groupId, const Pin& member);
  std::string prv_nameInGroup(std::uint32_t groupId, const Pin& member);
  utils::Uri prv_remember(utils::Uri uri);

  utils::ServiceProfiler profiler_{"ContactManager"};
  const Neighbours core_;
  std::set<std::string> knownUris_;  // of members

 public:
  const Options options;

  const std::unique_ptr<SelfContact> self;         // the user, as he shows himself to the others
  const std::unique_ptr<ContactUpdates> incoming;  // what they say of themselves
};

}  // namespace kgx::core
