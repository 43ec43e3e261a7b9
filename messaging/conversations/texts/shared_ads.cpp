#include "messaging/conversations/texts/shared_ads.h"

#include "runtime/unbuilt.h"

namespace kmx::core {

void SharedAds::adSend(const data::JsonReader&) { yul::unbuilt("kmx::core::SharedAds::adSend"); }

void SharedAds::onSharedAdRemoved(const std::string&) {
  yul::unbuilt("kmx::core::SharedAds::onSharedAdRemoved");
}

void SharedAds::receiveSharedAdBlob(const EnvelopeIn&, const yul::yul_im::SharedAdBlob&,
                                    const data::UserWithPin&) {
  yul::unbuilt("kmx::core::SharedAds::receiveSharedAdBlob");
}

}  // namespace kmx::core
