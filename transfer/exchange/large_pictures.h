#pragma once

#include "transfer/file_transfer_manager.h"

namespace yul::yul_im {
struct FileTransferBlob;
}
namespace kmx::data {
class Conversation;
class PictureTransfer;
struct Participant;
}  // namespace kmx::data

namespace kmx::core {

namespace detail {
class IncomingFile;
class OutgoingFile;
struct Received;
}  // namespace detail

// A picture comes in small, with a URI under which its source can be had. Here the roles of an
// offer are reversed: the receiver sends the Request, and the sender accepts it.
class LargePictures : public yul::Concern<FileTransferManager> {
 public:
  using Concern::Concern;

  // The receiver's end.
  void pictureRequestHigherQuality(std::int64_t pictureId);
  void onAcceptedBySender(detail::IncomingFile& file, const yul::yul_im::FileTransferBlob& answer);
  // What waits in the cloud, or the large one that an old client offers at once.
  void pictureAcceptSend(std::int64_t pictureId);

  // The sender's end.
  void receiveLargePictureRequest(const detail::Received& request, const std::string& largeUri);
  void pictureAcceptHigherQuality(std::int64_t pictureId);

 private:
  void prv_ask(const data::PictureTransfer& picture, data::Conversation& conversation);
  void prv_answer(const detail::Received& request, data::PictureTransfer& picture,
                  data::Conversation& conversation, const data::Participant& requester,
                  bool isAutomatic);
  void prv_stage(detail::OutgoingFile& file, const std::string& path, std::uint64_t advertisedSize);
};

}  // namespace kmx::core
