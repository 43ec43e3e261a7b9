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

// Files and pictures that others send.
class IncomingTransfers : public yul::Concern<FileTransferManager> {
 public:
  using Concern::Concern;

  void fileTransferAccept(std::int64_t id, std::string path);  // a request of the user interface

  // Every message on transfers comes here, those to the sending end too.
  void receiveFileTransferBlob(const EnvelopeIn& envelope,
                               const yul::yul_im::FileTransferBlob& message,
                               const yul::pin::Pin& from);
};

}  // namespace kmx::core
