#pragma once

#include <chrono>

#include "store/record.h"

// How old a chat with a stranger may grow before the profile service is asked for his PIN again.
namespace kmx::data::UserManagerConfig {

std::chrono::seconds pinCheckInterval(MasterDb& db);
void setPinCheckInterval(MasterDb& db, std::chrono::seconds interval);

}  // namespace kmx::data::UserManagerConfig
