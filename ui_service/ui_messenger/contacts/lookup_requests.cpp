#include "ui_service/ui_messenger/contacts/lookup_requests.h"

#include "runtime/unbuilt.h"

namespace kmx::core {

void LookupRequests::requestPin(const UiRequest&) {
  yul::unbuilt("kmx::core::LookupRequests::requestPin");
}

void LookupRequests::searchCloudDirectory(const UiRequest&) {
  yul::unbuilt("kmx::core::LookupRequests::searchCloudDirectory");
}

void LookupRequests::getVirtualGoodsContent(const UiRequest&) {
  yul::unbuilt("kmx::core::LookupRequests::getVirtualGoodsContent");
}

void LookupRequests::search(const UiRequest&) { yul::unbuilt("kmx::core::LookupRequests::search"); }

void LookupRequests::sendAuthTokenState() {
  yul::unbuilt("kmx::core::LookupRequests::sendAuthTokenState");
}

}  // namespace kmx::core
