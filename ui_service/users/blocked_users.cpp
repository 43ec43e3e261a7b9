#include "ui_service/users/user_manager.h"

#include "runtime/unbuilt.h"

namespace kmx::core {

data::UserBlockedItem UserManager::addBlockedItem(const data::JsonReader&) {
  yul::unbuilt("kmx::core::UserManager::addBlockedItem");
}

data::UserBlockedItem UserManager::addBlockedItem(const data::UserUri&,
                                                  data::UserBlockedItem::Type::type,
                                                  const std::optional<data::AppUri>&) {
  yul::unbuilt("kmx::core::UserManager::addBlockedItem");
}

bool UserManager::removeBlockedItem(const data::UserUri&, data::UserBlockedItem::Type::type,
                                    const std::optional<data::AppUri>&,
                                    std::optional<data::UserUri>*) {
  yul::unbuilt("kmx::core::UserManager::removeBlockedItem");
}

void UserManager::addBlockedUserRequests(const data::UserUri&,
                                         std::vector<data::UserBlockedItem>&) {
  yul::unbuilt("kmx::core::UserManager::addBlockedUserRequests");
}

void UserManager::processBlockedUserRequests() {
  yul::unbuilt("kmx::core::UserManager::processBlockedUserRequests");
}

void UserManager::markBlockedUsersListNeeded() {
  yul::unbuilt("kmx::core::UserManager::markBlockedUsersListNeeded");
}

}  // namespace kmx::core
