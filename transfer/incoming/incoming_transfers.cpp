/*
 * Takes in transfer messages from peers and the user's acceptance of an offer.
 * receiveFileTransferBlob splits blobs by type: offers pass the checks for blocking, protection
 * and timing and end in an Arrival, while answers and chunks are matched to a known transfer and
 * handed to the exchange. The checks come first, so a rejected message changes no transfer.
 */
#include "transfer/incoming/incoming_transfers.h"

#include <algorithm>

#include "messaging/hvx_messenger/contacts/contact_keys.h"
#include "messaging/protection/protected_messages.h"
#include "messaging/users/user_manager.h"
#include "transfer/cloud/cloud_transfer_manager.h"
#include "transfer/common.h"
#include "transfer/exchange/blob_sender.h"
#include "transfer/exchange/transfer_exchange.h"
#include "transfer/incoming/arrival.h"

namespace kmx::core {

using namespace detail;
using Type = Blob::Type;

namespace {

ProtectedMessages::Unprotected asUnprotected(const Blob& blob) {
  return {.messageType = yul::yul_im::Message::FileTransferBlob,
          .externalId = blob.convId,
          .messageId = blob.messageId};
}

// A db_error while loading counts as no conference, so prv_receiveOffer won't create a user
// because of a chat it can't read.
bool isForConference(db::MasterDb& db, const Blob& blob) try {
  return blob.convId &&
         Conversation::loadByExternalId(db, *blob.convId).has(Conversation::Conference);
} catch (const db_error&) {
  return false;
}

}  // namespace

void IncomingTransfers::fileTransferAccept(std::int64_t id, std::string path) {
  const auto areSlashes = [](char a, char b) { return a == '/' && b == '/'; };
  // Runs of slashes shrink to one, "a//b///c" to "a/b/c". unique only moves the kept characters
  // forward, so erase has to cut off the rest.
  path.erase(std::unique(path.begin(), path.end(), areSlashes), path.end());
  // The cloud manager is asked first; only an id that it doesn't take is looked up in the
  // exchange.
  if (owner_.cloud->accept(id, path)) return;
  if (auto* file = owner_.exchange->incoming(RecordIdentifier{.recordId = id})) {
    return owner_.exchange->acceptTo(*file, path);
  }
  YUL_LOG(5) << owner_ << ": Ignoring request to accept unknown recordId=" << id;
}

void IncomingTransfers::receiveFileTransferBlob(const EnvelopeIn& envelope, const Blob& blob,
                                                const data::Pin& from) {
  const Received received{blob, from, envelope.isProtected};
  try {
    if (blob.type == Type::Datagram || blob.type == Type::Request || blob.type == Type::Cloud) {
      prv_receiveOffer(envelope, received);
    } else {
      prv_receiveAnswer(envelope, received);
    }
  } catch (const data::not_found& error) {
    YUL_LOG(4) << owner_ << ": Can't find contact or participant for " << from << ": "
               << error.what();
    // A missing contact or participant is answered to the peer, while other database errors are
    // only logged.
    core_.hvxMessenger.contactKeys->sendFailedContactVerification(from);
    owner_.blobs->respondUnknownTransfer(received);
  } catch (const db_error& error) {
    YUL_LOG(2) << owner_ << ": Can't process incoming FileTransferBlob " << received.key()
               << "; ignoring:" << error.what();
  }
}

void IncomingTransfers::prv_receiveOffer(const EnvelopeIn& envelope, const Received& received) {
  using data::UserBlockedItem;
  GetUserOptions options(&envelope);
  options.create = received.blob.isOuterCircle.value_or(false) ||
                   isForConference(core_.db, received.blob);  // else a stranger is refused anyway
  ScopedUser sender(core_.users, core_.users.getUser(received.from, options));
  // Checked before there is an Arrival, so nothing from a blocked sender is recorded.
  if (UserBlockedItem::exists(core_.db, sender->uri(), UserBlockedItem::Type::IncomingMessage)) {
    YUL_LOG(5) << owner_ << ": Refusing to process file transfer; currently blocking "
               << "messages from pin=" << received.from;
    throw hvx::not_delivered("File transfer from blocked user");
  }
  if (core_.protection.messages->rejectUnprotected(envelope, &*sender,
                                                   asUnprotected(received.blob)) ||
      prv_isWronglyTimed(envelope, received)) {
    return;
  }
  Arrival arrival(owner_, core_, envelope, received, *sender);
  arrival.take();
  // Reached only when take() returns. If it throws, or the offer was ignored, the sender isn't
  // kept.
  if (arrival.isStored()) sender.keep();
}

void IncomingTransfers::prv_receiveAnswer(const EnvelopeIn& envelope, const Received& received) {
  auto& exchange = *owner_.exchange;
  const auto& blob = received.blob;
  // A blob may concern either end: chunks go to the receiver, acceptances to the sender. The file
  // found says whether protection is a must, so the lookup has to precede the check.
  const TransferrableFile* file = exchange.incoming(received.key());
  if (!file) file = exchange.outgoing(received.key());
  if (file) {
    auto unprotected = asUnprotected(blob);
    unprotected.mustBeProtected = file->isProtected;
    unprotected.pin = &received.from;
    unprotected.refuseAtOnce = blob.type == Type::Chunk;
    if (core_.protection.messages->rejectUnprotected(envelope, nullptr, unprotected)) return;
  }
  if (prv_isWronglyTimed(envelope, received)) return;

  switch (blob.type) {
    case Type::RequestAccepted:
      return exchange.receiveRequestAccepted(received);
    case Type::RequestDeclined:
      return exchange.receiveRequestDeclined(received);
    case Type::Chunk:
      return exchange.receiveChunk(received);
    case Type::DatagramReceived:
      return exchange.receiveDatagramReceived(received);
    // Error has its own case and so never meets the default branch, which would answer it with
    // another Error.
    case Type::Error:
    case Type::RequestCancelled:
      return exchange.receiveEnd(received);
    default:
      YUL_LOG(3) << owner_ << ": Received unknown FileTransferBlob type=" << blob.type
                 << "; responding with type=" << Type::Error;
      owner_.blobs->sendErrorTo(received, ErrorCode::Expired);
  }
}

bool IncomingTransfers::prv_isWronglyTimed(const EnvelopeIn& envelope,
                                           const Received& received) const {
  const auto type = received.blob.type;
  // Only a Datagram or a Request may be ephemeral. An ephemeral Cloud offer is ignored like an
  // ephemeral answer, without a reply.
  if (!envelope.ephemeral || type == Type::Datagram || type == Type::Request) return false;
  YUL_LOG(4) << owner_ << ": Ignoring ephemeral " << type << " file transfer packet from "
             << received.from << "; ephemeral not supported for this packet type";
  return true;
}

}  // namespace kmx::core
