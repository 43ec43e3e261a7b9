#include "testing/master_db.h"

#include <sqlite3.h>

#include <regex>

#include "runtime/db/errors.h"
#include "runtime/db/executor.h"
#include "runtime/log/log.h"
#include "store/query.h"

namespace testing_support {

const yul::crypto::KpCrypto& crypto() {
  static const yul::crypto::KpCrypto facade;
  return facade;
}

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
  close();
  file_ = std::make_unique<MasterDbFile>(folder_ / "data" / "master.db", config_);
  run("pragma synchronous = off");  // no test pulls the plug
}

void TestDb::run(const std::string& sql) {
  char* error = nullptr;
  if (sqlite3_exec(file_->db.database().connection(), sql.c_str(), nullptr, nullptr, &error)) {
    const std::string text = error;
    sqlite3_free(error);
    throw yul::db::db_error(text + " in " + sql);
  }
}

std::vector<std::string> TestDb::column(const std::string& sql) {
  std::vector<std::string> values;
  yul::db::Statement statement(file_->db.database(), sql);
  yul::db::Executor rows(statement);
  while (rows.nextRow()) {
    std::optional<std::string> value;
    rows >> value;
    values.push_back(value.value_or("NULL"));
  }
  rows.expectDone();
  return values;
}

std::string TestDb::value(const std::string& sql) { return column(sql).at(0); }

std::vector<std::string> TestDb::scans() {
  static const std::regex scan(
      "SCAN (TABLE )?(Users|Contacts|Conversations|Participants|TextMessages|RecipientStates|"
      "FileTransfers|PictureTransfers|CallEvents|ConfInviteRequests|EphemeralMetaData|"
      "RecentUpdates|UserKeyExchanges|Invitations|ChannelPosts|ChannelComments)\\b.*");
  std::vector<std::string> found;
  for (const auto& sql : file_->db.statements().recent()) {
    sqlite3_stmt* plan = nullptr;
    sqlite3_prepare_v2(file_->db.database().connection(), ("explain query plan " + sql).c_str(), -1,
                       &plan, nullptr);
    while (sqlite3_step(plan) == SQLITE_ROW) {
      const auto* text = reinterpret_cast<const char*>(sqlite3_column_text(plan, 3));
      if (std::regex_match(text, scan)) found.push_back(std::string(text) + " in " + sql);
    }
    sqlite3_finalize(plan);
  }
  return found;
}

}  // namespace testing_support
