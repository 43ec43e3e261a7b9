#pragma once

#include "ui_service/ui_messenger/ui_messenger.h"

namespace yul::json::parser {
class Array;
}

namespace kmx::core {

// Changes of the lists "ephemeralMetaData" and "userKeyExchange", which peers hear of.
class ExchangeRequests : public yul::Concern<UiMessenger> {
 public:
  using Concern::Concern;

  void addUserKeyExchanges(const data::ListRequest& request,
                           const yul::json::parser::Array& elements);
  void changeUserKeyExchanges(const data::ListRequest& request,
                              const yul::json::parser::Array& elements);
  void changeEphemeralMetaData(const data::ListRequest& request,
                               const yul::json::parser::Array& elements);
};

}  // namespace kmx::core
