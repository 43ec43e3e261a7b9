#pragma once

#include "store/messages/news/recent_update.h"
#include "ui_service/ui_messenger/ui_messenger.h"

namespace kmx::data {
struct CollateralChanges;
}

namespace kmx::core {

// Shows what became of contacts and other users.
class RecentUpdates : public yul::Concern<UiMessenger> {
 public:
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

  void broadcast(const data::RecentUpdate::New& update);
  // Where they end transfers, never inside a database transaction.
  void sendCollateralChanges(const data::CollateralChanges& changes);
  void clearHasNewUpdate();  // unless unread ones remain

  // Requests of the user interface.
  void markRecentUpdatesRead(const UiRequest& request);  // id: of the last
  void clearRecentUpdates(const UiRequest& request);     // the same
  void updateFeedLike(const UiRequest& request);         // id, isLiked

 private:
  void prv_sendChangedUpdates(const std::vector<std::int64_t>& ids);
  void prv_sendRemovedContacts(const data::CollateralChanges& changes);

  int suppressions_ = 0;
};

}  // namespace kmx::core
