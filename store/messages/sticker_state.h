#pragma once

#include "store/record.h"

namespace kmx::data {

// How far the user's sticker packs agree with the profile service.
class StickerState {
 public:
  explicit StickerState(MasterDb& db);

  void incrementBusDirtyCount();  // logs an error

 private:
  MasterDb& db_;
  std::uint32_t busDirtyCount_;
};

}  // namespace kmx::data
