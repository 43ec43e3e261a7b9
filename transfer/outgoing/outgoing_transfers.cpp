/*
 * Sends one file to the participants of a conversation by running an Initiation for each who has a
 * PIN. What they share lives in one OutgoingRequest: the open source, the message id, the group
 * and any failure to open the file. The first recipient's records settle the message and the
 * group, so the order matters and the loop must stay sequential. A failure to open doesn't end the
 * loop; it goes through Initiation, to be recorded for each recipient.
 */
#include "transfer/outgoing/outgoing_transfers.h"

#include "ports/ui/transaction.h"
#include "transfer/outgoing/initiation.h"

namespace kmx::core {

using namespace detail;

namespace {

// That mark would end the description for the receiver of a picture.
std::string withPlainSpaces(std::string text) {
  // The search resumes at the space just written, which can't match the mark, so the loop ends.
  // "a", mark, mark, "b" becomes "a", two spaces, "b".
  for (std::size_t at = 0; (at = text.find(zeroWidthSpace, at)) != text.npos;) {
    text.replace(at, zeroWidthSpace.size(), 1, ' ');
  }
  return text;
}

// What fails stays in the request, for the record of each recipient.
void openSource(const FileTransferManager& manager, OutgoingRequest& request) try {
  using prep_failed = OutgoingFile::prep_failed;
  const auto& transmit = manager.options.transmit;
  std::optional<DirectoryWhitelist::SymlinkRules> rules;
  if (!transmit.directories.isAllowed(request.file.path, rules)) {
    YUL_LOG(2) << manager << ": File does not pass the transmit whitelist";
    throw prep_failed(AbortReason::AccessDenied);
  }
  auto source = OutgoingFile::openSource(request.file.path, rules);
  // The size is taken from the opened source, not by looking up the path again, so it belongs to
  // the file that will be read.
  request.size = OutgoingFile::sizeOf(*source);
  if (!request.size) {
    YUL_LOG(2) << manager << ": Can't stat() file for outgoing transfer: " << errorText(errno);
    throw OutgoingFile::sizeFailure();
  }
  if (*request.size > transmit.maxPictureSourceSize) {
    YUL_LOG(4) << manager << ": Outgoing file of size=" << *request.size
               << " exceeds even picture sourceMaxSize=" << transmit.maxPictureSourceSize;
    throw prep_failed(AbortReason::TooLarge);
  }
  // Handed over only after every check, so a request with a failure has no source, even if the
  // file did open.
  request.source = std::move(source);
} catch (const OutgoingFile::prep_failed& failure) {
  YUL_LOG(2) << manager << ": Can't open file for outgoing transfer: " << failure.what();
  request.failure = failure.reason;
}

}  // namespace

bool OutgoingTransfers::fileTransferSend(const File& file, OwnershipPolicy::type policy,
                                         Conversation& conversation,
                                         const std::vector<data::Participant>& participants) try {
  YUL_LOG(6) << owner_ << ": Starting transfer of " << quotedPath(file.path)
             << " with policy=" << policy << " to " << participants.size() << " participants";
  OutgoingRequest request{.file = file,
                          .description = withPlainSpaces(file.description),
                          .messageId = core_.ids.next(),
                          .isMove = policy == OwnershipPolicy::Move,
                          .sourceGoes = policy != OwnershipPolicy::Copy,
                          .isToSeveral = participants.size() > 1};
  // Set before the loop, the failure also keeps the source from being opened, and each recipient
  // gets an aborted record.
  if (conversation.channelId) {  // an offer can't name a channel, so nobody would find the chat
    YUL_LOG(4) << owner_ << ": Refusing to send a file in channel chat " << conversation;
    request.failure = AbortReason::RemoteUnsupported;
  }
  std::size_t begun = 0, failed = 0;
  // Each commit waits for the disk, so all but the first share one. That one's message may push out
  // another with its transfer, which no transaction allows.
  std::optional<UiTransaction> others;
  for (const auto& participant : participants) {
    if (!participant.user.pin) {
      YUL_LOG(4) << owner_ << ": Refusing to initiate file transfer to " << participant.user
                 << " without a PIN";
      // Counts as neither begun nor failed, so others can still make the call succeed, though
      // isToSeveral has counted this participant.
      continue;
    }
    // Opens the file for the first recipient, and again after an upload took the source. A failure
    // stays, so a file that couldn't be opened isn't tried again for each recipient.
    if (!request.source && !request.failure) openSource(owner_, request);
    ++(Initiation(owner_, core_, request, conversation, participant.user).run() ? begun : failed);
    // Waits for the first stored message, not the first turn of the loop, so a leader that failed
    // to record doesn't start it.
    if (!others && request.textMessageId) others.emplace(core_.db, core_.ui);
  }
  if (others) others->commit();
  // One failure makes the result false even if others began, and so does a list in which nobody
  // has a PIN.
  return begun && !failed;
} catch (const db_error& error) {
  YUL_LOG(2) << owner_ << ": Can't record transfers to all participants: " << error.what();
  return false;
}

}  // namespace kmx::core
