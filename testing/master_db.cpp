/*
 * Opens a master database in a temporary folder, with the directories for its files set under the
 * same folder. reopen() builds the database and its key store from config_, at first and after
 * each change to it; the statements work on the one that is open.
 */
#include "testing/master_db.h"

#include "runtime/log/log.h"
#include "store/query.h"

namespace testing_support {

const yul::crypto::KpCrypto& crypto() {
  // Made at the first call and shared from then on.
  static const yul::crypto::KpCrypto facade;
  return facade;
}

// The two refer to each other. keyStore is declared first, so its constructor gets a db that isn't
// built yet and may only keep the reference.
MasterDbFile::MasterDbFile(const std::filesystem::path& file,
                           const kmx::db::MasterDb::Config& config)
    : keyStore(crypto(), db), db(sqlite(), crypto(), file, keyStore, config) {}

TestDb::TestDb(const std::string& key) {
  yul::log::setThreshold(3);  // each statement is a line at level 7
  const auto folder = [&](const char* name) { return (folder_ / name).string(); };
  config_.autoReceiveDirectory = folder("files");
  config_.avatarDirectory = folder("avatars");
  config_.channelsDirectory = folder("channels");
  config_.vgoodsDirectory = folder("vgoods");
  config_.stickersDirectory = folder("stickers");
  config_.sharedChannelPostDirectory = folder("posts");
  config_.partnerAppDirectory = folder("apps");
  config_.database.key = key;
  reopen();
}

void TestDb::reopen() {
  // The old database is closed before a new object opens the same file.
  close();
  file_ = std::make_unique<MasterDbFile>(folder_ / "data" / "master.db", config_);
  run("pragma synchronous = off");  // no test pulls the plug
}

void TestDb::run(const std::string& sql) { testing_support::run(file_->db.database(), sql); }

std::vector<std::string> TestDb::column(const std::string& sql) {
  return testing_support::column(file_->db.database(), sql);
}

// Throws if the result has no row.
std::string TestDb::value(const std::string& sql) { return column(sql).at(0); }

std::vector<std::string> TestDb::scans() {
  return testing_support::scans(
      file_->db,
      "Users|Contacts|Conversations|Participants|TextMessages|RecipientStates|FileTransfers|"
      "PictureTransfers|CallEvents|ConfInviteRequests|EphemeralMetaData|RecentUpdates|"
      "UserKeyExchanges|Invitations|ChannelPosts|ChannelComments");
}

}  // namespace testing_support
