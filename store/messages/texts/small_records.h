#pragma once

#include "store/messages/conversations/participant.h"

namespace yul::crypto {
class KpCrypto;
}

// What text messages refer to beside their text.
namespace kmx::data {

struct CallEvent {
  struct EventType {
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
  CallEvent() = default;
  void prv_read(db::Query& row);
};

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

// What belongs to a message that its recipients see for some seconds only.
struct EphemeralMetaData {
  EphemeralMetaData(MasterDb& db, std::int64_t messageId, const std::string& token,
                    std::int32_t viewTime);  // a new one
  EphemeralMetaData(const ListRequest& request, const JsonReader& element);
  static EphemeralMetaData loadById(MasterDb& db, std::int64_t id);
  static EphemeralMetaData loadByToken(MasterDb& db, const std::string& token);
  static std::string generateToken(const yul::crypto::KpCrypto& crypto);

  // Viewed and screenshot only turn on.
  void update(MasterDb& db, std::optional<bool> viewed, std::optional<bool> hidden,
              std::optional<bool> screenshot);
  void toJson(JsonWriter& element) const;

  std::int64_t id = 0;
  std::int64_t messageId = 0;
  std::string token;
  std::int32_t viewTime = 0;
  bool isViewed = false;
  bool hasScreenshot = false;
  bool isHidden = false;

 private:
  EphemeralMetaData() = default;
  void prv_read(db::Query& row);
};

struct FeedLike {
  // The likes of "recentUpdateId", or the "newest".
  static bool loadMatching(const ListRequest& request, std::vector<FeedLike>& likes);
  void toJson(JsonWriter& element) const;

  std::int64_t recentUpdateId = 0;
  UserUri user;
  std::int64_t timestamp = 0;
};

}  // namespace kmx::data
