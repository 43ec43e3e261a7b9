#include "channels/messenger/membership/subscriptions.h"

#include "runtime/unbuilt.h"

namespace kmx::channels {

void Subscriptions::channelSubscribe(const core::UiRequest&) {
  yul::unbuilt("kmx::channels::Subscriptions::channelSubscribe");
}

void Subscriptions::channelUnsubscribe(const core::UiRequest&) {
  yul::unbuilt("kmx::channels::Subscriptions::channelUnsubscribe");
}

void Subscriptions::subscribe(const Subscription&) {
  yul::unbuilt("kmx::channels::Subscriptions::subscribe");
}

void Subscriptions::autoSubscribe(const std::string&) {
  yul::unbuilt("kmx::channels::Subscriptions::autoSubscribe");
}

bool Subscriptions::isRestricted(const std::optional<std::string>&,
                                 std::optional<std::uint32_t>) const {
  yul::unbuilt("kmx::channels::Subscriptions::isRestricted");
}

bool Subscriptions::failsMinimumAge(std::optional<std::uint32_t>) const {
  yul::unbuilt("kmx::channels::Subscriptions::failsMinimumAge");
}

bool Subscriptions::unsubscribeIfRestricted(const yul::json::parser::Object&) {
  yul::unbuilt("kmx::channels::Subscriptions::unsubscribeIfRestricted");
}

void Subscriptions::recheckRestricted() {
  yul::unbuilt("kmx::channels::Subscriptions::recheckRestricted");
}

}  // namespace kmx::channels
