#pragma once

#include "store/messages/texts/text_message.h"

namespace kmx::data {

// How far a message of the user's has come on its way to one recipient.
struct RecipientState {
  using State = TextMessage::State;

  RecipientState(MasterDb& db, std::int64_t messageId, std::int64_t userId);
  // Appends.
  static bool loadAll(MasterDb& db, const ConversationUri& uri, std::uint64_t ordinal,
                      std::vector<RecipientState>& states);
  // A PIN is a user's own or that of the channel he owns.
  static bool existsForPin(MasterDb& db, const Pin& pin, std::int64_t messageId);

  // Makes the active participants the recipients of a new message.
  static void insertForMessage(MasterDb& db, std::int64_t messageId, std::uint32_t packetId);
  // Delivery reports name the packet. It belongs to one message. Logs errors.
  static void setPacketId(MasterDb& db, const Pin& pin, std::int64_t messageId,
                          std::uint32_t packetId);

  // Which way a recipient's state may go; Read is final.
  static bool mayBecome(State::type from, State::type to);
  // These skip recipients whose state may not become the new one. Call summarize afterwards.
  static void updateForPin(MasterDb& db, const Pin& pin, std::int64_t messageId, State::type state);
  static void updateForParticipant(MasterDb& db, std::int64_t participantId, std::int64_t messageId,
                                   State::type state);
  static void updateForPacketId(MasterDb& db, std::int64_t messageId, std::uint32_t packetId,
                                State::type state);
  // The message takes the best state that a recipient has reached; answers that change.
  static std::optional<TextMessage::StateUpdate> summarize(MasterDb& db, stats::Stats& stats,
                                                           std::int64_t messageId);

  // Who has read a message has read those that were delivered before. The changes of the messages'
  // states are appended.
  static void markReadForPin(MasterDb& db, stats::Stats& stats, const Pin& pin,
                             std::int64_t messageId,
                             std::vector<TextMessage::StateUpdate>& updates);
  static void markReadForParticipant(MasterDb& db, stats::Stats& stats, std::int64_t participantId,
                                     std::int64_t messageId,
                                     std::vector<TextMessage::StateUpdate>& updates);
  static void markEphemeralReadForPin(MasterDb& db, stats::Stats& stats, const Pin& pin,
                                      std::int64_t ephemeralMetaDataId,
                                      std::vector<TextMessage::StateUpdate>& updates);

  void toJson(JsonWriter& element) const;

  UserUri user;
  State::type state = State::Pending;
  std::int64_t timestamp = 0;  // when it was reached
  std::uint32_t packetId = 0;  // 0: none

 private:
  RecipientState() = default;
  void prv_read(db::Query& row);
  static void prv_transition(MasterDb& db, db::Query& rows, State::type state);
  static void prv_markRead(MasterDb& db, stats::Stats& stats, db::Query& rows,
                           std::vector<TextMessage::StateUpdate>& updates);
};

std::ostream& operator<<(std::ostream& out, const RecipientState& state);

}  // namespace kmx::data
