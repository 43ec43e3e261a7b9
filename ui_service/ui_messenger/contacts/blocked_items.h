#pragma once

#include <cstdint>
#include <vector>

#include "ui_service/ui_messenger/ui_messenger.h"

namespace yul::json::parser {
class Array;
}

namespace kmx::core {

// The lists "userBlockedItem" and "platformIgnoredUsers", and what goes with a user who is blocked.
class BlockedItems : public yul::Concern<UiMessenger> {
 public:
  using Concern::Concern;

  void add(const data::ListRequest& request, const yul::json::parser::Array& elements);
  void remove(const data::ListRequest& request, const yul::json::parser::Array& elements);
  void removePlatformIgnoredUsers(const yul::json::parser::Array& elements);

  void removeContactChats(const std::vector<data::UserUri>& users);
};

}  // namespace kmx::core
