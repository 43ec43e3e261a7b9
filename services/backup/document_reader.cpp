/*
 * Restores a backup from text that comes in pieces, through nested stream parsers: one for the
 * document, one for the list of chats, one for a chat, and one for arrays whose elements are read
 * whole. They share one Restore, which keeps the users and the chat that were read last until
 * something else begins. Users have to come before the chats, since a chat looks up its people
 * among those restored so far. After the last piece, or an exception, readDocument finishes what
 * is pending and only then reports the failure.
 */
#include <sqlite3.h>

#include <span>

#include "ports/ui/list_message.h"
#include "ports/ui/list_types.h"
#include "runtime/json/stream.h"
#include "services/backup/backup_error.h"
#include "services/backup/restoring.h"
#include "store/messages/news/system_message.h"

// Walks a document as it arrives. A hook runs again when its item was cut, so each reads first and
// acts then.
namespace kmx::core::backup {
namespace {

using parser::StreamDriver;
using Child = std::unique_ptr<parser::StreamParser>;

struct Restore {
  // Of the users and the chat that were read last, which is known to be all when something else
  // begins or the text ends.
  void finishPending() {
    // Users are shown before the chat that names them. Moving the chat out empties the member, so
    // a second call finds nothing to finish; leaving the scope destroys the chat, and with it a
    // transaction that wasn't committed.
    users.publish();
    if (const auto last = std::move(chat)) last->finish(chats);
  }

  Run run;
  RestoredUsers users{run};
  std::int64_t chats = 0;  // that have begun
  std::unique_ptr<RestoredChat> chat = {};
  bool messagesExpire = false;
};

void restoreSystemMessage(Run& to, const parser::Node& node) {
  const auto failure = to.failureOf([&] {
    const parser::Object element = node.asObject();
    std::optional<std::string> replaced;
    const data::SystemMessage message(
        to.db, element.get("id").asString(), element.get("source").asString(),
        element.getOptionalString("title"), element.get("body").asString(), replaced);
    sendList(to.ui, kmxds::ListMessage::listAdd, kmxds::list::systemMessage,
             std::span(&message, 1));
  });
  if (failure) YUL_LOG(6) << logName << ": Skipping a system message: " << *failure;
}

// An array whose elements are small enough to be taken whole.
class ElementsParser : public parser::StreamArrayParser {
 public:
  ElementsParser(StreamDriver& driver, std::function<void(const parser::Node&)> take)
      : StreamArrayParser(driver), take_(std::move(take)) {}

 private:
  Child onElement() override {
    take_(pro_readValue());
    return {};
  }

  const std::function<void(const parser::Node&)> take_;
};

class ConversationParser : public parser::StreamObjectParser {
 public:
  ConversationParser(StreamDriver& driver, Restore& restore)
      : StreamObjectParser(driver), restore_(restore) {}

 private:
  Child onMember(const std::string& key) override {
    if (key != "messages") {
      restore_.chat->takeMember(key, pro_readValue());
      return {};
    }
    return std::make_unique<ElementsParser>(driver_, [&restore = restore_](const auto& message) {
      // With |= takeMessage runs for each message, even once the flag is set; a short-circuiting
      // "or" would drop the rest.
      restore.messagesExpire |= restore.chat->takeMessage(message);
    });
  }

  Restore& restore_;
};

class ConversationsParser : public parser::StreamArrayParser {
 public:
  ConversationsParser(StreamDriver& driver, Restore& restore)
      : StreamArrayParser(driver), restore_(restore) {}

 private:
  Child onElement() override {
    if (restore_.chats < restore_.run.restoredChats) {
      pro_skipValue();
      ++restore_.chats;
      return {};
    }
    // The chat before this one ends here, while the count is still its own number: when the third
    // begins, finish gets 2, and a later run with restoredChats 2 skips two and starts at the
    // third.
    restore_.finishPending();
    restore_.chat = std::make_unique<RestoredChat>(restore_.run, restore_.users);
    ++restore_.chats;
    return std::make_unique<ConversationParser>(driver_, restore_);
  }

  Restore& restore_;
};

class BackupParser : public parser::StreamObjectParser {
 public:
  BackupParser(StreamDriver& driver, Restore& restore)
      : StreamObjectParser(driver), restore_(restore) {}

 private:
  Child onMember(const std::string& key) override {
    restore_.finishPending();
    if (key == "users") {
      return std::make_unique<ElementsParser>(
          driver_, [this](const auto& user) { restore_.users.restore(user); });
    }
    if (key == "conversations") return std::make_unique<ConversationsParser>(driver_, restore_);
    if (key == "systemMessages") {
      return std::make_unique<ElementsParser>(
          driver_, [this](const auto& message) { restoreSystemMessage(restore_.run, message); });
    }
    pro_skipValue();
    return {};
  }

  Restore& restore_;
};

}  // namespace

// Tells a failure of the database, such as SQLITE_FULL, from one caused by the item being stored,
// such as SQLITE_CONSTRAINT. An exception that isn't a db_error counts as SQLITE_ERROR, and so as
// the item's.
bool isOfDatabase(const std::exception& error) {
  const auto* const cause = dynamic_cast<const yul::db::db_error*>(&error);
  switch (cause ? cause->primaryCode() : SQLITE_ERROR) {
    case SQLITE_ERROR:
    case SQLITE_CONSTRAINT:
    case SQLITE_MISMATCH:
    case SQLITE_TOOBIG:
      return false;
    default:
      return true;
  }
}

void readDocument(const Destination& destination, const std::function<bool(std::string&)>& read) {
  Restore restore{{destination}};
  std::exception_ptr failure;
  try {
    StreamDriver driver(std::make_unique<BackupParser>(driver, restore));
    std::string piece;
    for (bool more = true; more;) {
      more = read(piece);
      driver.feed(piece, !more);
    }
  } catch (const std::exception&) {
    // Kept rather than passed on at once, so that a chat cut off midway is still stored with the
    // messages read until then.
    failure = std::current_exception();
  }
  restore.finishPending();
  if (restore.messagesExpire) destination.onExpiringMessages();
  if (failure) std::rethrow_exception(failure);
  if (!restore.run.isComplete) throw backup_error("The database hasn't taken all of it");
}

}  // namespace kmx::core::backup
