#pragma once

#include <cstdint>
#include <map>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "protocol/contacts/contact_list.h"

namespace server {

// The contact list of one account, with all changes that have led to it.
class ContactBook {
 public:
  using Update = yul::yul_im::ContactListUpdate;
  using Action = yul::yul_im::UpdateAction;

  struct Contact {
    std::string pin;
    std::optional<std::int64_t> registrationId = {};
    std::string displayName = {};
    std::int32_t category = 1;
    std::string nickname = {}, password = {}, key = {};
    std::int16_t clientVersion = yul::yul_im::ClientVersion::Version10_0;
  };
  struct Category {
    std::string name;
    bool isDefault = false;
  };

  // Each makes the next version.
  void apply(const Update& change);  // a device's
  void put(const Contact& contact);
  void remove(Contact contact);

  std::unique_ptr<Update> delta() const;  // the last change, as the server tells of it
  // The answer to a request. The pieces of the whole list come last to first.
  yul::yul_im::List<Update> answer(const yul::yul_im::ContactListUpdateRequest& request) const;

  std::int32_t version = 0;
  std::map<std::int32_t, Category> categories;
  std::vector<Contact> contacts;

 private:
  struct Change {
    Action::type action;
    std::vector<Contact> contacts;
  };

  std::vector<Contact>::iterator prv_find(const Contact& contact);
  std::unique_ptr<Update> prv_message(yul::yul_im::ContactListOperation::type type,
                                      std::int32_t version, const Change& change) const;

  std::map<std::int32_t, Change> log_;  // by the version that they made
};

}  // namespace server
