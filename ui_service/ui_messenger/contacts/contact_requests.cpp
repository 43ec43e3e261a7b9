#include "ui_service/ui_messenger/contacts/contact_requests.h"

#include "runtime/unbuilt.h"

namespace kmx::core {

void ContactRequests::contactRemove(const UiRequest&) {
  yul::unbuilt("kmx::core::ContactRequests::contactRemove");
}

void ContactRequests::requestAllContacts(const UiRequest&) {
  yul::unbuilt("kmx::core::ContactRequests::requestAllContacts");
}

void ContactRequests::addUserBlockedItem(const UiRequest&) {
  yul::unbuilt("kmx::core::ContactRequests::addUserBlockedItem");
}

void ContactRequests::requestChangeCategory(const UiRequest&) {
  yul::unbuilt("kmx::core::ContactRequests::requestChangeCategory");
}

void ContactRequests::removeCategories(const data::ListRequest&, const yul::json::parser::Array&) {
  yul::unbuilt("kmx::core::ContactRequests::removeCategories");
}

}  // namespace kmx::core
