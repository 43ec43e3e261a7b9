#pragma once

#include <optional>
#include <string>

#include "messaging/protection/protection_manager.h"

namespace kmx::data {
class Conversation;
}

namespace kmx::core {

// Which chats are protected: it follows from the keys that users share, and from policy.
class ChatProtection : public yul::Concern<ProtectionManager> {
 public:
  using Concern::Concern;

  // Applies a user's protection to the chats with him. With the secret of a new exchange they take
  // it, and the user is shown the chat, a new one if need be. Throws yul::db::db_error.
  void updateChatProtection(data::User& user, const std::optional<std::string>& sharedSecret = {});
  // Forgets his keys, and takes him out of protected conferences. Tells whether it was on; the user
  // interface has been told of the user then.
  bool disableProtection(data::User& user);

  void onArchivingChanged(bool enabled);                      // by the organisation
  void onOrgInfoUpdate(const data::OrgInfo::Update& update);  // once it is stored

  // For the other concerns.
  data::Conversation privateChatWith(const data::User& user) const;  // throws data::not_found
  void removeKeys(const data::User& user);  // throws yul::crypto::crypto_error
  // Stores and shows what the user hasn't been told yet. Throws yul::db::db_error.
  void noteProtectionChanged(const data::ProtectionChanged& changed);

 private:
  std::optional<std::string> prv_sharedSecret(const data::User& user) const;
  void prv_alignContactChat(data::User& user, const std::optional<std::string>& key, bool isNewKey);
  bool prv_align(data::Conversation& chat, const data::User& user,
                 const std::optional<std::string>& key);
  void prv_admitToConferences(const data::User& user);
  std::vector<data::Conversation> prv_conferencesWith(const data::User& user) const;
};

}  // namespace kmx::core
