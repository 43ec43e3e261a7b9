#include "ui_service/ui_messenger/lists/global_values.h"

#include "runtime/unbuilt.h"

namespace kmx::core {

void GlobalValues::answer(const data::ListRequest&, const yul::json::parser::Array&) {
  yul::unbuilt("kmx::core::GlobalValues::answer");
}

void GlobalValues::change(const data::ListRequest&, const yul::json::parser::Array&) {
  yul::unbuilt("kmx::core::GlobalValues::change");
}

bool GlobalValues::setProfileStatusMessageId(std::int64_t, std::optional<std::int64_t>) {
  yul::unbuilt("kmx::core::GlobalValues::setProfileStatusMessageId");
}

void GlobalValues::sendProfileToPeers(std::optional<std::int64_t>) {
  yul::unbuilt("kmx::core::GlobalValues::sendProfileToPeers");
}

void GlobalValues::clearCallEventCounter() {
  yul::unbuilt("kmx::core::GlobalValues::clearCallEventCounter");
}

}  // namespace kmx::core
