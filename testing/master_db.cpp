#include "testing/master_db.h"

#include <sqlite3.h>

#include <map>
#include <regex>

#include "runtime/db/errors.h"
#include "runtime/db/executor.h"
#include "runtime/log/log.h"
#include "runtime/unbuilt.h"
#include "security/crypto_error.h"
#include "store/query.h"

namespace testing_support {

const yul::crypto::KpCrypto& crypto() {
  static const yul::crypto::KpCrypto facade;
  return facade;
}

namespace {

class MemoryKeyStore : public yul::crypto::KeyStore {
 public:
  void generateSymmetricKey(const std::string& name) override {
    values_[name] = std::string(32, 'k');
  }
  void store(const std::string& name, std::string_view value) override { values_[name] = value; }
  void load(const std::string& name, std::string& value) override {
    const auto found = values_.find(name);
    if (found == values_.end()) {
      throw yul::crypto::crypto_error("No key with name=" + name + " exists", keyNotFoundCode());
    }
    value = found->second;
  }
  void remove(const std::string& name) override { values_.erase(name); }
  void removeAll() override { values_.clear(); }
  std::int32_t keyNotFoundCode() const override { return -1; }

  void generateKeyPairs() override { unbuilt(); }
  void signingPublicKey(std::string&) override { unbuilt(); }
  void encryptionPublicKey(std::string&) override { unbuilt(); }
  void generateSpekeKeyPair(const std::string&, const std::string&, std::string_view) override {
    unbuilt();
  }
  void signDigest(std::string_view, std::string&, std::string&) override { unbuilt(); }
  void sign(std::string_view, std::string_view, std::string&, std::string&) override { unbuilt(); }
  bool verifyDigest(const std::string&, std::string_view, std::string_view,
                    std::string_view) override {
    unbuilt();
  }
  bool verify(std::string_view, std::string_view, std::string_view, std::string_view,
              const std::string&) override {
    unbuilt();
  }
  void sharedSecret(const std::string&, std::string&) override { unbuilt(); }
  void sharedSecretOf(const std::string&, const std::string&, std::string&) override { unbuilt(); }
  void encryptWithSecret(std::string_view, std::string_view, std::string_view, std::string_view,
                         const std::string&, std::string&) override {
    unbuilt();
  }
  void decryptWithSecret(std::string_view, std::string_view, std::string_view, std::string_view,
                         const std::string&, std::string&) override {
    unbuilt();
  }

 private:
  [[noreturn]] static void unbuilt() { yul::unbuilt("cryptography of the key store in memory"); }

  std::map<std::string, std::string> values_;
};

}  // namespace

std::unique_ptr<yul::crypto::KeyStore> memoryKeyStore() {
  return std::make_unique<MemoryKeyStore>();
}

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
  db_ = std::make_unique<kmx::db::MasterDb>(sqlite(), crypto(), folder_ / "data" / "master.db",
                                            *keyStore_, config_);
  run("pragma synchronous = off");  // no test pulls the plug
}

void TestDb::run(const std::string& sql) {
  char* error = nullptr;
  if (sqlite3_exec(db_->database().connection(), sql.c_str(), nullptr, nullptr, &error)) {
    const std::string text = error;
    sqlite3_free(error);
    throw yul::db::db_error(text + " in " + sql);
  }
}

std::vector<std::string> TestDb::column(const std::string& sql) {
  std::vector<std::string> values;
  yul::db::Statement statement(db_->database(), sql);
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
  for (const auto& sql : db_->statements().recent()) {
    sqlite3_stmt* plan = nullptr;
    sqlite3_prepare_v2(db_->database().connection(), ("explain query plan " + sql).c_str(), -1,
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
