/*
 * Keeps a groups database in a temporary folder and notes most of what its manager asks of the
 * outside as short texts in events. The constructor sets the profile and the options first, since
 * reopen() builds the manager from them. Statements and scans go through that manager, so after
 * close() they need a reopen().
 */
#include "testing/groups_db.h"

#include "runtime/log/log.h"
#include "testing/master_db.h"

namespace testing_support {

TestGroupsDb::TestGroupsDb(const std::string& key) {
  yul::log::setThreshold(3);  // each statement is a line at level 7
  profile = {.pin = yul::pin::Pin("a"),
             .registrationId = 10,
             .displayName = "Ann",
             .setupState = "Success"};
  options.file = folder_ / "kgxgroups.db";
  options.picturesDirectory = folder_ / "photos";
  options.database.key = key;
  reopen();
}

void TestGroupsDb::reopen() {
  // The old manager goes first: the assignment below would destroy it only after the new one had
  // been built on the same files.
  close();
  // Captures only this, so the callbacks can keep copies of it after reopen() returns.
  const auto event = [this](const std::string& text) { events.push_back(text); };
  db_ = std::make_unique<kgx::database::DatabaseManager>(
      kgx::database::DatabaseManager::Neighbours{profile, sqlite(), crypto()},
      kgx::database::DatabaseManager::Callbacks{
          .sendKickMessage =
              [event](auto id, auto& pin) {
                event("kick " + pin.text() + " from " + std::to_string(id));
              },
          .contactNameFromPin = [](auto, auto& pin) { return "name of " + pin.text(); },
          .groupRemoved = [event](auto& uri) { event("removed " + uri); },
          .groupListCleared = [event] { event("list cleared"); },
          .makeGroupPicture = [](auto&) { return true; },
          .deletePicture = [event](auto& uri, bool) { event("delete " + uri); },
          .erasePendingMessages =
              [event](auto id) {
                event("erase messages of " + (id ? std::to_string(*id) : "all"));
              }},
      options);
  run("pragma synchronous = off");  // no test pulls the plug
}

std::uint32_t TestGroupsDb::addGroup(const std::string& name) {
  return db_->createGroupFromUniqueName(name, "about " + name, 0).value().id();
}

std::vector<std::string> TestGroupsDb::scans() {
  return testing_support::scans(*db_,
                                "KGXRecords|Chats|ChatData|UnsentMessages|UnsentMessagesData");
}

}  // namespace testing_support
