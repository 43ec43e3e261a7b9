#pragma once

#include "store/messages/conversations/participant.h"

namespace kmx::data {

// A participant's wish to bring somebody into a conference.
struct ConfInviteRequest {
  struct State {
    YUL_IM_VALUES(std::int32_t, Pending = 0, Accepted = 1, Denied = 2);
  };

  ConfInviteRequest(MasterDb& db, std::int64_t id);
  ConfInviteRequest(const ListRequest& request, const JsonReader& element);
  static ConfInviteRequest create(MasterDb& db, const Participant& invitor, const User& invited);
  // Throws db_error for one that is answered.
  static ConfInviteRequest answer(MasterDb& db, std::int64_t id, bool allow);
  static bool loadAll(const ListRequest& request, std::vector<ConfInviteRequest>& requests);
  // True when there was one; an invited user that nothing refers to any more goes too.
  static bool remove(MasterDb& db, std::int64_t id,
                     std::optional<RemovedUser>* removedUser = nullptr);
  static bool idsOfConversation(MasterDb& db, std::int64_t conversationId,
                                std::vector<std::int64_t>& ids);
  static bool removeOfConversation(MasterDb& db, std::int64_t conversationId,
                                   std::vector<std::int64_t>& removed,
                                   std::vector<RemovedUser>& removedUsers);
  void toJson(JsonWriter& element) const;

  std::int64_t id = 0;
  std::int64_t invitorId = 0;  // a participant
  ConversationUri conference;
  UserUri invitor;
  UserUri invited;
  State::type state = State::Pending;
  std::int64_t timestamp = 0;

 private:
  ConfInviteRequest() = default;
  void prv_read(db::Query& row);
};

}  // namespace kmx::data
