#include "ui_service/ui_messenger/contacts/blocked_items.h"

#include "runtime/unbuilt.h"

namespace kmx::core {

void BlockedItems::add(const data::ListRequest&, const yul::json::parser::Array&) {
  yul::unbuilt("kmx::core::BlockedItems::add");
}

void BlockedItems::remove(const data::ListRequest&, const yul::json::parser::Array&) {
  yul::unbuilt("kmx::core::BlockedItems::remove");
}

void BlockedItems::removePlatformIgnoredUsers(const yul::json::parser::Array&) {
  yul::unbuilt("kmx::core::BlockedItems::removePlatformIgnoredUsers");
}

void BlockedItems::removeContactChats(const std::vector<data::UserUri>&) {
  yul::unbuilt("kmx::core::BlockedItems::removeContactChats");
}

}  // namespace kmx::core
