#pragma once

#include <vector>

#include "ports/ui/message_sender.h"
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

  // Categories of contacts. The contacts of one that is removed move to the default one.
  void requestChangeCategory(const UiRequest& request);  // contacts, newCategoryId
  void removeCategories(const data::ListRequest& request, const yul::json::parser::Array& elements);
  // Shows that a contact has entered a category, or left it.
  void sendCategoryContents(kmxds::ListMessage::type kind, std::int64_t category,
                            const data::UserUri& user) const;

 private:
  // Stops at the first that can't be moved, with false.
  bool prv_changeCategory(std::int64_t category, const std::vector<data::UserUri>& users);
};

}  // namespace kmx::core
