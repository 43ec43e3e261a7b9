// A channel goes without a trace, whatever its service calls it.

#include <gmock/gmock.h>
#include <sqlite3.h>

#include <filesystem>
#include <fstream>
#include <map>
#include <set>

#include "channels/store/channel.h"
#include "channels/store/chat.h"
#include "channels/store/comment.h"
#include "channels/store/conversation.h"
#include "channels/store/flagged.h"
#include "channels/store/notification.h"
#include "channels/store/pending_post.h"
#include "channels/store/post.h"
#include "channels/store/post_image.h"
#include "channels/store/stats.h"
#include "ports/ui/list_message.h"
#include "runtime/db/transaction.h"
#include "store/people/user.h"
#include "testing/master_db.h"

namespace kmx::channels::data {
namespace {

namespace fs = std::filesystem;

// Fills a channel's tables and folder, takes a snapshot of the whole store as text, and removes
// the channel again, so that a test can compare the snapshots. A table that a channel gains needs
// a row in add() and its name in the test's list, or its removal goes unchecked.
struct ChannelRemoval : testing::Test {
  // A channel with something in every table and folder. Posts, comments and URLs are named after
  // `name`.
  std::int64_t add(const std::string& externalId, const std::string& name) {
    std::unique_ptr<kmx::data::User> owner;
    const ChannelOfficeHours::Interval interval(1, "09:00", "17:00", true);
    const auto id =
        *Channel(db, false, {.status = Channel::Status::Created, .isSubscriber = true},
                 ChannelData::Fields{
                     .externalId = externalId,
                     .chatEnabled = true,
                     .officeHours = ChannelOfficeHours::Fields{.channelExternalId = externalId,
                                                               .intervals = {{interval}}}},
                 &owner)
             .channelId;
    const ChannelExternalUri uri(externalId);
    ChannelPost::Removed removed;
    const ChannelPost post(db, {externalId, "p" + name, 1}, std::nullopt, removed);
    ChannelComment::Fields comment(uri, "c" + name, 2, "d" + name, 1);
    comment.postExternalId = post.externalId;
    ChannelComment(db, comment);
    ChannelConversation(db, ChannelComment::makeListId(externalId, post.externalId, "d" + name),
                        comment.sequence, uri, 100, post.sequence, comment.parentSequence);
    ChannelNotification(db, externalId, post.sequence, comment, 100);
    FlaggedChannelPost(db, uri, post.sequence);
    kmx::data::FlaggedChannelComment(db, uri, post.sequence, comment.sequence);
    ChannelStats(db, {.uri = uri});
    PendingPost(db, externalId, "text", {}, {}, {});
    const PostImage image(db, uri, post.sequence, "https://h/../" + name, true);
    // The path comes from the store, and the file is written by hand, so that removal has one to
    // delete; its folder may not be there yet.
    fs::create_directories(fs::path(*image.path).parent_path());
    std::ofstream(*image.path) << "image";

    std::optional<kmx::data::ConversationUri> previous;
    Chat(db, *owner, kmx::data::ConversationUri("chat" + name), previous);
    return id;
  }

  // All rows and files.
  std::map<std::string, std::vector<std::string>> everything() {
    std::map<std::string, std::vector<std::string>> all;
    // SQLite keeps the highest AUTOINCREMENT key in sqlite_sequence after its row is deleted, so
    // that table would differ after a full removal too.
    for (const auto& table : db.column("select name from sqlite_master where type = 'table'"
                                       " and name != 'sqlite_sequence'")) {
      // Without captures the lambda converts to the C callback that sqlite3_exec takes, so the
      // rows come in through its void pointer. An SQL null is a null pointer here, and a return
      // value other than 0 would stop the query.
      const auto addRow = [](void* rows, int count, char** values, char**) {
        auto& row = static_cast<std::vector<std::string>*>(rows)->emplace_back();
        for (int i = 0; i < count; ++i) (row += values[i] ? values[i] : "NULL") += '|';
        return 0;
      };
      EXPECT_EQ(sqlite3_exec(db->database().connection(), ("select * from " + table).c_str(),
                             addRow, &all[table], nullptr),
                SQLITE_OK);
    }
    auto& files = all["files"];
    for (const auto& entry : fs::recursive_directory_iterator(db.folder())) {
      // The prefix is compared as text, so it leaves out data-wal as well as data. Folders are
      // listed like files, so an empty one left behind shows.
      if (!entry.path().string().starts_with((db.folder() / "data").string())) {
        files.push_back(entry.path());
      }
    }
    // The directory iterator promises no order, and the snapshots are compared element by element.
    std::sort(files.begin(), files.end());
    return all;
  }

  void remove(std::int64_t id) {
    std::vector<kmx::data::ConversationUri> chats;
    std::vector<kmx::data::RemovedUser> users;
    // The chats go by a call of their own, before the channel; add() made exactly one.
    Chat::removeAll(db, id, chats, users);
    EXPECT_EQ(chats.size(), 1u);
    Channel::Removed removed;
    EXPECT_TRUE(Channel::remove(db, id, &removed));
    EXPECT_TRUE(removed.user && removed.channel && removed.data);
  }

  testing_support::TestDb db;
};

TEST_F(ChannelRemoval, LeavesNoTraceAndTheOthersAlone) {
  add("A", "1");
  const auto before = everything();
  // % and _ are wildcards in a LIKE pattern, a quote ends an SQL string, .. leads out of a folder,
  // and one id differs from A by a space. A removal that mistook them could touch channel A, whose
  // rows are in before.
  for (const std::string id : {"B", "a%", "../../x", "' or 1=1 --", "A/../1", "%", "A ", "_"}) {
    SCOPED_TRACE(id);
    const auto channel = add(id, "2");
    const auto with = everything();
    std::set<std::string> changed;
    for (const auto& [table, rows] : with) {
      if (rows != before.at(table)) changed.insert(table);
    }
    // Were a table left untouched by add(), its comparison after the removal would prove nothing.
    EXPECT_THAT(changed, testing::IsSupersetOf(
                             {"files", "Users", "Conversations", "Participants", "ChannelData",
                              "Channels", "ChannelComments", "ChannelConversation",
                              "ChannelNotifications", "ChannelNotificationComments", "ChannelPosts",
                              "ChannelOfficeHours", "ChannelStats", "PendingPosts", "PostImages",
                              "FlaggedChannelPost", "FlaggedChannelComment"}));
    {
      // Left without a commit, the block undoes the removal. The snapshot lists files too, so the
      // image must still be there afterwards.
      const yul::db::Transaction undone(db->database());
      remove(channel);
    }
    EXPECT_EQ(everything(), with);
    remove(channel);
    EXPECT_EQ(everything(), before);
  }
}

}  // namespace
}  // namespace kmx::channels::data
