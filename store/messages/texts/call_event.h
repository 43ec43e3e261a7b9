/*
 * Describes one call in a chat, either newly stored by the long constructor or loaded from the
 * database by id or in a list. The static methods that return bool report failure through that
 * result and hand their data back through the vector argument.
 */
#pragma once

#include "store/messages/conversations/participant.h"

namespace kmx::data {

struct CallEvent {
  struct EventType {
    // These numbers are what the database holds, so a stored event changes its meaning if one is
    // reassigned.
    YUL_IM_VALUES(std::int32_t, Ended = 0, Disconnected = 1, Missed = 2, Busy = 3, Unavailable = 4,
                  Cancelled = 5, Declined = 6, ConnectionError = 7);
  };
  struct CallType {
    YUL_IM_VALUES(std::int32_t, Voice = 0, Video = 1);
  };

  CallEvent(MasterDb& db, const Participant& participant, EventType::type eventType,
            CallType::type callType, bool incoming, bool secure, const std::string& message,
            std::optional<std::int32_t> duration, std::int64_t timestamp);  // a new one
  CallEvent(const ListRequest& request, const JsonReader& element);
  static bool loadAll(const ListRequest& request, std::vector<CallEvent>& events);
  static bool idsOfConversation(MasterDb& db, std::int64_t conversationId,
                                std::vector<std::int64_t>& ids);
  // The ids in removed replace what the vector held; they aren't appended.
  static bool removeOfConversation(MasterDb& db, std::int64_t conversationId,
                                   std::vector<std::int64_t>& removed);
  void toJson(JsonWriter& element) const;

  std::int64_t id = 0;
  EventType::type eventType = EventType::Ended;
  CallType::type callType = CallType::Voice;
  bool isIncoming = false;
  bool isSecure = false;
  UserUri user;
  std::string message;
  std::optional<std::int32_t> duration;
  std::int64_t timestamp = 0;

 private:
  // Private because it gives an event without a row; loadAll fills it at once.
  CallEvent() = default;
  void prv_read(db::Query& row);
};

}  // namespace kmx::data
