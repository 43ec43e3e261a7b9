#pragma once

#include <map>
#include <optional>
#include <vector>

#include "runtime/guarded.h"
#include "runtime/json/reader.h"
#include "services/backup/document.h"
#include "store/messages/conversations/conversation.h"
#include "store/messages/texts/text_message.h"
#include "store/query.h"

// What makes records of the elements of a document.
namespace kmx::core::backup {

namespace parser = yul::json::parser;

// Whether the database has failed, for want of room or memory, say. Otherwise the element at hand
// is to blame.
bool isOfDatabase(const std::exception& error);

// What the parts of one restore have in common.
struct Run : Destination {
  // Takes one step of many. Nothing, or why it has failed.
  template <class Step>
  std::optional<std::string> failureOf(Step&& step);

  bool isComplete = true;  // the database has taken all that could be read
};

// Finds the users of a document among the stored ones, or adds them.
class RestoredUsers {
 public:
  explicit RestoredUsers(Run& run) : to_(run) {}

  void restore(const parser::Node& element);
  void publish();  // what has become of those since the last call

  // Of an id in the document.
  std::optional<std::int64_t> localId(std::int64_t backupId) const;

 private:
  void prv_restore(const parser::Object& element);
  std::int64_t prv_merge(std::int64_t userId, const data::User::Fields& unheld);

  Run& to_;
  std::map<std::int64_t, std::int64_t> localIds_{{0, 0}};
  std::vector<data::User> added_, changed_;
  std::vector<data::PinToUser> pins_;
};

// One conversation of a document, in one transaction. It takes its members in their order.
class RestoredChat {
 public:
  RestoredChat(Run& run, const RestoredUsers& users);

  void takeMember(const std::string& key, const parser::Node& value);
  bool takeMessage(const parser::Node& element);  // whether one was stored that will expire
  void finish(std::int64_t number);  // commits that so many are done, and shows the chat

 private:
  struct Member {
    std::int64_t backupId;
    data::User user;
    parser::Object element;
  };

  std::optional<data::User> prv_user(const parser::Node& backupId) const;
  void prv_takeUsers(const parser::Array& elements);
  std::optional<data::Conversation> prv_findExisting() const;
  void prv_join(const data::Conversation& conversation, const std::vector<Member>& members);
  std::optional<data::Conversation> prv_create(std::vector<Member>& members);
  void prv_begin(data::Conversation conversation);

  bool prv_restoreMessage(const parser::Object& element);
  std::optional<std::int64_t> prv_restoreDetails(const parser::Object& element,
                                                 data::TextMessage::Type::type type,
                                                 const data::Participant& sender);
  void prv_putRestoredFirst(std::uint64_t lastOrdinal);

  Run& to_;
  const RestoredUsers& users_;
  db::Transaction transaction_;
  std::optional<std::string> externalId_;
  bool isConference_ = true, isTeamChat_ = false;
  std::string subject_;
  std::optional<data::User> owner_, invitor_;
  std::optional<data::Conversation> conversation_;  // without one the messages are dropped
  bool isCreated_ = false;
  bool isSkipped_ = false;                                  // for a member that couldn't be read
  std::uint64_t lastOldOrdinal_ = 0;                        // 0: it had no messages
  std::map<std::int64_t, data::Participant> participants_;  // by their ids in the document
};

template <class Step>
std::optional<std::string> Run::failureOf(Step&& step) {
  try {
    step();
    return {};
  } catch (const yul::fatal_error&) {
    throw;
  } catch (const std::exception& error) {
    if (isOfDatabase(error)) isComplete = false;
    return error.what();
  }
}

}  // namespace kmx::core::backup
