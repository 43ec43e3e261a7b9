#pragma once

#include "ui_service/ui_messenger/ui_messenger.h"

namespace yul::json::parser {
class Array;
}

namespace kmx::core {

// The list "global": single values, by name. Those that aren't the core's are the channels'.
class GlobalValues : public yul::Concern<UiMessenger> {
 public:
  using Concern::Concern;

  void answer(const data::ListRequest& request, const yul::json::parser::Array& elements);
  // An element that can't be read ends the request; those before it stay changed.
  void change(const UiRequest& request, const yul::json::parser::Array& elements);

  void clearCallEventCounter();
  // Announces the present value of one of the core's, such as "localPin".
  void publish(std::string_view name);
};

}  // namespace kmx::core
