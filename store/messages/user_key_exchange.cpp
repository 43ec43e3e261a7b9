#include "store/messages/user_key_exchange.h"

#include "runtime/unbuilt.h"

namespace kmx::data {

void UserKeyExchange::removeForUser(MasterDb&, const User&, std::vector<Removed>&) {
  yul::unbuilt("kmx::data::UserKeyExchange::removeForUser");
}

}  // namespace kmx::data
