#pragma once

#include <cstdint>
#include <optional>

#include "ui_service/ui_messenger/ui_messenger.h"

namespace yul::json::parser {
class Array;
}

namespace kmx::core {

// The list "global": single values, by name.
class GlobalValues : public yul::Concern<UiMessenger> {
 public:
  using Concern::Concern;

  void answer(const data::ListRequest& request, const yul::json::parser::Array& elements);
  void change(const data::ListRequest& request, const yul::json::parser::Array& elements);

  // Chooses the local user's status and tells his contacts.
  bool setProfileStatusMessageId(std::int64_t statusId, std::optional<std::int64_t> pcid = {});
  void sendProfileToPeers(std::optional<std::int64_t> pcid = {});
  void clearCallEventCounter();
};

}  // namespace kmx::core
