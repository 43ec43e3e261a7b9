#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <vector>

#include "groups/storage/device/contact.h"

namespace kgx::core {
struct Profile;
}

namespace kgx::database {

class Connection;

// Whom the groups engine knows, by registration id. A PIN belongs to one registration at a time:
// the newest report wins. The user is contact 1. A failure of the database is logged, and the
// answer is false or empty.
class ContactStore {
 public:
  struct NewContact {
    std::int64_t registrationId;
    std::uint64_t registrationIdTime;
    yul::pin::Pin pin;
    std::optional<std::string> name = {};
    std::uint64_t nameTime = 0;
    std::optional<std::string> avatar = {};  // a path
    std::uint64_t avatarTime = 0;
  };

  ContactStore(Connection& db, const core::Profile& profile) : db_(db), profile_(profile) {}

  bool createKGXSelfContact();
  void createKGXContact(const NewContact& contact);  // or writes over the one with that id

  std::optional<data::Contact> getKGXContact(std::int64_t registrationId);
  std::optional<data::Contact> getKGXContact(const yul::pin::Pin& pin);
  std::optional<data::Contact> getKGXContactById(std::uint32_t contactId);
  std::optional<std::uint32_t> getKGXContactId(std::int64_t registrationId);
  bool getAllContacts(std::vector<data::Contact>& contacts);
  bool GroupsContactExists(std::int64_t registrationId);

  void setKGXContactName(std::int64_t registrationId, const std::string& name, std::uint64_t time);
  void setKGXContactAvatar(std::int64_t registrationId, const std::string& path,
                           std::uint64_t time);
  void setKGXContactPin(std::int64_t registrationId, const yul::pin::Pin& pin, std::uint64_t time);
  void setKGXContactRegistrationIdTimestamp(std::int64_t registrationId, std::uint64_t time);

  void clearKGXContactsTable();  // the next contact has id 1

 protected:
  ~ContactStore() = default;

 private:
  bool prv_exists(std::int64_t registrationId);
  void prv_clearPin(const yul::pin::Pin& pin);

  Connection& db_;
  const core::Profile& profile_;
};

}  // namespace kgx::database
