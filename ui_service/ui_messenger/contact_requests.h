/*
 * Declares the handlers for the interface's requests about contacts and their categories; each
 * takes one request, except the removal of categories, which gets a list request and its elements.
 */
#pragma once

#include "ui_service/ui_messenger/ui_messenger.h"

namespace yul::json::parser {
class Array;
}

namespace kmx::core {

class ContactRequests : public yul::Concern<UiMessenger> {
 public:
  using Concern::Concern;

  void contactRemove(const UiRequest& request);
  void requestAllContacts(const UiRequest& request);
  void addUserBlockedItem(const UiRequest& request);

  // Categories of contacts.
  void requestChangeCategory(const UiRequest& request);
  void removeCategories(const data::ListRequest& request, const yul::json::parser::Array& elements);
};

}  // namespace kmx::core
