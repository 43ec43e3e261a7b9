#include "ui_service/ui_messenger/service_requests.h"

#include "runtime/unbuilt.h"

namespace kmx::core {

void ServiceRequests::requestPin(const UiRequest&) {
  yul::unbuilt("kmx::core::ServiceRequests::requestPin");
}

void ServiceRequests::searchCloudDirectory(const UiRequest&) {
  yul::unbuilt("kmx::core::ServiceRequests::searchCloudDirectory");
}

void ServiceRequests::getVirtualGoodsContent(const UiRequest&) {
  yul::unbuilt("kmx::core::ServiceRequests::getVirtualGoodsContent");
}

void ServiceRequests::search(const UiRequest&) {
  yul::unbuilt("kmx::core::ServiceRequests::search");
}

void ServiceRequests::sendAuthTokenState() {
  yul::unbuilt("kmx::core::ServiceRequests::sendAuthTokenState");
}

}  // namespace kmx::core
