#pragma once

#include "protocol/tle.h"

namespace yul::yul_im {

// The older read receipt: one message. Its layout is its own, and an old form of it has a part of
// its bytes behind the frame; both are read, the newer one is written.
struct ReadReceipt final : Coded<Message::ReadReceipt> {
  std::int32_t messageId;
  std::string convId;

  ReadReceipt(std::int32_t messageId, std::string convId);
  ReadReceipt(const std::uint8_t*& pos, const std::uint8_t* end);

  void write(std::string& out) const override;

 private:
  void describe(FieldVisitor& field) override;
};

// The messages of one participant that were read.
struct ReadReceiptInfo final : Structure<"ReadReceiptInfo"> {
  std::int64_t registrationId;
  std::vector<std::int32_t> messageIds;

  ReadReceiptInfo(std::int64_t registrationId, std::vector<std::int32_t> messageIds);
  ReadReceiptInfo(const std::uint8_t*& pos, const std::uint8_t* end) { read(pos, end); }

 private:
  void describe(FieldVisitor& field) override;
};

// The newer read receipt: many messages at once.
struct ReadReceipt2 final : Coded<Message::ReadReceipt2> {
  std::string convId;
  List<ReadReceiptInfo> messages;

  ReadReceipt2(std::string convId, List<ReadReceiptInfo> messages);
  ReadReceipt2(const std::uint8_t*& pos, const std::uint8_t* end) { read(pos, end); }

 private:
  void describe(FieldVisitor& field) override;
};

// Requests, accepts or stops a private chat within a conversation.
struct PrivateChatControl final : Coded<Message::PrivateChatControl> {
  struct State {
    YUL_IM_VALUES(std::int32_t, Requested = 0, Accepted = 1, Stopped = 2);
  };
  struct StopReason {
    YUL_IM_VALUES(std::int32_t, Error = 0, Busy = 1, Declined = 2, Cancelled = 3, Terminated = 4,
                  Expired = 5, Inactivity = 6);
  };

  std::string conversationId;
  State::type state;
  std::optional<StopReason::type> stopReason;
  std::optional<std::string> displayName;

  PrivateChatControl(std::string conversationId, State::type state,
                     std::optional<StopReason::type> stopReason,
                     std::optional<std::string> displayName);
  PrivateChatControl(const std::uint8_t*& pos, const std::uint8_t* end) { read(pos, end); }

 private:
  void describe(FieldVisitor& field) override;
};

// Likes or unlikes a feed item.
struct Like final : Coded<Message::Like> {
  std::string feedId;
  bool isLiked;

  Like(std::string feedId, bool isLiked);
  Like(const std::uint8_t*& pos, const std::uint8_t* end) { read(pos, end); }

 private:
  void describe(FieldVisitor& field) override;
};

// Asks the recipients of a message to take it back.
struct MessageRecallRequest final : Coded<Message::MessageRecallRequest> {
  std::int32_t messageId;
  std::string convId;
  std::optional<bool> responseRequested;

  MessageRecallRequest(std::int32_t messageId, std::string convId,
                       std::optional<bool> responseRequested);
  MessageRecallRequest(const std::uint8_t*& pos, const std::uint8_t* end) { read(pos, end); }

 private:
  void describe(FieldVisitor& field) override;
};

struct MessageRecallResponse final : Coded<Message::MessageRecallResponse> {
  std::int32_t messageId;
  std::string convId;
  bool wasRecalled;

  MessageRecallResponse(std::int32_t messageId, std::string convId, bool wasRecalled);
  MessageRecallResponse(const std::uint8_t*& pos, const std::uint8_t* end) { read(pos, end); }

 private:
  void describe(FieldVisitor& field) override;
};

// Shows the message in payload, the bytes that its write() gives, for a limited time.
struct EphemeralMessage final : Coded<Message::EphemeralMessage> {
  std::string token;
  std::string payload;
  std::int32_t viewTime;

  EphemeralMessage(std::string token, std::string payload, std::int32_t viewTime);
  EphemeralMessage(const std::uint8_t*& pos, const std::uint8_t* end) { read(pos, end); }

 private:
  void describe(FieldVisitor& field) override;
};

// An ephemeral message was viewed, or a screenshot of it taken.
struct EphemeralMessageUpdate final : Coded<Message::EphemeralMessageUpdate> {
  std::string token;
  std::optional<bool> viewed;
  std::optional<bool> screenshot;

  EphemeralMessageUpdate(std::string token, std::optional<bool> viewed,
                         std::optional<bool> screenshot);
  EphemeralMessageUpdate(const std::uint8_t*& pos, const std::uint8_t* end) { read(pos, end); }

 private:
  void describe(FieldVisitor& field) override;
};

}  // namespace yul::yul_im
