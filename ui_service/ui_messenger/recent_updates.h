#pragma once

#include <cstdint>
#include <optional>
#include <string>

#include "ui_service/ui_messenger/ui_messenger.h"

namespace kmx::data {
struct CollateralChanges;
}

namespace kmx::core {

// Shows what became of contacts and other users.
class RecentUpdates : public yul::Concern<UiMessenger> {
 public:
  struct Type {
    YUL_IM_VALUES(std::int32_t, NewContact, DisplayName, PersonalMessage, NowPlayingMessage, Avatar,
                  Protected);
  };
  struct Update {
    std::optional<std::int64_t> contactId;  // none: the local user
    Type::type type;
    std::optional<std::string> oldData = {};
    std::optional<std::string> newData = {};
    std::optional<std::uint32_t> isProtected = {};
    std::optional<std::int64_t> pcid = {};  // of the application that made it
    std::optional<std::string> feedId = {};
    std::int64_t timestamp = data::now();
  };

  // While one lives, updates are neither stored nor shown: an account's contacts are still coming.
  class Suppression {
   public:
    explicit Suppression(RecentUpdates& updates) : updates_(updates) { ++updates_.suppressions_; }
    ~Suppression() { --updates_.suppressions_; }
    Suppression(const Suppression&) = delete;
    Suppression& operator=(const Suppression&) = delete;

   private:
    RecentUpdates& updates_;
  };

  using Concern::Concern;

  void broadcast(const Update& update);
  // Never inside a database transaction.
  void sendCollateralChanges(const data::CollateralChanges& changes);
  void clearHasNewUpdate();  // unless unread ones remain

  // Requests of the user interface.
  void markRecentUpdatesRead(const UiRequest& request);
  void clearRecentUpdates(const UiRequest& request);
  void updateFeedLike(const UiRequest& request);

 private:
  int suppressions_ = 0;
};

}  // namespace kmx::core
