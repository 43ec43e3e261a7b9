#include "ads/ads.h"

#include "runtime/unbuilt.h"

namespace kmx::marlow {

Ads::Ads(Neighbours neighbours, Options options)
    : core_(std::move(neighbours)), options_(std::move(options)) {}

Ads::~Ads() = default;

void Ads::receiveUiMessage(const std::string&, const std::string&) {
  yul::unbuilt("kmx::marlow::Ads::receiveUiMessage");
}

void Ads::onPushMessage(const yul::json::parser::Object&) {
  yul::unbuilt("kmx::marlow::Ads::onPushMessage");
}

void Ads::onProfileChanged(const data::Profile&) {
  yul::unbuilt("kmx::marlow::Ads::onProfileChanged");
}

bool Ads::lookUpAd(const std::string&, SharedAd&) const {
  yul::unbuilt("kmx::marlow::Ads::lookUpAd");
}

bool Ads::recordSharedAd(const SharedAd&, std::optional<std::string>&) {
  yul::unbuilt("kmx::marlow::Ads::recordSharedAd");
}

bool Ads::lookUpAdForContext(const yul::json::parser::Object&, std::string&, std::string&,
                             std::string&) {
  yul::unbuilt("kmx::marlow::Ads::lookUpAdForContext");
}

void Ads::onSuccessfulSubscription(const std::string&, const std::optional<std::string>&) {
  yul::unbuilt("kmx::marlow::Ads::onSuccessfulSubscription");
}

}  // namespace kmx::marlow
