#include "ui_service/ui_messenger/contacts/recent_updates.h"

#include "runtime/unbuilt.h"

namespace kmx::core {

void RecentUpdates::broadcast(const data::RecentUpdate::New&) {
  yul::unbuilt("kmx::core::RecentUpdates::broadcast", suppressions_);
}

void RecentUpdates::sendCollateralChanges(const data::CollateralChanges&) {
  yul::unbuilt("kmx::core::RecentUpdates::sendCollateralChanges");
}

void RecentUpdates::clearHasNewUpdate() {
  yul::unbuilt("kmx::core::RecentUpdates::clearHasNewUpdate");
}

void RecentUpdates::markRecentUpdatesRead(const UiRequest&) {
  yul::unbuilt("kmx::core::RecentUpdates::markRecentUpdatesRead");
}

void RecentUpdates::clearRecentUpdates(const UiRequest&) {
  yul::unbuilt("kmx::core::RecentUpdates::clearRecentUpdates");
}

void RecentUpdates::updateFeedLike(const UiRequest&) {
  yul::unbuilt("kmx::core::RecentUpdates::updateFeedLike");
}

}  // namespace kmx::core
