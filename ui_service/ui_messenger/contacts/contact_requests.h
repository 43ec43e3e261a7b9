#pragma once

#include "ui_service/ui_messenger/ui_messenger.h"

namespace yul::json::parser {
class Array;
}

namespace kmx::core {

// Changes to the user's contacts that the lists' own requests don't cover.
class ContactRequests : public yul::Concern<UiMessenger> {
 public:
  using Concern::Concern;

  void contactRemove(const UiRequest& request);       // uri, [ignore]
  void requestAllContacts(const UiRequest& request);  // [cookie]
  void addUserBlockedItem(const UiRequest& request);  // [regId], [pin], [displayName], types

  // Categories of contacts.
  void requestChangeCategory(const UiRequest& request);  // contacts, newCategoryId
  void removeCategories(const data::ListRequest& request, const yul::json::parser::Array& elements);
};

}  // namespace kmx::core
