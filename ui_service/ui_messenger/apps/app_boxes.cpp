#include "ui_service/ui_messenger/apps/app_requests.h"

#include "runtime/unbuilt.h"

namespace kmx::core {

void AppRequests::profileBoxesRead(const UiRequest&) {
  yul::unbuilt("kmx::core::AppRequests::profileBoxesRead");
}

void AppRequests::profileBoxItemsRead(const UiRequest&) {
  yul::unbuilt("kmx::core::AppRequests::profileBoxItemsRead");
}

void AppRequests::requestProfileBoxItems(const UiRequest&) {
  yul::unbuilt("kmx::core::AppRequests::requestProfileBoxItems");
}

void AppRequests::requestProfileBoxImage(const UiRequest&) {
  yul::unbuilt("kmx::core::AppRequests::requestProfileBoxImage");
}

void AppRequests::removeAppBoxItems(const data::ListRequest&, const yul::json::parser::Array&) {
  yul::unbuilt("kmx::core::AppRequests::removeAppBoxItems");
}

}  // namespace kmx::core
