#pragma once

#include "ads/engine/engine.h"

namespace kmxads::ads {

// Nobody asks for invitations: this fetches them now and then, a few in each retrieval period.
class InvitationRequester : public yul::Concern<Ads> {
 public:
  using Concern::Concern;

  void start();  // only the first call counts

 private:
  void prv_trigger();
  bool prv_request();

  bool started_ = false;
};

}  // namespace kmxads::ads
