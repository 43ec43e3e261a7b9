/*
 * Opens the core's database and builds what works on top of it. The configuration is checked
 * before the disk is touched; then the folder is made, the database opened with the scripts and
 * the rules for rescuing a damaged file, and the key store manager and statement cache are set on
 * it in that order. Wiping goes the other way: first the keys, then a mark that has the files
 * deleted at the end.
 */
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

// What is right again after a damaged file has lost rows: the counts, and by the server's list the
// contacts, as with ContactListRequest::addRestore. Half of the user's own keys is of no use, and
// would keep the core from making new ones.
constexpr char afterRescue[] = R"sql(
update Conversations set MessageCount = (
  select count(*) from TextMessages T where T.ConversationId = Conversations.ConversationId);
update ProfileEventFlags set
  NewMessageCount = (select count(*) from TextMessages where Flags & 1 and State != 5),
  NewUpdateCount = (select count(*) from RecentUpdates where IsRead = 0),
  NewSystemMessageCount = (select count(*) from SystemMessages where IsRead = 0),
  NewInviteCount = (
    select count(*) from Invitations where Direction = 1 and Status = 0 and IsRead = 0),
  UnreadChannelNotificationCount = (select count(*) from ChannelNotifications where Read = 0),
  NewChannelUpdateCount = (select count(*) from ChannelPosts where IsNew = 1);
update ContactListRequests set RequestId = null;
delete from ContactListRequests where Type in (5, 6, 7);
insert into ContactListRequests (Id, Type) select min(Id) - 1, 5 from ContactListRequests;
delete from DbKeyStore where Name glob 'kmx_*_key_pair_*'
  and (select count(*) from DbKeyStore where Name glob 'kmx_*_key_pair_*') < 4;
)sql";

// A folder that is missing is made when something is first written there.
void checkDirectory(const char* name, const std::string& path) {
  // The overloads with an error code don't throw. A path whose state can't be read counts as not
  // existing and passes, just as one that is yet to be made.
  std::error_code ignored;
  // An empty path is refused, and so is /dev/null, which exists but is no folder. A link to a
  // folder passes, since both calls follow links.
  if (path.empty() ||
      (std::filesystem::exists(path, ignored) && !std::filesystem::is_directory(path, ignored))) {
    throw yul::db::db_error("Invalid " + std::string(name) + " value=" + path);
  }
}

// Returns its own argument so that it can run in the initializer list, where a bad value throws
// before config_ is copied or a file opened. The error is the plain db_error and not the critical
// one, which stands for a database that can't be used.
const MasterDb::Config& checked(const MasterDb::Config& config) {
  if (!config.maxParticipants) throw yul::db::db_error("Invalid maxParticipants value");
  if (!config.maxStickers) throw yul::db::db_error("Invalid maxStickers value");
  if (!config.maxStickerImages) throw yul::db::db_error("Invalid maxStickerImages value");
  checkDirectory("autoReceiveDirectory", config.autoReceiveDirectory);
  checkDirectory("avatarDirectory", config.avatarDirectory);
  return config;
}

}  // namespace

// The crypto object is kept by reference and must outlive this one. If a step throws, the members
// built so far are released and no MasterDb exists.
MasterDb::MasterDb(const yul::db::Sqlite3& library, const yul::crypto::KpCrypto& crypto,
                   const std::filesystem::path& file, yul::crypto::KeyStore& keyStore,
                   const Config& config)
    : crypto_(crypto), config_(checked(config)) {
  // A bare file name has an empty parent path, which means the current folder, so there is nothing
  // to make.
  if (const auto folder = file.parent_path(); !folder.empty() && !std::filesystem::exists(folder)) {
    // Gives access to the owner alone. A folder that exists already keeps its mode.
    data::files::createDirectory(folder, {0700});
  }
  // A copy, because config_ is const and callers of config() should see the settings as they were
  // given.
  auto settings = config_.database;
  // Without these tables the rest isn't worth rescuing: if Users is lost, the database starts
  // anew, as KeepsWhatIsLeftOfADamagedFile shows.
  settings.vitalTables = {"Users", "Profile"};
  // The request of type 5 gets the lowest Id minus one, so with 4 and 7 waiting it becomes 3 and
  // goes out first. In an empty table min gives null, and SQLite then picks an Id itself. The key
  // names are matched with glob, where an underscore stands for itself; with like it would match
  // any character.
  settings.afterRescue = afterRescue;
  // Must come before the next two, which take a reference to the database.
  database_ = std::make_unique<yul::db::Database>(library, file, masterScripts(), settings);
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

// Defined here because the header only declares the key store manager and the statement cache, and
// a unique_ptr needs the whole type to delete it. Members go in reverse order of declaration, so
// the database is released after the two that use it.
MasterDb::~MasterDb() = default;

// The object can still be used afterwards, though its keys are gone; the files go when it ends.
void MasterDb::wipe() {
  YUL_LOG(5) << "kmx::db::MasterDb: Clearing keystore";
  try {
    keyStore_->removeAll();
  } catch (const yul::crypto::crypto_error& e) {
    // Logged and not passed on, so that the files are marked for deletion even if the keys
    // couldn't be removed.
    YUL_LOG(2) << "kmx::db::MasterDb: Failed to clear the key store: " << e.what();
  }
  database_->markForDeletion(true);
}

}  // namespace kmx::db
