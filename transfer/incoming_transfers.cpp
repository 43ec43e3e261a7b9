/*
 * Neither handler names its arguments or touches the owner's state: each only hands its own
 * qualified name to yul::unbuilt, so callers get whatever that call does.
 */
#include "transfer/incoming_transfers.h"

#include "runtime/unbuilt.h"

namespace kmx::core {

void IncomingTransfers::fileTransferAccept(std::int64_t, std::string) {
  yul::unbuilt("kmx::core::IncomingTransfers::fileTransferAccept");
}

void IncomingTransfers::receiveFileTransferBlob(const EnvelopeIn&,
                                                const yul::yul_im::FileTransferBlob&,
                                                const yul::pin::Pin&) {
  yul::unbuilt("kmx::core::IncomingTransfers::receiveFileTransferBlob");
}

}  // namespace kmx::core
