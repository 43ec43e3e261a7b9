#pragma once

#include "store/record.h"

// The private chats that peers stopped last: a request for one of them that arrives later is void.
// Also the conferences that the user has left: no chat takes the id of one. Errors are logged.
namespace kmx::data::PrivateChatStoppedCache {

void add(MasterDb& db, const std::string& externalId);
bool contains(MasterDb& db, const std::string& externalId);

}  // namespace kmx::data::PrivateChatStoppedCache
