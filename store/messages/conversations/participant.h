#pragma once

#include "store/people/user.h"

namespace kmx::data {

class Conversation;

// A user's membership in a conversation; the local user has one too.
struct Participant {
  struct State {
    YUL_IM_VALUES(std::int32_t, Active = 0, Restricted = 1, KeyExchange = 2, Left = 3);
  };

  // Finds or makes the user's entry and gives it the state. Throws db_error when there are too
  // many.
  static Participant addOrUpdate(MasterDb& db, const Conversation& conversation, const User& user,
                                 State::type state);
  static Participant addOrUpdateLocalUser(MasterDb& db, const Conversation& conversation);

  static Participant loadById(MasterDb& db, std::int64_t id);  // throws db_error, not not_found
  static Participant loadByConversationAndUser(MasterDb& db, const Conversation& conversation,
                                               const User& user);
  Participant(const ListRequest& request, const JsonReader& element);

  // These append to the vector, and leave the local user out.
  static bool loadAll(const ListRequest& request, std::vector<Participant>& participants);
  static bool loadByConversation(MasterDb& db, std::int64_t conversationId,
                                 std::vector<Participant>& participants);
  static bool loadMatching(const ListRequest& request, std::vector<Participant>& participants);
  // Those that a message can still be sent to again; with a state, those in it.
  static bool loadResendable(MasterDb& db, std::int64_t messageId,
                             std::optional<std::int32_t> messageState,
                             std::vector<Participant>& participants);
  // These empty it first.
  static bool loadAllActive(MasterDb& db, std::int64_t conversationId,
                            std::vector<Participant>& participants);
  static bool loadAddresses(MasterDb& db, std::int64_t conversationId,
                            std::vector<yul::yul_im::RecipientAddress>& addresses,
                            const std::optional<Pin>& omit = std::nullopt);

  void setState(MasterDb& db, State::type state);
  void toJson(JsonWriter& element) const;

  std::int64_t id = 0;
  std::int64_t conversationId = 0;
  ConversationUri conversationUri;
  User user;
  std::int64_t timestamp = 0;
  State::type state = State::Active;
  bool isInitial = false;
  bool isNew = false;
  bool stateChanged = false;
  bool wasActive = false;

 private:
  explicit Participant(User&& user) : user(std::move(user)) {}
  void prv_read(db::Query& row);
  void prv_findOrCreate(MasterDb& db);
  static Participant prv_find(const ListRequest& request, const JsonReader& element);
  static Participant prv_load(MasterDb& db, db::Query& row);
  static void prv_append(MasterDb& db, db::Query& rows, std::vector<Participant>& participants);
};

std::ostream& operator<<(std::ostream& out, const Participant& participant);

}  // namespace kmx::data
