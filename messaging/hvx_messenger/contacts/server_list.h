#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <vector>

#include "messaging/hvx_messenger/hvx_messenger.h"

namespace yul::yul_im {
struct ContactListUpdate;
}
namespace kmx::data {
struct Category;
}

namespace kmx::core {

// Categories and contacts as the server has sent them: all of its list, or a change.
struct ServerList {
  struct Contact {
    std::string pins;  // with commas between them; the first counts
    std::optional<std::int64_t> registrationId;
    std::optional<std::uint32_t> clientVersion;
    std::optional<std::string> displayName;
    std::optional<std::string> nickname;
    std::string encryptedEncryptionKey;
    std::string registrationPassword;
  };
  struct Category {
    std::int32_t id;
    std::string name;
    bool isDefault;
    std::vector<Contact> contacts = {};
  };

  void append(const yul::yul_im::ContactListUpdate& piece);

  std::vector<Category> categories;
};

// Shows one that is new or has changed, and whether it is the default one now.
void publishCategory(const HvxMessenger::Neighbours& core, const data::Category& category,
                     bool isNew);

// Both store the list together with its version, or nothing, and answer which; then the user is
// shown. What a full list doesn't name is removed, unless the server has yet to hear of it.
bool applyContactListAddOrUpdate(HvxMessenger& messenger, const HvxMessenger::Neighbours& core,
                                 const ServerList& list, std::uint32_t version, bool isFull);
bool applyContactListRemove(HvxMessenger& messenger, const HvxMessenger::Neighbours& core,
                            const ServerList& list, std::uint32_t version);

}  // namespace kmx::core
