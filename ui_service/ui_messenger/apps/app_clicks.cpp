#include "ui_service/ui_messenger/apps/app_requests.h"

#include "runtime/unbuilt.h"

namespace kmx::core {

void AppRequests::tagClicked(const UiRequest&) {
  yul::unbuilt("kmx::core::AppRequests::tagClicked");
}

void AppRequests::profileBoxClicked(const UiRequest&) {
  yul::unbuilt("kmx::core::AppRequests::profileBoxClicked");
}

void AppRequests::profileBoxItemClicked(const UiRequest&) {
  yul::unbuilt("kmx::core::AppRequests::profileBoxItemClicked");
}

void AppRequests::requestTpaIcon(const UiRequest&) {
  yul::unbuilt("kmx::core::AppRequests::requestTpaIcon");
}

void AppRequests::tpaDownloadAccept(const UiRequest&) {
  yul::unbuilt("kmx::core::AppRequests::tpaDownloadAccept");
}

void AppRequests::tpaDownloadDecline(const UiRequest&) {
  yul::unbuilt("kmx::core::AppRequests::tpaDownloadDecline");
}

}  // namespace kmx::core
