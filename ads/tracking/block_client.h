#pragma once

#include "ads/engine/engine.h"

namespace kmxads::ads {

// Tells the block service of sponsors whose ads the user doesn't want: once, whatever comes of it.
class BlockClient : public yul::Concern<Ads> {
 public:
  BlockClient(Ads& owner, const Ads::Neighbours& core);

  void blockSponsor(const Ad& ad, const OptionalText& trackingUrls);

 private:
  yul::pavane::QaidDigestClient digest_;
};

}  // namespace kmxads::ads
