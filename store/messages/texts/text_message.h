#pragma once

#include "protocol/enumerations.h"
#include "store/messages/conversations/participant.h"
#include "store/sql.h"

namespace kmx::stats {
class Stats;
}

namespace kmx::data {

// A message of a conversation: what somebody wrote or sent, or a note on what happened there.
class TextMessage {
 public:
  struct Type {
    YUL_IM_VALUES(std::int32_t, Text = 0, Ping = 1, Broadcast = 2, FileTransfer = 3,
                  PictureTransfer = 4, ConfWeJoined = 5, ConfUserJoined = 7, ConfUserLeft = 8,
                  ConfOutgoingInviteReq = 9, ConfOutgoingInviteReqDenied = 10,
                  HighQualityPictureReq = 11, ConfIncomingInviteReq = 12, Location = 13,
                  ContactReInvite = 14, CallEvent = 15, ChannelInvitation = 16,
                  TextWithContext = 17, ChannelParticipantLeft = 18, Sticker = 19, SharedAd = 20,
                  KeyExchange = 21, ContactInvite = 22, ProtectedMessageRejected = 23, Expired = 24,
                  Shred = 25);
  };
  struct State {
    YUL_IM_VALUES(std::int32_t, Pending = 0, Failed = 1, Sending = 2, Sent = 3, Delivered = 4,
                  Read = 5, PendingAddress = 6, PendingKeyExchange = 7);
  };
  struct RecallState {
    YUL_IM_VALUES(std::int32_t, Pending = 0, Failed = 1, Recalled = 2);
  };
  enum Flag : std::uint32_t {
    Inbound = 1,
    Deleted = 2,         // the row stays
    StateIsPartial = 4,  // not every recipient has reached the state
  };
  using ContextType = yul::yul_im::TextMessageContextType;

  // What a new message may have beside its type. Each type requires some of it.
  struct NewFields {
    std::optional<std::string_view> content = {};  // at most 2000 characters are kept
    std::optional<std::int64_t> foreignId = {};    // of the record that the type refers to
    std::optional<std::string> sharedAdId = {};
    std::optional<std::int32_t> externalId = {};
    std::uint32_t packetId = 0;  // under which it is sent to its recipients
    std::optional<std::int64_t> timestamp = {};
    std::optional<std::int32_t> ttl = {};  // seconds to live
    std::optional<std::int64_t> expiryTimestamp = {};
    std::optional<State::type> state = {};  // else Delivered when inbound, and Sending
    std::optional<yul::yul_im::ConfLeaveReason::type> confUserLeftReason = {};
    std::optional<RecallState::type> recallState = {};
    std::optional<yul::yul_im::MessagePriority::type> priority = {};
    bool forceOutbound = false;  // although another user is the sender
  };

  class StateUpdate;
  struct RecallUpdate;
  struct UpdateForeignId;
  struct AdReference;

  // Stores a new message, with a state for each recipient when it is outbound. In a full
  // conversation the oldest ones make room: they are in removedMessages.
  TextMessage(MasterDb& db, Conversation& conversation, const Participant& sender, Type::type type,
              const NewFields& fields);
  // The message "id" of the conversation "conv", or of the requested list.
  TextMessage(const ListRequest& request, const JsonReader& element);

  static TextMessage loadById(MasterDb& db, std::int64_t id);
  static TextMessage loadByConversationUriAndOrdinal(MasterDb& db, const ConversationUri& uri,
                                                     std::uint64_t ordinal);
  static TextMessage loadByPacketId(MasterDb& db, std::uint32_t packetId);
  static TextMessage loadByUserKeyExchangeId(MasterDb& db, std::int64_t exchangeId);
  // By what peers know. A peer of an older version may name no conversation, or another one than
  // the chat with him: with a user, that chat is looked through too.
  static TextMessage loadOutboundByExternalId(
      MasterDb& db, std::int32_t externalId, const User* user,
      const std::optional<std::string>& conversationExternalId);
  static TextMessage loadInboundByExternalId(MasterDb& db, std::int32_t externalId,
                                             const std::string& conversationExternalId,
                                             const User& sender);

  // Lists, in the order of the messages' ids. They append, but loadAll and loadNewestByContextType
  // empty the vector first, and answer false after a database error.
  static bool loadAll(const ListRequest& request, std::vector<TextMessage>& messages);
  static bool loadMatching(const ListRequest& request, std::vector<TextMessage>& messages);
  // Those of the user's own that a recipient in the state still waits for.
  static bool loadForResend(MasterDb& db, State::type state, std::vector<TextMessage>& messages,
                            std::optional<std::int64_t> conversationId = std::nullopt);
  // Those that are still on their way to the user, and that he would know again if they came twice:
  // the newest ones, the oldest of them first.
  static bool loadUndelivered(MasterDb& db, std::int64_t userId,
                              std::vector<TextMessage>& messages);
  static bool loadByPictureTransfer(MasterDb& db, std::vector<TextMessage>& messages,
                                    std::int64_t pictureTransferId,
                                    std::optional<std::int64_t> exceptedMessage = std::nullopt);
  static bool loadByFileTransfer(MasterDb& db, std::vector<TextMessage>& messages,
                                 std::int64_t fileTransferId);
  static bool loadByContextType(MasterDb& db, std::int64_t conversationId, bool inbound,
                                ContextType::type type, std::vector<TextMessage>& messages);
  // The newest of each active participant.
  static bool loadNewestByContextType(MasterDb& db, const ConversationUri& uri,
                                      ContextType::type type, std::vector<TextMessage>& messages);

  static bool exists(MasterDb& db, std::int32_t externalId, std::int64_t conversationId,
                     std::int64_t participantId);
  static bool isFileTransferReferenced(MasterDb& db, std::int64_t id);
  static bool isPictureTransferReferenced(MasterDb& db, std::int64_t id);
  struct Expiry {
    std::int64_t messageId;
    std::int64_t time;
  };
  static std::optional<Expiry> nextExpiring(MasterDb& db);
  static std::uint64_t newMessageCount(MasterDb& db);
  static State::type loadState(MasterDb& db, std::int64_t id);
  static std::uint64_t maxInboundOrdinal(MasterDb& db, const ConversationUri& uri);

  // Marks the received messages up to an ordinal read, and answers those that weren't.
  static std::vector<TextMessage> markInboundRead(MasterDb& db, const ConversationUri& uri,
                                                  std::uint64_t ordinal);
  // How many answers the user's last messages got before this one of his, and when the latest came.
  struct Replies {
    std::int32_t count;
    std::int64_t timestamp;
  };
  std::optional<Replies> getReplyCount(MasterDb& db, const Conversation& conversation) const;

  // False when it has the state already, or was recalled.
  bool updateRecallState(MasterDb& db, RecallState::type state);
  bool deleteContents(MasterDb& db);
  void markDeleted(MasterDb& db);
  void markExpired(MasterDb& db);
  static void setExpiryTimestamp(MasterDb& db, std::int64_t id, std::int64_t time);
  // What was dated far ahead, before the clock was put right, lives from now on.
  static void correctExpiryTimestamps(MasterDb& db);
  void setEphemeralMetaDataId(MasterDb& db, std::int64_t metaDataId);
  // Removes the oldest of its conversation that are over by now; they come into removedMessages.
  void removeOlderMessages(MasterDb& db, Conversation& conversation, std::uint32_t limit = 10);
  // Blanks all that a participant wrote; answers what changed, and what still refers to a record.
  static std::vector<TextMessage> deleteFromParticipant(MasterDb& db, std::int64_t conversationId,
                                                        std::int64_t participantId);
  static std::vector<AdReference> clearSharedAd(MasterDb& db, const std::string& adId);

  static bool isTextual(Type::type type);
  static bool supportsReadReceipt(Type::type type);
  static State::type uiState(State::type state);  // the interface knows one kind of Pending

  bool isInbound() const { return flags & Inbound; }
  bool hasReference() const;  // to a record that deleteContents lets go
  void toJson(JsonWriter& element) const;

  std::int64_t id = 0;
  std::uint64_t ordinal = 0;  // in the conversation, from 1
  std::int64_t conversationId = 0;
  ConversationUri conversationUri;  // both are empty while the conversation is hidden
  std::string conversationExternalId;
  bool channelChat = false;
  std::int64_t participantId = 0;  // the sender's
  std::int64_t senderUserId = 0;
  UserUri senderUri;
  std::string senderDisplayName;
  Type::type type = Type::Text;
  std::uint32_t flags = 0;
  State::type state = State::Pending;
  std::optional<RecallState::type> recallState;
  std::int64_t timestamp = 0;
  std::optional<yul::yul_im::MessagePriority::type> priority;
  std::optional<std::int64_t> expiryTimestamp;
  std::string content;
  std::optional<std::int32_t> externalId;  // the id on the wire

  // What the message is about.
  std::optional<std::int64_t> fileTransferId;
  std::optional<std::int64_t> pictureTransferId;
  std::optional<std::int64_t> confInviteRequestId;
  std::optional<std::int64_t> locationId;
  std::optional<std::int64_t> callEventId;
  std::optional<std::int64_t> stickerId;
  std::optional<std::int64_t> channelInvitationId;
  std::optional<std::string> sharedAdId;
  std::optional<std::int64_t> textMessageContextId;
  std::optional<std::int64_t> userKeyExchangeId;
  std::optional<yul::yul_im::ConfLeaveReason::type> confUserLeftReason;
  std::optional<std::int64_t> ephemeralMetaDataId;
  std::optional<std::int64_t> stateTransitionTime;  // milliseconds since the epoch

  bool isNew = false;         // stored by this construction
  bool stateChanged = false;  // by markInboundRead: the element tells nothing else
  std::vector<TextMessage> removedMessages;

 private:
  TextMessage() = default;

  // The columns that prv_read takes, from TextMessages TM, Participants P, Users U and
  // Conversations C: append conditions.
  static const db::Sql baseSelect;
  void prv_read(db::Query& row);
  static TextMessage prv_loadOne(db::Query& query, const std::string& notFound);
  static void prv_load(db::Query& rows, std::vector<TextMessage>& messages);

  void prv_takeFields(const NewFields& fields);
  void prv_insert(MasterDb& db);
  std::size_t prv_removeOldest(MasterDb& db, std::uint64_t limit);
  void prv_writeSubject(JsonWriter& element, JsonWriter& secret) const;
};

// A message's state, as the states of its recipients make it.
class TextMessage::StateUpdate {
 public:
  StateUpdate(MasterDb& db, std::int64_t messageId, State::type state, bool partial);
  // Writes it, and counts how long it took to be sent and delivered. Logs errors.
  void apply(MasterDb& db, stats::Stats& stats) const;  // throws yul::db::db_error
  void toJson(JsonWriter& element) const;

  std::int64_t messageId;
  State::type state = State::Pending;
  bool partial = false;
  ConversationUri conversationUri;
  std::uint64_t ordinal = 0;

 private:
  friend struct RecipientState;
  friend std::ostream& operator<<(std::ostream& out, const StateUpdate& update);
  explicit StateUpdate(std::int64_t messageId) : messageId(messageId) {}
  bool prv_loadMessage(MasterDb& db);  // false when it isn't there

  State::type previousState_ = State::Pending;
  bool previousPartial_ = false;
  std::int64_t transitionTime_ = 0;
};

// Elements that tell one change.
struct TextMessage::RecallUpdate {
  void toJson(JsonWriter& element) const;

  const ConversationUri& conversationUri;
  std::uint64_t ordinal;
  RecallState::type state;
};

struct TextMessage::AdReference {  // of a message whose ad is gone
  void toJson(JsonWriter& element) const;

  ConversationUri conversationUri;
  std::uint64_t ordinal;
};

// The sticker of a message that came before the sticker did.
struct TextMessage::UpdateForeignId {
  bool apply(MasterDb& db);  // false when there is no such message
  void toJson(JsonWriter& element) const;

  std::int64_t textMessageId;
  std::optional<std::int64_t> stickerId;
  std::uint64_t ordinal = 0;  // apply fills in where the message is
  std::string conversationUriId = {};
};

std::ostream& operator<<(std::ostream& out, const TextMessage& message);
std::ostream& operator<<(std::ostream& out, const TextMessage::StateUpdate& update);

}  // namespace kmx::data
