#include "transfer/exchange/blob_sender.h"

#include "messaging/conversations/chats/private_chats.h"
#include "messaging/protection/protected_messages.h"
#include "transfer/common.h"

namespace kmx::core {

using namespace detail;
using yul::yul_im::Capabilities;
using yul::yul_im::RecipientAddress;

namespace {

Blob makeError(const std::string& contentType, std::uint32_t fileId, ErrorCode::type code) {
  return makeBlob(Blob::Type::Error, contentType, fileId, {.blobId = std::uint32_t(code)});
}

hvx::Cause causeOf(Blob::Type::type type) {
  if (type == Blob::Type::Chunk) return hvx::Cause::User;
  const bool keepsFile =
      type == Blob::Type::RequestAccepted || type == Blob::Type::DatagramReceived;
  return keepsFile ? hvx::Cause::File : hvx::Cause::Packet;
}

std::uint32_t packetIdOf(const hvx::YulImSender::Outcome& outcome) {
  return outcome ? outcome.id : 0;
}

}  // namespace

std::uint32_t BlobSender::sendFileTransferBlob(
    Blob& blob, const data::User& to, Conversation& conversation,
    const std::optional<OutgoingTransfers::Ephemeral>& ephemeral) {
  if (ephemeral && !prv_mayBeTimed(to, conversation)) {
    YUL_LOG(4) << owner_ << ": Refusing to send ephemeral file transfer for fileId="
               << std::uint32_t(blob.fileId) << " in unsupported context; failing message locally";
    return 0;
  }
  return prv_sendInConversation(blob, to.address(), conversation,
                                ephemeral ? &*ephemeral : nullptr);
}

std::uint32_t BlobSender::sendBlobToPin(Blob& blob, const data::Pin& to,
                                        Conversation& conversation) {
  return prv_sendInConversation(blob, RecipientAddress(to.text()), conversation, nullptr);
}

bool BlobSender::prv_mayBeTimed(const data::User& to, const Conversation& conversation) const {
  constexpr auto cannot = ": Can't send ephemeral file transfer ";
  const bool here = core_.profile->clientCapabilities & Capabilities::EphemeralMessaging;
  const bool isOneToOne = conversation.type() == Conversation::Type::ContactChat;
  const bool there = to.capabilities & Capabilities::EphemeralMessaging;
  if (!here) YUL_LOG(4) << owner_ << cannot << "when local user does not support it";
  if (!isOneToOne) YUL_LOG(4) << owner_ << cannot << "when " << conversation << " isn't a 1:1 chat";
  if (!there) YUL_LOG(4) << owner_ << cannot << "to " << to << " who doesn't support it";
  return here && isOneToOne && there;
}

std::uint32_t BlobSender::prv_sendInConversation(Blob& blob, const RecipientAddress& to,
                                                 Conversation& conversation,
                                                 const OutgoingTransfers::Ephemeral* timed) try {
  blob.convId = conversation.externalId;
  blob.senderDisplayName = core_.profile->displayName;
  const hvx::SendOptions options{.detail = std::uint32_t(blob.type),
                                 .protection = core_.protection.messages->prepareProtectedSend(
                                     yul::yul_im::Message::FileTransferBlob, conversation),
                                 .kindFlag = conversation.has(Conversation::Private)};
  if (!timed) return packetIdOf(core_.sender.send(blob, to, options));
  std::string payload;
  blob.write(payload);
  const yul::yul_im::EphemeralMessage wrapped(timed->token, std::move(payload), timed->viewTime);
  return packetIdOf(core_.sender.send(wrapped, to, options));
} catch (const db_error& error) {
  YUL_LOG(2) << owner_ << ": Can't protect " << blob.type << ": " << error.what();
  return 0;
} catch (const yul::yul_im::invalid_message& error) {
  YUL_LOG(2) << owner_ << ": Can't write " << blob.type << ": " << error.what();
  return 0;
}

std::uint32_t BlobSender::sendChunk(const File& file, const Blob& chunk) {
  core_.conversations.privateChats->restartPrivateInactivityTimer(file.conversationId);
  return prv_sendBlobProtected(chunk, file.peer, file.isProtected, file.conversationId);
}

std::uint32_t BlobSender::prv_sendBlobProtected(const Blob& blob, const data::Pin& to,
                                                bool isProtected, std::int64_t conversationId) {
  hvx::SendOptions options{.detail = std::uint32_t(blob.type), .cause = causeOf(blob.type)};
  if (isProtected) {
    options.protection = prv_protectionFor(to, conversationId);
    if (!options.protection && blob.type == Blob::Type::Chunk) return 0;  // never in the clear
  }
  return packetIdOf(core_.sender.send(blob, RecipientAddress(to.text()), options));
}

// Without a conversation it is the key that the two users share. That goes for one that has just
// been removed too: the peer takes a cancellation in the clear for the end of all protection.
std::optional<hvx::ProtectionContext> BlobSender::prv_protectionFor(
    const data::Pin& to, std::int64_t conversationId) try {
  if (conversationId) try {
      auto conversation = Conversation::loadById(core_.db, conversationId, true);
      if (!conversation.isHidden()) {
        return core_.protection.messages->prepareProtectedSend(
            yul::yul_im::Message::FileTransferBlob, conversation);
      }
    } catch (const data::not_found&) {
    }
  const auto user = data::User::find(core_.db, {.pin = to});
  return hvx::ProtectionContext{
      .keyName = user.sharedKeyName(), .counter = 0, .messageExpiry = core_.profile->messageExpiry};
} catch (const data::not_found& error) {
  YUL_LOG(5) << owner_
             << ": No conversation or user found to setup protection options with; sending "
                "FileTransferBlob unprotected: "
             << error.what();
  return std::nullopt;
} catch (const db_error& error) {
  YUL_LOG(2) << owner_
             << ": Error looking for conversation or user to setup protection options with; "
                "sending FileTransferBlob unprotected: "
             << error.what();
  return std::nullopt;
}

bool BlobSender::respond(const File& file, Blob::Type::type type) {
  YUL_LOG(5) << owner_ << ": Responding with type=" << type << " to pin=" << file.peer
             << " for fileId=" << file.fileId;
  return prv_respond(file, makeBlob(type, file.contentType, file.fileId));
}

void BlobSender::respondWithIndicator(const File& file, Blob::Type::type type,
                                      Indicator::type indicator, std::uint64_t fileSize) {
  YUL_LOG(5) << owner_ << ": Responding with type=" << type << " to pin=" << file.peer
             << " for fileId=" << file.fileId << " with indicator=" << indicator
             << " and final fileSize=" << fileSize;
  auto blob = makeBlob(type, file.contentType, file.fileId, {.fileSize = fileSize});
  setIndicator(blob, indicator);
  prv_respond(file, blob);
}

bool BlobSender::prv_respond(const File& file, const Blob& blob) {
  if (prv_sendBlobProtected(blob, file.peer, file.isProtected, file.conversationId)) return true;
  YUL_LOG(2) << owner_ << ": Can't respond with type=" << blob.type;
  return false;
}

void BlobSender::sendError(const File& file, ErrorCode::type code) {
  YUL_LOG(4) << owner_ << ": Sending error=" << code << " for " << file;
  if (!prv_sendBlobProtected(makeError(file.contentType, file.fileId, code), file.peer,
                             file.isProtected, file.conversationId)) {
    YUL_LOG(2) << owner_ << ": Can't send error=" << code << " for " << file;
  }
}

void BlobSender::sendErrorTo(const Received& received, ErrorCode::type code) {
  const auto [peer, fileId] = received.key();
  YUL_LOG(4) << owner_ << ": Sending error=" << code << " for file to pin=" << peer
             << " for fileId=" << fileId;
  if (!prv_sendBlobProtected(makeError(received.blob.contentType, fileId, code), peer,
                             received.isProtected, 0)) {
    YUL_LOG(2) << owner_ << ": Can't respond with type=" << Blob::Type::Error;
  }
}

void BlobSender::respondUnknownTransfer(const Received& received) {
  YUL_LOG(4) << owner_ << ": Received " << received.blob.type << " for unknown transfer from "
             << received.from << " fileId=" << received.key().fileId << "; failing";
  sendErrorTo(received, ErrorCode::Expired);
}

}  // namespace kmx::core
