/*
 * Reads the dirty count once on construction, then raises the stored count and the held copy
 * together, the copy after the update has run.
 */
#include "store/messages/sticker_state.h"

#include "store/query.h"

namespace kmx::data {

StickerState::StickerState(MasterDb& db)
    : db_(db),
      busDirtyCount_(
          db::Query(db, "select BusDirtyCount from StickerState").value<std::uint32_t>()) {}

void StickerState::incrementBusDirtyCount() {
  succeeds("kmx::data::StickerState", ": Error incrementing BUS dirty flag: ", [&] {
    db::Query(db_, "update StickerState set BusDirtyCount = BusDirtyCount + 1").run();
    ++busDirtyCount_;
  });
}

}  // namespace kmx::data
