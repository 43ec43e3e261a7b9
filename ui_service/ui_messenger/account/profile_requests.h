#pragma once

#include <cstdint>
#include <optional>
#include <string>

#include "store/profile/states.h"
#include "ui_service/ui_messenger/ui_messenger.h"

namespace kmx::core {

// The local user changes what he shows of himself.
class ProfileRequests : public yul::Concern<UiMessenger> {
 public:
  struct Changes {
    std::optional<std::string> displayName = {};
    std::optional<std::string> email = {};
    std::optional<std::string> personalMessage = {};
    std::optional<std::int64_t> pcid = {};  // of the application that set it
    std::optional<bool> showLocationTimezone = {};
  };

  using Concern::Concern;

  // [displayName], [emailAddress], [personalMessage], [showLocationTimezone], [dateOfBirth],
  // [location], [timezone], [locale], [org: {firstName, lastName}]
  void profileChange(const UiRequest& request);
  void requestChangeAvatar(const UiRequest& request);       // file, type, [autoDelete]
  void personalMessageBroadcast(const UiRequest& request);  // text

  bool update(const Changes& changes);  // and tells the contacts

  // Statuses. Contacts hear of a change to the one in use; when that is removed, the default one
  // takes its place. All answer whether it was done.
  bool setProfileStatusMessageId(std::int64_t statusId, std::optional<std::int64_t> pcid = {});
  bool changeStatus(const data::JsonReader& element);  // id, [status], [showBusy]
  bool removeStatus(const data::JsonReader& element);  // id

  // Avatars that the profile service or contacts have sent; false: try again later.
  bool storeProfileAvatar(const std::string& type, const std::string& image,
                          const std::string& hash, data::AvatarState::type state);
  bool updateContactAvatar(std::int64_t registrationId, const std::string& type,
                           const std::string& image, const std::string& hash,
                           const std::optional<std::string>& smallUrl,
                           const std::optional<std::string>& largeUrl);

 private:
  void prv_changeOrgNames(const data::JsonReader& org);
  std::optional<std::string> prv_makeFeedId(const char* prefix, const char* what) const;
  void prv_sendProfileToPeers(std::optional<std::int64_t> pcid);
  void prv_setProfileAvatar(const std::string& image, const std::string& type);
};

}  // namespace kmx::core
