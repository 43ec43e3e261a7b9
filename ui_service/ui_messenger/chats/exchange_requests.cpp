#include "ui_service/ui_messenger/chats/exchange_requests.h"

#include "runtime/unbuilt.h"

namespace kmx::core {

void ExchangeRequests::addUserKeyExchanges(const data::ListRequest&,
                                           const yul::json::parser::Array&) {
  yul::unbuilt("kmx::core::ExchangeRequests::addUserKeyExchanges");
}

void ExchangeRequests::changeUserKeyExchanges(const data::ListRequest&,
                                              const yul::json::parser::Array&) {
  yul::unbuilt("kmx::core::ExchangeRequests::changeUserKeyExchanges");
}

void ExchangeRequests::changeEphemeralMetaData(const yul::json::parser::Array&) {
  yul::unbuilt("kmx::core::ExchangeRequests::changeEphemeralMetaData");
}

}  // namespace kmx::core
