#pragma once

#include "ui_service/ui_messenger/ui_messenger.h"

namespace yul::json::parser {
class Array;
}

namespace kmx::core {

// The lists "userBlockedItem" and "platformIgnoredUsers", and the other ways of blocking somebody.
// With a block goes what it would have kept away: recent updates, invitations, chats.
class BlockedItems : public yul::Concern<UiMessenger> {
 public:
  using Concern::Concern;

  void add(const data::ListRequest& request, const yul::json::parser::Array& elements);
  void remove(const data::ListRequest& request, const yul::json::parser::Array& elements);
  void removePlatformIgnoredUsers(const data::ListRequest& request,
                                  const yul::json::parser::Array& elements);

  void addUserBlockedItem(const UiRequest& request);       // [regId], [pin], [displayName], types
  void contactInvitationDelete(const UiRequest& request);  // id, ignore, sendResponse
};

}  // namespace kmx::core
