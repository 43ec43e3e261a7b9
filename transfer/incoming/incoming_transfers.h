#pragma once

#include <string>

#include "ports/relay/envelope.h"
#include "transfer/file_transfer_manager.h"

namespace yul::pin {
class Pin;
}
namespace yul::yul_im {
struct FileTransferBlob;
}

namespace kmx::core {

namespace detail {
struct Received;
}

// Files and pictures that others send.
class IncomingTransfers : public yul::Concern<FileTransferManager> {
 public:
  using Concern::Concern;

  void fileTransferAccept(std::int64_t id, std::string path);  // a request of the user interface

  // Every message on transfers comes here, those to the sending end too. Throws
  // hvx::not_delivered.
  void receiveFileTransferBlob(const EnvelopeIn& envelope,
                               const yul::yul_im::FileTransferBlob& message,
                               const yul::pin::Pin& from);

 private:
  void prv_receiveOffer(const EnvelopeIn& envelope, const detail::Received& received);
  void prv_receiveAnswer(const EnvelopeIn& envelope, const detail::Received& received);
  bool prv_isWronglyTimed(const EnvelopeIn& envelope, const detail::Received& received) const;
};

}  // namespace kmx::core
