#pragma once

#include "store/record.h"

namespace kmx::data {

// How far the user's sticker packs agree with the profile service. Errors are logged.
class StickerState {
 public:
  struct State {
    // To be compared with the service; packs to be fetched; nothing to do.
    YUL_IM_VALUES(std::int32_t, Bus = 0, Packs = 1, None = 2);
  };

  explicit StickerState(MasterDb& db);

  State::type state() const { return state_; }
  bool refresh();  // whether the state is another one now

  // Changes that the service hasn't confirmed.
  std::uint32_t busDirtyCount() const { return busDirtyCount_; }
  void incrementBusDirtyCount();
  void resetBusDirtyCount();

  void toJson(JsonWriter& element) const;  // the global "stickerState"

 private:
  State::type prv_computeState() const;
  bool prv_ownedPacksPending() const;

  MasterDb& db_;
  std::uint32_t busDirtyCount_;
  State::type state_;
};

}  // namespace kmx::data
