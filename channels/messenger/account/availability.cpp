#include "channels/messenger/account/availability.h"

#include "runtime/unbuilt.h"

namespace kmx::channels {

void Availability::setChannelsSupported(bool) {
  yul::unbuilt("kmx::channels::Availability::setChannelsSupported");
}

void Availability::onPolicyChanged() {
  yul::unbuilt("kmx::channels::Availability::onPolicyChanged");
}

void Availability::onPolicyValueChanged(core::Policy::type, bool) {
  yul::unbuilt("kmx::channels::Availability::onPolicyValueChanged");
}

void Availability::onOobeCountryChanged(const std::string&) {
  yul::unbuilt("kmx::channels::Availability::onOobeCountryChanged");
}

void Availability::onLocaleChanged(const std::string&) {
  yul::unbuilt("kmx::channels::Availability::onLocaleChanged");
}

void Availability::onDeviceInfoChanged() {
  yul::unbuilt("kmx::channels::Availability::onDeviceInfoChanged");
}

}  // namespace kmx::channels
