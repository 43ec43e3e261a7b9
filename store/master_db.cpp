#include "store/master_db.h"

#include "runtime/db/errors.h"
#include "runtime/log/log.h"
#include "security/crypto_error.h"
#include "security/key_store/key_store_manager.h"
#include "store/files.h"
#include "store/master_scripts.h"
#include "store/query.h"

namespace kmx::db {

namespace {

// A folder that is missing is made when something is first written there.
void checkDirectory(const char* name, const std::string& path) {
  std::error_code ignored;
  if (path.empty() ||
      (std::filesystem::exists(path, ignored) && !std::filesystem::is_directory(path, ignored))) {
    throw yul::db::db_error("Invalid " + std::string(name) + " value=" + path);
  }
}

const MasterDb::Config& checked(const MasterDb::Config& config) {
  if (!config.maxParticipants) throw yul::db::db_error("Invalid maxParticipants value");
  if (!config.maxStickers) throw yul::db::db_error("Invalid maxStickers value");
  if (!config.maxStickerImages) throw yul::db::db_error("Invalid maxStickerImages value");
  checkDirectory("autoReceiveDirectory", config.autoReceiveDirectory);
  checkDirectory("avatarDirectory", config.avatarDirectory);
  return config;
}

}  // namespace

MasterDb::MasterDb(const yul::db::Sqlite3& library, const yul::crypto::KpCrypto& crypto,
                   const std::filesystem::path& file, yul::crypto::KeyStore& keyStore,
                   const Config& config)
    : crypto_(crypto), config_(checked(config)) {
  if (const auto folder = file.parent_path(); !folder.empty() && !std::filesystem::exists(folder)) {
    data::files::createDirectory(folder, {0700});
  }
  database_ = std::make_unique<yul::db::Database>(library, file, masterScripts(), config_.database);
  keyStore_ = std::make_unique<yul::crypto::KeyStoreManager>(keyStore, *database_);
  statements_ = std::make_unique<yul::db::StatementCache>(*database_);

  // Without this, "insert or replace" would remove a row behind the back of the triggers that
  // count.
  Query(*this, "pragma recursive_triggers = 1").run();

  YUL_LOG(5) << "kmx::db::MasterDb: Opened with maxConversations=" << config_.maxConversations
             << " maxBlockedConversations=" << config_.maxBlockedConversations
             << " maxMessages=" << config_.maxMessages
             << " maxParticipants=" << config_.maxParticipants
             << " maxRegisteredApps=" << config_.maxRegisteredApps
             << " maxContacts=" << config_.maxContacts << " maxStickers=" << config_.maxStickers
             << " maxStickerImages=" << config_.maxStickerImages
             << " maxPrivateChatStoppedCache=" << config_.maxPrivateChatStoppedCache;
}

MasterDb::~MasterDb() = default;

void MasterDb::wipe() {
  YUL_LOG(5) << "kmx::db::MasterDb: Clearing keystore";
  try {
    keyStore_->removeAll();
  } catch (const yul::crypto::crypto_error& e) {
    YUL_LOG(2) << "kmx::db::MasterDb: Failed to clear the key store: " << e.what();
  }
  database_->markForDeletion(true);
}

}  // namespace kmx::db
