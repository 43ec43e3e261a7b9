#pragma once

#include <functional>

#include "channels/messenger/channel_messenger.h"

namespace kmx::channels {

// The channels' part of the list "global", and the profile of the user as an owner of channels.
class ChannelGlobals : public yul::Concern<ChannelMessenger> {
 public:
  using Concern::Concern;

  // False for a name that isn't one of these. The element is written whole, or stays empty.
  bool handleGlobalRequest(const std::string& name, std::string& element);
  bool handleGlobalChange(const core::UiRequest& request, const std::string& name,
                          const yul::json::parser::Object& element);

  // These tell the user interface when the flag changes.
  void setHasNewChannelNotification();
  void clearHasNewChannelNotification();  // unless unread ones remain
  void setHasNewChannelUpdate();          // if there are new posts
  void clearHasNewChannelUpdate();        // unless some remain

  // Calls one of the functions: the first when the service knows the user as an owner, which it is
  // asked to if need be.
  void asOwner(const char* purpose, std::function<void()> onSuccess,
               std::function<void()> onFailure);

 private:
  bool prv_createOwner(std::function<void()> onSuccess, std::function<void()> onFailure);
  void prv_updateOwnerProfile(const kmxds::SendArgs& to, const std::string& profile);
  void prv_onUpdateOwnerProfileResponse(const kmxds::SendArgs& to,
                                        const yul::http::Response& response);
  void prv_respondOwnerProfileUpdateError(const kmxds::SendArgs& to, const char* error);
};

}  // namespace kmx::channels
