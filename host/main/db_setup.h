#pragma once

#include <cstdint>
#include <filesystem>
#include <functional>
#include <string>

#include "store/id_generator.h"
#include "store/keys/db_key_store.h"
#include "store/master_db.h"
#include "store/profile/profile.h"
#include "store/profile/server_requests_state.h"

namespace yul::io {
class AsyncLoop;
}

namespace kmx::marlow {

class ComponentOptions;
class Service;

// The core's stored state, which all components need: opened and brought up to date before the
// first of them is made.
struct DbSetup {
  // Throws kmx::core::init_error, yul::main::not_found or yul::db::db_error.
  DbSetup(yul::io::AsyncLoop& loop, Service& service, const yul::db::Sqlite3& library,
          const yul::crypto::KpCrypto& crypto, const ComponentOptions& options,
          const std::filesystem::path& dataDirectory, std::function<void()> onWiped,
          std::function<void(const data::Profile&)> onProfileChange);

  crypto::DbKeyStore keyStore;
  db::MasterDb db;
  const data::IdGenerator ids;
  const std::uint32_t ratingDelay;  // seconds
  data::ServerRequestsState requests;
  data::Profile profile;
  const std::string endpointId;  // of this installation, for the profile service
};

// For a start that a database made fail: logs it, and removes a database that is to blame, so that
// the next start makes a new one.
void onDatabaseFailure(const yul::db::db_error& error);

}  // namespace kmx::marlow
