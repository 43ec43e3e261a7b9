// What the client of a recipient can take decides how a file goes to him, and whether as a picture.

#include "protocol/enumerations.h"
#include "runtime/text/printed.h"
#include "transfer/content_types.h"
#include "transfer/outgoing/initiation.h"

namespace kmx::core::detail {

using yul::string::printed;
using yul::yul_im::Capabilities;
using yul::yul_im::ClientVersion;
using Result = img::ImageProcessor::Result;

namespace {

// The rules are also the key of the request's picture cache, by address, so a Generation must stay
// where it is for as long as requests live.
struct Generation {
  std::uint32_t firstVersion;
  Mechanism::type mechanism;
  img::PictureRules rules;
};

// Rows run from newest to oldest and the first that fits wins: a 2.5 client fails the 2.6 row and
// gets Chunked. The last row starts at 0 and so fits every version, which is why the result of the
// search can be dereferenced unchecked.
const Generation& generationOf(const data::User& user) {
  static const Generation generations[] = {
      {ClientVersion::Version2_6, Mechanism::Extended, {640, 480, 56320, {80, 65, 50, 35, 10}}},
      {ClientVersion::Version2_5, Mechanism::Chunked, {333, 333, chunkSize, {35, 25, 10}}},
      {0, Mechanism::Datagram, {480, 480, chunkSize, {35, 25, 10}}},
  };
  return *std::ranges::find_if(generations, [&](const Generation& generation) {
    return user.clientVersion >= generation.firstVersion;
  });
}

// From 10.0 on a client takes any type. Below that, vCalendar needs 6.0 or later and vCard a
// version above 2.1, not 2.1 itself; audio and images pass at every version.
bool takesAsDatagram(std::int64_t version, std::string_view type) {
  return version >= ClientVersion::Version10_0 ||
         (type == vCalendar && version >= ClientVersion::Version6_0) ||
         (type == vCard && version > ClientVersion::Version2_1) || type.starts_with("audio/") ||
         type.starts_with("image/");
}

}  // namespace

// Starts from the recipient's generation, then lets the outcome of making a small picture decide.
// The cloud replaces Extended only if both ends have the capability bit, as the three masks are
// joined with a bitwise and.
void Initiation::prv_choosePictureRules() {
  const auto& generation = generationOf(recipient_);
  mechanism_ = generation.mechanism;
  // What comes through the cloud is kept for good, so nothing timed goes that way.
  if (mechanism_ == Mechanism::Extended && !request_.file.ephemeral &&
      (core_.profile->clientCapabilities & recipient_.capabilities &
       Capabilities::CloudTransferSupported)) {
    mechanism_ = Mechanism::Cloud;
  }
  switch (prv_makeSmallPicture(generation.rules)) {
    case Result::Success:
      return prv_chooseForPicture();
    // Failure here isn't the end of the transfer: the source just doesn't go as a picture.
    case Result::Failure:
      return prv_chooseForFile();
    case Result::OutOfMemory:
      YUL_LOG(3) << owner_ << ": Insufficient memory available to create small picture; failing";
      prv_markAsPicture();
      return prv_fail(AbortReason::InsufficientMemory);
  }
}

// Recipients of the same generation share one small picture through the request, so the source is
// decoded once for them. Only successes are cached; after another result the next recipient tries
// again.
Result::type Initiation::prv_makeSmallPicture(const img::PictureRules& rules) {
  auto& made = request_.smallPictures;
  if (const auto found = made.find(&rules); found != made.end()) {
    YUL_LOG(5) << owner_ << ": Loaded cached small picture data for rules=" << &rules;
    small_ = found->second;
    return Result::Success;
  }
  const auto picture = std::make_shared<SmallPicture>();
  // Success must be the enumeration's zero, since any other result is true here and is returned
  // with small_ still null.
  if (const auto result =
          core_.images.readAndProcess(request_.file.path, *request_.source, rules, picture->bytes,
                                      *picture, owner_.options.simulateLowMemory)) {
    return result;
  }
  small_ = picture;
  if (!request_.isToSeveral) return Result::Success;
  // The cache is only a saving. If there is no memory to enter the picture, small_ still holds it
  // and this transfer goes on.
  try {
    made.emplace(&rules, small_);
    YUL_LOG(5) << owner_ << ": Cached small picture data for rules=" << &rules;
  } catch (const std::bad_alloc& error) {
    YUL_LOG(3) << owner_ << ": Insufficient memory to cache small picture data for rules=" << &rules
               << ": " << error.what();
  }
  return Result::Success;
}

// A group is one of pictures or one of files, as its message says.
void Initiation::prv_markAsPicture() {
  // Once a message is stored its type is fixed, so a later recipient can't turn a group of files
  // into one of pictures.
  if (!request_.textMessageId) request_.isPicture = true;
}

void Initiation::prv_chooseForPicture() {
  prv_markAsPicture();
  // The reduced picture may have another format than the source, so the type announced is that of
  // the bytes made.
  contentType_ = small_->mimeType;
  const auto smallSize = small_->bytes.size();
  YUL_LOG(5) << owner_ << ": Determined that file of size=" << *size_ << " of contentType=\""
             << contentType_ << "\" will be sent using mechanism=Picture" << mechanism_
             << "; obtained " << (small_->isChanged ? "resized" : "original")
             << " small picture size=" << smallSize;
  if (smallSize > 1) return;  // one byte would be read as an indicator
  YUL_LOG(3) << owner_ << ": Resizing file size=" << *size_
             << " created too small a picture (size=" << smallSize << "); failing";
  // Without small_ the commit has no picture file to write for this aborted transfer.
  small_ = nullptr;
  prv_fail(AbortReason::GeneralFailure);
}

void Initiation::prv_chooseForFile() {
  const std::int64_t version = recipient_.clientVersion;
  // Everything is captured by reference, so the text shows the mechanism in force when toSend is
  // called, after the changes below.
  const auto toSend = [&] {
    return printed(" to send file of size=", *size_, " via mechanism=File", mechanism_, " to ",
                   recipient_, " with clientVersion=", version);
  };
  // An offer that holds the whole file can't hold an empty one.
  const bool isEmpty = *size_ == 0 && mechanism_ != Mechanism::Datagram;
  // Extended is for pictures alone, so a plain file falls back to chunks. An empty file does too,
  // even from Cloud, but it stays a Datagram for the oldest generation.
  if (mechanism_ == Mechanism::Extended || isEmpty) mechanism_ = Mechanism::Chunked;
  if (mechanism_ != Mechanism::Cloud && !isEmpty &&
      (contentType_ == vCard || contentType_ == vCalendar)) {
    // For a vCard of chunkSize + 1 bytes, a 6.0 client is forced to Datagram whatever the size,
    // while a 10.0 client keeps Chunked. At exactly chunkSize both get a Datagram. Cloud
    // recipients never come here.
    const bool isOld = version < ClientVersion::Version10_0;
    if (isOld || *size_ <= chunkSize) {
      mechanism_ = Mechanism::Datagram;
      YUL_LOG(5) << owner_ << (isOld ? ": Forced" : ": Elected") << toSend()
                 << " so that it can auto-accept file of MIME type=" << contentType_;
    } else {
      YUL_LOG(5) << owner_ << ": Forced" << toSend() << " even though MIME type=" << contentType_
                 << " since it is larger than the FileDatagram maximum size";
    }
  }
  // Only now is the mechanism final, so only now can the type be refused. Chunked and Cloud aren't
  // checked against the type.
  if (mechanism_ == Mechanism::Datagram && !takesAsDatagram(version, contentType_)) {
    YUL_LOG(5) << owner_ << ": Refusing" << toSend()
               << " that cannot accept file of MIME type=" << contentType_;
    return prv_fail(AbortReason::RemoteUnsupported);
  }
  YUL_LOG(5) << owner_ << ": Determined that file of size=" << *size_ << " of contentType=\""
             << contentType_ << "\" will be sent using mechanism=File" << mechanism_;
}

}  // namespace kmx::core::detail
