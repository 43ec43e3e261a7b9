#pragma once

#include <cstdint>
#include <optional>
#include <string>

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

  // Avatars that the profile service or contacts have sent; false: try again later.
  bool storeProfileAvatar(const std::string& type, const std::string& image,
                          const std::string& hash, std::int32_t state);
  bool updateContactAvatar(std::int64_t registrationId, const std::string& type,
                           const std::string& image, const std::string& hash,
                           const std::optional<std::string>& smallUrl,
                           const std::optional<std::string>& largeUrl);
};

}  // namespace kmx::core
