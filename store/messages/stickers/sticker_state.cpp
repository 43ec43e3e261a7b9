/*
 * Works out what is still to be done for the user's sticker packs from two things in the database:
 * a count of unconfirmed changes and the requests for owned packs. The count comes first, so packs
 * are not looked at while it isn't zero. Changing the count doesn't touch the state; callers call
 * refresh afterwards.
 */
#include "store/messages/stickers/sticker_state.h"

#include "runtime/json/writer.h"
#include "store/query.h"

namespace kmx::data {

using db::Query;

namespace {
constexpr std::string_view className = "kmx::data::StickerState";
}

// The state is computed from the two members before it, so they have to stay declared ahead of it.
StickerState::StickerState(MasterDb& db)
    : db_(db),
      busDirtyCount_(Query(db, "select BusDirtyCount from StickerState").value<std::uint32_t>()),
      state_(prv_computeState()) {}

StickerState::State::type StickerState::prv_computeState() const {
  if (busDirtyCount_) return State::Bus;
  return prv_ownedPacksPending() ? State::Packs : State::None;
}

bool StickerState::prv_ownedPacksPending() const {
  // If the query fails, this stays false and nothing counts as pending.
  bool pending = false;
  succeeds(className, ": Error checking whether owned packs JSON is needed: ", [&] {
    pending = Query(db_,
                    "select 1 from StickerPacksNeeded"
                    " where TimeOwned is not null and DownloadAttemptsCount = 0")
                  .next();
  });
  return pending;
}

bool StickerState::refresh() {
  const auto before = state_;
  state_ = prv_computeState();
  return state_ != before;
}

void StickerState::incrementBusDirtyCount() {
  succeeds(className, ": Error incrementing BUS dirty flag: ", [&] {
    Query(db_, "update StickerState set BusDirtyCount = BusDirtyCount + 1").run();
    // Follows the statement, so a failed update leaves the count in memory unchanged.
    ++busDirtyCount_;
  });
}

void StickerState::resetBusDirtyCount() {
  succeeds(className, ": Error resetting BUS dirty flag: ", [&] {
    Query(db_, "update StickerState set BusDirtyCount = 0").run();
    busDirtyCount_ = 0;
  });
}

void StickerState::toJson(JsonWriter& element) const {
  element.add("name", "stickerState").addObject("value").add("state", nameOf(state_));
}

}  // namespace kmx::data
