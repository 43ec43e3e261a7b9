#pragma once

#include <optional>
#include <string>

#include "ui_service/ui_messenger/ui_messenger.h"

namespace kmx::data {
struct Contact;
}

namespace kmx::core {

// Shows the pictures of users: from their files, or once the profile service has sent them.
class AvatarRequests : public yul::Concern<UiMessenger> {
 public:
  using Concern::Concern;

  // With a stream id the answer is the small picture itself, with a cookie the path of a file.
  void requestAvatar(const UiRequest& request);  // userUri, streamId or cookie, [requestLarge]

 private:
  struct RequestAvatarResult {
    YUL_IM_VALUES(std::int32_t, Success, Failure, NotSet);
  };
  struct Asker {
    std::string source;
    std::string id;  // the stream's, or the cookie
  };

  void prv_streamAvatar(const Asker& asker, const data::UserUri& uri);
  void prv_streamDownload(const Asker& asker, std::int64_t registrationId);

  void prv_findFile(const Asker& asker, const data::UserUri& uri, bool large);
  void prv_downloadLarge(const Asker& asker, const data::Contact& contact);
  std::optional<std::string> prv_recordLarge(std::int64_t registrationId, const std::string& hash,
                                             const std::string& image);
  void prv_sendRequestAvatarResult(const Asker& asker, RequestAvatarResult::type result,
                                   const std::optional<std::string>& path = {});
};

}  // namespace kmx::core
