#pragma once

#include "ads/engine/engine.h"

namespace kmxads::ads {

// Fetches the configuration document once in each of its periods, and then sends the tags that have
// waited long enough.
class ConfigRequester : public yul::Concern<Ads> {
 public:
  using Concern::Concern;

  void start();  // only the first call counts

 private:
  void prv_trigger();

  bool started_ = false;
};

}  // namespace kmxads::ads
