#pragma once

#include <cstdint>
#include <filesystem>
#include <functional>
#include <memory>
#include <string>

#include "runtime/db/database.h"
#include "runtime/os/permissions.h"

namespace yul::json {
class Object;
}
namespace yul::crypto {
class KeyStore;
class KeyStoreManager;
class KpCrypto;
}  // namespace yul::crypto

namespace yul::db {
class StatementCache;
}

namespace kmx::db {

// The core's database: users, chats, messages, channels, settings. The records in store/ and
// channels/ read and write it, through Query and Update (store/query.h).
class MasterDb {
 public:
  struct Config {
    std::uint32_t maxConversations = 2000;
    std::uint32_t maxBlockedConversations = 2000;
    std::uint32_t maxMessages = 10000;  // in a conversation
    std::uint32_t maxParticipants = 250;
    std::uint32_t maxRegisteredApps = 500;
    std::uint32_t maxContacts = 2000;
    std::uint32_t autoReceiveMaxKiB = 192;
    std::uint32_t maxOldVcardSize = 15;
    std::string autoReceiveDirectory;
    std::string avatarDirectory;
    yul::os::Permissions avatarDirectoryMode{0755};
    yul::os::Permissions avatarFileMode{0644};
    std::string channelsDirectory;
    yul::os::Permissions channelsDirectoryMode{0755};
    std::string vgoodsDirectory;
    yul::os::Permissions vgoodsDirectoryMode{0700};
    std::string stickersDirectory;
    yul::os::Permissions stickersDirectoryMode{0700};
    std::uint32_t maxStickers = 50;       // in a pack
    std::uint32_t maxStickerImages = 10;  // of a sticker
    // Seconds since Sunday 00:00 of that time's week in a time zone.
    std::function<unsigned(const std::string& zone, std::int64_t time)> secondsSinceSunday;
    std::string sharedChannelPostDirectory;
    yul::os::Permissions sharedChannelPostDirectoryMode{0711};
    std::string partnerAppDirectory;
    yul::os::Permissions partnerAppDirectoryMode{0700};
    std::uint32_t maxPrivateChatStoppedCache = 10;
    yul::db::Database::Settings database;
  };

  // Adds a channel chat's members to its element; true when "isEnabled" was one of them.
  using ChannelFields = std::function<bool(std::int64_t channelId, std::int64_t conversationId,
                                           yul::json::Object& element)>;

  // Opens the file, or makes a new database, with a key in the settings an encrypted one. Throws
  // yul::db::db_error for a configuration that can't work and db_critical_error for a database that
  // can't. The key store may be one that works on this database.
  MasterDb(const yul::db::Sqlite3& library, const yul::crypto::KpCrypto& crypto,
           const std::filesystem::path& file, yul::crypto::KeyStore& keyStore,
           const Config& config);
  ~MasterDb();
  MasterDb(const MasterDb&) = delete;
  MasterDb& operator=(const MasterDb&) = delete;

  const Config& config() const { return config_; }
  yul::db::Database& database() { return *database_; }
  yul::crypto::KeyStoreManager& keyStore() { return *keyStore_; }
  const yul::crypto::KpCrypto& crypto() const { return crypto_; }
  operator yul::db::StatementCache&() { return *statements_; }  // for Query and Update
  bool isNew() const { return database_->created(); }           // this start created the file

  // Deletes all keys, and the files when this object ends.
  void wipe();

  void setChannelFields(ChannelFields fields) { channelFields_ = std::move(fields); }
  const ChannelFields& channelFields() const { return channelFields_; }

 private:
  const yul::crypto::KpCrypto& crypto_;
  const Config config_;
  ChannelFields channelFields_;
  std::unique_ptr<yul::db::Database> database_;
  std::unique_ptr<yul::crypto::KeyStoreManager> keyStore_;
  std::unique_ptr<yul::db::StatementCache> statements_;
};

}  // namespace kmx::db
