/*
 * Builds and describes the messages around a chat: receipts, private chats, likes, recalls and
 * ephemeral messages. ReadReceipt has a byte layout of its own, which its reading constructor and
 * write() must agree on; the others only list numbered fields in describe() and leave the encoding
 * to their base class.
 */
#include "protocol/chats/chat_messages.h"

#include <utility>

#include "protocol/fields.h"

namespace yul::yul_im {

ReadReceipt::ReadReceipt(std::int32_t messageId, std::string convId)
    : messageId(messageId), convId(std::move(convId)) {}

// Reads both layouts. In the newer one the frame holds everything; in the old one it holds only
// messageId, and the length and text of convId follow behind it.
ReadReceipt::ReadReceipt(const std::uint8_t*& pos, const std::uint8_t* end) {
  readOrExplain(*this, pos, [&](const std::uint8_t*& cursor) {
    bits::TleView frame;
    bits::readTle(frame, cursor, end);
    checkType(*this, frame);
    // The two cannot be confused: the newer form takes at least 9 bytes, 4 for messageId, 2 for
    // the length of convId and 3 for the empty field at its end.
    const bool isOldForm = frame.length == sizeof(messageId);
    // The limit for all reads below. In the old form it has to be the end of the input, because
    // convId lies outside the frame.
    const std::uint8_t* const last = isOldForm ? end : frame.end;

    messageId = bits::read<std::int32_t>(cursor, last);
    const std::size_t length = bits::read<std::uint16_t>(cursor, last);
    // Must come before the copy, which trusts the length: if it says 5 and 3 bytes remain, the
    // message is refused.
    if (length > static_cast<std::size_t>(last - cursor)) {
      throw invalid_message("ReadReceipt convId field has length greater than the remaining bytes");
    }
    convId.assign(cursor, cursor + length);
    // In the newer form this also steps over whatever follows convId in the frame, such as the
    // empty field from write().
    cursor = isOldForm ? cursor + length : last;  // another message may follow the old form
  });
}

void ReadReceipt::write(std::string& out) const {
  // Checked before the frame is begun, so a refusal leaves out unchanged. Without it the cast
  // below would turn a size of 65536 into 0.
  if (convId.size() > 65535) {
    throw invalid_message("ReadReceipt convId size larger than 16-bit");
  }
  bits::TleWriter frame(Message::ReadReceipt, out);
  bits::write(messageId, out);
  bits::write(static_cast<std::uint16_t>(convId.size()), out);
  out += convId;
  // An empty field with tag 0, three bytes in all. For convId "ab" the payload is thus 4 + 2 + 2 +
  // 3 = 11 bytes.
  bits::LteWriter(0, out).finish();
  // Has to come last, since the length of the frame is only known once the payload is complete.
  frame.finish();
}

// The numbers are 0 because they play no part in the encoding; a new member would also have to be
// added to write() and the reading constructor.
void ReadReceipt::describe(FieldVisitor& field) {  // for printing
  field(0, "messageId", messageId);
  field(0, "convId", convId);
}

ReadReceiptInfo::ReadReceiptInfo(std::int64_t registrationId, std::vector<std::int32_t> messageIds)
    : registrationId(registrationId), messageIds(std::move(messageIds)) {
  // Takes no arguments and so can only look at the object, which is why it runs after the members
  // are set.
  checkArguments();
}

void ReadReceiptInfo::describe(FieldVisitor& field) {
  field(1, "registrationId", registrationId);
  // The only field in these messages that is marked Required.
  field(2, "messageIds", messageIds, Required);
}

ReadReceipt2::ReadReceipt2(std::string convId, List<ReadReceiptInfo> messages)
    : convId(std::move(convId)), messages(std::move(messages)) {
  checkArguments();
}

void ReadReceipt2::describe(FieldVisitor& field) {
  field(1, "convId", convId);
  field(2, "messages", messages);
}

PrivateChatControl::PrivateChatControl(std::string conversationId, State::type state,
                                       std::optional<StopReason::type> stopReason,
                                       std::optional<std::string> displayName)
    : conversationId(std::move(conversationId)),
      state(state),
      stopReason(stopReason),
      displayName(std::move(displayName)) {}

void PrivateChatControl::describe(FieldVisitor& field) {
  field(1, "conversationId", conversationId);
  field(2, "state", state);
  field(3, "stopReason", stopReason);
  field(4, "displayName", displayName);
}

Like::Like(std::string feedId, bool isLiked) : feedId(std::move(feedId)), isLiked(isLiked) {}

void Like::describe(FieldVisitor& field) {
  field(1, "feedId", feedId);
  field(2, "isLiked", isLiked);
}

MessageRecallRequest::MessageRecallRequest(std::int32_t messageId, std::string convId,
                                           std::optional<bool> responseRequested)
    : messageId(messageId), convId(std::move(convId)), responseRequested(responseRequested) {}

void MessageRecallRequest::describe(FieldVisitor& field) {
  field(1, "messageId", messageId);
  field(2, "convId", convId);
  field(3, "responseRequested", responseRequested);
}

// Repeats messageId and convId from the request, so that the answer can be matched to it.
MessageRecallResponse::MessageRecallResponse(std::int32_t messageId, std::string convId,
                                             bool wasRecalled)
    : messageId(messageId), convId(std::move(convId)), wasRecalled(wasRecalled) {}

void MessageRecallResponse::describe(FieldVisitor& field) {
  field(1, "messageId", messageId);
  field(2, "convId", convId);
  field(3, "wasRecalled", wasRecalled);
}

EphemeralMessage::EphemeralMessage(std::string token, std::string payload, std::int32_t viewTime)
    : token(std::move(token)), payload(std::move(payload)), viewTime(viewTime) {}

void EphemeralMessage::describe(FieldVisitor& field) {
  field(1, "token", token);
  // Marked Bytes because it holds an encoded message and not text like token.
  field(2, "payload", payload, Bytes);
  field(3, "viewTime", viewTime);
}

EphemeralMessageUpdate::EphemeralMessageUpdate(std::string token, std::optional<bool> viewed,
                                               std::optional<bool> screenshot)
    : token(std::move(token)), viewed(viewed), screenshot(screenshot) {}

void EphemeralMessageUpdate::describe(FieldVisitor& field) {
  field(1, "token", token);
  field(2, "viewed", viewed);
  field(3, "screenshot", screenshot);
}

}  // namespace yul::yul_im
